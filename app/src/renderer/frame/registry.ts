// Where the features of the page meet the frame. A feature module registers what it owns when it is loaded: its views,
// its clicks, its part of the window and its start-up steps. The frame calls them; no feature edits another's file.
//
//   view<{ id: number }>('album', (record) => html`…`);         what the centre shows for { name: 'album', id }
//   view('artists', draw, { menu: { icon: 'i-user', at: 40 } });   … with an entry in the left menu; see ViewTraits
//   routed('data-like', (element) => toggleLike(…));            an attribute of the shared vocabulary (list in clicks.ts)
//   action('next', () => next(false));                          data-act="next"
//   onAttribute('data-descmore', (element) => …);               a feature's own attribute: the click ends there
//   onEvent('change', '[data-set]', (input) => …);              any other event that bubbles
//   painter('side', renderSide); … paint('side');               a surface of the window, and whoever wants it redrawn
//   atStart('playback', () => …);                               a step of the start-up, in the order of START_PHASES
//   onTrack(({ song }) => …);                                   another song is about to be heard
//   beforeCatalog(() => …);                                     a first view that needs no catalog
//   atIndex(() => addLocalSongs());                             own songs and caches whenever a snapshot is indexed
//   onMember((member) => …);                                    somebody signed in or out
//   onSnapshot(({ first }) => …);                               after indexing, before the view is drawn again
//   afterCatalog(function* () { … });                           long work for later, in pieces, once the view is drawn
//   afterRender(({ root, record, before }) => …);               measuring and wiring of what has just been drawn
import type { Markup } from '../../../common/html.ts';
import type { Member } from '../../account/bridge.ts';
import type { IconName } from '../icons.ts';
import type { Work } from './pieces.ts';
import type { Song, TrackId } from './state.ts';

/** What the centre shows: the name of a view and what that view reads. It lives as long as its place in the history. */
export type ViewRecord = {
  name: string;
  /** A track row to mark and scroll to. */
  hl?: TrackId;
  /** The chosen tab of a menu page. */
  tab?: string;
  [parameter: string]: unknown;
};

/** The shape of a view's record, where the view says it. */
type RecordOf<P> = ViewRecord & P;

/** What a view says about itself beside how it is drawn. */
export type ViewTraits<P = object> = {
  /** Its own entry in the left menu, or the name of the view whose entry is marked while this one is open. */
  menu?: MenuEntry | string;
  /**
   * What a link (`data-open`) brings into the record from its other data attributes. Without it that is the number in
   * `data-id`, where there is one. With a `name` the link leads to that view.
   */
  from?: (data: DOMStringMap) => Partial<P> & { name?: string };
  /** Whether such a link, followed in the view itself, takes the place of what was open, so that back leaves both. */
  inPlace?: (data: DOMStringMap) => boolean;
  /**
   * What would take long in drawing. When a new catalog comes, this is done before the view is drawn again, in pieces that
   * don't stop the page.
   */
  prepare?: (record: RecordOf<P>) => Work<unknown>;
  /** It looks different to another member: it is drawn again when one comes or goes. */
  personal?: boolean;
};

export type MenuEntry = {
  icon: IconName;
  /** The order in the menu. From 100 on an entry stands in the second group, which is the member's own. */
  at: number;
  /** For an entry that is there at times only. */
  when?: () => boolean;
};

export type View = ViewTraits & { draw(record: ViewRecord): Markup };

/**
 * The steps of the start-up in their order: playback reads its modes and volume; the outbox is told `DEVICE` and
 * followed; the local library, site updates and whatever else listens to the bridge; the account; the first painting.
 * The catalog is fetched after the last one.
 */
export const START_PHASES = ['playback', 'outbox', 'library', 'account', 'paint'] as const;
export type StartPhase = (typeof START_PHASES)[number];

/**
 * The surfaces around the view: `lib` fills the element `library` above the left menu (the menu is the frame's), `side`
 * the element `side`, `acct` the account's place at the top, `now` picture, title and buttons of the player bar, `seek`
 * its times and bar, `vol` its volume, `playing` the marks of the playing track everywhere, `outbox` the line about
 * waiting plays.
 */
export type Surface = 'lib' | 'side' | 'acct' | 'now' | 'seek' | 'vol' | 'playing' | 'outbox';

export type Rendered = {
  /** The centre panel with its new content. */
  root: HTMLElement;
  record: ViewRecord;
  /** Name of the view drawn before this one. */
  before: string | undefined;
};

export type TrackLoad = {
  song: Song;
  /** The listener has asked for it: it doesn't just follow the one before. */
  picked: boolean;
};

type Click = (element: HTMLElement, event: MouseEvent) => void;

export const registered = {
  views: new Map<string, View>(),
  routes: new Map<string, Click>(),
  actions: new Map<string, Click>(),
  own: [] as { selector: string; handler: Click }[],
  painters: new Map<Surface, () => void>(),
  start: [] as { phase: StartPhase; step: () => void }[],
  track: [] as ((load: TrackLoad) => void)[],
  kept: [] as (() => (() => void) | undefined)[],
  index: [] as (() => void)[],
  snapshot: [] as ((update: { first: boolean }) => void)[],
  later: [] as (() => Work<unknown>)[],
  member: [] as ((member: Member | null, changed: boolean) => void)[],
  events: [] as { type: string; listener: (event: Event) => void; capture: boolean }[],
  rendered: [] as ((drawn: Rendered) => void)[],
  moving: [] as (() => void)[],
  resized: [] as (() => void)[],
};

/**
 * Draws the view `name` from its record and the indexes alone: it is drawn again at any moment. What writes, counts or
 * asks belongs to `afterRender` or to the click.
 */
export function view<P = object>(
  name: string,
  draw: (record: RecordOf<P>) => Markup,
  traits: ViewTraits<P> = {},
): void {
  registered.views.set(name, { ...traits, draw } as View);
}

/** Whether there is such a view. Links to views of features that are missing are not drawn. */
export function isView(name: string): boolean {
  return registered.views.has(name);
}

/** The effect of a shared attribute. On one element the first one of the list in clicks.ts decides. */
export function routed(attribute: string, handler: Click): void {
  registered.routes.set(attribute, handler);
}

/** The effect of `data-act="name"`. */
export function action(name: string, handler: Click): void {
  registered.actions.set(name, handler);
}

/**
 * A feature's own attribute (`data-gbmore`) or selector (`[data-act^="acct-"]`). It is looked for before the shared
 * ones and the click ends with it, so an open pop-up stays open unless the handler closes it.
 */
export function onAttribute(attribute: string, handler: Click): void {
  registered.own.push({ selector: attribute.startsWith('data-') ? `[${attribute}]` : attribute, handler });
}

/** Any other event on the elements that match the selector, present or future; `focus`, `scroll` and the like too. */
export function onEvent<T extends HTMLElement = HTMLElement, K extends keyof DocumentEventMap = keyof DocumentEventMap>(
  type: K,
  selector: string,
  handler: (element: T, event: DocumentEventMap[K]) => void,
): void {
  registered.events.push({
    type,
    capture: DONT_BUBBLE.has(type),
    listener: (event) => {
      const element = event.target instanceof Element ? event.target.closest<T>(selector) : null;
      if (element) handler(element, event as DocumentEventMap[K]);
    },
  });
}
const DONT_BUBBLE = new Set(['focus', 'blur', 'load', 'error', 'scroll', 'mouseenter', 'mouseleave', 'toggle']);

/** Whether a click on the shared attribute has an effect. Buttons of features that are missing are not drawn. */
export function isRouted(attribute: string): boolean {
  return registered.routes.has(attribute);
}

/** Says how a surface is drawn. */
export function painter(surface: Surface, draw: () => void): void {
  registered.painters.set(surface, draw);
}

/** Draws surfaces again. A surface without a painter is left alone. */
export function paint(...surfaces: Surface[]): void {
  for (const surface of surfaces) registered.painters.get(surface)?.();
}

export function atStart(phase: StartPhase, step: () => void): void {
  registered.start.push({ phase, step });
}

/** Runs whenever another song is loaded, before the page shows it. */
export function onTrack(step: (load: TrackLoad) => void): void {
  registered.track.push(step);
}

/** At the start, before the catalog has been read. Where it opens a view, it answers how to complete it once that is on the
 * screen. */
export function beforeCatalog(show: () => (() => void) | undefined): void {
  registered.kept.push(show);
}

/** Runs as soon as the indexes of a new catalog are in place. */
export function atIndex(step: () => void): void {
  registered.index.push(step);
}

export function onSnapshot(step: (update: { first: boolean }) => void): void {
  registered.snapshot.push(step);
}

/** Work that makes the listener's next step quicker. It is left out when an even newer catalog comes meanwhile. */
export function afterCatalog(work: () => Work<unknown>): void {
  registered.later.push(work);
}

/** Runs when another member record was installed; `changed` when somebody signed in or out with it. */
export function onMember(step: (member: Member | null, changed: boolean) => void): void {
  registered.member.push(step);
}

export function afterRender(step: (drawn: Rendered) => void): void {
  registered.rendered.push(step);
}

/** Runs before the view changes through `go`, back or forward. */
export function beforeMove(step: () => void): void {
  registered.moving.push(step);
}

/** Runs when the window has another size. */
export function onResize(step: () => void): void {
  registered.resized.push(step);
}
