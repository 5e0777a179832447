// Writing another name for a playlist, in the place where the name stands. What has been written so far lies in the view's
// record, so nothing is lost when the view is drawn again meanwhile.
import { html, type Markup } from '../../../common/html.ts';
import { reveal } from '../frame/longlist.ts';
import { current, render } from '../frame/nav.ts';
import { afterRender, beforeMove, onEvent, routed } from '../frame/registry.ts';
import { t } from '../frame/text.ts';
import { myGet, plDirty, titleOf } from './playlists.ts';

/** `caret` is where the next letter goes. */
type Naming = { id: number; text: string; caret: number };

const naming = () => current()['naming'] as Naming | undefined;

/** For the element that holds nothing but the name. */
export function nameAttr(id: number): Markup {
  return html`data-rename="${id}" data-name="${id}" title="${t('my.rename')}"`;
}

function renameMy(id: number): void {
  const p = myGet(id);
  if (!p || naming()) return;
  current()['naming'] = { id, text: p.t, caret: p.t.length } satisfies Naming;
  render();
  document.querySelector<HTMLInputElement>('#my-name')?.select();
}

/** Ends the writing, and keeps the new name when it is one. */
function end(keep: boolean): void {
  const { id, text } = naming() ?? { id: 0, text: '' };
  delete current()['naming'];
  const [p, title] = [myGet(id), titleOf(text)];
  if (keep && p && title && title !== p.t) plDirty(p, { t: title });
}

/** A button that is drawn anew while it is pressed would miss its click. */
function redraw(): void {
  if (document.querySelector(':active')) addEventListener('pointerup', () => setTimeout(render), { once: true });
  else render();
}

routed('data-rename', ({ dataset }) => renameMy(Number(dataset['rename'])));

afterRender(({ root }) => {
  const now = naming();
  const name = `[data-name="${now?.id}"]`;
  const place = now && (root.querySelector(name) ?? reveal(root, now.id)?.querySelector(name));
  if (!place) return;
  place.innerHTML =
    html`<input id="my-name" class="field" maxlength="60" aria-label="${t('my.rename')}" value="${now.text}">`.text;
  const field = place.querySelector('input')!;
  field.focus();
  field.setSelectionRange(now.caret, now.caret);
});

onEvent<HTMLInputElement>('input', '#my-name', ({ value, selectionStart }) => {
  Object.assign(naming()!, { text: value, caret: selectionStart });
});

onEvent('keydown', '#my-name', (_field, event) => {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
  // Escape closes other things, too.
  event.stopImmediatePropagation();
  event.preventDefault();
  end(event.key === 'Enter');
  render();
});

onEvent('blur', '#my-name', () =>
  queueMicrotask(() => {
    // Drawn anew, the field has the focus again by now.
    if (!naming() || document.activeElement?.id === 'my-name') return;
    end(true);
    redraw();
  }),
);

beforeMove(() => end(true));
