// Where the sections of the admin screen meet its frame. A section is a folder that `admin.ts` imports; when it is loaded
// it registers what it owns, and the frame calls it. No section edits another's file.
//
//   tab({ id: 'menus', group: 'site', at: 20, label: 'studio.sec.menu', draw: (state) => html`…` });
//   card('site', { id: 'images', at: 10, draw: (state) => html`…`, after: (element) => … });
//   action('menu-del', async (button) => …);       a click on `data-act="menu-del"`
//   form('site-form', async (form) => …);          <form id="site-form"> is sent
//   change('[data-sns-big]', async (input) => …);  a control that saves at once has another value
//   onEvent('input', '#hd-input', (input) => …);   any other event, on elements that are there or will be
//   atStart(() => loadPlays());                    the artist has come in and the first tab is drawn
//   onLoad((state) => …);                          whenever the whole state was read anew, before it is drawn
//   onLogout(() => …);                             the session ended, or the artist logged out
//
// Drawing only draws: `draw` makes markup from the state and is called at any moment (`render()` in frame.ts), only not
// while a mouse button is down: then the page changes with its release. The frame keeps what the artist is typing, the
// focus and the place on the page, as long as fields have an `id` or a `name`. Text counts as being typed until its `form`
// or `change` has settled without an error; then the field shows the state again.
//
// Styles: `import './menus.css'` in the section. Tokens and components (.card .btn .icon .field .switch .check .chip .msg
// .dialog) are in frame.css. Dialogs: `_app/shared/dialogs.ts`.
//
// A handler may return a promise. Until it settles, its control has `aria-busy`, keeps the focus and can't be used twice.
// What it throws is shown: for a form in its element `data-error` (`<p class="msg err" role="alert" data-error></p>`),
// else as a notice. So a handler catches only what it has more to say about.
//
// After a session is lost, `S.state` is null until the artist is back. Whatever still runs then gets the refusal
// `err.auth.required` from `loaded()` and `api()`. All records are new after a load, so keep ids and not records.
import type { Markup } from '../../../../common/html.ts';
import type { AdminState } from './state.ts';

export type Part = {
  id: string;
  /** The order among its neighbours. */
  at: number;
  draw?: (state: AdminState) => Markup;
  /** Runs when it stands on the page: measuring, wiring, asking for more. */
  after?: (element: HTMLElement) => void;
};

export type Tab = Part & {
  /** The main tab that it belongs to; without one it is a main tab itself. */
  group?: 'site';
  /** Key of its name. */
  label: string;
  /** Key of its help text. */
  help?: string;
  /** Only there where a deployment has several sites. */
  multi?: boolean;
  /** Whether its name carries a dot, and the key of what the dot means. */
  news?: () => string | false;
  /** Runs when another tab takes its place. */
  leave?: () => void;
};

type Handler<T extends HTMLElement, E extends Event = Event> = (element: T, event: E) => unknown;

export const registered = {
  tabs: [] as Tab[],
  cards: new Map<string, Part[]>(),
  actions: new Map<string, Handler<HTMLElement, MouseEvent>>(),
  forms: new Map<string, Handler<HTMLFormElement, SubmitEvent>>(),
  changes: [] as { selector: string; handler: Handler<HTMLElement> }[],
  start: [] as (() => unknown)[],
  load: [] as ((state: AdminState) => unknown)[],
  logout: [] as (() => void)[],
};

/** A tab's panel holds what its `draw` gives, and its cards below. */
export function tab(entry: Tab): void {
  insert(registered.tabs, entry);
}

/** A part of a tab's panel, which may be somebody else's. It stands in an element of its own: `<section id="card-…">`. */
export function card(tabId: string, entry: Part): void {
  const cards = registered.cards.get(tabId) ?? [];
  registered.cards.set(tabId, cards);
  insert(cards, entry);
}

export function action(name: string, handler: Handler<HTMLElement, MouseEvent>): void {
  registered.actions.set(name, handler);
}

export function form(id: string, handler: Handler<HTMLFormElement, SubmitEvent>): void {
  registered.forms.set(id, handler);
}

/** For controls that save at once. When it fails, a switch, radio or select goes back to what the state says. */
export function change<T extends HTMLElement = HTMLInputElement>(selector: string, handler: Handler<T>): void {
  registered.changes.push({ selector, handler: handler as Handler<HTMLElement> });
}

export function onEvent<T extends HTMLElement = HTMLElement, K extends keyof DocumentEventMap = keyof DocumentEventMap>(
  type: K,
  selector: string,
  handler: Handler<T, DocumentEventMap[K]>,
): void {
  const listener = (event: DocumentEventMap[K]) => {
    const element = event.target instanceof Element ? event.target.closest<T>(selector) : null;
    if (element) handler(element, event);
  };
  document.addEventListener(type, listener, { capture: DONT_BUBBLE.has(type) });
}
const DONT_BUBBLE = new Set<string>(['focus', 'blur', 'load', 'error', 'scroll', 'toggle']);

export function atStart(step: () => unknown): void {
  registered.start.push(step);
}

/** Drawing waits for what the step promises. */
export function onLoad(step: (state: AdminState) => unknown): void {
  registered.load.push(step);
}

export function onLogout(step: () => void): void {
  registered.logout.push(step);
}

function insert<T extends Part>(list: T[], entry: T): void {
  list.push(entry);
  list.sort((a, b) => a.at - b.at);
}
