// What a site does by the clock. The platform fires the scheduled entry every minute; most jobs look at one small mark and
// find that nothing is owed.
import { cronFields } from '../admin/fieldsrefresh.ts';
import type { Env } from '../common/env.ts';
import { siteBox } from '../common/memory.ts';
import { isoTime } from '../common/time.ts';
import { writeSitemap } from '../page/seo.ts';
import {
  type Album,
  albumsWithTracks,
  applyVis,
  type Database,
  loadDb,
  newId2,
  saveDb,
  type Track,
  type Visibility,
  visOf,
  visRank,
} from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import { publicOrigin } from './addresses.ts';
import { closedOf, deleteSiteFiles } from './close.ts';
import { commitNow, finish, registerAndCommit, storedOrigin } from './commit.ts';
import { effective, loadTvr, statusOf } from './link.ts';
import { PING_PENDING_MS, retryPendingPing } from './ping.ts';
import { needsRegister } from './register.ts';
import { refreshSub, type SubResult, subStale } from './subdomain.ts';

const COMMIT_AGE_MS = 120_000;
const SUB_PAUSE_MS = 60 * 60_000;
const SUB_AGE_MS = 20 * 60 * 60_000;
const LOOSE_PAUSE_MS = 6 * 60 * 60_000;
/** Younger songs may still be on their way into an album. */
const LOOSE_AGE_MS = 24 * 60 * 60_000;
const TITLE_MAX = 100;

type Job = (env: Env, ctx: ExecutionContext, scheduledTime: number) => Promise<unknown>;

/** The marks of owed work, and the time at which each falls due. */
const DUE: Record<string, (mark: R2Object) => number> = {
  [KEY.todoAlbumPub]: (mark) => Date.parse(mark.customMetadata?.['at'] ?? '') || 0,
  [KEY.todoCommit]: (mark) => mark.uploaded.getTime() + COMMIT_AGE_MS,
  [KEY.todoRegister]: (mark) => Date.parse(mark.customMetadata?.['next'] ?? '') || 0,
  [KEY.ping]: (mark) => mark.uploaded.getTime() + PING_PENDING_MS,
};

/** What makes the owed work good. A release comes first: it has promised its minute. */
const OWED: Record<string, Job> = { cronAlbumPub, cronCommit, cronRegister, retryPendingPing };

/** What each site looks after once in a while. */
const UPKEEP: Record<string, Job> = { cronSub, cronLoose };

/** The scheduled entry of a deployment with one site. */
export async function scheduled(event: ScheduledController, env: Env, ctx: ExecutionContext): Promise<void> {
  const jobs = { ...OWED, cronFields: () => cronFields(env, event.scheduledTime), ...UPKEEP };
  ctx.waitUntil(runJobs(env, ctx, event.scheduledTime, jobs));
}

export const payOwed = (env: Env, ctx: ExecutionContext, time: number) => runJobs(env, ctx, time, OWED);
export const doUpkeep = (env: Env, ctx: ExecutionContext, time: number) => runJobs(env, ctx, time, UPKEEP);

/** One after the other, so that two commits don't get in each other's way. A job that fails stops no other. */
async function runJobs(env: Env, ctx: ExecutionContext, time: number, jobs: Record<string, Job>): Promise<void> {
  try {
    if (await closedOf(env)) {
      if (await owesDeletion(env)) await deleteSiteFiles(env);
      return;
    }
  } catch (error) {
    // Whether the site is open can't be read now; the next minute will tell.
    return console.error('scheduled', error);
  }
  for (const [name, job] of Object.entries(jobs)) {
    await job(env, ctx, time).catch((error) => console.error(name, error));
  }
}

/**
 * Whether a deleted site still has files to lose. The mark alone doesn't say so: a deletion that was refused may have left
 * it on a site that was only closed later.
 */
async function owesDeletion(env: Env): Promise<boolean> {
  return (await closedOf(env))?.mode === 'delete' && (await env.BUCKET.head(KEY.todoDelete)) !== null;
}

/** When the first of the work that the site still owes falls due, in milliseconds; nothing when it owes none. */
export async function nextOwed(env: Env): Promise<number | undefined> {
  if (await closedOf(env)) return (await owesDeletion(env)) ? 0 : undefined;
  const marks = await Promise.all(Object.keys(DUE).map((key) => env.BUCKET.head(key)));
  const times = Object.values(DUE).flatMap((due, i) => (marks[i] ? [due(marks[i])] : []));
  return times.length > 0 ? Math.min(...times) : undefined;
}

async function isDue(env: Env, key: string, time = Date.now()): Promise<boolean> {
  const mark = await env.BUCKET.head(key);
  return mark !== null && DUE[key]!(mark) <= time;
}

// What is owed

/** Publishes what was scheduled for this minute. The commit moves the mark on to the next release. */
export async function cronAlbumPub(env: Env, ctx: ExecutionContext, scheduledTime: number): Promise<void> {
  if (!(await isDue(env, KEY.todoAlbumPub, scheduledTime))) return;
  const origin = await storedOrigin(env);
  if (origin) await commitNow(env, ctx, origin);
}

/** The commit that the last of several uploads should have made. */
export async function cronCommit(env: Env, ctx: ExecutionContext): Promise<void> {
  if (!(await isDue(env, KEY.todoCommit))) return;
  const origin = await storedOrigin(env);
  if (!origin) return env.BUCKET.delete(KEY.todoCommit);
  await commitNow(env, ctx, origin);
}

export async function cronRegister(env: Env, ctx: ExecutionContext): Promise<void> {
  if (!(await isDue(env, KEY.todoRegister))) return;
  const { data } = await loadTvr(env, true);
  if (needsRegister(env, data)) await registerAndCommit(env, ctx);
  // Otherwise the time of the next attempt has not come, or today's are used up.
  else if (['ok', 'stopped'].includes(statusOf(env, data).state)) await env.BUCKET.delete(KEY.todoRegister);
}

// What is looked after

/** Asks the service which address it serves the site under. */
export async function cronSub(env: Env): Promise<void> {
  if (!isTime(env, 'subCron', SUB_PAUSE_MS)) return;
  const { data } = await loadTvr(env);
  if (data && effective(env, data).site_id && subStale(data, SUB_AGE_MS)) await afterSub(env, await refreshSub(env));
}

/** The sitemap names the site's public address. */
export async function afterSub(env: Env, result: SubResult | null): Promise<void> {
  if (!result?.changed) return;
  const written = writeSitemap(env, undefined, publicOrigin(env, result.tvr, ''));
  await written.catch((error) => console.error('The sitemap was not written', error));
}

/** Songs from the time before every song had an album are put into one, once. */
export async function cronLoose(env: Env, ctx: ExecutionContext): Promise<void> {
  if (!isTime(env, 'looseCron', LOOSE_PAUSE_MS)) return;
  const { db, etag } = await loadDb(env);
  const before = Object.keys(db.albums);
  if (!etag || !groupLoose(db, Date.now())) return;
  const origin = await storedOrigin(env);
  if (origin) await finish(env, ctx, db, etag, origin);
  else await saveDb(env, db, etag);
  const dropped = before.filter((id) => !Object.hasOwn(db.albums, id));
  if (dropped.length > 0) await env.BUCKET.delete(dropped.flatMap((id) => [KEY.cover(id), KEY.coverL(id)]));
}

/** Says whether the database has changed, which it does only the first time. */
export function groupLoose(db: Database, now: number): boolean {
  if (db.loose_v === 1) return false;
  db.loose_v = 1;
  const filled = albumsWithTracks(db);
  for (const id of Object.keys(db.albums)) if (!filled.has(id)) delete db.albums[id];

  const inAlbum = new Set(Object.values(db.albums).flatMap((album) => album.track_ids));
  const limit = isoTime(now - LOOSE_AGE_MS);
  const loose = Object.values(db.tracks)
    .filter(({ id, created_at = '' }) => !inAlbum.has(id) && created_at <= limit)
    .sort((a, b) => compare(a.created_at ?? '', b.created_at ?? '') || compare(a.id, b.id));
  const [first] = loose;
  if (first) addLooseAlbum(db, first, loose, now);
  return true;
}

function addLooseAlbum(db: Database, first: Track, tracks: Track[], now: number): void {
  const title = tracks.length === 1 ? first.title : db.site.name || first.title;
  const album: Album = {
    id: newId2('a', db.albums),
    title: [...(title ?? '').trim()].slice(0, TITLE_MAX).join('') || 'Songs',
    artist: tracks.every(({ artist }) => artist === first.artist) ? (first.artist ?? null) : null,
    track_ids: tracks.map(({ id }) => id),
    tvr: false,
    has_cover: false,
    created_at: first.created_at || isoTime(now),
  };
  const least = tracks.map(visOf).reduce((a: Visibility, b) => (visRank(a) < visRank(b) ? a : b));
  applyVis(album, least);
  const published = tracks.flatMap(({ published_at }) => published_at ?? []).sort();
  if (least === 'all' && published[0]) album.published_at = published[0];
  db.albums[album.id] = album;
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** Whether this instance hasn't done it for so long. */
function isTime(env: Env, name: string, pause: number): boolean {
  const timer = siteBox(env, name, () => ({ next: 0 }));
  if (Date.now() < timer.next) return false;
  timer.next = Date.now() + pause;
  return true;
}
