// Home, all songs, the artist's menus, and what stands at an address without a view.

import { html } from '../../../../common/html.ts';
import { t } from '../shared/texts.ts';
import { link } from './address.ts';
import { albumCards } from './albums.ts';
import { listSection } from './lists.ts';
import { nothingHere, section, seeAll } from './markup.ts';
import { menuLabel, menuSongs, page, views } from './page.ts';

/**
 * At most this many albums are drawn on the shelf, while the link to all of them already appears
 * from the fifth on.
 */
const SHELF = 12;
/** So many fit beside the list of songs. */
const ALBUMS_SEEN = 4;
const SONGS_SEEN = 10;

export function setUpHome(): void {
  views.set('', (_, top) => {
    const { albums, tracks } = page.data;
    const shelf = section(
      {
        title: t('home.albums'),
        name: 'tvr-view-home-albums',
        controls: albums.length > ALBUMS_SEEN && seeAll(link('albums')),
        level: 2,
      },
      albumCards(albums.slice(0, SHELF)),
    );
    // Gets all songs and not just the first rows, since the list is also the queue that the player
    // goes on with.
    const songs = listSection({
      title: t('home.tracks'),
      name: 'tvr-view-home-tracks',
      songs: tracks,
      top,
      view: '',
      more: tracks.length > SONGS_SEEN && seeAll(link('tracks', '', top)),
      level: 2,
    });
    // Without albums the shelf is left out with its heading; the list of songs stays and says
    // itself that it is empty.
    return { main: html`${albums.length > 0 && shelf}${songs}` };
  });

  views.set('tracks', (_, top) => {
    const title = t('home.tracks');
    const { tracks } = page.data;
    return { title, main: listSection({ title, name: 'tvr-view-tracks', songs: tracks, top, view: 'tracks' }) };
  });

  views.set('m', (id, top) => {
    const menu = page.data.menus.find((other) => other.id === id);
    // The id comes from the address and may belong to no menu; that view is returned without a
    // title.
    if (!menu) return { main: nothingHere(t('menu.not_found')) };
    const title = menuLabel(menu);
    const songs = menuSongs(menu);
    return { title, main: listSection({ title, name: 'tvr-view-menu', songs, top, view: 'm', id }) };
  });

  views.set('nf', () => ({ main: nothingHere(t('page.not_found')) }));
}
