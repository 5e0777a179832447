// The artist's side of the site: the routes below `/api/admin/`, and the one document that its screens start from.

import { ApiError, apiBase, type Env, fail, json, LIMITS, RECORD_KEY, readJson } from '../common.ts';
import { isMulti } from '../multi/multi.ts';
import type { AdminCall, AdminHandler, Call } from '../routes.ts';
import { commitNow, registerAndCommit } from '../service/catalog.ts';
import { domainOf, ensureTvr, loadTvr, originOf, ownerVerify, statusOf } from '../service/tvr.ts';
import { type Database, liveTrackIds, loadDb, newlyMigrated, saveDb } from '../store/db.ts';
import { albumCover, albumCreate, albumDelete, albumUpdate } from './albums.ts';
import { accountInfo, requireAdmin } from './auth.ts';
import { defaultSongLang } from './lists.ts';
import { trackAudio, trackImage, trackLyrics } from './media.ts';
import { adminSite, siteImage } from './settings.ts';
import { trackCreate, trackDelete, trackUpdate } from './tracks.ts';
import { getUsage } from './usage.ts';

/** Methods, the path behind `/api/admin/` with `*` for a record's key, and what answers. The first match wins. */
const ROUTES: [methods: string, path: string, answer: AdminHandler][] = [
  ['GET', 'state', adminState],
  [
    'GET',
    'usage',
    async ({ env, admin, url }) => json(await getUsage(env, admin, url.searchParams.get('refresh') === '1')),
  ],
  ['PUT', 'site', ({ request, env, ctx, origin }) => adminSite(request, env, ctx, origin)],
  ['POST', 'commit', async ({ env, ctx, origin }) => json({ ok: true, ...(await commitNow(env, ctx, origin)) })],
  ['POST', 'register', registerNow],
  ['PUT DELETE', 'site/banner', ({ request, env, ctx, origin }) => siteImage(request, env, ctx, 'banner', origin)],
  ['PUT DELETE', 'site/profile', ({ request, env, ctx, origin }) => siteImage(request, env, ctx, 'profile', origin)],
  ['POST', 'owner-verify', checkOwner],
  ['POST', 'tracks', trackCreate],
  ['PATCH', 'tracks/*', trackUpdate],
  ['DELETE', 'tracks/*', trackDelete],
  ['PUT', 'tracks/*/audio', trackAudio],
  ['PUT DELETE', 'tracks/*/image', trackImage],
  ['PUT DELETE', 'tracks/*/lyrics', trackLyrics],
  ['POST', 'albums', albumCreate],
  ['PATCH', 'albums/*', albumUpdate],
  ['DELETE', 'albums/*', albumDelete],
  ['PUT DELETE', 'albums/*/cover', albumCover],
];

/** Nobody learns without a login which routes there are, so the guard comes before the path. */
export async function handleAdmin({ request, env, ctx, url }: Call): Promise<Response> {
  const admin = await requireAdmin(request, env);
  // `/api/admin/tracks/t_1/audio` becomes `tracks`, `t_1`, `audio`, which gives the id `t_1` and
  // the sub `audio`. The slice relies on the caller passing only paths that begin with this
  // prefix. For `state` both id and sub are empty strings.
  const pieces = url.pathname.slice('/api/admin/'.length).split('/');
  // A known path with a method that its row doesn't list ends in the same 404 as an unknown path.
  const found = ROUTES.find(([methods, path]) => methods.split(' ').includes(request.method) && fits(path, pieces));
  if (!found) fail(404, 'err.not_found');
  const [, id = '', sub = ''] = pieces;
  // Looked up only once a route is found, so a request that ends in 404 doesn't cost this step.
  const origin = await originOf(env, url);
  return found[2]({ request, env, ctx, url, admin, origin, id, sub, defer: url.searchParams.get('defer') === '1' });
}

function fits(path: string, pieces: string[]): boolean {
  const wanted = path.split('/');
  return (
    wanted.length === pieces.length &&
    wanted.every((part, i) => (part === '*' ? RECORD_KEY.test(pieces[i]!) : part === pieces[i]))
  );
}

/**
 * Although it answers a GET, this may write: a database converted while loading is stored before
 * the answer is built. The size of uploads counts a song only while it has audio, and a song
 * without a known size adds 0. The account goes through `accountInfo`, so the password hash and
 * the session key stay out of the answer.
 */
export async function adminState({ env, url, admin, origin }: AdminCall): Promise<Response> {
  const { db, etag } = await loadDb(env);
  if (newlyMigrated(db)) await storeMigrated(env, db, etag);
  const { data: link } = await loadTvr(env);
  return json({
    ok: true,
    site: db.site,
    tracks: newestFirst(db.tracks),
    albums: newestFirst(db.albums),
    live_track_ids: [...liveTrackIds(db)],
    config: {
      site_url: origin,
      api_base: apiBase(env),
      img_base: `${new URL(apiBase(env)).origin}/img/default/`,
      upload_batch: LIMITS.uploadBatch,
      max_artists: LIMITS.maxArtists,
      default_song_lang: defaultSongLang(db.site.default_lang),
      uploaded_bytes: Object.values(db.tracks).reduce((sum, track) => sum + ((track.has_audio && track.size) || 0), 0),
    },
    tvr: statusOf(env, link),
    domain: domainOf(env, link, url.origin),
    account: accountInfo(admin),
    multi: isMulti(env) ? { site: env.TVR_SITE_NAME, base: env.SITE_URL } : null,
  });
}

/** A database that was just brought to the present form is stored once; if another writer is faster, so much the better. */
async function storeMigrated(env: Env, db: Database, etag: string | null): Promise<void> {
  // Neither kind of failure reaches `adminState`, which goes on with the converted database it
  // already holds. An `ApiError` passes silently; anything else is logged.
  try {
    await saveDb(env, db, etag);
  } catch (error) {
    if (!(error instanceof ApiError)) console.error('The converted database was not stored', error);
  }
}

/**
 * Compares the times as text, which gives the order in time as long as they are written in one ISO
 * form: `2026-01-02T…` comes before `2026-01-01T…`. Records with equal times keep the order they
 * have in the object.
 */
function newestFirst<T extends { created_at: string }>(records: Record<string, T>): T[] {
  return Object.values(records).sort((a, b) =>
    a.created_at < b.created_at ? 1 : a.created_at > b.created_at ? -1 : 0,
  );
}

/**
 * The link has to be ensured before the registration uses it. It is loaded again afterwards, so
 * that the status in the answer is the one the registration left behind.
 */
async function registerNow({ env, ctx, origin }: AdminCall): Promise<Response> {
  await ensureTvr(env, origin);
  const result = await registerAndCommit(env, ctx, origin, true);
  return json({ ok: true, result, tvr: statusOf(env, (await loadTvr(env, true)).data) });
}

/**
 * A body that can't be read counts as `send: false`, and only a literal `true` asks for sending,
 * so a bare POST is just a check. `sent` appears in the answer only if the check reports it.
 */
async function checkOwner({ request, env }: AdminCall): Promise<Response> {
  const body = await readJson(request, 256, true).catch(() => ({ send: false }));
  const check = await ownerVerify(env, body['send'] === true);
  if (check.ok) return json({ ok: true, need: false, email: '' });
  return json({ ok: true, need: check.need, email: check.email, ...('sent' in check && { sent: check.sent }) });
}
