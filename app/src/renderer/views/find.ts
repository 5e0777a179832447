// Finds words in the catalog. Every kind of record has its texts in one long line, in the order in which results show
// them: looking through that is many times quicker than through two hundred thousand small texts, and it ends as soon as
// there are enough results.
import type { Album, Playlist, Site, Track } from '../../../common/snapshot.ts';
import { each, highestFirst, type Work } from '../frame/pieces.ts';
import { afterCatalog, onEvent } from '../frame/registry.ts';
import { S } from '../frame/state.ts';
import { pop } from '../intro/index.ts';
import { perCatalogWork } from './percatalog.ts';

const SONGS = 50;
const OTHERS = 12;

type Shelf<T> = {
  items: readonly T[];
  line: string;
  /** Where each record's text begins in the line, and where the next one would. */
  starts: Uint32Array;
};

export type Found = {
  songs: Track[];
  artists: Site[];
  albums: Album[];
  playlists: Playlist[];
  /** Whether a text contains all words of the query. */
  matches(text: string): boolean;
};

const shelves = perCatalogWork(function* () {
  const { tracks = [], albums = [], sites = [], playlists = [] } = S.snap ?? {};
  // Equally popular ones stay in the order of the catalog.
  const songs = yield* highestFirst(tracks, pop);
  return {
    songs: yield* shelve(songs, (song) => [song.t, song.a, S.site.get(song.s)?.n]),
    albums: yield* shelve(albums, (album) => [album.t, S.site.get(album.s)?.n]),
    artists: yield* shelve(sites, (site) => [site.n, site.a]),
    playlists: yield* shelve(playlists, (playlist) => [playlist.t]),
  };
});

/** Everything that contains all words of the query, in any order and also inside other words. */
export function find(query: string): Found {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const { songs, albums, artists, playlists } = shelves();
  return {
    songs: look(songs, words, SONGS),
    artists: look(artists, words, OTHERS),
    albums: look(albums, words, OTHERS),
    playlists: look(playlists, words, OTHERS),
    matches: (text) => hasAll(text.toLowerCase(), words),
  };
}

function look<T>({ items, line, starts }: Shelf<T>, words: readonly string[], count: number): T[] {
  const found: T[] = [];
  if (!hasAll(line, words)) return found;
  // The longest word is likely to be the rarest one: the others are only looked for beside it.
  const rare = words.reduce((longest, word) => (word.length > longest.length ? word : longest), '');
  let at = rare ? line.indexOf(rare) : -1;
  while (at >= 0 && found.length < count) {
    const i = recordAt(starts, at);
    const next = starts[i + 1]!;
    if (words.length === 1 || hasAll(line.slice(starts[i], next), words)) found.push(items[i]!);
    at = line.indexOf(rare, next);
  }
  return found;
}

function hasAll(text: string, words: readonly string[]): boolean {
  return words.every((word) => text.includes(word));
}

/** The record to whose text a place in the line belongs. */
function recordAt(starts: Uint32Array, at: number): number {
  let low = 0;
  let high = starts.length - 2;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (starts[middle]! <= at) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** Words have no white space in them, so none reaches over the line break between two texts. */
function* shelve<T>(items: readonly T[], textsOf: (item: T) => (string | undefined)[]): Work<Shelf<T>> {
  const starts = new Uint32Array(items.length + 1);
  let line = '';
  let texts: string[] = [];
  yield* each(items, (item, i) => {
    const text = textsOf(item)
      .map((part) => part ?? '')
      .join(' ')
      .toLowerCase();
    starts[i + 1] = starts[i]! + text.length + 1;
    texts.push(text, '\n');
    if (texts.length < 2000) return;
    line += texts.join('');
    texts = [];
  });
  return { items, line: line + texts.join(''), starts };
}

export const prepareSearch = shelves.ahead;

// The first letter needn't wait for the texts to be put in order.
afterCatalog(prepareSearch);
onEvent('focus', '#q', shelves);
