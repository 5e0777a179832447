import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../local/cloudflare/index.ts';
import { liveOf } from '../../../local/cloudflare/workers.ts';
import { type Loopback, listen } from '../../../local/service/loopback.ts';
import { newFolder } from '../testing/program.ts';
import { readMeta } from './bundle.ts';
import { cf } from './cf.ts';
import { deploy } from './deploy.ts';
import { ACCOUNT, bundle, packed, TOKEN } from './fixture.ts';
import { fetchPkg, type SitePackage } from './package.ts';
import type { StoredSite } from './sites.ts';
import { find, update } from './update.ts';

const system = vi.hoisted(() => ({ folder: '', encrypts: true }));
/** After so many more requests the program is gone: the answer of the last one never reaches it. */
const life = vi.hoisted(() => ({ left: Number.POSITIVE_INFINITY, end: () => {} }));
vi.mock('electron', async () => (await import('./fixture.ts')).shellFor(system));
vi.mock('../base/http.ts', async (load) => {
  const http = await load<typeof import('../base/http.ts')>();
  return {
    ...http,
    async request(...args: Parameters<typeof http.request>) {
      const answer = await http.request(...args);
      if (--life.left > 0) return answer;
      life.end();
      return new Promise(() => {});
    },
  };
});

vi.setConfig({ testTimeout: 180_000 });

const PATH = `/accounts/${ACCOUNT}`;
const cacheDir = newFolder();
const packages = newFolder();
let cloudflare: Cloudflare;
let host: Loopback;
let site: StoredSite;
/** Versions 3.70.0 (works) and 3.71.0 (never answers), and the key for both. */
let good: SitePackage;
let broken: SitePackage;
let keys: Record<string, string>;

beforeAll(async () => {
  vi.stubEnv('TVR_CF_FAST', '1');
  system.folder = newFolder();
  const archives: Record<string, Buffer> = {};
  host = await listen(0, ({ path }) => ({ body: archives[path] }));
  const pack = (version: string, options?: object) => {
    const { pkg, pub, archive } = packed(bundle(version, options), packages, host.url);
    archives[new URL(pkg.url).pathname] = archive;
    keys = { ...keys, [pkg.v]: pub };
    return pkg;
  };
  good = pack('3.70.0', { files: { 'public/changed.txt': 'new' } });
  broken = pack('3.71.0');
  cloudflare = await startCloudflare();
  vi.stubEnv('TVR_CF_API', cloudflare.api);
  vi.stubEnv('TVR_CF_SITE_URL', cloudflare.deployed.url);
  cloudflare.space().buckets.push('tvr-sites');
  const worker = cloudflare.deployed.url;
  const names = { account_id: ACCOUNT, account_name: '', script: 'tvr-sites', bucket: 'tvr-sites' };
  site = { ...names, worker, url: worker, at: 1 };
});
afterAll(async () => {
  await Promise.all([cloudflare?.close(), host?.close()]);
});

/** The broken version answers 500 to everything while it is live, and nothing has to be started for that. */
const silence = {
  status: 500,
  get times() {
    const script = cloudflare.space().scripts.get('tvr-sites');
    return script && liveOf(script)?.program.includes(broken.v) ? 1 : 0;
  },
  set times(_) {},
};

/** A site of version 3.68.0 with a song and a secret. */
beforeEach(async () => {
  cloudflare.requests.length = 0;
  cloudflare.troubles.opening = silence;
  const running = await state().catch(() => undefined);
  if (running?.version === OLD.version) return;
  const dir = bundle('3.68.0', { files: { 'public/changed.txt': 'old' } });
  await deploy(TOKEN, PATH, 'tvr-sites', 'tvr-sites', dir, readMeta(dir)!);
  await cf(TOKEN, 'POST', `${PATH}/workers/scripts/tvr-sites/subdomain`, { enabled: true });
  await cf(TOKEN, 'PUT', `${PATH}/workers/subdomain`, { subdomain: 'ann' });
  cloudflare.space().scripts.get('tvr-sites')!.versions.at(-1)!.secrets['SECRET'] = 'kept';
  await fetch(`${site.worker}/song`, { method: 'PUT', body: 'la la' });
  cloudflare.requests.length = 0;
});

const run = async (pkg: SitePackage, changes: Partial<StoredSite> = {}, onStep = (_step: string) => {}) => {
  const steps: string[] = [];
  const job = { site: { ...site, ...changes }, token: TOKEN, pkg, cacheDir, pub: keys[pkg.v]! };
  const result = await update(job, (step) => {
    steps.push(step);
    onStep(step);
  }).catch(({ code, detail }) => ({ code, detail }));
  return { result, steps: steps.filter((step, i) => step !== steps[i - 1]) };
};
const state = async () => {
  const [version, song, secret] = await Promise.all(
    ['/api/version', '/song', '/secret'].map(async (path) => (await fetch(site.worker + path)).text()),
  );
  return { version: JSON.parse(version!).version, song, secret };
};
const OLD = { version: '3.68.0', song: 'la la', secret: 'kept' };

test('finding the sites of a token', async () => {
  const other = 'b'.repeat(32);
  cloudflare.accounts.push({ ...cloudflare.accounts[0]!, id: other });
  const { worker, script } = site;
  const own = { account_id: ACCOUNT, account_name: 'My account', script, worker };
  expect(await find(TOKEN, 'tvr-sites')).toEqual([{ ...own, version: { version: '3.68.0', multi: true, via: 'pc' } }]);
});

test('the new version answers at the third look', async () => {
  const { result, steps } = await run(good, {}, (step) => {
    if (step === 'verify') cloudflare.troubles.opening = { status: 522, times: 2 };
  });
  expect(result).toEqual({ ok: true, from: '3.68.0', to: '3.70.0' });
  expect(steps).toEqual(['get', 'check', 'current', 'assets', 'program', 'verify', 'done']);
  expect(cloudflare.calls('POST /client/v4/*').filter(({ path }) => path.endsWith('/upload'))).toHaveLength(1);
  expect(await state()).toEqual({ ...OLD, version: '3.70.0' });
});

test('a version that never answers gives way to the one before', async () => {
  const { result, steps } = await run(broken);
  expect(result).toEqual({ code: 'verify_fail', detail: 'rolled_back' });
  expect(steps.slice(-2)).toEqual(['verify', 'rollback']);
  expect(await state()).toEqual(OLD);
});

test.each([
  ['nothing to go back to', { noDeployments: true }],
  ['a refused way back', { rollbackRefused: true }],
])('%s is not called a rollback', async (_what, trouble) => {
  Object.assign(cloudflare.troubles, trouble);
  const { result, steps } = await run(broken);
  Object.assign(cloudflare.troubles, { noDeployments: false, rollbackRefused: false });
  expect(result).toEqual({ code: 'verify_fail', detail: 'no_previous' });
  expect(steps.at(-1)).toBe('rollback');
});

test('a failed deployment puts the old version back', async () => {
  cloudflare.troubles.schedulesRefused = true;
  const { result, steps } = await run(good);
  cloudflare.troubles.schedulesRefused = false;
  expect(result).toEqual({ code: 'deploy_fail', detail: 'cf_10102' });
  expect(steps.at(-1)).toBe('rollback');
  expect(await state()).toEqual(OLD);
});

test('what is refused before anything is changed', async () => {
  expect((await run(good, { account_id: 'x' })).result).toMatchObject({ code: 'no_site' });
  expect((await run(good, { script: 'other' })).result).toMatchObject({ code: 'pkg_bad', detail: 'script' });
  const changed = { ...good, v: '3.72.0' };
  keys[changed.v] = keys[good.v]!;
  expect((await run(changed)).result).toMatchObject({ code: 'pkg_bad', detail: 'sig' });
  expect(cloudflare.requests).toEqual([]);
  cloudflare.tokens = {};
  const refused = (await run(good)).result;
  cloudflare.tokens = { [TOKEN]: { accounts: [ACCOUNT], edits: false } };
  expect([refused, (await run(good)).result]).toMatchObject([{ code: 'cf_9109' }, { code: 'token' }]);
  cloudflare.tokens = undefined;
  expect(await state()).toEqual(OLD);
});

test('a site that comes from GitHub is left alone', async () => {
  const github = await listen(0, () => ({ json: { version: '3.1.0', via: 'github' } }));
  expect(await run(good, { worker: github.url })).toEqual({ result: { code: 'github' }, steps: [] });
  expect(cloudflare.requests).toEqual([]);
  await github.close();
});

test('wherever the program dies, the next try leaves a site that works', async () => {
  await fetchPkg(broken, cacheDir, { pub: keys[broken.v] });
  const NEW_PROGRAM = 4;
  // Version, deployments, session, program, schedules, and a look at the new version.
  for (let calls = 1; calls <= 6; calls++) {
    life.left = calls;
    await new Promise<void>((dead) => {
      life.end = dead;
      run(broken);
    });
    life.left = Number.POSITIVE_INFINITY;
    if (calls < NEW_PROGRAM) {
      expect(await state(), `after ${calls}`).toEqual(OLD);
      continue;
    }
    expect((await run(broken)).result, `after ${calls}`).toEqual({ code: 'verify_fail', detail: 'rolled_back' });
    expect(await state(), `after ${calls}`).toEqual(OLD);
  }
  expect((await run(good)).result).toMatchObject({ ok: true, from: '3.68.0' });
});
