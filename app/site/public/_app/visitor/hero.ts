// The head of the page. The server draws it; its texts in the visitor's language and its buttons come from here.

import { html } from '../../../../common/html.ts';
import { icon } from '../shared/icons.ts';
import { t, tn } from '../shared/texts.ts';
import { afterRender, page, shuffled } from './page.ts';
import { playQueue } from './player.ts';

const RESIZED_MS = 150;

export function setUpHero(): void {
  afterRender(label);
  // One listener on the whole head, because `label` replaces the two buttons on each render and
  // listeners of their own would go with them.
  document.querySelector('.tvr-hero')?.addEventListener('click', (event) => {
    const target = event.target as Element;
    target.closest('.tvr-hero-more')?.parentElement?.classList.add('is-open');
    const order = target.closest<HTMLElement>('[data-hero]')?.dataset['hero'];
    if (order) playQueue(order === 'shuffle' ? shuffled(page.allIds) : page.allIds);
  });
  let resized: ReturnType<typeof setTimeout>;
  addEventListener('resize', () => {
    clearTimeout(resized);
    // Measured once the size has been still for 150 ms, not at each of the many resize events.
    resized = setTimeout(measureText, RESIZED_MS);
  });
}

function label(): void {
  const count = document.querySelector('.tvr-hero-count');
  if (count) count.textContent = tn('hero.track_count', page.allIds.length);
  const actions = document.getElementById('tvr-hero-actions');
  if (actions) {
    const buttons = html`<button type="button" class="tvr-btn is-primary" data-hero="play">${icon('play')}${t('hero.play_all')}</button><button type="button" class="tvr-btn" data-hero="shuffle">${icon('shuffle')}${t('hero.shuffle')}</button>`;
    // Without songs there is nothing to play, so the buttons are taken out.
    actions.innerHTML = page.allIds.length > 0 ? buttons.text : '';
  }
  const more = document.querySelector('.tvr-hero-more');
  if (more) more.textContent = t('hero.more');
  measureText();
}

/** A description that is cut off can be opened. */
function measureText(): void {
  const block = document.querySelector('.tvr-hero-desc');
  const text = block?.querySelector('p');
  // Once opened, the block keeps the state it has and is not measured again.
  if (!block || !text || block.classList.contains('is-open')) return;
  // Both heights are rounded, so up to 2 px more does not count as cut off: 62 against 60 is still
  // whole, 63 is not.
  block.classList.toggle('has-more', text.scrollHeight > text.clientHeight + 2);
}
