/*
 * Runs whole deployments and the token checks against a local Cloudflare that is started once for
 * all tests. Its scripts, stored files and bucket last from one test to the next, while the list
 * of recorded requests is emptied before each. The tests read that list to see which calls went
 * out and in what order, and fetch from the deployed address to see what the site then serves. The
 * first test builds on its own earlier steps, so the order of its installs matters.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../local/cloudflare/index.ts';
import { readMeta } from './bundle.ts';
import { accounts, cf } from './cf.ts';
import { assetManifest, deploy } from './deploy.ts';
import { ACCOUNT, bundle, type Files, TOKEN } from './fixture.ts';

// Vitest lifts this call above the imports, so the factory has to import the fixture itself.
vi.mock('electron', async () => (await import('./fixture.ts')).shellFor({ folder: '', encrypts: true }));

const PATH = `/accounts/${ACCOUNT}`;
const SCRIPT = `${PATH}/workers/scripts/tvr-sites`;
let cloudflare: Cloudflare;

beforeAll(async () => {
  // The second token is well formed, at the shortest length allowed, but opens no account; that is
  // how `no_account` is reached.
  cloudflare = await startCloudflare({
    tokens: { [TOKEN]: { accounts: [ACCOUNT] }, ['n'.repeat(30)]: { accounts: [] } },
  });
  // `send` reads this variable at each call, so setting it after the imports is early enough.
  vi.stubEnv('TVR_CF_API', cloudflare.api);
  // `deploy` only binds the bucket by name and doesn't create it.
  cloudflare.space().buckets.push('tvr-sites');
});
beforeEach(() => {
  cloudflare.requests.length = 0;
});
afterAll(() => cloudflare?.close());

/**
 * Keeps the secrets unless told otherwise, as an update does; a first install passes `false`.
 */
const install = (dir: string, keep = true, say = vi.fn()) =>
  deploy(TOKEN, PATH, 'tvr-sites', 'tvr-sites', dir, readMeta(dir)!, say, { keep });
/** The calls below the account, without its path. */
const calls = () => cloudflare.requests.map(({ method, path }) => `${method} ${path.split(`${ACCOUNT}/workers/`)[1]}`);
/**
 * The first PUT is the program, as the schedules follow it. The recorded content type holds the
 * boundary without which the form can't be parsed.
 */
const metadata = async () => {
  const { headers, body } = cloudflare.requests.find(({ method }) => method === 'PUT')!;
  const form = await new Response(body, { headers: { 'content-type': headers['content-type']! } }).formData();
  return (form.get('metadata') as File).text();
};
const served = async (path: string) => (await fetch(cloudflare.deployed.url + path)).text();

test('a bundle runs, and the next one brings only what has changed', async () => {
  const files: Files = {
    'public/_headers': '/a.txt\n  X-Rule: yes\n',
    'public/deep/_headers': 'a file like any other',
    'public/Photo.JPG': 'photo',
    'public/same.txt': 'a',
  };
  const say = vi.fn();
  await install(bundle('1.0.0', { files, multi: { vars: { TVR_MULTI: 1, TVR_INSTALL: 'pc' } } }), false, say);
  expect(say.mock.calls).toEqual([['assets'], ['assets', { done: 1, total: 1 }], ['program']]);
  expect(calls()).toEqual([
    'POST scripts/tvr-sites/assets-upload-session',
    'POST assets/upload',
    'PUT scripts/tvr-sites',
    'PUT scripts/tvr-sites/schedules',
  ]);
  const [, upload] = cloudflare.requests;
  // Four files are left once the top `_headers` is taken out, but `a.txt` from the fixture and
  // `same.txt` both hold "a" with the same extension. They share a hash, so three go up.
  expect(upload!.body.match(/filename=/g)).toHaveLength(3);
  // Batches are sent with the ticket of the upload session, not with the artist's token.
  expect(upload!.headers['authorization']).not.toContain(TOKEN);
  const sent = await metadata();
  expect(JSON.parse(sent)).toEqual({
    main_module: 'worker.js',
    compatibility_date: '2026-04-01',
    compatibility_flags: [],
    bindings: [
      { type: 'r2_bucket', name: 'BUCKET', bucket_name: 'tvr-sites' },
      { type: 'assets', name: 'ASSETS' },
      { type: 'plain_text', name: 'TVR_MULTI', text: '1' },
      { type: 'plain_text', name: 'TVR_INSTALL', text: 'pc' },
    ],
    assets: { jwt: expect.any(String), config: { _headers: files['public/_headers'] } },
  });

  // `deploy` doesn't switch the script's public address on, so the test does it before it fetches
  // anything.
  await cf(TOKEN, 'POST', `${SCRIPT}/subdomain`, { enabled: true, previews_enabled: false });
  expect((await fetch(`${cloudflare.deployed.url}/a.txt`)).headers.get('x-rule')).toBe('yes');
  expect(await served('/deep/_headers')).toBe(files['public/deep/_headers']);
  await fetch(`${cloudflare.deployed.url}/song`, { method: 'PUT', body: 'la la' });
  const script = cloudflare.space().scripts.get('tvr-sites')!;
  expect(script.crons).toEqual(['* * * * *']);
  // Put in from outside the bundle, so it can outlast the next install only through
  // `keep_bindings`.
  script.versions[0]!.secrets['SECRET'] = 'kept';

  cloudflare.requests.length = 0;
  await install(bundle('1.0.1', { files }));
  expect(calls()).not.toContain('POST assets/upload');
  expect(JSON.parse(await metadata())).toMatchObject({ keep_bindings: ['secret_text', 'secret_key'] });
  expect([await served('/api/version'), await served('/song'), await served('/secret')]).toEqual([
    '{"version":"1.0.1","multi":true,"via":"pc"}',
    'la la',
    'kept',
  ]);

  cloudflare.requests.length = 0;
  await install(bundle('1.0.2', { files: { ...files, 'public/same.txt': 'b' } }));
  // The second request is the batch; only `same.txt` has a new hash.
  expect(cloudflare.requests[1]!.body.match(/filename=/g)).toHaveLength(1);
  expect(await served('/same.txt')).toBe('b');
});

test('files are known by their content and the extension as it is written', async () => {
  const files = {
    'public/x.JPG': 'x',
    'public/x.jpg': 'x',
    'public/in/y.jpg': 'x',
    'public/x.mp3': 'x',
    'public/x': 'x',
  };
  const assets = await assetManifest(`${bundle('1.0.0', { files })}/public`);
  // The hash is taken over "eA==JPG" here and "eA==jpg" for the other, so the case of the
  // extension tells them apart, while the folder plays no part.
  const { hash: upper, ...rest } = assets.get('/x.JPG')!;
  expect(rest).toEqual({ size: 1, b64: 'eA==', type: 'image/jpeg' });
  expect(upper).toMatch(/^[0-9a-f]{32}$/);
  expect(upper).not.toBe(assets.get('/x.jpg')!.hash);
  expect(assets.get('/in/y.jpg')!.hash).toBe(assets.get('/x.jpg')!.hash);
  expect([assets.get('/x.mp3')!.type, assets.get('/x')!.type]).toEqual(Array(2).fill('application/octet-stream'));
});

// The last number is how many requests went out, the refused one included: session, batch,
// program, schedules. Nothing may follow the refusal.
test.each([
  ['a refused batch', { batchRefused: true }, 'cf_assets', 2],
  ['a refused program', { programRefused: true }, 'cf_10001', 3],
  ['refused schedules', { schedulesRefused: true }, 'cf_10102', 4],
])('%s ends the deployment', async (what, trouble, code, count) => {
  Object.assign(cloudflare.troubles, trouble);
  // Each row's text is different, so there is always a new file and the batch is really sent.
  const done = install(bundle('2.0.0', { files: { 'public/new.txt': what } }));
  await expect(done).rejects.toMatchObject({ code });
  expect(cloudflare.requests).toHaveLength(count);
  for (const name of Object.keys(trouble)) Object.assign(cloudflare.troubles, { [name]: undefined });
});

test('a token is looked at before it is used, and never told', async () => {
  // One character too short, one too long, and one of good length with a character that isn't
  // allowed. None of them may cause a request.
  for (const wrong of ['t'.repeat(29), 't'.repeat(81), `${'t'.repeat(40)}.`])
    await expect(accounts(wrong)).rejects.toMatchObject({ code: 'token_format' });
  expect(cloudflare.requests).toEqual([]);
  await expect(accounts('n'.repeat(30))).rejects.toMatchObject({ code: 'no_account' });
  await expect(accounts('u'.repeat(30))).rejects.toMatchObject({ code: 'cf_9109' });
  expect(await accounts(` ${TOKEN}\n`)).toEqual([{ id: ACCOUNT, name: 'My account' }]);

  cloudflare.answer('GET /client/v4/tell', {
    json: { success: false, errors: [{ code: 1, message: `Bad token ${TOKEN}` }] },
  });
  await expect(cf(TOKEN, 'GET', '/tell')).rejects.toMatchObject({ code: 'cf_1', detail: 'Bad token …' });
  // A body that isn't JSON has no error code, so the HTTP status takes its place.
  cloudflare.answer('GET /client/v4/tell', { status: 403, body: 'no' });
  await expect(cf(TOKEN, 'GET', '/tell')).rejects.toMatchObject({ code: 'cf_403' });
});
