// What a click does. The page's content policy allows no handlers in markup, so every clickable element says in a data
// attribute what it is for. A feature's own attributes are looked for first; then one dispatcher goes through the shared
// vocabulary below.
import { closePop } from './dialogs.ts';
import { current, go, step } from './nav.ts';
import { action, registered, routed } from './registry.ts';
import { tvr } from './state.ts';

/**
 * The shared vocabulary. The innermost element with any of these counts; on it the first one in this order.
 * `trow` is no attribute but a row of a track table: its handler plays the row.
 */
const ORDER = [
  'data-like', // track id
  'data-add', // track id
  'data-addall', // list kind, data-id
  'data-rm', // track id, data-my
  'data-rename', // playlist id
  'data-delmy', // playlist id
  'data-newmy',
  'data-ext', // web address
  'data-play', // list kind, data-id, data-toggle
  'data-shuffle', // list kind, data-id
  'data-qid', // track id
  'data-pid', // track id, data-plist, data-pi
  'data-qjump', // place in the queue
  'data-filter', // library tab
  'data-open', // view, data-id or whatever else the view's `from` reads
  'trow',
  'data-act', // name of an action
] as const;

const ROW = '.trow:not(.head, .head-row)';
const ROUTED = ORDER.map((name) => (name === 'trow' ? ROW : `[${name}]`)).join();

/** Starts listening to the whole page. */
export function listen(): void {
  document.addEventListener('click', ownClick, true);
  document.addEventListener('click', dispatch);
  document.addEventListener('dblclick', playRow);
  for (const { type, listener, capture } of registered.events) document.addEventListener(type, listener, capture);
}

/** A feature's own attributes. The innermost element that carries any of them has the click, which ends there. */
function ownClick(event: MouseEvent): void {
  if (!(event.target instanceof Element)) return;
  const element = event.target.closest<HTMLElement>(registered.own.map((own) => own.selector).join() || ':not(*)');
  if (!element || isOff(element)) return;
  event.stopPropagation();
  for (const { selector, handler } of registered.own) if (element.matches(selector)) handler(element, event);
}

function dispatch(event: MouseEvent): void {
  if (!(event.target instanceof Element)) return;
  if (!event.target.closest('.pop')) closePop();
  const element = event.target.closest<HTMLElement>(ROUTED);
  if (!element || isOff(element)) return;
  const name = ORDER.find((n) => (n === 'trow' ? element.matches(ROW) : element.hasAttribute(n)));
  if (name === 'trow') clickRow(element, event);
  else if (name === 'data-act') registered.actions.get(element.dataset['act']!)?.(element, event);
  else if (name) registered.routes.get(name)?.(element, event);
}

function isOff(element: HTMLElement): boolean {
  return element instanceof HTMLButtonElement && element.disabled;
}

// ---- rows of a track table

/** Where a row shows the play sign. A row that can be moved has its handle in place of the number. */
const PLAYS = '.pic, .n:not(:has(.grip))';

/** One click on the picture or on the number plays a row; elsewhere it selects the row. */
function clickRow(row: HTMLElement, event: MouseEvent): void {
  const target = event.target as Element;
  if (target.closest('a') || row.hasAttribute('data-mmrow')) return;
  if (target.closest(PLAYS)) {
    // The second click of a double click has been answered by the first.
    if (event.detail < 2) registered.routes.get('trow')?.(row, event);
    return;
  }
  for (const other of document.querySelectorAll('.trow.sel')) other.classList.remove('sel');
  row.classList.add('sel');
}

function playRow(event: MouseEvent): void {
  const target = event.target as Element;
  const element = target.closest<HTMLElement>(ROUTED);
  if (!element?.matches(ROW) || target.closest('a, input, button')) return;
  if (!element.hasAttribute('data-mmrow') && target.closest(PLAYS)) return;
  registered.routes.get('trow')?.(element, event);
}

// ---- opening views

routed('data-open', (element, event) => {
  if ((event.target as Element).closest('.fab')) return;
  const data = element.dataset;
  const name = data['open']!;
  const { from = idOnly, inPlace } = registered.views.get(name) ?? {};
  go({ name, ...from(data) }, current().name === name && inPlace?.(data));
});

function idOnly({ id }: DOMStringMap): { id?: number } {
  return Number(id) ? { id: Number(id) } : {};
}

// ---- effects that belong to nobody else

routed('data-ext', (element) => void tvr.open(element.dataset['ext']!));

action('back', () => step(-1));
action('fwd', () => step(1));
action('home', () => go({ name: 'home' }));
action('to-tray', () => void tvr.toTray());
