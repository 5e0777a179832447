// The files that the site gives to visitors, players and the service, straight from the bucket.

import { loadFields } from '../admin/fieldsrefresh.ts';
import { fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { ADSENSE_CLIENT } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import type { Call, Route } from '../routes.ts';
import { publicOrigin } from '../service/addresses.ts';
import { buildCatalog } from '../service/catalog.ts';
import { effective, loadTvr } from '../service/link.ts';
import { statsPlay } from '../service/stats.ts';
import { loadDb } from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import { corsFor } from './cors.ts';

/** Addresses with a content version change with the content, so nobody needs to ask again. */
const FOREVER = 'public, max-age=31536000, immutable';
const DAY = 'public, max-age=86400';
const ASK = 'no-cache';

const AD_NAME = /^[a-z0-9]{6,12}-([ivp])-[0-9a-f]{8}$/;
const ADS_TXT_SYSTEM = 'google.com';
const ADS_TXT_AUTHORITY = 'f08c47fec0942fa0';

/** The bucket's error for a range that the object doesn't reach. */
const BEYOND_THE_END = '(10039)';

const CONDITIONS = ['if-none-match', 'if-match', 'if-modified-since', 'if-unmodified-since'];
const ETAGS = /^(\*|(W\/)?"[^"]*"(\s*,\s*(W\/)?"[^"]*")*)$/;

export const fileRoutes: Route[] = [
  ['GET HEAD', '/.well-known/tavrin/catalog.json', serveCatalog],
  ['GET HEAD', '/a/{id}', (call) => serveFile(call, 'track')],
  ['GET HEAD', '/c/{id}', (call) => serveFile(call, 'album')],
  ['GET HEAD', '/i/{id}', (call) => serveSmall(call, (isLarge(call) ? KEY.trackImgL : KEY.trackImg)(call.id), 'image')],
  ['GET HEAD', '/l/{id}', (call) => serveSmall(call, KEY.lyrics(call.id), 'lyrics')],
  ['GET HEAD', '/p', servePortrait],
  ['GET HEAD', '/b', (call) => serveSmall(call, KEY.banner, 'image')],
  ['GET HEAD', '/x/{name}', serveAdFile],
  ['GET HEAD', '/ads.txt', serveAdsTxt],
];

/** A song's audio or an album's cover, whole or in part. */
export async function serveFile(call: Call, kind: 'track' | 'album'): Promise<Response> {
  const { request, env, ctx, url, id } = call;
  const headers = new Headers(await corsFor(request, env, url.pathname));
  headers.set('accept-ranges', 'bytes');
  let key = KEY.audio(id);
  let missing = 'err.track.unavailable';
  if (kind === 'album') {
    key = (isLarge(call) ? KEY.coverL : KEY.cover)(id);
    missing = 'err.not_found';
  }
  headers.set('cache-control', kind === 'track' ? ASK : lifetime(url));

  if (request.method === 'HEAD') {
    const object = (await env.BUCKET.head(key)) ?? fail(404, missing);
    object.writeHttpMetadata(headers);
    return whole(object, null, headers);
  }
  const { object, range } = await readRange(env, key, request.headers.get('range'));
  if (!object) fail(404, missing);
  object.writeHttpMetadata(headers);
  if (kind === 'track') statsPlay(request, env, ctx, id);
  return range ? part(object, range, headers) : whole(object, object.body, headers);
}

function whole(object: R2Object, body: ReadableStream | null, headers: Headers): Response {
  headers.set('etag', object.httpEtag);
  headers.set('content-length', String(object.size));
  return new Response(body, { headers });
}

function part(object: R2ObjectBody, { offset, length }: Span, headers: Headers): Response {
  headers.set('etag', object.httpEtag);
  headers.set('content-range', `bytes ${offset}-${offset + length - 1}/${object.size}`);
  headers.set('content-length', String(length));
  return new Response(object.body, { status: 206, headers });
}

type Span = { offset: number; length: number };

/**
 * Reads an object, or the part of it that the header asks for. The bucket would answer the whole object to a range that
 * it can't read, so the header is read here.
 */
async function readRange(
  env: Env,
  key: string,
  header: string | null,
): Promise<{ object: R2ObjectBody | null; range?: Span }> {
  const wanted = header === null ? undefined : parseRange(header);
  if (!wanted) return { object: await env.BUCKET.get(key) };
  try {
    const object = await env.BUCKET.get(key, { range: wanted });
    return object ? { object, range: spanOf(wanted, object.size) } : { object };
  } catch (error) {
    if (String(error).includes(BEYOND_THE_END)) fail(416, 'err.range_invalid');
    throw error;
  }
}

type ByteRange = { offset: number; length?: number } | { suffix: number };

/** One range of bytes; nothing when the whole file is the right answer: another unit, or several ranges at once. */
function parseRange(header: string): ByteRange | undefined {
  const [, unit, set] = /^\s*([a-z]+)\s*=(.*)$/i.exec(header) ?? fail(416, 'err.range_invalid');
  if (unit!.toLowerCase() !== 'bytes') return undefined;
  const ranges = set!.split(',').map((range) => /^\s*(\d*)-(\d*)\s*$/.exec(range) ?? fail(416, 'err.range_invalid'));
  const [first, last] = ranges[0]!.slice(1).map((digits) => (digits ? Number(digits) : undefined));
  if (ranges.length > 1) return undefined;
  if (first === undefined) return last ? { suffix: last } : fail(416, 'err.range_invalid');
  if (last === undefined) return { offset: first };
  return last < first ? fail(416, 'err.range_invalid') : { offset: first, length: last - first + 1 };
}

function spanOf(range: ByteRange, size: number): Span {
  if ('suffix' in range) {
    const length = Math.min(range.suffix, size);
    return { offset: size - length, length };
  }
  return { offset: range.offset, length: Math.min(range.length ?? size, size - range.offset) };
}

/** The small portrait (`s=s`) is missing where a program stored none: then the large one does as well. */
async function servePortrait(call: Call): Promise<Response> {
  const isSmall = call.url.searchParams.get('s') === 's';
  return serveSmall(call, isSmall ? KEY.profileS : KEY.profile, 'image', KEY.profile);
}

/** Pictures and lyrics. `instead` is the file that stands in for a missing one. */
export async function serveSmall(
  { request, env, url }: Call,
  key: string,
  kind: 'image' | 'lyrics',
  instead?: string,
): Promise<Response> {
  const headers = new Headers(await corsFor(request, env, url.pathname));
  const read = (name: string) => env.BUCKET.get(name, { onlyIf: conditions(request) });
  const object =
    (await read(key)) ??
    (instead ? await read(instead) : null) ??
    fail(404, kind === 'lyrics' ? 'err.lyrics.none' : 'err.not_found');
  object.writeHttpMetadata(headers);
  headers.set('content-type', kind === 'lyrics' ? 'text/plain; charset=utf-8' : 'image/webp');
  headers.set('cache-control', kind === 'lyrics' && !url.searchParams.has('v') ? ASK : lifetime(url));
  headers.set('x-content-type-options', 'nosniff');
  return unlessKnown(request, object, headers);
}

/** An ad's picture, video or the video's still. Only videos are given in parts. */
export async function serveAdFile({ request, env, name }: Call): Promise<Response> {
  const [, letter] = AD_NAME.exec(name) ?? fail(404, 'err.not_found');
  const key = `ads/${name}`;
  const headers = new Headers({
    'cache-control': FOREVER,
    'x-content-type-options': 'nosniff',
    'accept-ranges': 'bytes',
    'content-type': letter === 'v' ? 'video/mp4' : 'image/webp',
  });
  const range = request.headers.get('range');
  if (request.method === 'GET' && letter === 'v' && range !== null) {
    const { object, range: span } = await readRange(env, key, range);
    if (!object) fail(404, 'err.not_found');
    return span ? part(object, span, headers) : whole(object, object.body, headers);
  }
  if (request.method === 'HEAD') {
    const object = (await env.BUCKET.head(key)) ?? fail(404, 'err.not_found');
    return whole(object, null, headers);
  }
  const object = (await env.BUCKET.get(key, { onlyIf: conditions(request) })) ?? fail(404, 'err.not_found');
  return unlessKnown(request, object, headers);
}

/** The line that lets the artist's AdSense account sell space on this site. */
export async function serveAdsTxt({ env }: Call): Promise<Response> {
  const { db } = await loadDb(env);
  const headers = { 'content-type': 'text/plain; charset=utf-8' };
  const client = db.site.ads?.['client'];
  if (typeof client !== 'string' || !ADSENSE_CLIENT.test(client)) return new Response(null, { status: 404, headers });
  const line = `${ADS_TXT_SYSTEM}, ${client.slice('ca-'.length)}, DIRECT, ${ADS_TXT_AUTHORITY}\n`;
  return new Response(line, { headers: { ...headers, 'cache-control': 'public, max-age=3600' } });
}

/** The public catalog as the last commit stored it; a site that never had a commit makes one for the answer. */
export async function serveCatalog({ request, env, url }: Call): Promise<Response> {
  const headers = new Headers(await corsFor(request, env, url.pathname));
  headers.set('content-type', 'application/json; charset=utf-8');
  headers.set('cache-control', ASK);
  const object = await env.BUCKET.get(KEY.catalog, { onlyIf: conditions(request) });
  if (object) return unlessKnown(request, object, headers);
  const [{ db }, { data: link }, fields] = await Promise.all([loadDb(env), loadTvr(env), loadFields(env)]);
  const origin = publicOrigin(env, link, url.origin);
  const { body } = buildCatalog(db, env, effective(env, link), origin, nowIso(), fields);
  return new Response(request.method === 'HEAD' ? null : body, { headers });
}

function isLarge({ url }: Call): boolean {
  return url.searchParams.get('s') === 'l';
}

function lifetime(url: URL): string {
  return url.searchParams.has('v') ? FOREVER : DAY;
}

/** The object; or only its headers, to a client that has the same content already. */
function unlessKnown(request: Request, object: R2Object | R2ObjectBody, headers: Headers): Response {
  headers.set('etag', object.httpEtag);
  if (!('body' in object)) return new Response(null, { status: 304, headers });
  headers.set('content-length', String(object.size));
  return new Response(request.method === 'HEAD' ? null : object.body, { headers });
}

/** The conditions of a request. The bucket throws at an entity tag without quotes, so such a one doesn't count. */
function conditions(request: Request): Headers {
  const headers = new Headers();
  for (const name of CONDITIONS) {
    const value = request.headers.get(name)?.trim();
    if (value && (!name.endsWith('match') || ETAGS.test(value))) headers.set(name, value);
  }
  return headers;
}
