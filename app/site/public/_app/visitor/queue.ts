// What plays and what comes after it. The queue is a copy of the list that a song was started from, so it outlives the
// view that drew the list. It is played once, from its start to its end.
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { ownPath } from '../shared/samehost.ts';
import { hasPaths } from './address.ts';
import { clearNotice, tellUnavailable } from './notice.ts';
import { page, smallPicture } from './page.ts';
import {
  isPlaying,
  openSound,
  seekSound,
  soundLength,
  soundPosition,
  startSound,
  stopSound,
  toggleSound,
} from './sound.ts';
import { isAnalysing, vizConnect, vizKick } from './visualiser.ts';

/** Later than this, "previous" means the start of the same song. */
const RESTART_AFTER = 3;
const SKIP_MS = 1200;
/** So many songs in a row that can't be played end the queue. */
const FAILURES = 3;

type Step = () => void;

const songSteps: Step[] = [];
const switchSteps: Step[] = [];
const timeSteps: Step[] = [];

let queue: readonly string[] = [];
/** -1 while nothing is current. */
let pos = -1;
let failures = 0;
let skipping: ReturnType<typeof setTimeout> | undefined;

export function setUpQueue(): void {
  openSound({
    switched: tellSwitched,
    moved: () => run(timeSteps),
    sounded() {
      failures = 0;
    },
    ended: () => playAt(pos + 1),
    lost: skipOne,
  });
  onMediaKey('play', toggle);
  onMediaKey('pause', toggle);
  onMediaKey('previoustrack', () => {
    if (pos > 0) userPlay(pos - 1);
  });
  onMediaKey('nexttrack', next);
}

/** Runs when another song has become the current one. */
export function onSong(step: Step): void {
  songSteps.push(step);
}

/** Runs when the music starts, pauses, waits for the network, goes on or stops. */
export function onSwitch(step: Step): void {
  switchSteps.push(step);
}

/** Runs as the song moves on. */
export function onTime(step: Step): void {
  timeSteps.push(step);
}

export function currentSong(): PageTrack | undefined {
  return page.songs.get(queue[pos] ?? '');
}

/** In seconds: the file's own length once it is known. */
export function curDur(): number {
  return soundLength() || currentSong()?.duration || 0;
}

// Starting

export function playQueue(ids: readonly string[], start = 0): void {
  queue = [...ids];
  failures = 0;
  userPlay(start);
}

export function playOne(id: string): void {
  if (!page.songs.has(id)) return;
  if (currentSong()?.id === id) toggle();
  else playQueue([id]);
}

/** Puts the song behind the current one; a later place in the queue is given up for it. */
export function playNext(id: string): void {
  const current = currentSong();
  if (!current) {
    playQueue([id]);
    return;
  }
  const rest = queue.slice(pos + 1);
  const later = rest.indexOf(id);
  if (later >= 0) rest.splice(later, 1);
  queue = [...queue.slice(0, pos + 1), ...(id === current.id ? [] : [id]), ...rest];
}

/** The visitor changes the song, so a finished game needn't stay in sight. */
function userPlay(at: number): void {
  const games = globalThis.TVR_GAMES;
  if (games?.active && games.ended) games.close();
  playAt(at);
}

function playAt(at: number): void {
  clearTimeout(skipping);
  const song = page.songs.get(queue[at] ?? '');
  // The preview of a skin has no web address; it shows the player's place and plays nothing.
  if (!song || !hasPaths()) {
    stopUi();
    return;
  }
  pos = at;
  const isAnalysed = !(document.hidden && isAnalysing());
  vizConnect();
  startSound(ownPath(`/a/${encodeURIComponent(song.id)}`), isAnalysed);
  clearNotice();
  tellSystem(song);
  run(songSteps);
}

function stopUi(): void {
  clearTimeout(skipping);
  pos = -1;
  stopSound();
  tellSwitched();
}

function skipOne(): void {
  tellUnavailable();
  if (++failures >= FAILURES) stopUi();
  else skipping = setTimeout(() => playAt(pos + 1), SKIP_MS);
}

// Transport

export function toggle(): void {
  if (currentSong()) toggleSound();
  else if (page.allIds.length > 0) playQueue(page.allIds);
}

export function prev(): void {
  if (soundPosition() > RESTART_AFTER) {
    seekSound(0);
    run(timeSteps);
  } else if (pos > 0) userPlay(pos - 1);
}

export function next(): void {
  if (pos >= 0) userPlay(pos + 1);
}

export function isSongPlaying(): boolean {
  return pos >= 0 && isPlaying();
}

function tellSwitched(): void {
  vizKick();
  run(switchSteps);
}

function run(steps: Step[]): void {
  for (const step of steps) step();
}

// Lock screen and media keys

function onMediaKey(key: MediaSessionAction, step: Step): void {
  try {
    navigator.mediaSession.setActionHandler(key, step);
  } catch {
    // This browser has no such key, or no keys at all.
  }
}

function tellSystem(song: PageTrack): void {
  const { title, artist } = song;
  const picture = smallPicture(song);
  const artwork = picture ? [{ src: new URL(picture, location.href).href, sizes: '100x100', type: 'image/webp' }] : [];
  try {
    navigator.mediaSession.metadata = new MediaMetadata({ title, artist, album: page.data.site.name, artwork });
  } catch {
    // Nothing to tell here.
  }
}
