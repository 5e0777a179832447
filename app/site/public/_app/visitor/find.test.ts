/*
 * Runs `Finder` over a small made-up collection and compares what each query finds. `ids` writes
 * the four lists of a result as one text, titles, others, lyrics and albums in turn, so a song in
 * the wrong list shows as well as a missing one. The last test adds lyrics to the shared finder,
 * which the queries before it run without.
 */
import { expect, test } from 'vitest';
import type { PageAlbum, PageTrack } from '../../../src/page/pagedata-types.ts';
import { Finder, type Found } from './find.ts';

const song = (id: string, title: string, genre = 'pop') => ({ id, title, genres: [genre] }) as PageTrack;
const album = (title: string, ...track_ids: string[]) => ({ id: title, title, track_ids }) as PageAlbum;

const finder = new Finder({
  tracks: [
    song('night', 'Night Rain'),
    song('midnight', 'Midnight Rain'),
    song('jazz', 'Rain', 'jazz'),
    song('stone', 'Stone', 'rock'),
    song('sea', 'By the Sea'),
    song('ly', 'Untold'),
  ],
  albums: [album('Water Works', 'sea', 'stone'), album('Rain Songs', 'ly')],
  genres: { pop: { en: 'Pop' }, jazz: { en: 'Jazz', ja: 'ジャズ' }, rock: { en: 'Rock' } },
});

const ids = ({ titles, others, lyrics, albums }: Found) =>
  [titles, others, lyrics, albums].map((list) => list.map(({ id }) => id).join(' ')).join(' | ');

// `water` gives `stone sea` although the album names `sea` first: songs keep the order of
// `tracks`. `sea water` takes one word from the title and one from the album. Full-width letters
// match plain ones.
test.each([
  ['  RAIN night ', 'night midnight |  |  | '],
  ['midnightrain', 'midnight |  |  | '],
  ['rain jazz', ' | jazz |  | '],
  ['ROCK', ' | stone |  | '],
  ['ｒｏｃｋ', ' | stone |  | '],
  ['ジャズ', ' | jazz |  | '],
  ['water', ' | stone sea |  | Water Works'],
  ['sea water', ' | sea |  | '],
  ['  ', ' |  |  | '],
  ['$&', ' |  |  | '],
])('"%s" finds %s', (query, expected) => {
  expect(ids(finder.find(query))).toBe(expected);
});

test('lyrics find what nothing else did, and show the line', () => {
  finder.addLyrics({ ly: 'First line\nThe  HARBOUR light', night: 'harbour rain' });
  expect(ids(finder.find('harbour'))).toBe(' |  | night ly | ');
  // The lyrics of `night` hold `rain` too, but its title matched first, so it isn't listed twice.
  // `ly` is found through its album.
  expect(ids(finder.find('rain'))).toBe('night midnight jazz | ly |  | Rain Songs');
  // One of the words is enough for a line, in contrast to `find`, and a word can't run across a
  // gap here: `harbourlight` gives an empty text.
  expect([finder.line('ly', 'light harbour'), finder.line('ly', 'harbourlight'), finder.line('sea', 'sea')]).toEqual([
    'The  HARBOUR light',
    '',
    '',
  ]);
});
