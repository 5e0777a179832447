// The public catalog, the document that the service fetches from every site.

import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { extForCatalog } from '../admin/fields.ts';
import type { FieldsDoc } from '../admin/fieldsdoc.ts';
import { albumLangOk, cleanSocials, countryCodes, langsForCatalog } from '../admin/lists.ts';
import { fail } from '../common/answers.ts';
import { fnv1a } from '../common/crypto.ts';
import { apiBase, type Env } from '../common/env.ts';
import { LIMITS } from '../common/limits.ts';
import { aiToolForCatalog } from '../page/aitools.ts';
import {
  type Album,
  albumAudioIds,
  albumLive,
  artistOf,
  checkAlbumReady,
  type Database,
  liveTrackIds,
  type Track,
  trackOf,
  tvrAlbumsAll,
  tvrAlbumsOf,
} from '../store/db.ts';
import type { Credentials } from './link.ts';

/**
 * Turns the database into the JSON document that lists the live songs and albums. buildCatalog
 * works in a fixed order: it checks the albums and the counts, stamps each song and album with its
 * publishing time, sorts the songs, and only then builds the entries, because both the sorting and
 * the entries read those stamps. The entries are encoded once, and withTime splices the time into
 * a copy, so two catalogs can be compared without it. The prompt functions boil the prompts of the
 * given songs down to one version, which goes into the site's entry.
 */
const SCHEMA = '1.3';

/** A catalog as it is stored, and the same without the time of its making, which tells whether it changed. */
export type Catalog = { body: Uint8Array; content: Uint8Array; tracks: number; albums: number };

const utf8 = new TextEncoder();
/**
 * Exactly eight lower-case hex digits; a missing or differently shaped version counts as no
 * version.
 */
const VERSION = /^[0-9a-f]{8}$/;

/**
 * The catalog of what is public now. It stamps the database: a song or an album keeps the time at which it first went
 * public for as long as it stays so.
 */
export function buildCatalog(
  db: Database,
  env: Env,
  credentials: Credentials,
  origin: string,
  now: string,
  fields: FieldsDoc | null,
): Catalog {
  for (const album of tvrAlbumsAll(db)) checkAlbumReady(album);
  const albums = tvrAlbumsOf(db, now);
  const live = liveTrackIds(db, now);
  // Both counts are checked before the stamping below, while the size in bytes is known only after
  // encoding.
  if (live.size > LIMITS.maxPublicTracks) tooLarge({ max_tracks: LIMITS.maxPublicTracks });
  if (albums.length > LIMITS.maxPublicAlbums) tooLarge({ max_albums: LIMITS.maxPublicAlbums });

  const tracks: Track[] = [];
  // Goes through every song, not just the live ones, because stamp must also take the time away
  // from songs that are no longer public.
  for (const track of Object.values(db.tracks)) {
    stamp(track, live.has(track.id), now);
    if (live.has(track.id)) tracks.push(track);
  }
  for (const album of Object.values(db.albums)) stamp(album, albumLive(album, now), now);
  tracks.sort(newestFirst);

  const pictures = defaultPictures(env);
  const entries = {
    schema: SCHEMA,
    site: siteEntry(db, credentials, origin, live, fields),
    albums: albums.map((album) => albumEntry(db, album, origin)),
    tracks: tracks.map((track) => trackEntry(db, track, origin, pictures, fields)),
  };
  // JSON.stringify leaves out members that are undefined, so optional fields vanish from the
  // document, while a null such as an absent cover_url stays.
  const content = utf8.encode(JSON.stringify(entries));
  const body = withTime(content, now);
  if (body.length > LIMITS.catalogMaxBytes) tooLarge({ max_bytes: LIMITS.catalogMaxBytes });
  return { body, content, tracks: tracks.length, albums: albums.length };
}

/** Puts the time of its making behind the first member. */
function withTime(content: Uint8Array, now: string): Uint8Array {
  // {"schema":"1.3"} has 16 characters, so the time goes in at byte 15, right before the comma
  // that follows the first member. This holds only while schema comes first in the entries and its
  // value is plain ASCII, where characters and bytes count the same.
  const at = JSON.stringify({ schema: SCHEMA }).length - 1;
  const time = utf8.encode(`,"generated_at":"${now}"`);
  const body = new Uint8Array(content.length + time.length);
  body.set(content.subarray(0, at));
  body.set(time, at);
  body.set(content.subarray(at), at + time.length);
  return body;
}

/** The songs whose prompts the service may read, each with the version of its prompt. */
export function publicPrompts(db: Database, ids: Iterable<string>): [id: string, version: string][] {
  // An id without a song falls back to an empty object, fails the version test and drops out.
  return [...ids].flatMap((id): [string, string][] => {
    const { prompt_v = '', prompt_priv } = trackOf(db, id) ?? {};
    return VERSION.test(prompt_v) && !prompt_priv ? [[id, prompt_v]] : [];
  });
}

/** The version of all these prompts together, whatever their order; empty when there are none. */
export function promptsVer(db: Database, ids: Iterable<string>): string {
  const versions = publicPrompts(db, ids).map((one) => one.join(':'));
  // Sorting first makes the hash independent of the order of the ids. The padding keeps leading
  // zeros, so 1a2b becomes 00001a2b.
  return versions.length > 0 ? fnv1a(versions.sort().join(',')).toString(16).padStart(8, '0') : '';
}

function tooLarge(params: Record<string, number>): never {
  fail(413, 'err.catalog.too_large', params);
}

function stamp(item: Track | Album, isPublic: boolean, now: string): void {
  // Losing the time here means that an item which goes public again later gets a new one, whereas
  // an item that stays public keeps its first.
  if (!isPublic) delete item.published_at;
  else item.published_at ??= now;
}

function newestFirst(a: Track, b: Track): number {
  // Later times come first. The times are compared as text, and they are set because only live
  // songs, already stamped, get into the list. Equal times fall back to the id, so the order is
  // the same on each build.
  if (a.published_at !== b.published_at) return a.published_at! < b.published_at! ? 1 : -1;
  return a.id < b.id ? -1 : 1;
}

function siteEntry(
  db: Database,
  credentials: Credentials,
  origin: string,
  live: Set<string>,
  fields: FieldsDoc | null,
) {
  const { site } = db;
  // The cleaned list is used twice: socials carries just the keys and may be an empty array, while
  // social_links is left out when there are none.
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
    prompts_v: promptsVer(db, live) || undefined,
    ext: extForCatalog(site.ext, fields, 'site'),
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

function trackEntry(db: Database, track: Track, origin: string, pictures: string, fields: FieldsDoc | null) {
  // A song with its own picture uses this address. Otherwise a set img picks a default picture by
  // number, padded to five digits: 7 gives 00007.webp.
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
    ext: extForCatalog(track.ext, fields, 'track'),
    ai_tool: aiToolForCatalog(track.ai_tool),
  };
}

function defaultPictures(env: Env): string {
  // Only the origin of the base is used, so a path in it is dropped; a base that doesn't parse as
  // a URL gives way to the service's own origin.
  const base = URL.canParse(apiBase(env)) ? apiBase(env) : SERVICE_ORIGIN;
  return `${new URL(base).origin}/img/default/`;
}
