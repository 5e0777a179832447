/*
 * Runs the chart modules against a service made of three variables: `revision`, `index` and
 * `files`. A test sets them, calls `started`, which loads `charts.ts` as a fresh start of the
 * program would, and then asks through the bridge handlers. What the store remembers passes from
 * one start to the next through the data folder alone, and each test gets a new folder. `asked`
 * empties the log of calls, so every expectation sees the requests since the one before. The last
 * tests call the readers in `files.ts` directly, without a service.
 */
import { rmSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Ask } from '../testing/doubles.ts';

/**
 * Mock factories run before ordinary module code, so what they use has to be hoisted with them.
 * `TVR_BASE` is set here, before the program's modules are loaded. The folder is handed over as a
 * function, because `beforeEach` changes `place.dir` for each test.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  process.env.TVR_BASE = 'http://127.0.0.1:9';
  const place = { dir: '' };
  return { place, service: serviceDouble(), shell: shellDouble(() => place.dir) };
});
vi.mock('electron', () => world.shell);
// Just `request` is replaced. `unzip` and the rest stay real, which is why the double has to send
// gzipped bodies.
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));
const { placeOf, readChart, readIndex } = await import('./files.ts');

const { service, place } = world;
const ask = world.shell.ask as unknown as Ask;
const BASE = 'http://127.0.0.1:9/charts/';
const MINUTE = 60_000;
/**
 * The clock is not set back between tests. It only moves forward, and the new data folder keeps
 * old times out of the next test.
 */
let now = Date.parse('2026-05-01T12:00:00Z');

/** What the service has: a catalog, an index, and chart files by their paths. */
let revision = 'r1';
let index: object[] = [];
let files: Record<string, object | undefined> = {};
/**
 * Names no file, so the path comes from `usualKey`. `at` is the version of the chart, which the
 * index hands on as `made`.
 */
const line = (kind: string, scope: string, at = 'm1') => ({
  period: 'daily',
  kind,
  scope,
  date: '2026-05-01',
  size: 1,
  at,
});
/**
 * Without `cols` the usual order holds: rank, track, previous rank, entry. `chart(7, 8)` has the
 * rows [1, 7, null, 'new'] and [2, 8, null, 'new'], which are read as [7, 1, 'n'] and [8, 2, 'n'].
 */
const chart = (...tracks: number[]) => ({
  v: 1,
  date: '2026-05-01',
  rows: tracks.map((track, i) => [i + 1, track, null, 'new']),
});

const asked = () => {
  const urls = service.calls.filter(({ url }) => url.startsWith(BASE)).map(({ url }) => url.slice(BASE.length));
  service.calls.length = 0;
  return urls;
};

/**
 * Resetting the modules drops the store in memory, so the new one reads `charts-x.json`. The
 * refresh has to come first, since the address of the charts stands in the catalog. Charts fetched
 * ahead may still be on their way when this returns, so tests that count them poll.
 */
async function started() {
  vi.resetModules();
  await import('./charts.ts');
  await ask('refresh');
  await ask('chartsIndex');
}

beforeEach(async () => {
  place.dir = (await import('../testing/doubles.ts')).dataFolder();
  vi.spyOn(Date, 'now').mockImplementation(() => now);
  [revision, index, files] = ['r1', [], {}];
  service.answer = ({ url, options }) => {
    if (url.includes('/snap/')) {
      // The catalog has a global chart of its own, so `prefetch` doesn't ask for that one.
      return {
        body: { v: 1, hash: revision, tracks: [], charts: { global: [1] }, chartsx: { u: BASE, rt: revision } },
      };
    }
    const { pathname, search } = new URL(url);
    if (pathname.endsWith('/now/index.json.gz') && pathname === '/charts/now/index.json.gz') {
      return { body: gzipSync(JSON.stringify({ charts: index })) };
    }
    const file = files[pathname.slice('/charts/'.length)];
    if (!file) return { status: 404 };
    // The content is its own tag: a chart that is remade with the same rows gets a 304, a changed
    // one a new body.
    const etag = JSON.stringify(file);
    if (options.headers?.['If-None-Match'] === etag) return { status: 304 };
    return { body: gzipSync(JSON.stringify(file)), headers: { etag: [etag], search } };
  };
  service.calls.length = 0;
});
afterEach(() => rmSync(place.dir, { recursive: true, force: true }));

test('the listener’s own charts are fetched ahead, and each file once for each of its versions', async () => {
  index = [line('country', 'US'), line('language', 'en'), line('country', 'kr'), line('global', '')];
  files = {
    'daily/now/country-us.json.gz': chart(7, 8),
    'daily/now/language-en.json.gz': chart(9),
    'daily/now/country-kr.json.gz': chart(5),
  };
  await started();
  // The catalog, the index and two charts. `asked` leaves out the catalog, which lies outside
  // `BASE`.
  await expect.poll(() => service.calls.length).toBe(4);
  expect(asked()).toEqual([
    'now/index.json.gz?v=r1',
    'daily/now/country-us.json.gz?v=m1',
    'daily/now/language-en.json.gz?v=m1',
  ]);
  const rows = [
    [7, 1, 'n'],
    [8, 2, 'n'],
  ];
  expect(await ask('chartsGet', 'daily', 'country', 'US')).toEqual({ ok: true, date: '2026-05-01', rows });
  expect(await ask('chartsGet', 'daily', 'country', 'fr')).toEqual({ ok: false, error: 'none' });
  expect(asked()).toEqual([]);

  // Remade without a change, it costs an empty answer.
  index = [line('country', 'us', 'm2')];
  // A new revision has the index fetched again. The chart's version went from m1 to m2, so it is
  // asked for with the old tag, and after the 304 the kept rows count as m2. English is no longer
  // in the index and costs no request.
  revision = 'r2';
  await started();
  await expect.poll(() => service.calls.length).toBe(3);
  expect(asked()).toEqual(['now/index.json.gz?v=r2', 'daily/now/country-us.json.gz?v=m2']);
  expect(await ask('chartsGet', 'daily', 'country', 'us')).toMatchObject({ ok: true, rows });
  expect(await ask('chartsIndex')).toEqual({
    ok: true,
    list: [{ period: 'daily', kind: 'country', scope: 'us', date: '2026-05-01', size: 1, made: 'm2' }],
  });
});

test('what fails is left alone for half an hour, also over a restart, and the last copy serves', async () => {
  index = [line('genre', 'pop'), line('genre', 'rock')];
  files = { 'daily/now/genre-pop.json.gz': chart(7) };
  await started();
  await ask('chartsGet', 'daily', 'genre', 'pop');
  index = [line('genre', 'pop', 'm2'), line('genre', 'rock')];
  revision = 'r2';
  files = {};
  await started();
  const pop = () => ask('chartsGet', 'daily', 'genre', 'pop');
  const stale = { ok: true, date: '2026-05-01', rows: [[7, 1, 'n']], stale: true };
  expect(await pop()).toEqual(stale);
  expect(await ask('chartsGet', 'daily', 'genre', 'rock')).toEqual({ ok: false, error: 'net' });
  // The revision stays r2 on purpose: a newly read index empties the list of failures, and the
  // wait would be over.
  await started();
  asked();
  now += 29 * MINUTE;
  expect(await pop()).toEqual(stale);
  expect(asked()).toEqual([]);
  // Now exactly 30 minutes have passed, and the failure no longer counts as recent.
  now += MINUTE;
  files = { 'daily/now/genre-pop.json.gz': chart(8) };
  expect(await pop()).toMatchObject({ rows: [[8, 1, 'n']] });
});

test('the 25th chart takes the place of the one that was seen longest ago', async () => {
  const scopes = [...Array(25).keys()].map((n) => `g${n}`);
  index = scopes.map((scope) => line('genre', scope));
  files = Object.fromEntries(scopes.map((scope) => [`daily/now/genre-${scope}.json.gz`, chart(1)]));
  await started();
  const open = (scope: string) => {
    // Gives every opening a time of its own, so that the order by `seen` has no ties.
    now++;
    return ask('chartsGet', 'daily', 'genre', scope);
  };
  for (const scope of scopes.slice(0, 24)) await open(scope);
  // g0 becomes the newest again, which leaves g1 as the oldest when g24 needs a place.
  await open('g0');
  await open('g24');
  asked();
  // g1 has to come last. Fetching it pushes out the oldest chart, which would be g2 if g1 came
  // first.
  for (const scope of ['g0', 'g2', 'g24', 'g1']) await open(scope);
  expect(asked()).toEqual(['daily/now/genre-g1.json.gz?v=m1']);
});

test.each([
  [undefined, false, null],
  [{ u: 'https://tavrin.com/c/', rt: 7 }, false, { u: 'https://tavrin.com/c/', rt: '7' }],
  [{ u: 'https://files.tavrin.com/c/' }, false, { u: 'https://files.tavrin.com/c/', rt: '' }],
  [{ u: 'https://files.tavrin.com/c' }, false, null],
  [{ u: 'http://tavrin.com/c/' }, false, null],
  [{ u: 'https://nottavrin.com/c/' }, false, null],
  [{ u: 'https://tavrin.com@else.example/' }, false, null],
  [{ u: `https://tavrin.com/${'x'.repeat(300)}/` }, false, null],
  [{ u: BASE }, false, null],
  [{ u: BASE }, true, { u: BASE, rt: '' }],
])('charts at %j', (chartsx, isTest, place) => {
  expect(placeOf(chartsx, isTest)).toEqual(place);
});

test('an index keeps the lines that name a chart, and paths that stay below its address', () => {
  // The line is valid by itself, so each case below spoils it with a single field.
  const read = (line: object) => readIndex([{ period: 'daily', kind: 'country', scope: 'kr', ...line }]);
  const dropped = [{ kind: 'global' }, { scope: 'k r' }, { scope: '' }, { period: 'hourly' }, { kind: 'mood' }];
  expect(dropped.flatMap(read)).toEqual([]);
  const keys = ['a/b.json', '//else.example/b.json.gz', '../b.json', 'a/b.html', 'A.json', 'a.json?x=.json'];
  // A path that is refused leaves the line in place with an empty key, and `usualKey` steps in.
  // The one with two slashes may stay: it is appended to an address that ends in a slash, so it
  // can't name another host.
  expect(keys.map((file) => read({ file })![0]!.key)).toEqual([keys[0], keys[1], '', '', '', '']);
  expect(readIndex([line('country', 'kr', 'first'), line('country', 'KR', 'second')])).toMatchObject([
    { made: 'first' },
  ]);
  expect([readIndex('<html>'), readIndex({ charts: {} })]).toEqual([null, null]);
});

test('the rows of a chart by rank, with their movement, whatever the order of the columns', () => {
  const cols = ['track', 'likes', 'entry', 'rank', 'prev'];
  // Track 30 went from 5 to 3, so its movement is 5 - 3 = 2; track 60 went from 2 to 4 and gets
  // -2. An entry of 'new' outweighs the previous rank 9. Track 0, rank 'x' and the string are
  // dropped, and the two tracks of rank 4 keep their order.
  const rows = [
    [30, 5, '', 3, 5],
    [10, 5, 'new', 1, 9],
    [20, 5, 're', 2, null],
    [40, 5, null, 4, ''],
    [0, 5, '', 5, 5],
    [50, 5, '', 'x', 5],
    'no row',
    [60, 5, '', 4, '2'],
  ];
  expect(readChart({ v: 1, date: '2026-05-01', cols, rows })?.rows).toEqual([
    [10, 1, 'n'],
    [20, 2, 'r'],
    [30, 3, 2],
    [40, 4, null],
    [60, 4, -2],
  ]);
  expect([readChart({ v: 2, rows }), readChart({ v: 1 }), readChart(null)]).toEqual([null, null, null]);
});
