// Where the features of the page meet the frame. A feature module registers what it owns when it is loaded: its views,
// its clicks, its part of the window and its start-up steps. The frame calls them; no feature edits another's file.
//
//   view<{ id: number }>('album', (record) => html`…`);         what the centre shows for { name: 'album', id }
//   routed('data-like', (element) => toggleLike(…));            an attribute of the shared vocabulary (list in clicks.ts)
//   action('next', () => next(false));                          data-act="next"
//   onAttribute('data-descmore', (element) => …);               a feature's own attribute: the click ends there
//   onEvent('change', '[data-set]', (input) => …);              any other event that bubbles
//   painter('side', renderSide); … paint('side');               a surface of the window, and whoever wants it redrawn
//   atStart('playback', () => …);                               a step of the start-up, in the order of START_PHASES
//   atIndex(() => addLocalSongs());                             own songs and caches whenever a snapshot is indexed
//   onMember((member) => …);                                    somebody signed in or out
//   onSnapshot(({ first }) => …);                               after indexing, before the view is drawn again
//   afterRender(({ root, record, before }) => …);               measuring and wiring of what has just been drawn
import type { Markup } from '../../../common/html.ts';
import type { Member } from '../../bridge/records.ts';
import type { TrackId } from './state.ts';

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
type Draw = (record: ViewRecord) => Markup;

/**
 * The steps of the start-up in their order: playback reads its modes and volume; the outbox is told `DEVICE` and
 * followed; the local library, site updates and whatever else listens to the bridge; the account; the first painting.
 * The catalog is fetched after the last one.
 */
export const START_PHASES = ['playback', 'outbox', 'library', 'account', 'paint'] as const;
export type StartPhase = (typeof START_PHASES)[number];

/**
 * The surfaces around the view: `lib` fills the element `library` above the left menu (the menu is the frame's), `side`
 * the element `side`, `now` picture, title and buttons of the player bar, `seek` its times and bar, `vol` its volume,
 * `playing` the marks of the playing track everywhere, `outbox` the line about waiting plays.
 */
export type Surface = 'lib' | 'side' | 'now' | 'seek' | 'vol' | 'playing' | 'outbox';

export type Rendered = {
  /** The centre panel with its new content. */
  root: HTMLElement;
  record: ViewRecord;
  /** Name of the view drawn before this one. */
  before: string | undefined;
};

type Click = (element: HTMLElement, event: MouseEvent) => void;

export const registered = {
  views: new Map<string, Draw>(),
  routes: new Map<string, Click>(),
  actions: new Map<string, Click>(),
  own: [] as { selector: string; handler: Click }[],
  painters: new Map<Surface, () => void>(),
  start: [] as { phase: StartPhase; step: () => void }[],
  index: [] as (() => void)[],
  snapshot: [] as ((update: { first: boolean }) => void)[],
  member: [] as ((member: Member | null, changed: boolean) => void)[],
  events: [] as { type: string; listener: (event: Event) => void; capture: boolean }[],
  rendered: [] as ((drawn: Rendered) => void)[],
  moving: [] as (() => void)[],
  resized: [] as (() => void)[],
};

/** Draws the view `name` from its record and the indexes alone: it is drawn again at any moment. */
export function view<P = object>(name: string, draw: (record: RecordOf<P>) => Markup): void {
  registered.views.set(name, draw as Draw);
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

/** Runs inside `index`, when tracks and sites are there and albums and playlists are not. */
export function atIndex(step: () => void): void {
  registered.index.push(step);
}

export function onSnapshot(step: (update: { first: boolean }) => void): void {
  registered.snapshot.push(step);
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
