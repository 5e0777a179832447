// How much of the free allowances the artist's Cloudflare account has used, measured with the token that the artist
// gave at setup, and the check of such a token.

import { ApiError, fail, json } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson } from '../common/json.ts';
import { isoTime, nowIso } from '../common/time.ts';
import type { AdminCall, Route } from '../routes.ts';
import { getJson, KEY } from '../store/objects.ts';
import type { AdminRecord } from './account.ts';

/** What an account may use without paying. */
const FREE: Readonly<Record<Meter, number>> = {
  r2_storage: 10_000_000_000,
  r2_class_a: 1_000_000,
  r2_class_b: 10_000_000,
  workers_requests: 100_000,
};

/** Storage operations that read; those that are neither here nor free count as writes. */
const CLASS_B = new Set([
  'HeadBucket',
  'HeadObject',
  'GetObject',
  'UsageSummary',
  'GetBucketEncryption',
  'GetBucketLocation',
  'GetBucketCors',
  'GetBucketLifecycleConfiguration',
]);
/**
 * These count towards neither meter. An operation found neither here nor in `CLASS_B`, even one
 * with no type at all, falls to class A.
 */
const UNCOUNTED = new Set(['DeleteObject', 'DeleteBucket', 'AbortMultipartUpload']);

const CF_API = 'https://api.cloudflare.com/client/v4';
/**
 * Limits each single call, including reading its body. `checkToken` makes two calls in a row, so
 * it can take twice as long.
 */
const CALL_MS = 8000;
/**
 * How long a result is reused: a good one for ten minutes, a failed one for only one, so that a
 * passing trouble is soon retried without a new call for every request.
 */
const GOOD_MS = 10 * 60_000;
const FAILED_MS = 60_000;
const DAY_MS = 24 * 60 * 60_000;
const TOKEN = /^[A-Za-z0-9_.-]{20,200}$/;
/**
 * Ids are written straight into the text of the GraphQL queries, between quotes. `checkToken` and
 * `accountsOf` let only this form through, so no id from them can end the quoted text.
 */
const ACCOUNT_ID = /^[0-9a-f]{32}$/;
/**
 * Held against the wording of a GraphQL error, to tell a token that lacks a right from a query
 * that failed for another reason.
 */
const NO_PERMISSION = /auth|permission|not authorized|access/i;

export type Account = { id: string; name: string };
export type TokenCheck =
  | { need_choice: true; accounts: Account[] }
  | {
      /**
       * Lets callers tell the two shapes apart by testing `need_choice` alone.
       */
      need_choice?: undefined;
      token: string;
      account: Account;
      accounts: Account[];
      /** The token names no account, so the given id was taken on trust. */
      manual: boolean;
    };
export type Meter = 'r2_storage' | 'r2_class_a' | 'r2_class_b' | 'workers_requests';
export type UsageItem = { used: number; limit: number; period: 'now' | 'month' | 'day' };
export type UsageItems = Record<Meter, UsageItem>;
export type Usage = {
  ok: boolean;
  at: string;
  items?: UsageItems;
  limits: Readonly<Record<Meter, number>>;
  error?: { code: string; params?: JsonObject };
  /** The last good measurement, when this one failed. */
  last?: { at: string; items: UsageItems };
};

// One account pays for everything that an instance serves, so this is no matter of a single site.
let memo: { at: number; usage: Usage } | null = null;

/**
 * Forgets only what this instance holds in memory. The stored measurement stays, and an unforced
 * call may still answer from it while it is younger than ten minutes.
 */
export function clearUsageMemo(): void {
  memo = null;
}

export const usageRoutes: Route<AdminCall>[] = [
  [
    'GET',
    '/api/admin/usage',
    async ({ env, admin, url }) => json(await getUsage(env, admin, url.searchParams.get('refresh') === '1')),
  ],
];

/** The usage as the artist sees it. Failures to measure are part of the answer, never an error of the request. */
export async function getUsage(
  env: Env,
  admin: Partial<AdminRecord>,
  force: boolean,
): Promise<Usage & { cached: boolean }> {
  // Memory is asked first and the bucket second; `force` passes over both as answers.
  if (!force && memo && Date.now() - memo.at < (memo.usage.ok ? GOOD_MS : FAILED_MS)) {
    return { ...memo.usage, cached: true };
  }
  const { data } = await getJson<Usage>(env, KEY.usage);
  // The stored result is read even when forced, because a failing measurement needs it for `last`.
  const stored = data?.ok && data.items ? { ...data, items: data.items } : null;
  // An unreadable time parses to NaN, which makes this comparison false and leads to a new
  // measurement.
  if (!force && stored && Date.now() - Date.parse(stored.at) < GOOD_MS) {
    // The memo takes over the time of the measurement, not the present one. A result stored eight
    // minutes ago is thus reused for two more minutes, not for ten.
    memo = { at: Date.parse(stored.at), usage: stored };
    return { ...stored, cached: true };
  }

  const usage = await measure(env, admin);
  // Added before the memo is set, so that cached failures carry the last good numbers too.
  if (!usage.ok && stored) usage.last = { at: stored.at, items: stored.items };
  memo = { at: Date.now(), usage };
  // Only good results are written; a failure would otherwise overwrite the numbers that `last` is
  // taken from.
  if (usage.ok) {
    await env.BUCKET.put(KEY.usage, JSON.stringify(usage), { httpMetadata: { contentType: 'application/json' } });
  }
  return { ...usage, cached: false };
}

async function measure(env: Env, { cf }: Partial<AdminRecord>): Promise<Usage> {
  try {
    // Thrown inside the `try` on purpose: the missing token becomes a result with an error code,
    // like the failures of the calls.
    if (!cf?.token || !cf.account_id) fail(400, 'err.cf.no_token');
    const items = await fetchUsage(env, cf.token, cf.account_id);
    return { ok: true, at: nowIso(), items, limits: FREE };
  } catch (error) {
    // Anything that isn't an `ApiError` has no code to show and is reported as unreachable.
    const { code, params } = error instanceof ApiError ? error : new ApiError(502, 'err.cf.unreachable');
    return { ok: false, at: nowIso(), limits: FREE, error: params ? { code, params } : { code } };
  }
}

export async function fetchUsage(env: Env, token: string, accountId: string): Promise<UsageItems> {
  const now = new Date();
  // Both periods begin at UTC midnight, whatever the artist's time zone. At 10:30 UTC on the 15th,
  // the day covers ten and a half hours and the month reaches back to the 1st.
  const day = Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate());
  const month = Date.UTC(now.getUTCFullYear(), now.getUTCMonth());
  const since = (from: number) =>
    `limit: 10000, filter: {datetime_geq: "${isoTime(from)}", datetime_leq: "${isoTime(now)}"}`;
  // All three datasets come in one call, under the short names `w`, `ops` and `st`. Storage is a
  // level and not a sum, so its window of two days only has to be wide enough to hold a recent
  // sample of each bucket.
  const account = await gql(
    env,
    token,
    `{ viewer { accounts(filter: {accountTag: "${accountId}"}) {
      w: workersInvocationsAdaptive(${since(day)}) { sum { requests } }
      ops: r2OperationsAdaptiveGroups(${since(month)}) { sum { requests } dimensions { actionType } }
      st: r2StorageAdaptiveGroups(${since(now.getTime() - 2 * DAY_MS)}, orderBy: [datetime_DESC]) {
        max { payloadSize metadataSize } dimensions { datetime bucketName }
      }
    } } }`,
  );

  const operations = { a: 0, b: 0 };
  for (const row of rows(account.ops)) {
    const type = String(part(row, 'dimensions').actionType);
    if (!UNCOUNTED.has(type)) operations[CLASS_B.has(type) ? 'b' : 'a'] += amount(part(row, 'sum').requests);
  }
  return {
    r2_storage: item('r2_storage', storedBytes(rows(account.st)), 'now'),
    r2_class_a: item('r2_class_a', operations.a, 'month'),
    r2_class_b: item('r2_class_b', operations.b, 'month'),
    workers_requests: item(
      'workers_requests',
      rows(account.w).reduce((all, row) => all + amount(part(row, 'sum').requests), 0),
      'day',
    ),
  };
}

/** The latest sample of every bucket, added up. */
function storedBytes(samples: JsonObject[]): number {
  const latest = new Map<string, { at: string; bytes: number }>();
  for (const sample of samples) {
    const { datetime, bucketName } = part(sample, 'dimensions');
    const { payloadSize, metadataSize } = part(sample, 'max');
    const at = String(datetime);
    const known = latest.get(String(bucketName));
    // Times are compared as texts, which works as long as they share one ISO format. Of two
    // samples with the same time, the first one stays.
    if (!known || known.at < at) {
      latest.set(String(bucketName), { at, bytes: amount(payloadSize) + amount(metadataSize) });
    }
  }
  return [...latest.values()].reduce((all, { bytes }) => all + bytes, 0);
}

const item = (meter: Meter, used: number, period: UsageItem['period']): UsageItem => ({
  used,
  limit: FREE[meter],
  period,
});
/**
 * These three helpers read an answer whose shape isn't guaranteed. What is missing or of the wrong
 * type becomes an empty list, an empty object or 0, so a dataset that is absent counts as no use
 * instead of throwing.
 */
const rows = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isObject) : []);
const part = (row: JsonObject, name: string): JsonObject => (isObject(row[name]) ? row[name] : {});
const amount = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

/** Finds the account that a token belongs to and makes sure that the token may read its usage. */
export async function checkToken(env: Env, givenToken: unknown, givenAccount: unknown): Promise<TokenCheck> {
  // Anything but a text becomes empty and fails the format check, so it gets the same error as a
  // mistyped token.
  const token = typeof givenToken === 'string' ? givenToken.trim() : '';
  if (!TOKEN.test(token)) fail(400, 'err.cf.token_format');
  const id = typeof givenAccount === 'string' ? givenAccount.trim().toLowerCase() : '';
  if (id && !ACCOUNT_ID.test(id)) fail(400, 'err.cf.account_id_format');

  const accounts = await accountsOf(env, token);
  // With several accounts the choice is the artist's, and nothing is probed until he has made it.
  if (accounts.length > 1 && !id) return { need_choice: true, accounts };
  // A token that is limited to one account need not be allowed to list it.
  const manual = accounts.length === 0;
  // The given id is used unconfirmed, with an empty name, only when the token lists no account. If
  // there is no id either, the next line refuses.
  const account = accounts.find((one) => one.id === id) ?? accounts[0] ?? { id, name: '' };
  if (!account.id) fail(400, 'err.cf.no_account');

  try {
    await probe(env, token, account.id);
  } catch (error) {
    // With an unlisted account the typed id is the likely cause of a refusal, so the error points
    // to it. Other failures, such as an unreachable API, pass unchanged.
    const refused = error instanceof ApiError && error.code === 'err.cf.permission';
    if (manual && refused) fail(400, 'err.cf.account_id_wrong');
    throw error;
  }
  return { token, account, accounts, manual };
}

/**
 * Asks for at most one row of the last hour and ignores it. What matters is whether `gql` throws;
 * an account without any traffic passes.
 */
async function probe(env: Env, token: string, accountId: string): Promise<void> {
  const now = Date.now();
  const hour = `datetime_geq: "${isoTime(now - DAY_MS / 24)}", datetime_leq: "${isoTime(now)}"`;
  await gql(
    env,
    token,
    `{ viewer { accounts(filter: {accountTag: "${accountId}"}) {
      workersInvocationsAdaptive(limit: 1, filter: {${hour}}) { sum { requests } }
    } } }`,
  );
}

/**
 * Reads a single page of up to 50 accounts. Entries without a well-formed id are dropped, and
 * names are cut to 80 characters.
 */
export async function accountsOf(env: Env, token: string): Promise<Account[]> {
  const answer = await cfFetch(env, token, '/accounts?per_page=50');
  if (answer.success === false) fail(400, 'err.cf.token_invalid');
  return rows(answer.result).flatMap(({ id, name }) =>
    typeof id === 'string' && ACCOUNT_ID.test(id) ? [{ id, name: String(name ?? '').slice(0, 80) }] : [],
  );
}

/** The one account that a query of the analytics is about. */
export async function gql(env: Env, token: string, query: string): Promise<JsonObject> {
  const answer = await cfFetch(env, token, '/graphql', { query });
  // GraphQL can report errors in an answer with status 200, which `cfFetch` lets through, so they
  // have to be looked for here. Only the first message counts, cut to 120 characters.
  const errors = Array.isArray(answer.errors) ? answer.errors : [];
  if (errors.length > 0) {
    const message = String(isObject(errors[0]) ? (errors[0].message ?? '') : '').slice(0, 120);
    if (NO_PERMISSION.test(message)) fail(400, 'err.cf.permission');
    fail(502, 'err.cf.query_failed', { message });
  }
  // An answer without errors but also without the account is treated as a missing permission.
  return rows(part(part(answer, 'data'), 'viewer').accounts)[0] ?? fail(400, 'err.cf.permission');
}

/**
 * Every call to Cloudflare goes through here: a POST when there is a body, otherwise a GET. It
 * returns a JSON object or throws an `ApiError`.
 */
export async function cfFetch(env: Env, token: string, path: string, body?: JsonObject): Promise<JsonObject> {
  const base = (env.TVR_CF_API_BASE || CF_API).replace(/\/+$/, '');
  let status: number;
  let answer: unknown;
  try {
    const response = await fetch(base + path, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', accept: 'application/json' },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(CALL_MS),
    });
    status = response.status;
    answer = parseJson(await response.text());
  } catch {
    // Covers a failed connection, a timeout and a body that breaks off; none of them has a status
    // to report.
    fail(502, 'err.cf.unreachable');
  }
  // Has to come before the general check, which would report a refused token as an unreachable
  // API.
  if (status === 401 || status === 403) fail(400, 'err.cf.token_invalid');
  // A 200 whose body is no JSON object ends here as well, with 200 as its `status`.
  if (status < 200 || status > 299 || !isObject(answer)) fail(502, 'err.cf.unreachable', { status });
  return answer;
}
