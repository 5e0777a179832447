/*
 * Checks the imitated Cloudflare over real HTTP. Each test gets a newly started server with one
 * account and two tokens, so nothing carries over between tests. `usage` builds a query for an
 * account, `ask` sends it with a token, and the tests compare the status or the JSON that comes
 * back. The measurements are chosen so that a mistake in filtering, summing or sorting changes the
 * expected rows.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { account, type Cloudflare, startCloudflare } from './index.ts';

/**
 * Account ids must be 32 hexadecimal digits to fit the routes.
 */
const ID = 'a'.repeat(32);
let cloudflare: Cloudflare;
beforeEach(async () => {
  // Rows without a time count as measured at the end of the range asked for, so the test doesn't
  // depend on today's date. The two GetObject rows add up to 5050, while the 999 lie one second
  // before the range and must stay out.
  cloudflare = await startCloudflare({
    accounts: [
      account({
        id: ID,
        r2OperationsAdaptiveGroups: [
          { actionType: 'GetObject', requests: 5000 },
          { actionType: 'GetObject', requests: 50 },
          { actionType: 'PutObject', requests: 70 },
          { actionType: 'PutObject', requests: 999, datetime: '2026-02-28T23:59:59Z' },
        ],
        r2StorageAdaptiveGroups: [
          { bucketName: 'one', payloadSize: 9, metadataSize: 1, datetime: '2026-03-01T00:00:00Z' },
          { bucketName: 'one', payloadSize: 3, metadataSize: 2, datetime: '2026-03-02T00:00:00Z' },
        ],
      }),
    ],
    tokens: { all: { accounts: [ID] }, blind: { accounts: [ID], lists: false, analytics: false } },
  });
});
afterEach(() => cloudflare.close());

const ask = async (path: string, token: string, query?: string) => {
  const answer = await fetch(cloudflare.api + path, {
    method: query ? 'POST' : 'GET',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: query && JSON.stringify({ query }),
  });
  // biome-ignore lint/suspicious/noExplicitAny: the test looks at what comes
  return { status: answer.status, json: (await answer.json()) as any };
};
const range = 'filter: {datetime_geq: "2026-03-01T00:00:00Z", datetime_leq: "2026-03-02T12:00:00Z"}';
/**
 * Asking for `datetime` keeps the two storage rows apart; by `bucketName` alone they would merge
 * into one with the maxima 9 and 2. The descending order turns round the order in which they were
 * given.
 */
const usage = (id: string) => `{ viewer { accounts(filter: {accountTag: "${id}"}) {
  ops: r2OperationsAdaptiveGroups(limit: 10000, ${range}) { sum { requests } dimensions { actionType } }
  st: r2StorageAdaptiveGroups(limit: 10000, ${range}, orderBy: [datetime_DESC]) {
    max { payloadSize metadataSize } dimensions { datetime bucketName } } } } }`;

it('shows a token its accounts', async () => {
  expect((await ask('/accounts?per_page=50', 'all')).json.result).toMatchObject([{ id: ID }]);
  // A token that can't list accounts gets an empty list, not a refusal; only an unknown token is
  // refused.
  expect((await ask('/accounts?per_page=50', 'blind')).json.result).toEqual([]);
  expect((await ask('/accounts?per_page=50', 'unknown')).status).toBe(403);
});

it('answers what was asked, summed by the dimensions and within the time', async () => {
  const { json } = await ask('/graphql', 'all', usage(ID));
  expect(json.data.viewer.accounts).toEqual([
    {
      ops: [
        { sum: { requests: 5050 }, dimensions: { actionType: 'GetObject' } },
        { sum: { requests: 70 }, dimensions: { actionType: 'PutObject' } },
      ],
      st: [
        {
          max: { payloadSize: 3, metadataSize: 2 },
          dimensions: { datetime: '2026-03-02T00:00:00Z', bucketName: 'one' },
        },
        {
          max: { payloadSize: 9, metadataSize: 1 },
          dimensions: { datetime: '2026-03-01T00:00:00Z', bucketName: 'one' },
        },
      ],
    },
  ]);
});

// The table is built before any server runs, so it may call `usage` but not read `cloudflare`.
// Cutting off the last brace makes the broken query.
it.each([
  ['another account', 'all', usage('b'.repeat(32)), /not authorized/],
  ['a token without the right', 'blind', usage(ID), /not authorized/],
  ['an unknown field', 'all', usage(ID).replace('r2StorageAdaptiveGroups', 'r2Storage'), /unknown field/],
  ['a broken query', 'all', usage(ID).slice(0, -1), /Syntax error/],
])('refuses %s', async (_what, token, query, message) => {
  const { json } = await ask('/graphql', token, query);
  // Errors of a query arrive in the body. One bad field leaves no data at all, even when the other
  // field could be answered.
  expect(json).toMatchObject({ data: null, errors: [{ message: expect.stringMatching(message) }] });
});
