// Every change of the site's database ends here: it is stored, what it shows is published, and the service hears of it.

import { loadAdmin } from '../admin/account.ts';
import { loadFields, refreshFields } from '../admin/fieldsrefresh.ts';
import { ApiError } from '../common/answers.ts';
import { sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { nowIso, sleep } from '../common/time.ts';
import { forgetPublished } from '../files/cors.ts';
import { forgetSitemap, writeSitemap } from '../page/seo.ts';
import { albumDue, albumNextPub, type Database, loadDb, saveDb } from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import { publicOrigin } from './addresses.ts';
import { buildCatalog, type Catalog } from './catalog.ts';
import { effective, ensureTvr, linkWithId, loadTvr } from './link.ts';
import { schedulePing } from './ping.ts';
import { needsRegister, type RegisterInfo, type RegisterResult, register } from './register.ts';
import { refreshSub } from './subdomain.ts';

const ATTEMPTS = 3;
const OWE_AGAIN_MS = 5000;

/** Who changes the database: the artist's request, or work of the site itself. */
export type Writer = { env: Env; ctx: ExecutionContext; origin: string };

/** What a commit tells its caller, who merges it into the answer. */
export interface CommitResult {
  deferred?: true;
  changed?: boolean;
  ping?: 'unchanged' | 'skipped' | 'sending';
  public_tracks?: number;
  public_albums?: number;
}

type Change<T> = (db: Database) => T | Promise<T>;
type Changed<T> = { value: T; commit: CommitResult };

/** Changes the database and commits. When another writer was faster the change runs again, three times in all. */
export async function mutate<T>(writer: Writer, change: Change<T>, defer = false): Promise<Changed<T>> {
  for (let left = ATTEMPTS - 1; ; left--) {
    try {
      return await mutateOnce(writer, change, defer);
    } catch (error) {
      const outrun = error instanceof ApiError && error.code === 'err.conflict';
      if (!outrun || left === 0) throw error;
    }
  }
}

/** Changes the database and commits. When another writer was faster the caller gets a conflict. */
export async function mutateOnce<T>(
  { env, ctx, origin }: Writer,
  change: Change<T>,
  defer = false,
): Promise<Changed<T>> {
  const { db, etag } = await loadDb(env);
  const value = await change(db);
  return { value, commit: await finish(env, ctx, db, etag, origin, defer) };
}

/**
 * Stores a changed database and publishes what it shows. A deferred commit only stores it and leaves a marker: the
 * last of several uploads, or the scheduled job, publishes them together.
 */
export async function finish(
  env: Env,
  ctx: ExecutionContext,
  db: Database,
  etag: string | null,
  origin: string,
  defer = false,
): Promise<CommitResult> {
  const now = nowIso();
  albumDue(db, now);
  if (defer) {
    await saveDb(env, db, etag);
    await oweCommit(env, ctx);
    return { deferred: true };
  }
  let link = await linkWithId(env);
  if (!link?.origin) link = await ensureTvr(env, origin);
  const fields = await loadFields(env);
  const build = (of: Database) => buildCatalog(of, env, effective(env, link), origin, now, fields);
  const catalog = build(db);
  const published = await env.BUCKET.head(KEY.catalog);
  const saved = await saveDb(env, db, etag);
  try {
    const result = await writeCatalog(env, ctx, { catalog, saved, published }, build);
    await syncAlbumPub(env, db);
    // It names the same songs as the catalog.
    if (result.changed || db.site.search_off) afterAnswer(ctx, () => forgetSitemap(env));
    if (catalog.tracks > 0 && needsRegister(env, link)) {
      afterAnswer(ctx, () => registerAndCommit(env, ctx, origin));
    }
    return result;
  } catch (error) {
    // The change is made, and who repeated it would make it twice. What is left of it comes with the next commit.
    console.error('The catalog is still owed', error);
    await oweCommit(env, ctx);
    return { deferred: true };
  }
}

/** Commits what is stored, and with it everything that deferred uploads left. */
export async function commitNow(env: Env, ctx: ExecutionContext, origin?: string): Promise<CommitResult> {
  const mark = await env.BUCKET.head(KEY.todoCommit);
  try {
    const { commit } = await mutate({ env, ctx, origin: origin || (await storedOrigin(env)) }, () => {});
    if (mark) await paid(env, mark).catch((error) => console.error('The mark of a commit is still there', error));
    return commit;
  } catch (error) {
    await oweCommit(env, ctx);
    throw error;
  }
}

/** The mark goes once the commit is made, since the platform may end a request at any moment. A newer one stays. */
async function paid(env: Env, mark: R2Object): Promise<void> {
  if ((await env.BUCKET.head(KEY.todoCommit))?.version === mark.version) await env.BUCKET.delete(KEY.todoCommit);
}

/** Leaves a commit to the last of several uploads, or to the scheduled job. A bucket in trouble is asked once more. */
export async function oweCommit(env: Env, ctx: ExecutionContext): Promise<void> {
  const note = () => env.BUCKET.put(KEY.todoCommit, nowIso());
  await note().catch(() => afterAnswer(ctx, () => sleep(OWE_AGAIN_MS).then(note)));
}

interface Edition {
  catalog: Catalog;
  /** The database that it was made from. */
  saved: string | null;
  /** The catalog that the world had before that was stored. */
  published: R2Object | null;
}

/**
 * Stores the catalog when it says something new, and lets the service know. Other commits may run at the same time;
 * whoever finds that the database or the catalog is no longer the one he knew makes the catalog anew, so that the last
 * one written says what the database says.
 */
async function writeCatalog(
  env: Env,
  ctx: ExecutionContext,
  edition: Edition,
  build: (db: Database) => Catalog,
): Promise<CommitResult> {
  let changed = false;
  for (;;) {
    const { catalog, saved, published } = edition;
    const hash = await sha256Hex(catalog.content);
    let isLatest: boolean;
    if (published?.customMetadata?.['hash'] === hash) {
      isLatest = (await env.BUCKET.head(KEY.catalog))?.etag === published.etag;
    } else {
      const stored = await env.BUCKET.put(KEY.catalog, catalog.body, {
        httpMetadata: { contentType: 'application/json; charset=utf-8' },
        customMetadata: { hash },
        onlyIf: published ? { etagMatches: published.etag } : { etagDoesNotMatch: '*' },
      });
      changed ||= stored !== null;
      isLatest = stored !== null && (await env.BUCKET.head(KEY.db))?.etag === saved;
    }
    if (isLatest) {
      const counts = { public_tracks: catalog.tracks, public_albums: catalog.albums };
      if (!changed) return { changed, ping: 'unchanged', ...counts };
      forgetPublished(env);
      return { changed, ping: await schedulePing(env, ctx), ...counts };
    }
    const newer = await env.BUCKET.head(KEY.catalog);
    const { db, etag } = await loadDb(env);
    edition = { catalog: build(db), saved: etag, published: newer };
  }
}

/** The site's address as it is known without a request; empty when it isn't. */
export async function storedOrigin(env: Env): Promise<string> {
  return (env.SITE_URL || (await loadTvr(env)).data?.origin || '').replace(/\/+$/, '');
}

export async function registerInfo(env: Env, origin: string): Promise<RegisterInfo> {
  const [{ db }, admin] = await Promise.all([loadDb(env), loadAdmin(env)]);
  return {
    origin,
    name: db.site.name,
    artist_name: db.site.artist_name || db.site.name,
    contact_email: admin.data?.email ?? '',
    default_lang: db.site.default_lang || 'en',
  };
}

/** Joins the service, then commits: the catalog now carries the id that the service gave. */
export async function registerAndCommit(
  env: Env,
  ctx: ExecutionContext,
  origin?: string,
  force = false,
): Promise<RegisterResult> {
  const from = origin || (await storedOrigin(env));
  if (!from) return { ok: false, error: { code: 'err.tvr.no_origin', params: {} } };
  const result = await register(env, await registerInfo(env, from), force);
  if (result.ok && !result.skipped) await commitNow(env, ctx, from);
  if (result.ok) afterAnswer(ctx, () => refreshAddress(env, from));
  return result;
}

/** The service may have given the site another address under its own domain; the sitemap names it. */
async function refreshAddress(env: Env, origin: string): Promise<void> {
  const sub = await refreshSub(env);
  if (sub?.changed) await writeSitemap(env, undefined, publicOrigin(env, (await loadTvr(env, true)).data, origin));
}

/** What follows the first set-up, after its answer. */
export async function afterSetup(env: Env, ctx: ExecutionContext, url: URL): Promise<void> {
  const origin = (await storedOrigin(env)) || url.origin;
  afterAnswer(ctx, () => refreshFields(env));
  await ensureTvr(env, origin);
  const link = (await loadTvr(env, true)).data;
  if (effective(env, link).source === 'env') await commitNow(env, ctx, origin);
  else await registerAndCommit(env, ctx, origin);
}

/** Keeps the marker of the next scheduled release, so that the job of every minute needs no look at the database. */
export async function syncAlbumPub(env: Env, db: Database): Promise<void> {
  const at = albumNextPub(db, nowIso());
  if (!at) return env.BUCKET.delete(KEY.todoAlbumPub);
  const marker = await env.BUCKET.head(KEY.todoAlbumPub);
  if (marker?.customMetadata?.['at'] !== at) await env.BUCKET.put(KEY.todoAlbumPub, at, { customMetadata: { at } });
}

/** Work that the answer doesn't wait for. Its failure is a line on the console. */
function afterAnswer(ctx: ExecutionContext, work: () => Promise<unknown>): void {
  ctx.waitUntil(work().catch((error) => console.error(error)));
}
