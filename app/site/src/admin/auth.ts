// The account's routes: the first set-up, the ways to log in, and the changes of the account.

import { fail, json } from '../common/answers.ts';
import { randomHex, safeEqual } from '../common/crypto.ts';
import { type Env, isMulti } from '../common/env.ts';
import { readJson } from '../common/json.ts';
import { nowIso, nowSeconds } from '../common/time.ts';
import type { AdminCall, Call, Route } from '../routes.ts';
import { afterSetup } from '../service/commit.ts';
import { openServiceToken, splitToken, useOnce } from '../service/signed.ts';
import { type AdminRecord, type CfAccount, loadAdmin, saveAdmin } from './account.ts';
import { adminToken, whoAsks } from './guard.ts';
import { countGuess, hashPassword, passwordMatches, rightGuess, vPassword, wrongGuess } from './password.ts';
import { cookie, KEPT_SECONDS, makeCookie, sessionValid, signIn, withCookies } from './session.ts';
import { checkToken, clearUsageMemo } from './usage.ts';

/**
 * The longest time a pass may still have to run. One that ends 601 seconds from now is refused
 * just like one that has run out.
 */
const PASS_SECONDS = 600;
const EMAIL = /^[^\s@<>"']{1,64}@[^\s@<>"']{1,190}\.[A-Za-z]{2,}$/;
const PASS_NONCE = /^[0-9a-f]{16,64}$/;

export const accountRoutes: Route[] = [
  ['GET', '/api/auth/status', status],
  ['POST', '/api/setup/token-check', tokenCheck],
  ['POST', '/api/auth/logout', logout],
];

export const loginRoutes: Route[] = [
  ['POST', '/api/setup', setup],
  ['POST', '/api/auth/login', login],
  ['POST', '/api/auth/pass', pass],
];

export const accountChanges: Route<AdminCall>[] = [['POST', '/api/admin/account', account]];

async function status({ request, env }: Call): Promise<Response> {
  const { data } = await loadAdmin(env, true);
  // The test for null comes first, so sessionValid is asked only when there is a record to check
  // against.
  const signedIn = data !== null && (await sessionValid(request, data));
  return json({
    ok: true,
    admin_exists: data !== null,
    logged_in: signedIn,
    legacy_token_required: data === null && adminToken(env) !== '',
    ...(signedIn ? { email: data.email, multi: isMulti(env) || undefined } : {}),
  });
}

async function tokenCheck({ request, env }: Call): Promise<Response> {
  const { data, signedIn } = await whoAsks(request, env);
  // Before the set-up there is no account to sign in to, so a token may be checked without a
  // session. Once a record exists, a valid session is required.
  if (data && !signedIn) fail(401, 'err.auth.required');
  const body = await readJson(request, 4096);
  const found = await checkToken(env, body.token, body.account_id);
  if (found.need_choice) return json({ ok: true, ...found });
  // Only the account and the list of accounts are named here, because the result of checkToken
  // also carries the token itself, which cfAccount reads.
  return json({ ok: true, account: found.account, accounts: found.accounts });
}

async function setup({ request, env, ctx, url }: Call): Promise<Response> {
  const { data, etag } = await loadAdmin(env, true);
  if (data) fail(409, 'err.setup.done');
  const body = await readJson(request, 8192);
  const token = adminToken(env);
  const given = typeof body.legacy_token === 'string' ? body.legacy_token.trim() : '';
  // The old token is asked for only where the environment has one. A missing or non-string value
  // counts as '', which never equals a token that is set.
  if (token && !(await safeEqual(given, token))) fail(401, 'err.setup.legacy_token');

  const email = vEmail(body.email);
  const password = vPassword(body.password);
  if (body.password2 !== undefined && body.password2 !== password) fail(400, 'err.setup.password_mismatch');
  const now = nowIso();
  // The Cloudflare token is checked while the record is being built. If cfAccount fails, saveAdmin
  // is not reached and the set-up can simply be tried again.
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
  // The account is already stored, so this work goes on without holding up the answer, and a
  // failure is logged instead of failing the set-up.
  ctx.waitUntil(afterSetup(env, ctx, url).catch((error) => console.error('after setup', error)));
  return withCookies(json({ ok: true, email }, 201), await makeCookie(record), cookie('tvr_li', '1', KEPT_SECONDS));
}

async function cfAccount(env: Env, givenToken: unknown, accountId: unknown): Promise<CfAccount> {
  const found = await checkToken(env, givenToken, accountId);
  // A record holds exactly one account. When the token leaves a choice, the caller has to send the
  // request again with an account_id.
  if (found.need_choice) fail(400, 'err.cf.choose_account');
  return { token: found.token, account_id: found.account.id, account_name: found.account.name };
}

async function login({ request, env }: Call): Promise<Response> {
  const body = await readJson(request, 4096);
  const { data } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const email = typeof body.email === 'string' ? body.email.trim().toLowerCase() : '';
  // The guess is counted before the password is hashed, so an attempt counts even while its check
  // is still running. wrongGuess has to throw, since nothing else stops a wrong login from
  // reaching signIn.
  const guess = await countGuess(request, env);
  // Hashed for a wrong address too, or the time of the answer would tell which address is the right one.
  const passwordFits = await passwordMatches(body.password, data.pw);
  if (!passwordFits || email !== data.email.toLowerCase()) wrongGuess(guess, 'err.auth.wrong_login');
  await rightGuess(env, guess);
  // A request that leaves out `keep` is kept signed in, while an explicit false, 0 or null is not.
  const keep = body.keep === undefined || Boolean(body.keep);
  return signIn(request, data, keep, { email: data.email });
}

/** Signs in with a pass that the service gave the artist: good once, and only for some minutes. */
async function pass({ request, env }: Call): Promise<Response> {
  const { token } = await readJson(request, 4096);
  const split = splitToken(token, 800) ?? fail(400, 'err.auth.pass_invalid');
  const { data } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const said = await openServiceToken(env, split, 'adminpass');
  if (!said || typeof said.n !== 'string' || !PASS_NONCE.test(said.n)) fail(401, 'err.auth.pass_invalid');
  const left = Number(said.e) - nowSeconds();
  // Written as a negated range so that a missing or unreadable expiry is refused too:
  // Number(undefined) is NaN, and every comparison with NaN is false.
  if (!(left > 0 && left <= PASS_SECONDS)) fail(401, 'err.auth.pass_expired');
  // The nonce is used up only after all the checks, so a pass that was refused for another reason
  // is not spent by it.
  await useOnce(env, said.n, Number(said.e));
  const keep = Boolean(said.k);
  return signIn(request, data, keep, { email: data.email, keep });
}

/**
 * Reads neither the request nor the record, so it also works when the session has already ended.
 * The lifetime of 0 makes the browser drop both cookies.
 */
function logout(): Response {
  return withCookies(json({ ok: true }), cookie('tvr_s', '', 0), cookie('tvr_li', '', 0));
}

async function account({ request, env }: AdminCall): Promise<Response> {
  const { data, etag } = await loadAdmin(env, true);
  if (!data) fail(409, 'err.auth.no_admin');
  const body = await readJson(request, 8192);
  // Missing, null and '' all mean that this property stays as it is.
  const newEmail = body.email ?? '';
  const newPassword = body.new_password ?? '';

  const onlyToken = Boolean(body.cf_token) && newPassword === '' && newEmail === '';
  if (!onlyToken) {
    const guess = await countGuess(request, env);
    if (!(await passwordMatches(body.current_password, data.pw))) wrongGuess(guess, 'err.auth.wrong_password');
    // Only a login ends the counting.
    await rightGuess(env, guess, guess.before);
  }

  // The copy is shallow. Replace nested values such as `cf` as a whole, as below, because a change
  // inside them would also change `data`.
  const record = { ...data };
  if (newEmail !== '') record.email = vEmail(newEmail);
  if (newPassword !== '') {
    if (body.new_password2 !== undefined && body.new_password2 !== newPassword) {
      fail(400, 'err.setup.password_mismatch');
    }
    record.pw = await hashPassword(vPassword(newPassword));
    // A new password brings a new session key. The answer therefore carries a cookie made from the
    // changed record, which keeps this browser signed in.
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

/**
 * Trims the address but keeps its case, so login has to lower-case both sides before it compares
 * them.
 */
export function vEmail(value: unknown): string {
  const email = typeof value === 'string' ? value.trim() : '';
  return email.length <= 254 && EMAIL.test(email) ? email : fail(400, 'err.setup.email_invalid');
}
