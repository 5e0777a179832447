// What the page knows about playing: its part of the shared state.
import type { OutboxState } from '../../play/bridge.ts';
import type { TrackId } from '../frame/state.ts';
import { isNumber, store } from '../frame/store.ts';

/** Which list is playing: its kind and the id that belongs to it. */
export type PlayContext = { kind: string; id: number | string };

export type Heard = { id: TrackId; at: number; ctx: string; sec?: number };

/** A line of lyrics and the second at which it begins. */
export type Cue = { start: number; text: string };

export const PLAYING = {
  // Owner: playback.ts, and report.ts of the history.
  hist: store.list<Heard>('history', ({ id, at, ctx }) => isTrackId(id) && isNumber(at) && typeof ctx === 'string'),
  queue: [] as TrackId[],
  qi: -1,
  cur: null as TrackId | null,
  ctx: null as PlayContext | null,
  base_q: [] as TrackId[],
  shuffle: false,
  repeat: 'off' as 'off' | 'all' | 'one',
  /** Where the seek bar is held, 0 to 1. */
  dragSeek: null as number | null,

  // Owner: outbox.ts
  box: null as OutboxState | null,
  sending: false,

  // Owner: lyrics.ts. `cueOn` is -2 after a load, -1 before the first line.
  cues: null as Cue[] | null,
  cueOn: -2,

  // Owner: likes.ts
  likes: new Set(store.list<number>('likes', isNumber)),
  likeAt: store.get<Record<number, number>>('likeAt', {}),
};

function isTrackId(id: unknown): boolean {
  return isNumber(id) || typeof id === 'string';
}
