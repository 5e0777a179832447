// The whole way in the real program: an artist makes a first site and a second one, and brings both to a new version.
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../local/cloudflare/index.ts';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Loopback, listen } from '../../../local/service/loopback.ts';
import { distFolder } from '../../../local/site/index.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import type { MakeStep } from './bridge.ts';
import { ACCOUNT, newFolder, packed, TOKEN } from './fixture.ts';

declare const tvr: Bridge;
declare const window: { steps: string[] };

vi.setConfig({ testTimeout: 180_000 });

const ANN = { email: 'ann@example.com', password: 'secret1' };
const dataDir = newFolder();
let service: Service;
let cloudflare: Cloudflare;
let host: Loopback;
let player: Player;
let env: Record<string, string>;

beforeAll(async () => {
  service = await startService();
  cloudflare = await startCloudflare({ env: { TVR_API_BASE: service.api } });
  const next = nextVersion();
  const { pkg, pub, archive } = packed(next, newFolder(), 'http://127.0.0.1:1');
  host = await listen(0, () => ({ body: archive }));
  const url = `${host.url}/tvr-site-3.999.0.zip`;
  service.publish({ site_pkg: { ...pkg, url, min: '3.998.0' } });
  service.addMember({ ...ANN, handle: 'ann' });
  env = {
    TVR_BASE: service.url,
    TVR_CF_API: cloudflare.api,
    TVR_CF_SITE_URL: cloudflare.deployed.url,
    TVR_CF_FAST: '1',
    TVR_SITE_PKG_PUB: pub,
  };
});
afterAll(async () => {
  await player?.kill();
  await Promise.all([cloudflare?.close(), service?.close(), host?.close()]);
});

/** The site as it is built, but for its version. */
function nextVersion(): string {
  const dir = newFolder();
  cpSync(join(distFolder(), 'site'), dir, { recursive: true });
  const { version } = JSON.parse(readFileSync(join(dir, 'site.json'), 'utf8'));
  for (const name of ['site.json', 'worker.js']) {
    const text = readFileSync(join(dir, name), 'utf8');
    writeFileSync(join(dir, name), text.replaceAll(`"${version}"`, '"3.999.0"'));
  }
  return dir;
}

/** `packages`: whether the player takes the packages of the test's host. */
async function open(packages: boolean, options: { encryption?: boolean } = {}) {
  const prefix = packages ? { TVR_SITE_PKG_PREFIX: `${host.url}/tvr-site-` } : {};
  player = await startPlayer({ dataDir, env: { ...env, ...prefix }, doubles: { service: service.url }, ...options });
  await player.page.evaluate(() => {
    window.steps = [];
    const note = ({ step }: MakeStep) => window.steps.at(-1) !== step && window.steps.push(step);
    tvr.sitemake.onStep(note);
    tvr.siteUpd.onStep(note);
    return tvr.refresh();
  });
}
const steps = () => player.page.evaluate(() => window.steps.splice(0));
const channels = () =>
  player.page.evaluate(async () => (await tvr.account.me()).member!.channels!.artists.map(({ title }) => title));

async function signIn() {
  const done = player.page.evaluate(() => tvr.account.login('en'));
  const id = await vi.waitFor(async () => (await player.windows()).find(({ url }) => url.includes('/login'))!.id, {
    timeout: 20_000,
  });
  const page = player.pageOf(id);
  await page.type('[name=email]', ANN.email);
  await page.type('[name=password]', ANN.password);
  await page.click('button');
  await done;
}

/** Whatever the player has written, in files and to its output. */
function written(): string {
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const own = files.filter(({ parentPath }) => !parentPath.includes('sitepkg'));
  return [...own.map((one) => readFileSync(join(one.parentPath, one.name), 'latin1')), ...player.output].join('\n');
}

test('the first site', async () => {
  await open(false);
  await signIn();
  const check = (handle: string, how?: 'quick') =>
    player.page.evaluate((handle, how) => tvr.sitemake.checkHandle(handle, how), handle, how);
  expect(await check('ann')).toEqual({ ok: true, free: false, code: 'handle.err.mine' });
  expect(await check(' Wind-Song ')).toEqual({ ok: true, free: true });
  expect(await check('a--b')).toEqual({ ok: true, free: false, code: 'handle.err.format' });
  expect(service.calls('GET /api/v1/me/handle')).toHaveLength(2);

  const wish = { token: TOKEN, title: 'Wind Song', ...ANN, handle: 'wind-song' };
  const made = await player.page.evaluate((wish) => tvr.sitemake.make(wish), wish);
  const addr = { ok: true, handle: 'wind-song', url: 'https://wind-song.tavrin.com', live: true };
  expect(made).toEqual({ ok: true, url: service.sites[0]!.url, addr, live: true });
  const rows = ['account', 'storage', 'assets', 'program', 'address', 'admin', 'handle', 'end', 'live', 'connect'];
  expect(await steps()).toEqual(rows);
  await vi.waitFor(async () => expect(await channels()).toEqual(['Wind Song']), { timeout: 20_000 });

  expect(readdirSync(join(dataDir, 'cf')).sort()).toEqual(['begun.json', `${ACCOUNT}.bin`, 'sites.json']);
  const all = written();
  for (const secret of [TOKEN, ANN.password, 'tvr_s=']) expect(all.includes(secret), secret).toBe(false);
  expect(await player.page.evaluate((wish) => tvr.sitemake.make(wish), wish)).toEqual({
    ok: false,
    error: 'multi_exists',
  });
});

test('a second site on the same Worker, also when the session has ended', async () => {
  const asked = cloudflare.requests.length;
  const quick = (title: string, handle: string) =>
    player.page.evaluate((title, handle) => tvr.sitemake.quick({ title, handle }), title, handle);
  expect(await player.page.evaluate(() => tvr.sitemake.checkHandle('wind-song', 'quick'))).toMatchObject({
    free: false,
  });

  // A new password ends every session of the site.
  const worker = cloudflare.deployed.url;
  const post = (path: string, body: object, cookie = '') =>
    fetch(worker + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', cookie },
      body: JSON.stringify(body),
    });
  const login = await post('/api/auth/login', ANN);
  const cookie = login.headers.getSetCookie().map((line) => line.split(';')[0]);
  const change = { current_password: ANN.password, new_password: 'secret2', new_password2: 'secret2' };
  expect((await post('/api/admin/account', change, cookie.join('; '))).status).toBe(200);

  const passes = service.calls('POST /api/v1/me/channels/*').length;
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
  await player.kill();
  await open(true);
  const old = { account_id: ACCOUNT, worker: cloudflare.deployed.url, reach: true, hasToken: true };
  const state = await player.page.evaluate(() => tvr.siteUpd.state());
  expect(state).toMatchObject({ pkg: { v: '3.999.0', min: '3.998.0' }, sites: [old], canStore: true, anyToken: true });
  const versions = () => player.page.evaluate(() => tvr.siteUpd.versions());
  const row = { origin: old.worker, via: 'pc', reach: true, account_id: ACCOUNT };
  await player.page.evaluate(() => tvr.account.me());
  expect(await versions()).toMatchObject({ latest: '3.999.0', list: [{ ...row, canUpdate: true }] });

  const [first, second] = await player.page.evaluate((account) => {
    return Promise.all([tvr.siteUpd.run(account), tvr.siteUpd.run(account)]);
  }, ACCOUNT);
  expect(first).toEqual({ ok: true, from: state.sites[0]!.version, to: '3.999.0' });
  expect(second).toMatchObject({ ok: false, error: 'busy' });
  expect(await steps()).toEqual(['get', 'check', 'current', 'assets', 'program', 'verify', 'done']);
  const titles = expect.arrayContaining(['Café Blue', 'Wind Song']);
  expect((await versions()).list).toMatchObject([{ ...row, titles, canUpdate: false }]);
  expect((await channels()).sort()).toEqual(['Café Blue', 'Wind Song']);

  // A stored token that Cloudflare refuses is gone; the next try asks for another one at once.
  const run = () => player.page.evaluate((account) => tvr.siteUpd.run(account), ACCOUNT);
  cloudflare.tokens = { [TOKEN]: { accounts: [ACCOUNT], edits: false } };
  const refused = { ok: false, error: 'token', canStore: true };
  expect(await run()).toEqual(refused);
  const asked = cloudflare.requests.length;
  expect(await run()).toEqual(refused);
  expect(cloudflare.requests).toHaveLength(asked);
  cloudflare.tokens = undefined;
});

test('tokens are forgotten on demand', async () => {
  const had = () => player.page.evaluate(async () => (await tvr.siteUpd.state()).anyToken);
  const connected = await player.page.evaluate((token) => tvr.siteUpd.connect(token), ` ${TOKEN} `);
  expect([connected, await had()]).toEqual([{ ok: true, n: 1, github: 0 }, true]);
  expect(await player.page.evaluate(() => tvr.siteUpd.forget())).toEqual({ ok: true });
  expect(await had()).toBe(false);
});

test('a system that can not encrypt keeps no token', async () => {
  await player.kill();
  rmSync(join(dataDir, 'cf'), { recursive: true });
  await open(true, { encryption: false });
  const connected = await player.page.evaluate((token) => tvr.siteUpd.connect(token), TOKEN);
  expect(connected).toEqual({ ok: true, n: 1, github: 0 });
  const run = await player.page.evaluate((account, token) => tvr.siteUpd.run(account, token), ACCOUNT, TOKEN);
  expect(run).toMatchObject({ ok: true, from: '3.999.0' });
  expect(readdirSync(join(dataDir, 'cf')).filter((name) => name.endsWith('.bin'))).toEqual([]);
  expect(written().includes(TOKEN)).toBe(false);
});
