// What a click does. The page's content policy allows no handlers in markup, so every clickable element says in a data
// attribute what it is for. A feature's own attributes are looked for first; then one dispatcher goes through the shared
// vocabulary below.
import { closePop } from './dialogs.ts';
import { current, go, step } from './nav.ts';
import { action, registered, routed, type ViewRecord } from './registry.ts';
import { tvr } from './state.ts';
import { store } from './store.ts';
import { $ } from './text.ts';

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
  'data-open', // view, data-id and what else the view reads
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

/** One click on the picture plays a row, on the number where a row has no picture; elsewhere it selects the row. */
function clickRow(row: HTMLElement, event: MouseEvent): void {
  const target = event.target as Element;
  if (target.closest('a') || row.hasAttribute('data-mmrow')) return;
  if (target.closest(playSpot(row))) {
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
  if (!element.hasAttribute('data-mmrow') && target.closest(playSpot(element))) return;
  registered.routes.get('trow')?.(element, event);
}

function playSpot(row: HTMLElement): string {
  return row.querySelector('.pic') ? '.pic' : '.n';
}

// ---- opening views

type Data = DOMStringMap;

/** Views whose record holds more than an id, or nothing at all. */
const RECORDS: Record<string, (data: Data) => Omit<ViewRecord, 'name'> & { name?: string }> = {
  liked: () => ({}),
  genre: (d) => genreChart(d['id'] ?? '', d),
  genres: (d) => genreChart('', d),
  charts: (d) => ({
    ...given({ k: d['k'], sc: d['sc'], pd: d['pd'] }),
    g: d['g'] ?? '',
    sub: d['sub'] ?? '',
    mood: d['mood'] ?? '',
    p: Number(d['p']) || 0,
  }),
  chan: (d) => ({ id: Number(d['id']), ...given({ al: d['al'], m: d['m'] }), ...(d['mg'] && { mg: 1 }) }),
  artists: (d) => given({ tab: d['atab'], cc: d['acc'] }),
  studio: (d) => given({ ch: Number(d['id']) || undefined, tab: d['stab'], sec: d['ssec'] }),
  newsongs: (d) => given({ lg: d['nlg'] }),
  mymusic: (d) => given({ pl: d['pl'] }),
  track: (d) => ({ id: Number(d['id']), hl: Number(d['id']) }),
};
const PLAIN = ['home', 'playlists', 'myhub', 'myalbums', 'sitemake', 'master', 'games', 'site', 'settings'];

/** Views of which another choice takes the place of the one before. */
const IN_PLACE: Record<string, (data: Data) => boolean> = {
  charts: (d) => d['same'] === '1',
  artists: () => current().name === 'artists',
  newsongs: (d) => !!d['nlg'] && current().name === 'newsongs',
};

routed('data-open', (element, event) => {
  if ((event.target as Element).closest('.fab')) return;
  const data = element.dataset;
  const name = data['open']!;
  if (name === 'home') emptySearch();
  if (name === 'newsongs' && data['nlg']) store.set('newLang', data['nlg']);
  const rest = RECORDS[name]?.(data) ?? (PLAIN.includes(name) ? {} : { id: Number(data['id']) });
  go({ name, ...rest }, IN_PLACE[name]?.(data));
});

/** There is no page for a genre: it opens that genre's chart, for the period that is on screen. */
function genreChart(genre: string, data: Data): Omit<ViewRecord, 'name'> & { name: string } {
  return { name: 'charts', k: 'global', g: genre, sub: data['sub'] ?? '', pd: (current()['pd'] as string) || 'daily' };
}

/** Without the members that are absent or empty. */
function given<T extends Record<string, unknown>>(values: T): Partial<T> {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value)) as Partial<T>;
}

function emptySearch(): void {
  $<HTMLInputElement>('q').value = '';
}

// ---- effects that belong to nobody else

routed('data-ext', (element) => void tvr.open(element.dataset['ext']!));

action('back', () => step(-1));
action('fwd', () => step(1));
action('home', () => {
  emptySearch();
  go({ name: 'home' });
});
action('to-tray', () => void tvr.toTray());
