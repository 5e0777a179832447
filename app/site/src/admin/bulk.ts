// Changes of one property on many songs at once, and the two older ways to say who sees a song. A request changes all
// the songs that it names, or none.
import { fail, json } from '../common/answers.ts';
import { isObject, type JsonObject, readJson } from '../common/json.ts';
import { vAiTool } from '../page/aitools.ts';
import type { AdminCall, Route } from '../routes.ts';
import { mutate, mutateOnce } from '../service/commit.ts';
import {
  albumVisToTracks,
  applyVis,
  type Database,
  getAlbum,
  getTrack,
  setOrDelete,
  type Track,
  tvrAlbumsAll,
} from '../store/db.ts';
import { fieldOf, mergeExt } from './fields.ts';
import { fieldsState, loadFields, refreshFields } from './fieldsrefresh.ts';
import { vBool, vKeys, vLangs } from './lists.ts';

const MAX_IDS = 2000;

export const bulkRoutes: Route<AdminCall>[] = [
  ['POST', '/api/admin/langs', bulkLangs],
  ['POST', '/api/admin/plays', bulkPlays],
  ['POST', '/api/admin/aitool', bulkAiTool],
  ['POST', '/api/admin/ext', bulkExt],
  ['POST', '/api/admin/fields', adminFieldsUpdate],
  ['POST', '/api/admin/publish', adminPublishCompat],
];

export async function bulkLangs(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const ids = vIds(body);
  const langs = vLangs(body['langs']);
  // Each song gets its own copy of the array, so a later change to one song's languages cannot
  // reach the others.
  return changeAll(call, ids, { langs: langs ?? null }, (track) => setOrDelete(track, 'langs', langs && [...langs]));
}

/** Whether visitors see how often the songs were played. */
export async function bulkPlays(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const ids = vIds(body);
  const show = vBool(body['show'], 'show');
  // What is stored is the exception: showing deletes `plays_hide`, so a song without the property
  // shows its plays.
  return changeAll(call, ids, { show }, (track) => setOrDelete(track, 'plays_hide', show ? undefined : true));
}

export async function bulkAiTool(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const ids = vIds(body);
  const tool = vAiTool(body['ai_tool']);
  // An empty choice arrives here as undefined, which removes the property, while the answer says
  // null because undefined would vanish from the JSON.
  return changeAll(call, ids, { ai_tool: tool ?? null }, (track) => setOrDelete(track, 'ai_tool', tool));
}

/** One extra field with a choice. Without a value the songs lose it. */
export async function bulkExt(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const ids = vIds(body);
  const doc = (await loadFields(call.env)) ?? fail(409, 'err.fields.none');
  // A missing value becomes null, which mergeExt takes as the wish to remove the key.
  const { key: given, value = null } = body;
  const key = typeof given === 'string' ? given : '';
  const field = fieldOf(doc, key);
  const isChoice = field?.known && (field.type === 'select' || field.type === 'multiselect');
  if (!isChoice || field.scope !== 'track' || field.status !== 'active') {
    // Only for the error message: objects and null are shown as '', other values as text cut to 32
    // characters, so 42 becomes "42".
    const named = typeof given === 'object' ? '' : String(given ?? '');
    fail(422, 'err.ext.unknown_field', { key: named.slice(0, 32) });
  }
  // The value is checked inside the change, song by song. A value that is not among the options
  // throws there, and the whole request fails.
  return changeAll(call, ids, { key }, (track) =>
    setOrDelete(track, 'ext', mergeExt(track.ext, { [key]: value }, doc, 'track')),
  );
}

async function changeAll(
  { env, ctx, origin }: AdminCall,
  ids: string[],
  said: JsonObject,
  change: (track: Track) => void,
): Promise<Response> {
  const { commit } = await mutate({ env, ctx, origin }, (db) => {
    // All ids are looked up before the first song is changed, because `map` finishes before the
    // loop starts. An unknown id therefore fails while every song is still untouched.
    for (const track of ids.map((id) => getTrack(db, id))) change(track);
  });
  return json({ ok: true, ...commit, count: ids.length, ...said });
}

/** POST `/api/admin/fields`: asks the service for its list of extra fields now. */
export async function adminFieldsUpdate({ env }: AdminCall): Promise<Response> {
  const result = await refreshFields(env, { manual: true });
  if (result.throttled) fail(429, 'err.fields.too_soon', { wait: result.wait });
  const { changed, version, error } = result;
  // A failed fetch is still answered with `ok: true`. The caller has to look at `result.error` to
  // learn that the earlier list stayed.
  return json({ ok: true, result: { changed, version, error }, ...(await fieldsState(env)) });
}

/** POST `/api/admin/publish`, which older programs send: albums and songs with whether they are public. */
export async function adminPublishCompat(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request, undefined, true);
  const { commit } = await mutateOnce(call, (db) => publishNamed(db, body));
  return json({ ok: true, ...commit });
}

/**
 * The order matters: albums first, together with their songs, then the single songs, whose own
 * entries override the album's. With album A false and its song S true, S ends up public.
 */
function publishNamed(db: Database, body: JsonObject): void {
  for (const [id, shown] of entriesOf(body['albums'])) {
    const album = getAlbum(db, id);
    applyVis(album, vBool(shown, `albums.${id}`) ? 'all' : 'private');
    albumVisToTracks(db, album);
  }
  const tracks = entriesOf(body['tracks']);
  for (const [id, shown] of tracks) applyVis(getTrack(db, id), vBool(shown, `tracks.${id}`) ? 'all' : 'private');
  // Runs after both loops, so it judges the albums as the request leaves them. Hiding an album and
  // its songs together works, while hiding a song whose album stays public fails.
  for (const [id] of tracks.filter(([, shown]) => !shown)) {
    const album = tvrAlbumsAll(db).find(({ track_ids }) => track_ids.includes(id));
    if (album) fail(409, 'err.track.in_public_album', { track_id: id, album_id: album.id });
  }
}

/**
 * Anything that is not an object counts as empty, so a request may send only `albums` or only
 * `tracks`.
 */
function entriesOf(value: unknown): [string, unknown][] {
  return Object.entries(isObject(value) ? value : {});
}

/**
 * A repeated id is refused rather than dropped, so the `count` in the answer is the true number of
 * songs changed.
 */
function vIds({ track_ids }: JsonObject): string[] {
  return vKeys(track_ids, 'track_ids', MAX_IDS, { distinct: true });
}
