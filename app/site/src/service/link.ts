// The record of the site's link to the Tavrin service.

import { randomHex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import type { JsonObject } from '../common/json.ts';
import { siteBox } from '../common/memory.ts';
import { nowIso } from '../common/time.ts';
import { getJson, KEY } from '../store/objects.ts';

const MEMO_MS = 30_000;

/** What `meta/tvr.json` holds. The secret never leaves the site except to the service itself. */
export type TvrRecord = {
  v: 1;
  site_secret: string;
  site_id: string | null;
  origin: string | null;
  status: 'none' | 'pending' | 'ok' | 'fail' | 'stopped';
  error: LinkError | null;
  /** Registration attempts on `day` (UTC). */
  tries: number;
  day: string;
  created_at: string;
  last_try_at?: string;
  next_try_at?: string | null;
  ok_at?: string;
  contact_email?: string;
  /** The sub-domain that the service gives the site. */
  sub?: { host: string; live: boolean; at: string };
  /** Sub-domain name asked for before the site was registered. */
  want_handle?: string;
  want_handle_err?: { handle: string; code: string; at: string };
  domain?: string | null;
  domain_at?: string | null;
  domain_from?: string | null;
  closed?: { at: string; mode: 'close' | 'delete' };
};

export type LinkError = { code: string; params: JsonObject };

export type TvrMemo = { at: number; data: TvrRecord | null; etag: string | null };

export type Credentials = { site_id: string | null; secret: string | null; source: 'env' | 'auto' };

export type LinkStatus = {
  state: TvrRecord['status'];
  source: 'env' | 'auto';
  site_id?: string | null;
  error?: LinkError | null;
  next_try_at?: string | null;
  last_try_at?: string | null;
};

const linkBox = (env: Env) => siteBox<{ memo?: TvrMemo }>(env, 'tvr', () => ({}));

/** The link record, from memory when it was read in the last 30 seconds and `fresh` is not asked for. */
export async function loadTvr(env: Env, fresh = false): Promise<TvrMemo> {
  const box = linkBox(env);
  const before = box.memo;
  if (!fresh && before && Date.now() - before.at < MEMO_MS) return before;
  const { data, etag } = await getJson<TvrRecord>(env, KEY.tvr);
  const memo = { at: Date.now(), data: data?.site_secret ? data : null, etag };
  // What was saved while we read is newer than what we read.
  if (box.memo === before) box.memo = memo;
  return memo;
}

/** Changes the given members and no others, whoever else writes at the same time. A member set to undefined goes. */
export async function updateTvr(env: Env, patch: Partial<TvrRecord>): Promise<TvrRecord | null> {
  for (let left = 5; ; left--) {
    const { data, etag } = await loadTvr(env, true);
    if (!data || !etag) return null;
    const merged = { ...data, ...patch };
    if (await store(env, merged, left > 0 ? { etagMatches: etag } : undefined)) return merged;
  }
}

/** The record, made when there is none. Whoever comes first makes the secret; all others get that one. */
export async function ensureTvr(env: Env, origin: string | null): Promise<TvrRecord> {
  const { data, etag } = await loadTvr(env, true);
  if (data) {
    if (data.origin || !origin) return data;
    return (await updateTvr(env, { origin })) ?? data;
  }
  const record: TvrRecord = {
    v: 1,
    site_secret: randomHex(32),
    site_id: null,
    origin: origin || null,
    status: 'none',
    error: null,
    tries: 0,
    day: '',
    created_at: nowIso(),
  };
  // An object without a secret is no record and gives way to one.
  if (await store(env, record, etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' })) return record;
  return (await loadTvr(env, true)).data ?? record;
}

async function store(env: Env, data: TvrRecord, onlyIf?: R2Conditional): Promise<boolean> {
  const put = await env.BUCKET.put(KEY.tvr, JSON.stringify(data), {
    httpMetadata: { contentType: 'application/json' },
    onlyIf,
  });
  if (put) linkBox(env).memo = { at: Date.now(), data, etag: put.etag };
  return put !== null;
}

/** The site id and secret that count: those of the deployment's settings, else the record's. */
export function effective(env: Env, record: TvrRecord | null): Credentials {
  if (env.TVR_SITE_ID && env.TVR_SITE_SECRET) {
    return { site_id: env.TVR_SITE_ID, secret: env.TVR_SITE_SECRET, source: 'env' };
  }
  return { site_id: record?.site_id ?? null, secret: record?.site_secret ?? null, source: 'auto' };
}

export function statusOf(env: Env, record: TvrRecord | null): LinkStatus {
  const { site_id, source } = effective(env, record);
  if (source === 'env') return { state: 'ok', source, site_id };
  if (!record) return { state: 'none', source };
  const status = record.status || 'none';
  return {
    state: status,
    source,
    site_id,
    error: record.error ?? null,
    next_try_at: status === 'fail' ? (record.next_try_at ?? null) : null,
    last_try_at: record.last_try_at ?? null,
  };
}

/** The link for work that needs the site's id: another instance may have registered the site a moment ago. */
export async function linkWithId(env: Env): Promise<TvrRecord | null> {
  const { data } = await loadTvr(env);
  return effective(env, data).site_id ? data : (await loadTvr(env, true)).data;
}
