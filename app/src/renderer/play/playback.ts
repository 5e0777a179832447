// Playing: the queue made of whatever list the listener started, the way through it, and everything on the page that
// starts a song. Songs load straight from their artist's site into the one audio element of the page.
import { idOf, img, makerOf } from '../frame/catalog.ts';
import { toast } from '../frame/dialogs.ts';
import { listAround } from '../frame/longlist.ts';
import { action, atStart, paint, registered, routed } from '../frame/registry.ts';
import { S, type Song, type TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { $, t } from '../frame/text.ts';
import { pop } from '../intro/index.ts';
import { audio, giveUp, hold, start } from './audio.ts';
import { after, before, onlyKnown, shuffled } from './queue.ts';
import { finishReport, movedTo, startReport, tickReport } from './report.ts';
import { dragBar, keyBar } from './sliders.ts';
import type { PlayContext } from './state.ts';

/** After this many seconds `prev` goes to the start of the song and not to the one before. */
const RESTART = 3;
/** So many songs in a row may fail before playing stops; the next one is tried after so many milliseconds. */
const FAILURES = 3;
const SKIP_AFTER = 1200;
/** A site that sends nothing for so long has failed. */
const SILENCE = 20_000;
/** Seconds that an arrow key goes on in the song, and how many of its steps the volume has. */
const SEEK_STEP = 5;
const VOL_STEPS = 20;
const VOLUME = 0.8;
const REPEATS = ['off', 'all', 'one'] as const;

let failures = 0;
/** The step past a song that has failed. Whatever the listener does meanwhile takes its place. */
let skip: ReturnType<typeof setTimeout>;
let silence: ReturnType<typeof setTimeout>;
/** True from a start until a pause. The element itself pauses when a song fails, this doesn't. */
let going = false;
/** True while a song is loaded that the listener hasn't asked for. */
let autoAdv = false;

const known = (id: TrackId) => S.tr.has(id);

// ---- the queue

/** Plays a list from the song at `start` on. With `shuffle` that one comes first and the others in any order. */
export function playList(ids: readonly TrackId[], start = 0, ctx: PlayContext | null = null, shuffle = false): void {
  const list = onlyKnown(ids, start, known);
  if (list.ids.length === 0) return;
  if (shuffle) setShuffle(true);
  const queue = shuffle ? shuffled(list) : list;
  Object.assign(S, { queue: queue.ids, qi: queue.at, ctx, base_q: list.ids });
  load(S.queue[S.qi]!);
}

/** Makes a song the current one. */
export function load(id: TrackId, autoplay = true): void {
  const song = S.tr.get(id);
  if (!song) return;
  finishReport();
  clearTimeout(skip);
  S.cur = id;
  for (const step of registered.track) step({ song, picked: !autoAdv });
  hold(song);
  if (autoplay) start();
  startReport(id, S.ctx);
  paint('now', 'seek', 'side');
  if (!autoAdv) $('said').textContent = [song.t, makerOf(song)].filter(Boolean).join(' · ');
  paint('playing');
  tellSystem(song);
}

/** The next song. `auto` marks a step that the listener didn't ask for: it obeys the repeat mode and ends with the list. */
export function next(auto = false): void {
  if (S.queue.length === 0) return;
  if (auto && S.repeat === 'one') {
    audio.currentTime = 0;
    start();
    return;
  }
  const place = after({ ids: S.queue, at: S.qi }, known, !auto || S.repeat === 'all');
  if (place === undefined) {
    pause();
    paint('now', 'playing');
    return;
  }
  S.qi = place;
  load(S.queue[place]!);
}

/** The step that a song's end takes. */
function nextAuto(): void {
  autoAdv = true;
  try {
    next(true);
  } finally {
    autoAdv = false;
  }
}

/** The start of the song; right after it, the song before. */
export function prev(): void {
  clearTimeout(skip);
  const place = audio.currentTime > RESTART ? undefined : before({ ids: S.queue, at: S.qi }, known);
  if (place === undefined) {
    audio.currentTime = 0;
    return;
  }
  S.qi = place;
  load(S.queue[place]!);
}

export function togglePlay(): void {
  if (audio.paused) play();
  else pause();
}

function play(): void {
  clearTimeout(skip);
  start();
}

function pause(): void {
  clearTimeout(skip);
  going = false;
  audio.pause();
}

/** Plays a row of a track table and then the rest of the table; the current song's row pauses it. */
function playFromRow(row: HTMLElement): void {
  const id = rowId(row);
  if (id === S.cur) {
    togglePlay();
    return;
  }
  const table = row.closest<HTMLElement>('.tracks');
  const rows = [...(table?.querySelectorAll<HTMLElement>('.trow[data-id], .trow[data-k]') ?? [row])];
  const { keys, at } = listAround(row) ?? { keys: rows.map(rowId), at: rows.indexOf(row) };
  const [kind, of] = (table?.dataset['ctx'] ?? '').split(':');
  playList(keys, at, kind ? { kind, id: Number(of) || 0 } : null);
}

/** The song of a row. Rows of this computer's files carry a key of their own. */
export function rowId(row: HTMLElement): TrackId {
  return idOf(row.dataset['k'] ?? row.dataset['id']);
}

/** True when that list is the one that plays. A song's own page plays it even when the queue is its album. */
export function isContext(kind: string | undefined, id: string | undefined): boolean {
  if (kind === 'track' && S.cur !== null && String(S.cur) === id) return true;
  return !!S.ctx && S.ctx.kind === kind && String(S.ctx.id) === id;
}

function setShuffle(on: boolean): void {
  S.shuffle = on;
  store.set('shuffle', on);
}

// ---- lists by kind

type ListOf = (id: number) => readonly TrackId[];

const LISTS: Record<string, ListOf> = {
  album: (id) => S.alb.get(id)?.tr ?? [],
  playlist: (id) => S.pl.get(id)?.tr ?? [],
  // Newest first already, so that equally popular songs keep that order.
  artist: (id) => [...(S.bySite.get(id) ?? [])].sort((a, b) => pop(b) - pop(a)).map((track) => track.id),
  track: (id) => S.alb.get(S.albOf.get(id) ?? 0)?.tr ?? (known(id) ? [id] : []),
  mypl: (id) => (S.my.find((list) => list.id === id)?.tr ?? []).filter(known),
  liked: () => [...S.likes].filter(known).sort((a, b) => (S.likeAt[b] ?? 0) - (S.likeAt[a] ?? 0)),
};

/** Lets a view say which songs a list of its own kind has, for `data-play`, `data-shuffle` and `data-addall`. */
export function listKind(kind: string, ids: ListOf): void {
  LISTS[kind] = ids;
}

export function idsFor(kind: string, id: number): TrackId[] {
  return [...(LISTS[kind]?.(id) ?? [])];
}

// ---- what starts songs on the page

routed('trow', playFromRow);

routed('data-play', ({ dataset }) => {
  const kind = dataset['play']!;
  // A list that has come to its end begins again.
  if ('toggle' in dataset && isContext(kind, dataset['id']) && !audio.ended) return togglePlay();
  const id = Number(dataset['id']) || 0;
  const ids = idsFor(kind, id);
  playList(ids, kind === 'track' ? ids.indexOf(id) : 0, { kind, id });
  // What follows the song is its album.
  const album = S.albOf.get(id);
  if (kind === 'track' && album !== undefined && S.cur === id) S.ctx = { kind: 'album', id: album };
  paint('playing');
});

routed('data-shuffle', ({ dataset }) => {
  const kind = dataset['shuffle']!;
  const id = Number(dataset['id']) || 0;
  const ids = idsFor(kind, id).filter(known);
  playList(ids, Math.floor(Math.random() * ids.length), { kind, id }, true);
});

routed('data-qid', (tile) => {
  const id = idOf(tile.dataset['qid']);
  if (id === S.cur) return togglePlay();
  const shown = [...(tile.closest('[data-list]')?.querySelectorAll<HTMLElement>('[data-qid]') ?? [tile])].filter(
    (other) => !other.hidden,
  );
  playList(
    shown.map((other) => idOf(other.dataset['qid'])),
    shown.indexOf(tile),
    { kind: 'recent', id: 0 },
  );
});

routed('data-pid', ({ dataset }) => {
  const id = idOf(dataset['pid']);
  if (id === S.cur) return togglePlay();
  const site = S.tr.get(id)?.s ?? 0;
  playList((dataset['plist'] ?? '').split(',').map(idOf), Number(dataset['pi']) || 0, { kind: 'artist', id: site });
});

routed('data-qjump', ({ dataset }) => {
  const place = Number(dataset['qjump']);
  const id = S.queue[place];
  if (id === undefined || !known(id)) return;
  S.qi = place;
  load(id);
});

// ---- the buttons of the player bar

action('toggle', toggle);
action('next', () => next());
action('prev', prev);

/** Plays or pauses; when nothing is loaded, the song that was heard last. */
function toggle(): void {
  const last = lastHeard();
  if (S.cur !== null) togglePlay();
  else if (last !== undefined) playList([last]);
}

/** What the play button starts when nothing is loaded. */
export function lastHeard(): TrackId | undefined {
  return S.hist.find((heard) => known(heard.id))?.id;
}

action('shuffle', () => {
  setShuffle(!S.shuffle);
  if (S.shuffle) {
    const queue = shuffled({ ids: S.queue, at: S.qi });
    if (S.queue.length) Object.assign(S, { queue: queue.ids, qi: queue.at });
  } else if (S.base_q.length) {
    S.queue = [...S.base_q];
    S.qi = Math.max(0, S.cur === null ? 0 : S.queue.indexOf(S.cur));
  }
  paint('now');
  if (S.rightMode === 'queue') paint('side');
  toast(t(S.shuffle ? 'play.shuffle_on' : 'play.shuffle_off'), 2200);
});

action('repeat', () => {
  S.repeat = REPEATS[(REPEATS.indexOf(S.repeat) + 1) % REPEATS.length]!;
  store.set('repeat', S.repeat);
  paint('now');
  toast(t(`play.repeat_${S.repeat}`), 2600);
});

action('mute', () => {
  audio.muted = !audio.muted;
  paint('vol');
});

// ---- the seek bar and the volume

function seekTo(seconds: number): void {
  if (!Number.isFinite(audio.duration) || !audio.duration) return;
  audio.currentTime = Math.min(audio.duration, Math.max(0, seconds));
  movedTo(audio.currentTime);
}

function setVolume(to: number): void {
  audio.volume = Math.min(1, Math.max(0, to));
  audio.muted = false;
  paint('vol');
}

function wireBars(): void {
  const show = (at: number | null) => {
    S.dragSeek = at;
    paint('seek');
  };
  dragBar($('seek'), show, (at) => {
    S.dragSeek = null;
    seekTo(at * audio.duration);
    paint('seek');
  });
  keyBar(
    $('seek'),
    (steps) => seekTo(audio.currentTime + steps * SEEK_STEP),
    (end) => seekTo(end * audio.duration),
  );

  // The space bar is the music's on these two as well.
  for (const id of ['seek', 'vol']) {
    $(id).addEventListener('keydown', (event) => {
      if (event.key !== ' ') return;
      event.preventDefault();
      event.stopPropagation();
      toggle();
    });
  }

  const keep = () => store.set('vol', audio.volume);
  dragBar($('vol'), setVolume, keep);
  const setAndKeep = (to: number) => {
    setVolume(to);
    keep();
  };
  // In whole steps, so that no rounding piles up.
  keyBar($('vol'), (steps) => setAndKeep((Math.round(audio.volume * VOL_STEPS) + steps) / VOL_STEPS), setAndKeep);
}

// ---- the element's own events

/** A song that can't be played is passed over, but only so many in a row. Without a network it waits for the network. */
function failed(): void {
  if (S.cur === null) return;
  if (!navigator.onLine && !audio.src.startsWith('tvrfile:')) {
    toast(t('offline'));
    return;
  }
  toast(t('play.fail'));
  failures++;
  if (failures >= FAILURES) {
    pause();
    paint('now', 'playing');
    return;
  }
  if (!going) return;
  skip = setTimeout(nextAuto, SKIP_AFTER);
}

/** Waits anew: some sound has come, or is wanted from now on. */
function awaitData(): void {
  clearTimeout(silence);
  silence = setTimeout(() => {
    const waits = !audio.paused && !audio.error && audio.readyState < HTMLMediaElement.HAVE_FUTURE_DATA;
    if (!waits || !navigator.onLine) return;
    giveUp();
    failed();
  }, SILENCE);
}

/** The network is back: a song that had to wait for it goes on where it was. */
function online(): void {
  // A song that broke off still has what was loaded of it.
  if (!going || (!audio.error && audio.readyState >= HTMLMediaElement.HAVE_FUTURE_DATA)) return;
  giveUp();
  play();
}

atStart('playback', () => {
  const repeat = store.get<(typeof REPEATS)[number]>('repeat', 'off');
  const volume = store.get('vol', VOLUME);
  S.shuffle = store.get<boolean>('shuffle', false) === true;
  S.repeat = REPEATS.includes(repeat) ? repeat : 'off';
  audio.volume = volume >= 0 && volume <= 1 ? volume : VOLUME;
  wireBars();

  audio.addEventListener('timeupdate', () => {
    tickReport();
    paint('seek');
  });
  for (const event of ['loadedmetadata', 'durationchange']) audio.addEventListener(event, () => paint('seek'));
  for (const event of ['play', 'pause']) audio.addEventListener(event, () => paint('now', 'playing'));
  audio.addEventListener('play', () => {
    going = true;
  });
  audio.addEventListener('pause', () => {
    if (!audio.error) going = false;
  });
  audio.addEventListener('playing', () => {
    failures = 0;
    clearTimeout(skip);
  });
  for (const event of ['loadstart', 'progress', 'waiting', 'play']) audio.addEventListener(event, awaitData);
  addEventListener('online', online);
  audio.addEventListener('ended', nextAuto);
  audio.addEventListener('error', failed);

  navigator.mediaSession?.setActionHandler('play', play);
  navigator.mediaSession?.setActionHandler('pause', pause);
  navigator.mediaSession?.setActionHandler('previoustrack', prev);
  navigator.mediaSession?.setActionHandler('nexttrack', () => next());
});

/** Tells the system's media controls what is playing. */
function tellSystem(song: Song): void {
  if (!('mediaSession' in navigator)) return;
  const picture = img(song.il || song.i);
  navigator.mediaSession.metadata = new MediaMetadata({
    title: song.t,
    artist: makerOf(song),
    artwork: picture ? [{ src: picture, sizes: '800x800' }] : [],
  });
}
