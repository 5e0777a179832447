// Signed tokens: the base64url text of a JSON object, a dot, and the HMAC of a prefix and that text.

import { fail } from '../common/answers.ts';
import { hmacHex, safeEqual } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson, readJson } from '../common/json.ts';
import { nowSeconds } from '../common/time.ts';
import { effective, loadTvr } from './link.ts';

const COMMAND_SECONDS = 3600;

export type SignedToken = { payload: string; signature: string };

/** The two halves of a token, or nothing when the value has another form. */
export function splitToken(value: unknown, maxPayload: number): SignedToken | null {
  const [, payload, signature] = /^([A-Za-z0-9_-]{20,})\.([0-9a-f]{64})$/.exec(String(value ?? '')) ?? [];
  return payload && signature && payload.length <= maxPayload ? { payload, signature } : null;
}

/** What the token says, or nothing when it was not signed with this key for this purpose. */
export async function openToken(token: SignedToken, key: string, prefix: string): Promise<JsonObject | null> {
  if (!(await safeEqual(await hmacHex(key, `${prefix}:${token.payload}`), token.signature))) return null;
  try {
    const value = parseJson(atob(token.payload.replaceAll('-', '+').replaceAll('_', '/')));
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
}

/** What a token of the service says, or nothing when it isn't the service's or is meant for another site. */
export async function openServiceToken(env: Env, token: SignedToken, prefix: string): Promise<JsonObject | null> {
  const { site_id, secret } = effective(env, (await loadTvr(env, true)).data);
  const said = site_id && secret ? await openToken(token, secret, prefix) : null;
  return said?.s === site_id ? said : null;
}

/** The body of a command that the service gives without the owner's login. `prefix` is the action unless named. */
export async function tvrSigned(
  request: Request,
  env: Env,
  action: string,
  { maxBody = 8192, maxPayload = 3000, actions = [action] } = {},
): Promise<JsonObject> {
  const { token } = await readJson(request, maxBody);
  const split = splitToken(token, maxPayload) ?? fail(400, `err.${action}.invalid`);
  const said = await openServiceToken(env, split, action);
  if (!said || !actions.includes(String(said.a))) fail(401, `err.${action}.invalid`);
  const left = Number(said.e) - nowSeconds();
  if (!(left > 0 && left <= COMMAND_SECONDS)) fail(401, `err.${action}.expired`);
  return said;
}

/** Marks a token as used, which only one request can do. */
export async function useOnce(env: Env, mark: string, expiry: number): Promise<void> {
  const put = await env.BUCKET.put(`meta/pass/${mark}`, '1', {
    onlyIf: { etagDoesNotMatch: '*' },
    customMetadata: { e: String(expiry) },
  }).catch(() => null);
  if (!put) fail(401, 'err.auth.pass_used');
}
