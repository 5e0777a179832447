// The owner's verified e-mail address, which uploads need.

import { fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { callService, isSuccess } from './call.ts';
import { effective, linkWithId } from './link.ts';

/**
 * Only the presence of this object counts. It is written once the service reports the address as
 * verified, and later checks then stop at the bucket.
 */
const OWNER_OK = 'meta/owner_ok';

export type OwnerCheck = { ok: true } | { ok: false; need: true; email: string; sent?: boolean };

/** Whether the owner may upload. Only a clear "no" of the service holds anybody up. */
export async function ownerVerify(env: Env, send = false): Promise<OwnerCheck> {
  // With `send` the marker is passed over, so the request with `send: true` goes out even for an
  // owner already marked.
  if (!send && (await env.BUCKET.head(OWNER_OK))) return { ok: true };
  const { site_id, secret } = effective(env, await linkWithId(env));
  if (!site_id || !secret) return { ok: true };
  const answer = await callService(env, 'POST', `/sites/${encodeURIComponent(site_id)}/owner-verify`, {
    secret,
    timeout: 6000,
    body: send ? { send: true } : {},
  });
  const owner = answer && isSuccess(answer.status) ? answer.data : null;
  // A null answer, an unsuccessful status, an empty object and `member: false` all let the owner
  // pass, but write no marker, so the next check asks again.
  if (!owner || Object.keys(owner).length === 0 || owner.member === false) return { ok: true };
  if (owner.verified === true) {
    await env.BUCKET.put(OWNER_OK, nowIso());
    return { ok: true };
  }
  const email = typeof owner.email === 'string' ? owner.email : '';
  return { ok: false, need: true, email, ...(typeof owner.sent === 'boolean' ? { sent: owner.sent } : {}) };
}

export async function requireOwnerVerified(env: Env): Promise<void> {
  if (!(await ownerVerify(env)).ok) fail(403, 'err.upload.verify_required');
}
