// What the site counts: plays, visits, guestbook posts and likes, one data point each. A point holds coarse classes
// only, never an address or the name of a browser, and nothing here can delay or fail an answer.
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { cookieOf } from '../admin/session.ts';
import { fail } from '../common/answers.ts';
import { sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { readJson } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { serviceOrigins } from '../files/cors.ts';
import type { Call, Route } from '../routes.ts';

const LIKE_BODY_MAX = 512;
const HOST_MAX = 64;
/** A player that starts to listen asks for at least the first so many bytes; less is a probe. */
const START_BYTES = 1024;
const LOCAL_ADDRESS = /^http:\/\/(localhost|127\.0\.0\.1)(:\d+)?\//;

const BOT = new RegExp(
  [
    'bot\\b|crawl|spider|slurp',
    'bingpreview|facebookexternalhit|embedly|whatsapp|skypeuripreview',
    'headless|lighthouse',
    'pingdom|uptimerobot',
    'curl/|wget/|python|go-http|java/|okhttp|axios|node-fetch|undici|scrapy',
    'feedfetcher|mediapartners',
  ].join('|'),
  'i',
);
const TABLET = /ipad|tablet|playbook|silk|kindle|sm-t\d|nexus (7|9|10)\b/i;
const MOBILE = /mobi|iphone|ipod|android|windows phone|iemobile|opera mini/i;

/** Where visitors come from. A domain covers its sub-domains; `.*` at the end stands for any country's domain. */
const SOCIAL = hosts(
  'facebook.com fb.com fb.me instagram.com threads.net threads.com x.com twitter.com t.co youtube.com youtu.be',
  'tiktok.com reddit.com linkedin.com lnkd.in pinterest.* kakao.com kakaocdn.net band.us line.me discord.com',
  'discord.gg t.me telegram.org soundcloud.com bsky.app tumblr.com weibo.com vk.com naver.me blog.naver.com',
  'cafe.naver.com suno.com udio.com bandcamp.com spotify.com music.apple.com',
);
const SEARCH = hosts(
  'google.* bing.com naver.com daum.net yahoo.* duckduckgo.com baidu.com yandex.* ecosia.org seznam.cz qwant.com',
  'so.com sogou.com search.brave.com startpage.com',
);
const SERVICE_HOST = new URL(SERVICE_ORIGIN).hostname;
const PORTAL_HOST = 'nimbrel.com';

export type RefKind = 'direct' | 'internal' | 'tavrin' | 'nimbrel' | 'social' | 'search' | 'other';
export type Device = 'bot' | 'tablet' | 'mobile' | 'desktop';

/** Called for every answered read of a song's audio; the first part of one listening is the play. */
export function statsPlay(request: Request, env: Env, ctx: ExecutionContext, id: string): void {
  count(request, env, ctx, (host) => stPlayBlobs(request, host, id, serviceOrigins(env)));
}

export function statsVisit(request: Request, env: Env, ctx: ExecutionContext): void {
  count(request, env, ctx, (host) => stVisitBlobs(request, host));
}

export function statsGuestbook(request: Request, env: Env, ctx: ExecutionContext): void {
  count(request, env, ctx, () => blobsOf('g', request, '', ''));
}

function count(
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  blobsFor: (host: string) => string[] | undefined,
): void {
  try {
    const host = new URL(request.url).hostname;
    write(env, ctx, host, blobsFor(host));
  } catch (error) {
    console.error(error);
  }
}

export const likeRoutes: Route[] = [['POST', '/api/like', likePost]];

export async function likePost({ request, env, ctx, url }: Call): Promise<Response> {
  const { id, on } = await readJson(request, LIKE_BODY_MAX);
  if (typeof id !== 'string' || !RECORD_KEY.test(id) || typeof on !== 'boolean') fail(400, 'err.request.invalid');
  try {
    write(env, ctx, url.hostname, await likeBlobs(request, url.hostname, id, on), [1, Date.now()]);
  } catch (error) {
    console.error(error);
  }
  return new Response(null, { status: 204, headers: { 'cache-control': 'no-store' } });
}

export function write(
  env: Env,
  ctx: ExecutionContext,
  host: string,
  blobs: string[] | undefined,
  doubles: number[] = [1],
): void {
  if (!blobs) return;
  const point = { indexes: [(env.TVR_STAT_HOST || host).slice(0, 96)], blobs, doubles };
  try {
    env.TVR_STATS?.writeDataPoint(point);
  } catch {
    // One uncounted event is no harm.
  }
  const tee = env.TVR_STATS_TEE ?? '';
  if (!LOCAL_ADDRESS.test(tee)) return;
  const headers = { 'content-type': 'application/json' };
  ctx.waitUntil(fetch(tee, { method: 'POST', headers, body: JSON.stringify(point) }).catch(() => {}));
}

export function stPlayBlobs(
  request: Request,
  selfHost: string,
  id: string,
  allowed: readonly string[],
): string[] | undefined {
  if (request.method !== 'GET' || !stPlayStart(request.headers.get('range'))) return undefined;
  return blobsOf('p', request, stSource(request, selfHost, allowed), id);
}

export function stVisitBlobs(request: Request, selfHost: string): string[] | undefined {
  if (request.method !== 'GET') return undefined;
  return blobsOf('v', request, ...stRef(request.headers.get('referer'), selfHost));
}

/** The salt ties the visitor's hash to this site, so that nobody can be followed from one site to another. */
export async function likeBlobs(
  request: Request,
  salt: string,
  id: string,
  on: boolean,
): Promise<string[] | undefined> {
  const blobs = blobsOf('l', request, on ? '1' : '0', id);
  if (!blobs) return undefined;
  const day = new Date().toISOString().slice(0, 10);
  return [...blobs, await likeHash(request.headers.get('cf-connecting-ip') ?? '', day, salt)];
}

/** The same visitor is one number for one day only. */
export async function likeHash(ip: string, day: string, salt: string): Promise<string> {
  return (await sha256Hex(`${day}|${ip}|${salt}`)).slice(0, 16);
}

/** A point's texts; nothing for whoever isn't counted. */
function blobsOf(kind: string, request: Request, fifth: string, sixth: string): string[] | undefined {
  const device = stDevice(request.headers.get('user-agent') ?? '');
  if (stSkip(request) || device === 'bot') return undefined;
  return [kind, stCountry(request), device, stLang(request.headers.get('accept-language') ?? ''), fifth, sixth];
}

/** The owner's own visits, and pages that a browser loads before anyone wants to see them. */
export function stSkip(request: Request): boolean {
  if (cookieOf(request, 'tvr_s')) return true;
  const purpose = request.headers.get('sec-purpose') ?? request.headers.get('purpose') ?? '';
  return /prefetch|prerender/i.test(purpose);
}

export function stCountry(request: Request): string {
  const known = (request.cf?.country as string | undefined) ?? request.headers.get('cf-ipcountry') ?? '';
  const code = known.toUpperCase();
  return /^[A-Z][A-Z0-9]$/.test(code) ? code : 'XX';
}

export function stDevice(userAgent: string): Device {
  if (userAgent === '' || BOT.test(userAgent)) return 'bot';
  if (TABLET.test(userAgent) || (/android/i.test(userAgent) && !/mobile/i.test(userAgent))) return 'tablet';
  return MOBILE.test(userAgent) ? 'mobile' : 'desktop';
}

/** The first language that the visitor prefers; its region only where the texts differ. */
export function stLang(acceptLanguage: string): string {
  const tag = /^\s*([a-z]{2,3})(?:[-_]([a-z0-9]{2,8}))?(?![a-z0-9])/i.exec(acceptLanguage);
  if (!tag) return 'xx';
  const [language, region] = [tag[1]!.toLowerCase(), tag[2]?.toLowerCase() ?? ''];
  if (language === 'zh' && ['tw', 'hk', 'mo', 'hant'].includes(region)) return 'zh-tw';
  return language === 'pt' && region === 'br' ? 'pt-br' : language;
}

/** What kind of place the visitor comes from, and its host where that is another one. */
export function stRef(referer: string | null, selfHost: string): [RefKind, string] {
  if (!referer || !URL.canParse(referer)) return ['direct', ''];
  const from = new URL(referer).hostname.toLowerCase();
  if (from === selfHost.toLowerCase()) return ['internal', ''];
  const host = from
    .replace(/^www\./, '')
    .replace(/^m\./, '')
    .slice(-HOST_MAX);
  if (host === SERVICE_HOST) return ['tavrin', host];
  if (host === PORTAL_HOST || host.endsWith(`.${PORTAL_HOST}`)) return ['nimbrel', host];
  if (SOCIAL.test(host)) return ['social', host];
  return [SEARCH.test(host) ? 'search' : 'other', host];
}

/** Whether a song was played on the service's pages, on the site's own, or somewhere else. */
export function stSource(request: Request, selfHost: string, allowed: readonly string[]): 'tvr' | 'site' | 'x' {
  if (allowed.includes(request.headers.get('origin') ?? '')) return 'tvr';
  return stRef(request.headers.get('referer'), selfHost)[0] === 'internal' ? 'site' : 'x';
}

/** Players fetch a song in several ranges; only the one that begins it counts. */
export function stPlayStart(range: string | null): boolean {
  if (range === null) return true;
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range.trim()) ?? [];
  return first !== undefined && Number(first) === 0 && (!last || Number(last) >= START_BYTES - 1);
}

function hosts(...lists: string[]): RegExp {
  const domains = lists.join(' ').split(' ');
  const pattern = domains.map((domain) => domain.replaceAll('.', '\\.').replace('\\.*', '\\.[a-z.]+')).join('|');
  return new RegExp(`(^|\\.)(${pattern})$`);
}
