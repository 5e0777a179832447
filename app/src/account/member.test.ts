/*
 * Runs the account modules against a fake Electron and a fake service, while the code between the
 * two stays real. The modules keep their state in module variables, so started() loads them anew,
 * and a second call in one test acts as a restart over the same folder and cookies. beforeEach
 * sets a signed-in member and working answers; a test then changes `pass`, `entry`, the cookies or
 * service.answer and calls the handlers by name, as the page would. What was sent is read from
 * service.calls, what was opened from world.opened.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Reply } from '../testing/doubles.ts';

/**
 * Hoisted because the vi.mock factories below run before ordinary module code and need these
 * doubles. TVR_BASE is also set here, ahead of the loading of any account module.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  const BASE = 'https://tavrin.test';
  process.env['TVR_BASE'] = BASE;
  const world = {
    dir: '',
    encryption: true,
    cookies: [] as { name: string; value?: string; path?: string; domain: string }[],
    opened: [] as string[],
  };
  // Removal looks at name and host together, so a cookie of the same name on another host stays.
  const jar = {
    get: async ({ name }: { name: string }) => world.cookies.filter((cookie) => cookie.name === name),
    remove: async (url: string, name: string) => {
      world.cookies = world.cookies.filter((one) => one.name !== name || one.domain !== new URL(url).hostname);
    },
  };
  const electron = {
    ...shellDouble(() => world.dir),
    session: { fromPartition: () => ({ cookies: jar, clearStorageData: () => jar.remove(BASE, 'tvr_sess') }) },
    shell: { openExternal: async (url: string) => world.opened.push(url) },
    safeStorage: {
      isEncryptionAvailable: () => world.encryption,
      // XOR with the same byte twice gives the text back: 0x41 becomes 0x14 and then 0x41 again.
      encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 0x55),
      decryptString: (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0x55)).toString(),
    },
  };
  return { world, electron, service: serviceDouble() };
});
vi.mock('electron', () => world.electron);
// Only `request` is replaced; BASE, okSiteUrl and accLogin stay the real ones.
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));

const { service } = world;
const ask = world.electron.ask as (name: string, ...args: unknown[]) => Promise<unknown>;
const file = () => join(world.world.dir, 'channels.bin');
/**
 * A session starts with its end in Unix seconds, which enter() reads with parseInt up to the dot.
 */
const inMinutes = (minutes: number) => `${Math.floor(Date.now() / 1000) + minutes * 60}.abc`;
/**
 * Empties the list as it reads, so each call tells only of the requests since the one before. The
 * query is dropped: `/api/v1/me?gb=artists` shows as `/api/v1/me`.
 */
const paths = () => service.calls.splice(0).map(({ url }) => new URL(url).pathname);

let pass: unknown;
let entry: Reply;

/** The account after a start of the program, with a member signed in. */
async function started() {
  // Drops `acc`, `settled`, `sessions` and the like; what is on the disk survives.
  vi.resetModules();
  const channels = await import('./channels.ts');
  await ask('account.me');
  service.calls.length = 0;
  return channels;
}

beforeEach(async () => {
  world.world.dir = (await import('../testing/doubles.ts')).dataFolder();
  // Changed in place, since the doubles hold on to this very object.
  Object.assign(world.world, {
    encryption: true,
    opened: [],
    cookies: [{ name: 'tvr_sess', value: 'login', domain: 'tavrin.test' }],
  });
  pass = 'https://mia.example/admin/#pass=a.b-c_1';
  entry = { body: { ok: true, session: inMinutes(600) } };
  // The question mark keeps `/api/v1/me/channels/7/pass` out of the first case. The site's own
  // `/api/auth/pass` has no `/channels/` and so gets `entry`.
  service.answer = ({ url }) => {
    if (url.includes('/api/v1/me?')) return { body: { member: { email: 'mia@example.com', csrf: 'token' } } };
    return url.endsWith('/pass') && url.includes('/channels/') ? { body: { ok: true, url: pass } } : entry;
  };
});
afterEach(() => rmSync(world.world.dir, { recursive: true, force: true }));

// settle() lays the waiting likes over the service's list: [1, 2] without 1 and with 5 gives [2,
// 5]. After the 503 the known member stays, and 6 is added to it.
test('a heart shows as the listener left it, whatever the service knows by now', async () => {
  await started();
  service.answer = ({ url }) =>
    url.includes('/api/v1/me?') ? { body: { member: { email: 'mia@example.com', likes: [1, 2] } } } : { status: 503 };
  await ask('queueLike', 1, false);
  await ask('queueLike', 5, true);
  expect(await ask('account.me')).toMatchObject({ member: { likes: [2, 5] } });
  service.answer = () => ({ status: 503 });
  await ask('queueLike', 6, true);
  expect(await ask('account.me')).toMatchObject({ offline: true, member: { likes: [2, 5, 6] } });
});

// The outbox waits for the question under way and then finds `settled` equal to the current login,
// so it needs no second one.
test('the page and the first batch together ask once who is signed in', async () => {
  vi.resetModules();
  await import('./channels.ts');
  service.calls.length = 0;
  const [me] = await Promise.all([ask('account.me'), ask('outboxStart', 'test-computer')]);
  await ask('sendNow');
  expect(me).toMatchObject({ member: { email: 'mia@example.com' } });
  expect(paths().filter((path) => path === '/api/v1/me')).toHaveLength(1);
});

test('a login that comes while the service ends the one before stays', async () => {
  await started();
  // The cookie changes while the answer is on its way. askWho compares the login from before with
  // the one after and removes the cookie only if they are equal.
  service.answer = () => {
    world.world.cookies = [{ name: 'tvr_sess', value: 'new', domain: 'tavrin.test' }];
    return { body: { member: null } };
  };
  expect(await ask('account.me')).toEqual({ member: null });
  expect(world.world.cookies).toHaveLength(1);
});

test('whatever the service says of a member, the page gets a record that it can show', async () => {
  // Neither entry of `playlists` has a numeric id, so both are dropped; `likes` and `artists` are
  // no arrays and become empty.
  const strange = { name: 5, page_url: {}, likes: { 1: true }, playlists: [null, {}], channels: { artists: 'x' } };
  service.answer = () => ({ body: { member: strange } });
  await started();
  expect(await ask('account.me')).toMatchObject({
    member: { name: '', email: '', page_url: '', likes: [], playlists: [], channels: { artists: [] } },
  });
});

describe('an admin session', () => {
  test('is asked for once, also over a restart, until its last hour or by force', async () => {
    // 90 minutes are 5400 seconds, more than the 3600 that must be left, so this session is used
    // again.
    entry = { body: { ok: true, session: inMinutes(90) } };
    const first = await (await started()).chSession(7);
    expect(first).toEqual({ base: 'https://mia.example/', session: expect.any(String), exp: expect.any(Number) });
    // The login and the form token go to the service only; the artist's site gets just the pass.
    expect(
      service.calls.map(({ options, body }) => [options.account, options.headers?.['X-CSRF-Token'], body]),
    ).toEqual([
      [true, 'token', { keep: true }],
      [undefined, undefined, { token: 'a.b-c_1' }],
    ]);
    const channels = await started();
    expect(await channels.chSession(7)).toEqual(first);
    expect(paths()).toEqual([]);
    // 50 minutes are 3000 seconds, too few to be used again. The forced call and the plain one
    // after it therefore each take two requests, one for the pass and one to enter.
    entry = { body: { ok: true, session: inMinutes(50) } };
    await channels.chSession(7, true);
    await channels.chSession(7);
    expect(paths()).toHaveLength(4);
  });

  test.each<[string, unknown, Reply, string]>([
    ['no address', undefined, {}, 'pass'],
    ['a plain address', 'http://mia.example/admin/#pass=abc', {}, 'pass'],
    ['a strange token', 'https://mia.example/admin/#pass=a%20b', {}, 'pass'],
    ['an old site', 'https://mia.example/admin/#pass=abc', { body: { ok: true } }, 'site_old'],
    [
      'a used pass',
      'https://mia.example/admin/#pass=abc',
      { status: 401, body: { error: { code: 'err.auth.pass_used' } } },
      'err.auth.pass_used',
    ],
  ])('fails for %s', async (_what, url, answer, error) => {
    // Both are read when a request comes, so they must be set before chSession runs.
    [pass, entry] = [url, answer];
    await expect((await started()).chSession(7)).rejects.toThrow(error);
    // chSession writes the file only after the site has let it in, so a failure leaves none.
    expect(existsSync(file())).toBe(false);
  });

  test('keeps the path of a site that shares its address with others', async () => {
    // passOf cuts only the closing `admin/` from the path; `/s/wind/` has to stay, as the calls to
    // the site are built on it.
    pass = 'https://mia.example/s/wind/admin/#pass=abc';
    expect((await (await started()).chSession(7)).base).toBe('https://mia.example/s/wind/');
  });

  test('lasts for the run only where the system cannot encrypt', async () => {
    world.world.encryption = false;
    const channels = await started();
    await channels.chSession(7);
    await channels.chSession(7);
    // Two requests make one session; the second call finds it in memory.
    expect([paths().length, existsSync(file())]).toEqual([2, false]);
  });

  test.each([
    ['the member signs out', () => ask('account.logout')],
    ['the service names no member', () => ask('account.me')],
  ])('ends when %s', async (_when, end) => {
    const channels = await started();
    await channels.chSession(7);
    service.answer = () => ({ body: { member: null } });
    await end();
    // Polled, because tell() starts the goodbyes without waiting for them, and this one first
    // awaits workEnded().
    await expect.poll(() => existsSync(file())).toBe(false);
    await expect(channels.chSession(7)).rejects.toThrow('login');
  });

  // At once, the changed memberKey makes settle() run the goodbyes; after a restart, stored()
  // refuses a file whose `who` is another's.
  test.each([
    ['follows at once', async () => {}],
    ['comes after a restart', async () => void vi.resetModules()],
  ])('is not for another member who %s', async (_when, between) => {
    await (await started()).chSession(7);
    await between();
    service.answer = ({ url }) =>
      url.includes('/api/v1/me?') ? { body: { member: { email: 'ben@example.com', csrf: 'ben' } } } : { status: 404 };
    const { chSession } = await import('./channels.ts');
    await ask('account.me');
    // Until the goodbye is through, the old session may still be returned, so this asks again
    // until the 404 for the new member shows as "pass".
    await expect.poll(() => chSession(7).catch(String)).toContain('pass');
  });

  test('begins anew from a file that nobody can read', async () => {
    // stored() takes a file that fails to parse as an empty one.
    writeFileSync(file(), 'nonsense');
    expect(await (await started()).chSession(7)).toMatchObject({ base: 'https://mia.example/' });
  });
});

test('opens the admin screen in the browser with a pass, and nothing with a wrong one', async () => {
  await started();
  expect(await ask('account.adminPass', 7, false)).toEqual({ ok: true });
  expect(service.calls[0]!.body).toEqual({ keep: false });
  // A hash without `#pass=` gives no token, so nothing is opened. The 'x' below becomes NaN and is
  // refused before any request.
  pass = 'https://mia.example/admin/#tracks';
  expect(await ask('account.adminPass', 7)).toEqual({ ok: false, error: 'url' });
  expect(await ask('account.adminPass', 'x')).toEqual({ ok: false, error: 'id' });
  expect(world.world.opened).toEqual(['https://mia.example/admin/#pass=a.b-c_1']);
});

// The whole origin must match, so a longer host that begins with the service's name is away. For
// Google the name must follow a dot or stand at the start, which rules out `notgoogle.com`.
test.each([
  ['https://tavrin.test/ko/', 'stay'],
  ['https://tavrin.test/ko/auth/google', 'browser'],
  ['https://accounts.google.com/signin', 'browser'],
  ['https://tavrin.test.example/', 'away'],
  ['https://notgoogle.com/', 'away'],
  ['mailto:help@tavrin.test', 'away'],
])('the sign-in page leads to %s: %s', async (url, road) => {
  const { roadTo } = await import('./signin.ts');
  expect(roadTo(url)).toBe(road);
});

test.each([
  ['https://tavrin.test/playlist/5', 'ko', ['https://tavrin.test/ko/playlist/5']],
  ['https://tavrin.test/ko/playlist/5', 'ko', ['https://tavrin.test/ko/playlist/5']],
  ['https://tavrin.test/playlist/5', 'en', ['https://tavrin.test/playlist/5']],
  ['https://tavrin.test.example/', 'en', []],
])('the page %s opens in %s', async (url, lang, opened) => {
  // Without a login accApi answers "login", and openWeb falls back to the plain address. The
  // prefix is added once at most, and none for English.
  world.world.cookies = [];
  await started();
  await import('./web.ts');
  expect(await ask('account.openWeb', url, lang)).toBe(opened.length > 0);
  expect(world.world.opened).toEqual(opened);
});
