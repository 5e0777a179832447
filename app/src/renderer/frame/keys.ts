// Keyboard and the extra buttons of the mouse. Everything that a click reaches, a key reaches too: rows and cards are
// opened with Enter, tables are walked with the arrow keys.
import { closePop, popOf } from './dialogs.ts';
import { $ } from './text.ts';

const WRITES = 'input:not([type=checkbox], [type=radio], [type=range]), textarea, select, [contenteditable=true]';
/** The keys that move the focus. */
const LEADING = new Set(['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End']);
const CONTROLS = 'button, a[href], summary, input, [role=button], [role=link], [role=slider]';

/** Whether the focus came with the keyboard. Chromium's own mark can't tell: it is set by any key, before we hear of it. */
let led = false;

export function listenToKeys(): void {
  let moving = false;
  const hear = (event: Event) => {
    if (event instanceof KeyboardEvent) moving = LEADING.has(event.key);
    else if (event instanceof PointerEvent) led = moving = false;
    else led ||= moving;
  };
  for (const type of ['keydown', 'pointerdown', 'focusin']) document.addEventListener(type, hear, true);
  document.addEventListener('keydown', onKey);
  document.addEventListener('mouseup', (event) => {
    if (event.button === 3) $('btn-back').click();
    if (event.button === 4) $('btn-fwd').click();
  });
}

function onKey(event: KeyboardEvent): void {
  const held = event.target instanceof HTMLElement ? event.target : document.body;
  // The key belongs to the word that is being put together from several of them.
  if (event.isComposing) return;
  // By its place where the keyboard has no Latin letters.
  const isK = /^[a-z]$/i.test(event.key) ? event.key.toLowerCase() === 'k' : event.code === 'KeyK';
  if (isK && (event.ctrlKey || event.metaKey)) {
    event.preventDefault();
    closePop();
    $<HTMLInputElement>('q').select();
    return;
  }
  if (document.querySelector('dialog[open]')) return;
  if (event.key === 'Escape') closePop();
  if (held.id === 'q' && event.key === 'ArrowDown') intoResults(event);
  if (held.matches(WRITES)) return;
  if (event.altKey && event.key === 'ArrowLeft') $('btn-back').click();
  else if (event.altKey && event.key === 'ArrowRight') $('btn-fwd').click();
  else if (event.key === ' ') space(held, event);
  else if (event.key === 'Enter') enter(held, event);
  else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') arrow(held, event);
}

/** From the search box to the first song that was found. */
function intoResults(event: KeyboardEvent): void {
  const row = $('center').querySelector<HTMLElement>('.trow[data-id]');
  if (!row) return;
  event.preventDefault();
  row.focus();
}

/** Plays or pauses, unless the keyboard has led to a control: that one is meant then. */
function space(held: HTMLElement, event: KeyboardEvent): void {
  if (led && held.matches(CONTROLS)) {
    if (!held.matches('button, a[href], summary, input')) enter(held, event);
    return;
  }
  event.preventDefault();
  $('b-play').click();
}

/** Elements that are no buttons by nature are pressed by Enter too. On a track row it plays, as a double click does. */
function enter(held: HTMLElement, event: KeyboardEvent): void {
  if (held.matches('button, a[href], summary, input') || held === document.body) return;
  if (held.matches('.trow')) held.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
  else if (
    held.matches('[data-open], [data-act], [data-ext], [data-play], [data-qid], [data-pid], [data-qjump], [role]')
  ) {
    held.click();
  } else return;
  event.preventDefault();
}

/** From row to row in a table, from entry to entry in a pop-up. */
function arrow(held: HTMLElement, event: KeyboardEvent): void {
  const by = event.key === 'ArrowDown' ? 1 : -1;
  const list = popOf()
    ? [...document.querySelectorAll<HTMLElement>('.pop button:not(:disabled)')]
    : held.matches('.trow')
      ? [...(held.closest('.tracks')?.querySelectorAll<HTMLElement>('.trow[data-id]') ?? [])]
      : [];
  const next = list[list.indexOf(held) + by];
  if (!next) return;
  event.preventDefault();
  if (held.matches('.trow')) held.tabIndex = -1;
  if (next.matches('.trow')) next.tabIndex = 0;
  next.focus();
}
