// The addresses that an artist chooses: an own domain that leads to this deployment, or a handle under the service's
// domain. Visitors who come to the platform's own address are sent on to the chosen one.

import { fail, json } from '../common/answers.ts';
import { hmacHex, randomHex, safeEqual } from '../common/crypto.ts';
import { apiBase, type Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson, readJson } from '../common/json.ts';
import { nowIso } from '../common/time.ts';
import { seoRoute } from '../page/seo.ts';
import type { AdminCall, Call, Route } from '../routes.ts';
import { domainOf, isPlatformOrigin, PLATFORM_HOST, subOrigin } from './addresses.ts';
import { callService, refusal } from './call.ts';
import { commitNow, registerAndCommit } from './commit.ts';
import { afterSub } from './jobs.ts';
import { effective, ensureTvr, loadTvr, updateTvr } from './link.ts';
import { needsRegister } from './register.ts';
import { saveSub } from './subdomain.ts';

const DOMAIN_HOST = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+([a-z]{2,63}|xn--[a-z0-9-]{1,59})$/;
const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;
const VERIFY_MS = 8000;
/** The service visits the new address before it answers. */
const URL_CHANGE_MS = 20_000;
const HANDLE_MS = 15_000;

type Checked = { ok: true } | { ok: false; code: string; params: JsonObject };

export const domainRoutes: Route<AdminCall>[] = [
  ['POST', '/api/admin/domain', adminDomain],
  ['GET POST', '/api/admin/handle', adminHandle],
];

export const visitorRedirects: Route[] = [['GET HEAD', '/{name}', sendOn]];

/** The origin of an own domain as the artist wrote it. On a developer's own computer ports and plain http will do. */
export function normalizeDomain(input: unknown, env: Env): string {
  const isLocal = apiBase(env).startsWith('http://');
  const text = String(input ?? '').trim();
  const address = SCHEME.test(text) ? text : `https://${text}`;
  const url = text && URL.canParse(address) ? new URL(address) : undefined;
  const isBare = url?.pathname === '/' && !/[?#@]/.test(text);
  const isKnown = url?.protocol === 'https:' || (isLocal && url?.protocol === 'http:');
  if (!url || !isBare || !isKnown) fail(400, 'err.domain.invalid');
  if (!isLocal && (url.port || !DOMAIN_HOST.test(url.hostname))) fail(400, 'err.domain.invalid');
  return url.origin;
}

/** Whether this very site answers at the new address, which only it can prove. */
export async function reachCheck(newOrigin: string, requestOrigin: string, secret: string): Promise<Checked> {
  if (newOrigin === requestOrigin) return { ok: true };
  const challenge = randomHex(16);
  let status: number | undefined;
  try {
    const answer = await fetch(`${newOrigin}/.well-known/tavrin/verify?c=${challenge}`, {
      headers: { accept: 'application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(VERIFY_MS),
    });
    status = answer.status;
    const said = answer.ok ? parseJson(await answer.text()) : undefined;
    if (isObject(said) && typeof said.proof === 'string') {
      const isOurs = await safeEqual(said.proof, await hmacHex(secret, `verify:${challenge}`));
      return isOurs ? { ok: true } : { ok: false, code: 'err.domain.other_site', params: {} };
    }
  } catch {
    // Nobody is there.
  }
  return { ok: false, code: 'err.domain.not_reached', params: status === undefined ? {} : { status } };
}

/** Has the service take over the new address. `changed` false means that it knew it already. */
export async function requestUrlChange(
  env: Env,
  siteId: string,
  secret: string,
  newOrigin: string,
): Promise<(Checked & { ok: false }) | { ok: true; changed: boolean }> {
  const path = `/sites/${encodeURIComponent(siteId)}/url`;
  const answer = await callService(env, 'POST', path, { secret, timeout: URL_CHANGE_MS, body: { url: newOrigin } });
  if (!answer) return { ok: false, code: 'err.tvr.unreachable', params: {} };
  if (answer.ok) return { ok: true, changed: answer.data?.changed !== false };
  const { code, params } = refusal(answer);
  const unnamed = answer.status === 404 ? 'err.tvr.not_ready' : 'err.tvr.http';
  return { ok: false, code: code || unnamed, params: params ?? { status: answer.status } };
}

/** POST `/api/admin/domain`. Nothing is stored before the new address and the service have agreed. */
export async function adminDomain({ request, env, ctx, url, origin: before }: AdminCall): Promise<Response> {
  if (env.SITE_URL) fail(409, 'err.domain.env');
  const domain = normalizeDomain((await readJson(request)).domain, env);
  const link = await ensureTvr(env, url.origin);
  const { site_id, secret } = effective(env, link);
  const summary = async () => domainOf(env, (await loadTvr(env, true)).data, url.origin);
  if (domain === before && link.domain === domain) {
    return json({ ok: true, unchanged: true, domain: await summary() });
  }

  const reached = await reachCheck(domain, url.origin, secret ?? '');
  if (!reached.ok) fail(422, reached.code, { domain, ...reached.params });
  if (site_id && secret) {
    const taken = await requestUrlChange(env, site_id, secret, domain);
    if (!taken.ok) fail(taken.code === 'err.site.url_taken' ? 409 : 502, taken.code, { domain, ...taken.params });
  }
  await updateTvr(env, { origin: domain, domain, domain_at: nowIso(), domain_from: before });
  const commit = await commitNow(env, ctx, domain).catch((error) => {
    console.error('The catalog was not made with the new address', error);
    return null;
  });
  if (!site_id && needsRegister(env, link)) {
    ctx.waitUntil(registerAndCommit(env, ctx, domain).catch((error) => console.error('register', error)));
  }
  return json({ ok: true, tavrin: site_id ? 'changed' : 'not_registered', commit, domain: await summary() });
}

/** GET and POST `/api/admin/handle`: the service decides about handles, and its answer is handed on. */
export async function adminHandle({ request, env, url, origin }: AdminCall): Promise<Response> {
  const { site_id, secret } = effective(env, await ensureTvr(env, origin));
  if (!site_id || !secret) return json({ ok: false, error: { code: 'err.handle.not_registered' } });
  const path = `/sites/${encodeURIComponent(site_id)}/handle`;
  const wish = url.searchParams.get('h');
  const answer =
    request.method === 'POST'
      ? await callService(env, 'POST', path, {
          secret,
          timeout: HANDLE_MS,
          body: { handle: String((await readJson(request)).handle ?? '') },
        })
      : await callService(env, 'GET', wish === null ? path : `${path}?h=${encodeURIComponent(wish)}`, {
          secret,
          timeout: HANDLE_MS,
        });
  if (!answer?.data) fail(502, 'err.tvr.unreachable');
  if (!answer.ok) {
    const { code, params } = refusal(answer);
    fail([400, 409, 429].includes(answer.status) ? answer.status : 502, code || 'err.tvr.http', params ?? undefined);
  }
  if (answer.data.url) {
    const saved = await saveSub(env, answer.data).catch((error) => console.error('The sub-domain was not kept', error));
    if (saved) await afterSub(env, saved);
  }
  return json(answer.data);
}

/** The addresses that people and search engines come to. */
function isVisited(path: string): boolean {
  return path === '/robots.txt' || path === '/sitemap.xml' || seoRoute(path) !== undefined;
}

/** Sends visitors on to the site's own address. */
export async function sendOn({ request, env, url }: Call): Promise<Response | null> {
  return isVisited(url.pathname) ? visitorRedirect(env, url, request) : null;
}

/** Where a visitor of the platform's address is sent on to; nothing when he has come to the right one. */
export async function visitorRedirect(env: Env, url: URL, request: Request): Promise<Response | null> {
  const { data } = await loadTvr(env);
  if (!data || !isPlatformOrigin(env, url.origin)) return null;
  const isHandedOn = request.headers.has('x-forwarded-host');
  const target = data.domain || (isHandedOn ? '' : subOrigin(data));
  if (!URL.canParse(target)) return null;
  const { origin, host } = new URL(target);
  if (host === url.host || (data.domain && PLATFORM_HOST.test(host))) return null;
  return new Response(null, {
    status: 301,
    headers: { location: origin + url.pathname + url.search, 'cache-control': 'public, max-age=3600' },
  });
}
