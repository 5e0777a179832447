/*
 * Sends audio, pictures and lyrics to a running local site through the artist's routes, then
 * compares the answers with what the bucket, the database and a visitor's request show. All tests
 * share the one site, started before the first of them. The database is written anew before each
 * test, but other files stay in the bucket, so a test must not expect to find it empty. Most
 * uploads go through `put`; two tests use Node's own `request`, because they need to decide when
 * the headers and each part of the body leave.
 */
import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Client, Site } from '../../../../local/site/index.ts';
import { loneSite } from '../../../../local/site/ready.ts';

/**
 * For the raw requests, which don't go through `artist` and have to bring their own authorization.
 */
const TOKEN = 'token-of-the-deployment-0123456789abcdef';
const KB = 1024;
const MB = KB * KB;
const SRT = '1\n00:00:01,000 --> 00:00:02,500\nラララ\n';

let site: Site;
let artist: Client;

beforeAll(async () => {
  ({ site, artist } = await loneSite({ env: { TVR_API_BASE: 'https://tavrin.test/api/v1' } }));
});
// `site` is still undefined when the start itself failed; the question mark keeps that first error
// from being joined by a second one.
afterAll(() => site?.stop());

beforeEach(async () => {
  const track = {
    title: 'Song',
    artist: null,
    genres: ['lofi'],
    duration: 180,
    tvr: false,
    hide: true,
    has_audio: false,
  };
  const created_at = '2026-01-01T00:00:00Z';
  const tracks = Object.fromEntries(['t_1', 't_2', 't_3'].map((id) => [id, { id, ...track, created_at }]));
  const db = { v: 2, vis2: 1, site: { name: 'Mia', artists: [] }, tracks, albums: {} };
  // Replaces the whole database, so songs start without audio, picture or lyrics, and the overfull
  // album of one test doesn't reach the next.
  await site.bucket.put('meta/db.json', JSON.stringify(db));
});

type Kind = 'lossy' | 'lossless' | 'see-through';
/**
 * The three kinds give the three layouts of a WebP file: `VP8 `, `VP8L` and, for lossy with
 * transparency, `VP8X`. Each keeps width and height in a different place and form, so reading the
 * size has to be tested for all of them.
 */
async function webp(width: number, height: number, kind: Kind = 'lossy'): Promise<Uint8Array> {
  const background = { r: 200, g: 80, b: 40, alpha: kind === 'see-through' ? 0.5 : 1 };
  const channels = kind === 'see-through' ? 4 : 3;
  const picture = sharp({ create: { width, height, channels, background } });
  return picture.webp({ lossless: kind === 'lossless' }).toBuffer();
}

/** A lossy picture with one of its header bytes changed. */
async function damaged(at: number, ...bytes: number[]): Promise<Uint8Array> {
  const file = Buffer.from(await webp(100, 100));
  // The offsets that callers pass hold only for the plain lossy layout: the start mark is at bytes
  // 23 to 25, the width at 26 and 27, the height at 28 and 29. Should sharp write another layout,
  // this fails here instead of damaging some unrelated byte.
  expect(file.subarray(12, 16).toString()).toBe('VP8 ');
  file.set(bytes, at);
  return file;
}

type Body = string | Uint8Array | ReadableStream;
/**
 * A stream has no length known beforehand, so the request goes out without Content-Length.
 */
const streamed = (bytes: Uint8Array) => new Blob([bytes as Uint8Array<ArrayBuffer>]).stream();
const put = (path: string, body: Body, type: string, headers = {}) =>
  artist.ask('PUT', `/api/admin/tracks/${path}`, body, { 'content-type': type, ...headers });
/**
 * The ETag is listed with the key, so a file overwritten with other content shows up as well as
 * one added or removed.
 */
const contents = async () => (await site.bucket.list()).objects.map(({ key, etag }) => `${key} ${etag}`);
const database = async () => JSON.parse(await (await site.bucket.get('meta/db.json'))!.text());
const song = async (id: string) => (await database()).tracks[id];

/** Where a body goes, its type unless the row says another, and what is expected of the answer. */
type Row = [what: string, path: string, body: () => Body | Promise<Body>, refusal: Refusal, type?: string];
type Refusal = [status: number, code: string, params?: object];

const TYPES: Record<string, string> = { audio: 'audio/mpeg', image: 'image/webp', lyrics: 'text/plain' };
const EMPTY: Refusal = [411, 'err.upload.length_required'];
const NO_WEBP: Refusal = [415, 'err.upload.type_invalid', { allowed: 'webp' }];
const NO_SONG: Refusal = [404, 'err.not_found', { track_id: 't_0' }];
const tooLarge = (params: object): Refusal => [413, 'err.upload.too_large', params];
const size = (w: number, h: number, max: number): Refusal => [422, 'err.image.size', { max_w: max, max_h: max, w, h }];

// Audio without a length is refused outright, while a picture without one is refused for its size.
// The picture cut to 29 bytes lacks just the last byte of its height. In Latin-1 the é is the
// single byte E9, which is not valid UTF-8. The pictures that aren't square measure 400 × 300,
// within the maximum of 800, so only their shape can be the reason.
test.each<Row>([
  ['WAV', 't_1/audio', () => 'RIFF', [415, 'err.upload.type_invalid', { allowed: 'mp3,m4a' }], 'audio/wav'],
  ['audio without a length', 't_1/audio', () => streamed(new Uint8Array(900)), EMPTY],
  ['empty audio', 't_1/audio', () => new Uint8Array(), EMPTY],
  ['audio of no song', 't_0/audio', () => 'mp3', NO_SONG],
  ['a picture that says PNG', 't_1/image', () => webp(100, 100), NO_WEBP, 'image/png'],
  ['a picture that is no WebP', 't_1/image', () => new Uint8Array(500), NO_WEBP],
  ['a picture cut off', 't_1/image', async () => (await webp(9, 9)).slice(0, 29), NO_WEBP],
  ['a picture without its start mark', 't_1/image', () => damaged(23, 0), NO_WEBP],
  ['a picture of no width', 't_1/image', () => damaged(26, 0, 0), size(0, 100, 100)],
  ['no picture', 't_1/image', () => new Uint8Array(), EMPTY],
  ['a heavy picture', 't_1/image', () => new Uint8Array(50 * KB + 1), tooLarge({ max_kb: 50 })],
  ['one without a length', 't_1/image', () => streamed(new Uint8Array(50 * KB + 1)), tooLarge({ max_kb: 50 })],
  ['a picture too wide', 't_1/image', () => webp(101, 50), size(101, 50, 100)],
  ['a large picture too small', 't_1/image?s=l', () => webp(150, 150), size(150, 150, 800)],
  ['a lossy one, not square', 't_1/image?s=l', () => webp(400, 300), size(400, 300, 800)],
  ['a lossless one, not square', 't_1/image?s=l', () => webp(400, 300, 'lossless'), size(400, 300, 800)],
  ['a see-through one, not square', 't_1/image?s=l', () => webp(400, 300, 'see-through'), size(400, 300, 800)],
  ['a large picture of no song', 't_0/image?s=l', () => webp(300, 300), NO_SONG],
  ['lyrics over 100 KB', 't_1/lyrics', () => Buffer.alloc(100 * KB + 1, SRT), tooLarge({ max_kb: 100 })],
  ['lyrics in another encoding', 't_1/lyrics', () => Buffer.from('é', 'latin1'), [422, 'err.lyrics.encoding']],
  ['lyrics without hours', 't_1/lyrics', () => '00:01,000 --> 00:02,500', [422, 'err.lyrics.format']],
  ['no lyrics', 't_1/lyrics', () => '', EMPTY],
])('%s is refused and changes nothing', async (_what, path, body, [status, code, params], type) => {
  const before = await contents();
  // Cuts off the song, four characters with the slash, and the query: `t_1/image?s=l` leaves
  // `image`, whose default type is `image/webp`.
  const answer = await put(path, await body(), type ?? TYPES[path.slice(4).split('?')[0]!]!);
  expect([answer.status, answer.json]).toEqual([status, { ok: false, error: { code, ...(params && { params }) } }]);
  expect(await contents()).toEqual(before);
});

test('audio over 15 MB is refused by its declared length, before it is sent', async () => {
  const headers = { authorization: `Bearer ${TOKEN}`, 'content-type': 'audio/mpeg', 'content-length': 15 * MB + 1 };
  const upload = request(`${site.url}/api/admin/tracks/t_1/audio`, { method: 'PUT', headers });
  // Sends the headers alone. A server that waited for the body would never answer, and the test
  // would run into its time limit.
  upload.flushHeaders();
  const [answer] = await once(upload, 'response');
  const error = { code: 'err.upload.too_large', params: { max_bytes: 15 * MB } };
  expect([answer.statusCode, await json(answer)]).toEqual([413, { ok: false, error }]);
  // The announced body is never sent, so the connection has to be cut by hand.
  upload.destroy();
});

test('a song that is deleted while its audio comes in leaves none behind', async () => {
  const headers = { authorization: `Bearer ${TOKEN}`, 'content-type': 'audio/mpeg', 'content-length': 2 * KB };
  const upload = request(`${site.url}/api/admin/tracks/t_1/audio`, { method: 'PUT', headers });
  // Half of the declared 2 KB, which keeps the upload open while the song is deleted. The other
  // half follows only after the deletion has been answered.
  upload.write(Buffer.alloc(KB));
  // The upload has found its song by now, or is refused without having stored anything.
  await setTimeout(500);
  expect((await artist.ask('DELETE', '/api/admin/tracks/t_1')).status).toBe(200);
  upload.end(Buffer.alloc(KB));
  const [answer] = await once(upload, 'response');
  expect([answer.statusCode, (await site.client().get('/a/t_1')).status]).toEqual([404, 404]);
});

test('audio is stored as it came, under the type that browsers know', async () => {
  // Random bytes show that audio is stored without a look at its content. 60,000 stays below the
  // 65,536 bytes that `getRandomValues` fills at most in one call.
  const sound = crypto.getRandomValues(new Uint8Array(60_000));
  const answer = await put('t_1/audio', sound, 'Audio/X-M4A; codecs=aac');
  expect(answer.json).toMatchObject({ ok: true, track: { has_audio: true, size: 60_000, type: 'audio/mp4' } });
  const heard = await site.client().get('/a/t_1');
  expect(heard.headers.get('content-type')).toBe('audio/mp4');
  expect(Buffer.compare(heard.bytes, sound)).toBe(0);
});

test('a small picture keeps the large one that it names, and removes any other', async () => {
  const [large, small] = [await webp(300, 300, 'lossless'), await webp(100, 100)];
  const sent = await put('t_1/image?s=l', large, 'Image/WebP; q=1');
  expect(sent.json).toEqual({ ok: true, large: { v: expect.stringMatching(/^[0-9a-f]{8}$/), w: 300, h: 300 } });
  const { v } = sent.json.large;
  // The large picture is stored first but belongs to no song yet. Its version enters the record
  // only when the small one names it in `x-tvr-large`.
  expect(await song('t_1')).not.toHaveProperty('img_lg_v');

  // The version is sent in capitals and must still match; the record keeps the small letters.
  const named = await put('t_1/image', small, 'image/webp', { 'x-tvr-large': v.toUpperCase() });
  expect(named.json.track).toMatchObject({ img_lg_v: v, img_v: expect.stringMatching(/^[0-9a-f]{8}$/) });
  expect((await site.client().get('/i/t_1?s=l')).bytes.length).toBe(large.length);

  // This names a version that isn't the stored one, so the large picture goes. `img_v` stays the
  // same because the small picture has the same bytes.
  const alone = await put('t_1/image', small, 'image/webp', { 'x-tvr-large': '0123abcd' });
  expect(alone.json.track.img_v).toBe(named.json.track.img_v);
  expect(alone.json.track).not.toHaveProperty('img_lg_v');
  expect((await site.client().get('/i/t_1?s=l')).status).toBe(404);

  const gone = await artist.ask('DELETE', '/api/admin/tracks/t_1/image');
  expect(gone.json.track).not.toHaveProperty('img_v');
  expect((await site.client().get('/i/t_1')).status).toBe(404);
});

test('a large picture outlives an upload that could not be saved', async () => {
  const { v } = (await put('t_1/image?s=l', await webp(300, 300), 'image/webp')).json.large;
  await put('t_1/image', await webp(100, 100), 'image/webp', { 'x-tvr-large': v });
  // A public album with too many songs makes every commit fail.
  const db = await database();
  // The 36 entries run from `t_0` to `t_35`. The album is written straight to the bucket, since
  // the point is a database that the next commit refuses.
  const track_ids = Array.from({ length: 36 }, (_, i) => `t_${i}`);
  db.albums.a_1 = { id: 'a_1', title: 'Long', artist: null, tvr: true, has_cover: false, track_ids };
  await site.bucket.put('meta/db.json', JSON.stringify(db));
  // This upload names no large picture, so if it succeeded the old one would be removed. As the
  // commit fails, both the entry and the file must survive: nothing may be deleted before the
  // commit has gone through.
  expect((await put('t_1/image', await webp(50, 50), 'image/webp')).status).toBe(422);
  expect((await song('t_1')).img_lg_v).toBe(v);
  expect((await site.client().get('/i/t_1?s=l')).status).toBe(200);
});

test('lyrics lose their byte-order mark and get a version by their text', async () => {
  const marked = await put('t_1/lyrics', `\ufeff${SRT}`, 'application/octet-stream');
  const plain = await put('t_2/lyrics', SRT, 'text/plain');
  expect(marked.json.track.lyrics_v).toMatch(/^[0-9a-f]{8}$/);
  // Equal across two songs and two content types, so the version depends on the text alone, taken
  // after the mark is removed.
  expect(plain.json.track.lyrics_v).toBe(marked.json.track.lyrics_v);
  expect(Buffer.from((await site.client().get('/l/t_1')).bytes).toString()).toBe(SRT);
  expect((await artist.ask('DELETE', '/api/admin/tracks/t_1/lyrics')).json.track).not.toHaveProperty('lyrics_v');
  expect((await site.client().get('/l/t_1')).status).toBe(404);
});

test('uploads at the same moment don’t undo each other', async () => {
  // All three change the same database file. If one wrote back a state read before another had
  // saved, that other's field would be lost.
  const answers = await Promise.all([
    put('t_1/audio', new Uint8Array(100), 'audio/mpeg'),
    put('t_1/lyrics', SRT, 'text/plain'),
    put('t_1/image', await webp(100, 100), 'image/webp'),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
  const all = { has_audio: true, lyrics_v: expect.any(String), img_v: expect.any(String) };
  // Looks at the stored record, because each answer could be right by itself while a later write
  // drops its field.
  expect(await song('t_1')).toMatchObject(all);
});
