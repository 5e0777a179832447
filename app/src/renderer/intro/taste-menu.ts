// The right-click menu of a song: the listener takes it out of the recommendations, or in again.
import { html } from '../../../common/html.ts';
import { idOf, isCat } from '../frame/catalog.ts';
import { closePop, openPop, toast } from '../frame/dialogs.ts';
import { current, render } from '../frame/nav.ts';
import { onAttribute, onEvent } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { isNumber, store } from '../frame/store.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';

/**
 * When the list is full, adding a song drops the one that was added first.
 */
const KEPT = 2000;
const EDGE = 8;

/** Ids of the songs that don't shape the recommendations. */
export function tasteEx(): number[] {
  return store.list('tasteEx', isNumber);
}

onEvent('contextmenu', '.trow, [data-qid], #np', (element, event) => {
  // The #np element stands for the current song; elsewhere data-qid goes before data-id.
  const id: TrackId | null = element.id === 'np' ? S.cur : idOf(element.dataset['qid'] ?? element.dataset['id']);
  // Has to come before preventDefault, so that anything else keeps the browser's own menu.
  if (!isCat(id)) return;
  event.preventDefault();
  const out = tasteEx().includes(id);
  const text = t(out ? 'menu.taste_on' : 'menu.taste_off');
  const menu = openPop(
    html`<button data-tasteex="${id}">${icon(out ? 'i-heart' : 'i-minus')}${text}</button>`,
    element,
    'ctx',
  );
  // The menu must already be open, or it has no width to measure. In a window 1000 wide, a menu of
  // 200 opened at 900 moves to 792. The outer max lets the left edge win when the menu doesn't
  // fit.
  menu.style.left = `${Math.max(EDGE, Math.min(event.clientX, innerWidth - menu.offsetWidth - EDGE))}px`;
  menu.style.top = `${Math.max(EDGE, Math.min(event.clientY, innerHeight - menu.offsetHeight - EDGE))}px`;
});

onAttribute('data-tasteex', (button) => {
  closePop();
  // The attribute is text, while the stored list holds numbers.
  const id = Number(button.dataset['tasteex']);
  const list = tasteEx();
  const out = list.includes(id);
  store.set('tasteEx', out ? list.filter((other) => other !== id) : [...list, id].slice(-KEPT));
  toast(t(out ? 'menu.taste_on' : 'menu.taste_done'));
  // The home view is drawn again at once, so its rows can follow the change.
  if (current().name === 'home') render();
});
