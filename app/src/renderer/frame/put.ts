// Puts markup into the page. Whoever works with the keyboard keeps their place: when the focused element is drawn
// again, its successor has the focus.
import type { Markup } from '../../../common/html.ts';
import { listAround, mountLists, reveal } from './longlist.ts';

export function put(element: HTMLElement, markup: Markup): void {
  const held = document.activeElement;
  const name = held instanceof HTMLElement && held !== element && element.contains(held) ? nameOf(held) : undefined;
  const caret = isText(held) ? held.selectionStart : null;
  const around = name && listAround(held!);
  element.innerHTML = markup.text;
  mountLists(element);
  if (!name) return;
  if (around) reveal(element, around.keys[around.at]!, around.at);
  const next = successor(element, name);
  // A row of a table can be reached only once the layout has said which; it has the focus before that.
  if (next && next.tabIndex < 0) next.tabIndex = -1;
  next?.focus({ preventScroll: true });
  if (caret !== null && isText(next)) next.setSelectionRange(caret, caret);
}

function isText(field: unknown): field is HTMLInputElement | HTMLTextAreaElement {
  return field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && field.type !== 'checkbox');
}

type Name = { tag: string; key: string };

/** The element of that name in what has been drawn anew. */
export function successor(root: HTMLElement, { tag, key }: Name): HTMLElement | undefined {
  return [...root.querySelectorAll<HTMLElement>(tag)].find((element) => nameOf(element).key === key);
}

/** What an element is called in the markup: its id, else everything that says what a click on it does. */
export function nameOf(element: HTMLElement): Name {
  const { data, tag } = { data: { ...element.dataset }, tag: element.tagName.toLowerCase() };
  return { tag, key: element.id || JSON.stringify([data, element.getAttribute('name')]) };
}
