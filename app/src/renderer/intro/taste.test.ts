/*
 * Checks how a listening history and likes become a taste, and how that taste fills rows and
 * scores songs. The helper taste builds an Index from a few songs and then a Taste on top of it;
 * most expected numbers are written as the sums they come from. Building the Taste also affects
 * the index, which is why the language test reads its result from the index. The last group leaves
 * the class aside and tests the separate profile, its scores and the likeness of two tables.
 */
import { describe, expect, test } from 'vitest';
import type { Song, TrackId } from '../frame/state.ts';
import type { Heard } from '../play/state.ts';
import { Index, type IndexInput } from './index.ts';
import { cos, profile, scoreList, scoreTrack, Taste } from './taste.ts';

const DAY = 86_400_000;
const NOW = Date.UTC(2026, 2, 14, 12);
const MAINS = ['pop', 'rock', 'jazz', 'folk', 'latin'];

const song = (id: TrackId, g: string[], more: Partial<Song> = {}): Song => ({
  id,
  t: '',
  a: '',
  u: '',
  d: 200,
  g,
  ...more,
});
/**
 * A play without sec is one whose length of listening is unknown, which is not the same as a short
 * one.
 */
const play = (id: TrackId, sec?: number, daysAgo = 0): Heard => ({ id, at: NOW - daysAgo * DAY, ctx: '', sec });

function taste(songs: Song[], hist: Heard[], likes: TrackId[] = [], lang = 'en') {
  const ix: IndexInput = {
    tracks: new Map(songs.map((one) => [one.id, one])),
    bySite: new Map(),
    genreMains: MAINS,
    // Matches by the end of the name, so citypop belongs to pop. A genre that matches none has no
    // main genre.
    mainOf: (genre) => MAINS.find((main) => genre.endsWith(main)),
    lang,
    country: '',
  };
  const I = new Index(ix);
  return { I, T: new Taste(I, ix, hist, likes, NOW) };
}

describe('what a play says', () => {
  // The expected weight is the part heard times a factor for age. The part is measured against 90
  // seconds, or the song's length if that is shorter, and is at most 1: 25 of 40 seconds give
  // 0.625. The factor halves every 21 days; the extra 1.5 still holds yesterday but is gone after
  // three weeks, which leaves 0.5.
  test.each([
    ['skipped', 40, 14, 0, -0.3 * 1.5],
    ['not half of a short song', 40, 19, 0, 0],
    ['a good part of a short song', 40, 25, 0, (25 / 40) * 1.5],
    ['the least of a long song', 200, 29, 0, 0],
    ['an ordinary play', 200, 31, 0, (31 / 90) * 1.5],
    ['in full, yesterday', 200, 120, 1, 1.5 * 2 ** (-1 / 21)],
    ['in full, three weeks ago', 200, 120, 21, 0.5],
    ['without a length', 0, 60, 0, (60 / 90) * 1.5],
    ['nobody knows how long', 200, undefined, 0, 0.5 * 1.5],
  ])('%s', (_, d, sec, daysAgo, weight) => {
    const { T } = taste([song(1, ['pop'], { d })], [play(1, sec, daysAgo)]);
    expect(T.weights.get(1)).toBeCloseTo(weight, 12);
  });

  test('plays add up, a like weighs more; of untimed plays only 300 count, and plays of files are untimed', () => {
    const hist = [
      ...Array.from({ length: 200 }, () => play(1)),
      ...Array.from({ length: 200 }, () => play('L:a', 0)),
      play(2, 90),
    ];
    const { T } = taste([song(1, ['pop']), song(2, ['pop']), song('L:a', [])], hist, [2]);
    // An untimed play of today weighs 0.5 * 1.5 = 0.75. Song 1 uses 200 of the 300 and gets 150;
    // the file gets the other 100, so 75. The timed play isn't limited: 1.5 and 2.5 for the like
    // make 4.
    expect([1, 'L:a', 2].map((id) => T.weights.get(id))).toEqual([150, 75, 4]);
  });
});

describe('the taste', () => {
  test('genres and moods in their shares; what is skipped takes away, but adds nothing', () => {
    const songs = [
      song(1, ['citypop'], { m: ['night', 'calm'] }),
      song(2, ['rock']),
      song(3, ['jazz']),
      song(4, ['pop']),
    ];
    // Each like gives 2.5 and each skip takes 0.45. Pop keeps 2.05, since citypop counts towards
    // it, while jazz would be below zero and drops out.
    const { T } = taste(songs, [play(3, 5), play(4, 5)], [1, 2]);
    // Two moods have 0.75 each; with the first of them the shares reach enough.
    const weights = [2.5, 2.5 - 0.45, 0.75];
    expect(T.shares.map(([key]) => key)).toEqual(['g:rock', 'g:pop', 'm:night']);
    // The divisor 5.3 is the sum of the three that are kept, 2.5 + 2.05 + 0.75, so the shares add
    // up to 1 without the second mood.
    expect(T.shares.map(([, share]) => share)).toEqual(weights.map((x) => expect.closeTo(x / 5.3, 12)));
    expect([...T.tasteGenres]).toEqual(['pop', 'rock']);
  });

  test('many equal likings are no taste', () => {
    const songs = Array.from({ length: 21 }, (_, i) => song(i, [], { m: [`m${i}`] }));
    const ids = songs.map((one) => one.id);
    expect(taste(songs, [], ids).T.known).toBe(false);
    // Twenty equal moods of 1/20 each are still a taste, 21 of 1/21 are not. The like for song 0
    // remains in the list but has no song here, so it adds nothing.
    expect(taste(songs.slice(1), [], ids).T.known).toBe(true);
  });

  test.each([
    [5, 0],
    [3, 0],
    [2, 2],
  ])('Japanese heard on %i days', (days, group) => {
    const songs = [song(1, ['pop'], { l: ['ja'] }), song(2, ['pop'], { l: ['zxx'] })];
    // Even i play the Japanese song, so it has five plays in every case. Only the number of
    // different days changes: with 3 they fall on days 0, 1, 2, 0 and 1.
    const { I } = taste(
      songs,
      Array.from({ length: 10 }, (_, i) => play(1 + (i % 2), 60, Math.floor(i / 2) % days)),
    );
    expect(I.langTier('ja')).toBe(group);
    // Heard just as often, but zxx never becomes a language of the listener.
    expect(I.langTier('zxx')).toBe(2);
  });
});

describe('filling a row', () => {
  const idsOf = (one: Song) => [one.id];
  const byId = (a: Song, b: Song) => Number(a.id) - Number(b.id);
  const genreOf = (one: Song) => one.g![0];
  // Ten songs of each genre: pop 0…, rock 10…, jazz 20…, folk 30…, latin 40…
  const songs = Array.from({ length: 50 }, (_, i) => song(i, [MAINS[Math.floor(i / 10)]!]));

  test('the others begin with another genre every day', () => {
    const { T } = taste(songs, [], [0, 1]);
    const day = Math.floor(NOW / DAY);
    const others = ['rock', 'jazz', 'folk', 'latin'];
    expect(T.exploreOrder(0)[0]).toBe(others[day % 4]);
    expect(T.exploreOrder(1)[0]).toBe(others[(day + 1) % 4]);
    // The first argument is added to the day, so -day cancels it and the order starts at rock,
    // whatever the date.
    expect(T.exploreOrder(-day, new Set(['jazz']))).toEqual(['rock', 'folk', 'latin']);
    expect([3, 4, 12].map((n) => T.exploreSlots(n))).toEqual([0, 1, 2]);
    // Goes round the genres, one song from each, before it takes a second from rock and jazz.
    expect(T.explore(songs, 6, -day, genreOf).map((one) => one.id)).toEqual([10, 20, 30, 40, 11, 21]);
    expect(T.explore(songs.slice(10, 11), 6, 0, genreOf)).toHaveLength(1);
  });

  test('in the proportions of the taste, then in order', () => {
    // Two thirds rock, one third pop.
    const { T } = taste(songs, [], [10, 11, 0]);
    const row = T.byShares(songs, 6, idsOf, byId).map((one) => one.id);
    // Six places make four for rock and two for pop, and they are interleaved so that every three
    // places hold two rock songs and one pop song.
    expect(row).toEqual([10, 11, 0, 12, 13, 1]);
    const few = [0, 10, 20, 30].map((i) => songs[i]!);
    // Rock and pop run out after one song each. The rest follow in the order of byId, and the row
    // stays shorter than asked.
    expect(T.byShares(few, 6, idsOf, byId).map((one) => one.id)).toEqual([10, 0, 20, 30]);
  });

  test('with some places for other genres, never the first', () => {
    const { T } = taste(songs, [], [10, 11, 0]);
    const day = Math.floor(NOW / DAY);
    const row = T.byShares(songs, 12, idsOf, byId, -day, genreOf).map((one) => one.id);
    expect(row).toHaveLength(12);
    expect(row.filter((id) => Number(id) >= 20)).toEqual([20, 30]);
    // Twelve places give two to other genres, one in the middle of each half. Rock and pop are the
    // taste, so jazz and folk come first among the others.
    expect([row[0], row.indexOf(20), row.indexOf(30)]).toEqual([10, 3, 9]);
  });

  test('without a taste the first ones', () => {
    const { T } = taste(songs, []);
    // Sorted by byId, not by the order of the list, which comes in reversed.
    expect(T.byShares([...songs].reverse(), 3, idsOf, byId, 0, genreOf).map((one) => one.id)).toEqual([0, 1, 2]);
  });
});

describe('the profile and its scores', () => {
  const songs = [
    song(1, ['pop', 'rock'], { m: ['calm'], l: ['ko'], r: 1, f: NOW / 1000 }),
    song(2, ['rock'], { l: ['en'] }),
    song('L:a', [], {}),
  ];
  const tracks = new Map(songs.map((one) => [one.id, one]));

  test('plays fade with their place, likes weigh more, unknown songs add nothing', () => {
    const P = profile(tracks, [play(99), play(1), play('L:a')], [2]);
    // Song 1 is second in the history, because the unknown 99 still takes up a place. The file at
    // the third place counts towards n though it has no genre.
    const second = 1 - 1 / 300;
    expect(P.n).toBeCloseTo(second + (1 - 2 / 300) + 2.5, 12);
    expect([...P.g]).toEqual([
      ['pop', expect.closeTo(second, 12)],
      ['rock', expect.closeTo(second * 0.6 + 2.5, 12)],
    ]);
    // A language gets half the weight of the song, here half of 2.5.
    expect(P.l.get('en')).toBe(1.25);
  });

  test('the score of a song and of a list', () => {
    const P = profile(tracks, [], [2]);
    const pop = 1 / Math.log2(2.5);
    // Rock is the second genre of song 1 and counts 0.6. With an empty profile the genre part is
    // missing, pop counts in full and the last term is 0.5.
    const expected = (2.5 * 0.6) / 2.5 + 0.6 * pop + 0.25;
    expect(scoreTrack(songs[0]!, P, NOW)).toBeCloseTo(expected, 12);
    expect(scoreTrack(songs[0]!, profile(tracks, [], []), NOW)).toBeCloseTo(pop + 0.5, 12);
    const second = scoreTrack(songs[1]!, P, NOW);
    // The unknown 99 is left out of the average, so the sum is divided by 2.
    expect(scoreList(tracks, [1, 99, 2], P, NOW)).toBeCloseTo((expected + second) / 2, 12);
    // The unknown ids use up the part of the list that is looked at, so song 1 behind them adds
    // nothing.
    expect(scoreList(tracks, [...Array.from({ length: 20 }, () => 99), 1], P, NOW)).toBe(0);
  });

  test('likeness of two tables', () => {
    const table = (...pairs: [string, number][]) => new Map(pairs);
    // The product is 3 * 1 and the lengths are 5 and 1, hence 0.6.
    expect(cos(table(['a', 3], ['b', 4]), table(['a', 1]))).toBeCloseTo(0.6, 12);
    expect(cos(table(['a', 1]), table(['b', 1]))).toBe(0);
    // An empty table has length 0; the result is 0 and not NaN.
    expect(cos(table(), table(['b', 1]))).toBe(0);
  });
});
