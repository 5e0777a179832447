// The artist's way between the sites of one deployment: listing and making them, and taking the login along.

import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { noFamous } from '../admin/famous.ts';
import { artist } from '../admin/guard.ts';
import { hopCookies, hopToken } from '../admin/hop.ts';
import { ApiError, fail, json } from '../common/answers.ts';
import { apiBase, type Env } from '../common/env.ts';
import { isObject, readJson } from '../common/json.ts';
import { type AdminCall, type Route, road } from '../routes.ts';
import { callService, refusal } from '../service/call.ts';
import { storedOrigin } from '../service/commit.ts';
import { effective, ensureTvr } from '../service/link.ts';
import { createSite } from './create.ts';
import { deleteChannel } from './gone.ts';
import { isSiteName, loadReg, type Registry, SITE_COOKIE, siteOf, sitesByAge, TITLE_MAX } from './registry.ts';
import { type SiteEnv, siteEnv } from './sitebucket.ts';
import { regPvs, regSubs } from './sync.ts';

const TAB_MAX = 30;
const HANDLE_MIN = 3;
const HANDLE_MAX = 30;
const HANDLE_RE = /^[a-z0-9](?!.*--)[a-z0-9-]{1,28}[a-z0-9]$/;
const CHECK_MS = 10_000;

/** A request of the artist on one of the sites. */
interface MultiCall extends AdminCall {
  site: string;
  /** The whole deployment, where `env` is the site's part of it. */
  all: Env;
}

/** Whether a handle can be had, and the text that says why not. */
interface HandleCheck {
  handle: string;
  free: boolean;
  code: string | null;
}

const ROUTES: Route<MultiCall>[] = [
  ['GET', '/api/admin/multi', listSites],
  ['GET', '/api/admin/multi/pick', listForSwitcher],
  ['POST', '/api/admin/multi/hop', hop],
  ['POST', '/api/admin/multi/use', use],
  ['GET', '/api/admin/multi/check', check],
  ['POST', '/api/admin/multi/new', newSite],
  ['POST', '/api/admin/multi/delete', remove],
  ['*', '/api/admin/multi{name}', () => fail(404, 'err.not_found')],
];

/** Answers what lies below `/api/admin/multi`, for a site's own environment. */
export const multiAdmin = road(async (call): Promise<MultiCall> => {
  const { DEPLOYMENT: all, TVR_SITE_NAME: site } = call.env as SiteEnv;
  return { ...(await artist(call)), all, site };
}, ROUTES);

async function listSites({ site, all, url }: MultiCall): Promise<Response> {
  const data = await regSubs(all, url.origin, (await loadReg(all, true)).data);
  const sites = sitesByAge(data).map((name) => {
    const { title, t } = data.sites[name]!;
    return { name, title, t, base: `${url.origin}/s/${name}`, url: addressOf(data, name, url.origin) };
  });
  return json({ ok: true, current: site, sites, count: sites.length });
}

async function listForSwitcher({ site, all, url }: MultiCall): Promise<Response> {
  const data = await regPvs(all, (await loadReg(all, true)).data);
  const sites = Object.entries(data.sites).map(([name, { title, pv = '' }]) => ({
    name,
    title: title || name,
    pv,
    img: pv && `${url.origin}/s/${name}/p?v=${pv}`,
    url: addressOf(data, name, url.origin),
  }));
  sites.sort((a, b) => a.title.localeCompare(b.title));
  return json({ ok: true, current: site, sites, count: sites.length });
}

function addressOf(data: Registry, name: string, origin: string): string {
  const { sub } = data.sites[name]!;
  return sub ? `https://${sub}` : `${origin}/s/${name}`;
}

/** An address that opens the admin screen of another site without a new login. */
async function hop({ request, env, all, url }: MultiCall): Promise<Response> {
  const body = await readJson(request);
  const site = await listed(all, body['site']);
  const tab = cleanTab(body['tab']);
  const token = await hopToken(request, env, site);
  // Whoever works through the sub-domain of one site goes on under that of the other.
  const { sub } = (await loadReg(all)).data.sites[site] ?? {};
  const host = sub && request.headers.has('x-forwarded-host') ? `https://${sub}` : url.origin;
  const query = new URLSearchParams({ site, t: token, ...(tab && { tab }) });
  return json({ ok: true, site, url: `${host}/_hop?${query}` });
}

async function use({ request, all, url }: MultiCall): Promise<Response> {
  const site = await listed(all, (await readJson(request))['site']);
  return json({ ok: true, site }, 200, { 'set-cookie': SITE_COOKIE(site, url) });
}

/** The name, when a site goes by it. */
async function listed(all: Env, value: unknown): Promise<string> {
  const name = String(value ?? '');
  const isThere = isSiteName(name) && siteOf((await loadReg(all, true)).data, name);
  return isThere ? name : fail(404, 'err.not_found');
}

async function check({ env, url }: MultiCall): Promise<Response> {
  return json({ ok: true, check: await handleFree(env, clean(url.searchParams.get('h'))) });
}

async function newSite({ request, env, all, ctx, url }: MultiCall): Promise<Response> {
  const body = await readJson(request);
  const title = String(body['title'] ?? '')
    .trim()
    .slice(0, TITLE_MAX);
  if (title) noFamous([title], 'name');
  const handle = clean(body['handle']);
  if (handle) {
    const { free, code } = await handleFree(env, handle);
    const status = code === 'err.handle.unreachable' ? 502 : 409;
    const params = { field: 'handle', min: HANDLE_MIN, max: HANDLE_MAX };
    if (!free) fail(status, code ?? 'handle.err.taken', params);
  }
  const site = await createSite(all, ctx, url.origin, { title, handle, want: String(body['name'] || handle || title) });
  const answer = {
    ok: true,
    site,
    base: `${url.origin}/s/${site}`,
    handle: handle || null,
    url: handle ? `https://${handle}.${serviceHost(all)}` : null,
  };
  return json(answer, 201, body['stay'] === true ? {} : { 'set-cookie': SITE_COOKIE(site, url) });
}

/** Handles stand before the service's own name. A service on the developer's computer stands in for the real one. */
function serviceHost(env: Env): string {
  const { protocol, host } = new URL(apiBase(env));
  return protocol === 'https:' ? host : new URL(SERVICE_ORIGIN).host;
}

async function remove({ request, site, all, ctx, url }: MultiCall): Promise<Response> {
  const result = await deleteChannel(all, ctx, await readJson(request), url.origin);
  const next = result.deleted === site && { 'set-cookie': SITE_COOKIE(result.next?.name ?? '', url) };
  return json(result, 200, next || {});
}

/** Asks the service in the name of the current site, also for a handle that is meant for another one. */
async function handleFree(senv: Env, handle: string): Promise<HandleCheck> {
  const no = (code: string) => ({ handle, free: false, code });
  if (!HANDLE_RE.test(handle)) return no('handle.err.format');
  const { site_id, secret } = effective(senv, await ensureTvr(senv, await storedOrigin(senv)));
  if (!site_id || !secret) return no('err.handle.not_registered');
  const path = `/sites/${encodeURIComponent(site_id)}/handle?h=${encodeURIComponent(handle)}`;
  const answer = await callService(senv, 'GET', path, { secret, timeout: CHECK_MS });
  const check = answer?.ok ? answer.data?.['check'] : undefined;
  if (!answer || !isObject(check)) return no((answer && refusal(answer).code) || 'err.handle.unreachable');
  if (answer.data?.['handle'] === handle) return no('handle.err.taken');
  const { free, code } = check;
  return {
    handle: String(check['handle'] ?? handle),
    free: Boolean(free),
    code: typeof code === 'string' ? code : null,
  };
}

/** Where a hop arrives: a good token becomes a session, and every visitor comes to the admin screen. */
export async function hopLand(env: Env, url: URL, site: string | null, setSite: boolean): Promise<Response> {
  const tab = cleanTab(url.searchParams.get('tab'));
  const headers = new Headers({
    location: `/admin/${tab && `#${tab}`}`,
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
  });
  if (isSiteName(site) && siteOf((await loadReg(env, true)).data, site)) {
    const senv = siteEnv(env, site, `${url.origin}/s/${site}`);
    const cookies = await hopCookies(senv, site, url.searchParams.get('t') ?? '').catch((error) => {
      if (!(error instanceof ApiError)) console.error('hop', error);
      return [];
    });
    for (const cookie of cookies) headers.append('set-cookie', cookie);
    if (setSite) headers.append('set-cookie', SITE_COOKIE(site, url));
  }
  return new Response(null, { status: 302, headers });
}

const clean = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

function cleanTab(value: unknown): string {
  return String(value ?? '')
    .replace(/[^A-Za-z0-9_-]/g, '')
    .slice(0, TAB_MAX);
}
