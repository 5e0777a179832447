// The player as the visitor sees it: the bar at the bottom of the page and, on narrow screens, the player in full. Both
// show the same song and have the same controls.

import { html, type Markup } from '../../../../common/html.ts';
import { clock } from '../shared/formats.ts';
import { icon } from '../shared/icons.ts';
import { store, stored } from '../shared/store.ts';
import { t } from '../shared/texts.ts';
import { addOn, canAdd, openAdd } from './add.ts';
import { closeFull, openFull, setUpFull } from './fullplayer.ts';
import { likesOn, paintLike, toggleLike } from './likes.ts';
import { openLyrics } from './lyrics.ts';
import { labelNotice } from './notice.ts';
import { afterRender, page, smallPicture } from './page.ts';
import { curDur, currentSong, isSongPlaying, next, onSong, onSwitch, onTime, prev, toggle } from './queue.ts';
import { isWaiting, seekSound, setSoundVolume, soundLength, soundPosition } from './sound.ts';
import { vizBars } from './visualiser.ts';

const VOLUME_KEY = 'tvr_volume';
/**
 * The range of both seek sliders. A song's place is a share of this, whatever its length: 50 of
 * 200 seconds is 250.
 */
const SEEK_STEPS = 1000;

/** What the arrow keys move a song by, in seconds. */
const ARROWS: Record<string, number> = { ArrowLeft: -5, ArrowDown: -5, ArrowRight: 5, ArrowUp: 5 };

/** Texts that only change with the language. */
const LABELS: [selector: string, key: string][] = [
  ['.tvr-player', 'player.label'],
  ['.tvr-fullplayer', 'player.now'],
  ['.tvr-prev', 'player.prev'],
  ['.tvr-next', 'player.next'],
  ['.tvr-player-art', 'player.open'],
  ['.tvr-fp-close', 'player.close'],
  ['.tvr-player-game, .tvr-fp-game', 'player.games'],
  ['.tvr-seek', 'player.seek'],
  ['.tvr-volume', 'player.volume'],
  ['.tvr-player-lyrics, .tvr-fp-lyrics', 'player.lyrics'],
];

/** What a press does, by the innermost of these elements. */
const CONTROLS: [selector: string, run: (pressed: HTMLElement) => void][] = [
  ['.tvr-like', ({ dataset }) => dataset['like'] && toggleLike(dataset['like'])],
  ['.tvr-add', ({ dataset }) => dataset['add'] && openAdd(dataset['add'])],
  ['.tvr-toggle', toggle],
  ['.tvr-prev', prev],
  ['.tvr-next', next],
  ['.tvr-player-lyrics, .tvr-fp-lyrics', (pressed) => openLyrics(currentSong()?.id ?? '', pressed)],
  ['.tvr-player-mute', () => setVol(volume > 0 ? 0 : volBefore)],
  ['.tvr-fp-close', closeFull],
  ['[data-p="open"]', () => page.narrow.matches && openFull()],
];

/**
 * Both are set in setUpFace, and nearly everything below reads them, so it has to run first.
 */
let bar: HTMLElement;
let full: HTMLElement;
let volume = 1;
/** What unmuting returns to. */
let volBefore = 1;
/**
 * True between the first input of a drag and its release. Meanwhile the running song mustn't pull
 * the slider away from the visitor.
 */
let isSeeking = false;

export function setUpFace(): void {
  // Without a place in the skin the music plays all the same.
  bar = page.player ?? document.createElement('div');
  bar.role = 'region';
  bar.innerHTML = barMarkup().text;
  full = document.createElement('div');
  full.id = full.className = 'tvr-fullplayer';
  full.role = 'dialog';
  full.ariaModal = 'true';
  full.hidden = true;
  full.innerHTML = fullMarkup().text;
  document.body.append(full);

  setUpFull(full);

  // The listeners sit on the faces and not on the buttons, so they survive when a button's content
  // is replaced.
  for (const face of [bar, full]) {
    face.addEventListener('click', press);
    face.addEventListener('input', slide);
    face.addEventListener('change', release);
    face.addEventListener('keydown', seekByKey);
  }
  // A kept "0" is a non-empty string and counts, so a muted player stays muted after a reload.
  // Text that isn't a number fails both comparisons below and gives full volume.
  const kept = stored(VOLUME_KEY);
  const remembered = kept ? Number(kept) : 1;
  // Quiet, so that merely opening the page stores nothing.
  setVol(remembered >= 0 && remembered <= 1 ? remembered : 1, true);
  onSong(showSong);
  onSwitch(setToggle);
  onTime(() => setProgress(soundPosition(), curDur()));
  afterRender(labelPlayer);
}

/**
 * The buttons have no names here. They get them from labelPlayer and setToggle, which can run
 * again when the language changes.
 */
function barMarkup(): Markup {
  return html`<button type="button" class="tvr-player-art" data-p="open"><img alt="" width="44" height="44" hidden><span class="tvr-viz-mini" aria-hidden="true">${vizBars()}</span></button><div class="tvr-player-info" data-p="open"><span class="tvr-player-title"></span><span class="tvr-player-artist"></span></div>${
    addOn() && html`<button type="button" class="tvr-player-btn tvr-player-add tvr-add" hidden>${icon('plus')}</button>`
  }${
    likesOn() && html`<button type="button" class="tvr-player-btn tvr-player-like tvr-like">${icon('heart')}</button>`
  }<div class="tvr-player-controls">${transport()}</div><div class="tvr-player-right"><span class="tvr-player-time">0:00 / 0:00</span><button type="button" class="tvr-player-btn tvr-player-lyrics">${icon('lyrics')}</button><div class="tvr-player-vol"><button type="button" class="tvr-player-btn tvr-player-mute">${icon('vol')}</button><input type="range" class="tvr-rng tvr-volume" min="0" max="100" value="100"></div></div><input type="range" class="tvr-player-seek tvr-player-progress tvr-rng tvr-seek" min="0" max="${SEEK_STEPS}" value="0"><div class="tvr-player-notice" role="status"></div>`;
}

/**
 * Shares classes such as tvr-seek, tvr-toggle and tvr-like with the bar, so that one selector
 * reaches the controls in both. What differs has a class of its own.
 */
function fullMarkup(): Markup {
  return html`<div class="tvr-fp-top"><button type="button" class="tvr-fp-close">${icon('down')}</button><span class="tvr-fp-grab"></span><span class="tvr-fp-sp"></span></div><div class="tvr-fp-art"><img alt="" width="340" height="340" hidden></div><div class="tvr-fp-body"><div class="tvr-fp-title"></div><div class="tvr-fp-artist"></div><div class="tvr-fp-seek"><input type="range" class="tvr-rng tvr-seek" min="0" max="${SEEK_STEPS}" value="0"><span class="tvr-fp-cur">0:00</span><span class="tvr-fp-dur">0:00</span></div><div class="tvr-fp-ctrl">${transport()}</div><div class="tvr-fp-more">${
    addOn() && html`<button type="button" class="tvr-tool tvr-fp-add tvr-add" hidden>${icon('plus')}</button>`
  }${
    likesOn() && html`<button type="button" class="tvr-tool tvr-fp-like tvr-like">${icon('heart')}</button>`
  }<button type="button" class="tvr-tool tvr-fp-lyrics">${icon('lyrics')}</button></div></div>`;
}

function transport(): Markup {
  // The name becomes the class by which CONTROLS finds the button, so the two have to agree.
  const button = (name: string, sign: string) =>
    html`<button type="button" class="tvr-player-btn tvr-${name}">${icon(sign)}</button>`;
  return html`${button('prev', 'prev')}${button('toggle', 'play')}${button('next', 'next')}`;
}

// What it shows

function showSong(): void {
  const song = currentSong();
  // When the queue has ended, the bar keeps showing the last song.
  if (!song) return;
  bar.hidden = false;
  document.body.classList.add('tvr-has-player');
  write('.tvr-player-title, .tvr-fp-title', song.title);
  write('.tvr-player-artist, .tvr-fp-artist', song.artist);
  const small = smallPicture(song);
  for (const picture of parts<HTMLImageElement>('.tvr-player-art img')) {
    picture.hidden = !small;
    if (small) picture.src = small;
  }
  for (const button of parts('.tvr-player-lyrics, .tvr-fp-lyrics')) button.hidden = !song.ly;
  // The press handlers read the id from the button, so it has to change along with the song.
  for (const button of parts('.tvr-like')) button.dataset['like'] = song.id;
  for (const button of parts('.tvr-add')) {
    button.hidden = !canAdd(song);
    button.dataset['add'] = song.id;
  }
  labelSong();
  // Uses the listed duration, as the file's own length may not be known yet.
  setProgress(0, song.duration);
}

function setToggle(): void {
  const plays = isSongPlaying();
  // Waiting counts only while the song is meant to play. A song paused without a network isn't
  // busy, and its button offers "play".
  const waits = plays && isWaiting();
  for (const face of [bar, full]) {
    face.classList.toggle('is-playing', plays);
    face.classList.toggle('is-waiting', waits);
    face.ariaBusy = String(waits);
  }
  for (const button of parts('.tvr-toggle')) {
    button.innerHTML = icon(plays ? 'pause' : 'play').text;
    button.ariaLabel = t(plays ? 'player.pause' : 'player.play');
  }
}

function setProgress(at: number, length: number): void {
  // 50 of 200 seconds gives 250. A position slightly past the end is held at 1000, and an unknown
  // length gives 0 instead of a division by zero.
  const p = length > 0 ? Math.min(SEEK_STEPS, Math.round((at / length) * SEEK_STEPS)) : 0;
  if (!isSeeking) showSeek(p);
  writeTime(at, length);
}

function showSeek(p: number): void {
  for (const slider of parts<HTMLInputElement>('.tvr-seek')) {
    slider.value = String(p);
    // The style needs a percentage for the filled part: step 250 becomes 25%.
    slider.style.setProperty('--p', `${p / 10}%`);
  }
}

function writeTime(at: number, length: number): void {
  write('.tvr-player-time', `${clock(at)} / ${clock(length)}`);
  write('.tvr-fp-cur', clock(at));
  write('.tvr-fp-dur', clock(length));
}

function labelPlayer(): void {
  for (const [selector, key] of LABELS) {
    // parts searches inside the faces and wouldn't find the faces themselves, which also need
    // names. So they are added by hand, and the match sorts out which of them the selector means.
    for (const part of [bar, full, ...parts(selector)]) if (part.matches(selector)) part.ariaLabel = t(key);
  }
  for (const game of parts('.tvr-player-game, .tvr-fp-game')) game.title = t('player.games');
  // These names depend on the state or the song as well as the language, so they can't stand in
  // LABELS.
  labelMute();
  setToggle();
  labelNotice();
  labelSong();
}

function labelSong(): void {
  const song = currentSong();
  if (!song) return;
  if (likesOn()) paintLike(song.id);
  const label = t('add.tvr', { title: song.title });
  for (const button of parts('.tvr-add')) button.ariaLabel = button.title = label;
}

// What the visitor does with it

function press(event: Event): void {
  // A click often lands on the icon or the text inside a control, so the search goes upwards from
  // there.
  const pressed = (event.target as Element).closest<HTMLElement>('button, [data-p]');
  // The first entry that matches is the one that runs. A button without an entry does nothing.
  if (pressed) CONTROLS.find(([selector]) => pressed.matches(selector))?.[1](pressed);
}

function slide({ target }: Event): void {
  const slider = target as HTMLInputElement;
  if (slider.matches('.tvr-volume')) {
    setVol(Number(slider.value) / 100);
    return;
  }
  // Dragging only previews the place. The sound itself moves on release, which spares it a jump
  // for every step in between.
  isSeeking = true;
  showSeek(Number(slider.value));
  // Step 500 of a song of 200 seconds shows 100 seconds.
  writeTime((Number(slider.value) / SEEK_STEPS) * curDur(), curDur());
}

function release({ target }: Event): void {
  const slider = target as HTMLInputElement;
  if (!slider.matches('.tvr-seek')) return;
  // Has to come before seekTo, or the slider wouldn't be set to where the sound really is.
  isSeeking = false;
  seekTo((Number(slider.value) / SEEK_STEPS) * soundLength());
}

function seekByKey(event: KeyboardEvent): void {
  const by = ARROWS[event.key];
  // Other keys have no entry, and on the volume slider the arrows keep their usual effect.
  if (!by || !(event.target as Element).matches('.tvr-seek')) return;
  // Otherwise the browser would also move the slider by a step and fire an input event, which
  // starts a drag.
  event.preventDefault();
  // Held within the song: five seconds back from second 2 gives 0.
  seekTo(Math.max(0, Math.min(soundLength(), soundPosition() + by)));
}

function seekTo(seconds: number): void {
  // While the length is unknown there is nowhere to go. The line after it then puts the slider
  // back to the real position.
  if (soundLength() > 0) seekSound(seconds);
  setProgress(soundPosition(), curDur());
}

function setVol(to: number, quiet = false): void {
  // Something that isn't a number becomes 0, and the rest is held between 0 and 1.
  volume = Math.min(1, Math.max(0, to || 0));
  // Zero is left out, so unmuting has something to return to. After a reload in the muted state
  // that is full volume, the starting value.
  if (volume > 0) volBefore = volume;
  setSoundVolume(volume);
  const percent = Math.round(volume * 100);
  for (const slider of parts<HTMLInputElement>('.tvr-volume')) {
    slider.value = String(percent);
    slider.style.setProperty('--p', `${percent}%`);
  }
  for (const button of parts('.tvr-player-mute')) button.innerHTML = icon(volume > 0 ? 'vol' : 'mute').text;
  labelMute();
  if (!quiet) store(VOLUME_KEY, String(volume));
}

function labelMute(): void {
  // Names what the next press will do, not the present state.
  for (const button of parts('.tvr-player-mute')) button.ariaLabel = t(volume > 0 ? 'player.mute' : 'player.unmute');
}

function write(selector: string, text: string): void {
  // Whatever is written is drawn again, also when it says the same.
  for (const part of parts(selector)) if (part.textContent !== text) part.textContent = text;
}

function parts<T extends HTMLElement = HTMLElement>(selector: string): T[] {
  // Gives a plain array, with the bar's elements before those of the full player. It is empty
  // where a button was left out, so callers can loop without asking.
  return [bar, full].flatMap((face) => Array.from(face.querySelectorAll<T>(selector)));
}
