// The songs tab: a row for each song, in which everything about it is changed and saved where it stands. The upload lies
// in a folder of its own.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { tab } from '../../registry.ts';
import { albumById } from '../../state.ts';
import { drawUploads, dropZone, isFirst } from '../upload/index.ts';
import { closeBox } from './box.ts';
import { albumsBySong, countOf, multiAlb } from './catalog.ts';
import { applyFind, filter, listed } from './filter.ts';
import { flushPop, lightControl } from './popover.ts';
import { stopPlay } from './preview.ts';
import { trackRows, watchRows } from './row.ts';
import { bulkBar } from './selection.ts';
import './lyrics.ts';
import './prompt.ts';
import './songs.css';

tab({
  id: 'songs',
  at: 100,
  label: 'studio.tab.songs',
  // As long as `isFirst` holds, the drop zone stands alone, without bar or rows.
  draw: () => html`${dropZone()}${!isFirst() && list()}`,
  // Drawing gives new elements that know nothing of the search or of the open pop-up. So the
  // search is applied to the new rows, these are watched, and the control of the open box is lit
  // again.
  after() {
    applyFind();
    watchRows();
    lightControl();
  },
  leave() {
    // Another tab counts as leaving the box, so this saves what was chosen; `closePop` would drop
    // it.
    flushPop();
    stopPlay();
    closeBox();
  },
});

function list(): Markup {
  // Made once and handed on, as the notice about songs in several albums and the rows both need
  // it.
  const albums = albumsBySong();
  const several = multiAlb(albums).length;
  // This has to come before the album is looked up: `listed` empties `filter.al` when that album
  // is gone. The button and the count below then agree with the rows, which show all songs.
  const songs = listed();
  const album = albumById(filter.al);
  return html`${
    several > 0 &&
    html`<p class="stu-multi"><span>${t('studio.multi', { n: several })}</span><button type="button" class="btn small primary" data-act="multi">${t('studio.multi_fix')}</button></p>`
  }
  <div class="stu-bar">
    <button type="button" class="btn small" data-act="alb-filter" aria-haspopup="dialog"><span class="muted">${t('studio.album')}:</span> <span>${album?.title ?? t('studio.all')} ▾</span></button>
    ${album && html`<span class="muted">${countOf(album)}</span>`}
    <label class="stu-find">${icon('search', 'sic')}<input type="search" id="song-q" value="${filter.q}" placeholder="${t('studio.find_song')}" aria-label="${t('studio.find_song')}" autocomplete="off" spellcheck="false"></label>
    <button type="button" class="btn small" data-act="alb-new">${icon('plus', 'sic')}${t('studio.alb_new')}</button>
    <div id="bulk">${bulkBar()}</div>
  </div>
  ${drawUploads()}
  <div class="stu-trks">${trackRows(songs, albums)}</div>
  ${songs.length === 0 && html`<p class="muted stu-empty">${t('studio.no_songs')}</p>`}
  <p class="muted stu-none" role="status" hidden>${t('studio.no_match')}</p>`;
}
