/*
 * Checks how a member's passes are kept, replaced, renewed and dropped, with Electron and the
 * service replaced by doubles. The doubles read the shared object world at the time of each call,
 * so a test changes their behaviour by changing its fields. A restart is played by loading
 * passes.ts anew: what it held in memory is lost, while the file in world.dir stays. Each test
 * gets its own folder before it starts, and the folder is removed afterwards.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Reply } from '../testing/doubles.ts';

const DAY = 86_400;

/**
 * Vitest moves vi.mock above the imports, and the factories there need world. It is therefore
 * hoisted too, and has to load the doubles itself with a dynamic import.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  const world = { dir: '', encryption: true, cookies: [{ value: 'login' }] };
  const electron = {
    ...shellDouble(() => world.dir),
    session: { fromPartition: () => ({ cookies: { get: async () => world.cookies } }) },
    safeStorage: {
      isEncryptionAvailable: () => world.encryption,
      // XOR with one fixed byte undoes itself, so decryptString can do the same again, yet the
      // file doesn't show the plain text.
      encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 0x55),
      decryptString: (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0x55)).toString(),
    },
  };
  return Object.assign(world, { electron, service: serviceDouble() });
});
vi.mock('electron', () => world.electron);
// Only request is replaced; the rest of the module, such as BASE and hasAccCookie, stays real.
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));

const file = () => join(world.dir, 'gbpass.bin');
const inDays = (days: number) => Math.floor(Date.now() / 1000 + days * DAY);
/** A pass as the service signs it, without a real signature: the player doesn't check it. */
const passOf = (n: string, exp = inDays(30), more = {}) =>
  `${Buffer.from(JSON.stringify({ v: 1, m: 1, n, exp, ...more })).toString('base64url')}.${'s'.repeat(86)}`;
const answerFor = (name: string, more = {}) => ({ member: { email: `${name}@example.com` }, ...more });
const wind = (days: number) => ({ site_id: 'wind', pass: passOf('Wind', inDays(days)), exp: inDays(days) });

/** The passes after a start of the program. */
async function started() {
  // Without the reset the import would return the module already loaded, with its passes still in
  // memory, and the file would not be read.
  vi.resetModules();
  return import('./passes.ts');
}

beforeEach(async () => {
  const { dataFolder } = await import('../testing/doubles.ts');
  Object.assign(world, { dir: dataFolder(), encryption: true, cookies: [{ value: 'login' }] });
  world.service.calls.length = 0;
});
afterEach(() => rmSync(world.dir, { recursive: true, force: true }));

test('a pass lasts over a restart, unreadable on the disk, until the member has gone', async () => {
  const pass = passOf('Mia');
  (await started()).gbPassFromMe(answerFor('mia', { gb_pass: pass, gb_artists: [wind(30)] }));
  expect(readFileSync(file(), 'latin1')).not.toContain(pass.slice(0, 20));
  const passes = await started();
  expect(passes.gbPass()).toBe(pass);
  expect(passes.gbIdentity(true)).toMatchObject({ has: true, expired: false, n: 'Mia', artists: [{ name: 'Wind' }] });
  passes.gbPassFromMe({ member: null });
  expect([passes.gbPass(), existsSync(file())]).toEqual([undefined, false]);
});

test('where the system cannot encrypt, nothing is kept', async () => {
  world.encryption = false;
  const passes = await started();
  passes.gbPassFromMe(answerFor('mia', { gb_pass: passOf('Mia') }));
  // The pass serves the running program from memory; the next start finds no file and so no pass.
  expect([!!passes.gbPass(), existsSync(file())]).toEqual([true, false]);
  expect((await started()).gbPass()).toBeUndefined();
});

// An empty name stands for no pass of the member's own, and then the artist's pass must be gone
// too. In the last case v is 2, which decodePass refuses, and nothing of the earlier member is
// carried over.
test.each<[string, object, string]>([
  ['the same member, without a new pass', answerFor('mia'), 'Mia'],
  ['the same member, with a new pass', answerFor('mia', { gb_pass: passOf('Mia Two') }), 'Mia Two'],
  ['another member without one', answerFor('ben'), ''],
  ['the e-mail address no longer counts', { member: { email: 'mia@example.com', verified: false } }, ''],
  ['a pass of another kind', answerFor('ben', { gb_pass: passOf('Ben', inDays(9), { v: 2 }) }), ''],
])('%s', async (_what, answer, name) => {
  const passes = await started();
  passes.gbPassFromMe(answerFor('mia', { gb_pass: passOf('Mia'), gb_artists: [wind(30)] }));
  passes.gbPassFromMe(answer as Record<string, unknown>);
  const me = passes.gbIdentity(true);
  expect([me.has ? me.n : '', me.artists.length]).toEqual([name, name ? 1 : 0]);
});

test('a pass is not used in its last seconds', async () => {
  const passes = await started();
  // 20 seconds are fewer than the 30 that SPARE asks for. The pass is still held, so the identity
  // says expired and not absent.
  passes.gbPassFromMe(answerFor('mia', { gb_pass: passOf('Mia', inDays(20 / DAY)) }));
  expect([passes.gbPass(), passes.gbIdentity(true)]).toMatchObject([undefined, { has: true, expired: true }]);
});

describe("an artist's pass", () => {
  const fresh: Reply = { body: { ok: true, pass: passOf('New Wind'), exp: inDays(30) } };
  // The columns are days left, the service's reply, the expected name or error, and the number of
  // requests. Renewal starts below 7 days: with 8 nothing is asked, with 6 once.
  test.each<[string, number, Reply, string, number]>([
    ['with days to go', 8, fresh, 'Wind', 0],
    ['is renewed in its last week', 6, fresh, 'New Wind', 1],
    ['is good enough while the service is down', 6, { status: 503 }, 'Wind', 1],
    ['has ended while the service is down', 0, { status: 503 }, 'http 503', 1],
    ['is gone when the site is no longer the member’s', 6, { status: 404 }, 'err.not_found', 1],
    ['needs a login', 6, { status: 401 }, 'login', 1],
  ])('%s', async (_what, days, reply, expected, requests) => {
    const passes = await started();
    passes.gbPassFromMe(answerFor('mia', { gb_artists: [wind(days)] }));
    world.service.answer = () => reply;
    const answer = await passes.gbArtistPass('wind');
    expect(answer.ok ? answer.name : answer.error).toBe(expected);
    expect(world.service.calls).toHaveLength(requests);
    // With 0 days the pass was dropped when the answer was taken over, and a 404 removes it. A 401
    // leaves it in place.
    expect(passes.gbIdentity(true).artists).toHaveLength(days && expected !== 'err.not_found' ? 1 : 0);
  });

  test('that comes when another member has signed in is nobody’s', async () => {
    const passes = await started();
    passes.gbPassFromMe(answerFor('mia', { gb_pass: passOf('Mia') }));
    // The second sign-in happens while the request is under way, after gbArtistPass has noted the
    // member. It must then discard even a good pass.
    world.service.answer = () => {
      passes.gbPassFromMe(answerFor('ben', { gb_pass: passOf('Ben') }));
      return fresh;
    };
    expect(await passes.gbArtistPass('wind')).toEqual({ ok: false, error: 'login' });
    expect(passes.gbIdentity(true)).toMatchObject({ n: 'Ben', artists: [] });
  });
});
