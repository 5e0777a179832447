// The icons of the interface. They come from one sprite, which the browser keeps.
import { html, type Markup } from '../../../../common/html.ts';

const ICONS = '/_app/icons.svg';

let sprite = ICONS;

/** Takes the icons from the address that the page names, which may carry a version. */
export function takeIconsFrom(address: string | undefined): void {
  sprite = spriteOf(address, ICONS);
}

export function icon(name: string, className = 'tvr-ic'): Markup {
  return html`<svg class="${className}" aria-hidden="true" focusable="false"><use href="${sprite}#${name}"></use></svg>`;
}

/** The sprite that the page names, if it is the site's own. */
export function spriteOf(address: string | undefined, own: string): string {
  const [path, version, ...rest] = (address ?? '').split('?v=');
  const sound = path === own && rest.length === 0 && (version === undefined || /^[a-z0-9]+$/.test(version));
  return sound && address ? address : own;
}
