// Carries the artist's session from one site of a deployment to another.

import { fail } from '../common/answers.ts';
import { hmacHex, randomHex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { nowSeconds } from '../common/time.ts';
import { openToken, splitToken, useOnce } from '../service/signed.ts';
import { type AdminRecord, loadAdmin } from './account.ts';
import { requireAdmin } from './guard.ts';
import { cookie, KEPT_SECONDS, SHORT_SECONDS, sessionExpiry, sessionUntil } from './session.ts';

const HOP_SECONDS = 60;
const HOP_NONCE = /^[0-9a-f]{24}$/;

/** What the artist's browser shows at the other site, once and within a minute. */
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
