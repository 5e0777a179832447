// An artist's own domain is only used over https: whoever comes without is sent there, and browsers remember it.
import { type Env, isMulti } from '../common/env.ts';
import type { Call, Route } from '../routes.ts';
import { isPlatformOrigin } from './addresses.ts';
import { loadTvr } from './link.ts';

const YEAR_SECONDS = 365 * 24 * 3600;
const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

export const httpsRoutes: Route[] = [['*', '/{name}', toHttps]];

async function toHttps({ request, env, url }: Call): Promise<Response | null> {
  if (url.protocol === 'https:' || !(await isOwnDomain(env, url))) return null;
  const base = isMulti(env) && env.SITE_URL ? env.SITE_URL.replace(/^http:/, 'https:') : `https://${url.host}`;
  const isRead = request.method === 'GET' || request.method === 'HEAD';
  return new Response(null, { status: isRead ? 301 : 308, headers: { location: base + url.pathname + url.search } });
}

/** The header that makes browsers come over https from now on; none on addresses that are not the artist's own. */
export async function httpsHeader({ env, url }: Pick<Call, 'env' | 'url'>): Promise<Record<string, string>> {
  if (url.protocol !== 'https:' || !(await isOwnDomain(env, url))) return {};
  return { 'strict-transport-security': `max-age=${YEAR_SECONDS}` };
}

async function isOwnDomain(env: Env, url: URL): Promise<boolean> {
  if (LOOPBACK.test(url.hostname) || isPlatformOrigin(env, url.origin)) return false;
  const own = [env.SITE_URL, (await loadTvr(env)).data?.domain];
  return own.some((address) => address?.startsWith('https://') && new URL(address).host === url.host);
}
