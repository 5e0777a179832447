// The sub-domain that the service gives the site.

import { apiBase, type Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { renewPage } from '../page/stored.ts';
import { addressOf, SUB_HOST, subOrigin } from './addresses.ts';
import { callService, refusal } from './call.ts';
import { effective, loadTvr, type TvrRecord, updateTvr } from './link.ts';

/** The service's answer about the site's sub-domain. */
export type HandleAnswer = { ok?: unknown; url?: unknown; live?: unknown };

export type SubResult = { changed: boolean; tvr: TvrRecord | null };

/** Keeps what the service says about the sub-domain. */
export async function saveSub(env: Env, answer: HandleAnswer): Promise<SubResult> {
  const host = subHost(env, answer.url);
  const { data } = await loadTvr(env, true);
  if (!data) return { changed: false, tvr: null };
  // `at` is renewed by every answer, even an unchanged one, because `subStale` measures from it.
  const sub = { host, live: host !== '' && answer.live === true, at: nowIso() };
  const tvr = await updateTvr(env, { sub });
  // Compares the record from before the update with the one after it, so the page is renewed only
  // when the address it depends on has moved.
  const changed = subOrigin(data) !== subOrigin(tvr);
  if (changed) await renewPage(env);
  return { changed, tvr };
}

function subHost(env: Env, address: unknown): string {
  const url = typeof address === 'string' ? addressOf(address) : null;
  // Only a bare origin passes: a path beyond "/" or a query gives an empty host, which `saveSub`
  // stores as not live.
  if (!url || url.pathname.length > 1 || url.search) return '';
  // Plain http is accepted only when the service's own API base is http too.
  if (url.protocol !== 'https:' && !apiBase(env).startsWith('http://')) return '';
  return SUB_HOST.test(url.host) ? url.host : '';
}

/** Asks the service for the site's sub-domain, after handing in the name that was wished for before registration. */
export async function refreshSub(env: Env): Promise<SubResult | null> {
  const { data } = await loadTvr(env, true);
  const { site_id, secret } = effective(env, data);
  if (!data || !site_id || !secret) return null;
  const path = `/sites/${encodeURIComponent(site_id)}/handle`;

  const handle = data.want_handle;
  if (handle) {
    const answer = await callService(env, 'POST', path, { secret, timeout: 10_000, body: { handle } });
    // No answer or a 5xx keeps the wish for the next call; anything else settles it, with the
    // refusal's code kept if it failed.
    if (answer && answer.status < 500) {
      const refused = { handle, code: refusal(answer).code || 'err.tvr.http', at: nowIso() };
      await updateTvr(env, { want_handle: undefined, ...(answer.ok ? {} : { want_handle_err: refused }) });
      // An accepted name that comes with its address spares the second request.
      if (answer.ok && answer.data?.url) return saveSub(env, answer.data);
    }
  }

  const answer = await callService(env, 'GET', path, { secret, timeout: 10_000 });
  return answer?.ok && answer.data ? saveSub(env, answer.data) : null;
}

export function subStale(record: TvrRecord | null, ms: number): boolean {
  const at = Date.parse(record?.sub?.at ?? '');
  // A missing or unreadable time must count as stale explicitly, since comparing NaN with `ms`
  // would give false.
  return Number.isNaN(at) || Date.now() - at > ms;
}
