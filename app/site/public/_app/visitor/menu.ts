// The menu bar.

import { html, type Markup } from '../../../../common/html.ts';
import { t } from '../shared/texts.ts';
import { type Address, link } from './address.ts';
import { socials } from './links.ts';
import { afterRender, menuLabel, page, views } from './page.ts';

/**
 * Rebuilds the whole bar after each drawing, so the marked entry follows the address and the
 * labels follow a change of language.
 */
export function setUpMenu(): void {
  afterRender((at) => {
    const bar = page.menu;
    if (bar) {
      bar.innerHTML = items(at).join('');
      // Bringing the active entry into view can also move the page itself up or down, so its
      // height is noted first and restored afterwards.
      const place = scrollY;
      bar.querySelector('.is-active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      // Only sideways.
      scrollTo(0, place);
    }
    const admin = document.querySelector('.tvr-admin-text');
    if (admin) admin.textContent = t('admin.link');
  });
}

/**
 * A single album lights up the entry for albums, while a menu's entry needs both the view `m` and
 * its own id. Albums, guestbook and links appear only where there is something to show.
 */
function items({ view, id }: Address): Markup[] {
  const item = (name: string, address: string, isActive: boolean) =>
    html`<a class="tvr-menu-item${isActive && ' is-active'}" href="${address}"${isActive && html` aria-current="page"`}>${name}</a>`;
  const { menus, albums } = page.data;
  return [
    item(t('nav.home'), link(''), view === '' || view === 'tracks'),
    ...menus.map((menu) => item(menuLabel(menu), link('m', menu.id), view === 'm' && id === menu.id)),
    ...(albums.length > 0 ? [item(t('nav.albums'), link('albums'), view === 'albums' || view === 'album')] : []),
    ...(views.has('gb') ? [item(t('gb.title'), link('gb'), view === 'gb')] : []),
    ...(socials().length > 0 ? [item(t('nav.links'), link('links'), view === 'links')] : []),
  ];
}
