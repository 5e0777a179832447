/*
 * Puts requests to `answerFile` directly, without the shell's protocol handling, against real
 * files in a temporary folder. The lookup given to `songsFrom` plays the local library: one id has
 * all three kinds of file, one leads to an empty file, one to a file that doesn't exist, and any
 * other gives null. The studio's answer is set in the tests that need it and stays set for later
 * ones.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

/**
 * The mock is set up before the folder exists, so it gets an object whose path `beforeAll` fills
 * in later.
 */
const folder = vi.hoisted(() => ({ path: '' }));
vi.mock('electron', () => ({ app: { getPath: () => folder.path }, protocol: {}, session: {} }));
const { answerFile, songsFrom, studioSongsFrom } = await import('./media.ts');

const ID = '0123456789abcdef0123';
/**
 * The values repeat only after 251 bytes, so a part read from a slightly wrong place doesn't
 * match.
 */
const BYTES = Buffer.from([...Array(1000).keys()].map((n) => n % 251));

beforeAll(() => {
  folder.path = mkdtempSync(join(tmpdir(), 'tvr-media-'));
  mkdirSync(join(folder.path, 'upimg'));
  for (const name of ['song.flac', 'cover.png', 'words.txt', `upimg/${ID}.jpg`, `upimg/${ID}.gif`]) {
    writeFileSync(join(folder.path, name), BYTES);
  }
  writeFileSync(join(folder.path, 'empty.mp3'), '');
  const files: Record<string, string> = { audio: 'song.flac', jpg: 'cover.png', lrc: 'words.txt' };
  songsFrom((id, kind) => {
    if (id === ID) return join(folder.path, files[kind]!);
    if (id === 'e'.repeat(20)) return join(folder.path, 'empty.mp3');
    return id === 'f'.repeat(20) ? join(folder.path, 'gone.mp3') : null;
  });
});
afterAll(() => rmSync(folder.path, { recursive: true }));

const get = (address: string, range?: string) =>
  answerFile(new Request(`tvrfile://${address}`, { headers: range ? { range } : {} }));

// A range without a start counts from the end: -100 of 1000 bytes gives 900 to 999. Several ranges
// or another unit get the whole file.
test.each([
  ['bytes=0-', 206, 'bytes 0-999/1000', 0, 1000],
  ['bytes=200-299', 206, 'bytes 200-299/1000', 200, 300],
  ['bytes=990-2000', 206, 'bytes 990-999/1000', 990, 1000],
  ['bytes=-100', 206, 'bytes 900-999/1000', 900, 1000],
  ['bytes=-5000', 206, 'bytes 0-999/1000', 0, 1000],
  ['bytes=1000-', 416, 'bytes */1000', 0, 0],
  ['bytes=500-100', 416, 'bytes */1000', 0, 0],
  ['bytes=-0', 416, 'bytes */1000', 0, 0],
  ['bytes=0-1,5-6', 200, null, 0, 1000],
  ['lines=0-1', 200, null, 0, 1000],
])('a song asked for %s', async (range, status, contentRange, from, to) => {
  const answer = await get(`song/${ID}.audio`, range);
  expect([answer.status, answer.headers.get('content-range')]).toEqual([status, contentRange]);
  expect(Buffer.from(await answer.arrayBuffer())).toEqual(BYTES.subarray(from, to));
  if (status !== 416) expect(answer.headers.get('content-length')).toBe(String(to - from));
});

test.each([
  [`song/${ID}.audio`, 'audio/flac'],
  [`song/${ID}.jpg`, 'image/png'],
  [`song/${ID}.lrc`, 'text/plain; charset=utf-8'],
  [`upimg/${ID}.jpg`, 'image/jpeg'],
  [`song/${'e'.repeat(20)}.audio`, 'audio/mpeg'],
])('%s is %s', async (address, type) => {
  // A range on the empty file is passed over, so it gets 200 and not 416.
  const answer = await get(address, address.includes('eee') ? 'bytes=0-' : undefined);
  expect([answer.status, answer.headers.get('content-type')]).toEqual([200, type]);
});

test.each([
  `song/${ID.toUpperCase()}.audio`,
  `song/${ID.slice(1)}.audio`,
  `song/${ID}.mp3`,
  `song/${'f'.repeat(20)}.audio`,
  `other/${ID}.audio`,
  `upimg/${ID}.gif`,
  `upimg/${'A'.repeat(20)}.jpg`,
  'upimg/..%2fsettings.json',
  'stu/12/No',
  'stu/0x1/t_1',
])('%s is refused', async (address) => {
  // With this answer in place, a studio address that slipped past the pattern would give 200.
  studioSongsFrom(() => new Response('private'));
  expect((await get(address)).status).toBe(404);
});

test('a private song is the studio’s to answer, with the range as asked', async () => {
  studioSongsFrom((channel, track, range) => new Response(`${channel} ${track} ${range}`));
  expect(await (await get('stu/12/t_ab-1', 'bytes=5-')).text()).toBe('12 t_ab-1 bytes=5-');
});
