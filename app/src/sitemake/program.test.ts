// The whole way in the real program: an artist makes a first site and a second one, and brings both to a new version.
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Bridge } from '../bridge/table.ts';
import { ANN, type Artist, artistAtWork, LEAST, NEW, OLD } from '../testing/artist.ts';
import type { MakeStep } from './bridge.ts';
import { ACCOUNT, TOKEN } from './fixture.ts';

/**
 * `tvr` and `window.steps` exist only inside the page. Callbacks given to `page.evaluate` run
 * there and can't see the test's own variables, so values such as the handle or the token go in as
 * extra arguments.
 */
declare const tvr: Bridge;
declare const window: { steps: string[] };

vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });

/**
 * One player, one service and one Cloudflare account serve the whole file. The tests must run in
 * order, since each builds on the sites, tokens and versions that the one before it left.
 */
let artist: Artist;

beforeAll(async () => {
  artist = await artistAtWork();
  await artist.start();
  await artist.page.evaluate(() => {
    window.steps = [];
    // A step is noted only when it differs from the last one, so a job that reports the same step
    // several times in a row leaves a single entry.
    const note = ({ step }: MakeStep) => window.steps.at(-1) !== step && window.steps.push(step);
    tvr.sitemake.onStep(note);
    tvr.siteUpd.onStep(note);
  });
});
afterAll(() => artist?.close());

/**
 * Reading also empties the log: `splice(0)` returns what has gathered since the last call and
 * leaves an empty list in the page.
 */
const steps = () => artist.page.evaluate(() => window.steps.splice(0));
const channels = () =>
  artist.page.evaluate(async () => (await tvr.account.me()).member!.channels!.artists.map(({ title }) => title));

test('the first site', async () => {
  const { page, service } = artist;
  await artist.signIn();
  const check = (handle: string, how?: 'quick') =>
    page.evaluate((handle, how) => tvr.sitemake.checkHandle(handle, how), handle, how);
  expect(await check('ann')).toEqual({ ok: true, free: false, code: 'handle.err.mine' });
  expect(await check(' Wind-Song ')).toEqual({ ok: true, free: true });
  expect(await check('a--b')).toEqual({ ok: true, free: false, code: 'handle.err.format' });
  // Three names were checked but two requests arrived, so one of the answers has to come without
  // asking the service.
  expect(service.calls('GET /api/v1/me/handle')).toHaveLength(2);

  const wish = { token: TOKEN, title: 'Wind Song', ...ANN, handle: 'wind-song' };
  const made = await page.evaluate((wish) => tvr.sitemake.make(wish), wish);
  const addr = { ok: true, handle: 'wind-song', url: 'https://wind-song.tavrin.com', live: true };
  expect(made).toEqual({ ok: true, url: service.sites[0]!.url, addr, live: true });
  const rows = ['account', 'storage', 'assets', 'program', 'address', 'admin', 'handle', 'end', 'live', 'connect'];
  expect(await steps()).toEqual(rows);
  // The job's answer does not wait for the channel to show up in the member's list, so the list is
  // asked again until it does, for up to a minute.
  await vi.waitFor(async () => expect(await channels()).toEqual(['Wind Song']), { timeout: 60_000 });

  expect(readdirSync(join(artist.dataDir, 'cf')).sort()).toEqual(['begun.json', `${ACCOUNT}.bin`, 'sites.json']);
  const all = await artist.written();
  // The token file exists by now, so this shows that neither the token, the password nor a session
  // cookie can be found as plain text in what the player wrote.
  for (const secret of [TOKEN, ANN.password, 'tvr_s=']) expect(all.includes(secret), secret).toBe(false);
  // The same wish again is refused with `multi_exists`. Further sites go through `quick`, as the
  // next test does.
  expect(await page.evaluate((wish) => tvr.sitemake.make(wish), wish)).toEqual({
    ok: false,
    error: 'multi_exists',
  });
});

test('a second site on the same Worker, also when the session has ended', async () => {
  const { page, service, cloudflare } = artist;
  // Compared at the end of the test: the second site must come about without a single new request
  // to Cloudflare.
  const asked = cloudflare.requests.length;
  const quick = (title: string, handle: string) =>
    page.evaluate((title, handle) => tvr.sitemake.quick({ title, handle }), title, handle);
  expect(await page.evaluate(() => tvr.sitemake.checkHandle('wind-song', 'quick'))).toMatchObject({
    free: false,
  });

  // A new password ends every session of the site.
  const worker = cloudflare.deployed.url;
  // These requests go from the test straight to the Worker, past the player, so the player gets no
  // word that its session has ended.
  const post = (path: string, body: object, cookie = '') =>
    fetch(worker + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', cookie },
      body: JSON.stringify(body),
    });
  const login = await post('/api/auth/login', ANN);
  // Each line holds one cookie with its attributes. Only the part before the first semicolon, the
  // name and value, is sent back.
  const cookie = login.headers.getSetCookie().map((line) => line.split(';')[0]);
  const change = { current_password: ANN.password, new_password: 'secret2', new_password2: 'secret2' };
  expect((await post('/api/admin/account', change, cookie.join('; '))).status).toBe(200);

  const passes = service.calls('POST /api/v1/me/channels/*').length;
  // Drops what the refused `make` of the first test may have noted, so that the list below holds
  // the steps of `quick` alone.
  await steps();
  expect(await quick('Café Blue', 'cafe-blue')).toMatchObject({
    ok: true,
    url: `${worker}/s/cafe-blue`,
    listed: true,
    via: 'Wind Song',
    addr: { ok: true, url: 'https://cafe-blue.tavrin.com' },
    live: true,
  });
  expect(await steps()).toEqual(['q_make', 'q_addr', 'q_live']);
  expect(service.calls('POST /api/v1/me/channels/*')).toHaveLength(passes + 1);
  expect((await channels()).sort()).toEqual(['Café Blue', 'Wind Song']);
  expect(cloudflare.requests).toHaveLength(asked);
});

test('a new version for both', async () => {
  const { page, cloudflare } = artist;
  artist.announce();
  await page.evaluate(async () => void (await tvr.refresh()));
  const old = { account_id: ACCOUNT, worker: cloudflare.deployed.url, reach: true, hasToken: true };
  const state = await page.evaluate(() => tvr.siteUpd.state());
  // There are two channels but one entry, because stored sites are counted by Worker and both
  // channels live on the same one.
  expect(state).toMatchObject({ pkg: { v: NEW, min: LEAST }, sites: [old], canStore: true, anyToken: true });
  const versions = () => page.evaluate(() => tvr.siteUpd.versions());
  const row = { origin: old.worker, via: 'pc', reach: true, account_id: ACCOUNT };
  await page.evaluate(() => tvr.account.me());
  expect(await versions()).toMatchObject({ latest: NEW, list: [{ ...row, canUpdate: true }] });

  const [first, second] = await page.evaluate((account) => {
    // Both calls leave the page together. The first one marks the program busy before it waits for
    // anything, so the second is turned away instead of starting another deployment.
    return Promise.all([tvr.siteUpd.run(account), tvr.siteUpd.run(account)]);
  }, ACCOUNT);
  expect(first).toEqual({ ok: true, from: OLD, to: NEW });
  expect(second).toMatchObject({ ok: false, error: 'busy' });
  expect(await steps()).toEqual(['get', 'check', 'current', 'assets', 'program', 'verify', 'done']);
  const titles = expect.arrayContaining(['Café Blue', 'Wind Song']);
  // The version was remembered a moment ago as the old one. `canUpdate` turns false at once only
  // because a successful run drops that memory.
  expect((await versions()).list).toMatchObject([{ ...row, titles, canUpdate: false }]);
  expect((await channels()).sort()).toEqual(['Café Blue', 'Wind Song']);

  // A stored token that Cloudflare refuses is gone; the next try asks for another one at once.
  const run = () => page.evaluate((account) => tvr.siteUpd.run(account), ACCOUNT);
  // The token still opens the account but may not change anything there, which the update reports
  // as `token`.
  cloudflare.tokens = { [TOKEN]: { accounts: [ACCOUNT], edits: false } };
  const refused = { ok: false, error: 'token', canStore: true };
  expect(await run()).toEqual(refused);
  const asked = cloudflare.requests.length;
  expect(await run()).toEqual(refused);
  // The refused token was deleted, so the second try ends before any request is sent.
  expect(cloudflare.requests).toHaveLength(asked);
  cloudflare.tokens = undefined;
});

test('tokens are forgotten on demand', async () => {
  const { page } = artist;
  const had = () => page.evaluate(async () => (await tvr.siteUpd.state()).anyToken);
  const connected = await page.evaluate((token) => tvr.siteUpd.connect(token), ` ${TOKEN} `);
  // The test before left no stored token, so `anyToken` is true only through this connect. `n` is
  // 1 for two channels because it counts Workers.
  expect([connected, await had()]).toEqual([{ ok: true, n: 1, github: 0 }, true]);
  expect(await page.evaluate(() => tvr.siteUpd.forget())).toEqual({ ok: true });
  expect(await had()).toBe(false);
});

test('a system that can not encrypt keeps no token', async () => {
  // The player is stopped before its folder is deleted, so it can't write there again. The site
  // list goes too, and `connect` below has to find the site anew.
  await artist.player.kill();
  rmSync(join(artist.dataDir, 'cf'), { recursive: true });
  await artist.start({ encryption: false });
  const { page } = artist;
  const connected = await page.evaluate((token) => tvr.siteUpd.connect(token), TOKEN);
  expect(connected).toEqual({ ok: true, n: 1, github: 0 });
  // Nothing was stored, so the token has to be handed over with the call. The site already runs
  // the new version, hence `from` is NEW: the same version can be put up again.
  const run = await page.evaluate((account, token) => tvr.siteUpd.run(account, token), ACCOUNT, TOKEN);
  expect(run).toMatchObject({ ok: true, from: NEW });
  expect(readdirSync(join(artist.dataDir, 'cf')).filter((name) => name.endsWith('.bin'))).toEqual([]);
  expect((await artist.written()).includes(TOKEN)).toBe(false);
});
