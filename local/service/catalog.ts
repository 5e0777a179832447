// The public catalog of an artist site as the service reads it: fetched after a ping, checked at this border, and
// turned into the short records of the players' snapshot.

import { SERVICE_ORIGIN } from '../../app/common/service.ts';
import type { Ad, Album, Site, Track } from '../../app/common/snapshot.ts';
import type { SiteRecord } from './state.ts';

/**
 * What is left of a catalog after the check, with the site's own text keys; `recordsOf` swaps them
 * for the service's numbers.
 */
export type SiteCatalog = { site: CatalogSite; albums: CatalogAlbum[]; tracks: CatalogTrack[] };

export type CatalogSite = {
  site_id: string;
  url: string;
  name: string;
  artist_name: string;
  default_lang: string;
  description?: string;
  country?: string;
  profile_url?: string;
  socials: string[];
  social_links?: { key: string; url: string }[];
  prompts_v?: string;
  app_ads?: Ad[];
};

export type CatalogAlbum = {
  id: string;
  title: string;
  artist: string;
  cover_url: string | null;
  cover_lg_url?: string;
  /**
   * Keys of songs in the same catalog, in the album's order.
   */
  track_ids: string[];
  published_at: string;
  desc?: string;
  lang?: string;
};

export type CatalogTrack = {
  id: string;
  title: string;
  artist: string;
  genres: string[];
  duration: number;
  audio_url: string;
  published_at: string;
  thumb_url?: string;
  thumb_lg_url?: string;
  lyrics_url?: string;
  langs?: string[];
};

const KEY = /^[a-z0-9_-]{1,64}$/;
/**
 * UTC in whole seconds only: "2024-05-01T12:00:00Z" fits, a fraction or an offset such as "+02:00"
 * doesn't.
 */
const TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/;

/** The catalog, or the reason why the service doesn't take it. */
export function readCatalog(value: unknown, site: Pick<SiteRecord, 'id' | 'url'>): SiteCatalog | string {
  // The cast checks nothing, it only gives the fields names for the checks that follow.
  const catalog = value as (SiteCatalog & { schema?: unknown; generated_at?: unknown }) | null;
  if (!catalog || typeof catalog !== 'object') return 'no JSON object';
  if (catalog.schema !== '1.3') return 'schema';
  if (!isTime(catalog.generated_at)) return 'generated_at';
  const { site: about, albums, tracks } = catalog;
  // The catalog must name the site it was fetched for, or one site's songs could land in the
  // record of another.
  if (!about || about.site_id !== site.id) return 'site.site_id';
  for (const field of ['url', 'name', 'artist_name', 'default_lang'] as const)
    if (!isText(about[field])) return `site.${field}`;
  if (!Array.isArray(about.socials)) return 'site.socials';
  if (!Array.isArray(albums) || !Array.isArray(tracks)) return 'albums or tracks';
  // Songs are read before albums, because an album may only name keys collected here.
  const keys = new Set<string>();
  for (const track of tracks) {
    const wrong = wrongTrack(track, about.url);
    if (wrong) return `track ${track?.id}: ${wrong}`;
    if (keys.has(track.id)) return `track ${track.id}: twice`;
    keys.add(track.id);
  }
  for (const album of albums) {
    if (!KEY.test(album?.id) || !isText(album.title) || !isTime(album.published_at)) return `album ${album?.id}`;
    // `recordsOf` turns these keys into numbers without another check, so an unknown one has to
    // stop here.
    if (!Array.isArray(album.track_ids) || album.track_ids.some((key) => !keys.has(key)))
      return `album ${album.id}: track_ids`;
  }
  // `schema` and `generated_at` have done their work and are left behind.
  return { site: about, albums, tracks };
}

/**
 * Gives the first field that is wrong, or undefined for a good song. The id comes first since the
 * sound's address is built from it.
 */
function wrongTrack(track: CatalogTrack, origin: string): string | undefined {
  if (!KEY.test(track?.id)) return 'id';
  if (!isText(track.title) || !isText(track.artist)) return 'title or artist';
  if (!Array.isArray(track.genres) || !track.genres.length) return 'genres';
  if (!Number.isInteger(track.duration) || track.duration < 1) return 'duration';
  if (track.audio_url !== `${origin}/a/${track.id}`) return 'audio_url';
  if (!isTime(track.published_at)) return 'published_at';
  return undefined;
}

/** The snapshot records of a site; `home` is the address of this service. */
export function recordsOf(
  site: SiteRecord,
  home: string,
): { site: Site; tracks: Track[]; albums: Album[] } | undefined {
  const catalog = site.catalog;
  // A suspended site keeps its catalog in the record but gives nothing to the snapshot.
  if (!catalog || site.suspended) return undefined;
  const about = catalog.site;
  // When a key comes twice, the later link wins.
  const links = Object.fromEntries((about.social_links ?? []).map((link) => [link.key, link.url]));
  // Tints are kept by the picture's address as the catalog spells it, so look them up before `own`
  // changes it.
  const tint = (picture: string | null | undefined) => (picture ? site.tints[picture] : undefined);
  // Every key must have its number in `site.tracks` by now; the `!` only silences the type check.
  // The same goes for `site.albums` below.
  const tracks = catalog.tracks.map((track) =>
    filled<Track>({
      id: site.tracks[track.id]!,
      t: track.title,
      a: track.artist,
      s: site.number,
      g: track.genres,
      l: track.langs,
      d: track.duration,
      f: seconds(track.published_at),
      i: own(track.thumb_url, home),
      il: track.thumb_lg_url,
      u: track.audio_url,
      ly: track.lyrics_url,
      c: tint(track.thumb_url),
    }),
  );
  // The large cover is preferred as the picture, while the tint hangs on `cover_url`. A cover of
  // null becomes undefined so that `filled` drops it.
  const albums = catalog.albums.map((album) =>
    filled<Album>({
      id: site.albums[album.id]!,
      s: site.number,
      t: album.title,
      a: album.artist,
      tr: album.track_ids.map((key) => site.tracks[key]!),
      f: seconds(album.published_at),
      i: album.cover_lg_url ?? album.cover_url ?? undefined,
      c: tint(album.cover_url),
      d: album.desc,
      l: album.lang,
    }),
  );
  // `since` is in milliseconds, while the snapshot counts in seconds.
  return {
    site: filled<Site>({
      id: site.number,
      n: about.name,
      a: about.artist_name,
      u: about.url,
      i: about.profile_url,
      d: about.description,
      c: tint(about.profile_url),
      cc: about.country,
      g: genresOf(catalog.tracks),
      f: Math.floor(site.since / 1000),
      p: site.id,
      sns: about.socials,
      sl: links,
      ads: about.app_ads,
    }),
    tracks,
    albums,
  };
}

/** The genres of a site's songs, the most used first. */
function genresOf(tracks: CatalogTrack[]): string[] {
  const count = new Map<string, number>();
  for (const track of tracks) for (const genre of track.genres) count.set(genre, (count.get(genre) ?? 0) + 1);
  // The sort is stable, so genres with equal counts keep the order in which they first appear.
  // Songs with [pop, rock] and [rock] give rock, then pop.
  return [...count].sort((a, b) => b[1] - a[1]).map(([genre]) => genre);
}

/** Sites name the default pictures under the service's public address, which isn't reachable from here. */
function own(address: string | undefined, home: string): string | undefined {
  // The slash in the comparison keeps out longer host names that merely begin like the service's.
  // Other addresses, and undefined, pass unchanged.
  return address?.startsWith(`${SERVICE_ORIGIN}/`) ? home + address.slice(SERVICE_ORIGIN.length) : address;
}

function filled<T extends object>(record: T): T {
  // Only undefined goes, and only at the top level; null, 0, empty texts and empty lists stay.
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

function seconds(time: string): number {
  return Math.floor(Date.parse(time) / 1000);
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isTime(value: unknown): boolean {
  return typeof value === 'string' && TIME.test(value);
}
