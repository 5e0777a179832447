// A new site exists as soon as the registry lists it. Its name, its wish for a handle and its registration with the
// service come after that; the registry remembers that they are due, so that a creation which is cut off is finished later.
import type { Env } from '../common/env.ts';
import { afterSetup } from '../service/commit.ts';
import { ensureTvr, loadTvr, updateTvr } from '../service/link.ts';
import { loadDb, saveDb } from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import { addSite, editReg, newSiteName, type Registry, type SiteEntry, siteOf } from './registry.ts';
import { siteEnv, todoKey } from './sitebucket.ts';

/** A creation that has not ended after this long was cut off by the platform. */
const CREATION_MS = 60_000;

/** Makes a site and says what it is called. `want` is the text that its name is made from where that is free. */
export async function createSite(
  env: Env,
  ctx: ExecutionContext,
  origin: string,
  { title, handle, want }: { title: string; handle: string; want: string },
): Promise<string> {
  let site: string;
  do site = await newSiteName(env, want);
  while (!(await addSite(env, site, title, origin, { handle })).created);
  const senv = siteEnv(env, site, `${origin}/s/${site}`);
  await introduce(senv, title, handle).catch((error) => console.error('new site', error));
  ctx.waitUntil(setUp(env, ctx, origin, site, title, handle).catch((error) => console.error('new site', error)));
  return site;
}

/** Finishes the creations that were cut off. */
export async function cronCreations(env: Env, ctx: ExecutionContext, data: Registry): Promise<void> {
  const isCutOff = ({ t, setup }: SiteEntry) => setup && Date.now() - Date.parse(t) >= CREATION_MS;
  const sites = Object.keys(data.sites).filter((name) => isCutOff(data.sites[name]!));
  // Another one each minute, so that none waits for one that doesn't get on.
  const site = sites[Math.floor(Date.now() / 60_000) % sites.length];
  if (!site || !data.origin) return;
  const { title, setup } = data.sites[site]!;
  await setUp(env, ctx, data.origin, site, title, setup!.handle);
}

async function setUp(
  env: Env,
  ctx: ExecutionContext,
  origin: string,
  site: string,
  title: string,
  handle: string,
): Promise<void> {
  const senv = siteEnv(env, site, `${origin}/s/${site}`);
  await introduce(senv, title, handle);
  await afterSetup(senv, ctx, new URL(origin));
  if (!(await isSettled(env, senv, site))) return;
  await editReg(env, (data) => {
    const entry = siteOf(data, site);
    return entry?.setup ? delete entry.setup : false;
  });
}

/** Whether nothing is left, or the scheduled run will find what is. */
async function isSettled(env: Env, senv: Env, site: string): Promise<boolean> {
  const { data } = await loadTvr(senv, true);
  if (data?.status === 'ok') return !data.want_handle;
  if (data?.status === 'stopped') return true;
  if (!(await senv.BUCKET.head(KEY.todoRegister))) return false;
  await env.BUCKET.put(todoKey(site), '1');
  return true;
}

/** Gives the site its name and its wish. What it has already stays. */
async function introduce(senv: Env, title: string, handle: string): Promise<void> {
  const { db, etag } = await loadDb(senv);
  if (title && !etag) {
    db.site.name = title;
    db.site.artist_name = title;
    await saveDb(senv, db, null);
  }
  if (!handle) return;
  const link = await ensureTvr(senv, senv.SITE_URL ?? null);
  const isAsked = link.want_handle || link.want_handle_err || link.sub;
  if (!isAsked) await updateTvr(senv, { want_handle: handle });
}
