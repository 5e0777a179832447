// The end of a site. The service closes it with a signed command: from then on every address answers that the site is
// closed. A deleted site also loses its files, except for the artist's music and a list that says which song is which.

import { vLangs } from '../admin/lists.ts';
import { deleteTrack } from '../admin/tracks.ts';
import { ApiError, fail, json } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import type { JsonObject } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import { isShared } from '../multi/sitebucket.ts';
import type { Call, Route } from '../routes.ts';
import { getTrack, loadDb } from '../store/db.ts';
import { getJson, KEY } from '../store/objects.ts';
import { originOf } from './addresses.ts';
import { mutate } from './commit.ts';
import { loadTvr, type TvrRecord, updateTvr } from './link.ts';
import { tvrSigned } from './signed.ts';

const AUDIO = 'audio/';
const SONG_LIST = `${AUDIO}_list.json`;
/** How many pages of a thousand keys one run looks through. The next run goes on. */
const PAGES = 50;
const TRACKS_MAX = 20;

/** Answered on a closed site, too: it may still be deleted. */
export const closeRoutes: Route[] = [['POST', '/api/tvr/close', tvrClose]];
export const commandRoutes: Route[] = [
  ['POST', '/api/tvr/tdel', tvrTrackDelete],
  ['POST', '/api/tvr/langs', tvrTrackLangs],
];

type Closed = NonNullable<TvrRecord['closed']>;

export async function closedOf(env: Env): Promise<Closed | undefined> {
  return (await loadTvr(env)).data?.closed;
}

/** Stands before all other routes but the version and the command to close: nothing else of a closed site answers. */
export async function closedGate({ request, env, url }: Call): Promise<Response | null> {
  return (await closedOf(env)) ? closedResponse(request, env, url.pathname) : null;
}

/** People get a page that says so, programs an error. */
export async function closedResponse(request: Request, env: Env, path: string): Promise<Response> {
  const isRead = request.method === 'GET' || request.method === 'HEAD';
  const isPage = isRead && !/^\/(api|\.well-known)\//.test(path);
  if (isPage && request.headers.get('accept')?.includes('text/html')) {
    const page = await env.ASSETS.fetch(new URL('/closed.html', request.url).href).catch(() => null);
    if (page?.ok) {
      const headers = new Headers(page.headers);
      headers.delete('etag');
      headers.set('cache-control', 'no-store');
      headers.set('x-robots-tag', 'noindex');
      return new Response(request.method === 'HEAD' ? null : page.body, { status: 410, headers });
    }
  }
  return json({ ok: false, error: { code: 'err.site.closed', params: {} } }, 410);
}

/** POST `/api/tvr/close`. A deleted site never turns back into one that is only closed. */
export async function tvrClose({ request, env, ctx }: Call): Promise<Response> {
  const command = { maxBody: 4096, maxPayload: 600, actions: ['close', 'delete'] };
  const { a } = await tvrSigned(request, env, 'close', command);
  const before = (await loadTvr(env, true)).data ?? fail(409, 'err.close.unsupported');
  const mode = a === 'delete' || before.closed?.mode === 'delete' ? 'delete' : 'close';
  // Owed before it is answered: whatever goes wrong from here on, the scheduled run finishes it.
  if (mode === 'delete') await env.BUCKET.put(KEY.todoDelete, nowIso());
  await updateTvr(env, { closed: { at: before.closed?.at ?? nowIso(), mode } });
  if (mode === 'delete') ctx.waitUntil(deleteSiteFiles(env).catch((error) => console.error('delete', error)));
  return json({ ok: true, mode });
}

/** Removes what a deleted site doesn't keep. */
export async function deleteSiteFiles(env: Env): Promise<void> {
  await writeSongList(env, 'Tavrin: site closed. Music files (audio/…) were kept.');
  let cursor: string | undefined;
  for (let page = 0; page < PAGES; page++) {
    const found = await env.BUCKET.list({ cursor });
    const keys = found.objects.map(({ key }) => key).filter((key) => !isKept(key));
    if (keys.length > 0) await env.BUCKET.delete(keys);
    if (!found.truncated) return env.BUCKET.delete(KEY.todoDelete);
    cursor = found.cursor;
  }
}

function isKept(key: string): boolean {
  return key.startsWith(AUDIO) || key === KEY.tvr || key === KEY.todoDelete || isShared(key);
}

/** Says which song is in which file. A list that knows more songs stays: the database may be gone already. */
export async function writeSongList(env: Env, note: string, hasPictures = false): Promise<void> {
  const [{ db }, { data: known }] = await Promise.all([loadDb(env), getJson<{ tracks?: unknown }>(env, SONG_LIST)]);
  const albums = new Map(Object.values(db.albums).flatMap((album) => album.track_ids.map((id) => [id, album.title])));
  const tracks = Object.values(db.tracks).map(({ id, title, artist }) => ({
    id,
    file: KEY.audio(id),
    ...(hasPictures && { image: KEY.trackImg(id) }),
    title: title ?? '',
    artist: artist ?? '',
    album: albums.get(id) ?? '',
  }));
  if (Array.isArray(known?.tracks) && known.tracks.length > tracks.length) return;
  await env.BUCKET.put(SONG_LIST, JSON.stringify({ note, at: nowIso(), tracks }, null, 1), {
    httpMetadata: { contentType: 'application/json; charset=utf-8' },
  });
}

/** POST `/api/tvr/tdel`: the service removes songs. */
export async function tvrTrackDelete({ request, env, ctx, url }: Call): Promise<Response> {
  const ids = trackIds(await tvrSigned(request, env, 'tdel'));
  const origin = await originOf(env, url);
  const deleted: string[] = [];
  const missing: string[] = [];
  const deleted_albums: string[] = [];
  for (const id of ids) {
    try {
      deleted_albums.push(...((await deleteTrack({ env, ctx, origin: origin }, id)).deleted_albums ?? []));
      deleted.push(id);
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 404) throw error;
      missing.push(id);
    }
  }
  return json({ ok: true, deleted, missing, deleted_albums });
}

/** POST `/api/tvr/langs`: the service says in which languages songs are sung. */
export async function tvrTrackLangs({ request, env, ctx, url }: Call): Promise<Response> {
  const said = await tvrSigned(request, env, 'langs');
  const ids = trackIds(said);
  if (new Set(ids).size < ids.length) fail(400, 'err.request.invalid', { field: 't' });
  const langs = vLangs(said.l) ?? fail(400, 'err.request.invalid', { field: 'l' });
  const { commit } = await mutate({ env, ctx, origin: await originOf(env, url) }, (db) => {
    const tracks = ids.map((id) => getTrack(db, id));
    for (const track of tracks) track.langs = [...langs];
  });
  return json({ ok: true, ...commit, count: ids.length, langs });
}

function trackIds({ t }: JsonObject): string[] {
  const fits = Array.isArray(t) && t.length > 0 && t.length <= TRACKS_MAX;
  const isKey = (id: unknown) => typeof id === 'string' && RECORD_KEY.test(id);
  return fits && t.every(isKey) ? t : fail(400, 'err.request.invalid', { field: 't' });
}
