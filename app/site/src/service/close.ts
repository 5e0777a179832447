// The end of a site. The service closes it with a signed command: from then on every address answers that the site is
// closed. A deleted site also loses its files, except for the artist's music and a list that says which song is which.

import { fail, json } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { isShared } from '../multi/sitebucket.ts';
import type { Call, Route } from '../routes.ts';
import { loadDb } from '../store/db.ts';
import { getJson, KEY } from '../store/objects.ts';
import { loadTvr, type TvrRecord, updateTvr } from './link.ts';
import { tvrSigned } from './signed.ts';

const AUDIO = 'audio/';
const SONG_LIST = `${AUDIO}_list.json`;
/** How many pages of a thousand keys one run looks through. The next run goes on. */
const PAGES = 50;

/** Answered on a closed site, too: it may still be deleted. */
export const closeRoutes: Route[] = [['POST', '/api/tvr/close', tvrClose]];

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
