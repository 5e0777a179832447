/*
 * Runs one site against a bucket seeded once, then sends it requests and compares status, headers
 * and bytes with what was stored. The seeding also collects each object's entity tag, which the
 * conditional requests send back later. All tests share that site and bucket, so an object one
 * test writes is there for the tests after it; only the last one writes, and it first needs the
 * bucket without a database.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Site, startSite } from '../../../../local/site/index.ts';

const SERVICE = 'https://tavrin.test';
/**
 * Spelled out again because `files.ts` doesn't export its lifetimes; a change there has to be
 * repeated here.
 */
const FOREVER = 'public, max-age=31536000, immutable';
const DAY = 'public, max-age=86400';

/** Bytes that tell where they stand. */
const bytes = (length: number) => Uint8Array.from({ length }, (_, i) => (i * 7) % 251);
/**
 * The pattern repeats only after 251 bytes, so a part cut at a slightly wrong offset differs from
 * the expected one.
 */
const audio = bytes(2000);
const picture = bytes(300);

let site: Site;
/**
 * Filled while seeding, so it is still empty when the tables of `test.each` are built.
 */
const etags: Record<string, string> = {};

beforeAll(async () => {
  site = await startSite({ env: { TVR_API_BASE: `${SERVICE}/api/v1` } });
  // `t_hidden` is stored below but left out here: it can be played, yet it isn't published.
  const catalog = { schema: '1.3', tracks: [{ id: 't_1' }], albums: [{ id: 'a_1' }] };
  const objects: [key: string, content: Uint8Array | string, contentType: string][] = [
    ['audio/t_1', audio, 'audio/mpeg'],
    ['audio/t_hidden', audio, 'audio/mp4'],
    ['audio/t_empty', '', 'audio/mpeg'],
    ['covers/a_1', picture, 'image/webp'],
    ['covers-l/a_1', bytes(500), 'image/webp'],
    ['images/t_1', picture, 'image/webp'],
    ['images-l/t_1', bytes(500), 'image/webp'],
    ['lyrics/t_1', '1\n00:00:01,000 --> 00:00:02,000\nla', 'text/plain'],
    ['ads/abc123-i-0123abcd', picture, 'application/octet-stream'],
    ['ads/abc123-v-0123abcd', audio, 'application/octet-stream'],
    ['meta/catalog.json', JSON.stringify(catalog), 'application/json; charset=utf-8'],
  ];
  for (const [key, content, contentType] of objects) {
    const stored = await site.bucket.put(key, content, { httpMetadata: { contentType } });
    etags[key] = stored!.httpEtag;
  }
});
// The site is undefined if starting it failed; the `?.` keeps that first error from being joined
// by a second.
afterAll(() => site?.stop());

// Rows with 416 leave out the span. An end past the file is cut: `bytes=1990-99999` asks for 98010
// bytes from 1990, of which 10 are left, so 1990-1999. A suffix longer than the file gives all of
// it, while `bytes=-0` asks for nothing and is refused. Several ranges or another unit get the
// whole file with 200.
test.each<[range: string | undefined, status: number, from?: number, to?: number]>([
  [undefined, 200, 0, 1999],
  ['bytes=0-', 206, 0, 1999],
  ['bytes=0-0', 206, 0, 0],
  ['bytes=500-599', 206, 500, 599],
  ['bytes=1990-99999', 206, 1990, 1999],
  ['bytes=-100', 206, 1900, 1999],
  ['bytes=-5000', 206, 0, 1999],
  ['bytes=0-9,20-29', 200, 0, 1999],
  ['seconds=3-4', 200, 0, 1999],
  ['bytes=2000-', 416],
  ['bytes=-0', 416],
  ['bytes=20-10', 416],
  ['bytes=abc', 416],
  ['bytes=-', 416],
  ['500-599', 416],
])('audio with the range %s answers %i', async (range, status, from = 0, to = 0) => {
  const answer = await site.client().get('/a/t_1', range === undefined ? {} : { range });
  expect(answer.status).toBe(status);
  if (status === 416) return expect(answer.json).toEqual({ ok: false, error: { code: 'err.range_invalid' } });
  expect(answer.headers.get('content-range')).toBe(status === 206 ? `bytes ${from}-${to}/2000` : null);
  expect(answer.headers.get('accept-ranges')).toBe('bytes');
  expect(answer.headers.get('content-type')).toBe('audio/mpeg');
  expect(answer.headers.get('cache-control')).toBe('no-cache');
  // `to` is inclusive as in the header, but `subarray` stops before its end, hence the `+ 1`.
  expect(Buffer.compare(answer.bytes, audio.subarray(from, to + 1))).toBe(0);
});

describe('conditions', () => {
  // Returns a function so that the tag is looked up when the test runs, after seeding; read at
  // once it would be undefined.
  const etag = (key: string) => () => ({ 'if-none-match': etags[key]! });
  const hour = 3_600_000;
  test.each<[path: string, what: string, status: number, headers: () => Record<string, string>]>([
    ['/i/t_1', 'its entity tag', 304, etag('images/t_1')],
    ['/i/t_1', 'a list with its tag', 304, () => ({ 'if-none-match': `"x", W/${etags['images/t_1']}` })],
    ['/i/t_1', 'another tag', 200, () => ({ 'if-none-match': '"x"' })],
    ['/i/t_1', 'a tag without quotes', 200, () => ({ 'if-none-match': etags['images/t_1']!.slice(1, -1) })],
    ['/i/t_1', 'a later date', 304, () => ({ 'if-modified-since': new Date(Date.now() + hour).toUTCString() })],
    ['/i/t_1', 'a date that is none', 200, () => ({ 'if-modified-since': 'yesterday' })],
    ['/i/t_1?s=l', 'the small picture’s tag', 200, etag('images/t_1')],
    ['/l/t_1', 'its tag', 304, etag('lyrics/t_1')],
    ['/x/abc123-i-0123abcd', 'its tag', 304, etag('ads/abc123-i-0123abcd')],
    ['/.well-known/tavrin/catalog.json', 'its tag', 304, etag('meta/catalog.json')],
    ['/c/a_1', 'its tag, which covers ignore', 200, etag('covers/a_1')],
    ['/a/t_1', 'its tag, which audio ignores', 200, etag('audio/t_1')],
  ])('%s with %s answers %i', async (path, _what, status, headers) => {
    const answer = await site.client().get(path, headers());
    expect(answer.status).toBe(status);
    // Only a 200 carries a body; the 304 has to come empty, yet still with its tag.
    expect(answer.bytes.length > 0).toBe(status === 200);
    expect(answer.headers.get('etag')).toMatch(/^"[0-9a-f]+"$/);
  });
});

// `v` counts by being present, so even the empty `v=` gives the long lifetime. Without it, lyrics
// must be asked for again each time, while pictures last a day.
test.each([
  ['/c/a_1', DAY, 300],
  ['/c/a_1?s=l&v=0123abcd', FOREVER, 500],
  ['/i/t_1', DAY, 300],
  ['/i/t_1?s=l&v=', FOREVER, 500],
  ['/l/t_1', 'no-cache', 34],
  ['/l/t_1?v=1', FOREVER, 34],
  ['/x/abc123-i-0123abcd', FOREVER, 300],
])('%s is kept as long as "%s"; HEAD tells its length', async (path, lifetime, length) => {
  // Without compression the received bytes can be counted against the stored size.
  const client = site.client({ headers: { 'accept-encoding': 'identity' } });
  const [get, head] = [await client.get(path), await client.ask('HEAD', path)];
  expect([get.status, head.status]).toEqual([200, 200]);
  expect(get.bytes.length).toBe(length);
  expect(head.bytes.length).toBe(0);
  expect(head.headers.get('content-length')).toBe(String(length));
  // For covers and ad files HEAD is answered by a different branch than GET, so the two could
  // drift apart.
  for (const name of ['cache-control', 'content-type', 'etag', 'x-content-type-options']) {
    expect(head.headers.get(name)).toBe(get.headers.get(name));
  }
  expect(get.headers.get('cache-control')).toBe(lifetime);
});

test('an ad’s video is given in parts, its picture only whole', async () => {
  const client = site.client();
  const video = await client.get('/x/abc123-v-0123abcd', { range: 'bytes=100-199' });
  expect([video.status, video.headers.get('content-range')]).toEqual([206, 'bytes 100-199/2000']);
  expect(video.headers.get('content-type')).toBe('video/mp4');
  expect((await client.get('/x/abc123-v-0123abcd', { range: 'bytes=2000-' })).status).toBe(416);
  // The range is ignored for the letter `i`, so all 300 bytes come with 200. The type follows from
  // the name's letter, as the object was stored as `application/octet-stream`.
  const still = await client.get('/x/abc123-i-0123abcd', { range: 'bytes=100-199' });
  expect([still.status, still.bytes.length, still.headers.get('content-type')]).toEqual([200, 300, 'image/webp']);
});

// Each request carries a range, which is why the empty file gives 416: not even its byte 0 exists.
// `abc123-p-0123abcd` is a well-formed name without an object, whereas `q` is no accepted letter.
test.each([
  ['/a/t_none', 404, 'err.track.unavailable'],
  ['/a/t_empty', 416, 'err.range_invalid'],
  ['/c/a_none', 404, 'err.not_found'],
  ['/i/t_none', 404, 'err.not_found'],
  ['/l/t_none', 404, 'err.lyrics.none'],
  ['/p', 404, 'err.not_found'],
  ['/x/abc123-p-0123abcd', 404, 'err.not_found'],
  ['/x/abc123-q-0123abcd', 404, 'err.not_found'],
  ['/a/T_1', 404, 'err.not_found'],
])('%s answers %i %s', async (path, status, code) => {
  const answer = await site.client().get(path, { range: 'bytes=0-' });
  expect([answer.status, answer.json]).toEqual([status, { ok: false, error: { code } }]);
});

test('only what is published may be read by the service’s pages', async () => {
  const asked = async (path: string, origin: string) => {
    const { headers } = await site.client().get(path, { origin });
    return [headers.get('access-control-allow-origin'), headers.get('vary')];
  };
  expect(await asked('/a/t_1', SERVICE)).toEqual([SERVICE, 'Origin']);
  expect(await asked('/c/a_1', SERVICE)).toEqual([SERVICE, 'Origin']);
  expect(await asked('/a/t_hidden', SERVICE)).toEqual([null, 'Origin']);
  expect(await asked('/a/t_1', 'https://elsewhere.test')).toEqual([null, 'Origin']);
});

// This 404 has an empty body instead of the JSON error. The stored client loses its leading `ca-`
// in the line, and must have exactly 16 digits to be accepted.
test('ads.txt names the artist’s account once there is one', async () => {
  const empty = await site.client().get('/ads.txt');
  expect([empty.status, empty.text]).toEqual([404, '']);
  const ads = { client: 'ca-pub-1234567890123456' };
  await site.bucket.put('meta/db.json', JSON.stringify({ v: 2, vis2: 1, site: { ads }, tracks: {}, albums: {} }));
  const answer = await site.client().get('/ads.txt');
  expect([answer.status, answer.text]).toEqual([200, 'google.com, pub-1234567890123456, DIRECT, f08c47fec0942fa0\n']);
});
