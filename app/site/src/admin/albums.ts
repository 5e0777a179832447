// The albums' records, as the artist makes, changes and deletes them. An album passes its visibility on to its songs,
// and one that is still to come out holds them back until then.

import { invalid, json } from '../common/answers.ts';
import { type JsonObject, readJson } from '../common/json.ts';
import { LIMITS } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import type { AdminCall, Route } from '../routes.ts';
import { mutateOnce } from '../service/commit.ts';
import {
  type Album,
  albumCount,
  albumPending,
  albumReady,
  albumVisToTracks,
  applyVis,
  type Database,
  getAlbum,
  getTrack,
  holdTracks,
  letGo,
  newId2,
  releaseTracks,
  setOrDelete,
  trackOf,
  visOf,
  vVis,
} from '../store/db.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import { vNewArtist } from './famous.ts';
import { asKnown } from './known.ts';
import { vAlbumLang, vBool, vDesc, vPubAt, vStr } from './lists.ts';
import { pictureRoute } from './media.ts';
import { IMAGE_RULES } from './webp.ts';

/**
 * Counts the entries as sent, before unknown or repeated ids are dropped, so it bounds the work in
 * vOrder.
 */
const MAX_ORDER = 2000;

export const albumRoutes: Route<AdminCall>[] = [
  ['POST', '/api/admin/albums', albumCreate],
  ['PATCH', '/api/admin/albums/{id}', albumUpdate],
  ['DELETE', '/api/admin/albums/{id}', albumDelete],
  ['PUT DELETE', '/api/admin/albums/{id}/cover', albumCover],
];

export async function albumCreate(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const { value: album, commit } = await mutateOnce(call, (db) => {
    const now = nowIso();
    const album: Album = {
      id: newId2('a', db.albums),
      title: vStr(body['title'], 'title', 1, 100),
      artist: vNewArtist(body['artist'], db.site),
      track_ids: vTrackIds(body['track_ids'] ?? [], db),
      tvr: false,
      has_cover: false,
      created_at: now,
    };
    // Evaluated only when the body has no vis, after track_ids is set. With neither field sent,
    // albumReady decides from the finished record.
    const isPublic = () => (body['tvr'] === undefined ? albumReady(db, album) : vBool(body['tvr'], 'tvr'));
    // vVis takes 'all' or false here: tvr true becomes 'all', tvr false stays false. A vis in the
    // body wins, and tvr is then not even read.
    applyVis(album, vVis(body['vis'] === undefined ? isPublic() && 'all' : body['vis']));
    albumVisToTracks(db, album);
    setOrDelete(album, 'desc', vDesc(body['desc']) || undefined);
    setOrDelete(album, 'lang', vAlbumLang(body['lang']));
    setOrDelete(album, 'pub_at', vPubAt(body['pub_at'], now));
    db.albums[album.id] = album;
    // Comes after pub_at is set, since the hold gets the date from the album alone. The same now
    // serves created_at, the date check and the hold.
    holdTracks(db, album, now);
    return album;
  });
  return json({ ok: true, album, ...commit }, 201);
}

export async function albumUpdate(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const { value: album, commit } = await mutateOnce(call, (db) => {
    const album = getAlbum(db, call.id);
    // Sees the album as stored, so it has to run before changeAlbum alters it.
    asKnown(album, body);
    changeAlbum(db, album, body);
    return album;
  });
  return json({ ok: true, album, ...commit });
}

/**
 * Changes the record in place. A field missing from the body stays as it is, while null still goes
 * to its check.
 */
function changeAlbum(db: Database, album: Album, body: JsonObject): void {
  const now = nowIso();
  // oldIds stays the former list only because track_ids is replaced by a new array below. Editing
  // the array in place would leave gone empty.
  const { pub_at: oldAt, track_ids: oldIds } = album;
  if (body['title'] !== undefined) album.title = vStr(body['title'], 'title', 1, 100);
  if (body['artist'] !== undefined) album.artist = vNewArtist(body['artist'], db.site, album.artist);
  if (body['track_ids'] !== undefined) album.track_ids = vTrackIds(body['track_ids'], db);
  // Works on the list just set, so one request can swap the songs and sort them.
  if (body['order'] !== undefined) album.track_ids = vOrder(body['order'], album.track_ids);
  if (body['vis'] !== undefined) {
    const vis = vVis(body['vis']);
    // Only the step to 'all' is checked, with the new song count; an album that is already public
    // may send 'all' again.
    if (vis === 'all' && visOf(album) !== 'all') checkPublicSize(album);
    applyVis(album, vis);
  } else if (body['tvr'] !== undefined) {
    applyVis(album, vVis(vBool(body['tvr'], 'tvr') && 'all'));
  }
  // New songs must take on the album's visibility too. A new order alone brings no new songs, so
  // it is not listed.
  if (['vis', 'tvr', 'track_ids'].some((field) => body[field] !== undefined)) albumVisToTracks(db, album);
  if (body['desc'] !== undefined) setOrDelete(album, 'desc', vDesc(body['desc']) || undefined);
  if (body['lang'] !== undefined) setOrDelete(album, 'lang', vAlbumLang(body['lang']));
  if (body['pub_at'] !== undefined) setOrDelete(album, 'pub_at', vPubAt(body['pub_at'], now));
  // Needs the new pub_at in place and the old one to compare with. It covers the songs still on
  // the album; those taken off follow below.
  if (album.pub_at !== oldAt) moveHolds(db, album, oldAt, now);
  const gone = oldIds.filter((trackId) => !album.track_ids.includes(trackId));
  // The old date is passed because album.pub_at may already be the new one. From a, b, c to b, c,
  // d, gone is just a.
  releaseTracks(db, album, oldAt, now, gone);
  holdTracks(db, album, now);
}

/** The songs stay, as visible as they are. */
export async function albumDelete(call: AdminCall): Promise<Response> {
  const { env, id } = call;
  const { commit } = await mutateOnce(call, (db) => {
    const album = getAlbum(db, id);
    delete db.albums[id];
    // The local variable still holds the record after the delete, so its songs and date can be
    // handed on.
    releaseTracks(db, album, album.pub_at, nowIso());
  });
  // Runs only once the change has gone through; if mutateOnce throws, the cover files stay with
  // their album.
  await dropFiles(env, [KEY.cover(id), KEY.coverL(id)]);
  return json({ ok: true, deleted: id, ...commit });
}

export async function albumCover(call: AdminCall): Promise<Response> {
  const { id } = call;
  return pictureRoute(call, {
    small: { key: KEY.cover(id), rule: IMAGE_RULES.cover },
    large: { key: KEY.coverL(id), rule: IMAGE_RULES.coverLg },
    name: 'album',
    find: (db) => getAlbum(db, id),
    // With small undefined the album counts as having no cover, and both version fields get
    // undefined as well.
    note(album, small, large) {
      album.has_cover = small !== undefined;
      setOrDelete(album, 'cover_v', small);
      setOrDelete(album, 'cover_lg_v', large);
    },
  });
}

/** Songs that waited for the album's old release time now wait for its new one, or for nothing. */
function moveHolds(db: Database, album: Album, oldAt: string | undefined, now: string): void {
  // Without an old date no song can have waited for it; holdTracks sets new holds afterwards.
  if (oldAt === undefined) return;
  for (const id of album.track_ids) {
    const track = trackOf(db, id);
    // An equal date is the sign that a song waits for this album. A song with a date of its own
    // keeps it, and a missing one is skipped, as undefined never equals oldAt here.
    if (track?.pub_at !== oldAt) continue;
    if (albumPending(album, now)) track.pub_at = album.pub_at;
    else letGo(db, track, now);
  }
}

/**
 * Both limits are themselves allowed. albumCount only builds the error; the throw happens here.
 */
function checkPublicSize({ id, track_ids }: Album): void {
  const count = track_ids.length;
  if (count < LIMITS.albumPubMin || count > LIMITS.albumMax) {
    throw albumCount(count, { album_id: id }, LIMITS.albumPubMin);
  }
}

function vTrackIds(value: unknown, db: Database): string[] {
  // A repeated id makes the Set smaller than the list: a, a gives 1 against 2.
  if (!Array.isArray(value) || new Set(value).size !== value.length) invalid('track_ids');
  if (value.length > LIMITS.albumMax) throw albumCount(value.length);
  return value.map((id) => getTrack(db, id).id);
}

/** The named songs first, then the others as they stood; the album keeps exactly the songs it has. */
function vOrder(value: unknown, current: string[]): string[] {
  if (!Array.isArray(value) || value.length > MAX_ORDER) invalid('order');
  // Unknown ids are dropped here, repeated ones by the Set, which keeps the first place. With a,
  // b, c on the album, the order c, x, c gives c, a, b.
  const named = value.filter((id) => current.includes(id));
  return [...new Set([...named, ...current])];
}
