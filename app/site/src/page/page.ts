// The visitor pages: which address is one, when the page is drawn anew, and how it is kept and sent. The page is drawn
// once per change of the site and stored; each instance remembers it with the view of every address asked for.
import { loadAdmin } from '../admin/account.ts';
import { fieldsStamp } from '../admin/fieldsrefresh.ts';
import { adminToken } from '../admin/guard.ts';
import { fnv1a, sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { isObject, parseJson } from '../common/json.ts';
import { PAGE_GEN, siteBox } from '../common/memory.ts';
import type { Call, Route } from '../routes.ts';
import { statsVisit } from '../service/stats.ts';
import { KEY } from '../store/objects.ts';
import { DATA_TAG, imageOrigin, type SeoContext } from './pagedata.ts';
import type { PageData } from './pagedata-types.ts';
import { tolerantReads } from './reads.ts';
import { scriptJson } from './scriptjson.ts';
import { learnSub, PAGE_PATHS, seoFile, seoPage, seoRoute, seoStringsFor, srtText } from './seo.ts';
import type { Route as View } from './seoviews.ts';
import { buildPage, makeStamp, NONCE_ATTRIBUTE } from './skin.ts';
import { storePage } from './stored.ts';

const MEMO_MS = 30_000;
const MAX_ROUTE_PAGES = 64;
/** No menu goes without a key, so this is drawn as a page that isn't there. */
const NOWHERE: View = { k: 'm', id: '' };
const HTML = 'text/html; charset=utf-8';
/** Where the frames of the affiliate programme that offers widgets come from. */
const WIDGET_ORIGIN = 'https://ads-partners.coupang.com';
const PLAIN_ORIGIN = /^https?:\/\/[a-z0-9.:-]+$/i;
const SETUP_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' blob:",
  "font-src 'self'",
  "connect-src 'self' https:",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');

/** A drawn page in three pieces: only the first differs from one address to another. */
interface Page {
  top: string;
  /** The page's data as JSON, nearly all of its length; empty when it has none. */
  data: string;
  end: string;
}

interface PageMemo {
  /** The count of changes that the page was made under. */
  gen: number;
  at: number;
  page: Page;
  seo: SeoContext;
  /** The page's data; absent when the page holds none that can be read. */
  d: PageData | undefined;
  pages: Map<string, RoutePage>;
  etag: string;
  /** Ads come with scripts, which every answer has to let in anew. */
  ads: boolean;
}

interface RoutePage {
  status: 200 | 404;
  top: string;
  etag: string;
}

interface HeaderOptions {
  ads: boolean;
  nonce: string;
  noindex: boolean;
  /** Origins of the service, of the games server and of the ranking files. */
  imgOrigin: string;
  games: string;
  rank: string;
}

export const pageRoutes: Route[] = [
  ['GET HEAD', '/', firstRun],
  ...PAGE_PATHS.map((path): Route => ['GET HEAD', path, visitorPage]),
  ['GET HEAD', '/robots.txt', crawlerFile],
  ['GET HEAD', '/sitemap.xml', crawlerFile],
  ['*', '/admin', ({ url }) => Response.redirect(`${url.origin}/admin/`, 301)],
];

async function firstRun(call: Call): Promise<Response | null> {
  return (await isNew(call.env)) ? setupPage(call) : null;
}

async function crawlerFile({ request, env, ctx, url }: Call): Promise<Response> {
  return seoFile(request, env, ctx, url.pathname, (await loadMemo(env, request, ctx)).seo);
}

/** Whether nobody has set the site up yet. */
async function isNew(env: Env): Promise<boolean> {
  if (adminToken(env)) return false;
  return !(await loadAdmin(env)).data && !(await loadAdmin(env, true)).data;
}

/** The admin screen, which begins with the set-up. */
async function setupPage({ request, env }: Call): Promise<Response> {
  const screen = await env.ASSETS.fetch(new URL('/admin/', request.url).href);
  const headers = new Headers(screen.headers);
  headers.set('Cache-Control', 'no-store');
  headers.set('X-Robots-Tag', 'noindex');
  headers.set('Referrer-Policy', 'no-referrer');
  headers.set('X-Content-Type-Options', 'nosniff');
  headers.set('Content-Security-Policy', SETUP_POLICY);
  headers.delete('ETag');
  return new Response(request.method === 'HEAD' ? null : screen.body, { status: screen.ok ? 200 : 503, headers });
}

/** For a browser whose address leads nowhere: the site's own page says so. Programs get the error. */
export async function lostPage(call: Call): Promise<Response | null> {
  return call.request.headers.get('accept')?.includes('text/html') ? visitorPage(call) : null;
}

async function visitorPage({ request, env, ctx, url }: Call): Promise<Response> {
  const view = seoRoute(url.pathname) ?? NOWHERE;
  statsVisit(request, env, ctx);
  const memo = await loadMemo(env, request, ctx);
  const { seo, ads } = memo;
  learnSub(request, env, ctx, seo);
  const { status, top, etag } = await routePage(env, request, memo, view);
  const country = visitorCountry(request);
  const body = (nonce = '') => {
    if (request.method === 'HEAD') return null;
    // Only the renderer's own attributes carry the sign: in a text the quotes are written differently.
    const fresh = (text: string) => (nonce ? text.replaceAll(NONCE_ATTRIBUTE, ` nonce="${nonce}"`) : text);
    return joined({ top: fresh(withMarks(top, country, env)), data: memo.page.data, end: fresh(memo.page.end) });
  };
  const options = {
    ads,
    nonce: ads ? makeNonce() : '',
    noindex: seo.off || status !== 200,
    imgOrigin: imageOrigin(env),
    games: seo.gm,
    rank: seo.gro,
  };
  if (ads) return new Response(body(options.nonce), { status, headers: pageHeaders('', options) });

  const tag = status === 200 ? (country ? `${etag.slice(0, -1)}-${country}"` : etag) : '';
  const headers = pageHeaders(tag, options);
  if (tag && request.headers.get('if-none-match') === tag) return new Response(null, { status: 304, headers });
  return new Response(body(), { status, headers });
}

/** The page of the site as it is now, drawn anew when anything that it shows has changed. */
export async function loadMemo(env: Env, request: Request, ctx: ExecutionContext): Promise<PageMemo> {
  const box = siteBox<{ memo?: PageMemo }>(env, 'page', () => ({}));
  if (box.memo && Date.now() - box.memo.at <= MEMO_MS && box.memo.gen === PAGE_GEN) return box.memo;
  // Taken before anything is read: a change that comes in meanwhile makes this page out of date at once.
  const gen = PAGE_GEN;
  const [db, ui, fields, stored] = await Promise.all([
    env.BUCKET.head(KEY.db),
    env.BUCKET.head(KEY.ui),
    fieldsStamp(env),
    env.BUCKET.get(KEY.page),
  ]);
  const stamp = makeStamp(db?.etag, ui?.etag, fields);
  const isFresh = stored && stored.customMetadata?.['stamp'] === stamp;
  if (!isFresh) await stored?.body.cancel();
  const made = isFresh ? await readPage(stored, request) : await drawPage(env, request);
  if (!isFresh && made.isWhole && gen === PAGE_GEN) {
    const about = { stamp: made.stamp, seo: JSON.stringify(made.seo) };
    ctx.waitUntil(storePage(env, joined(made.page), about, stored));
  }
  box.memo = {
    ...made,
    gen,
    at: Date.now(),
    pages: new Map(),
    etag: `"p${made.stamp.replace(/[^a-z0-9]/gi, '').slice(0, 60)}"`,
    ads: made.page.end.includes(NONCE_ATTRIBUTE),
  };
  return box.memo;
}

type MadePage = Pick<PageMemo, 'page' | 'seo' | 'd'> & { stamp: string; isWhole: boolean };

async function drawPage(env: Env, request: Request): Promise<MadePage> {
  const { frame, data, stamp, seo, isWhole } = await buildPage(env, request);
  const page = { ...split(frame), data: scriptJson(data) };
  return { page, d: data, stamp, seo, isWhole };
}

async function readPage(stored: R2ObjectBody, request: Request): Promise<MadePage> {
  const { stamp = '', seo = '' } = stored.customMetadata ?? {};
  const page = split(await stored.text());
  const d = parseJson(page.data);
  return {
    page,
    d: isObject(d) ? (d as unknown as PageData) : undefined,
    stamp,
    seo: readSeo(seo, request),
    isWhole: true,
  };
}

function readSeo(stored: string, request: Request): SeoContext {
  const known = parseJson(stored);
  const unknown = { origin: new URL(request.url).origin, lang: 'en', gsv: '', off: false, img: '', gm: '', gro: '' };
  return isObject(known) ? { ...unknown, ...known } : unknown;
}

/** The page with the view of one address in it. */
async function routePage(env: Env, request: Request, memo: PageMemo, route: View): Promise<RoutePage> {
  const key = `${route.k}/${route.id}`;
  const known = memo.pages.get(key);
  if (known) return known;
  const { page, seo } = memo;
  const reads = tolerantReads();
  const drawn = memo.d
    ? seoPage(
        page.top,
        memo.d,
        route,
        seo,
        await seoStringsFor(env, request, seo.lang, reads),
        await reads.or(lyricsOf(env, memo.d, route), ''),
      )
    : { status: route.k === 'home' ? (200 as const) : (404 as const), html: page.top };
  const hash = await sha256Hex(joined({ ...page, top: drawn.html }));
  const made: RoutePage = {
    status: drawn.status,
    top: drawn.html,
    etag: `${memo.etag.slice(0, -1)}-${hash8(key)}-${hash.slice(0, 8)}"`,
  };
  if (!reads.failed) memo.pages.set(key, made);
  const [oldest] = memo.pages.keys();
  if (memo.pages.size > MAX_ROUTE_PAGES && oldest !== undefined) memo.pages.delete(oldest);
  return made;
}

async function lyricsOf(env: Env, d: PageData, { k, id }: View): Promise<string> {
  if (k !== 'song' || !d.tracks.find((track) => track.id === id)?.ly) return '';
  const lyrics = await env.BUCKET.get(KEY.lyrics(id));
  return lyrics ? srtText(await lyrics.text()) : '';
}

function split(html: string): Page {
  const start = html.indexOf(DATA_TAG) + DATA_TAG.length;
  const end = html.indexOf('</script>', start);
  if (start < DATA_TAG.length || end === -1) return { top: html, data: '', end: '' };
  return { top: html.slice(0, start), data: html.slice(start, end), end: html.slice(end) };
}

function joined({ top, data, end }: Page): string {
  return top + data + end;
}

/** The country that the platform knows the visitor to be in; "T1" stands for an anonymous network. */
function visitorCountry(request: Request): string {
  const country = (request.cf?.country as string | undefined) ?? '';
  return /^[A-Z]{2}$/.test(country) && country !== 'XX' ? country : '';
}

/** What the page's scripts can't know by themselves: the country, and which of several sites at this address it is. */
function withMarks(html: string, country: string, { TVR_SITE_NAME, SITE_URL }: Env): string {
  const marks = (country && ` data-tvr-cc="${country}"`) + (TVR_SITE_NAME ? ` data-tvr-site="${SITE_URL}"` : '');
  return marks ? html.replace(/<html(?=[\s/>])/i, (tag) => tag + marks) : html;
}

function makeNonce(): string {
  return btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(16))));
}

/** A short name for a route: 32-bit FNV-1a in base 36. */
function hash8(text: string): string {
  return fnv1a(text).toString(36);
}

export function pageHeaders(etag: string, options: HeaderOptions): Headers {
  const { ads, noindex } = options;
  const headers = new Headers({
    'Content-Type': HTML,
    'Cache-Control': ads ? 'no-store' : 'no-cache',
    'Content-Security-Policy': (ads ? adsPolicy(options) : policy(options)).join('; '),
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'strict-origin-when-cross-origin',
  });
  if (etag) headers.set('ETag', etag);
  if (noindex) headers.set('X-Robots-Tag', 'noindex');
  return headers;
}

function policy({ imgOrigin, games, rank }: HeaderOptions): string[] {
  const gamesOrigin = PLAIN_ORIGIN.test(games) ? games : '';
  const rankOrigin = PLAIN_ORIGIN.test(rank) ? rank : '';
  const list = (...sources: string[]) => [...new Set(sources)].filter(Boolean).join(' ');
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    // A service on the developer's own computer has its pictures there, too.
    `img-src 'self' data: https:${imgOrigin.startsWith('http:') ? ` ${imgOrigin}` : ''}`,
    `frame-src ${list(WIDGET_ORIGIN, gamesOrigin)}`,
    "media-src 'self'",
    "font-src 'self' data:",
    `connect-src ${list("'self'", imgOrigin, gamesOrigin, rankOrigin)}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'self'",
    "object-src 'none'",
  ];
}

function adsPolicy({ nonce }: HeaderOptions): string[] {
  return [
    "object-src 'none'",
    `script-src 'nonce-${nonce}' 'unsafe-inline' 'unsafe-eval' 'strict-dynamic' https: http:`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'self'",
  ];
}
