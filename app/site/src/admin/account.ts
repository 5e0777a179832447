// The record of the one admin account of a deployment.

import { fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { getJson, KEY } from '../store/objects.ts';

const MEMO_MS = 30_000;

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
