// The catalog in memory. `index` turns a snapshot into maps, so that every view finds its tracks, sites, albums and
// playlists without asking anybody.
import type { Album, Labels, Snapshot, Track } from '../../../common/snapshot.ts';
import { registered } from './registry.ts';
import { LANG, S, type Song, type TrackId } from './state.ts';

/** Makes a snapshot the page's catalog, in place of the one before. */
export function index(snapshot: Snapshot): void {
  const kept = songsInUse();
  S.snap = snapshot;
  if (snapshot.base) S.base = snapshot.base.replace(/\/$/, '');
  for (const map of [S.tr, S.site, S.alb, S.pl, S.mem, S.albOf, S.plOf, S.bySite, S.albBySite]) map.clear();

  for (const site of snapshot.sites ?? []) S.site.set(site.id, site);
  for (const track of snapshot.tracks) {
    S.tr.set(track.id, track);
    push(S.bySite, track.s, track);
  }
  for (const song of kept) if (!S.tr.has(song.id)) S.tr.set(song.id, song);
  for (const step of registered.index) step();

  // A list without songs may come without its list.
  for (const album of snapshot.albums ?? []) {
    album.tr ??= [];
    S.alb.set(album.id, album);
    push(S.albBySite, album.s, album);
    for (const id of album.tr) if (!S.albOf.has(id)) S.albOf.set(id, album.id);
  }
  for (const member of snapshot.members ?? []) if (member.id) S.mem.set(Number(member.id), member);
  for (const playlist of snapshot.playlists ?? []) {
    playlist.tr ??= [];
    S.pl.set(playlist.id, playlist);
    for (const id of new Set(playlist.tr)) push(S.plOf, id, playlist.id);
  }
  for (const list of S.bySite.values()) list.sort(newestFirst);
  for (const list of S.albBySite.values()) list.sort(newestFirst);
}

/** True for songs of the catalog. Only these are liked, reported or sent. */
export function isCat(id: unknown): id is number {
  return typeof id === 'number' && id > 0;
}

/** A track id as it stands in the markup: digits are a number again, everything else stays text. */
export function idOf(value: string | undefined): TrackId {
  return /^\d+$/.test(value ?? '') ? Number(value) : (value ?? '');
}

/** The full address of a picture or sound. */
export function img(address: string | null | undefined): string {
  if (!address) return '';
  return /^(https?|tvrfile):\/\//.test(address) ? address : S.base + address;
}

/** Whose song it is: the name of the channel, else the artist as the song gives it. */
export function makerOf(item: { s?: number; a?: string }): string {
  return (item.s !== undefined && S.site.get(item.s)?.n) || item.a || '';
}

/** Name of a genre, name of a mood. */
export function gl(key: string): string {
  return labels(LANG)?.g?.[key] ?? labels('en')?.g?.[key] ?? key;
}
export function ml(key: string): string {
  return labels(LANG)?.m?.[key] ?? labels('en')?.m?.[key] ?? key;
}

/** The main genres in the order in which they are shown. */
export function genreMains(): string[] {
  return genreTable()?.main ?? [];
}

/** The main genre that a genre belongs to. */
export function mainOf(genre: string): string | undefined {
  return genreMains().includes(genre) ? genre : genreTable()?.p?.[genre];
}

function labels(language: string): Labels | undefined {
  return S.snap?.labels?.[language];
}

function genreTable(): Labels | undefined {
  return labels(LANG) ?? labels('en');
}

/** The loaded song stays known even when the new catalog lacks it; so do queued songs that no catalog holds. */
function songsInUse(): Song[] {
  const queued = [...S.queue, ...S.base_q].filter((id) => !isCat(id));
  return [...new Set([S.cur, ...queued])].flatMap((id) => (id !== null && S.tr.get(id)) || []);
}

function newestFirst(a: Track | Album, b: Track | Album): number {
  return (b.f || 0) - (a.f || 0);
}

function push<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const list = map.get(key);
  if (list) list.push(value);
  else map.set(key, [value]);
}
