// The bar at the foot of the window, the marks of the playing song wherever it is shown.
import { html, type Markup } from '../../../common/html.ts';
import { img, isCat, makerOf } from '../frame/catalog.ts';
import { say } from '../frame/labels.ts';
import { go } from '../frame/nav.ts';
import { put } from '../frame/put.ts';
import { action, isRouted, painter } from '../frame/registry.ts';
import { S, type Song, type TrackId } from '../frame/state.ts';
import { $, fmt, num, t } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { PC_BADGE } from '../views/cards.ts';
import { audio } from './audio.ts';
import { toggleLike } from './likes.ts';
import { isContext, lastHeard, rowId } from './playback.ts';

const PROGRAM = 'Tavrin Player';

/** What each mark of the playing song looks for, and how the element names its song. */
const MARKED: [selector: string, idOf: (element: HTMLElement) => string | undefined][] = [
  ['.trow[data-id], .trow[data-k]', (row) => String(rowId(row))],
  ['[data-lplay]', (item) => item.dataset['lplay']],
  ['[data-qid]', (tile) => tile.dataset['qid']],
  ['[data-pid]', (mini) => mini.dataset['pid']],
];
const EQ = '<span class="eq"><i></i><i></i><i></i></span>';

const current = (): Song | undefined => (S.cur === null ? undefined : S.tr.get(S.cur));
const playing = () => S.cur !== null && !audio.paused;

let picture = '';

/** Picture, title and buttons. */
function paintNow(): void {
  const song = current();
  const by = song ? makerOf(song) : '';
  const art = song ? artOf(song) : html``;
  // Drawn only when it is another one, so that the picture doesn't blink at every press of a button.
  if (art.text !== picture) put($('np-art'), art);
  picture = art.text;
  leadTo($('np-art'), song);
  $('np-title').textContent = song?.t ?? '';
  $('np-title').title = song?.t ?? '';
  const artist = $<HTMLButtonElement>('np-artist');
  artist.textContent = by;
  artist.hidden = !song;
  artist.disabled = !!song?.loc;

  const liked = isCat(S.cur) && S.likes.has(S.cur);
  sign('np-like', liked ? 'i-heart-f' : 'i-heart');
  press('np-like', liked);
  $('np-like').classList.toggle('none', !isCat(S.cur));
  $('np-add').classList.toggle('none', !isCat(S.cur) || !isRouted('data-add'));
  // The add button works as it does on a row of songs.
  if (isCat(S.cur)) $('np-add').dataset['add'] = String(S.cur);

  for (const id of ['b-prev', 'b-next']) $<HTMLButtonElement>(id).disabled = S.queue.length === 0;
  $<HTMLButtonElement>('b-play').disabled = S.cur === null && lastHeard() === undefined;
  sign('b-play', playing() ? 'i-pause' : 'i-play');
  $('b-play').classList.toggle('is-paused', !playing());
  label('b-play', playing() ? say('pause') : t('play'));
  press('b-shuffle', S.shuffle);
  $('b-repeat').classList.toggle('on', S.repeat !== 'off');
  $('b-repeat').classList.toggle('one', S.repeat === 'one');
  label('b-repeat', S.repeat === 'off' ? say('repeat') : t(`play.repeat_${S.repeat}`));
  press('b-lyrics', S.rightMode === 'lyrics');
  press('b-queue', S.rightMode === 'queue');
  document.title = song ? [song.t, by].filter(Boolean).join(' · ') : PROGRAM;
}

/** The times and the seek bar. */
function paintSeek(): void {
  const own = audio.duration;
  const total = Number.isFinite(own) && own ? own : current()?.d || 0;
  const at = S.dragSeek === null ? audio.currentTime : S.dragSeek * total;
  write('t-cur', fmt(at));
  write('t-dur', fmt(total));
  fill('seek', total ? Math.min(1, at / total) : 0, `${fmt(at)} / ${fmt(total)}`);
}

function paintVol(): void {
  const level = audio.muted ? 0 : audio.volume;
  fill('vol', level, `${Math.round(level * 100)} %`);
  sign('b-mute', level ? 'i-vol' : 'i-mute');
  $('b-mute').setAttribute('aria-pressed', String(!level));
}

/** Marks the current song in every list on screen, and the buttons of the list that plays. */
function paintPlaying(): void {
  const paused = !playing();
  for (const [selector, idOf] of MARKED) {
    for (const element of document.querySelectorAll<HTMLElement>(selector)) {
      const on = S.cur !== null && idOf(element) === String(S.cur);
      if (!on && !element.matches('.playing')) continue;
      element.classList.toggle('playing', on);
      element.classList.toggle('is-paused', on && paused);
      if (on) element.setAttribute('aria-current', 'true');
      else element.removeAttribute('aria-current');
      element.querySelector('.n > .ic use')?.setAttribute('href', on && !paused ? '#i-pause' : '#i-play');
      if (element.matches('.trow.noart')) number(element, on);
    }
  }
  for (const button of document.querySelectorAll<HTMLElement>('[data-play][data-toggle]')) {
    const on = !paused && isContext(button.dataset['play'], button.dataset['id']);
    if (on === button.matches('.pause')) continue;
    button.classList.toggle('pause', on);
    button.classList.toggle('on', on);
    button.querySelector('use')?.setAttribute('href', on ? '#i-pause' : '#i-play');
    rename(button, on);
  }
}

/** The classes of an element that shows a song, for those that are drawn between two marks. */
export function marks(id: TrackId): string {
  if (id !== S.cur) return '';
  return playing() ? 'playing' : 'playing is-paused';
}

painter('now', paintNow);
painter('seek', paintSeek);
painter('vol', paintVol);
painter('playing', paintPlaying);

action('np-like', () => {
  if (S.cur !== null) toggleLike(S.cur);
});
action('np-artist', () => {
  const song = current();
  if (song?.ch !== undefined) go({ name: 'chan', id: song.ch });
  else if (song && !song.loc) go({ name: 'artist', id: song.s });
});

// ---- pieces

function artOf(song: Song): Markup {
  return html`${song.i ? html`<img src="${img(song.i)}" alt="">` : icon('i-note')}${song.loc && PC_BADGE}<span class="eq"><i></i><i></i><i></i><i></i></span>`;
}

/** The picture opens the song's own view: its page, its channel, or the music of this computer. */
function leadTo(art: HTMLElement, song: Song | undefined): void {
  for (const name of ['data-open', 'data-id', 'role', 'tabindex', 'aria-label']) art.removeAttribute(name);
  if (!song) return;
  const [view, id] = song.loc ? ['mymusic', 0] : song.ch !== undefined ? ['chan', song.ch] : ['track', song.id];
  Object.assign(art.dataset, { open: view, id });
  Object.assign(art, { role: 'link', tabIndex: 0, ariaLabel: song.t });
}

/** The place of the number in a table without pictures: the bars on the current song, elsewhere the number again. */
function number(row: HTMLElement, on: boolean): void {
  const place = row.querySelector<HTMLElement>('.no');
  if (!place || on === !!place.querySelector('.eq')) return;
  if (on) place.innerHTML = EQ;
  else place.textContent = row.dataset['rk'] ? num(Number(row.dataset['rk'])) : String(Number(row.dataset['row']) + 1);
}

/** "Play: Blue" is "Pause: Blue" while it plays. */
function rename(button: HTMLElement, on: boolean): void {
  const [from, to] = on ? [t('play'), say('pause')] : [say('pause'), t('play')];
  const name = button.getAttribute('aria-label');
  if (name?.startsWith(from)) button.setAttribute('aria-label', to + name.slice(from.length));
}

function sign(id: string, name: IconName): void {
  $(id).querySelector('use')!.setAttribute('href', `#${name}`);
}

function press(id: string, on: boolean): void {
  $(id).classList.toggle('on', on);
  $(id).setAttribute('aria-pressed', String(on));
}

function label(id: string, text: string): void {
  $(id).title = text;
  $(id).setAttribute('aria-label', text);
}

function write(id: string, text: string): void {
  if ($(id).textContent !== text) $(id).textContent = text;
}

function fill(id: string, at: number, text: string): void {
  const bar = $(id);
  bar.style.setProperty('--at', `${at * 100}%`);
  bar.setAttribute('aria-valuenow', String(Math.round(at * 100)));
  bar.setAttribute('aria-valuetext', text);
}
