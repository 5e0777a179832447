// The one document that the artist's screens start from.

import { ApiError, json } from '../common/answers.ts';
import { apiBase, type Env, isMulti } from '../common/env.ts';
import { LIMITS } from '../common/limits.ts';
import { guestbookState } from '../guestbook/state.ts';
import type { AdminCall, Route } from '../routes.ts';
import { domainOf } from '../service/addresses.ts';
import { loadTvr, statusOf } from '../service/link.ts';
import { type Database, liveTrackIds, loadDb, newlyMigrated, saveDb } from '../store/db.ts';
import { accountInfo } from './account.ts';
import { fieldsState, loadGames, refreshFields } from './fieldsrefresh.ts';
import { defaultSongLang } from './lists.ts';

export const stateRoutes: Route<AdminCall>[] = [['GET', '/api/admin/state', adminState]];

export async function adminState({ env, ctx, url, admin, origin }: AdminCall): Promise<Response> {
  const { db, etag } = await loadDb(env);
  // The etag belongs to the database just loaded, so the save can notice that somebody else wrote
  // in between.
  if (newlyMigrated(db)) await storeMigrated(env, db, etag);
  // Games and guestbook are extras: when they cannot be loaded, a default stands in and the
  // screens still open. A failure of the link or of the fields fails the whole request.
  const [{ data: link }, state, games, guestbook] = await Promise.all([
    loadTvr(env),
    fieldsState(env),
    loadGames(env).catch(() => ({ url: '' })),
    guestbookState(env).catch(() => ({ remote: false })),
  ]);
  // The answer does not wait for this, so it still carries the state from before the refresh. A
  // failure is only logged.
  if (!state.fields.checked) ctx.waitUntil(refreshFields(env).catch((error) => console.error('fields', error)));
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
    ...state,
    games: games.url,
    gb_remote: guestbook.remote,
    multi: isMulti(env) ? { site: env.TVR_SITE_NAME, base: env.SITE_URL } : null,
  });
}

/** A database that was just brought to the present form is stored once; if another writer is faster, so much the better. */
async function storeMigrated(env: Env, db: Database, etag: string | null): Promise<void> {
  try {
    await saveDb(env, db, etag);
  } catch (error) {
    // An `ApiError` passes in silence, anything else is logged. Either way the request goes on
    // with the converted database in memory.
    if (!(error instanceof ApiError)) console.error('The converted database was not stored', error);
  }
}

/**
 * Compares the times as text, which is right only while they all share one ISO form. Equal times
 * keep their order.
 */
function newestFirst<T extends { created_at: string }>(records: Record<string, T>): T[] {
  return Object.values(records).sort((a, b) =>
    a.created_at < b.created_at ? 1 : a.created_at > b.created_at ? -1 : 0,
  );
}
