// Sessions and their cookies. A session is nothing but a signed expiry time that the client carries, so nothing is stored
// for it and a new password ends them all.

import { json } from '../common/answers.ts';
import { hmacHex, safeEqual } from '../common/crypto.ts';
import type { JsonObject } from '../common/json.ts';
import { nowSeconds } from '../common/time.ts';
import type { AdminRecord } from './account.ts';

export const KEPT_SECONDS = 30 * 24 * 3600;
export const SHORT_SECONDS = 12 * 3600;
const SESSION = /^([0-9]{9,12})\.([0-9a-f]{64})$/;

/** `tvr_li` only tells the scripts of the visitor page that asking for the login state is worth it. */
const COOKIES = {
  tvr_s: 'Path=/; HttpOnly; Secure; SameSite=Strict',
  tvr_li: 'Path=/; Secure; SameSite=Lax',
};

export async function sessionValid(request: Request, record: AdminRecord): Promise<boolean> {
  return (await sessionExpiry(request, record)) !== null;
}

/** When the request's session ends, or nothing when it has no valid one. */
export async function sessionExpiry(request: Request, record: AdminRecord): Promise<number | null> {
  for (const session of presented(request)) {
    const [expiry = '', signature = ''] = session.split('.');
    if (Number(expiry) < nowSeconds()) continue;
    if (await safeEqual(await hmacHex(record.session_key, `sess:${expiry}`), signature)) return Number(expiry);
  }
  return null;
}

/**
 * What the request shows as its session. A browser may send several cookies of the name, for example one of a domain
 * above. The header is for clients without cookies and counts only without one.
 */
export function presented(request: Request): string[] {
  const cookies = cookiesOf(request, 'tvr_s').filter(Boolean);
  const sessions = cookies.length > 0 ? cookies : [request.headers.get('x-tvr-session') ?? ''];
  return sessions.filter((session) => SESSION.test(session));
}

export function cookieOf(request: Request, name: string): string {
  return cookiesOf(request, name)[0] ?? '';
}

function cookiesOf(request: Request, name: string): string[] {
  const pairs = (request.headers.get('cookie') ?? '').split(';').map((pair) => pair.trimStart());
  return pairs.filter((pair) => pair.startsWith(`${name}=`)).map((pair) => pair.slice(name.length + 1));
}

export async function sessionUntil(record: AdminRecord, expiry: number): Promise<string> {
  return `${expiry}.${await hmacHex(record.session_key, `sess:${expiry}`)}`;
}

function newSession(record: AdminRecord, keep: boolean): Promise<string> {
  return sessionUntil(record, nowSeconds() + (keep ? KEPT_SECONDS : SHORT_SECONDS));
}

/** The cookie of a new session; one that is not kept ends with the browser. */
export async function makeCookie(record: AdminRecord, keep = true): Promise<string> {
  return cookie('tvr_s', await newSession(record, keep), keep ? KEPT_SECONDS : undefined);
}

export function cookie(name: keyof typeof COOKIES, value: string, maxAge?: number): string {
  return `${name}=${value}; ${COOKIES[name]}${maxAge === undefined ? '' : `; Max-Age=${maxAge}`}`;
}

export function withCookies(answer: Response, ...cookies: string[]): Response {
  for (const one of cookies) answer.headers.append('set-cookie', one);
  return answer;
}

/** Answers a successful login. A desktop client keeps no cookies and gets the session itself. */
export async function signIn(
  request: Request,
  record: AdminRecord,
  keep: boolean,
  answer: JsonObject,
): Promise<Response> {
  const session = await newSession(record, keep);
  const desktop = request.headers.get('x-tvr-client') === 'pc';
  const maxAge = keep ? KEPT_SECONDS : undefined;
  return withCookies(
    json({ ok: true, ...answer, ...(desktop ? { session } : {}) }),
    cookie('tvr_s', session, maxAge),
    cookie('tvr_li', '1', maxAge),
  );
}
