// Who may pass. The guards stand in `index.ts` before the tables of routes.

import { fail } from '../common/answers.ts';
import { safeEqual } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import type { AdminCall, Call } from '../routes.ts';
import { originOf } from '../service/addresses.ts';
import { type AdminRecord, loadAdmin } from './account.ts';
import { presented, sessionValid } from './session.ts';

/** A shorter token in the deployment's settings is too weak to count. */
const ADMIN_TOKEN_MIN = 32;

/** Lets the artist pass, and nobody else. */
export async function artist(call: Call): Promise<AdminCall> {
  const { request, env, url } = call;
  const admin = await requireAdmin(request, env);
  return { ...call, admin, origin: await originOf(env, url), defer: url.searchParams.get('defer') === '1' };
}

/** Refuses what other sites' pages send in the visitor's name. */
export function ownPages(call: Call): Call {
  sameOrigin(call.request);
  return call;
}

/** The record is empty when only the token of the deployment's settings counts. */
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
export async function whoAsks(request: Request, env: Env): Promise<{ data: AdminRecord | null; signedIn: boolean }> {
  let { data } = await loadAdmin(env);
  let signedIn = data !== null && (await sessionValid(request, data));
  if (!signedIn && presented(request).length > 0) {
    // The account may be new, or its password changed, through another instance.
    data = (await loadAdmin(env, true)).data;
    signedIn = data !== null && (await sessionValid(request, data));
  }
  return { data, signedIn };
}

function sameOrigin(request: Request): void {
  const origin = request.headers.get('origin');
  if (origin !== null && origin !== new URL(request.url).origin) fail(403, 'err.auth.origin');
}

export function adminToken(env: Env): string {
  const token = env.TVR_ADMIN_TOKEN ?? '';
  return token.length >= ADMIN_TOKEN_MIN ? token : '';
}
