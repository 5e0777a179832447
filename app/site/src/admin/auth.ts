// The one admin account of a deployment: its setup, its sessions, and who may pass. A session is nothing but a signed
// expiry time that the client carries, so nothing is stored for it and a new password ends them all.
import {
  charLen,
  type Env,
  fail,
  getJson,
  hex,
  hmacHex,
  type JsonObject,
  json,
  KEY,
  nowIso,
  randomHex,
  readJson,
  safeEqual,
  sha256Hex,
} from '../common.ts';
import { openServiceToken, openToken, splitToken } from '../service/tvr.ts';
import { checkToken, clearUsageMemo } from './usage.ts';

const MEMO_MS = 30_000;
const KEPT_SECONDS = 30 * 24 * 3600;
const SHORT_SECONDS = 12 * 3600;
const PASS_SECONDS = 600;
const HOP_SECONDS = 60;
const MAX_FAILURES = 5;
const LOCK_MS = 15 * 60_000;
const PASSWORD_MIN = 6;
const PASSWORD_MAX = 200;
const HASH_ROUNDS = 20_000;
/** A shorter token in the deployment's settings is too weak to count. */
const ADMIN_TOKEN_MIN = 32;

const EMAIL = /^[^\s@<>"']{1,64}@[^\s@<>"']{1,190}\.[A-Za-z]{2,}$/;
const SESSION = /^([0-9]{9,12})\.([0-9a-f]{64})$/;
const PASS_NONCE = /^[0-9a-f]{16,64}$/;
const HOP_NONCE = /^[0-9a-f]{24}$/;

/** `tvr_li` only tells the scripts of the visitor page that asking for the login state is worth it. */
const COOKIES = {
  tvr_s: 'Path=/; HttpOnly; Secure; SameSite=Strict',
  tvr_li: 'Path=/; Secure; SameSite=Lax',
};

export type AdminRecord = {
  v: 1;
  email: string;
  pw: PasswordHash;
  session_key: string;
  cf: CfAccount;
  created_at: string;
  updated_at: string;
};
export type PasswordHash = { alg: string; iter: number; salt: string; hash: string };
export type CfAccount = { token: string; account_id: string; account_name: string };
export type AdminMemo = { at: number; data: AdminRecord | null; etag: string | null };
export type AccountInfo = {
  email: string;
  cf_account: string | null;
  cf_set: boolean;
  cf_hint: string | null;
  r2_account: null;
};
/** Work that starts once the account exists. */
export type AuthHooks = { afterSetup(env: Env, ctx: ExecutionContext, url: URL): Promise<unknown> };

// The account record

let memo: AdminMemo | null = null;

/** The account, from memory when it was read in the last 30 seconds and `fresh` is not asked for. */
export async function loadAdmin(env: Env, fresh = false): Promise<AdminMemo> {
  const before = memo;
  if (!fresh && before && Date.now() - before.at < MEMO_MS) return before;
  const { data, etag } = await getJson<AdminRecord>(env, KEY.admin);
  const read = { at: Date.now(), data: data?.email && data.pw ? data : null, etag };
  // What was saved while we read is newer than what we read.
  if (memo === before) memo = read;
  return read;
}

/** Stores the account if it is still as it was read; without an etag, only if there is none yet. */
export async function saveAdmin(env: Env, record: AdminRecord, etag: string | null): Promise<void> {
  const data = { ...record, updated_at: nowIso() };
  const put = await env.BUCKET.put(KEY.admin, JSON.stringify(data), {
    httpMetadata: { contentType: 'application/json' },
    onlyIf: etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' },
  });
  if (!put) fail(409, 'err.setup.done');
  memo = { at: Date.now(), data, etag: put.etag };
}

/** The account as the artist may see it: of the Cloudflare token only enough to recognise it. */
export function accountInfo(record: Partial<AdminRecord> | null): AccountInfo | null {
  if (!record?.email) return null;
  const { token, account_id, account_name } = record.cf ?? {};
  return {
    email: record.email,
    cf_account: account_name || account_id || null,
    cf_set: Boolean(token),
    cf_hint: tokenHint(token),
    r2_account: null,
  };
}

function tokenHint(token: unknown): string | null {
  if (typeof token !== 'string' || token.length < 16) return null;
  const kind = /^[A-Za-z]{2,6}_/.exec(token)?.[0] ?? '';
  return `${kind}${'•'.repeat(8)}${token.slice(-6)}`;
}

// Who may pass

/** Every admin route starts with this. The record is empty when only the token of the deployment's settings counts. */
export async function requireAdmin(request: Request, env: Env): Promise<Partial<AdminRecord>> {
  if (request.method !== 'GET' && request.method !== 'HEAD') sameOrigin(request);
  const { data, signedIn } = await whoAsks(request, env);
  if (data && signedIn) return data;
  const given = (request.headers.get('authorization') ?? '').replace(/^bearer\s+/i, '');
  const token = adminToken(env);
  if (token && given && (await safeEqual(given, token))) return data ?? {};
  fail(401, data ? 'err.auth.required' : 'err.auth.no_admin');
}

/** The account and whether the request carries a session of it. */
async function whoAsks(request: Request, env: Env): Promise<{ data: AdminRecord | null; signedIn: boolean }> {
  let { data } = await loadAdmin(env);
  let signedIn = data !== null && (await sessionValid(request, data));
  if (!signedIn && SESSION.test(presented(request))) {
    // The account may be new, or its password changed, through another instance.
    data = (await loadAdmin(env, true)).data;
    signedIn = data !== null && (await sessionValid(request, data));
  }
  return { data, signedIn };
}

export async function sessionValid(request: Request, record: AdminRecord): Promise<boolean> {
  return (await sessionExpiry(request, record)) !== null;
}

/** When the request's session ends, or nothing when it has no valid one. */
async function sessionExpiry(request: Request, record: AdminRecord): Promise<number | null> {
  const [, expiry, signature] = SESSION.exec(presented(request)) ?? [];
  if (!expiry || !signature || Number(expiry) < nowSeconds()) return null;
  return (await safeEqual(await hmacHex(record.session_key, `sess:${expiry}`), signature)) ? Number(expiry) : null;
}

/** The session value of the request. The header is for clients without cookies and counts only without one. */
function presented(request: Request): string {
  return cookieOf(request, 'tvr_s') || request.headers.get('x-tvr-session') || '';
}

export function cookieOf(request: Request, name: string): string {
  for (const pair of (request.headers.get('cookie') ?? '').split(';')) {
    const text = pair.trimStart();
    if (text.startsWith(`${name}=`)) return text.slice(name.length + 1);
  }
  return '';
}

/** Other sites' pages must not act in the artist's name. */
function sameOrigin(request: Request): void {
  const origin = request.headers.get('origin');
  if (origin !== null && origin !== new URL(request.url).origin) fail(403, 'err.auth.origin');
}

function adminToken(env: Env): string {
  const token = env.TVR_ADMIN_TOKEN ?? '';
  return token.length >= ADMIN_TOKEN_MIN ? token : '';
}

const nowSeconds = () => Math.floor(Date.now() / 1000);

// Sessions and their cookies

async function sessionUntil(record: AdminRecord, expiry: number): Promise<string> {
  return `${expiry}.${await hmacHex(record.session_key, `sess:${expiry}`)}`;
}

function newSession(record: AdminRecord, keep: boolean): Promise<string> {
  return sessionUntil(record, nowSeconds() + (keep ? KEPT_SECONDS : SHORT_SECONDS));
}

/** The cookie of a new session; one that is not kept ends with the browser. */
export async function makeCookie(record: AdminRecord, keep = true): Promise<string> {
  return cookie('tvr_s', await newSession(record, keep), keep ? KEPT_SECONDS : undefined);
}

function cookie(name: keyof typeof COOKIES, value: string, maxAge?: number): string {
  return `${name}=${value}; ${COOKIES[name]}${maxAge === undefined ? '' : `; Max-Age=${maxAge}`}`;
}

function withCookies(answer: Response, ...cookies: string[]): Response {
  for (const one of cookies) answer.headers.append('set-cookie', one);
  return answer;
}

/** Answers a successful login. A desktop client keeps no cookies and gets the session itself. */
async function signIn(request: Request, record: AdminRecord, keep: boolean, answer: JsonObject): Promise<Response> {
  const session = await newSession(record, keep);
  const desktop = request.headers.get('x-tvr-client') === 'pc';
  const maxAge = keep ? KEPT_SECONDS : undefined;
  return withCookies(
    json({ ok: true, ...answer, ...(desktop ? { session } : {}) }),
    cookie('tvr_s', session, maxAge),
    cookie('tvr_li', '1', maxAge),
  );
}

// The routes

/** Answers the account routes, and nothing for any other request. */
export async function authFetch(
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  url: URL,
  hooks: AuthHooks,
): Promise<Response | null> {
  switch (`${request.method} ${url.pathname}`) {
    case 'GET /api/auth/status':
      return status(request, env);
    case 'POST /api/setup/token-check':
      return tokenCheck(request, env);
    case 'POST /api/setup':
      return setup(request, env, ctx, url, hooks);
    case 'POST /api/auth/login':
      return login(request, env);
    case 'POST /api/auth/pass':
      return pass(request, env);
    case 'POST /api/auth/logout':
      return withCookies(json({ ok: true }), cookie('tvr_s', '', 0), cookie('tvr_li', '', 0));
    case 'POST /api/admin/account':
      return account(request, env);
    default:
      return null;
  }
}

async function status(request: Request, env: Env): Promise<Response> {
  const { data } = await loadAdmin(env, true);
  const signedIn = data !== null && (await sessionValid(request, data));
  return json({
    ok: true,
    admin_exists: data !== null,
    logged_in: signedIn,
    legacy_token_required: data === null && adminToken(env) !== '',
    ...(signedIn ? { email: data.email, multi: String(env.TVR_MULTI) === '1' || undefined } : {}),
  });
}

async function tokenCheck(request: Request, env: Env): Promise<Response> {
  const { data, signedIn } = await whoAsks(request, env);
  if (data && !signedIn) fail(401, 'err.auth.required');
  const body = await readJson(request, 4096);
  const found = await checkToken(env, body.token, body.account_id);
  if (found.need_choice) return json({ ok: true, ...found });
  return json({ ok: true, account: found.account, accounts: found.accounts });
}

async function setup(request: Request, env: Env, ctx: ExecutionContext, url: URL, hooks: AuthHooks): Promise<Response> {
  sameOrigin(request);
  const { data, etag } = await loadAdmin(env, true);
  if (data) fail(409, 'err.setup.done');
  const body = await readJson(request, 8192);
  const token = adminToken(env);
  const given = typeof body.legacy_token === 'string' ? body.legacy_token.trim() : '';
  if (token && !(await safeEqual(given, token))) fail(401, 'err.setup.legacy_token');

  const email = vEmail(body.email);
  const password = vPassword(body.password);
  if (body.password2 !== undefined && body.password2 !== password) fail(400, 'err.setup.password_mismatch');
  const now = nowIso();
  const record: AdminRecord = {
    v: 1,
    email,
    pw: await hashPassword(password),
    session_key: randomHex(32),
    cf: await cfAccount(env, body.cf_token, body.account_id),
    created_at: now,
    updated_at: now,
  };
  await saveAdmin(env, record, etag);
  clearUsageMemo();
  ctx.waitUntil(hooks.afterSetup(env, ctx, url).catch((error) => console.error('after setup', error)));
  return withCookies(json({ ok: true, email }, 201), await makeCookie(record), cookie('tvr_li', '1', KEPT_SECONDS));
}

async function cfAccount(env: Env, givenToken: unknown, accountId: unknown): Promise<CfAccount> {
  const found = await checkToken(env, givenToken, accountId);
  if (found.need_choice) fail(400, 'err.cf.choose_account');
  return { token: found.token, account_id: found.account.id, account_name: found.account.name };
}

async function login(request: Request, env: Env): Promise<Response> {
  sameOrigin(request);
  const lockOut = await lockOutOf(request, env);
  const body = await readJson(request, 4096);
  const { data } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const email = typeof body.email === 'string' ? body.email.trim().toLowerCase() : '';
  // Hashed for a wrong address too, or the time of the answer would tell which address is the right one.
  const passwordFits = await passwordMatches(body.password, data.pw);
  if (!passwordFits || email !== data.email.toLowerCase()) await addFailure(env, lockOut, 'err.auth.wrong_login');
  if (lockOut.fails > 0) await env.BUCKET.delete(lockOut.key);
  const keep = body.keep === undefined || Boolean(body.keep);
  return signIn(request, data, keep, { email: data.email });
}

/** Signs in with a pass that the service gave the artist: good once, and only for some minutes. */
async function pass(request: Request, env: Env): Promise<Response> {
  sameOrigin(request);
  const { token } = await readJson(request, 4096);
  const split = splitToken(token, 800) ?? fail(400, 'err.auth.pass_invalid');
  const { data } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const said = await openServiceToken(env, split, 'adminpass');
  if (!said || typeof said.n !== 'string' || !PASS_NONCE.test(said.n)) fail(401, 'err.auth.pass_invalid');
  const left = Number(said.e) - nowSeconds();
  if (!(left > 0 && left <= PASS_SECONDS)) fail(401, 'err.auth.pass_expired');
  await useOnce(env, said.n, Number(said.e));
  const keep = Boolean(said.k);
  return signIn(request, data, keep, { email: data.email, keep });
}

async function account(request: Request, env: Env): Promise<Response> {
  await requireAdmin(request, env);
  const { data, etag } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const lockOut = await lockOutOf(request, env);
  const body = await readJson(request, 8192);
  const newEmail = body.email ?? '';
  const newPassword = body.new_password ?? '';

  const onlyToken = Boolean(body.cf_token) && newPassword === '' && newEmail === '';
  if (!onlyToken && !(await passwordMatches(body.current_password, data.pw))) {
    await addFailure(env, lockOut, 'err.auth.wrong_password');
  }

  const record = { ...data };
  if (newEmail !== '') record.email = vEmail(newEmail);
  if (newPassword !== '') {
    if (body.new_password2 !== undefined && body.new_password2 !== newPassword) {
      fail(400, 'err.setup.password_mismatch');
    }
    record.pw = await hashPassword(vPassword(newPassword));
    record.session_key = randomHex(32);
  }
  if (body.cf_token !== undefined) {
    record.cf = await cfAccount(env, body.cf_token, body.account_id);
    clearUsageMemo();
  }
  await saveAdmin(env, record, etag);
  const answer = json({ ok: true, email: record.email });
  return newPassword === '' ? answer : withCookies(answer, await makeCookie(record));
}

// E-mail address and password

export function vEmail(value: unknown): string {
  const email = typeof value === 'string' ? value.trim() : '';
  return email.length <= 254 && EMAIL.test(email) ? email : fail(400, 'err.setup.email_invalid');
}

export function vPassword(value: unknown): string {
  if (typeof value !== 'string' || charLen(value) < PASSWORD_MIN) {
    fail(400, 'err.setup.password_short', { min: PASSWORD_MIN });
  }
  return value.length <= PASSWORD_MAX ? value : fail(400, 'err.request.invalid', { field: 'password' });
}

async function hashPassword(password: string): Promise<PasswordHash> {
  const salt = randomHex(16);
  return { alg: 'pbkdf2-sha256', iter: HASH_ROUNDS, salt, hash: await derive(password, salt, HASH_ROUNDS) };
}

async function passwordMatches(given: unknown, { alg, iter, salt, hash }: PasswordHash): Promise<boolean> {
  if (alg !== 'pbkdf2-sha256') return false;
  const password = typeof given === 'string' && given.length <= PASSWORD_MAX ? given : '';
  return (await safeEqual(await derive(password, salt, iter), hash)) && password !== '';
}

async function derive(password: string, salt: string, iterations: number): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits']);
  const saltBytes = Uint8Array.from(salt.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt: saltBytes, iterations },
    key,
    256,
  );
  return hex(bits);
}

// Too many wrong passwords from one address

type LockOut = { key: string; fails: number };

/** The failures counted for the request's address; refuses it while it is locked out. */
async function lockOutOf(request: Request, env: Env): Promise<LockOut> {
  const address = request.headers.get('cf-connecting-ip') ?? 'local';
  const key = KEY.loginFail((await sha256Hex(`ip:${address}`)).slice(0, 24));
  const { data } = await getJson<{ fails?: number; until?: string }>(env, key);
  if (!data?.until) return { key, fails: data?.fails ?? 0 };
  const left = Date.parse(data.until) - Date.now();
  if (left > 0) fail(429, 'err.auth.locked', { minutes: Math.ceil(left / 60_000) });
  return { key, fails: 0 };
}

async function addFailure(env: Env, { key, fails }: LockOut, code: string): Promise<never> {
  const left = MAX_FAILURES - fails - 1;
  const until = new Date(Date.now() + LOCK_MS).toISOString();
  await env.BUCKET.put(key, JSON.stringify(left > 0 ? { fails: fails + 1 } : { fails: 0, until }));
  if (left > 0) fail(401, code, { left });
  fail(429, 'err.auth.locked', { minutes: LOCK_MS / 60_000 });
}

// Tokens that are good once

/** Marks a token as used, which only one request can do. */
async function useOnce(env: Env, mark: string, expiry: number): Promise<void> {
  const put = await env.BUCKET.put(`meta/pass/${mark}`, '1', {
    onlyIf: { etagDoesNotMatch: '*' },
    customMetadata: { e: String(expiry) },
  }).catch(() => null);
  if (!put) fail(401, 'err.auth.pass_used');
}

/** Carries the artist's session to another site of the same deployment. */
export async function hopToken(request: Request, env: Env, site: string): Promise<string> {
  const record = await requireAdmin(request, env);
  if (!hasAccount(record)) fail(401, 'err.auth.required');
  const now = nowSeconds();
  const x = (await sessionExpiry(request, record)) ?? now + SHORT_SECONDS;
  const said = JSON.stringify({ s: site, x, e: now + HOP_SECONDS, n: randomHex(12) });
  const payload = btoa(said).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
  return `${payload}.${await hmacHex(record.session_key, `hop:${payload}`)}`;
}

const hasAccount = (record: Partial<AdminRecord>): record is AdminRecord => Boolean(record.session_key);

/** The cookies with which the artist arrives at the other site; the session ends when the carried one does. */
export async function hopCookies(env: Env, site: string, token: string): Promise<[string, string]> {
  const split = splitToken(token, 400) ?? fail(401, 'err.auth.pass_invalid');
  const { data } = await loadAdmin(env, true);
  const said = data?.session_key ? await openToken(split, data.session_key, 'hop') : null;
  if (!data || said?.s !== site || typeof said.n !== 'string' || !HOP_NONCE.test(said.n)) {
    fail(401, 'err.auth.pass_invalid');
  }
  const now = nowSeconds();
  const left = Number(said.e) - now;
  const expiry = Number(said.x);
  if (!(left >= 0 && left <= HOP_SECONDS && expiry > now)) fail(401, 'err.auth.pass_expired');
  await useOnce(env, `h${said.n}`, Number(said.e));
  const kept = expiry - now > SHORT_SECONDS;
  return [
    cookie('tvr_s', await sessionUntil(data, expiry), kept ? expiry - now : undefined),
    cookie('tvr_li', '1', kept ? KEPT_SECONDS : undefined),
  ];
}
