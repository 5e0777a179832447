/*
 * Sends playlist steps to the handler as the page would and compares the request that leaves with
 * the expected one. Electron, the cookie jar and the network are doubles in one hoisted `world`,
 * so a test steers login and answers by changing its fields, and both are set afresh before each
 * test. `sent` empties the record as it reads, so each look covers what came since the last.
 */
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

/**
 * Vitest lifts `vi.mock` above the imports, so what the factories use must be hoisted too.
 * `TVR_BASE` is set before the module loads, so that URLs begin with the address that `sent` cuts
 * off.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble, dataFolder } = await import('../testing/doubles.ts');
  process.env['TVR_BASE'] = 'https://tavrin.test';
  const folder = dataFolder();
  const login = { cookies: [{ name: 'tvr_sess', value: 'login' }] };
  const jar = { get: async () => login.cookies, remove: async () => {} };
  const electron = { ...shellDouble(() => folder), session: { fromPartition: () => ({ cookies: jar }) } };
  return { folder, login, electron, service: serviceDouble() };
});
vi.mock('electron', () => world.electron);
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));

const { service, login } = world;
const ask = (step: string, args?: object) => world.electron.ask('account.pl', step, args);
/** The playlist calls since the last look, without the part of the path that they share. */
const sent = () =>
  service.calls
    .splice(0)
    .map(({ url, options, body }) => [
      options.method,
      url.replace('https://tavrin.test/api/v1/me/playlists', ''),
      body,
    ]);

beforeAll(() => import('./playlists.ts'));
afterAll(() => rmSync(world.folder, { recursive: true, force: true }));
beforeEach(async () => {
  login.cookies = [{ name: 'tvr_sess', value: 'login' }];
  service.answer = ({ url }) =>
    url.includes('/me?') ? { body: { member: { email: 'mia@example.com', csrf: 'token' } } } : { body: { ok: true } };
  await world.electron.ask('account.me');
  // The account call above went through the same double and must not count as a playlist call.
  service.calls.length = 0;
});

const many = Array.from({ length: 600 }, (_, i) => i + 1);

// Of the mixed ids only 12 and '7' survive: 'L:ab' becomes NaN, 0 isn't positive and 1.5 isn't
// whole. The headphones take two UTF-16 units each, so 60 of them show that the title is cut by
// characters.
test.each<[string, object | undefined, unknown[]]>([
  ['list', undefined, ['GET', '', {}]],
  ['create', {}, ['POST', '', { title: 'Playlist' }]],
  ['create', { title: '🎧'.repeat(80) }, ['POST', '', { title: '🎧'.repeat(60) }]],
  [
    'set',
    { sid: 5, title: 'Road', ids: [12, 'L:ab', 0, '7', 1.5] },
    ['POST', '/5/set', { title: 'Road', track_ids: [12, 7] }],
  ],
  ['set', { sid: 5, title: 'Road', ids: many }, ['POST', '/5/set', { title: 'Road', track_ids: many.slice(0, 500) }]],
  ['set', { sid: 5, title: 'A', pl_lang: '' }, ['POST', '/5/set', { title: 'A', track_ids: [], lang: '' }]],
  ['public', { sid: 5 }, ['POST', '/5', { is_public: true }]],
  ['private', { sid: 5 }, ['POST', '/5', { is_public: false }]],
  ['delete', { sid: 5 }, ['POST', '/5/delete', {}]],
])('%s with %j', async (step, args, call) => {
  expect(await ask(step, args)).toEqual({ ok: true });
  expect(sent()).toEqual([call]);
});

// `toString` exists on plain objects by inheritance, so it shows that only own steps count. '../7'
// is no number and never gets into a path.
test.each<[string, object | undefined, string]>([
  ['delete', undefined, 'no sid'],
  ['set', { sid: '../7' }, 'no sid'],
  ['toString', { sid: 5 }, 'op'],
])('%s with %j asks nobody', async (step, args, error) => {
  expect(await ask(step, args)).toEqual({ ok: false, error });
  expect(sent()).toEqual([]);
});

test('says what went wrong', async () => {
  service.answer = () => ({ status: 400, body: { ok: false, error: { code: 'err.request.invalid' } } });
  expect(await ask('list')).toEqual({ ok: false, error: 'err.request.invalid' });
  service.answer = () => Promise.reject(new Error('timeout'));
  expect(await ask('list')).toEqual({ ok: false, error: 'timeout' });
  service.answer = () => ({ status: 401 });
  expect(await ask('list')).toEqual({ ok: false, error: 'login' });
  login.cookies = [];
  // Drops the calls of the three asks above, so that the last check shows that an empty cookie jar
  // sends nothing.
  sent();
  expect(await ask('list')).toEqual({ ok: false, error: 'login' });
  expect(sent()).toEqual([]);
});
