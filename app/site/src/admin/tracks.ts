// The songs' records, as the artist makes, changes, moves and deletes them.

import { ApiError, fail, invalid, json } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, readJson } from '../common/json.ts';
import { LIMITS, RECORD_KEY } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import { vAiTool } from '../page/aitools.ts';
import type { AdminCall, Route } from '../routes.ts';
import { type CommitResult, commitNow, mutateOnce, oweCommit, type Writer } from '../service/commit.ts';
import { randomImage } from '../service/images.ts';
import { requireOwnerVerified } from '../service/owner.ts';
import {
  type Album,
  albumAbove,
  albumCount,
  albumPending,
  albumsWithTracks,
  applyVis,
  changeOnce,
  type Database,
  dropEmptyAlbums,
  getAlbum,
  getTrack,
  holdTracks,
  newId2,
  releaseTracks,
  setOrDelete,
  type Track,
  trackOf,
  visOf,
  visRank,
  vVis,
} from '../store/db.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import { vNewArtist } from './famous.ts';
import { mergeExt, vLocal } from './fields.ts';
import type { FieldsDoc } from './fieldsdoc.ts';
import { loadFields } from './fieldsrefresh.ts';
import { asKnown } from './known.ts';
import { vAlbumLang, vBool, vDesc, vDuration, vGenres, vLangs, vPubAt, vStr } from './lists.ts';
import { givePrompt } from './prompts.ts';

export const trackRoutes: Route<AdminCall>[] = [
  ['POST', '/api/admin/tracks', trackCreate],
  ['PATCH', '/api/admin/tracks/{id}', trackUpdate],
  ['DELETE', '/api/admin/tracks/{id}', trackDelete],
];

/** Saves the new record alone. It has no sound yet, so the public catalog stays as it is. */
export async function trackCreate({ request, env, ctx, defer }: AdminCall): Promise<Response> {
  // Comes first, so an owner who is not verified gets no further, whatever the body says.
  await requireOwnerVerified(env);
  const body = await readJson(request);
  const [img, fields] = await Promise.all([randomImage(env), fieldsFor(env, body)]);
  const made = await changeOnce(env, async (db) => {
    const now = nowIso();
    const track: Track = {
      id: newId2('t', db.tracks),
      title: vStr(body['title'], 'title', 1, 100),
      artist: vNewArtist(body['artist'], db.site),
      genres: vGenres(body['genres']),
      duration: vDuration(body['duration']),
      tvr: false,
      has_audio: false,
      img,
      created_at: now,
    };
    // A request without `tvr` means a public song. When `vis` is sent too, it decides alone, but a
    // `tvr` that is no boolean is still refused.
    const isPublic = body['tvr'] === undefined || vBool(body['tvr'], 'tvr');
    setOrDelete(track, 'langs', vLangs(body['langs']));
    setOrDelete(track, 'ai_tool', vAiTool(body['ai_tool']));
    setOrDelete(track, 'ext', mergeExt(undefined, body['ext'], fields, 'track'));
    setOrDelete(track, 'local', vLocal(body['local']));
    applyVis(track, body['vis'] === undefined ? vVis(isPublic && 'all') : vVis(body['vis']));
    setOrDelete(track, 'pub_at', vPubAt(body['pub_at'], now));
    db.tracks[track.id] = track;
    // Needs the visibility and the date set above: a new album takes over the song's visibility,
    // and the album's values may then replace those of the song.
    const album = trackAlbum(db, track, body, now);
    // Awaited inside the change, so a prompt that fails makes the whole creation fail.
    await givePrompt(env, track, body);
    return { track, ...(album && { album }) };
  });
  if (defer) await oweCommit(env, ctx);
  return json({ ok: true, ...made }, 201);
}

export async function trackUpdate(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const fields = await fieldsFor(call.env, body);
  const { value: track, commit } = await mutateOnce(call, (db) => {
    const track = getTrack(db, call.id);
    // Sees the record as it is stored, before `changeTrack` alters it.
    asKnown(track, body);
    changeTrack(db, track, body, fields);
    return track;
  });
  return json({ ok: true, track, ...commit });
}

/** The definitions of the extra fields, when the request has values for some. */
async function fieldsFor(env: Env, { ext }: JsonObject): Promise<FieldsDoc | null> {
  return ext === undefined ? null : loadFields(env);
}

/**
 * Members that are not sent stay as they are. The first bad value throws out of the surrounding
 * change, so the ones already applied are not kept either.
 */
function changeTrack(db: Database, track: Track, body: JsonObject, fields: FieldsDoc | null): void {
  if (body['title'] !== undefined) track.title = vStr(body['title'], 'title', 1, 100);
  if (body['artist'] !== undefined) track.artist = vNewArtist(body['artist'], db.site, track.artist);
  if (body['genres'] !== undefined) track.genres = vGenres(body['genres']);
  if (body['duration'] !== undefined) track.duration = vDuration(body['duration']);
  if (body['langs'] !== undefined) setOrDelete(track, 'langs', vLangs(body['langs']));
  if (body['ai_tool'] !== undefined) setOrDelete(track, 'ai_tool', vAiTool(body['ai_tool']));
  if (body['ext'] !== undefined) setOrDelete(track, 'ext', mergeExt(track.ext, body['ext'], fields, 'track'));
  if (body['local'] !== undefined) setOrDelete(track, 'local', vLocal(body['local']));
  if (body['plays_hide'] !== undefined) {
    // `false` becomes `undefined`, which removes the member: only a hidden count is stored.
    setOrDelete(track, 'plays_hide', vBool(body['plays_hide'], 'plays_hide') || undefined);
  }
  // Moved before the visibility is set. The move gives the song its new album's visibility, and a
  // `vis` in the same request is then checked against that album and has the last word.
  if (body['album_id'] !== undefined) trackMoveAlbum(db, track, body['album_id'], nowIso());
  if (body['vis'] !== undefined || body['tvr'] !== undefined) {
    // `vis` wins over `tvr`. Without it, `tvr: true` stands for 'all' and `tvr: false` hands
    // `false` to `vVis`.
    const vis = vVis(body['vis'] === undefined ? vBool(body['tvr'], 'tvr') && 'all' : body['vis']);
    const above = albumAbove(db, track.id, vis);
    if (above) fail(409, 'err.track.in_public_album', { track_id: track.id, album_id: above.id, album: above.title });
    applyVis(track, vis);
  }
}

export async function trackDelete(call: AdminCall): Promise<Response> {
  const { albums, commit } = await deleteTracks(call, [call.id]);
  return json({ ok: true, deleted: call.id, ...(albums.length > 0 && { deleted_albums: albums }), ...commit });
}

/**
 * Removes songs with their files, and the albums that they leave empty, all in one change. Says which of them were
 * there, and fails when none was.
 */
export async function deleteTracks(
  writer: Writer,
  ids: string[],
): Promise<{ deleted: string[]; albums: string[]; commit: CommitResult }> {
  const { env, ctx, origin } = writer;
  const taken = mutateOnce(writer, (db) => {
    // Unknown ids are passed over as long as one is there: of two ids with one record, `deleted`
    // names just that one.
    const deleted = ids.filter((id) => trackOf(db, id));
    if (deleted.length === 0) fail(404, 'err.not_found', { track_id: ids[0] });
    // Noted before the songs are taken out, so that albums emptied by this deletion can be told
    // from those that were empty already.
    const before = albumsWithTracks(db);
    for (const album of Object.values(db.albums)) {
      album.track_ids = album.track_ids.filter((id) => !deleted.includes(id));
    }
    for (const id of deleted) delete db.tracks[id];
    return { deleted, albums: dropEmptyAlbums(db, before) };
  });
  const { value, commit } = await taken.catch(async (error) => {
    // A deletion that was cut off has left files behind. This one finishes it.
    const isGone = error instanceof ApiError && error.status === 404;
    // Only a 404 leads to a look into the bucket. Other errors, such as a conflict, are thrown on
    // unchanged.
    const left = isGone ? await Promise.all(ids.map((id) => hasFiles(env, id))) : [];
    if (!left.some(Boolean)) throw error;
    // Here `deleted` names the ids whose files were still found. The failed change brought no
    // commit result, so one is made now.
    return { value: { deleted: ids.filter((_, i) => left[i]), albums: [] }, commit: await commitNow(env, ctx, origin) };
  });
  const covers = value.albums.flatMap((album) => [KEY.cover(album), KEY.coverL(album)]);
  // The files go last. If the request is cut off here, the records are gone and the next attempt
  // finds the leftovers through `hasFiles`; the other way round, records would point to files that
  // no longer exist. The files of all requested ids are dropped, also of those without a record.
  await dropFiles(env, [...ids.flatMap(filesOf), ...covers]);
  return { ...value, commit };
}

/**
 * Both the deletion and the search for leftovers use this list, so a new kind of file for a song
 * has to be added here.
 */
function filesOf(id: string): string[] {
  return [KEY.audio, KEY.trackImg, KEY.trackImgL, KEY.lyrics, KEY.prompt].map((keyOf) => keyOf(id));
}

async function hasFiles(env: Env, id: string): Promise<boolean> {
  return (await Promise.all(filesOf(id).map((key) => env.BUCKET.head(key)))).some(Boolean);
}

/** Puts a new song into the album that the request names or describes. */
function trackAlbum(db: Database, track: Track, body: JsonObject, now: string): Album | undefined {
  // An existing album comes first; a new one is made only when none is named.
  const album = namedAlbum(db, body) ?? newAlbum(db, track, body['new_album']);
  if (!album) return undefined;
  album.track_ids.push(track.id);
  const chosen = body['vis'] !== undefined || body['tvr'] !== undefined;
  // Without a choice in the request the song takes the album's visibility, in place of the default
  // from `trackCreate`. A chosen one is raised when it ranks below the album, and stays when it
  // ranks the same or higher.
  if (!chosen || visRank(visOf(album)) > visRank(visOf(track))) applyVis(track, visOf(album));
  // While the album still waits for its date, that date replaces the song's own.
  if (albumPending(album, now)) track.pub_at = album.pub_at;
  return album;
}

function namedAlbum(db: Database, body: JsonObject): Album | undefined {
  const { album_id: id, new_album: described } = body;
  if (id === undefined || id === null) return undefined;
  // Naming an album and describing a new one contradict each other, so this is refused rather than
  // one being preferred. `null` counts as not sent.
  if (described !== undefined && described !== null) invalid('album_id');
  const album = getAlbum(db, vAlbumId(id));
  checkRoom(album);
  return album;
}

function newAlbum(db: Database, track: Track, value: unknown): Album | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isObject(value)) invalid('new_album');
  const album: Album = {
    id: newId2('a', db.albums),
    title: vStr(value['title'], 'title', 1, 100),
    artist: vNewArtist(value['artist'], db.site),
    track_ids: [],
    tvr: false,
    has_cover: false,
    created_at: track.created_at,
  };
  // Without its own `vis` the album takes that of the song, so the two start out equal.
  applyVis(album, value['vis'] === undefined ? visOf(track) : vVis(value['vis']));
  // An empty description is left out instead of being stored as an empty text.
  setOrDelete(album, 'desc', vDesc(value['desc']) || undefined);
  setOrDelete(album, 'lang', vAlbumLang(value['lang']));
  setOrDelete(album, 'pub_at', vPubAt(value['pub_at'], track.created_at));
  db.albums[album.id] = album;
  return album;
}

/** Leaves the song in the one album that `value` names, or in none. What its former albums held back is let go. */
function trackMoveAlbum(db: Database, track: Track, value: unknown, now: string): void {
  // `null` and an empty text both mean no album. A malformed id fails here, before any album is
  // touched.
  const target = value === null || value === '' ? undefined : getAlbum(db, vAlbumId(value));
  // Goes through all albums and does not stop at the first match, so the song ends in one album at
  // most even if several listed it.
  for (const album of Object.values(db.albums)) {
    if (album === target || !album.track_ids.includes(track.id)) continue;
    album.track_ids = album.track_ids.filter((id) => id !== track.id);
    releaseTracks(db, album, album.pub_at, now, [track.id]);
  }
  // A song that is already in the target keeps its place and visibility, and a full album is no
  // obstacle to it.
  if (!target || target.track_ids.includes(track.id)) return;
  checkRoom(target);
  target.track_ids.push(track.id);
  // Unlike for a new song, the album's visibility is taken over even where the song's own ranked
  // higher.
  applyVis(track, visOf(target));
  holdTracks(db, target, now);
}

function vAlbumId(value: unknown): string {
  const fits = typeof value === 'string' && RECORD_KEY.test(value);
  return fits ? value : invalid('album_id');
}

function checkRoom({ id, track_ids }: Album): void {
  // The error counts the song that wanted in: with a limit of 50, an album of 50 songs reports 51.
  if (track_ids.length >= LIMITS.albumMax) throw albumCount(track_ids.length + 1, { album_id: id });
}
