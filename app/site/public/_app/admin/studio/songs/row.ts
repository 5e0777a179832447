// A song's row. A list may have a thousand, which takes the browser longer than anybody likes to wait. So a row is empty
// until it comes near the window.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { gName, langLabel, moodName } from '../../lists.ts';
import { type Album, moodField, type Song, trackById } from '../../state.ts';
import { albumsBySong, visBtn, visOf } from './catalog.ts';
import { moodsOf } from './choose.ts';
import { trackImgUrl } from './picture.ts';
import { isPlaying } from './preview.ts';
import { titleOf } from './rename.ts';
import { isSelected } from './selection.ts';

/** More than the highest window shows. */
const AT_ONCE = 30;

/** Songs whose rows are near the window. Drawn again, these are there at once, with the focus and what is typed in them. */
const near = new Set<string>();

const observer = new IntersectionObserver(
  (entries) => {
    for (const { target, isIntersecting } of entries) {
      const row = target as HTMLElement;
      if (isIntersecting) near.add(row.dataset['tid']!);
      else near.delete(row.dataset['tid']!);
      if (isIntersecting) fill(row);
    }
  },
  { rootMargin: '800px' },
);

export function trackRows(songs: Song[], albums: Map<string, Album[]>): Markup[] {
  return songs.map((song, i) => {
    const { id, title } = song;
    const found = [title, ...(albums.get(id) ?? []).map((album) => album.title)].join(' ').toLowerCase();
    return html`<div class="stu-trk ${isPlaying(id) && 'playing'}" data-tid="${id}" data-q="${found}">${
      (i < AT_ONCE || near.has(id)) && content(song, albums.get(id), i === 0)
    }</div>`;
  });
}

/** Fills the rows as they are scrolled to. */
export function watchRows(): void {
  observer.disconnect();
  for (const row of document.querySelectorAll('.stu-trk')) observer.observe(row);
}

/** Shows the rows that `fits` lets pass, and says how many. */
export function showRows(fits: (found: string) => boolean): number {
  let shown = 0;
  for (const row of document.querySelectorAll<HTMLElement>('.stu-trk')) {
    row.hidden = !fits(row.dataset['q']!);
    if (!row.hidden && shown++ < AT_ONCE) fill(row);
  }
  return shown;
}

function fill(row: HTMLElement): void {
  const song = row.firstChild ? undefined : trackById(row.dataset['tid']!);
  if (song) row.innerHTML = content(song, albumsBySong().get(song.id)).text;
}

/** The first row has the help for all of them. */
function content(song: Song, albums: Album[] = [], isFirst = false): Markup {
  const { id, title, genres, langs, has_audio, lyrics_v } = song;
  const isOn = isPlaying(id);
  const picture = trackImgUrl(song);
  const named = (label: string) => html`aria-label="${`${label}: ${title}`}" title="${label}"`;
  return html`<input type="checkbox" data-id="${id}" aria-label="${`${t('mymusic.select')}: ${title}`}" ${isSelected(id) && html`checked`}>
    <div class="stu-pic" data-drop="timg" data-id="${id}">
      <button type="button" class="play" data-act="play" data-id="${id}" aria-label="${`${t(isOn ? 'studio.pause' : 'studio.play')}: ${title}`}">${
        picture ? html`<img src="${picture}" alt="" loading="lazy">` : icon('music', 'sic')
      }<span class="ov">${icon(isOn ? 'pause' : 'play', 'sic')}</span></button>
      <button type="button" class="cam" data-act="timg" data-id="${id}" ${named(t('studio.img_change'))}>${icon('camera', 'sic')}</button>
    </div>
    <div class="stu-title">${titleOf(song)}${!has_audio && html`<span class="warn">${t('chm.no_audio')}</span>`}</div>
    ${cell('genre', id, genres.slice(0, 2).map(gName).join(' · ') + andMore(genres.length - 2), 'studio.genre')}
    ${moodField() ? cell('mood', id, moodsOf(song).slice(0, 2).map(moodName).join(' · '), 'studio.mood') : html`<span class="mood"></span>`}
    ${cell('lang', id, (langs ?? []).map(langLabel).join(' · '), 'studio.lang')}
    ${cell('talb', id, (albums[0]?.title ?? '') + andMore(albums.length - 1), 'studio.no_album')}
    <button type="button" class="icon ${!lyrics_v && 'dim'}" data-act="lyrics" data-id="${id}" ${named(t('studio.lyrics'))}>${icon('lyrics', 'sic')}</button>
    ${visBtn('vis', id, title, visOf(song), isFirst && 'help.tracks.pub')}
    <button type="button" class="icon" data-act="more" data-id="${id}" aria-haspopup="dialog" aria-label="${`⋯ ${title}`}">${icon('more', 'sic')}</button>`;
}

function cell(act: string, id: string, text: string, empty: string): Markup {
  return html`<button type="button" class="cell ${act} ${!text && 'dim'}" data-act="${act}" data-id="${id}" aria-haspopup="dialog"><span>${text || t(empty)}</span></button>`;
}

function andMore(count: number): string {
  return count > 0 ? ` +${count}` : '';
}
