// The lists of sites are drawn from the registry alone. What they show of each site is copied there: its title, the
// version of its profile picture and its sub-domain. A change is copied at once, and a listing looks again at what is old.
import type { Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { subOrigin } from '../service/addresses.ts';
import { loadTvr } from '../service/link.ts';
import { loadDb } from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import { editReg, type Registry, type SiteEntry, siteOf, TITLE_MAX } from './registry.ts';
import { siteEnv, sitePrefix } from './sitebucket.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const PV_FRESH = 7 * 24 * HOUR;
const PV_BATCH = 60;
const SUB_REG_FRESH = 24 * HOUR;
const SUB_REG_EMPTY = HOUR;
/** A new site gets its handle within moments. */
const SUB_REG_YOUNG = 20_000;
const YOUNG = 15 * MINUTE;
const SUB_REG_BATCH = 60;

type Found = [site: string, value: string];

export async function syncTitle(env: Env, senv: Env, site: string): Promise<void> {
  const title = String((await loadDb(senv)).db.site.name ?? '').slice(0, TITLE_MAX);
  await editReg(env, (data) => {
    const entry = siteOf(data, site);
    if (!entry || entry.title === title) return false;
    entry.title = title;
    return true;
  });
}

export async function syncRegPv(env: Env, _senv: Env, site: string): Promise<void> {
  await setRegPvs(env, [[site, await pvOf(env, site)]]);
}

export async function syncRegSub(env: Env, senv: Env, site: string): Promise<void> {
  await setRegSubs(env, [[site, await subHostOf(senv)]]);
}

/** The registry with the picture versions that were due looked up. */
export async function regPvs(env: Env, data: Registry): Promise<Registry> {
  const due = dueSites(data, PV_BATCH, ({ pv_at }) => age(pv_at) >= PV_FRESH);
  if (due.length === 0) return data;
  const versions = await Promise.all(due.map(async (site): Promise<Found> => [site, await pvOf(env, site)]));
  return setRegPvs(env, versions).catch(() => data);
}

/** The registry with the sub-domains that were due looked up. */
export async function regSubs(env: Env, origin: string, data: Registry): Promise<Registry> {
  const due = dueSites(data, SUB_REG_BATCH, ({ t, sub, sub_at }) => {
    const fresh = sub ? SUB_REG_FRESH : age(t) < YOUNG ? SUB_REG_YOUNG : SUB_REG_EMPTY;
    return age(sub_at) > fresh;
  });
  if (due.length === 0) return data;
  const hosts = due.map(async (site): Promise<Found[]> => {
    return [[site, await subHostOf(siteEnv(env, site, `${origin}/s/${site}`))]];
  });
  const found = (await Promise.all(hosts.map((host) => host.catch(() => [])))).flat();
  return setRegSubs(env, found).catch(() => data);
}

const setRegPvs = (env: Env, list: Found[]) => setAll(env, list, 'pv', 'pv_at');
const setRegSubs = (env: Env, list: Found[]) => setAll(env, list, 'sub', 'sub_at');

function setAll(env: Env, list: Found[], field: 'pv' | 'sub', time: 'pv_at' | 'sub_at'): Promise<Registry> {
  const now = nowIso();
  return editReg(env, (data) => {
    for (const [site, value] of list) {
      const entry = siteOf(data, site);
      if (!entry) continue;
      if (value) entry[field] = value;
      else delete entry[field];
      entry[time] = now;
    }
    return list.length > 0;
  });
}

/** Another picture has another version, and with it another address. Without a picture there is none. */
async function pvOf(env: Env, site: string): Promise<string> {
  const picture = await env.BUCKET.head(sitePrefix(site) + KEY.profile).catch(() => null);
  return (picture?.etag ?? '')
    .replace(/[^0-9a-f]/gi, '')
    .slice(0, 8)
    .toLowerCase();
}

async function subHostOf(senv: Env): Promise<string> {
  return subOrigin((await loadTvr(senv, true)).data).replace('https://', '');
}

function dueSites(data: Registry, max: number, isDue: (entry: SiteEntry) => boolean): string[] {
  const due = Object.entries(data.sites).filter(([, entry]) => isDue(entry));
  return due.slice(0, max).map(([site]) => site);
}

/** Milliseconds since a stored time; endless when there is none. */
function age(time: string | undefined): number {
  return Date.now() - (Date.parse(time ?? '') || Number.NEGATIVE_INFINITY);
}
