// In which order the visitor page lists its songs, and which songs follow one. The Worker draws its first view by these
// rules and the page's script every later one, so that nothing changes place when the script takes over.
import type { PageAlbum, PageData, PageTrack } from './pagedata-types.ts';

const MORE = 6;

type Dated = Pick<PageTrack | PageAlbum, 'id' | 'published_at'>;

export function newestFirst(a: Dated, b: Dated): number {
  if (a.published_at !== b.published_at) return a.published_at < b.published_at ? 1 : -1;
  return a.id < b.id ? -1 : a.id > b.id ? 1 : 0;
}

/** The first album in page order that holds the song. */
export function albumOfSong(data: Pick<PageData, 'albums'>, id: string): PageAlbum | undefined {
  return data.albums.find((album) => album.track_ids.includes(id));
}

/**
 * What to hear after a song: its album from there on, round to the song itself, then the songs that came out closest to
 * it. `newest` holds all songs, newest first.
 */
export function moreSongs(data: Pick<PageData, 'albums'>, newest: readonly PageTrack[], id: string): PageTrack[] {
  const place = newest.findIndex((song) => song.id === id);
  const ids = albumOfSong(data, id)?.track_ids ?? [];
  const inAlbum = ids.indexOf(id);
  const chosen = new Set<PageTrack>();
  const choose = (song: PageTrack | undefined) => {
    if (song && song.id !== id && chosen.size < MORE) chosen.add(song);
  };
  for (const next of [...ids.slice(inAlbum + 1), ...ids.slice(0, Math.max(inAlbum, 0))]) {
    if (chosen.size === MORE) break;
    choose(newest.find((song) => song.id === next));
  }
  for (let far = 1; chosen.size < MORE && far < newest.length; far++) {
    choose(newest[place + far]);
    choose(newest[place - far]);
  }
  return [...chosen];
}
