// Where one deployment hosts several artist sites, this front finds out which of them a request is for, and lets the
// single site answer it over its own part of the bucket. A site is named by the path (`/s/wind/…`), which programs and the
// service use, or by a cookie, with which a browser stays with one site on the plain addresses.
import { cookieOf } from '../admin/session.ts';
import { ApiError, errorResponse, fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { callOf } from '../routes.ts';
import { sendOn } from '../service/domain.ts';
import { hopLand, multiAdmin } from './admin.ts';
import { firstSite, isSiteName, loadReg, SITE_COOKIE, siteOf } from './registry.ts';
import { siteEnv } from './sitebucket.ts';
import { syncRegPv, syncRegSub, syncTitle } from './sync.ts';

const SITE_PATH = /^\/s\/([a-z0-9-]{1,40})(\/.*)?$/;
const CHOOSE_PATH = /^\/_site\/([a-z0-9-]{1,40})$/;
/** Files that all sites have in common. */
const STATIC = /^\/(admin|_app|_skins)\/|^\/favicon\.ico$/;

/** What the front uses of the program for one site. */
export interface SingleSite {
  fetch(request: Request, env: Env, ctx: ExecutionContext): Promise<Response>;
  scheduled(event: ScheduledController, env: Env, ctx: ExecutionContext): Promise<void>;
  version(env: Env): Response;
}

/** The site that a request is for, and the request as that site sees it. */
interface Resolution {
  site: string;
  how: 'path' | 'cookie';
  /** The site's address. */
  base: string;
  url: URL;
  request: Request;
}

export async function multiFetch(
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  single: SingleSite,
): Promise<Response> {
  try {
    return await route(request, env, ctx, single);
  } catch (error) {
    if (error instanceof ApiError) return errorResponse(error);
    console.error(request.method, new URL(request.url).pathname, error);
    return errorResponse(new ApiError(500, 'err.server'));
  }
}

async function route(request: Request, env: Env, ctx: ExecutionContext, single: SingleSite): Promise<Response> {
  const url = new URL(request.url);
  const isRead = request.method === 'GET' || request.method === 'HEAD';
  if (url.pathname === '/api/version' && isRead) return single.version(env);
  if (url.pathname === '/_hop') return hopLand(env, url, url.searchParams.get('site'), true);
  const chosen = CHOOSE_PATH.exec(url.pathname)?.[1];
  if (chosen && isSiteName(chosen) && siteOf((await loadReg(env, true)).data, chosen)) {
    return goTo('/admin/', SITE_COOKIE(chosen, url));
  }

  const found = await resolve(request, env);
  if (found?.how === 'path') return byPath(found, request, env, ctx, single);
  const resolved = found ?? resolution(request, url, await firstSite(env, url.origin), 'cookie', url.pathname);
  const given = await answer(resolved, env, ctx, single);
  const headers = new Headers(given.headers);
  // Another cookie makes another site of the same address.
  if (given.status >= 300 && given.status < 400 && given.status !== 304) headers.set('cache-control', 'no-store');
  else if (!url.searchParams.has('v')) headers.append('vary', 'Cookie');
  if (!found) headers.append('set-cookie', SITE_COOKIE(resolved.site, url));
  return new Response(given.body, { status: given.status, headers });
}

/** A request under `/s/` and the site's name. */
async function byPath(
  resolved: Resolution,
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  single: SingleSite,
): Promise<Response> {
  const { site, base, url } = resolved;
  const path = url.pathname;
  const isRead = request.method === 'GET' || request.method === 'HEAD';
  // The service hands on the visitors of the site's sub-domain this way; they are where they belong.
  const isHandedOn = request.headers.has('x-forwarded-host');
  if (isRead && !isHandedOn) {
    const elsewhere = await sendOn(callOf(resolved.request, siteEnv(env, site, base), ctx));
    if (elsewhere) return elsewhere;
    const isBrowser = request.headers.get('accept')?.includes('text/html');
    if (isBrowser && !/^\/(api|\.well-known)\//.test(path)) return goTo(path + url.search, SITE_COOKIE(site, url));
  }
  if (path === '/_hop') return hopLand(env, url, site, false);
  if (path === '/admin') return new Response(null, { status: 301, headers: { location: 'admin/' } });
  if (STATIC.test(path))
    return env.ASSETS.fetch(new Request(url, { method: request.method, headers: request.headers }));
  return answer(resolved, env, ctx, single);
}

async function answer(resolved: Resolution, env: Env, ctx: ExecutionContext, single: SingleSite): Promise<Response> {
  const { site, base, url, request } = resolved;
  const senv = siteEnv(env, site, base);
  // Answered under a closed site too: it is the artist's way to the other ones.
  const own = await multiAdmin(callOf(request, senv, ctx));
  if (own) return own;
  const response = await single.fetch(request, senv, ctx);
  const sync = response.ok && syncOf(request.method, url.pathname);
  if (sync)
    ctx.waitUntil(sync(env, senv, site).catch((error) => console.error('The list of sites lags behind', error)));
  return response;
}

/** What the list of sites shows and this request may have changed. */
function syncOf(method: string, path: string) {
  if (path === '/api/admin/site/profile') return syncRegPv;
  if (path === '/api/admin/handle') return syncRegSub;
  return path === '/api/admin/site' && method === 'PUT' ? syncTitle : undefined;
}

/** The site that the request names, by its path or its cookie; nothing when it names none that is there. */
async function resolve(request: Request, env: Env): Promise<Resolution | null> {
  const url = new URL(request.url);
  const [, named, rest = '/'] = SITE_PATH.exec(url.pathname) ?? [];
  if (isSiteName(named)) {
    if (!(await isListed(env, named))) fail(404, 'err.not_found');
    // Two slashes at the start of an address would lead to another host.
    return resolution(request, url, named, 'path', rest.replace(/^\/+/, '/'));
  }
  const chosen = cookieOf(request, 'tvr_site');
  return isSiteName(chosen) && (await isListed(env, chosen))
    ? resolution(request, url, chosen, 'cookie', url.pathname)
    : null;
}

/** Another instance may have made the site a moment ago. */
async function isListed(env: Env, site: string): Promise<boolean> {
  return Boolean(siteOf((await loadReg(env)).data, site) ?? siteOf((await loadReg(env, true)).data, site));
}

function resolution(request: Request, outer: URL, site: string, how: Resolution['how'], path: string): Resolution {
  const base = `${outer.origin}/s/${site}`;
  const url = new URL(outer);
  url.pathname = path;
  const headers = new Headers(request.headers);
  // A page under the site's address is a page of this site, which knows nothing of the part before its own paths.
  const within = (name: string) => {
    const value = headers.get(name);
    return value === base || value?.startsWith(`${base}/`) ? value!.slice(base.length) : undefined;
  };
  if (within('origin') !== undefined) headers.set('origin', outer.origin);
  const referer = within('referer');
  if (referer !== undefined) headers.set('referer', outer.origin + (referer || '/'));
  const inner = new Request(new Request(url, request), { headers, redirect: 'manual' });
  return { site, how, base, url, request: inner };
}

function goTo(location: string, cookie: string): Response {
  return new Response(null, { status: 302, headers: { location, 'set-cookie': cookie, 'cache-control': 'no-store' } });
}
