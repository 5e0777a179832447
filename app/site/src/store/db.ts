// The site's database: all songs, albums and settings in one object of the bucket. Every change loads it, changes it in
// memory and writes it back only if nobody wrote in between. Here are also the rules of who sees what and from when:
// an album with a release time holds its songs back until then.
import { ApiError, fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson } from '../common/json.ts';
import { LIMITS } from '../common/limits.ts';
import { bumpPageGen } from '../common/memory.ts';
import { nowIso } from '../common/time.ts';
import type { Site } from './db-types.ts';
import { KEY } from './objects.ts';

export interface Database {
  v: 2;
  /** The older third level of visibility is gone from this database. */
  vis2?: 1;
  migrated_from?: number;
  updated_at?: string;
  /** Songs without an album have been grouped into albums. */
  loose_v?: 1;
  site: Site;
  tracks: Record<string, Track>;
  albums: Record<string, Album>;
}

/** What songs and albums have in common. */
interface Item {
  id: string;
  title: string;
  /** Null means the site's own name. */
  artist: string | null;
  /** Public: shown on the site and listed with the service. */
  tvr: boolean;
  hide?: true;
  /** The time until which it is held back. */
  pub_at?: string;
  /** When it went live; absent while it isn't. */
  published_at?: string;
  created_at: string;
}

export interface Track extends Item {
  genres: string[];
  duration: number;
  has_audio: boolean;
  size?: number;
  type?: string;
  audio_updated_at?: string;
  /** The number of the service's default picture, shown while there is no own one. */
  img?: number;
  img_v?: string;
  img_lg_v?: string;
  lyrics_v?: string;
  prompt_v?: string;
  prompt_priv?: true;
  langs?: string[];
  ai_tool?: string;
  ext?: JsonObject;
  local?: JsonObject;
  plays_hide?: true;
}

export interface Album extends Item {
  track_ids: string[];
  has_cover: boolean;
  cover_v?: string;
  cover_lg_v?: string;
  desc?: string;
  lang?: string;
}

export type Visibility = 'private' | 'all';

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz';

/** From the least to the most visible. */
const VIS: readonly Visibility[] = ['private', 'all'];

/** Databases whose load brought them to the present form; the next read of the admin screen stores them. */
const migrated = new WeakSet<Database>();
/** Empty databases that stand for a stored one which can't be read. Nothing may replace that one. */
const unreadable = new WeakSet<Database>();

export async function loadDb(env: Env): Promise<{ db: Database; etag: string | null }> {
  const object = await env.BUCKET.get(KEY.db);
  if (!object) return { db: emptyDb(), etag: null };
  const stored = parseJson(await object.text());
  const db = normalizeDb(stored);
  if (!isObject(stored)) unreadable.add(db);
  return { db, etag: object.etag };
}

/** Stores the database if it is still the one that was loaded, and gives its etag. The loser of a race gets a conflict. */
export async function saveDb(env: Env, db: Database, etag: string | null): Promise<string> {
  if (unreadable.has(db)) {
    console.error(`${KEY.db} can't be read, so this change was not saved over it.`);
    fail(500, 'err.server');
  }
  db.updated_at = nowIso();
  for (const item of [...Object.values(db.tracks), ...Object.values(db.albums)]) if (!item.tvr) item.hide = true;
  const onlyIf = etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' };
  const stored = await env.BUCKET.put(KEY.db, JSON.stringify(db), {
    onlyIf,
    httpMetadata: { contentType: 'application/json' },
  });
  if (!stored) fail(409, 'err.conflict');
  bumpPageGen();
  return stored.etag;
}

/** Changes the stored database and publishes nothing. When another writer was faster the caller gets a conflict. */
export async function changeOnce<T>(env: Env, change: (db: Database) => T | Promise<T>): Promise<T> {
  const { db, etag } = await loadDb(env);
  const value = await change(db);
  await saveDb(env, db, etag);
  return value;
}

export function emptyDb(): Database {
  return {
    v: 2,
    vis2: 1,
    site: { name: 'My Music', artist_name: 'My Music', default_lang: 'en', description: '', artists: [] },
    tracks: {},
    albums: {},
  };
}

/** Brings a stored database of any earlier form to the present one. */
function normalizeDb(stored: unknown): Database {
  if (!isObject(stored)) return emptyDb();
  const site = isObject(stored['site']) ? stored['site'] : {};
  if (!Array.isArray(site['artists'])) site['artists'] = [];
  const tracks = isObject(stored['tracks']) ? stored['tracks'] : {};
  const albums = isObject(stored['albums']) ? stored['albums'] : {};
  const db = Object.assign(stored, { site, tracks, albums }) as unknown as Database;
  if (db.v !== 2) fromFirstFormat(stored as unknown as FirstFormat);
  if (db.vis2 !== 1) toTwoLevels(db);
  return db;
}

type FirstItem = Item & { public?: boolean };
type FirstFormat = Omit<Database, 'v'> & { v?: number; dirty?: unknown };

function fromFirstFormat(db: FirstFormat): void {
  for (const item of [...Object.values(db.tracks), ...Object.values(db.albums)] as FirstItem[]) {
    item.tvr ??= item.public === true;
    delete item.public;
    if (item.artist === db.site.name) item.artist = null;
  }
  delete db.dirty;
  db.migrated_from = db.v ?? 1;
  db.v = 2;
}

/** There was once a middle level, shown on the site but not listed with the service. It becomes private. */
function toTwoLevels(db: Database): void {
  const hideOf = (items: Item[]) => {
    const moved = items.filter((item) => !item.tvr && !item.hide);
    for (const item of moved) item.hide = true;
    return moved.length;
  };
  const tracks = hideOf(Object.values(db.tracks));
  const albums = hideOf(Object.values(db.albums));
  if (tracks + albums > 0) db.site.vis2_moved = { tracks, albums, at: nowIso() };
  db.vis2 = 1;
  migrated.add(db);
}

export function newlyMigrated(db: Database): boolean {
  return migrated.has(db);
}

/** A song by its key, or nothing. Keys come from outside, so what every object inherits doesn't count. */
export function trackOf(db: Database, id: string): Track | undefined {
  return Object.hasOwn(db.tracks, id) ? db.tracks[id] : undefined;
}

export function albumOf(db: Database, id: string): Album | undefined {
  return Object.hasOwn(db.albums, id) ? db.albums[id] : undefined;
}

export function getTrack(db: Database, id: string): Track {
  return trackOf(db, id) ?? fail(404, 'err.not_found', { track_id: id });
}

export function getAlbum(db: Database, id: string): Album {
  return albumOf(db, id) ?? fail(404, 'err.not_found', { album_id: id });
}

export function visOf(item: Item): Visibility {
  return item.tvr && !item.hide ? 'all' : 'private';
}

export function visRank(vis: Visibility): number {
  return VIS.indexOf(vis);
}

/** A visibility as requests give it; everything but "all" is private. */
export function vVis(value: unknown): Visibility {
  return value === 'all' ? 'all' : 'private';
}

export function applyVis(item: Item, vis: Visibility): void {
  item.tvr = vis === 'all';
  if (item.tvr) delete item.hide;
  else item.hide = true;
}

export function albumVisToTracks(db: Database, album: Album): void {
  for (const track of tracksOf(db, album)) applyVis(track, visOf(album));
}

/** The album that holds the song and is more visible than `vis`, so that the song can't go below it. */
export function albumAbove(db: Database, trackId: string, vis: Visibility): Album | undefined {
  let above: Album | undefined;
  for (const album of Object.values(db.albums)) {
    const least = above ? visOf(above) : vis;
    if (visRank(visOf(album)) > visRank(least) && album.track_ids.includes(trackId)) above = album;
  }
  return above;
}

export function artistOf(item: Pick<Item, 'artist'>, site: Pick<Site, 'name'>): string {
  return item.artist || site.name;
}

export function albumPending(album: Album, now: string): boolean {
  return album.pub_at !== undefined && album.pub_at > now;
}

export function albumLive(album: Album, now: string): boolean {
  return album.tvr && !albumPending(album, now);
}

export function trackHeld(track: Track, now: string): boolean {
  return track.pub_at !== undefined && track.pub_at > now;
}

export function albumAudioIds(db: Database, album: Album): string[] {
  return album.track_ids.filter((id) => trackOf(db, id)?.has_audio);
}

/** The albums that can be heard now. */
export function tvrAlbumsOf(db: Database, now: string): Album[] {
  return Object.values(db.albums).filter((album) => albumLive(album, now) && albumAudioIds(db, album).length > 0);
}

/** All public albums, those that wait for their release included. */
export function tvrAlbumsAll(db: Database): Album[] {
  return Object.values(db.albums).filter((album) => album.tvr);
}

/** The songs that everyone can hear now: public ones, and all songs of live albums whatever their own visibility. */
export function liveTrackIds(db: Database, now = nowIso()): Set<string> {
  const live = new Set<string>();
  for (const [id, track] of Object.entries(db.tracks)) {
    if (visOf(track) === 'all' && track.has_audio && !trackHeld(track, now)) live.add(id);
  }
  for (const album of Object.values(db.albums)) {
    if (albumLive(album, now)) for (const id of albumAudioIds(db, album)) live.add(id);
  }
  return live;
}

/** Clears the release times that have come. Says whether there were any. */
export function albumDue(db: Database, now: string): boolean {
  const isDue = (item: Item) => item.pub_at !== undefined && item.pub_at <= now;
  const albums = Object.values(db.albums).filter(isDue);
  const tracks = Object.values(db.tracks).filter(isDue);
  for (const album of albums) delete album.pub_at;
  for (const track of tracks) letGo(db, track, now);
  return albums.length + tracks.length > 0;
}

/** Holds the songs of a waiting album back until its release, unless they have been out already. */
export function holdTracks(db: Database, album: Album, now: string): void {
  if (!albumPending(album, now)) return;
  const others = Object.values(db.albums).filter((other) => other.id !== album.id && albumLive(other, now));
  const heard = new Set(others.flatMap((other) => other.track_ids));
  for (const track of tracksOf(db, album)) {
    if (!track.published_at && !heard.has(track.id)) track.pub_at = album.pub_at;
  }
}

/** Songs leave an album that was to come out at `oldAt`, and with it what it held back. */
export function releaseTracks(
  db: Database,
  album: Album,
  oldAt: string | undefined,
  now: string,
  ids: string[] = album.track_ids,
): void {
  if (oldAt === undefined) return;
  for (const id of ids) {
    const track = trackOf(db, id);
    if (track?.pub_at === oldAt) letGo(db, track, now);
  }
}

/** A song that one album lets go still waits for another that is to bring it out, unless it can be heard already. */
export function letGo(db: Database, track: Track, now: string): void {
  const albums = Object.values(db.albums).filter((album) => album.track_ids.includes(track.id));
  const next = albums.some((album) => albumLive(album, now))
    ? undefined
    : albums.find((album) => albumPending(album, now))?.pub_at;
  if (next) track.pub_at = next;
  else delete track.pub_at;
}

/** When the next release is due, or an empty text. */
export function albumNextPub(db: Database, now: string): string {
  let next = '';
  for (const { pub_at } of [...Object.values(db.albums), ...Object.values(db.tracks)]) {
    if (pub_at !== undefined && pub_at > now && (next === '' || pub_at < next)) next = pub_at;
  }
  return next;
}

export function albumsWithTracks(db: Database): Set<string> {
  return new Set(Object.keys(db.albums).filter((id) => db.albums[id]!.track_ids.length > 0));
}

/** Removes the albums that had songs before and have none now, and names them. */
export function dropEmptyAlbums(db: Database, before: Set<string>): string[] {
  const empty = [...before].filter((id) => albumOf(db, id)?.track_ids.length === 0);
  for (const id of empty) delete db.albums[id];
  return empty;
}

/** Whether a new album can go public at once. */
export function albumReady(db: Database, album: Album): boolean {
  const count = album.track_ids.length;
  return count >= LIMITS.albumMin && count <= LIMITS.albumMax && albumAudioIds(db, album).length === count;
}

export function checkAlbumReady(album: Album): void {
  if (album.track_ids.length > LIMITS.albumMax) throw albumCount(album.track_ids.length, { album_id: album.id });
}

/** The refusal of an album that holds too few or too many songs. */
export function albumCount(count: number, params: JsonObject = {}, min: number = LIMITS.albumMin): ApiError {
  return new ApiError(422, 'err.album.track_count', { ...params, count, min, max: LIMITS.albumMax });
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

function tracksOf(db: Database, album: Album): Track[] {
  return album.track_ids.flatMap((id) => trackOf(db, id) ?? []);
}
