// What has really been heard. A song of the catalog counts as a play after half a minute of listening, once for every
// time it is loaded; the history keeps how long each song was heard.
import { isCat } from '../frame/catalog.ts';
import { S, type TrackId, tvr } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { audio } from './audio.ts';
import type { PlayContext } from './state.ts';

/** Seconds that make a play. The service counts from 30 on; one more makes sure of it. */
const PLAY = 31;
/** A longer way between two looks at the position was a jump. */
const JUMP = 2;
const HISTORY = 500;
/** A song that is this near the top of the history moves up when it is played again. */
const NEAR = 3;

const SOURCES = ['album', 'playlist', 'artist', 'search', 'chart'];

type Report = { id: TrackId; listened: number; last: number | null; done: boolean; ctx: string };

let report: Report | null = null;

/** Begins to count for a song that has just been loaded, and puts it on top of the history. */
export function startReport(id: TrackId, context: PlayContext | null): void {
  const ctx = context ? `${context.kind}:${context.id}` : '';
  report = { id, listened: 0, last: null, done: false, ctx };
  S.hist = [{ id, at: Date.now(), ctx }, ...S.hist.filter((heard, i) => i >= NEAR || heard.id !== id)].slice(
    0,
    HISTORY,
  );
  store.set('history', S.hist);
}

/** Adds what was heard since the last look. */
export function tickReport(): void {
  if (!report || report.done || audio.paused || !isCat(report.id)) return;
  const now = audio.currentTime;
  const way = now - (report.last ?? now);
  if (way > 0 && way < JUMP) report.listened += way;
  report.last = now;
  if (report.listened < PLAY) return;
  report.done = true;
  void tvr.queuePlay({
    track_id: report.id,
    played_seconds: Math.floor(report.listened),
    source: srcOf(report.ctx),
  });
}

/** The listener has moved to another place of the song: the way there was not heard. */
export function movedTo(position: number): void {
  if (report) report.last = position;
}

/** Writes into the history how long the song was heard, before another one is loaded. */
export function finishReport(): void {
  const newest = S.hist[0];
  if (report && newest?.id === report.id && newest.sec === undefined) {
    newest.sec = Math.round(report.listened);
    store.set('history', S.hist);
  }
  report = null;
}

/** What the service is told about the list that a song was played from. */
function srcOf(ctx: string): string {
  const kind = ctx.split(':')[0]!;
  return SOURCES.includes(kind) ? kind : 'other';
}
