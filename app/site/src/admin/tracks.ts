// The songs' records, as the artist makes, changes, moves and deletes them.

import {
  type Env,
  fail,
  isObject,
  type JsonObject,
  json,
  KEY,
  LIMITS,
  nowIso,
  RECORD_KEY,
  readJson,
} from '../common.ts';
import type { AdminCall, CommitResult } from '../routes.ts';
import { finish, randomImage } from '../service/catalog.ts';
import { requireOwnerVerified } from '../service/tvr.ts';
import {
  type Album,
  albumAbove,
  albumCount,
  albumPending,
  albumsWithTracks,
  applyVis,
  type Database,
  dropEmptyAlbums,
  getAlbum,
  getTrack,
  holdTracks,
  loadDb,
  releaseTracks,
  saveDb,
  type Track,
  visOf,
  visRank,
  vVis,
} from '../store/db.ts';
import { vDesc, vPubAt } from './albums.ts';
import { vAlbumLang, vArtist, vBool, vDuration, vGenres, vLangs, vStr } from './lists.ts';

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz';

/** Saves the new record alone. It has no sound yet, so the public catalog stays as it is. */
export async function trackCreate({ request, env, defer }: AdminCall): Promise<Response> {
  await requireOwnerVerified(env);
  const body = await readJson(request);
  const img = await randomImage(env);
  const { db, etag } = await loadDb(env);
  const now = nowIso();
  const track: Track = {
    id: newId2('t', db.tracks),
    title: vStr(body['title'], 'title', 1, 100),
    artist: vArtist(body['artist'], db.site),
    genres: vGenres(body['genres']),
    duration: vDuration(body['duration']),
    tvr: false,
    has_audio: false,
    img,
    created_at: now,
  };
  const isPublic = body['tvr'] === undefined || vBool(body['tvr'], 'tvr');
  setOrDelete(track, 'langs', vLangs(body['langs']));
  applyVis(track, body['vis'] === undefined ? vVis(isPublic && 'all') : vVis(body['vis']));
  setOrDelete(track, 'pub_at', vPubAt(body['pub_at'], now));
  db.tracks[track.id] = track;
  const album = trackAlbum(db, track, body, now);
  await saveDb(env, db, etag);
  if (defer) await env.BUCKET.put(KEY.todoCommit, nowIso());
  return json({ ok: true, track, ...(album && { album }) }, 201);
}

export async function trackUpdate({ request, env, ctx, id, origin }: AdminCall): Promise<Response> {
  const body = await readJson(request);
  const { db, etag } = await loadDb(env);
  const track = getTrack(db, id);
  if (body['title'] !== undefined) track.title = vStr(body['title'], 'title', 1, 100);
  if (body['artist'] !== undefined) track.artist = vArtist(body['artist'], db.site);
  if (body['genres'] !== undefined) track.genres = vGenres(body['genres']);
  if (body['duration'] !== undefined) track.duration = vDuration(body['duration']);
  if (body['langs'] !== undefined) setOrDelete(track, 'langs', vLangs(body['langs']));
  if (body['plays_hide'] !== undefined) {
    setOrDelete(track, 'plays_hide', vBool(body['plays_hide'], 'plays_hide') || undefined);
  }
  if (body['album_id'] !== undefined) trackMoveAlbum(db, track, body['album_id'], nowIso());
  if (body['vis'] !== undefined || body['tvr'] !== undefined) {
    const vis = vVis(body['vis'] === undefined ? vBool(body['tvr'], 'tvr') && 'all' : body['vis']);
    const above = albumAbove(db, id, vis);
    if (above) fail(409, 'err.track.in_public_album', { track_id: id, album_id: above.id, album: above.title });
    applyVis(track, vis);
  }
  const commit = await finish(env, ctx, db, etag, origin);
  return json({ ok: true, track, ...commit });
}

export async function trackDelete({ env, ctx, id, origin }: AdminCall): Promise<Response> {
  return json({ ok: true, ...(await deleteTrack(env, ctx, id, origin)) });
}

/** Removes the song with its files, and the albums that it leaves empty. */
export async function deleteTrack(
  env: Env,
  ctx: ExecutionContext,
  id: string,
  origin: string,
): Promise<{ deleted: string; deleted_albums?: string[] } & CommitResult> {
  const { db, etag } = await loadDb(env);
  getTrack(db, id);
  const before = albumsWithTracks(db);
  for (const album of Object.values(db.albums)) album.track_ids = album.track_ids.filter((other) => other !== id);
  const albums = dropEmptyAlbums(db, before);
  delete db.tracks[id];
  const commit = await finish(env, ctx, db, etag, origin);
  const files = [KEY.audio, KEY.trackImg, KEY.trackImgL, KEY.lyrics, KEY.prompt].map((keyOf) => keyOf(id));
  await env.BUCKET.delete([...files, ...albums.flatMap((album) => [KEY.cover(album), KEY.coverL(album)])]);
  return { deleted: id, ...(albums.length > 0 && { deleted_albums: albums }), ...commit };
}

/** Puts a new song into the album that the request names or describes. */
function trackAlbum(db: Database, track: Track, body: JsonObject, now: string): Album | undefined {
  const album = namedAlbum(db, body) ?? newAlbum(db, track, body['new_album']);
  if (!album) return undefined;
  album.track_ids.push(track.id);
  const chosen = body['vis'] !== undefined || body['tvr'] !== undefined;
  if (!chosen || visRank(visOf(album)) > visRank(visOf(track))) applyVis(track, visOf(album));
  if (albumPending(album, now)) track.pub_at = album.pub_at;
  return album;
}

function namedAlbum(db: Database, body: JsonObject): Album | undefined {
  const { album_id: id, new_album: described } = body;
  if (id === undefined || id === null) return undefined;
  if (described !== undefined && described !== null) fail(400, 'err.request.invalid', { field: 'album_id' });
  const album = getAlbum(db, vAlbumId(id));
  checkRoom(album);
  return album;
}

function newAlbum(db: Database, track: Track, value: unknown): Album | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isObject(value)) fail(400, 'err.request.invalid', { field: 'new_album' });
  const album: Album = {
    id: newId2('a', db.albums),
    title: vStr(value['title'], 'title', 1, 100),
    artist: vArtist(value['artist'], db.site),
    track_ids: [],
    tvr: false,
    has_cover: false,
    created_at: track.created_at,
  };
  applyVis(album, value['vis'] === undefined ? visOf(track) : vVis(value['vis']));
  setOrDelete(album, 'desc', vDesc(value['desc']) || undefined);
  setOrDelete(album, 'lang', vAlbumLang(value['lang']));
  setOrDelete(album, 'pub_at', vPubAt(value['pub_at'], track.created_at));
  db.albums[album.id] = album;
  return album;
}

/** Leaves the song in the one album that `value` names, or in none. What its former albums held back is let go. */
function trackMoveAlbum(db: Database, track: Track, value: unknown, now: string): void {
  const target = value === null || value === '' ? undefined : getAlbum(db, vAlbumId(value));
  for (const album of Object.values(db.albums)) {
    if (album === target || !album.track_ids.includes(track.id)) continue;
    album.track_ids = album.track_ids.filter((id) => id !== track.id);
    releaseTracks(db, album, album.pub_at, now, [track.id]);
  }
  if (!target || target.track_ids.includes(track.id)) return;
  checkRoom(target);
  target.track_ids.push(track.id);
  applyVis(track, visOf(target));
  holdTracks(db, target, now);
}

function vAlbumId(value: unknown): string {
  const fits = typeof value === 'string' && RECORD_KEY.test(value);
  return fits ? value : fail(400, 'err.request.invalid', { field: 'album_id' });
}

function checkRoom({ id, track_ids }: Album): void {
  if (track_ids.length >= LIMITS.albumMax) throw albumCount(track_ids.length + 1, { album_id: id });
}

/** A new key that `taken` doesn't hold yet. */
export function newId2(prefix: 't' | 'a', taken: object): string {
  for (;;) {
    const bytes = crypto.getRandomValues(new Uint8Array(8));
    const id = `${prefix}_${[...bytes].map((byte) => DIGITS[byte % DIGITS.length]).join('')}`;
    if (!Object.hasOwn(taken, id)) return id;
  }
}

/** Sets an optional field, or removes it when there is no value. */
export function setOrDelete<T extends object, K extends keyof T>(record: T, field: K, value: T[K] | undefined): void {
  if (value === undefined) delete record[field];
  else record[field] = value;
}
