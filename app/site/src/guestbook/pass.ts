// The passes with which members of the service write into guestbooks. The service signs them; this site checks them by
// itself with three small lists that it asks for now and then: keys, blocked members, and sites whose guestbook is closed.
import { ApiError, fail } from '../common/answers.ts';
import { apiBase, type Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson, textUpTo } from '../common/json.ts';
import { nowSeconds } from '../common/time.ts';

const PASS = /^([A-Za-z0-9_-]{10,2000})\.([A-Za-z0-9_-]{80,90})$/;
const KEY_ID = /^[a-z0-9]{1,8}$/;
const PUBLIC_KEY = /^[A-Za-z0-9_-]{43}$/;
const ADDRESS = /^https:\/\/[^\s"'<>]{1,400}$/;
const ARTIST_SITE = /^[A-Za-z0-9_-]{1,64}$/;
const NAME_MAX = 40;
const NAMELESS = 'Member';

const HOUR = 3600;
const RETRY_SECONDS = 60;
const TIMEOUT_MS = 5000;
const LIST_MAX = 1024 * 1024;

export interface Member {
  /** The member's number. */
  m: number;
  n: string;
  /** Addresses of the avatar and of the member's page, or empty. */
  a: string;
  c: string;
  /** Unix seconds. */
  iat: number;
  exp: number;
  /** The member writes as this artist site of theirs. */
  t?: 'a';
  ar?: string;
}

interface List<T> {
  file: string;
  seconds(env: Env): number;
  read(content: JsonObject): T;
  /** Whether the old list is good enough for a while when no new one can be had. */
  canWait?: true;
}

const KEYS: List<Map<string, string>> = {
  file: 'keys-v1.json',
  seconds: () => 6 * HOUR,
  read: ({ v, keys }) =>
    new Map(
      Object.entries(v === 1 && isObject(keys) ? keys : {}).filter(
        (entry): entry is [string, string] =>
          KEY_ID.test(entry[0]) && typeof entry[1] === 'string' && PUBLIC_KEY.test(entry[1]),
      ),
    ),
};

const BLOCKED: List<{ m: Set<unknown>; before: Map<string, unknown> }> = {
  file: 'blocked-v1.json',
  seconds: () => HOUR,
  read: ({ m, before }) => ({
    m: new Set(Array.isArray(m) ? m : []),
    before: new Map(Object.entries(isObject(before) ? before : {})),
  }),
};

const CLOSED: List<Set<unknown>> = {
  file: 'closed-v1.json',
  seconds: ({ TVR_GB_CLOSED_SEC }) => (Number(TVR_GB_CLOSED_SEC) > 0 ? Number(TVR_GB_CLOSED_SEC) : HOUR),
  read: ({ s }) => new Set(Array.isArray(s) ? s : []),
  canWait: true,
};

/** The lists are the same for all sites that this instance serves. */
const held = new Map<string, { content: unknown; until: number }>();

export const keys = (env: Env) => listOf(env, KEYS);
export const blocked = (env: Env) => listOf(env, BLOCKED);
export const closedSites = (env: Env) => listOf(env, CLOSED);

/** Who shows the pass. One that doesn't count is refused; with `soft` it is as if none had been shown. */
export async function checkPass(env: Env, pass: unknown): Promise<Member>;
export async function checkPass(env: Env, pass: unknown, soft: true): Promise<Member | undefined>;
export async function checkPass(env: Env, pass: unknown, soft = false): Promise<Member | undefined> {
  try {
    return await readPass(env, pass);
  } catch (error) {
    if (soft && error instanceof ApiError) return undefined;
    throw error;
  }
}

async function readPass(env: Env, pass: unknown): Promise<Member> {
  const [, payload = '', signature = ''] = PASS.exec(typeof pass === 'string' ? pass : '') ?? [];
  const said = saidIn(payload);
  const { k, m, n, iat, exp } = said;
  const isWhole = said['v'] === 1 && typeof k === 'string' && isCount(m) && typeof n === 'string';
  const key = isWhole && (await keys(env)).get(k);
  if (!key || !(await isSigned(payload, signature, key))) fail(401, 'err.gb.pass');
  if (!isCount(exp) || exp <= nowSeconds()) fail(401, 'err.gb.pass_exp');
  const issued = typeof iat === 'number' ? iat : 0;
  const { m: members, before } = await blocked(env);
  if (members.has(m) || Number(before.get(String(m)) ?? 0) > issued) fail(403, 'err.gb.blocked');
  const { a, c, t, ar } = said;
  return {
    m,
    n: [...n.replace(/\s+/g, ' ').trim()].slice(0, NAME_MAX).join('') || NAMELESS,
    a: matching(a, ADDRESS),
    c: matching(c, ADDRESS),
    iat: issued,
    exp,
    ...(t === 'a' && { t, ar: matching(ar, ARTIST_SITE) }),
  };
}

/** What the signed half says; an empty record when it can't be read. */
function saidIn(payload: string): JsonObject {
  try {
    const said = parseJson(new TextDecoder('utf-8', { fatal: true }).decode(bytesOf(payload)));
    return isObject(said) ? said : {};
  } catch {
    return {};
  }
}

/** The signature stands for the characters as they were sent, not for what they say. */
async function isSigned(payload: string, signature: string, publicKey: string): Promise<boolean> {
  try {
    const key = await crypto.subtle.importKey('raw', bytesOf(publicKey), 'Ed25519', false, ['verify']);
    return await crypto.subtle.verify('Ed25519', key, bytesOf(signature), new TextEncoder().encode(payload));
  } catch {
    return false;
  }
}

function bytesOf(base64url: string): Uint8Array<ArrayBuffer> {
  const binary = atob(base64url.replaceAll('-', '+').replaceAll('_', '/'));
  return Uint8Array.from(binary, (character) => character.charCodeAt(0));
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function matching(value: unknown, form: RegExp): string {
  return typeof value === 'string' && form.test(value) ? value : '';
}

async function listOf<T>(env: Env, { file, seconds, read, canWait }: List<T>): Promise<T> {
  const before = held.get(file) as { content: T; until: number } | undefined;
  if (before && Date.now() < before.until) return before.content;
  const life = seconds(env);
  const fetched = await fetchList(env, file, life);
  const content = fetched ? read(fetched) : (before?.content ?? read({}));
  if (fetched) held.set(file, { content, until: Date.now() + life * 1000 });
  else if (!before || canWait) {
    held.set(file, { content, until: Date.now() + Math.min(RETRY_SECONDS, life) * 1000 });
  }
  return content;
}

async function fetchList(env: Env, file: string, life: number): Promise<JsonObject | undefined> {
  const base = (env.TVR_GB_BASE || `${new URL(apiBase(env)).origin}/guestbook`).replace(/\/+$/, '');
  try {
    const answer = await fetch(`${base}/${file}`, {
      signal: AbortSignal.timeout(TIMEOUT_MS),
      cf: { cacheTtl: life, cacheEverything: true },
    });
    const content = answer.ok ? parseJson((await textUpTo(answer, LIST_MAX)) ?? '') : undefined;
    return isObject(content) ? content : undefined;
  } catch {
    return undefined;
  }
}
