// Where the listener is. Every visited view lies as a small record on a stack with a cursor; `render` draws the record
// under the cursor from what it holds and from the indexes alone.
import { html, type Markup } from '../../../common/html.ts';
import { icon } from '../icons.ts';
import { idOf } from './catalog.ts';
import { layOut } from './layout.ts';
import { reveal } from './longlist.ts';
import { libNav } from './menu.ts';
import { put } from './put.ts';
import { paint, registered, type ViewRecord } from './registry.ts';
import { S, type TrackId } from './state.ts';
import { $, t } from './text.ts';

const HOME: ViewRecord = { name: 'home' };
/** How long after drawing a marked row is scrolled to, in ms. */
const HL_DELAY = 60;

let drawn: ViewRecord | undefined;

/** The record of the view on screen. */
export function current(): ViewRecord {
  return S.nav[S.navAt] ?? HOME;
}

/** Opens a view. With `replace` it takes the place of the current one, so that back leaves both. */
export function go(record: ViewRecord, replace = false): void {
  for (const step of registered.moving) step();
  if (replace && S.nav.length > 0) {
    S.nav[S.navAt] = record;
  } else {
    S.nav.splice(S.navAt + 1, Infinity, record);
    S.navAt = S.nav.length - 1;
  }
  render();
}

/** One step back (-1) or forward (1), where there is one. */
export function step(by: -1 | 1): void {
  if (!S.nav[S.navAt + by]) return;
  for (const moving of registered.moving) moving();
  S.navAt += by;
  render();
}

/** Draws the current view again. The same record stays where it was scrolled to; another one starts at its top. */
export function render(): void {
  const record = current();
  $<HTMLButtonElement>('btn-back').disabled = S.navAt <= 0;
  $<HTMLButtonElement>('btn-fwd').disabled = S.navAt >= S.nav.length - 1;
  $('btn-home').classList.toggle('on', record.name === HOME.name);
  const center = $('center');
  const before = drawn;
  const again = before === record;
  const scrolledTo = again ? center.scrollTop : 0;
  const marked = again ? markedRows(center) : [];
  center.style.removeProperty('--tint');
  drawMenu();
  if (!S.snap) return;

  // What has the focus in a view that is left has no successor in the next one.
  const held = document.activeElement;
  if (before?.name !== record.name && held instanceof HTMLElement && center.contains(held)) held.blur();

  drawn = record;
  const view = registered.views.get(record.name) ?? registered.views.get(HOME.name);
  put(center, html`<div class="hero-bg"></div>${view?.draw(record)}`);
  layOut(center);
  for (const after of registered.rendered) after({ root: center, record, before: before?.name });
  for (const { id, at, classes } of marked) rowOf(center, id, at)?.classList.add(...classes);
  if (record.hl !== undefined && !again) showRow(center, record.hl);
  // Only now the new content has its full height.
  center.scrollTop = scrolledTo;
  paint('playing', 'lib');
  if (!again) announce(center);
}

/** Opens a view as an earlier run has drawn it. It is drawn again when the catalog is there. */
export function showKept(record: ViewRecord, view: Markup): void {
  go(record);
  drawn = record;
  const center = $('center');
  put(center, html`<div class="hero-bg"></div>${view}`);
  layOut(center);
  announce(center);
}

/** Adds to such a view what is out of sight when it opens. */
export function extendKept(view: Markup): void {
  const center = $('center');
  center.insertAdjacentHTML('beforeend', view.text);
  layOut(center);
}

let menu = '';

/** Draws the left menu, which shows only what can be opened. Most views and every letter of a search leave it as it is. */
export function drawMenu(): void {
  const markup = libNav(current().name);
  if (markup.text !== menu) put($('menu'), markup);
  menu = markup.text;
}

/** What a view shows when the catalog no longer holds its item. */
export function missing(): Markup {
  return html`<div class="empty">${icon('i-note')}<p>–</p></div>`;
}

/** The rows that the listener has selected or was led to. */
function markedRows(center: HTMLElement): { id: TrackId; at: number; classes: string[] }[] {
  return [...center.querySelectorAll<HTMLElement>('.trow[data-id]:is(.sel, .hl)')].map((row) => ({
    id: idOf(row.dataset['id']),
    at: Number(row.dataset['row']),
    classes: ['sel', 'hl'].filter((name) => row.classList.contains(name)),
  }));
}

/** The row of a song; of several the one at that place. */
function rowOf(center: HTMLElement, id: TrackId, at = 0): HTMLElement | undefined {
  const rows = [...center.querySelectorAll<HTMLElement>('.trow[data-id]')].filter(
    (row) => idOf(row.dataset['id']) === id,
  );
  return reveal(center, id, at) ?? rows.find((row) => Number(row.dataset['row']) === at) ?? rows[0];
}

function showRow(center: HTMLElement, id: TrackId): void {
  const row = rowOf(center, id);
  if (!row) return;
  row.classList.add('hl');
  setTimeout(() => row.scrollIntoView({ block: 'center' }), HL_DELAY);
}

/** Tells screen readers which view has opened, and takes up the focus when it stood in the view that is gone. */
function announce(center: HTMLElement): void {
  const title = center.querySelector('h1')?.textContent?.trim() || t(`menu.${current().name}`);
  center.setAttribute('aria-label', title);
  if (document.activeElement === document.body && S.nav.length > 1) center.focus({ preventScroll: true });
  else $('said').textContent = title;
}
