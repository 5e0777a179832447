// How a request finds its route, who may come in, and what other origins may read.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Client, Site } from '../../../local/site/index.ts';
import { loneSite } from '../../../local/site/ready.ts';
import { addAlbum, addSong } from '../../../local/site/seed.ts';

const SERVICE = 'https://tavrin.test';

/**
 * One site serves all the tests in the order they stand, so whatever one test leaves in the bucket
 * is there for the next.
 */
let site: Site;
let artist: Client;
/** Keys of a public and a private song, and of their albums. */
const ids: Record<string, string> = {};

beforeAll(async () => {
  // The base is given with a slash at its end, and the artist's view further down must show it
  // without one. Its origin is also the one that may read public songs and albums.
  ({ site, artist } = await loneSite({ env: { TVR_API_BASE: `${SERVICE}/api/v1/` } }));
  ids['song'] = await addSong(artist);
  ids['secret'] = await addSong(artist, { vis: 'private' });
  // The songs come first because an album is made from their keys. The draft holds only the
  // private song, so neither can be reached through something public.
  ids['album'] = await addAlbum(artist, [ids['song']]);
  ids['draft'] = await addAlbum(artist, [ids['secret']], { vis: 'private' });
});
// If the setup fails, `site` is still undefined; the question mark keeps a second error from
// covering the first.
afterAll(() => site?.stop());

test('the version can be asked from everywhere', async () => {
  const { status, headers, json } = await site.client().get('/api/version', { origin: 'https://elsewhere.test' });
  expect([status, json]).toEqual([200, { version: '3.69.0', multi: false, via: 'github' }]);
  expect(headers.get('access-control-allow-origin')).toBe('*');
  expect(await site.client().ask('HEAD', '/api/version')).toMatchObject({ status: 200, text: '' });
});

// Without a login, a real admin route and an invented one answer alike with 401, so nobody can
// tell them apart. Under `/api/` an unknown path is 404 for every method, OPTIONS included,
// because that road stands before the preflight. Elsewhere a method other than GET, HEAD or
// OPTIONS ends at 405.
test.each<[request: string, status: number, code: string]>([
  ['GET /api/admin/state', 401, 'err.auth.no_admin'],
  ['GET /api/admin/nothing', 401, 'err.auth.no_admin'],
  ['GET /api/nothing', 404, 'err.not_found'],
  ['OPTIONS /api/nothing', 404, 'err.not_found'],
  ['PUT /api/nothing', 404, 'err.not_found'],
  ['PUT /a/t_1', 405, 'err.method_not_allowed'],
  ['POST /nothing', 405, 'err.method_not_allowed'],
  ['GET /nothing', 404, 'err.not_found'],
  ['GET /c/', 404, 'err.not_found'],
  ['GET /c/A_1', 404, 'err.not_found'],
  [`GET /c/${'a'.repeat(65)}`, 404, 'err.not_found'],
  ['GET /x/../api/nothing', 404, 'err.not_found'],
])('%s answers %i %s', async (request, status, code) => {
  const [method = '', path = ''] = request.split(' ');
  const answer = await site.client().ask(method, path);
  expect([answer.status, answer.json]).toEqual([status, { ok: false, error: { code } }]);
  expect(answer.headers.get('cache-control')).toBe('no-store');
});

// With the login, the last admin route takes every method, so a wrong method on a real path is 404
// here and not 405.
test.each([
  'GET state/',
  'GET state/x',
  'GET site',
  'PUT state',
  'PATCH tracks',
  'PATCH tracks/T_1',
  'PATCH tracks/',
  'PUT tracks/t_1/audio/x',
  'PUT tracks/t_1/audio/',
  'DELETE tracks/t_1/audio',
])('the artist finds nothing at %s', async (request) => {
  const [method = '', path = ''] = request.split(' ');
  const answer = await artist.ask(method, `/api/admin/${path}`);
  expect([answer.status, answer.json.error]).toEqual([404, { code: 'err.not_found' }]);
});

/** No text can be made of it. */
const STRANGE = { toString: 1, valueOf: 1 };

// `%zz` is no valid escape, so decoding it throws. STRANGE survives JSON, but its own `toString`
// and `valueOf` are numbers, so turning it into text throws a TypeError. Neither may end as a 500.
test.each<[method: string, path: string, body: object | string, status: number]>([
  ['PUT', '/api/admin/skins/%zz', 'x', 400],
  ['POST', '/api/admin/albums', { title: 'x', track_ids: [STRANGE] }, 404],
  ['PUT', '/api/admin/site', { profile_color: STRANGE }, 400],
  ['POST', '/api/auth/pass', { token: STRANGE }, 400],
])('what nobody sends by mistake is refused like anything else: %s %s', async (method, path, body, status) => {
  expect((await artist.ask(method, path, body)).status).toBe(status);
});

// The whole bucket is compared, since a 403 alone wouldn't show that the song was left alone.
// Later tests need that song.
test('the artist’s requests from another origin are refused, and change nothing', async () => {
  const before = await site.contents();
  const answer = await artist.ask('DELETE', `/api/admin/tracks/${ids['song']}`, undefined, { origin: SERVICE });
  expect([answer.status, answer.json.error.code]).toEqual([403, 'err.auth.origin']);
  expect(await site.contents()).toEqual(before);
});

// A preflight is 204 whether or not the origin may read; only the missing allow header refuses it.
// `/c/$song` asks for an album by a song's key and so gets none. Errors under `/api/` carry
// neither header, while the 404 of a page does.
test.each<[request: string, origin: string, status: number, allowed: string | null, vary: string | null]>([
  ['OPTIONS /a/$song', SERVICE, 204, SERVICE, 'Origin'],
  ['OPTIONS /a/$song', 'https://www.tavrin.test', 204, 'https://www.tavrin.test', 'Origin'],
  ['OPTIONS /a/$song', 'https://elsewhere.test', 204, null, 'Origin'],
  ['OPTIONS /a/$secret', SERVICE, 204, null, 'Origin'],
  ['OPTIONS /c/$album', SERVICE, 204, SERVICE, 'Origin'],
  ['OPTIONS /c/$draft', SERVICE, 204, null, 'Origin'],
  ['OPTIONS /c/$song', SERVICE, 204, null, 'Origin'],
  ['GET /nothing', SERVICE, 404, SERVICE, 'Origin'],
  ['GET /api/nothing', SERVICE, 404, null, null],
])('%s from %s answers %i and allows %s', async (request, origin, status, allowed, vary) => {
  const [method = '', path = ''] = request.split(' ');
  // `$song` becomes the key that the setup stored under `song`; a path without a dollar sign stays
  // as it is.
  const filled = path.replace(/\$(\w+)/, (_all, name) => ids[name]!);
  const answer = await site.client().ask(method, filled, undefined, { origin });
  const { headers } = answer;
  expect([answer.status, headers.get('access-control-allow-origin'), headers.get('vary')]).toEqual([
    status,
    allowed,
    vary,
  ]);
});

test('the artist’s view of the site holds what is live, newest first', async () => {
  const db = await (await site.bucket.get('meta/db.json'))!.json<{ tracks: Record<string, { created_at: string }> }>();
  // An old date makes the order certain, as both songs were added moments apart. The private song
  // is then the newer one and comes first.
  db.tracks[ids['song']!]!.created_at = '2024-05-06T07:08:09Z';
  await site.bucket.put('meta/db.json', JSON.stringify(db));
  const { json } = await artist.get('/api/admin/state');
  expect(json.tracks.map(({ id }: { id: string }) => id)).toEqual([ids['secret'], ids['song']]);
  expect(json.live_track_ids).toEqual([ids['song']]);
  expect(json.config).toEqual({
    site_url: site.url,
    api_base: `${SERVICE}/api/v1`,
    img_base: `${SERVICE}/img/default/`,
    upload_batch: 20,
    max_artists: 20,
    default_song_lang: 'en',
    uploaded_bytes: 4096,
  });
  // The whole answer is searched as text, so the name would be found at any depth.
  expect(JSON.stringify(json)).not.toContain('site_secret');
});

test('a fault inside answers as such, and tells the console', async () => {
  const db = (await site.bucket.get('meta/db.json'))!;
  await site.bucket.put('meta/db.json', '{"v":2,"vis2":1,"site":{},"tracks":{"t_1":null},"albums":{}}');
  const answer = await artist.get('/api/admin/state');
  // The good database goes back before anything is expected, so a failure below can't leave the
  // broken one to the next tests.
  await site.bucket.put('meta/db.json', await db.text());
  expect([answer.status, answer.json]).toEqual([500, { ok: false, error: { code: 'err.server' } }]);
  // `[\s\S]*` also crosses line breaks, which a dot wouldn't, so the error may stand on a later
  // line than the request.
  expect(site.lines.join('\n')).toMatch(/GET \/api\/admin\/state[\s\S]*TypeError/);
});

// The header is added around the finished answer, whichever road gave it, so the samples mix
// pages, data and a path that doesn't exist.
test.each([
  '/',
  '/api/version',
  '/nothing',
  '/admin',
  '/robots.txt',
  '/_app/base.css',
  '/.well-known/tavrin/catalog.json',
])('a browser takes %s only for what it is called', async (path) => {
  expect((await site.client().get(path)).headers.get('x-content-type-options')).toBe('nosniff');
});

// The link stays in the bucket afterwards, so a test added below this one would run with the own
// domain set.
test('an own domain is used over https', async () => {
  const link = { v: 1, site_secret: 'x', site_id: null, origin: 'https://mia.test', domain: 'https://mia.test' };
  await site.bucket.put('meta/tvr.json', JSON.stringify(link));
  await site.later(30_000);
  const at = async (origin: string, method = 'GET') => {
    const { status, headers } = await site.client({ origin }).ask(method, '/songs?x=1');
    return [status, headers.get('location'), headers.get('strict-transport-security')];
  };
  expect(await at('http://mia.test')).toEqual([301, 'https://mia.test/songs?x=1', null]);
  // 308 keeps the method and the body, whereas a client may turn a POST into a GET after a 301.
  expect(await at('http://mia.test', 'POST')).toEqual([308, 'https://mia.test/songs?x=1', null]);
  expect(await at('https://mia.test')).toEqual([200, null, 'max-age=31536000']);
  // The promise of https, 31536000 seconds or 365 days, is made only on the own domain; other
  // hosts get neither it nor a redirect.
  expect(await at('https://elsewhere.test')).toEqual([200, null, null]);
  expect(await at(site.url)).toEqual([200, null, null]);
});
