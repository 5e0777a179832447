// Which answers the service's own web pages may read from other origins: everything that is public anyway, and the
// files of a song or album only while it is listed in the public catalog.
import { apiBase, type Env } from '../common/env.ts';
import { siteBox } from '../common/memory.ts';
import { getJson, KEY } from '../store/objects.ts';

const MEMO_MS = 30_000;

interface PublishedIds {
  at: number;
  tracks: Set<string>;
  albums: Set<string>;
}

/** The keys that the stored public catalog lists. */
export async function tvrSets(env: Env): Promise<PublishedIds> {
  const memo = box(env);
  if (Date.now() - memo.at < MEMO_MS) return memo;
  const { data } = await getJson<{ tracks?: unknown; albums?: unknown }>(env, KEY.catalog);
  memo.tracks = idsOf(data?.tracks);
  memo.albums = idsOf(data?.albums);
  memo.at = Date.now();
  return memo;
}

/** A changed catalog was stored: the next request reads it. */
export function forgetPublished(env: Env): void {
  box(env).at = 0;
}

export async function corsFor(request: Request, env: Env, path: string): Promise<Record<string, string>> {
  const origin = request.headers.get('origin');
  // Said to everybody: a cache may hand the answer on to somebody from another origin.
  if (!origin || !serviceOrigins(env).includes(origin)) return { Vary: 'Origin' };
  const [, kind, id] = /^\/([acil])\/([a-z0-9_-]{1,64})$/.exec(path) ?? [];
  if (!kind || !id) return corsHeaders(origin);
  const listed = await tvrSets(env);
  return (kind === 'c' ? listed.albums : listed.tracks).has(id) ? corsHeaders(origin) : { Vary: 'Origin' };
}

export function corsHeaders(origin: string): Record<string, string> {
  return {
    'Access-Control-Allow-Origin': origin,
    'Access-Control-Allow-Methods': 'GET, HEAD, OPTIONS',
    'Access-Control-Allow-Headers': 'Range, If-None-Match',
    'Access-Control-Expose-Headers': 'Content-Length, Content-Range, Accept-Ranges, ETag',
    Vary: 'Origin',
  };
}

/** The service's web pages live where its API does, with and without `www`. */
export function serviceOrigins(env: Env): string[] {
  if (!URL.canParse(apiBase(env))) return [];
  const { origin, protocol, host } = new URL(apiBase(env));
  return [origin, `${protocol}//www.${host}`];
}

function box(env: Env): PublishedIds {
  return siteBox(env, 'tvrSets', () => ({ at: 0, tracks: new Set<string>(), albums: new Set<string>() }));
}

function idsOf(list: unknown): Set<string> {
  return new Set((Array.isArray(list) ? list : []).map((entry: { id: string }) => entry.id));
}
