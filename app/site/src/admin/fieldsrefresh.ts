// Keeps the site's copy of two documents of the service: the definitions of the extra fields, and the announcement of
// new versions. They are asked for once a day at a minute of the site's own, and when the artist wants it. Whatever goes
// wrong, the last good copy stays in use.

import { fnv1a } from '../common/crypto.ts';
import { APP_VERSION, apiBase, type Env } from '../common/env.ts';
import { isObject, parseJson, textUpTo } from '../common/json.ts';
import { bumpPageGen } from '../common/memory.ts';
import { nowIso } from '../common/time.ts';
import { isTurn, mySlot } from '../service/slot.ts';
import { FIELDS_MAX_BYTES, type FieldsDoc, parseFieldsDoc, type Refusal, readFieldsDoc } from './fieldsdoc.ts';
import { type Announced, announced, cmpVersion, gamesOf, installedVia } from './versions.ts';

const DOC = 'meta/fields.json';
const CHECK = 'meta/fields_check';
const VERSIONS_MAX_BYTES = 16 * 1024;
const MEMO_MS = 60_000;
const MANUAL_GAP_MS = 60_000;
const RETRY_AGE_MINUTES = 25 * 60;
const TIMEOUT_MS = 5000;
const METADATA_MAX = 300;

/**
 * How the last attempt went. It is kept as the metadata of an object, so that one look reads it. The object itself only
 * changes when visitor pages have something else to show.
 */
interface CheckRecord extends Announced {
  tried_at?: string;
  /** The last attempt that got a usable answer. */
  ok_at?: string;
  etag?: string;
  version?: string;
  /** A code and, behind a space, its parameters as JSON. */
  error?: string;
}

type RefreshResult =
  | { ok: boolean; changed: boolean; version: number | null; error: Required<Refusal> | null; throttled?: undefined }
  | { ok: false; throttled: true; wait: number };

let memo: { at: number; doc: FieldsDoc | null } | undefined;

/** The definitions; nothing while the site has none. All sites of a deployment share them. */
export async function loadFields(env: Env, fresh = false): Promise<FieldsDoc | null> {
  if (!fresh && memo && Date.now() - memo.at < MEMO_MS) return memo.doc;
  const object = await env.BUCKET.get(DOC);
  const doc = object && readFieldsDoc(await object.text());
  memo = { at: Date.now(), doc };
  return doc;
}

/** Asks the service for both documents. The artist may do so once a minute. */
export async function refreshFields(env: Env, { manual = false } = {}): Promise<RefreshResult> {
  const before = (await readCheck(env)) ?? {};
  const wait = Date.parse(before.tried_at ?? '') + MANUAL_GAP_MS - Date.now();
  if (manual && wait > 0) return { ok: false, throttled: true, wait: Math.ceil(wait / 1000) };

  const now = nowIso();
  const stored = await loadFields(env, true);
  const [fetched, versions] = await Promise.all([fetchFields(env, before, stored), fetchVersions(env, now)]);
  const { error, doc, etag } = fetched;
  if (doc) memo = { at: Date.now(), doc };
  const isUsable = !error || error.code === 'err.fields.none';
  const record: CheckRecord = {
    ...before,
    ...versions,
    tried_at: now,
    ...(isUsable && { ok_at: now }),
    ...(doc && { etag, version: String(doc.version) }),
    error: error && `${error.code}${error.params ? ` ${JSON.stringify(error.params)}` : ''}`,
  };
  const { games_u, games_r, games_rt } = record;
  const shown = fnv1a(JSON.stringify([doc ?? stored, games_u, games_r, games_rt])).toString(36);
  await env.BUCKET.put(CHECK, shown, { customMetadata: asMetadata(record) });
  bumpPageGen();
  const changed = doc !== undefined && JSON.stringify(doc) !== JSON.stringify(stored);
  return {
    ok: isUsable,
    changed,
    version: (doc ?? stored)?.version ?? null,
    error: error ? { code: error.code, params: error.params ?? {} } : null,
  };
}

interface Fetched {
  doc?: FieldsDoc;
  etag?: string;
  error?: Refusal;
}

/** A document that differs from the stored one is stored here; the version only moves forward. */
async function fetchFields(env: Env, { etag = '' }: CheckRecord, stored: FieldsDoc | null): Promise<Fetched> {
  try {
    const answer = await ask(env, '/fields.json', stored && etag ? { 'if-none-match': etag } : {});
    if (answer.status === 304 && stored) return {};
    if (answer.status === 404) return { error: { code: 'err.fields.none' } };
    if (!answer.ok) return { error: { code: 'err.fields.http', params: { status: answer.status } } };
    const text = await textUpTo(answer, FIELDS_MAX_BYTES, { fatal: true });
    if (text === null) return { error: { code: 'err.fields.too_large' } };
    const parsed = parseFieldsDoc(text);
    if ('error' in parsed) return parsed;
    const { doc } = parsed;
    if (stored && doc.version < stored.version) {
      return { error: { code: 'err.fields.stale', params: { version: doc.version, have: stored.version } } };
    }
    if (JSON.stringify(doc) !== JSON.stringify(stored)) {
      await env.BUCKET.put(DOC, JSON.stringify(doc), {
        httpMetadata: { contentType: 'application/json; charset=utf-8' },
        customMetadata: { version: String(doc.version) },
      });
    }
    return { doc, etag: answer.headers.get('etag') ?? '' };
  } catch {
    return { error: { code: 'err.fields.unreachable' } };
  }
}

/** What the service announces; nothing when it can't be read, so that what is known stays. */
async function fetchVersions(env: Env, now: string): Promise<Announced> {
  try {
    const answer = await ask(env, '/versions.json');
    const given = answer.ok
      ? parseJson((await textUpTo(answer, VERSIONS_MAX_BYTES, { fatal: true })) ?? '')
      : undefined;
    return isObject(given) ? announced(env, given, now) : {};
  } catch {
    return {};
  }
}

function ask(env: Env, path: string, headers: HeadersInit = {}): Promise<Response> {
  return fetch(apiBase(env) + path, {
    headers: { accept: 'application/json', ...headers },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
}

/** The clock's part: at the site's minute of the day, and each hour after an attempt that failed. */
export async function cronFields(env: Env, scheduledTime: number): Promise<void> {
  const minute = Math.floor(scheduledTime / 60_000);
  const slot = await mySlot(env);
  if (!isTurn(env, minute, slot, 60)) return;
  if (!isTurn(env, minute, slot, 1440)) {
    const lastOk = Math.floor(Date.parse((await readCheck(env))?.ok_at ?? '') / 60_000);
    // In whole minutes: the runs of one minute on two days don't begin at the same second.
    if (minute - lastOk < RETRY_AGE_MINUTES) return;
  }
  await refreshFields(env);
}

/** The members `fields` and `app` of what the admin screen starts from, and the address of the games server. */
export async function fieldsState(env: Env) {
  const [doc, check] = await Promise.all([loadFields(env), readCheck(env)]);
  const { version, ok_at, tried_at, error, v_latest, v_url, v_notes, v_min } = check ?? {};
  return {
    fields: {
      doc,
      version: version ? Number(version) : null,
      ok_at: ok_at ?? null,
      tried_at: tried_at ?? null,
      error: error ? readError(error) : null,
      checked: check !== null,
    },
    app: {
      version: APP_VERSION,
      latest: v_latest ?? null,
      url: v_url ?? '',
      notes_url: v_notes ?? '',
      min_supported: v_min ?? null,
      newer: cmpVersion(v_latest, APP_VERSION) > 0,
      required: cmpVersion(APP_VERSION, v_min) < 0,
      via: installedVia(env),
    },
  };
}

/** Without its parameters the artist would read "({status})". They may have been cut with the rest of the record. */
function readError(error: string): Refusal {
  const [code = '', ...rest] = error.split(' ');
  const params = parseJson(rest.join(' '));
  return { code, ...(isObject(params) && { params }) };
}

/** Where the games server and its ranking files are; empty texts where there are none. */
export async function loadGames(env: Env): Promise<{ url: string; r: string; rt: string }> {
  return gamesOf(env, (await readCheck(env)) ?? {});
}

/** Another value means that visitor pages show other fields or games, on every site of a deployment. */
export async function fieldsStamp(env: Env): Promise<string | undefined> {
  return (await env.BUCKET.head(CHECK))?.etag;
}

async function readCheck(env: Env): Promise<CheckRecord | null> {
  const object = await env.BUCKET.head(CHECK);
  return object && (object.customMetadata ?? {});
}

function asMetadata(record: CheckRecord): Record<string, string> {
  const filled = Object.entries(record as Record<string, string | undefined>).filter(([, value]) => value);
  return Object.fromEntries(filled.map(([name, value]) => [name, value!.slice(0, METADATA_MAX)]));
}
