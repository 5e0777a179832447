// Long descriptions show two lines and a word that opens them. Where the text is cut can only be found by measuring.
import { html, type Markup } from '../../../common/html.ts';
import { afterRender, onAttribute, onResize } from '../frame/registry.ts';
import { t } from '../frame/text.ts';

const LINES = 2;
/** A few pixels of letters that reach below their line don't count. */
const SLACK = 3;
const USUAL_LINE = 21;

export function description(text: string): Markup {
  return html`<div class="desc-wrap" data-full="${text}"><p class="desc"><span class="desc-t">${text}</span> <button class="desc-more" data-descmore aria-expanded="false" hidden>${t('desc.more')}</button></p></div>`;
}

/** Cuts every description under `root` to its two lines, unless it has been opened. */
function descClamp(root: ParentNode = document): void {
  for (const block of root.querySelectorAll<HTMLElement>('.desc-wrap')) {
    const paragraph = block.querySelector<HTMLElement>('.desc');
    const span = block.querySelector<HTMLElement>('.desc-t');
    const button = block.querySelector<HTMLElement>('.desc-more');
    if (paragraph && span && button) clamp(block, paragraph, span, button);
  }
}

function clamp(block: HTMLElement, paragraph: HTMLElement, span: HTMLElement, button: HTMLElement): void {
  const full = block.dataset['full'] ?? '';
  const open = block.classList.contains('open');
  span.textContent = full;
  button.hidden = !open;
  button.textContent = t(open ? 'desc.close' : 'desc.more');
  button.setAttribute('aria-expanded', String(open));
  if (open) return;

  const limit = LINES * (Number.parseFloat(getComputedStyle(paragraph).lineHeight) || USUAL_LINE) + SLACK;
  const fits = () => paragraph.offsetHeight <= limit;
  if (fits()) return;
  button.hidden = false;
  const letters = [...full];
  const cut = (length: number) => {
    span.textContent = `${letters.slice(0, length).join('').trimEnd()}…`;
  };
  let low = 0;
  let high = letters.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    cut(middle);
    if (fits()) low = middle;
    else high = middle - 1;
  }
  cut(low);
}

onAttribute('data-descmore', (button) => {
  const block = button.closest('.desc-wrap');
  block?.classList.toggle('open');
  if (block?.parentElement) descClamp(block.parentElement);
});
afterRender(({ root }) => descClamp(root));
onResize(() => descClamp());
