// Finds songs and albums by words, all in the visitor's browser: the page holds everything but the lyrics.
import type { PageAlbum, PageData, PageTrack } from '../../../src/page/pagedata-types.ts';

export interface Found {
  titles: PageTrack[];
  /** By the names of their albums and genres. */
  others: PageTrack[];
  lyrics: PageTrack[];
  albums: PageAlbum[];
}

interface SongTexts {
  title: string;
  /** Title, albums and genres together. */
  all: string;
}

/** One way to write a text: full-width letters as plain ones, no capitals, single blanks. */
export function normal(text: string | undefined): string {
  return (text ?? '').normalize('NFKC').toLowerCase().replace(/\s+/g, ' ').trim();
}

export class Finder {
  private readonly songs: Map<string, SongTexts>;
  /** By song, as served and in the one way of writing; absent until they are loaded. */
  private lyrics?: Map<string, { raw: string; text: string }>;

  constructor(private readonly data: Pick<PageData, 'tracks' | 'albums' | 'genres'>) {
    const albumsOf = new Map<string, string[]>();
    for (const { title, track_ids } of data.albums) {
      for (const id of track_ids) albumsOf.set(id, [...(albumsOf.get(id) ?? []), normal(title)]);
    }
    this.songs = new Map(
      data.tracks.map(({ id, title, genres }) => {
        const names = genres.map((key) => [key, ...Object.values(data.genres[key] ?? {})].join(' '));
        const texts = [normal(title), (albumsOf.get(id) ?? []).join(' '), normal(names.join(' '))];
        return [id, { title: texts[0]!, all: texts.join(' ') }];
      }),
    );
  }

  get hasLyrics(): boolean {
    return this.lyrics !== undefined;
  }

  addLyrics(texts: Record<string, string>): void {
    this.lyrics = new Map(Object.entries(texts).map(([id, raw]) => [id, { raw, text: normal(raw) }]));
  }

  /** Every song stands in one list at most. */
  find(query: string): Found {
    const words = wordsOf(query);
    const found: Found = { titles: [], others: [], lyrics: [], albums: [] };
    if (words.length === 0) return found;
    for (const song of this.data.tracks) {
      const { title, all } = this.songs.get(song.id)!;
      if (holds(title, words)) found.titles.push(song);
      else if (holds(all, words)) found.others.push(song);
      else if (holds(this.lyrics?.get(song.id)?.text ?? '', words)) found.lyrics.push(song);
    }
    found.albums = this.data.albums.filter(({ title }) => holds(normal(title), words));
    return found;
  }

  /** The first line of a song's lyrics with one of the words in it, or an empty text. */
  line(id: string, query: string): string {
    const words = wordsOf(query);
    const lines = this.lyrics?.get(id)?.raw.split('\n') ?? [];
    return lines.find((line) => words.some((word) => normal(line).includes(word))) ?? '';
  }
}

function wordsOf(query: string): string[] {
  return normal(query).split(' ').filter(Boolean);
}

/** All words are in the text, in any order. A word may run across a gap: "midnightrain" finds "Midnight Rain". */
function holds(text: string, words: string[]): boolean {
  const joined = text.replaceAll(' ', '');
  return text !== '' && words.every((word) => text.includes(word) || joined.includes(word));
}
