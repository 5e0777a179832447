// The page's icons: one symbol each in the sprite of the page document. The table beside this file says which drawing
// every symbol is; the build puts them together.
import { html, type Markup } from '../../common/html.ts';
import type table from './icons.json';

export type IconName = keyof typeof table;

/** An icon in the colour of its text. It says nothing to screen readers: what it stands on carries the label. */
export function icon(name: IconName, cls = ''): Markup {
  return html`<svg class="ic${cls && ` ${cls}`}" aria-hidden="true"><use href="#${name}"/></svg>`;
}

/** The symbol of a social network; the general link where the network has none. */
export function networkIcon(key: string, cls = ''): Markup {
  const name = `s-${key}`;
  return icon((document.getElementById(name) ? name : 's-link') as IconName, cls);
}
