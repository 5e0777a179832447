// How the site joins the service. It makes a secret, registers its address (the service calls back meanwhile and asks for
// a proof made with that secret) and keeps the id that it is given.

import { fail, invalid, json } from '../common/answers.ts';
import { hmacHex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { siteBox } from '../common/memory.ts';
import { nowIso, sleep } from '../common/time.ts';
import { renewPage } from '../page/stored.ts';
import type { Call, Route } from '../routes.ts';
import { KEY } from '../store/objects.ts';
import { callService, refusal, type ServiceAnswer } from './call.ts';
import {
  type Credentials,
  effective,
  ensureTvr,
  type LinkError,
  loadTvr,
  statusOf,
  type TvrRecord,
  updateTvr,
} from './link.ts';

const RETRY_MS = 10 * 60_000;
const TRIES_A_DAY = 20;

/** Refusals that no later attempt can change. */
const PERMANENT = ['err.site.suspended', 'err.site.url_invalid'];

/** A registration that has not ended after this long was cut off by the platform. */
const FLIGHT_MS = 60_000;
const SITE_ID = /^[A-Za-z0-9_-]{1,64}$/;
const CHALLENGE = /^[A-Za-z0-9_-]{8,128}$/;

export type RegisterInfo = {
  origin: string;
  name: string;
  artist_name: string;
  contact_email: string;
  default_lang: string;
};

export type RegisterResult =
  | { ok: true; site_id: string; skipped?: undefined }
  | { ok: boolean; skipped: true; site_id: string | null }
  | { ok: false; error: LinkError; skipped?: undefined };

type Flight = { since: number; result?: RegisterResult };

export function needsRegister(env: Env, record: TvrRecord | null, force = false): boolean {
  if (effective(env, record).source === 'env') return false;
  if (!record) return true;
  if (record.site_id && record.status === 'ok') return false;
  if (force) return true;
  if (record.status === 'stopped') return false;
  if (record.next_try_at && Date.parse(record.next_try_at) > Date.now()) return false;
  return record.day !== today() || record.tries < TRIES_A_DAY;
}

/** Registers the site unless that is done already. Everybody who asks while an attempt runs gets its result. */
export async function register(env: Env, info: RegisterInfo, force = false): Promise<RegisterResult> {
  const box = siteBox<{ flight?: Flight }>(env, 'register', () => ({}));
  // The platform ends a request that only waits for the work of another one, so each waits with a timer of its own.
  while (box.flight && Date.now() - box.flight.since < FLIGHT_MS) {
    const running = box.flight;
    await sleep(100);
    if (running.result) return running.result;
  }
  const flight: Flight = { since: Date.now() };
  box.flight = flight;
  try {
    flight.result = await doRegister(env, info, force);
    return flight.result;
  } finally {
    if (box.flight === flight) delete box.flight;
  }
}

async function doRegister(env: Env, info: RegisterInfo, force: boolean): Promise<RegisterResult> {
  const record = await ensureTvr(env, info.origin);
  if (!needsRegister(env, record, force)) {
    const { state, site_id } = statusOf(env, record);
    return { ok: state === 'ok', skipped: true, site_id: site_id ?? null };
  }

  const day = today();
  const url = info.origin || record.origin;
  const contact_email = info.contact_email || record.contact_email;
  // Written before the call, so that an attempt which is cut off leaves a retry behind.
  const next = inRetryTime();
  await updateTvr(env, {
    day,
    tries: (record.day === day ? record.tries : 0) + 1,
    origin: url,
    contact_email,
    status: 'pending',
    error: null,
    last_try_at: nowIso(),
    next_try_at: next,
  });
  await markRegister(env, next);

  const answer = await callService(env, 'POST', '/sites/auto', {
    timeout: 20_000,
    body: {
      url,
      name: info.name,
      artist_name: info.artist_name,
      contact_email: contact_email ?? '',
      default_lang: info.default_lang,
      site_secret: record.site_secret,
    },
  });
  const site_id = answer?.data?.site_id;
  if (answer?.ok && typeof site_id === 'string' && SITE_ID.test(site_id)) {
    await updateTvr(env, { site_id, status: 'ok', error: null, next_try_at: null, ok_at: nowIso() });
    await env.BUCKET.delete(KEY.todoRegister);
    await renewPage(env);
    return { ok: true, site_id };
  }

  const error = registerError(answer);
  if (PERMANENT.includes(error.code)) {
    await updateTvr(env, { status: 'stopped', error, next_try_at: null });
    await env.BUCKET.delete(KEY.todoRegister);
  } else {
    const again = inRetryTime();
    await updateTvr(env, { status: 'fail', error, next_try_at: again });
    await markRegister(env, again);
  }
  return { ok: false, error };
}

function registerError(answer: ServiceAnswer | null): LinkError {
  if (!answer) return { code: 'err.tvr.unreachable', params: {} };
  const { code, params } = refusal(answer);
  return {
    code: code || (answer.status === 404 ? 'err.tvr.not_ready' : 'err.tvr.http'),
    params: params ?? { status: answer.status },
  };
}

/** Registers again as soon as the scheduled work runs: the service no longer knows this site. */
export async function markReRegister(env: Env, code: string): Promise<void> {
  const { data } = await loadTvr(env, true);
  if (!data || effective(env, data).source === 'env') return;
  const next = nowIso();
  await updateTvr(env, { status: 'fail', error: { code, params: {} }, next_try_at: next });
  await markRegister(env, next);
}

async function markRegister(env: Env, next: string): Promise<void> {
  await env.BUCKET.put(KEY.todoRegister, '', { customMetadata: { next } });
}

const today = () => nowIso().slice(0, 10);
const inRetryTime = () => new Date(Date.now() + RETRY_MS).toISOString();

export const verifyRoutes: Route[] = [['GET HEAD', '/.well-known/tavrin/verify', serveVerify]];

/** Proves to the service that this address belongs to the secret it was sent. */
export async function serveVerify({ env, url }: Call): Promise<Response> {
  const challenge = url.searchParams.get('c');
  const able = (link: Credentials) => link.secret && (challenge !== null || link.site_id);
  let link = effective(env, (await loadTvr(env)).data);
  // The service asks right after the secret was made, when this instance may still remember that there was none.
  if (!able(link)) link = effective(env, (await loadTvr(env, true)).data);
  if (!link.secret) fail(503, 'err.site.not_configured');
  if (challenge !== null && !CHALLENGE.test(challenge)) invalid('c');
  const message = challenge ?? link.site_id ?? fail(503, 'err.site.not_configured');
  return json({ site_id: link.site_id, proof: await hmacHex(link.secret, `verify:${message}`) });
}
