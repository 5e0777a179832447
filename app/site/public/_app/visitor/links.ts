// The artist's places in the social networks: their view, and the names in the bar that the skin shows.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageSocial } from '../../../src/page/pagedata-types.ts';
import { spriteOf } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { emptyState, section, wayHome } from './markup.ts';
import { afterRender, page, views } from './page.ts';

const SPRITE = '/_app/socials.svg';
/**
 * Keys and icon names end up in class names and in the fragment of the sprite's address, so only
 * plain characters pass.
 */
const NAME = /^[a-z0-9_-]+$/;

/**
 * Both the view and the bar go through this filter, so an entry with an odd key or without https
 * appears in neither view nor new labels.
 */
export function socials(): PageSocial[] {
  return page.data.socials.filter(
    ({ key, icon, url }) => NAME.test(key) && NAME.test(icon) && url.startsWith('https://'),
  );
}

export function setUpLinks(): void {
  views.set('links', (id) => {
    // A known key in the address leads straight to that network. `more` is kept for the view
    // itself, even if a network had that key.
    const named = socials().find(({ key }) => key === id && id !== 'more');
    if (named) {
      // Replacing leaves no entry in the history, so the back button does not land here and get
      // sent on again.
      location.replace(named.url);
      return undefined;
    }
    const title = t('links.title');
    return { title, main: section({ title, name: 'tvr-view-links' }, linkList(id)) };
  });
  afterRender(labelBar);
}

function linkList(first: string): Markup {
  const all = socials();
  if (all.length === 0) return emptyState(html`${t('links.empty')}<br>${wayHome()}`, 'link');
  const isFirst = ({ key }: PageSocial) => key === first;
  const item = (social: PageSocial) =>
    html`<li><a class="tvr-social is-${social.key}${isFirst(social) && ' is-highlight'}" href="${social.url}" target="_blank" rel="noopener"><svg class="tvr-social-icon" aria-hidden="true" focusable="false"><use href="${spriteOf(page.data.sprite, SPRITE)}#${social.icon}"></use></svg><span class="tvr-social-name">${nameOf(social)}</span></a></li>`;
  // The network named in the address moves to the front and the others keep their order. An
  // unknown name changes nothing.
  return html`<ol class="tvr-socials">${[...all.filter(isFirst), ...all.filter((other) => !isFirst(other))].map(item)}</ol>`;
}

/** The server wrote the networks' own names. */
function labelBar(): void {
  for (const item of document.querySelectorAll<HTMLElement>('.tvr-socials .tvr-social')) {
    // The view's own entries were drawn with their translated names already.
    if (item.closest('.tvr-view-links')) continue;
    // The key is read back from the class: `is-web` gives `web`. The highlight class begins the
    // same way and has to be passed over.
    const key = [...item.classList].find((name) => name.startsWith('is-') && name !== 'is-highlight')?.slice(3);
    const social = socials().find((other) => other.key === key);
    if (!social) continue;
    item.title = nameOf(social);
    const name = item.querySelector('.tvr-social-name');
    if (name) name.textContent = nameOf(social);
  }
}

function nameOf({ key, name }: PageSocial): string {
  const text = `social.${key}`;
  const translated = t(text);
  // A text that comes back as its own key has no translation, and the network's given name is
  // used.
  return translated === text ? name : translated;
}
