/*
 * Reads names by the table that ships with the program, so these cases can also fail when a code
 * in that table changes its meaning. A row holds the name and then title, genres, moods, languages
 * and version, or null for a name that is refused.
 */
import { expect, it } from 'vitest';
import table from '../../common/title-codes.json' with { type: 'json' };
import { parse, songLangs } from './titlecodes.ts';

const LONG = 'x'.repeat(130);

it.each([
  ['Night Bus Stop(ba,sd,ko)', ['Night Bus Stop', 'ballad', 'sad', 'ko', '']],
  ['01. Rain (ns,ro lo ca,en)2 [x]', null],
  ['01. Rain (ns,ro lo ca,en)2 [0a1b2c]', ['Rain', 'rnb neosoul', 'romantic lonely', 'en', '2']],
  ['Song（po ro ba lh,,qq）', ['Song', 'pop rock ballad', '', 'en', '']],
  ['Song(po,,zx en ko)', ['Song', 'pop', '', 'zxx en', '']],
  ['Song(po,,en) 1', null],
  ['Song(po,,en)[0A1B2C]', null],
  ['Song(po,,en)[0a1b2]', null],
  ['Song(qq,,en)', null],
  ['Song(constructor,,en)', null],
  ['Two\nlines(po,,en)', null],
  [`${LONG}(po,,en)`, [LONG.slice(0, 100), 'pop', '', 'en', '']],
])('reads %j', (name, expected) => {
  const read = parse(name, table);
  // A null result passes through `read &&` as it is, so refused names compare with null.
  expect(read && [read.title, read.genres.join(' '), read.moods.join(' '), read.langs.join(' '), read.ver]).toEqual(
    expected,
  );
});

it('does without a table', () => {
  expect(parse('Song(po,,en)', null)).toBeNull();
  expect(songLangs(null)).toEqual([]);
  expect(songLangs(table).filter((code) => code === 'zxx')).toHaveLength(1);
  expect(songLangs(table)).toHaveLength(57);
});
