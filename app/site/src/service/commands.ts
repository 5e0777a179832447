// What the service does to the songs of an open site, with signed commands.

import { vKeys, vLangs } from '../admin/lists.ts';
import { deleteTracks } from '../admin/tracks.ts';
import { ApiError, invalid, json } from '../common/answers.ts';
import type { Call, Route } from '../routes.ts';
import { getTrack } from '../store/db.ts';
import { originOf } from './addresses.ts';
import { mutate } from './commit.ts';
import { tvrSigned } from './signed.ts';

/**
 * Carries out two signed commands on songs: deleting them and setting their languages. Both first
 * have tvrSigned check the token and hand over its fields, then validate the ids, and only then
 * touch the database. Deletion tolerates unknown and repeated ids and reports them, while the
 * languages are set for all named songs or for none.
 */
const TRACKS_MAX = 20;

export const commandRoutes: Route[] = [
  ['POST', '/api/tvr/tdel', tvrTrackDelete],
  ['POST', '/api/tvr/langs', tvrTrackLangs],
];

/** POST `/api/tvr/tdel`: the service removes songs. */
export async function tvrTrackDelete({ request, env, ctx, url }: Call): Promise<Response> {
  const { t } = await tvrSigned(request, env, 'tdel');
  const ids = vKeys(t, 't', TRACKS_MAX);
  const removal = deleteTracks({ env, ctx, origin: await originOf(env, url) }, [...new Set(ids)]);
  // A 404 becomes an empty result, so the answer lists every id as missing; other errors pass
  // through.
  const { deleted, albums } = await removal.catch((error) => {
    if (!(error instanceof ApiError) || error.status !== 404) throw error;
    return { deleted: [] as string[], albums: [] };
  });
  // A repeated id counts as missing from its second mention on: for a, a, b with only a deleted,
  // missing is a, b.
  const missing = ids.filter((id, i) => !deleted.includes(id) || ids.indexOf(id) < i);
  return json({ ok: true, deleted, missing, deleted_albums: albums });
}

/** POST `/api/tvr/langs`: the service says in which languages songs are sung. */
export async function tvrTrackLangs({ request, env, ctx, url }: Call): Promise<Response> {
  const { t, l } = await tvrSigned(request, env, 'langs');
  const ids = vKeys(t, 't', TRACKS_MAX, { distinct: true });
  const langs = vLangs(l) ?? invalid('l');
  const { commit } = await mutate({ env, ctx, origin: await originOf(env, url) }, (db) => {
    // All songs are looked up before the first is changed, so an unknown id fails the command with
    // nothing altered. Each song then gets its own copy of the list.
    const tracks = ids.map((id) => getTrack(db, id));
    for (const track of tracks) track.langs = [...langs];
  });
  return json({ ok: true, ...commit, count: ids.length, langs });
}
