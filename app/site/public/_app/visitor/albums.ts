// Albums: their cards, the grid of all, and the page of one.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageAlbum } from '../../../src/page/pagedata-types.ts';
import { t, tn } from '../shared/texts.ts';
import { link } from './address.ts';
import { ownClass, songList } from './lists.ts';
import { emptyState, nothingHere, section } from './markup.ts';
import { coverOf, page, views } from './page.ts';

/** Covers that the server drew, by the address that names their version. */
let served = new Set<string>();

/**
 * Has to run while the content still holds the covers the server drew: their addresses are
 * collected once, here, and views drawn later look them up in `served`.
 */
export function setUpAlbums(): void {
  // The attribute is taken as written, because `img.src` would give the full address and might not
  // equal `album.cover` in the lookup.
  served = new Set(
    Array.from(page.content?.querySelectorAll('img.tvr-album-cover') ?? [], (img) => img.getAttribute('src')!),
  );
  views.set('albums', () => {
    const title = t('nav.albums');
    return { title, main: section({ title, name: 'tvr-view-albums' }, albumCards(page.data.albums)) };
  });

  views.set('album', (id) => {
    const album = page.data.albums.find((other) => other.id === id);
    // An unknown id still gives a view, but one without a title of its own.
    if (!album) return { main: nothingHere(t('album.not_found')) };
    return { title: album.title, subtitle: album.artist, main: albumPage(album) };
  });
}

export function albumCards(albums: readonly PageAlbum[]): Markup {
  if (albums.length === 0) return emptyState(t('albums.empty'), 'album');
  const card = (album: PageAlbum) =>
    html`<a class="tvr-album" href="${link('album', album.id)}">${cover(album, '', html` loading="lazy" decoding="async"`)}<span class="tvr-album-title">${album.title}</span><span class="tvr-album-artist${ownClass(album.artist)}">${album.artist}</span></a>`;
  return html`<div class="tvr-albums">${albums.map(card)}</div>`;
}

function albumPage(album: PageAlbum): Markup {
  const { title, artist, desc, track_ids } = album;
  // Ids without a song on the page drop out, and the count below is taken from what is left: three
  // ids with one unknown show two songs. The order stays that of `track_ids`.
  const songs = track_ids.flatMap((id) => page.songs.get(id) ?? []);
  return html`<section class="tvr-section tvr-view-album"><div class="tvr-album-head">${cover(album, title)}<div class="tvr-album-info"><h1 class="tvr-section-title">${title}</h1>${
    desc && html`<p class="tvr-album-desc">${desc}</p>`
  }<p class="tvr-album-artist"><a href="${link('')}">${artist}</a></p><p class="tvr-album-count">${tn('album.track_count', songs.length)}</p><button type="button" class="tvr-play-all">${t('album.play_all')}</button></div></div>${songList(songs, true)}</section>`;
}

/**
 * Cards pass an empty `alt`, since the title stands as text in the same link, and ask for lazy
 * loading. The album's own page passes the title and no loading attributes, so its cover is
 * fetched at once.
 */
function cover(album: PageAlbum, alt: string, loading?: Markup): Markup {
  const src = coverOf(album);
  // Seen already, it stands in until the same picture has come from the address without a version.
  const before = served.has(album.cover) && html` style="background-image:url('${album.cover}')"`;
  // Without an address an empty box takes the picture's place. Otherwise `before` lays the cover
  // already served behind the image, which shows through until the new one is drawn.
  return src
    ? html`<img class="tvr-album-cover" src="${src}" alt="${alt}" width="200" height="200"${loading}${before}>`
    : html`<span class="tvr-album-cover is-empty"></span>`;
}
