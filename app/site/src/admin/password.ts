// The artist's password: how it is kept, and how often one may guess it.

import { fail, invalid } from '../common/answers.ts';
import { hex, randomHex, safeEqual, sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { charLen } from '../common/limits.ts';
import { getJson, KEY } from '../store/objects.ts';
import type { PasswordHash } from './account.ts';

const MAX_FAILURES = 5;
const LOCK_MS = 15 * 60_000;
const PASSWORD_MIN = 6;
const PASSWORD_MAX = 200;
const HASH_ROUNDS = 20_000;

export function vPassword(value: unknown): string {
  if (typeof value !== 'string' || charLen(value) < PASSWORD_MIN) {
    fail(400, 'err.setup.password_short', { min: PASSWORD_MIN });
  }
  return value.length <= PASSWORD_MAX ? value : invalid('password');
}

export async function hashPassword(password: string): Promise<PasswordHash> {
  const salt = randomHex(16);
  return { alg: 'pbkdf2-sha256', iter: HASH_ROUNDS, salt, hash: await derive(password, salt, HASH_ROUNDS) };
}

export async function passwordMatches(given: unknown, { alg, iter, salt, hash }: PasswordHash): Promise<boolean> {
  if (alg !== 'pbkdf2-sha256') return false;
  const password = typeof given === 'string' && given.length <= PASSWORD_MAX ? given : '';
  return (await safeEqual(await derive(password, salt, iter), hash)) && password !== '';
}

async function derive(password: string, salt: string, iterations: number): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits']);
  const saltBytes = Uint8Array.from(salt.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt: saltBytes, iterations },
    key,
    256,
  );
  return hex(bits);
}

/** A guess that has been counted, and how many failures there were before it. */
type Guess = { key: string; before: number };

/**
 * Counts a guess at the password as a failure, and refuses it while its address is locked out. This comes before the
 * password is looked at, so that of many guesses sent together none slips through.
 */
export async function countGuess(request: Request, env: Env): Promise<Guess> {
  const key = KEY.loginFail((await sha256Hex(`ip:${guesserOf(request)}`)).slice(0, 24));
  for (;;) {
    const { data, etag } = await getJson<{ fails?: number; until?: string }>(env, key);
    const left = Date.parse(data?.until ?? '') - Date.now();
    if (left > 0) fail(429, 'err.auth.locked', { minutes: Math.ceil(left / 60_000) });
    const before = data?.until ? 0 : (data?.fails ?? 0);
    const until = new Date(Date.now() + LOCK_MS).toISOString();
    const counted = before + 1 < MAX_FAILURES ? { fails: before + 1 } : { fails: 0, until };
    const onlyIf = etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' };
    if (await env.BUCKET.put(key, JSON.stringify(counted), { onlyIf })) return { key, before };
  }
}

export function wrongGuess({ before }: Guess, code: string): never {
  const left = MAX_FAILURES - before - 1;
  if (left > 0) fail(401, code, { left });
  fail(429, 'err.auth.locked', { minutes: LOCK_MS / 60_000 });
}

/** The guess was right: `fails` failures are left. */
export async function rightGuess(env: Env, { key }: Guess, fails = 0): Promise<void> {
  if (fails > 0) await env.BUCKET.put(key, JSON.stringify({ fails }));
  else await env.BUCKET.delete(key);
}

/** The client's address. Of IPv6 it is the network, since everybody has more addresses there than could be locked out. */
function guesserOf(request: Request): string {
  const address = request.headers.get('cf-connecting-ip') ?? 'local';
  if (!address.includes(':') || !URL.canParse(`http://[${address}]`)) return address;
  const [start = '', end] = new URL(`http://[${address}]`).hostname.slice(1, -1).split('::');
  const [first, last] = [start, end ?? ''].map((part) => part.split(':').filter(Boolean));
  const zeros = end === undefined ? [] : Array(8 - first!.length - last!.length).fill('0');
  return `${[...first!, ...zeros, ...last!].slice(0, 4).join(':')}::/64`;
}
