// The page of one song: its picture and data, its lyrics, and what to hear next.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { albumOfSong, moreSongs } from '../../../src/page/songorder.ts';
import { clock } from '../shared/formats.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { addButton } from './add.ts';
import { hasPaths, link, readPath } from './address.ts';
import { shineBehind } from './colours.ts';
import { likeButton } from './likes.ts';
import { aiToolBadge, genreLine, guestbookButton, songList } from './lists.ts';
import { fetchLyrics } from './lyrics.ts';
import { nothingHere, section } from './markup.ts';
import { largePicture, lyricsKey, lyricsTexts, page, views } from './page.ts';
import { playsCell } from './plays.ts';

/** The lyrics that came with the page, and whose they are. */
let served: { id: string; text: string } | undefined;

export function setUpSong(): void {
  // Has to happen before the first render, which overwrites the served markup that the lyrics are
  // read from.
  served = readServedLyrics();
  views.set('song', (id) => {
    const song = page.songs.get(id);
    // Without a title here, `render` falls back to the name of the site.
    if (!song) return { main: nothingHere(t('song.not_found')) };
    return { title: song.title, subtitle: song.artist, main: songPage(song), drawn: () => drawn(song) };
  });
}

/**
 * Only builds the markup. Lyrics already known go straight in; otherwise a loading text holds
 * their place until `loadLyrics` fills it, and a song without `ly` gets no such part at all.
 */
function songPage(song: PageTrack): Markup {
  const { id, title, artist, duration } = song;
  const art = largePicture(song);
  const album = albumOfSong(page.data, id);
  const more = moreSongs(page.data, page.data.tracks, id);
  return html`<section class="tvr-section tvr-view-song" data-id="${id}"><div class="tvr-song-head">${
    art
      ? html`<img class="tvr-song-art" src="${art}" alt="${title}" width="400" height="400">`
      : html`<span class="tvr-song-art is-empty"></span>`
  }<div class="tvr-song-info"><h1 class="tvr-song-title">${title}</h1><p class="tvr-song-artist"><a href="${link('')}">${artist}</a></p><p class="tvr-song-meta">${aiToolBadge(song)}${genreLine(song)}<span class="tvr-song-time">${clock(duration)}</span>${playsCell(song)}</p>${
    album &&
    html`<p class="tvr-song-album">${t('song.album')}: <a href="${link('album', album.id)}">${album.title}</a></p>`
  }<div class="tvr-song-actions"><button type="button" class="tvr-play-all tvr-song-play" data-song-play="${id}">${icon('play')}${t('player.play')}</button>${guestbookButton(song)}${addButton(song)}${likeButton(song)}</div></div></div>${
    song.ly &&
    html`<div class="tvr-song-lyrics"><h2>${t('song.lyrics')}</h2><p class="tvr-song-lyrics-text" id="tvr-song-ly" data-id="${id}">${lyricsOf(song) ?? t('lyrics.loading')}</p></div>`
  }${
    more.length > 0 &&
    html`<div class="tvr-song-more">${section({ title: t('song.more'), name: 'tvr-view-song-more', level: 2 }, songList(more, true))}</div>`
  }</section>`;
}

/**
 * Runs after the markup of `songPage` is in the page, as both steps look up elements there. A song
 * without a picture has no `img`, so the shine is skipped.
 */
function drawn(song: PageTrack): void {
  const view = page.content?.querySelector<HTMLElement>('.tvr-view-song');
  const picture = view?.querySelector<HTMLImageElement>('img.tvr-song-art');
  if (view && picture) void shineBehind(view, picture);
  void loadLyrics(song);
}

/**
 * Undefined means not known yet; an empty text counts as known and isn't fetched again.
 */
function lyricsOf(song: PageTrack): string | undefined {
  return served?.id === song.id ? served.text : lyricsTexts.get(lyricsKey(song));
}

async function loadLyrics(song: PageTrack): Promise<void> {
  const { id, ly } = song;
  if (!ly || lyricsOf(song) !== undefined) return;
  // A failure becomes the text to show, so the loading text doesn't stay.
  const text = await fetchLyrics(song).catch(() => t('lyrics.failed'));
  const place = document.getElementById('tvr-song-ly');
  // Another song may have been opened during the wait. The paragraph carries the id of its song,
  // so late lyrics don't land under the wrong title.
  if (place?.dataset['id'] === id) place.textContent = text;
}

/**
 * Gives undefined unless the page was served under a song's own path with its lyrics in it; they
 * are then fetched like any others.
 */
function readServedLyrics(): typeof served {
  const { view, id } = readPath(location.pathname, '');
  const place = page.content?.querySelector('.tvr-song-lyrics-text');
  if (!hasPaths() || view !== 'song' || !place) return undefined;
  // A BR has no text of its own, so `textContent` of the whole paragraph would run the lines
  // together. "One", BR, "Two" becomes "One\nTwo" here.
  const lines = Array.from(place.childNodes, (node) => (node.nodeName === 'BR' ? '\n' : node.textContent));
  return { id, text: lines.join('') };
}
