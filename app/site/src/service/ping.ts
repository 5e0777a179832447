// Tells the service that the catalog has changed.
import type { Env } from '../common/env.ts';
import { nowIso, sleep } from '../common/time.ts';
import { KEY } from '../store/objects.ts';
import { callService, isSuccess, refusal } from './call.ts';
import { effective, linkWithId } from './link.ts';
import { markReRegister } from './register.ts';

const PING_AGAIN_MS = 10_000;
export const PING_PENDING_MS = 40_000;

/** Sends the ping after the answer; a ping that fails twice is left to the scheduled work. */
export async function schedulePing(env: Env, ctx: ExecutionContext): Promise<'skipped' | 'sending'> {
  const { site_id, secret } = effective(env, await linkWithId(env));
  if (!site_id || !secret) return 'skipped';
  ctx.waitUntil(deliverPing(env).catch((error) => console.error('ping', error)));
  return 'sending';
}

async function deliverPing(env: Env): Promise<void> {
  if (await sendPing(env)) return;
  await sleep(PING_AGAIN_MS);
  if (await sendPing(env)) return;
  await env.BUCKET.put(KEY.ping, nowIso());
}

/** Whether the ping is done with; false asks for another one. */
export async function sendPing(env: Env): Promise<boolean> {
  const { site_id, secret } = effective(env, await linkWithId(env));
  if (!site_id || !secret) return true;
  const answer = await callService(env, 'POST', '/ping', { secret, timeout: 5000, body: { site_id } });
  if (!answer) return false;
  if (answer.status === 401 || answer.status === 404) {
    const known = answer.status === 401 ? 'err.auth.invalid_secret' : 'err.site.not_found';
    await markReRegister(env, refusal(answer).code || known);
    return true;
  }
  return answer.status === 429 || isSuccess(answer.status);
}

export async function retryPendingPing(env: Env): Promise<void> {
  const pending = await env.BUCKET.head(KEY.ping);
  if (!pending || Date.now() - pending.uploaded.getTime() < PING_PENDING_MS) return;
  await env.BUCKET.delete(KEY.ping);
  await sendPing(env);
}
