/*
 * Puts snapshot.ts between a double of the service and a double of the Electron shell, with its
 * files in a real folder. A test first calls started(), which writes what an earlier run left and
 * loads the module anew, then sets service.answer and asks through the page's handlers or
 * refreshSnapshot(). It then looks at the answer, the files and the requests in service.calls. The
 * clock stands still at NOW, so times compare exactly. Nothing resets service.answer between
 * tests, so a test sets its own before it asks.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Ask, Reply } from '../testing/doubles.ts';

/**
 * Vitest lifts the mock factories above the imports, so what they use is made in a hoisted block
 * too. `place` is an object because the shell's callback reads `dir` when it is called, and the
 * folder changes from test to test.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  // SNAP_URL is put together while snapshot.ts loads, so the base address has to be set before
  // that.
  process.env.TVR_BASE = 'http://127.0.0.1:9';
  const place = { dir: '' };
  return { place, service: serviceDouble(), shell: shellDouble(() => place.dir) };
});
vi.mock('electron', () => world.shell);
// `request` alone is replaced: unzip, hdr and okSiteUrl stay real, so packed bodies and mirror
// addresses go through the true code.
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));

const { service, place } = world;
/** The answer to the page, with the catalog read as the page does it. */
async function ask(name: 'snapshot' | 'refresh') {
  // The handlers give the catalog as the bytes of the file, which are parsed here for comparing. A
  // null, or a failure without `data`, passes through as it is.
  const answer = await (world.shell.ask as unknown as Ask)(name);
  return 'data' in answer && answer.data ? { ...answer, data: JSON.parse(String(answer.data)) } : answer;
}
const HOME = 'http://127.0.0.1:9/snap/catalog-v1.json.gz';
const MIRROR = 'https://mirror.example/c.gz';
const HOUR = 3_600_000;
const NOW = Date.parse('2026-05-01T12:00:00Z');

const catalog = (hash: string, more: object = {}) => ({
  v: 1,
  hash,
  at: new Date(NOW).toISOString(),
  tracks: [],
  ...more,
});
const sent = (body: unknown, etag = '"e"'): Reply => ({
  body: gzipSync(JSON.stringify(body)),
  headers: { etag: [etag] },
});
const path = (name: string) => join(place.dir, name);
const stored = (name: string) => JSON.parse(readFileSync(path(name), 'utf8'));
const asked = () => service.calls.map(({ url, options }) => [url, options.headers?.['If-None-Match']]);

/** The module after a start of the program, with what an earlier run stored. */
async function started(copy?: unknown, meta?: object) {
  // A text is written as it stands, which allows broken JSON. No catalog-head.json is written, so
  // in a new folder loadStored() has to read the whole copy.
  if (copy !== undefined)
    writeFileSync(path('catalog-v1.json'), typeof copy === 'string' ? copy : JSON.stringify(copy));
  if (meta) writeFileSync(path('catalog-meta.json'), JSON.stringify(meta));
  // Without this, snapCache, readOnce and askedBefore would outlive the test, and loadStored()
  // would skip the files just written.
  vi.resetModules();
  return import('./snapshot.ts');
}

beforeEach(async () => {
  place.dir = (await import('../testing/doubles.ts')).dataFolder();
  service.calls.length = 0;
  // This also sets the clock back after the test that moves it on by an hour.
  vi.spyOn(Date, 'now').mockReturnValue(NOW);
});
afterEach(() => rmSync(place.dir, { recursive: true, force: true }));

test('first start without a network, then with one', async () => {
  await started();
  service.answer = () => Promise.reject(new Error('net::ERR_CONNECTION_REFUSED'));
  expect(await ask('snapshot')).toEqual({ data: null, error: 'net::ERR_CONNECTION_REFUSED' });
  service.answer = () => sent(catalog('a'));
  // With nothing stored, the handler waits for the download, so the answer is already the fresh
  // one.
  expect(await ask('snapshot')).toEqual({ data: catalog('a'), fresh: true });
  expect(stored('catalog-v1.json')).toEqual(catalog('a'));
  expect(stored('catalog-meta.json')).toMatchObject({ etag: '"e"', from: HOME, checked: NOW, hash: 'a' });
});

test('a stored copy costs one conditional request', async () => {
  await started(catalog('a'), { etag: '"e"', from: HOME, checked: NOW - 1000, hash: 'a' });
  service.answer = () => ({ status: 304 });
  expect(await ask('snapshot')).toEqual({ data: catalog('a'), fresh: false });
  // The stored copy is answered before its check has ended, so the new time may reach the file a
  // little later.
  await vi.waitFor(() => expect(stored('catalog-meta.json').checked).toBe(NOW));
  // The first question forces a check although the last was a second ago. This one doesn't, and
  // `checked` is now NOW, so no request follows.
  await ask('snapshot');
  expect(asked()).toEqual([[HOME, '"e"']]);
});

// In turn: cut off, no record, another version, and tracks that are no list. read() refuses them
// all, so snapCache stays null and download() leaves the tag out although its address matches. A
// 304 is then an error, as there is nothing that it could confirm.
test.each(['{"v":1,"tra', 'null', '{"v":2,"tracks":[]}', '{"v":1,"tracks":{}}'])(
  'a damaged copy is no copy, and its tag is not sent: %s',
  async (copy) => {
    await started(copy, { etag: '"e"', from: HOME, checked: NOW });
    service.answer = () => ({ status: 304 });
    expect(await ask('snapshot')).toEqual({ data: null, error: 'snapshot http 304' });
    service.answer = () => sent(catalog('b'));
    expect(await ask('snapshot')).toMatchObject({ fresh: true });
    expect(asked()).toEqual([
      [HOME, undefined],
      [HOME, undefined],
    ]);
  },
);

// The last row is a gzip stream cut after 30 bytes. download() turns the failed unpacking into an
// empty buffer, which read() refuses like any other wrong format.
test.each([
  ['an error', { status: 500 }, 'snapshot http 500'],
  ['another format', sent(catalog('b', { v: 2 })), 'snapshot format'],
  ['no list', sent(catalog('b', { tracks: {} })), 'snapshot format'],
  ['half a file', { body: gzipSync(JSON.stringify(catalog('b'))).subarray(0, 30) }, 'snapshot format'],
])('%s leaves the good copy alone', async (_name, answer, error) => {
  await started(catalog('a'), { etag: '"e"', from: HOME });
  service.answer = () => answer;
  expect(await ask('refresh')).toEqual({ ok: false, error });
  expect(stored('catalog-v1.json')).toEqual(catalog('a'));
  // Compared whole, since a write of the state would have added fields such as `checked` and
  // `mirrorBad`.
  expect(stored('catalog-meta.json')).toEqual({ etag: '"e"', from: HOME });
});

test('a mirror is asked first, its old catalog refused, and then rested for an hour', async () => {
  const { refreshSnapshot } = await started(catalog('a'), { etag: '"e"', from: HOME, mirror: MIRROR });
  // Two hours older than the stored catalog, where a mirror may lag by one. The refusal sets
  // mirrorBad to NOW, and the same refresh goes on to HOME.
  const old = catalog('b', { at: NOW - 2 * HOUR });
  // HOME names the same mirror again. Another one, or none, would set mirrorBad back to 0 and end
  // the rest early.
  service.answer = ({ url }) => (url === MIRROR ? sent(old) : sent(catalog('c', { mirror: MIRROR })));
  expect(await refreshSnapshot(true)).toBe(true);
  expect(await refreshSnapshot(true)).toBe(false);
  // The tag belongs to HOME, so the mirror is asked without it. The second refresh skips the
  // resting mirror and finds the same hash, hence false.
  expect(asked()).toEqual([
    [MIRROR, undefined],
    [HOME, '"e"'],
    [HOME, '"e"'],
  ]);
  // After exactly an hour the rest is over. The mirror's good answer clears mirrorBad, and HOME
  // isn't asked: four requests in all, not five.
  vi.mocked(Date.now).mockReturnValue(NOW + HOUR);
  service.answer = () => sent(catalog('d', { mirror: MIRROR }), '"m"');
  await refreshSnapshot(true);
  expect(stored('catalog-meta.json')).toMatchObject({ from: MIRROR, etag: '"m"', mirrorBad: 0 });
  expect(service.calls).toHaveLength(4);
});

// The second address has 323 characters, where fewer than 300 are allowed. Plain http passes for
// the local machine alone. A refused mirror is stored as null, and the catalog that named it is
// still taken.
test.each([
  ['http://mirror.example/c.gz', null],
  [`https://mirror.example/${'x'.repeat(300)}`, null],
  ['https://mirror.example/a b', null],
  ['http://127.0.0.1:7/c.gz', 'http://127.0.0.1:7/c.gz'],
])('the mirror %s', async (mirror, kept) => {
  const { refreshSnapshot } = await started();
  service.answer = () => sent(catalog('a', { mirror }));
  await refreshSnapshot(true);
  expect(stored('catalog-meta.json').mirror).toBe(kept);
});

test.each([
  [
    { snap: 30, send: 60, batch: 100 },
    { snap: 30, send: 60, batch: 100 },
  ],
  [
    { snap: 5, send: 30.5, batch: 600 },
    { snap: null, send: null, batch: null },
  ],
  [
    { snap: 2000, batch: 25, send: '30' },
    { snap: null, send: null, batch: null },
  ],
  [[30], { snap: null, send: null, batch: null }],
])('the service’s intervals %j', async (poll, read) => {
  const { onPollChanged, POLL, refreshSnapshot } = await started();
  const changed = vi.fn();
  onPollChanged(changed);
  service.answer = () => sent(catalog('a', { poll }));
  await refreshSnapshot(true);
  // The same intervals again: take() compares them with those last applied and calls no listener.
  // In the rows that read as null the listener is never called, because that is also the state at
  // the start.
  await refreshSnapshot(true);
  expect(POLL()).toEqual(read);
  expect(changed).toHaveBeenCalledTimes(read.snap ? 1 : 0);
});

test('a record that the page can’t show is left out, and the others stay as they are', async () => {
  // `later` is a field that this version doesn't know; it must survive the check.
  const song = { id: 1, t: 'Song', a: 'Artist', s: 1, u: '/a', d: 60, f: 1, g: null, later: { field: 1 } };
  const site = { id: 1, n: 'Site', a: 'Artist', u: 'https://site.example' };
  const broken = [
    null,
    7,
    [],
    {},
    { ...song, t: 5 },
    { ...song, id: '2' },
    { ...song, u: undefined },
    { ...song, g: 'pop' },
  ];
  // `albums` is no list and becomes an empty one, while the null in `own` stays, as that list
  // isn't checked.
  const served = catalog('a', { tracks: [...broken, song], sites: [site, null], albums: {}, own: [null] });
  const sound = catalog('a', { tracks: [song], sites: [site], albums: [], own: [null] });
  await started();
  service.answer = () => sent(served);
  expect(await ask('refresh')).toMatchObject({ data: sound });
  expect(stored('catalog-v1.json')).toEqual(sound);
  // A copy from before.
  await started(served, { etag: '"e"', from: HOME });
  service.answer = () => ({ status: 304 });
  expect(await ask('snapshot')).toEqual({ data: sound, fresh: false });
});

test('on a full disk the reason is told and no half file is left', async () => {
  await started();
  // Writing to this device fails with ENOSPC. The link has the name of the temporary file, so the
  // write breaks off before anything gets the copy's real name.
  symlinkSync('/dev/full', path('catalog-v1.json.tmp'));
  service.answer = () => sent(catalog('a'));
  expect(await ask('refresh')).toMatchObject({ ok: false, error: expect.stringContaining('ENOSPC') });
  expect(existsSync(path('catalog-v1.json'))).toBe(false);
});
