// Another order for a playlist: its songs are dragged, or moved with the arrow keys, and kept when the listener says so.
// Until then the order lies in the view's record, and it is gone when the listener leaves the view.
import { html, type Markup } from '../../../common/html.ts';
import { idOf } from '../frame/catalog.ts';
import { closePop, toast } from '../frame/dialogs.ts';
import { reveal } from '../frame/longlist.ts';
import { current, render } from '../frame/nav.ts';
import { beforeMove, onAttribute, onEvent } from '../frame/registry.ts';
import type { TrackId } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { trackRows } from '../views/cards.ts';
import { known, myGet, plDirty } from './playlists.ts';

/** So near to an edge of the sheet a dragged song scrolls it, and so far at each step, in pixels. */
const EDGE = 60;
const SCROLL = 14;

const ROW = '.ordering > .trow[data-oid], .ordering .run > .trow[data-oid]';

/** Where the dragged song would be dropped. */
let drag: { row: HTMLElement; id: TrackId; beside?: TrackId; below?: boolean } | undefined;

/** The order that the listener is making, while the view on screen has one. */
const ordering = () => current()['order'] as TrackId[] | undefined;

/** The bar that ends it, and the table in its present order. */
export function orderTable(ids: readonly TrackId[], id: number): Markup {
  return html`<div class="ord-bar"><p>${t('ord.hint')}</p><button class="btn plain" data-ordno>${t('ord.cancel')}</button><button class="btn primary" data-ordok>${t(
    'ord.done',
  )}</button></div>${trackRows(ids, { ctx: `mypl:${id}`, order: true })}`;
}

function ordStart(): void {
  const p = myGet(current()['id']);
  if (!p) return;
  current()['order'] = known(p);
  render();
}

function ordDone(): void {
  const p = myGet(current()['id']);
  const order = ordering();
  stop();
  if (!p || !order) return;
  const has = new Set(p.tr);
  // Songs that aren't known at the moment keep their order behind the others.
  plDirty(p, { tr: [...new Set([...order.filter((id) => has.has(id)), ...p.tr])] });
  render();
  toast(t('ord.saved'));
}

const stop = () => delete current()['order'];

/** The keyboard goes on here: the button that it was on is gone. */
function takeUp(selector: string): void {
  if (document.activeElement === document.body)
    $('center').querySelector<HTMLElement>(selector)?.focus({ preventScroll: true });
}

function move(id: TrackId, to: number): void {
  const others = ordering()!.filter((other) => other !== id);
  current()['order'] = others.toSpliced(to, 0, id);
}

onAttribute('data-ord', () => {
  closePop();
  ordStart();
  takeUp(ROW);
});
onAttribute('data-ordok', () => {
  ordDone();
  takeUp('[data-ord]');
});
onAttribute('data-ordno', () => {
  stop();
  render();
  takeUp('[data-ord]');
});
beforeMove(stop);

// ---- with the mouse

onEvent('dragstart', ROW, (row, event) => {
  drag = { row, id: idOf(row.dataset['oid']) };
  event.dataTransfer!.effectAllowed = 'move';
  event.dataTransfer!.setData('text/plain', row.dataset['oid']!);
  row.classList.add('dragging');
});

onEvent('dragover', '#center', (center, event) => {
  if (!drag) return;
  event.preventDefault();
  const { top, bottom } = center.getBoundingClientRect();
  if (event.clientY < top + EDGE) center.scrollTop -= SCROLL;
  else if (event.clientY > bottom - EDGE) center.scrollTop += SCROLL;
  const row = (event.target as Element).closest<HTMLElement>(ROW);
  if (!row || row === drag.row) return;
  const at = row.getBoundingClientRect();
  const below = event.clientY > at.top + at.height / 2;
  Object.assign(drag, { beside: idOf(row.dataset['oid']), below });
  row[below ? 'after' : 'before'](drag.row);
});

onEvent('drop', '#center', (_center, event) => drag && event.preventDefault());

onEvent('dragend', '*', () => {
  if (!drag) return;
  const { id, beside, below } = drag;
  drag.row.classList.remove('dragging');
  drag = undefined;
  const others = ordering()?.filter((other) => other !== id);
  if (!others || beside === undefined) return;
  move(id, others.indexOf(beside) + Number(below));
  render();
});

// ---- with the keyboard

onEvent('keydown', ROW, (row, event) => {
  const by = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  const order = ordering();
  if (!by || !order) return;
  // The key would go to the next row otherwise.
  event.preventDefault();
  event.stopImmediatePropagation();
  const id = idOf(row.dataset['oid']);
  const to = order.indexOf(id) + by;
  if (to < 0 || to >= order.length) return;
  move(id, to);
  render();
  const moved =
    reveal($('center'), id) ?? $('center').querySelector<HTMLElement>(`[data-oid="${CSS.escape(String(id))}"]`);
  moved?.focus({ preventScroll: true });
  moved?.scrollIntoView({ block: 'nearest' });
});
