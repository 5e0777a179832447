/*
 * Runs a whole site against a local service and checks how the site registers, pings, asks about
 * its owner and settles its public address. The tests share one bucket, and the link record in it
 * connects them: some act through the site's HTTP routes, others call the service functions
 * directly with an `env` over the same bucket. Writes made straight to the bucket go past the copy
 * that link.ts keeps in memory, so a fresh read is needed wherever that copy matters. Order counts
 * too, since later groups use the record that earlier ones left behind.
 */
import { createHmac } from 'node:crypto';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Answer, type Service, startService } from '../../../../local/service/index.ts';
import { WHOLE } from '../../../../local/site/front.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';
import { artistOf } from '../../../../local/site/seed.ts';
import type { Env } from '../common/env.ts';
import { workContext } from '../testing/context.ts';
import { publicOrigin, workerName } from './addresses.ts';
import { ensureTvr, loadTvr, type TvrRecord, updateTvr } from './link.ts';
import { retryPendingPing, schedulePing } from './ping.ts';
import { register as joinService, needsRegister } from './register.ts';
import { refreshSub } from './subdomain.ts';

const ADMIN_TOKEN = 'i'.repeat(32);
const SECRET = '0123456789abcdef'.repeat(4);
/**
 * The day lies in the past, so `tries` doesn't count towards the limit of a test that sets its own
 * clock. There is no `sub`, and tests that need one add it.
 */
const RECORD: TvrRecord = {
  v: 1,
  site_secret: SECRET,
  site_id: 'site_42',
  origin: 'https://songs.example',
  status: 'ok',
  error: null,
  tries: 1,
  day: '2026-01-01',
  created_at: '2026-01-01T00:00:00Z',
};
let service: Service;
let site: Site;
let artist: Client;
/** The same bucket for the functions that are called right here, where the clock can be set. */
let env: Env;

beforeAll(async () => {
  // The service has to start first, because its address goes into the site's settings.
  service = await startService();
  site = await startSite({ env: { TVR_API_BASE: service.api, TVR_ADMIN_TOKEN: ADMIN_TOKEN } });
  artist = artistOf(site, ADMIN_TOKEN);
  // Without TVR_SITE_ID and TVR_SITE_SECRET, `effective` takes the credentials from the record in
  // the bucket.
  env = { BUCKET: site.bucket, TVR_API_BASE: service.api } as unknown as Env;
});
// A faked date left in place would also stop the ageing of the record in memory, which is measured
// by Date.now().
afterEach(() => {
  vi.useRealTimers();
});
// If the start fails, either variable may still be undefined, and the cleanup must not hide the
// first error behind its own.
afterAll(() => Promise.all([site?.stop(), service?.close()]));

const hmac = (key: string, text: string) => createHmac('sha256', key).update(text).digest('hex');
/**
 * Reads the bucket itself and not through `loadTvr`, so it shows what was stored, not what is
 * remembered.
 */
const link = async () => (await site.bucket.get('meta/tvr.json'))?.json<TvrRecord>();
/**
 * The origin given in the record is replaced by the running site's address. The put has no
 * condition and doesn't touch the memory of link.ts, where an older copy can live on for up to 30
 * seconds.
 */
const setLink = (record: object) => site.bucket.put('meta/tvr.json', JSON.stringify({ ...record, origin: site.url }));
const refused = (code: string, params?: object) => ({ ok: false, error: params ? { code, params } : { code } });

test('the site proves its secret as soon as it has one', async () => {
  const verify = (query = '') => site.client().get(`/.well-known/tavrin/verify${query}`);
  // This needs a bucket that holds no record yet, so the test has to run before those that write
  // one.
  for (const query of ['', '?c=abcdefgh']) {
    const early = await verify(query);
    expect([early.status, early.json]).toEqual([503, refused('err.site.not_configured')]);
  }
  // A secret without an id is enough to answer a challenge, which then names the id as null.
  // Without a challenge the answer stays 503 until there is an id.
  await setLink({ ...RECORD, site_id: null });
  const challenged = await verify('?c=abcdefgh');
  const proof = '94786110bdaa5548996f1d4bdf17cbd50da396e95148e8990e683def91ae5cde';
  expect([challenged.status, challenged.json]).toEqual([200, { site_id: null, proof }]);
  expect((await verify()).status).toBe(503);
  await setLink(RECORD);
  expect((await verify()).json).toEqual({ site_id: 'site_42', proof: hmac(SECRET, 'verify:site_42') });
  // A challenge that is present but empty is refused, unlike an absent one. Seven characters are
  // too few where the eight of "abcdefgh" pass, 129 are too many, and an encoded space is not
  // allowed.
  for (const c of ['', 'abcdefg', 'a'.repeat(129), 'abc%20defgh']) {
    const bad = await verify(`?c=${c}`);
    expect([bad.status, bad.json]).toEqual([400, refused('err.request.invalid', { field: 'c' })]);
  }
});

describe('registration', () => {
  const AUTO = '/api/v1/sites/auto';
  const register = () => artist.ask('POST', '/api/admin/register');
  const marker = () => site.bucket.head('meta/todo_register');
  beforeEach(() => site.bucket.delete(['meta/tvr.json', 'meta/todo_register']));

  test('those who ask at once get one attempt, and what others write meanwhile stays', async () => {
    const calls = service.calls(AUTO).length;
    let goOn = () => {};
    // The service holds its answer back until `goOn` is called. The promise runs its callback at
    // once, so `goOn` is already the real resolver when the next line runs.
    service.answer(AUTO, { until: new Promise<void>((resolve) => (goOn = resolve)) });
    const both = Promise.all([register(), register()]);
    // The first call must have arrived before the record is changed below, or the write would not
    // fall into the middle of the attempt.
    await expect.poll(() => service.calls(AUTO)).toHaveLength(calls + 1);
    const want_handle_err = { handle: 'mia', code: 'err.handle.taken', at: '2026-01-01T00:00:00Z' };
    await setLink({ ...(await link()), want_handle_err });
    goOn();
    const answers = await both;

    expect(service.calls(AUTO)).toHaveLength(calls + 1);
    const record = (await link())!;
    // The foreign member survives because `updateTvr` merges its patch into a record it has just
    // read and stores it on the condition that the etag still matches.
    expect(record).toMatchObject({ want_handle_err, status: 'ok', site_id: service.sites.at(-1)!.id, tries: 1 });
    for (const { status, json, text } of answers) {
      expect(status).toBe(200);
      expect(json.result).toEqual({ ok: true, site_id: record.site_id });
      expect(json.tvr).toMatchObject({ state: 'ok', source: 'auto', site_id: record.site_id });
      expect(text).not.toContain(record.site_secret);
    }
    expect(await marker()).toBeNull();
    expect((await register()).json.result).toEqual({ ok: true, skipped: true, site_id: record.site_id });
  });

  // Each row gives one answer of the service, then the state and error it must lead to. A status
  // of 200 with an id that can't be used still counts as a failure, and a refusal that carries its
  // own code keeps that code and its params.
  test.each<[what: string, answer: Answer, state: string, error: object]>([
    [
      'a service without the route',
      { status: 404, body: '' },
      'fail',
      { code: 'err.tvr.not_ready', params: { status: 404 } },
    ],
    ['a broken service', { status: 500, json: [] }, 'fail', { code: 'err.tvr.http', params: { status: 500 } }],
    ['an unusable id', { json: { site_id: 'a b' } }, 'fail', { code: 'err.tvr.http', params: { status: 200 } }],
    [
      'a refusal',
      { status: 422, json: refused('err.site.offline', { a: 1 }) },
      'fail',
      { code: 'err.site.offline', params: { a: 1 } },
    ],
    [
      'a refusal for good',
      { status: 403, json: refused('err.site.suspended', {}) },
      'stopped',
      { code: 'err.site.suspended', params: {} },
    ],
  ])('%s', async (_what, given, state, error) => {
    // The answer holds for one call, so the second registration at the end of the test meets the
    // service's normal behaviour.
    service.answer(AUTO, { ...given, times: 1 });
    const answer = await register();
    expect(answer.json.result).toEqual({ ok: false, error });
    expect(answer.json.tvr).toMatchObject({ state, error, site_id: null });
    const next = (await marker())?.customMetadata?.['next'];
    // The record and the mark must name the same time, since the scheduled work goes by the mark.
    // A stopped link has no next attempt: undefined here, null in the answer.
    expect(answer.json.tvr.next_try_at).toBe(next ?? null);
    if (state === 'stopped') expect(next).toBeUndefined();
    else expect(Date.parse(next!) - Date.now()).toBeGreaterThan(9 * 60_000);
    // The owner may try again at once, even after a refusal for good or before the next attempt is
    // due.
    expect((await register()).json.result.ok).toBe(true);
  });

  test('a service out of reach', async () => {
    service.answer(AUTO, { cut: true, times: 1 });
    const info = { name: 'Mia', artist_name: 'Mia', contact_email: '', default_lang: 'en' };
    const error = { code: 'err.tvr.unreachable', params: {} };
    expect(await joinService(env, { ...info, origin: site.url })).toEqual({ ok: false, error });
    expect(await link()).toMatchObject({ status: 'fail', error });
  });

  test('all who need the record first agree on one secret', async () => {
    // An object without a secret is read as no record but still has an etag. Each of the four
    // calls tries to replace it on the condition of that etag; one put succeeds, and the others
    // come back null and lead to a fresh read of the winner's secret.
    await setLink({ note: 'no record' });
    const records = await Promise.all([1, 2, 3, 4].map(() => ensureTvr(env, 'https://songs.example')));
    expect(new Set(records.map((one) => one.site_secret))).toEqual(new Set([(await link())!.site_secret]));
  });

  // `needed` is the answer for the scheduled work, `forced` the one with the third argument set to
  // true, which passes over waiting times, the daily limit and a refusal for good.
  test.each<[what: string, record: Partial<TvrRecord>, needed: boolean, forced: boolean]>([
    ['registered', {}, false, false],
    ['forgotten by the service', { status: 'fail' }, true, true],
    ['refused for good', { status: 'stopped', site_id: null }, false, true],
    ['waiting for the next try', { status: 'fail', next_try_at: '2026-05-05T12:00:01.000Z' }, false, true],
    ['due', { status: 'fail', next_try_at: '2026-05-05T12:00:00.000Z' }, true, true],
    ['tried 20 times today', { status: 'fail', day: '2026-05-05', tries: 20 }, false, true],
    ['tried 19 times today', { status: 'fail', day: '2026-05-05', tries: 19 }, true, true],
    ['tried 20 times yesterday', { status: 'fail', day: '2026-05-04', tries: 20 }, true, true],
  ])('a site that is %s', (_what, change, needed, forced) => {
    // At 12:00:00 a next attempt at 12:00:01 is still to come, while one at 12:00:00 is due.
    // Twenty attempts use up the day, nineteen don't, and those of 4 May no longer count on 5 May.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-05-05T12:00:00Z') });
    const record = { ...RECORD, ...change };
    expect([needsRegister(env, record), needsRegister(env, record, true)]).toEqual([needed, forced]);
    // Credentials from the deployment's settings leave nothing to register, even when forced.
    expect(needsRegister({ ...env, TVR_SITE_ID: 's', TVR_SITE_SECRET: 'x' }, record, true)).toBe(false);
  });
});

describe('the ping', () => {
  const PING = '/api/v1/ping';
  const rename = (name: string) => artist.ask('PUT', '/api/admin/site', { name });
  // Each ping test starts from a newly registered site, so `link()` yields a record with an id and
  // a secret.
  beforeEach(async () => {
    await site.bucket.delete(['meta/tvr.json', 'meta/todo_register']);
    await artist.ask('POST', '/api/admin/register', undefined, { [WHOLE]: '1' });
    await service.gathered();
  });

  test('goes out only for a changed catalog, and a busy service counts as told', async () => {
    const before = service.calls(PING).length;
    const release = service.answer(PING, { status: 429 });
    expect((await rename('One')).json).toMatchObject({ changed: true, ping: 'sending' });
    // The same name a second time changes nothing in the catalog, so no ping goes out.
    expect((await rename('One')).json).toMatchObject({ changed: false, ping: 'unchanged' });
    await service.until(PING, before + 1);
    release();
    // A 429 is not followed by a second pass, whereas the 500 in a later test is.
    expect(service.calls(PING)).toHaveLength(before + 1);
    expect(service.calls(PING).at(-1)!.headers['authorization']).toBe(`Bearer ${(await link())!.site_secret}`);
  });

  // A code in the answer's body is taken over; without one, the status decides between the two
  // codes of the site's own.
  test.each([
    [404, { error: { code: 'err.site.gone' } }, 'err.site.gone'],
    [404, 'nothing', 'err.site.not_found'],
    [401, {}, 'err.auth.invalid_secret'],
  ])('answered %i makes a registration due at once', async (status, json, code) => {
    const { site_id } = (await link())!;
    service.answer(PING, { status, json, times: 1 });
    // The name differs from row to row, because an unchanged name would send no ping.
    await rename(`Lost ${code}`);
    await expect.poll(() => site.bucket.head('meta/todo_register')).not.toBeNull();
    const record = (await link())!;
    // The id stays in the record though the service no longer knows it. The status `fail` is what
    // makes a new registration needed.
    expect(record).toMatchObject({ status: 'fail', site_id, error: { code, params: {} } });
    expect(needsRegister(env, record)).toBe(true);
  });

  test('goes out once another instance has registered the site', async () => {
    const now = (await link())!;
    await setLink({ ...now, site_id: null });
    // Puts the record without an id into memory. The write that follows goes past that memory, so
    // the ping can go out only if the missing id leads to a fresh read, as in `linkWithId`.
    await loadTvr(env, true);
    await setLink(now);
    const { ctx, done } = workContext();
    expect(await schedulePing(env, ctx)).toBe('sending');
    await done();
  });

  test('that fails twice is sent once more by the scheduled work, but not at once', async () => {
    service.answer(PING, { status: 500, times: 2 });
    const before = service.calls(PING).length;
    const { ctx, done } = workContext();
    await loadTvr(env, true);
    // The pause between the two passes at once.
    const later = globalThis.setTimeout;
    // Shortens just the wait of 10 seconds and leaves other delays as they are. It calls the saved
    // original, since the global one is about to be replaced.
    const passing = (run: () => void, ms?: number) => later(run, ms === 10_000 ? 0 : ms);
    vi.spyOn(globalThis, 'setTimeout').mockImplementation(passing as typeof setTimeout);
    expect(await schedulePing(env, ctx)).toBe('sending');
    await done();
    vi.restoreAllMocks();
    expect(service.calls(PING)).toHaveLength(before + 2);
    // The mark of the pending ping is too young here, so this call sends nothing.
    await retryPendingPing(env);
    expect(service.calls(PING)).toHaveLength(before + 2);
    // Only the date is faked. Real timers keep running, which the requests to the bucket and the
    // service may need.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 41_000 });
    await retryPendingPing(env);
    // The call before has sent the ping and removed the mark, so this one adds no third attempt of
    // its own.
    await retryPendingPing(env);
    expect(service.calls(PING)).toHaveLength(before + 3);
    expect(await site.bucket.head('meta/ping_pending')).toBeNull();
  });
});

test('only a clear "no" of the service keeps the owner from uploading', async () => {
  // Uses the id that the ping tests left in the record.
  const path = `/api/v1/sites/${(await link())!.site_id}/owner-verify`;
  const upload = () => artist.ask('POST', '/api/admin/tracks', { title: 'Song', genres: ['lofi'], duration: 180 });
  const open = service.answer(path, { json: { member: true, verified: false, email: 'mia@example.com', sent: true } });
  const stopped = await upload();
  expect([stopped.status, stopped.json]).toEqual([403, refused('err.upload.verify_required')]);
  const check = await artist.ask('POST', '/api/admin/owner-verify', { send: true });
  expect(check.json).toEqual({ ok: true, need: true, email: 'mia@example.com', sent: true });
  open();
  // A lost connection, an error, an unreadable body, an empty object and an owner who is no member
  // all let the upload through.
  for (const answer of [
    { cut: true },
    { status: 500 },
    { body: 'no JSON' },
    { json: {} },
    { json: { member: false } },
  ]) {
    const done = service.answer(path, answer);
    expect((await upload()).status).toBe(201);
    done();
  }
  const done = service.answer(path, { json: { member: true, verified: true } });
  expect((await upload()).status).toBe(201);
  // Once the service has confirmed the owner, the next upload goes through without asking again.
  const asked = service.calls(path).length;
  expect((await upload()).status).toBe(201);
  expect(service.calls(path)).toHaveLength(asked);
  done();
});

describe('the sub-domain', () => {
  test('a wished name is handed in once, and what the service says is kept', async () => {
    await setLink({ ...(await link()), want_handle: 'mia-songs' });
    const { changed, tvr } = (await refreshSub(env))!;
    expect(changed).toBe(true);
    expect(tvr).toMatchObject({ sub: { host: expect.stringMatching(/^mia-songs\../), live: true } });
    // `updateTvr` removes a member by setting it to undefined, which JSON.stringify leaves out of
    // the stored object.
    expect(await link()).not.toHaveProperty('want_handle');
    expect((await refreshSub(env))!.changed).toBe(false);

    // A refused name is dropped as well, so it isn't handed in again. It stays on in
    // `want_handle_err`, and the sub-domain the site already has remains live.
    await updateTvr(env, { want_handle: 'admin' });
    await refreshSub(env);
    const { want_handle_err, want_handle, sub } = (await link())!;
    expect([want_handle, want_handle_err?.handle, sub?.live]).toEqual([undefined, 'admin', true]);
  });

  // A path, a query, a port, a host without a dot and a value that is no string each give an empty
  // host. Capitals are lowered, and a lone slash at the end is allowed.
  test.each([
    ['https://a.songs.example/x', ''],
    ['https://a.songs.example/?x=1', ''],
    ['https://a.songs.example:8443', ''],
    ['https://localhost', ''],
    [7, ''],
    ['https://A.Songs.example/', 'a.songs.example'],
  ])('the address %s gives the host "%s"', async (url, host) => {
    const path = `/api/v1/sites/${(await link())!.site_id}/handle`;
    service.answer(path, { json: { url, live: true }, times: 1 });
    // Without a usable host the sub-domain isn't live, whatever the service says.
    expect((await refreshSub(env))!.tvr!.sub).toMatchObject({ host, live: host !== '' });
  });
});

test.each<[what: string, record: Partial<TvrRecord>, siteUrl: string | undefined, expected: string]>([
  ['an own domain', {}, undefined, 'https://songs.example'],
  ['the configured one', {}, 'https://other.example//', 'https://other.example'],
  ['the own domain behind a free configured one', {}, 'https://s.mia.workers.dev', 'https://songs.example'],
  ['the sub-domain', { origin: 'https://s.mia.workers.dev' }, undefined, 'https://mia.example'],
  ['the free one', { origin: 'https://S.mia.Workers.dev/', sub: undefined }, undefined, 'https://S.mia.Workers.dev'],
])('the public address is %s', (_what, change, SITE_URL, expected) => {
  // `change` is spread after `sub`, so the row with `sub: undefined` takes the sub-domain away
  // again.
  const sub = { host: 'mia.example', live: true, at: '2026-01-01T00:00:00Z' };
  // The rows show the order of choice: a configured address that isn't a free one, the own domain,
  // the sub-domain, then the free address. The address asked for is given in every row and must
  // win in none.
  expect(publicOrigin({ ...env, SITE_URL }, { ...RECORD, sub, ...change }, 'https://asked.example')).toBe(expected);
});

test('the Worker’s name is read from a free address', () => {
  expect(workerName('https://songs.example', null, 'https://My-Songs.mia.workers.dev')).toBe('my-songs');
  // One label too many, one too few and a text that is no address: none of them yields a name.
  expect(workerName('https://a.b.mia.workers.dev', 'https://mia.workers.dev', 'nonsense')).toBeNull();
});

test('a slow read does not bring back what was saved meanwhile', async () => {
  await setLink(RECORD);
  // Both calls begin with the same remembered copy. If the plain read ends after the save,
  // `loadTvr` sees that the copy has been replaced meanwhile and leaves the newer one in place.
  const [old] = await Promise.all([loadTvr(env, true), updateTvr(env, { domain: 'https://new.example' })]);
  expect(old.data).not.toBeNull();
  // Read without `fresh` on purpose: a fresh read would find the saved domain in the bucket even
  // if the memory held the old record.
  expect((await loadTvr(env)).data!.domain).toBe('https://new.example');
});
