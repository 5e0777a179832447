// The addresses of the site: which it has, and which one to show the world.
import type { Env } from '../common/env.ts';
import { loadTvr, type TvrRecord } from './link.ts';

export const SUB_HOST = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]{2,63}$/;
export const PLATFORM_HOST = /\.workers\.dev$/i;
const WORKER_HOST = /^([a-z0-9][a-z0-9-]{0,62})\.[a-z0-9-]+\.workers\.dev$/i;

export type DomainSummary = {
  origin: string;
  public: string;
  domain: string | null;
  domain_at: string | null;
  from_env: boolean;
  workers_dev: boolean;
  worker: string | null;
};

export function domainOf(env: Env, record: TvrRecord | null, requestOrigin: string): DomainSummary {
  const origin = bare(env.SITE_URL || record?.origin || requestOrigin);
  return {
    origin,
    public: publicOrigin(env, record, requestOrigin),
    domain: record?.domain ?? null,
    domain_at: record?.domain_at ?? null,
    from_env: Boolean(env.SITE_URL),
    workers_dev: PLATFORM_HOST.test(addressOf(origin)?.hostname ?? ''),
    worker: workerName(origin, record?.domain_from, requestOrigin),
  };
}

/** The address that the site goes by: the configured one, else the registered one, else that of the request. */
export async function originOf(env: Env, url: URL): Promise<string> {
  if (env.SITE_URL) return bare(env.SITE_URL);
  const { data } = await loadTvr(env);
  return bare(data?.origin || url.origin);
}

/** Whether an address is the free one that every Worker gets. */
export function isPlatformOrigin(env: Env, origin: string): boolean {
  const url = addressOf(origin);
  if (!url) return false;
  return PLATFORM_HOST.test(url.hostname) || (!!env.TVR_DEV_OLD_HOST && env.TVR_DEV_OLD_HOST === url.host);
}

export function subOrigin(record: TvrRecord | null): string {
  const sub = record?.sub;
  return sub?.live && SUB_HOST.test(sub.host) ? `https://${sub.host}` : '';
}

/** The address to show the world: an own domain first, then the service's sub-domain, then the free Worker address. */
export function publicOrigin(env: Env, record: TvrRecord | null, fallback: string): string {
  const own = bare(record?.origin ?? '');
  const first = bare(env.SITE_URL || own || fallback);
  if (!isPlatformOrigin(env, first)) return first;
  if (own && !isPlatformOrigin(env, own)) return own;
  return subOrigin(record) || first;
}

/** The Worker's name in the artist's account, read from the first free Worker address among the given ones. */
export function workerName(...origins: (string | null | undefined)[]): string | null {
  for (const origin of origins) {
    const name = WORKER_HOST.exec(addressOf(origin ?? '')?.hostname ?? '')?.[1];
    if (name) return name.toLowerCase();
  }
  return null;
}

const bare = (origin: string) => origin.replace(/\/+$/, '');

export function addressOf(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}
