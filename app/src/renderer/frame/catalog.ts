// The catalog in memory. `index` turns a snapshot into maps, so that every view finds its tracks, sites, albums and
// playlists without asking anybody.
import type { Album, Labels, Snapshot, Track } from '../../../common/snapshot.ts';
import { atOnce, each, type Work } from './pieces.ts';
import { registered } from './registry.ts';
import { LANG, S, type Song, type TrackId } from './state.ts';

/** Makes a snapshot the page's catalog, in place of the one before. */
export function index(snapshot: Snapshot): void {
  atOnce(indexing(snapshot));
}

/** The same in pieces: all views go on with the catalog before until the new one stands. */
export function* indexing(snapshot: Snapshot): Work<void> {
  const maps: Maps = {
    tr: new Map(),
    site: new Map(),
    alb: new Map(),
    pl: new Map(),
    mem: new Map(),
    albOf: new Map(),
    plOf: new Map(),
    bySite: new Map(),
    albBySite: new Map(),
  };
  yield* each(snapshot.sites ?? [], (site) => maps.site.set(site.id, site));
  yield* each(snapshot.tracks, (track) => {
    maps.tr.set(track.id, track);
    push(maps.bySite, track.s, track);
  });
  // A list without songs may come without its list.
  yield* each(snapshot.albums ?? [], (album) => {
    album.tr ??= [];
    maps.alb.set(album.id, album);
    push(maps.albBySite, album.s, album);
    for (const id of album.tr) if (!maps.albOf.has(id)) maps.albOf.set(id, album.id);
  });
  yield* each(snapshot.members ?? [], (member) => {
    if (member.id) maps.mem.set(Number(member.id), member);
  });
  yield* each(snapshot.playlists ?? [], (playlist) => {
    playlist.tr ??= [];
    maps.pl.set(playlist.id, playlist);
    for (const id of new Set(playlist.tr)) push(maps.plOf, id, playlist.id);
  });
  yield* each(maps.bySite.values(), (list) => void list.sort(newestFirst));
  yield* each(maps.albBySite.values(), (list) => void list.sort(newestFirst));

  for (const song of songsInUse()) if (!maps.tr.has(song.id)) maps.tr.set(song.id, song);
  Object.assign(S, maps, { snap: snapshot });
  if (snapshot.base) S.base = snapshot.base.replace(/\/$/, '');
  for (const step of registered.index) step();
}

type Maps = Pick<typeof S, 'tr' | 'site' | 'alb' | 'pl' | 'mem' | 'albOf' | 'plOf' | 'bySite' | 'albBySite'>;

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

/**
 * Songs that the new catalog lacks stay known until they have been played, and those that no catalog holds for as long as
 * they are queued.
 */
function songsInUse(): Song[] {
  const own = [...S.queue, ...S.base_q].filter((id) => !isCat(id));
  return [...new Set([S.cur, ...S.queue.slice(Math.max(0, S.qi)), ...own])].flatMap(
    (id) => (id !== null && S.tr.get(id)) || [],
  );
}

function newestFirst(a: Track | Album, b: Track | Album): number {
  return (b.f || 0) - (a.f || 0);
}

function push<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const list = map.get(key);
  if (list) list.push(value);
  else map.set(key, [value]);
}
