// The public catalog, the document that the service fetches from every site, and the commit that every change of the
// site's database ends in.
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { loadAdmin } from '../admin/auth.ts';
import { albumLangOk, cleanSocials, countryCodes, langsForCatalog } from '../admin/lists.ts';
import { ApiError, apiBase, DEFAULT_IMAGES, type Env, fail, KEY, LIMITS, nowIso, sha256Hex } from '../common.ts';
import { forgetPublished } from '../files/cors.ts';
import { writeSitemap } from '../page/seo.ts';
import type { CommitResult } from '../routes.ts';
import {
  type Album,
  albumAudioIds,
  albumDue,
  albumLive,
  albumNextPub,
  artistOf,
  checkAlbumReady,
  type Database,
  liveTrackIds,
  loadDb,
  saveDb,
  type Track,
  tvrAlbumsAll,
  tvrAlbumsOf,
} from '../store/db.ts';
import {
  type Credentials,
  effective,
  ensureTvr,
  loadTvr,
  needsRegister,
  publicOrigin,
  type RegisterInfo,
  type RegisterResult,
  refreshSub,
  register,
  schedulePing,
} from './tvr.ts';

const SCHEMA = '1.3';
const AI_TOOL = /^[a-z0-9-]{1,24}$/;
const ATTEMPTS = 3;
/** How long the number of default pictures is believed: as the service said it, and as a guess. */
const IMAGES_KNOWN_MS = 60 * 60_000;
const IMAGES_GUESSED_MS = 10 * 60_000;

/** A catalog as it is stored, and the same text without the time of its making, which tells whether it changed. */
export type Catalog = { text: string; content: string; tracks: number; albums: number };

/** Loads, changes and commits; starts anew on a fresh copy when another writer was faster, three times in all. */
export async function mutate<T>(
  env: Env,
  ctx: ExecutionContext,
  origin: string,
  change: (db: Database) => T | Promise<T>,
  defer = false,
): Promise<{ value: T; commit: CommitResult }> {
  for (let attempt = 1; ; attempt++) {
    const { db, etag } = await loadDb(env);
    const value = await change(db);
    try {
      return { value, commit: await finish(env, ctx, db, etag, origin, defer) };
    } catch (error) {
      const outrun = error instanceof ApiError && error.code === 'err.conflict';
      if (!outrun || attempt === ATTEMPTS) throw error;
    }
  }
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
    await env.BUCKET.put(KEY.todoCommit, now);
    return { deferred: true };
  }
  let link = (await loadTvr(env)).data;
  if (!link?.origin) link = await ensureTvr(env, origin);
  const build = (of: Database) => buildCatalog(of, env, effective(env, link), origin, now);
  const catalog = build(db);
  // Looked at before the database is saved: so a catalog that a later commit wrote is never taken for an older one.
  const published = await env.BUCKET.head(KEY.catalog);
  await saveDb(env, db, etag);
  const result = await writeCatalog(env, ctx, catalog, published, async () => build((await loadDb(env)).db));
  await syncAlbumPub(env, db);
  afterAnswer(ctx, () => writeSitemap(env, db, publicOrigin(env, link, origin)));
  if (catalog.tracks > 0 && needsRegister(env, link)) {
    afterAnswer(ctx, () => registerAndCommit(env, ctx, origin));
  }
  return result;
}

/** Commits what is stored, and with it everything that deferred uploads left. */
export async function commitNow(env: Env, ctx: ExecutionContext, origin?: string): Promise<CommitResult> {
  await env.BUCKET.delete(KEY.todoCommit);
  const { db, etag } = await loadDb(env);
  return finish(env, ctx, db, etag, origin || (await storedOrigin(env)));
}

/**
 * The catalog of what is public now. It stamps the database: a song or an album keeps the time at which it first went
 * public for as long as it stays so.
 */
export function buildCatalog(db: Database, env: Env, credentials: Credentials, origin: string, now: string): Catalog {
  for (const album of tvrAlbumsAll(db)) checkAlbumReady(db, album);
  const albums = tvrAlbumsOf(db, now);
  const live = liveTrackIds(db, now);
  if (live.size > LIMITS.maxPublicTracks) tooLarge({ max_tracks: LIMITS.maxPublicTracks });
  if (albums.length > LIMITS.maxPublicAlbums) tooLarge({ max_albums: LIMITS.maxPublicAlbums });

  const tracks: Track[] = [];
  for (const track of Object.values(db.tracks)) {
    stamp(track, live.has(track.id), now);
    if (live.has(track.id)) tracks.push(track);
  }
  for (const album of Object.values(db.albums)) stamp(album, albumLive(album, now), now);
  tracks.sort(newestFirst);

  const pictures = defaultPictures(env);
  const content = JSON.stringify({
    schema: SCHEMA,
    site: siteEntry(db, credentials, origin),
    albums: albums.map((album) => albumEntry(db, album, origin)),
    tracks: tracks.map((track) => trackEntry(db, track, origin, pictures)),
  });
  const head = JSON.stringify({ schema: SCHEMA }).slice(0, -1);
  const text = `${head},"generated_at":"${now}"${content.slice(head.length)}`;
  if (new TextEncoder().encode(text).length > LIMITS.catalogMaxBytes) tooLarge({ max_bytes: LIMITS.catalogMaxBytes });
  return { text, content, tracks: tracks.length, albums: albums.length };
}

function tooLarge(params: Record<string, number>): never {
  fail(413, 'err.catalog.too_large', params);
}

function stamp(item: Track | Album, isPublic: boolean, now: string): void {
  if (!isPublic) delete item.published_at;
  else item.published_at ??= now;
}

function newestFirst(a: Track, b: Track): number {
  if (a.published_at !== b.published_at) return a.published_at! < b.published_at! ? 1 : -1;
  return a.id < b.id ? -1 : 1;
}

// The members of the three entries stand in a fixed order, since the stored catalog is recognised by the hash of its
// text; those without a value are left out by the serialisation.

function siteEntry({ site }: Database, credentials: Credentials, origin: string) {
  const socials = cleanSocials(site.socials);
  return {
    site_id: credentials.site_id ?? '',
    url: origin,
    name: site.name,
    artist_name: site.artist_name || site.name,
    default_lang: site.default_lang || 'en',
    description: site.description || undefined,
    country: site.country && countryCodes.has(site.country) ? site.country : undefined,
    profile_url: site.profile_v ? `${origin}/p?v=${site.profile_v}` : undefined,
    socials: socials.map(({ key }) => key),
    social_links: socials.length ? socials : undefined,
  };
}

function albumEntry(db: Database, album: Album, origin: string) {
  const cover = album.has_cover ? `${origin}/c/${album.id}` : null;
  return {
    id: album.id,
    title: album.title,
    artist: artistOf(album, db.site),
    cover_url: cover,
    cover_lg_url: cover && album.cover_v && album.cover_lg_v ? `${cover}?s=l&v=${album.cover_lg_v}` : undefined,
    track_ids: albumAudioIds(db, album),
    published_at: album.published_at,
    desc: album.desc || undefined,
    lang: albumLangOk(album.lang) ? album.lang : undefined,
  };
}

function trackEntry(db: Database, track: Track, origin: string, pictures: string) {
  const picture = `${origin}/i/${track.id}`;
  return {
    id: track.id,
    title: track.title,
    artist: artistOf(track, db.site),
    genres: track.genres,
    duration: track.duration,
    audio_url: `${origin}/a/${track.id}`,
    published_at: track.published_at,
    thumb_url: track.img_v ? picture : track.img && `${pictures}${String(track.img).padStart(5, '0')}.webp`,
    thumb_lg_url: track.img_v && track.img_lg_v ? `${picture}?s=l&v=${track.img_lg_v}` : undefined,
    lyrics_url: track.lyrics_v ? `${origin}/l/${track.id}` : undefined,
    langs: langsForCatalog(track.langs),
    ai_tool: track.ai_tool && AI_TOOL.test(track.ai_tool) ? track.ai_tool : undefined,
  };
}

function defaultPictures(env: Env): string {
  const base = URL.canParse(apiBase(env)) ? apiBase(env) : SERVICE_ORIGIN;
  return `${new URL(base).origin}/img/default/`;
}

/**
 * Stores the catalog when it says something new, and lets the service know. When another commit has written since
 * `published`, the catalog is made anew from the database, which holds both changes.
 */
async function writeCatalog(
  env: Env,
  ctx: ExecutionContext,
  catalog: Catalog,
  published: R2Object | null,
  rebuild: () => Promise<Catalog>,
): Promise<CommitResult> {
  const counts = { public_tracks: catalog.tracks, public_albums: catalog.albums };
  const hash = await sha256Hex(catalog.content);
  if (published?.customMetadata?.['hash'] === hash) return { changed: false, ping: 'unchanged', ...counts };
  const stored = await env.BUCKET.put(KEY.catalog, catalog.text, {
    httpMetadata: { contentType: 'application/json; charset=utf-8' },
    customMetadata: { hash },
    onlyIf: published ? { etagMatches: published.etag } : { etagDoesNotMatch: '*' },
  });
  if (!stored) {
    const newer = await env.BUCKET.head(KEY.catalog);
    return writeCatalog(env, ctx, await rebuild(), newer, rebuild);
  }
  forgetPublished(env);
  return { changed: true, ping: await schedulePing(env, ctx), ...counts };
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

let images = { count: 0, until: 0 };

/** How many default pictures the service offers to songs without one of their own. */
export async function defaultImageCount(env: Env): Promise<number> {
  if (Date.now() < images.until) return images.count;
  const count = await askImageCount(env);
  images = { count: count ?? DEFAULT_IMAGES, until: Date.now() + (count ? IMAGES_KNOWN_MS : IMAGES_GUESSED_MS) };
  return images.count;
}

async function askImageCount(env: Env): Promise<number | undefined> {
  try {
    const answer = await fetch(`${apiBase(env)}/default-images.json`, { signal: AbortSignal.timeout(3000) });
    const { count } = (await answer.json()) as { count?: unknown };
    if (answer.status === 200 && Number.isInteger(count) && Number(count) > 0 && Number(count) < 100_000) {
      return Number(count);
    }
  } catch {
    // Any number of pictures that surely exist will do.
  }
  return undefined;
}

export async function randomImage(env: Env): Promise<number> {
  const [random] = crypto.getRandomValues(new Uint32Array(1));
  return 1 + (random! % (await defaultImageCount(env)));
}

/** Work that the answer doesn't wait for. Its failure is a line on the console. */
function afterAnswer(ctx: ExecutionContext, work: () => Promise<unknown>): void {
  ctx.waitUntil(work().catch((error) => console.error(error)));
}
