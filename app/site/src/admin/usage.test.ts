/*
 * Starts one site with local servers for the service and for Cloudflare's API, and drives it
 * through HTTP calls to check tokens, set the site up and measure usage. The cases share that
 * site, one client and the Cloudflare data, so their order matters. The token checks run before
 * there is an admin, the second test completes the setup, and the last one measures with the token
 * stored there. It also changes the Cloudflare data and answers while it runs, to tell remembered
 * results from fresh ones.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { account, type Cloudflare, startCloudflare } from '../../../../local/cloudflare/index.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';

const INSTALL_TOKEN = 'i'.repeat(32);
const [A, B] = ['a'.repeat(32), 'b'.repeat(32)];
const GB = 1_000_000_000;
const yesterday = new Date(Date.now() - 20 * 3_600_000).toISOString();

let service: Service;
let cloudflare: Cloudflare;
let site: Site;
let artist: Client;

beforeAll(async () => {
  // Expected sums: 1200 + 300 = 1500 requests, 5000 + 50 = 5050 reads and 70 + 5 = 75 writes,
  // while the 999 deletions count nowhere. Storage takes the newest sample of each bucket, (3 GB -
  // 7) + 7 and 4 GB, so 7 GB. The older sample comes first in one bucket and last in the other,
  // which shows that the order of rows is irrelevant.
  const used = account({
    id: A,
    name: 'First',
    workersInvocationsAdaptive: [{ requests: 1200 }, { requests: 300 }],
    r2OperationsAdaptiveGroups: [
      { actionType: 'GetObject', requests: 5000 },
      { actionType: 'HeadObject', requests: 50 },
      { actionType: 'PutObject', requests: 70 },
      { actionType: 'ListObjects', requests: 5 },
      { actionType: 'DeleteObject', requests: 999 },
    ],
    r2StorageAdaptiveGroups: [
      { bucketName: 'one', payloadSize: 9 * GB, metadataSize: 0, datetime: yesterday },
      { bucketName: 'one', payloadSize: 3 * GB - 7, metadataSize: 7 },
      { bucketName: 'two', payloadSize: 4 * GB, metadataSize: 0 },
      { bucketName: 'two', payloadSize: 8 * GB, metadataSize: 0, datetime: yesterday },
    ],
  });
  // The shortest name here has exactly the 20 characters that a token needs at least; the first
  // case below drops one of them.
  const tokens = {
    token_of_one_account: { accounts: [A] },
    token_of_two_accounts: { accounts: [A, B] },
    token_that_lists_nothing: { accounts: [A], lists: false },
    token_that_measures_nothing: { accounts: [A], analytics: false },
  };
  const accounts = [used, account({ id: B, name: 'Second' })];
  [service, cloudflare] = await Promise.all([startService(), startCloudflare({ accounts, tokens })]);
  // The site needs the addresses of both servers, so it can't start alongside them. The slash at
  // the end of the Cloudflare address is deliberate: `cfFetch` has to strip it.
  site = await startSite({
    env: { TVR_API_BASE: service.api, TVR_CF_API_BASE: `${cloudflare.api}/`, TVR_ADMIN_TOKEN: INSTALL_TOKEN },
  });
  artist = site.client();
});
// The optional calls let the cleanup run even when `beforeAll` failed before it assigned all
// three.
afterAll(() => Promise.all([site?.stop(), service?.close(), cloudflare?.close()]));

const first = { id: A, name: 'First' };
const second = { id: B, name: 'Second' };
// A text is the expected error code, an object the rest of a good answer. The same refused query
// reads differently by case: a token that lists no account blames the typed id, one that lists its
// account lacks the permission.
test.each<[token: string, account: string | undefined, status: number, answer: string | object]>([
  ['token_of_one_accoun', undefined, 400, 'err.cf.token_format'],
  ['token of one account', undefined, 400, 'err.cf.token_format'],
  ['token_that_nobody_made', undefined, 400, 'err.cf.token_invalid'],
  ['token_of_one_account', 'first', 400, 'err.cf.account_id_format'],
  [' token_of_one_account ', undefined, 200, { account: first, accounts: [first] }],
  ['token_of_two_accounts', undefined, 200, { need_choice: true, accounts: [first, second] }],
  ['token_of_two_accounts', B.toUpperCase(), 200, { account: second, accounts: [first, second] }],
  ['token_that_lists_nothing', undefined, 400, 'err.cf.no_account'],
  ['token_that_lists_nothing', A, 200, { account: { id: A, name: '' }, accounts: [] }],
  ['token_that_lists_nothing', B, 400, 'err.cf.account_id_wrong'],
  ['token_that_measures_nothing', undefined, 400, 'err.cf.permission'],
])('the token "%s" with the account %s answers %i', async (token, account_id, status, expected) => {
  const answer = await artist.ask('POST', '/api/setup/token-check', { token, account_id });
  expect(answer.status).toBe(status);
  // `toEqual` also rejects additional members, so the answer must not hand back the token itself.
  if (typeof expected === 'string') expect(answer.json.error.code).toBe(expected);
  else expect(answer.json).toEqual({ ok: true, ...expected });
});

test('a site with an install token is set up only with it', async () => {
  expect((await artist.get('/api/auth/status')).json.legacy_token_required).toBe(true);
  const setup = (legacy_token?: string) =>
    artist.ask('POST', '/api/setup', {
      email: 'mia@example.com',
      password: 'abc123',
      cf_token: 'token_of_one_account',
      legacy_token,
    });
  // One attempt leaves the token out, the other has the right length but the wrong letters.
  for (const wrong of [undefined, 'j'.repeat(32)]) {
    const answer = await setup(wrong);
    expect([answer.status, answer.json.error.code]).toEqual([401, 'err.setup.legacy_token']);
  }
  // This has to come before the successful setup, while no Cloudflare token is stored. The missing
  // token shows inside the answer, and the limits are there all the same.
  const before = await site.client({ headers: { authorization: `Bearer ${INSTALL_TOKEN}` } }).get('/api/admin/usage');
  expect(before.json).toMatchObject({ ok: false, error: { code: 'err.cf.no_token' }, limits: { r2_storage: 10 * GB } });
  expect(before.json.items).toBeUndefined();
  expect((await setup(` ${INSTALL_TOKEN} `)).status).toBe(201);
});

test('the use of the account is measured, remembered, and kept when measuring fails', async () => {
  const usage = async (query = '') => {
    const answer = await artist.get(`/api/admin/usage${query}`);
    expect(answer.status).toBe(200);
    return answer.json;
  };
  const measured = await usage();
  expect(measured).toMatchObject({ ok: true, cached: false });
  expect(measured.items).toEqual({
    r2_storage: { used: 7 * GB, limit: 10 * GB, period: 'now' },
    r2_class_a: { used: 75, limit: 1_000_000, period: 'month' },
    r2_class_b: { used: 5050, limit: 10_000_000, period: 'month' },
    workers_requests: { used: 1500, limit: 100_000, period: 'day' },
  });

  cloudflare.accounts[0]!.workersInvocationsAdaptive.push({ requests: 500 });
  // The 500 added requests stay unseen, because the first result is younger than ten minutes. Only
  // the forced call finds 1500 + 500 = 2000.
  expect(await usage()).toEqual({ ...measured, cached: true });
  const renewed = await usage('?refresh=1');
  expect([renewed.cached, renewed.items.workers_requests.used]).toEqual([false, 2000]);

  // Every failure below has to carry this same measurement, since a failed one never replaces the
  // stored good one.
  const last = { at: renewed.at, items: renewed.items };
  for (const [trouble, error] of [
    [
      { status: 500, json: {} },
      { code: 'err.cf.unreachable', params: { status: 500 } },
    ],
    [
      { status: 200, body: 'no JSON' },
      { code: 'err.cf.unreachable', params: { status: 200 } },
    ],
    [
      { json: { errors: [{ message: 'too many rows' }] } },
      { code: 'err.cf.query_failed', params: { message: 'too many rows' } },
    ],
    [{ status: 403, json: {} }, { code: 'err.cf.token_invalid' }],
  ] as const) {
    // The replaced answer holds until `recover` is called, so each round meets just its own
    // trouble.
    const recover = cloudflare.answer('/client/v4/graphql', trouble);
    expect(await usage('?refresh=1')).toEqual({
      ok: false,
      at: expect.any(String),
      limits: renewed.limits,
      error,
      last,
      cached: false,
    });
    recover();
  }
  // What is remembered here is the last failure, which also counts as cached for a minute. The
  // forced call then gets through again.
  expect((await usage()).cached).toBe(true);
  expect((await usage('?refresh=1')).ok).toBe(true);
});
