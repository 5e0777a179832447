// The right-click menu of a song: the listener takes it out of the recommendations, or in again.
import { html } from '../../../common/html.ts';
import { icon } from '../icons.ts';
import { idOf, isCat } from './catalog.ts';
import { toast } from './dialogs.ts';
import { current, render } from './nav.ts';
import { onAttribute, onEvent } from './registry.ts';
import { S, type TrackId } from './state.ts';
import { isNumber, store } from './store.ts';
import { t } from './text.ts';

/**
 * The list of excluded ids stops growing here: new ids go to the end and `slice(-KEPT)` cuts from
 * the front, so the one added longest ago is dropped first.
 */
const KEPT = 2000;
const EDGE = 8;

let menu: HTMLElement | undefined;

/** Ids of the songs that don't shape the recommendations. */
export function tasteEx(): number[] {
  return store.list('tasteEx', isNumber);
}

export function closeTasteMenu(): void {
  menu?.remove();
  menu = undefined;
}

// A target that `isCat` refuses returns before `preventDefault`, so the event keeps its default
// there.
onEvent('contextmenu', '.trow, [data-qid], #np', (element, event) => {
  const id: TrackId | null = element.id === 'np' ? S.cur : idOf(element.dataset['qid'] ?? element.dataset['id']);
  if (!isCat(id)) return;
  event.preventDefault();
  closeTasteMenu();
  const out = tasteEx().includes(id);
  menu = document.createElement('div');
  menu.className = 'pop ctx';
  menu.innerHTML = html`<button data-tasteex="${id}">${icon(out ? 'i-heart' : 'i-minus')}${t(
    out ? 'menu.taste_on' : 'menu.taste_off',
  )}</button>`.text;
  document.body.append(menu);
  // The menu has to be in the document before this, since `offsetWidth` of a detached element is
  // 0. In a window 1000 wide, a menu of 200 opened at 950 lands at 792. The outer `max` wins in a
  // window too narrow for both edges.
  menu.style.left = `${Math.max(EDGE, Math.min(event.clientX, innerWidth - menu.offsetWidth - EDGE))}px`;
  menu.style.top = `${Math.max(EDGE, Math.min(event.clientY, innerHeight - menu.offsetHeight - EDGE))}px`;
  menu.querySelector('button')?.focus();
});

onAttribute('data-tasteex', (button) => {
  closeTasteMenu();
  // Attributes hold strings while the stored list holds numbers, and `includes` would not match
  // one with the other.
  const id = Number(button.dataset['tasteex']);
  const list = tasteEx();
  const out = list.includes(id);
  store.set('tasteEx', out ? list.filter((other) => other !== id) : [...list, id].slice(-KEPT));
  toast(t(out ? 'menu.taste_on' : 'menu.taste_done'));
  if (current().name === 'home') render();
});

// A press comes before its click, so one inside the menu must leave it open, or the button would
// be gone before `data-tasteex` is handled.
onEvent('pointerdown', '*', (element) => {
  if (menu && !menu.contains(element)) closeTasteMenu();
});
