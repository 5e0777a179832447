import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../local/cloudflare/index.ts';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Loopback, listen } from '../../../local/service/loopback.ts';
import { distFolder } from '../../../local/site/index.ts';
import { newFolder } from '../testing/program.ts';
import { noteBegun } from './begun.ts';
import { ACCOUNT, TOKEN } from './fixture.ts';
import { addrLive, okHandle, setHandle } from './handle.ts';
import { make, quick } from './make.ts';
import { isMultiBase, slug } from './rules.ts';

const system = vi.hoisted(() => ({ folder: '', encrypts: true }));
/** The program is gone as soon as the named call (method, end of the path) is answered; it never hears the answer. */
const life = vi.hoisted(() => ({ last: '', end: () => {} }));
/** The pauses that a job made, and what happens in each. */
const pauses = vi.hoisted((): number[] => []);
const world = vi.hoisted(() => ({ goesOn: async () => {} }));
vi.mock('electron', async () => (await import('./fixture.ts')).shellFor(system));
vi.mock('node:timers/promises', () => ({
  setTimeout(ms: number) {
    pauses.push(ms);
    return world.goesOn();
  },
}));
vi.mock('../base/http.ts', async (load) => {
  const http = await load<typeof import('../base/http.ts')>();
  return {
    ...http,
    async request(...args: Parameters<typeof http.request>) {
      const answer = await http.request(...args);
      const [url, { method = 'GET' } = {}] = args;
      const [lastMethod, lastPath = ''] = life.last.split(' ');
      if (method !== lastMethod || !new URL(url).pathname.endsWith(lastPath)) return answer;
      life.end();
      return new Promise(() => {});
    },
  };
});

vi.setConfig({ testTimeout: 180_000 });

const WISH = { token: TOKEN, title: 'Wind Song', email: 'ann@example.com', password: 'secret1' };
const SCRIPT = 'workers/scripts/tvr-sites';
let service: Service;
let cloudflare: Cloudflare;
/** A site whose answers a test chooses. */
let site: Loopback;

beforeAll(async () => {
  system.folder = newFolder();
  [service, site] = await Promise.all([startService(), listen(0, () => ({ status: 404 }))]);
  cloudflare = await startCloudflare({ env: { TVR_API_BASE: service.api } });
  vi.stubEnv('TVR_CF_API', cloudflare.api);
  vi.stubEnv('TVR_CF_SITE_URL', cloudflare.deployed.url);
});
beforeEach(() => {
  pauses.length = 0;
  site.requests.length = 0;
});
afterAll(async () => {
  await cloudflare?.close();
  await Promise.all([service?.close(), site?.close()]);
});

/** The real program. Of its files one is enough here. */
const dir = newFolder();
for (const name of ['site.json', 'worker.js', 'public/closed.html'])
  cpSync(join(distFolder(), 'site', name), join(dir, name));

const create = (changes: object = {}, onStep = vi.fn()) => make({ ...WISH, dir, ...changes }, onStep);

test('what is refused before anything is made', async () => {
  await expect(create({ title: '가'.repeat(61) })).rejects.toMatchObject({ code: 'name_invalid' });
  await expect(create({ title: ' \n' })).rejects.toMatchObject({ code: 'name_invalid' });
  await expect(create({ dir: newFolder() })).rejects.toMatchObject({ code: 'bundle_missing' });
  await expect(create({ token: 'short' })).rejects.toMatchObject({ code: 'token_format' });
  expect(cloudflare.requests).toEqual([]);
  cloudflare.troubles.r2Off = true;
  await expect(create()).rejects.toMatchObject({ code: 'r2_off' });
  cloudflare.troubles.r2Off = false;
});

test('wherever the program dies, the next try goes on, and one site comes of it', async () => {
  const lastCalls = [
    'GET /client/v4/accounts',
    `GET ${SCRIPT}/settings`,
    'POST r2/buckets',
    `POST ${SCRIPT}/assets-upload-session`,
    'POST workers/assets/upload',
    `PUT ${SCRIPT}`,
    `PUT ${SCRIPT}/schedules`,
    'PUT workers/subdomain',
    `POST ${SCRIPT}/subdomain`,
    'POST /api/setup',
    'PUT /api/admin/site',
    'GET /api/admin/multi',
    'POST /api/admin/handle',
  ];
  cloudflare.troubles.taken = ['wind-song'];
  world.goesOn = () => cloudflare.deployed.tick();
  for (const call of lastCalls) {
    life.last = call;
    await new Promise<void>((dead, failed) => {
      life.end = dead;
      create({ handle: 'wind-song' }).then(() => failed(new Error(`It never came to ${call}.`)), failed);
    });
  }
  life.last = '';
  const onStep = vi.fn();
  const made = await create({ handle: 'wind-song' }, onStep);
  world.goesOn = async () => {};

  // What the cut-off tries owed to the service, the site's clock makes good.
  const one = { name: 'Wind Song', handle: 'wind-song', email: WISH.email };
  const isTold = async () => {
    await cloudflare.deployed.tick();
    await service.gathered();
    expect(service.sites).toMatchObject([one]);
  };
  await vi.waitFor(isTold, { timeout: 60_000, interval: 100 });
  const worker = cloudflare.deployed.url;
  expect(made).toEqual({
    url: service.sites[0]!.url,
    worker,
    script: 'tvr-sites',
    bucket: 'tvr-sites',
    account: { id: ACCOUNT, name: 'My account' },
    addr: { ok: true, handle: 'wind-song', url: 'https://wind-song.tavrin.com', live: true },
  });
  expect(isMultiBase(`${made.url}/admin/`)).toBe(true);
  const steps = onStep.mock.calls.map(([{ step }]) => step);
  expect([...new Set(steps)]).toEqual(['account', 'storage', 'assets', 'program', 'address', 'admin', 'handle', 'end']);
  const { subdomain, buckets, scripts } = cloudflare.space();
  expect(subdomain).toMatch(/^wind-song-[0-9a-f]{4}$/);
  expect(buckets).toEqual(['tvr-sites']);
  expect([...scripts.keys()]).toEqual(['tvr-sites']);
  expect(await (await fetch(`${worker}/api/version`)).json()).toMatchObject({ multi: true, via: 'pc' });
});

test('a finished site is never made again', async () => {
  noteBegun(ACCOUNT, 'tvr-sites');
  const before = cloudflare.space().scripts.get('tvr-sites')!.versions.length;
  await expect(create()).rejects.toMatchObject({ code: 'multi_exists' });
  vi.stubEnv('TVR_CF_SITE_URL', site.url);
  await expect(create()).rejects.toMatchObject({ code: 'multi_exists' });
  expect(cloudflare.space().scripts.get('tvr-sites')!.versions).toHaveLength(before);
});

test('what another computer left without an admin is taken up', async () => {
  const rules = [
    site.answer('GET /api/auth/status', { json: { ok: true, admin_exists: false } }),
    site.answer('POST /api/setup', { status: 400, json: { ok: false, error: { code: 'err.setup.email_invalid' } } }),
  ];
  await expect(create()).rejects.toMatchObject({ code: 'err.setup.email_invalid' });
  expect(pauses).toEqual([3000]);
  for (const undo of rules) undo();
  noteBegun(ACCOUNT, 'tvr-sites');
});

test('a new address takes its time, and the site may refuse its name at first', async () => {
  const status = site.answer('GET /api/auth/status', { json: { ok: true, admin_exists: false } });
  const rules = [
    site.answer('PUT /api/admin/site', { json: { ok: true } }),
    site.answer('PUT /api/admin/site', { status: 409, json: { ok: false }, times: 2 }),
    site.answer('POST /api/setup', { status: 201, headers: { 'set-cookie': ['tvr_s=1.a; Path=/', 'tvr_site=w'] } }),
    site.answer('POST /api/setup', { status: 522, times: 2 }),
    site.answer('POST /api/setup', { cut: true, times: 1 }),
  ];
  const made = await create({ title: `${'n'.repeat(39)} and more` });
  expect(made.url).toBe(site.url);
  expect(pauses).toEqual([3000, 5000, 5000, 5000, 1000, 1000]);
  const names = site.calls('PUT /api/admin/site');
  expect(names.map(({ json }) => json)).toEqual(Array(3).fill({ name: 'n'.repeat(39), artist_name: 'n'.repeat(39) }));
  expect(names[0]!.headers['cookie']).toBe('tvr_s=1.a; tvr_site=w');

  for (const undo of rules) undo();
  noteBegun(ACCOUNT, 'tvr-sites');
  await expect(create()).rejects.toMatchObject({ code: 'setup_wait', detail: '404' });
  expect(site.calls('POST /api/setup')).toHaveLength(4 + 24);
  status();
});

test('a further site needs only its session', async () => {
  const via = { base: `${site.url}/s/one/`, session: '9.a' };
  await expect(quick({ ...via, base: site.url }, 'Two', '', vi.fn())).rejects.toMatchObject({ code: 'no_multi' });
  await expect(quick(via, 'Two', 'a--b', vi.fn())).rejects.toMatchObject({ code: 'handle.err.format' });
  expect(site.requests).toEqual([]);
  const refusals: [number, object, string][] = [
    [401, {}, 'login'],
    [409, { error: { code: 'err.handle.taken' } }, 'handle.taken'],
    [422, { error: { code: 'err.name.famous' } }, 'err.name.famous'],
    [500, {}, 'http_500'],
  ];
  for (const [status, json, code] of refusals) {
    site.answer('POST /s/one/api/admin/multi/new', { status, json });
    await expect(quick(via, 'Two', '', vi.fn())).rejects.toMatchObject({ code });
  }
});

test('the address of a site', async () => {
  const set = () => setHandle(`${site.url}/`, { 'X-Tvr-Session': '9.a' }, 'wind');
  const mine = { ok: true, handle: 'wind', url: 'https://wind.example', live: false };
  const waiting = { ok: false, error: { code: 'err.handle.not_registered' } };
  // Four reads before the site is registered; in the fourth round it is told to see to it.
  site.answer('POST /api/admin/handle', { json: mine });
  site.answer('GET /api/admin/handle', { json: { ok: true, handle: null } });
  site.answer('GET /api/admin/handle', { json: waiting, times: 4 });
  expect(await set()).toEqual(mine);
  expect(site.requests.map(({ method, path }) => method + path.slice(10))).toEqual([
    'GET/handle',
    'GET/handle',
    'GET/handle',
    'GET/handle',
    'POST/register',
    'GET/handle',
    'POST/handle',
  ]);

  const refused = site.answer('POST /api/admin/handle', { status: 409, json: { error: { code: 'err.handle.taken' } } });
  expect(await set()).toEqual({ ok: false, code: 'handle.taken' });
  // Refused, because the site has set it by itself meanwhile.
  site.answer('GET /api/admin/handle', { json: mine });
  site.answer('GET /api/admin/handle', { json: { ok: true, handle: null }, times: 1 });
  expect(await set()).toEqual(mine);
  refused();
});

test('waiting for an address', async () => {
  site.answer('GET /open', { status: 200 });
  site.answer('GET /open', { status: 404, times: 2 });
  expect(await addrLive(`${site.url}/open`)).toBe(true);
  expect(pauses).toEqual([10_000, 10_000]);
});

test.each([
  ['Café Blue', 'cafe-blue'],
  ['élan', 'e-lan'],
  ['바람', ''],
  [`${'a'.repeat(29)} b`, 'a'.repeat(29)],
])('the name %s gives the address "%s"', (name, address) => {
  expect(slug(name)).toBe(address);
});

test('which addresses can be', () => {
  const names = ['a-b', 'a'.repeat(30), 'ab', '-ab', 'ab-', 'a--b', 'a'.repeat(31), 'A-b', 'a_b'];
  expect(names.filter(okHandle)).toEqual(['a-b', 'a'.repeat(30)]);
});
