/*
 * Checks the arithmetic of the home view's rows against results worked out by hand, so that a
 * changed rounding or tie rule shows as a different row. Small song lists become an `Index`
 * through `catalog` or `places`, and the expectations look at the quotas, groups and orders that
 * come out. Where the result depends on the day, time or seed is passed in as an argument. The
 * tuning in `N` is state that all tests share, so it is put back after each one.
 */
import { afterEach, describe, expect, test } from 'vitest';
import type { Song } from '../frame/state.ts';
import { fresh, Index, type IndexInput, N, normLang, pop, rotate, setRk, spread, weave } from './index.ts';
import { homeSeed, type SavedSeed, saltOf, seedRand } from './seeds.ts';
import { dayMix, freshen, popularNow } from './shelves.ts';

const song = (id: number, l: string[], more: Partial<Song> = {}): Song => ({
  id,
  t: `${id}`,
  a: '',
  d: 180,
  u: '',
  l,
  ...more,
});

/**
 * Songs without `s` land together under channel 0. A genre that the small table in `mainOf` lacks
 * has no main genre.
 */
function catalog(songs: Song[], options: Partial<IndexInput> = {}): IndexInput {
  const bySite = new Map<number, Song[]>();
  for (const one of songs) bySite.set(one.s ?? 0, [...(bySite.get(one.s ?? 0) ?? []), one]);
  return {
    tracks: new Map(songs.map((one) => [one.id, one])),
    bySite,
    genreMains: ['pop', 'rock', 'jazz'],
    mainOf: (genre) => ({ citypop: 'pop', pop: 'pop', rock: 'rock', jazz: 'jazz' })[genre],
    lang: 'ko',
    country: 'KR',
    ...options,
  };
}
/**
 * An index without songs is enough where only the page's language and the country decide.
 */
const places = (lang: string, country = '') => new Index(catalog([], { lang, country }));

// `setRk` writes into the shared `N`; without this, later tests would count with the shares the
// tuning test left behind.
afterEach(() => void Object.assign(N, { MINE_NEW: 0.8, EN_OF_REST: 0.75, EXPLORE: 0.2 }));

describe('places of a row', () => {
  // Twelve places at 0.8 give 10 own (9.6 rounded), 1 other (0.6 rounded) and the 1 that remains
  // to English. With only 3 own songs, the 7 places they leave free go to English, 1 + 7 = 8. On
  // an English page English's place joins the own ones. A share of 7 counts as 1.
  test.each([
    // Just below a half: 10 × (1 − 0.8) × 0.25.
    ['ko', 10, 0.8, [99, 99, 99], [8, 2, 0]],
    ['ko', 12, 0.8, [99, 99, 99], [10, 1, 1]],
    ['ko', 16, 0.8, [99, 99, 99], [13, 2, 1]],
    ['en', 12, 0.8, [99, 99, 99], [11, 0, 1]],
    ['ko', 12, 0.8, [3, 20, 20], [3, 8, 1]],
    ['ko', 12, 0.8, [2, 0, 1], [2, 0, 1]],
    ['ko', 12, 7, [99, 99, 99], [12, 0, 0]],
  ])('page %s, %i places, share %d', (lang, n, share, sizes, expected) => {
    expect(places(lang).quotas(n, share, sizes)).toEqual(expected);
  });

  test('groups are spread evenly, and the first one opens', () => {
    const group = (name: string, size: number) => Array.from({ length: size }, () => name);
    // The o's stand at 0.05, 0.15 and so on, e and x both at 0.5: five o's come first, then e
    // before x, since a tie goes to the earlier group.
    expect(weave([group('o', 10), group('e', 1), group('x', 1)]).join('')).toBe('oooooexooooo');
    expect(weave([group('0', 2), group('1', 2)]).join('')).toBe('0101');
    // By position alone b (1/6) would lead; a is moved to the front because the first group opens.
    // Below, that group is empty and nothing is moved.
    expect(weave([['a'], ['b', 'c', 'd']])).toEqual(['a', 'b', 'c', 'd']);
    expect(weave([[], ['b'], ['c', 'd']])).toEqual(['c', 'b', 'd']);
  });

  test('branches take turns; what one has too much of goes to the end', () => {
    const list = ['a1', 'a2', 'b1', 'c1', 'b2', 'a3'];
    expect(rotate(list, (x) => x[0])).toEqual(['a1', 'b1', 'c1', 'a2', 'b2', 'a3']);
    // Agrees with `rotate` only because the leftovers a2, b2, a3 already alternate: `spread` keeps
    // them in order of arrival.
    expect([...spread(list, 1, (x) => x[0])]).toEqual(['a1', 'b1', 'c1', 'a2', 'b2', 'a3']);
    expect([...spread(list, 2, () => undefined)]).toEqual(list);
  });

  test('other languages alternate, unless the order is to be kept', () => {
    const list = [song(1, ['fr']), song(2, ['fr']), song(3, ['de']), song(4, ['ko'])];
    const I = new Index(catalog(list));
    const row = (keep: boolean) =>
      I.mixWorld(
        list,
        4,
        0.8,
        (x) => I.trackGroup(x),
        (x) => I.trackLang(x),
        undefined,
        keep,
      ).map((x) => x.id);
    // One own song and no English one leave three places to the others. Rotating them by language
    // turns 1, 2, 3 into 1, 3, 2.
    expect(row(false)).toEqual([4, 1, 3, 2]);
    expect(row(true)).toEqual([4, 1, 2, 3]);
  });
});

describe('languages', () => {
  test.each([
    ['zh-TW', 'zh'],
    ['pt_br', 'pt'],
    ['in', 'id'],
    ['iw', 'he'],
    ['', ''],
    [undefined, ''],
  ])('%s is %s', (code, expected) => expect(normLang(code)).toBe(expected));

  test('own languages come from the page and the country; a bad country switches its rules off', () => {
    const groups = (lang: string, country: string) => {
      const I = places(lang, country);
      return ['ko', 'en', 'zh', 'zxx'].map((code) => I.trackGroup(song(1, [code])));
    };
    expect(groups('ko', 'kr')).toEqual([0, 1, 2, 2]);
    expect(groups('zh-tw', 'TW')).toEqual([2, 1, 0, 2]);
    expect(groups('ko', 'US')).toEqual([0, 0, 2, 2]);
    // The channel carries the same bad code as the listener and still isn't at home: 3 is 1 plus
    // the tier of an unknown language.
    for (const country of ['KOR', '', 'K1']) {
      expect(places('ja', country).siteTier({ id: 1, cc: country })).toBe(3);
      expect(groups('ja', country)).toEqual([2, 1, 2, 2]);
    }
  });

  test('the most frequent language of a list, the first one on a tie', () => {
    const I = new Index(catalog([song(1, ['ko']), song(2, ['en']), song(3, ['en', 'ko']), song(4, ['ja'])]));
    // Both languages count two; `ko` was met first. The unknown id 99 adds nothing.
    expect(I.langOf([1, 2, 3, 99])).toBe('ko');
    expect(I.langOf([2, 1])).toBe('en');
    expect(I.langOf([99])).toBeUndefined();
  });

  test('a language that joins later changes the groups from then on', () => {
    const I = new Index(catalog([song(1, ['ja'], { s: 7 })]));
    // This first call stores the channel's language. Only the language is kept, not its group, so
    // `addMine` takes effect without clearing anything.
    expect(I.siteGroup({ id: 7 })).toBe(2);
    I.addMine('ja-JP');
    I.addMine('zxx');
    expect([I.siteGroup({ id: 7 }), I.mineCount(7), I.langTier('zxx')]).toEqual([0, 1, 2]);
  });
});

test('the catalog may tune the shares within limits', () => {
  setRk({ ml: 2, er: -1, tg: 0.3 });
  expect([N.MINE_NEW, N.EN_OF_REST, N.EXPLORE]).toEqual([1, 0, 0.5]);
  // Text and NaN are skipped, so the first two shares keep their values from the call before.
  setRk({ tg: 0.85, ml: '0.7', er: Number.NaN });
  expect([N.MINE_NEW, N.EN_OF_REST, N.EXPLORE]).toEqual([1, 0, 0.15]);
  setRk('0.7');
  expect(N.MINE_NEW).toBe(1);
});

test('popularity and freshness', () => {
  expect(pop({ r: 1 })).toBeCloseTo(0.7565, 4);
  expect(pop({ lk: 10 })).toBeCloseTo(0.15, 10);
  // Position 0 means no chart place, and likes stop counting at 20.
  expect(pop({ r: 0, lk: 400 })).toBeCloseTo(0.3, 10);
  const now = Date.UTC(2026, 2, 14);
  expect(fresh({ f: now / 1000 - 30 * 86_400 }, now)).toBeCloseTo(0.5, 10);
  expect(fresh({}, now)).toBe(0);
});

describe('what changes with the day', () => {
  test.each([
    [1, 0, 0, 2_328_593_439],
    [7, 40_586, 11, 2_001_628_097],
    [123_456_789, 40_586, 41, 2_687_484_146],
  ])('the lot of id %i on day %i', (id, day, salt, expected) => expect(dayMix(id, day, salt)).toBe(expected));

  test('a single song mixes like id 0', () => expect(dayMix('T55', 3, 41)).toBe(dayMix(0, 3, 41)));

  test('every second place is replaced by one of the same group, the first never', () => {
    const item = (id: number) => ({ id });
    const row = Array.from({ length: 12 }, (_, i) => item(i + 1));
    const pool = [...row, ...Array.from({ length: 40 }, (_, i) => item(i + 101))];
    const group = ({ id }: { id: number }) => (id % 2 ? 0 : 1) as 0 | 1;
    // Unchanged places keep the very same objects, which is why the next line can compare by
    // identity.
    const changed = freshen(row, pool, group, 40_000, 11);
    expect(changed.flatMap((x, i) => (x === row[i] ? [] : i))).toEqual([1, 3, 5, 7, 9, 11]);
    expect(changed.map(group)).toEqual(row.map(group));
    expect(new Set(changed).size).toBe(12);
    expect(freshen(row, pool, group, 40_000, 11)).toEqual(changed);
    expect(freshen(row, pool, group, 40_001, 11)).not.toEqual(changed);
    expect(freshen(row.slice(0, 3), pool, group, 40_000, 11)).toEqual(row.slice(0, 3));
    // All newcomers are in a group the row doesn't have, so nothing can be replaced.
    expect(freshen(row, pool, ({ id }) => (id > 100 ? 2 : 0), 40_000, 11)).toEqual(row);
  });

  test('the first start of a local day has one seed, all later ones another', () => {
    // Reads the text as local time and turns it into the real instant; `homeSeed` takes the offset
    // off again. Ten past midnight in Seoul is still the previous day in UTC, so a seed by UTC
    // days would fail here.
    const at = (text: string, tz: number) => Date.parse(text) + tz * 60_000;
    const seoul = -540;
    const day = Math.floor(Date.UTC(2026, 2, 14) / 86_400_000);
    let saved: SavedSeed | null = null;
    const seeds = ['2026-03-14T00:10Z', '2026-03-14T08:00Z', '2026-03-14T23:00Z', '2026-03-15T00:01Z'].map((local) => {
      const { seed, save }: ReturnType<typeof homeSeed> = homeSeed(saved, at(local, seoul), seoul);
      saved = save;
      return seed;
    });
    expect(seeds).toEqual([2 * day, 2 * day + 1, 2 * day + 1, 2 * (day + 1)]);
    // The count of starts stops at 9.
    expect(homeSeed({ d: day, n: 9 }, at('2026-03-14T10:00Z', 0), 0).save).toEqual({ d: day, n: 9 });
  });

  test('a seed gives the same numbers again', () => {
    // 0 and the modulus itself both leave 0, from which the sequence could never move; they start
    // from 1 instead.
    for (const seed of [0, 2_147_483_647, 1]) expect(seedRand(seed)()).toBe(16_807 / 2_147_483_647);
    const next = seedRand(42);
    expect([next(), next()]).toEqual([705_894 / 2_147_483_647, ((705_894 * 16_807) % 2_147_483_647) / 2_147_483_647]);
  });

  test('the salt of a computer', () => expect(saltOf('pc')).toBe(112 * 31 + 99 - 3 * 997));
});

test('popular now: no genre takes more than a quarter of the places at the front', () => {
  const own = Array.from({ length: 20 }, (_, i) =>
    song(i + 1, ['ko'], { g: [i < 10 ? 'citypop' : i < 15 ? 'rock' : 'jazz'] }),
  );
  // Fourteen of the 16 places are left for Korean, as there is one English and one French song.
  // Four each of pop, rock and jazz make 12, then 5 and 6 fill up from the surplus pop. Id 99 is
  // in no catalog and takes no place.
  const ix = catalog([...own, song(30, ['en']), song(31, ['fr'])]);
  const row = popularNow(new Index(ix), ix, [99, ...own.map((x) => x.id), 30, 31], 16);
  expect(row).toHaveLength(16);
  const mine = row.filter((x) => x.l![0] === 'ko').map((x) => x.id);
  expect(mine).toEqual([1, 2, 3, 4, 11, 12, 13, 14, 16, 17, 18, 19, 5, 6]);
  expect(row[0]!.id).toBe(1);
});
