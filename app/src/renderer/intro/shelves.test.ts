/*
 * Builds small made-up catalogs, runs the whole shelves generator to its end with atOnce, and
 * compares the ids in the finished rows. Each test describes channels in short form; home turns
 * them into tracks, albums, sites, an Index and a Taste, and its second argument overrides any
 * input of the generator. Whatever could vary is pinned: the clock, the seed and the sequence
 * behind openRand. A row can therefore be predicted exactly, and a changed result points to the
 * rules for picking and not to chance.
 */
import { describe, expect, test } from 'vitest';
import type { Album, Playlist, Site, Track } from '../../../common/snapshot.ts';
import { atOnce } from '../frame/pieces.ts';
import type { Song, TrackId } from '../frame/state.ts';
import type { Heard } from '../play/state.ts';
import { Index, type IndexInput } from './index.ts';
import { type Release, type ShelvesInput, shelves } from './shelves.ts';
import { Taste } from './taste.ts';

const NOW = Date.UTC(2026, 2, 14, 12);
const TODAY = Math.floor(NOW / 86_400_000);
/**
 * In seconds, because a release's f is compared with now / 1000, while NOW itself is in
 * milliseconds.
 */
const ago = (days: number) => NOW / 1000 - days * 86_400;

type Channel = {
  id: number;
  pr?: 1;
  cc?: string;
  l?: string;
  albums?: { id: number; days: number; z?: 1 }[];
  singles?: { id: number; days: number; z?: 1 }[];
};

/** A catalog of channels whose albums have one song each, with the id of the album and 10,000. */
function home(channels: Channel[], more: Partial<ShelvesInput> & { hist?: Heard[] } = {}) {
  const tracks: Track[] = [];
  const albums: Album[] = [];
  const singles: Track[] = [];
  const make = (channel: Channel, id: number, days: number): Track => {
    // All songs share one genre, and without l they are in the listener's own language, so a test
    // that needs a foreign channel has to say so.
    const track = { id, t: '', a: '', s: channel.id, d: 180, u: '', f: ago(days), l: [channel.l ?? 'ko'], g: ['pop'] };
    tracks.push(track);
    return track;
  };
  for (const channel of channels) {
    for (const { id, days, z } of channel.albums ?? []) {
      make(channel, id + 10_000, days);
      albums.push({ id, s: channel.id, t: '', a: '', tr: [id + 10_000], f: ago(days), z });
    }
    // Object.assign returns the object that make has already put into tracks, so the index and the
    // singles hold the same song, z included.
    for (const { id, days, z } of channel.singles ?? []) singles.push(Object.assign(make(channel, id, days), { z }));
  }
  // Has to come after the loop, since it filters the finished list of tracks.
  const bySite = new Map(channels.map(({ id }) => [id, tracks.filter((track) => track.s === id) as Song[]]));
  const ix: IndexInput = {
    tracks: new Map<TrackId, Song>(tracks.map((track) => [track.id, track])),
    bySite,
    genreMains: ['pop'],
    mainOf: (genre) => genre,
    lang: 'ko',
    country: 'KR',
  };
  const I = new Index(ix);
  const sites = channels.map(({ id, pr, cc }): Site => ({ id, n: '', a: '', u: '', pr, cc }));
  // Starts again with every call of home. The numbers rise from 0.001, so shuffleIn keeps the
  // incoming order inside a tier and two calls draw alike.
  let drawn = 0;
  return atOnce(
    shelves({
      I,
      taste: new Taste(I, ix, more.hist ?? [], [], NOW),
      seed: 40_000,
      albums,
      singles,
      playlists: [],
      sites,
      top: sites,
      newSites: sites,
      heard: new Set(),
      hSites: new Set(),
      // Looks at the first song only: the higher its id, the better the list. Album 5 scores
      // 10,005.
      scoreList: ([id]) => Number(id),
      // Without a score, the rows of artists fall back on the index's count for the channel plus a
      // daily fraction below 1.
      simScore: () => undefined,
      styleScore: () => undefined,
      openRand: () => ++drawn / 1000,
      seen: new Map(),
      stage: 1,
      devSalt: 0,
      now: NOW,
      ...more,
    }),
  );
}

const ids = (list: readonly { id: number | string }[]) => list.map((item) => item.id);
const many = (from: number, count: number, more: (id: number) => Partial<Channel>) =>
  Array.from({ length: count }, (_, i): Channel => ({ id: from + i, ...more(from + i) }));

describe('new releases', () => {
  test('a channel stands at most twice, its second release after the first ones of all others', () => {
    // The channels take turns: T1 and T6 in the first round, T2 in the second. The cap for each
    // channel then ends it, so T3 to T5 stay out although they are newer than T6.
    const rows = home([
      { id: 1, singles: [1, 2, 3, 4, 5].map((id) => ({ id, days: id })) },
      { id: 2, singles: [{ id: 6, days: 9 }] },
    ]);
    expect(ids(rows.newAlb)).toEqual(['T1', 'T6', 'T2']);
  });

  test('what was shown too often steps back, first within its channel, then with it', () => {
    const channels: Channel[] = [
      { id: 1, singles: [{ id: 1, days: 1 }] },
      {
        id: 2,
        singles: [
          { id: 2, days: 2 },
          { id: 3, days: 3 },
        ],
      },
    ];
    const shown = (times: number) =>
      new Map([
        ['T1', times],
        ['T2', times],
      ]);
    expect(ids(home(channels, { seen: shown(3) }).newAlb)).toEqual(['T1', 'T2', 'T3']);
    // Four times is over the limit, three is not. Channel 2 now leads with T3, its only fresh
    // release, while channel 1 has nothing but T1 and sinks behind it. The rounds give T3, T1 and
    // then T2.
    expect(ids(home(channels, { seen: shown(4) }).newAlb)).toEqual(['T3', 'T1', 'T2']);
  });

  test('an album shown as recommended or missed is not shown again', () => {
    // Albums 15 to 40 are old enough to be missed, 26 in all. Even if the recommended row took 12
    // of them, 14 would remain, so the row of missed music can still be filled.
    const rows = home(many(1, 40, (id) => ({ albums: [{ id, days: id }] })));
    const all = [...ids(rows.recAlb), ...ids(rows.missed), ...ids(rows.newAlb)];
    expect(all).toHaveLength(36);
    expect(new Set(all).size).toBe(36);
  });

  test('priority first, and in spite of the mix of languages among the first three', () => {
    const rows = home([
      ...many(1, 6, (id) => ({ singles: [{ id, days: 5 }] })),
      { id: 20, pr: 1, l: 'fr', singles: [{ id: 20, days: 20 }] },
    ]);
    // Priority releases are picked on their own before the rest, so the only one leads though it
    // is the oldest and in French. At 20 days it could also count as missed, but candidates with
    // priority are reserved for this row.
    expect(ids(rows.newAlb)[0]).toBe('T20');
  });
});

describe('stages of the catalog', () => {
  // The priority channels have only old albums. Each recent single belongs to a channel without
  // priority, so a single in a row shows that such channels were let in.
  const channels = [
    ...many(1, 5, (id) => ({ pr: 1, albums: [{ id, days: 100 }] })),
    ...many(11, 20, (id) => ({ albums: [{ id, days: 100 }], singles: [{ id: id + 500, days: 3 }] })),
  ];
  // An id such as T511 becomes NaN, which is not <= 5, so a single counts as having no priority.
  // An empty list passes.
  const priority = (list: readonly { id: number | string }[]) => ids(list).every((id) => Number(id) <= 5);

  test.each([
    [1, false, false],
    [2, true, false],
    [3, true, true],
  ])('stage %i', (stage, newOnly, allOnly) => {
    const rows = home(channels, { stage });
    expect(priority(rows.newArt)).toBe(newOnly);
    expect(rows.newAlb.some((release) => release.track)).toBe(!newOnly);
    // Recommended albums and artists you may like are held back only from stage 3 on, while the
    // two rows of new things are already filtered at stage 2.
    expect([rows.recAlb, rows.likeA].map(priority)).toEqual([allOnly, allOnly]);
    expect(rows.top).toHaveLength(12);
    // The popular row ignores priority at every stage. Its 12 places could not be filled by the
    // five priority channels alone.
    expect(priority(rows.top)).toBe(false);
  });

  test('a catalog without priorities has no stages and no daily turn', () => {
    // With no pr on a channel and no z on an album, the stage is set to 1 whatever was asked for,
    // and no release is put in by turns.
    const plain = channels.map(({ pr, ...channel }) => channel);
    expect(home(plain, { stage: 3 })).toEqual(home(plain, { stage: 1 }));
    expect(home(plain, { stage: 3 }).newArt).toHaveLength(12);
  });
});

describe('missed music', () => {
  const cold = many(1, 8, (id) => ({ albums: [{ id, days: 60, z: 1 }] }));
  // Mirrors the daily turn: the albums are sorted by channel, so index i is id i + 1. TODAY is
  // 20526, and 20526 * 3 % 8 is 2, which gives 3, 4 and 5; the next day gives 6, 7 and 8.
  const turnOn = (day: number) => Array.from({ length: 3 }, (_, i) => ((day * 3 + i) % 8) + 1);

  test('three hardly heard releases a day take turns, at places that depend on the computer', () => {
    const others = many(101, 30, (id) => ({ albums: [{ id, days: 60 }] }));
    const rows = (more: Partial<ShelvesInput>) => ids(home([...cold, ...others], more).missed);
    const row = rows({});
    // Nine are picked and the three of the day are spliced in, which keeps the row at 12.
    expect(row).toHaveLength(12);
    expect(row.filter((id) => turnOn(TODAY).includes(Number(id)))).toHaveLength(3);
    // The last one put in stands exactly where the salt says.
    for (const devSalt of [0, 5]) expect(rows({ devSalt })[(devSalt + 2 * 7919 + TODAY) % 12]).toBe(turnOn(TODAY)[2]);
    const tomorrow = rows({ now: NOW + 86_400_000 });
    expect(tomorrow.filter((id) => turnOn(TODAY + 1).includes(Number(id)))).toHaveLength(3);
  });

  test('a heard one is skipped', () => {
    const [first, ...next] = turnOn(TODAY);
    const row = ids(home(cold, { heard: new Set([first! + 10_000]) }).missed);
    expect(row).not.toContain(first);
    // With 3 heard, the turn goes on past 4 and 5 to the next in the circle, which is 6. The
    // remainder wraps 8 round to 1.
    expect(row).toEqual(expect.arrayContaining([...next, (next[1]! % 8) + 1]));
  });

  test('only what is two weeks old and was never heard', () => {
    const rows = home(
      [
        ...many(1, 70, (id) => ({ singles: [{ id, days: 13 }] })),
        {
          id: 100,
          singles: [
            { id: 100, days: 15 },
            { id: 101, days: 15 },
          ],
        },
      ],
      { heard: new Set([101]) },
    );
    // Songs of 13 days are too young, and 101 was heard. Without priorities nothing is reserved or
    // put in by turns, so T100 stands alone.
    expect(ids(rows.missed)).toEqual(['T100']);
  });
});

test('everything heard: no albums to recommend', () => {
  const channels = many(1, 4, (id) => ({ albums: [{ id, days: 90 }] }));
  // An album is recommended while at least one of its songs is unheard. The history holds song
  // ids, hence the added 10,000.
  expect(home(channels, { heard: new Set([1, 2, 3, 4].map((id) => id + 10_000)) }).recAlb).toEqual([]);
});

test('artists: alike in genre and in style by turns, none that was heard; the listener’s country leads the popular ones', () => {
  const channels = many(1, 30, (id) => ({ cc: id === 9 ? 'kr' : 'US', singles: [{ id, days: 50 }] }));
  const rows = home(channels, {
    hSites: new Set([30]),
    // The two scores run in opposite directions, so the first place of each half tells which score
    // filled it.
    simScore: ({ id }) => id,
    styleScore: ({ id }) => -id,
    top: [...channels.slice(0, 12)].map(({ id, cc }) => ({ id, cc, n: '', a: '', u: '' })),
  });
  expect(rows.likeA).toHaveLength(12);
  expect(new Set(rows.likeA).size).toBe(12);
  // Channel 9 leads the genre half because the home country ranks before the score. It is then
  // taken out of the style half, where 1 has the highest score.
  expect(ids(rows.likeA).slice(0, 2)).toEqual([9, 1]);
  expect(ids(rows.likeA)).not.toContain(30);
  // It is ninth in the input. The home country moves it to the front, and the daily exchange never
  // touches the first place.
  expect(rows.top[0]!.id).toBe(9);
});

test('playlists: the language that the member chose counts more than that of the songs', () => {
  const channels = [
    ...many(1, 12, (id) => ({ singles: [{ id, days: 50 }] })),
    { id: 50, l: 'fr', singles: [{ id: 50, days: 50 }] },
  ];
  // The first songs give scores of 50, 12 and 11. The first two playlists go by their own l,
  // against the language of their songs; the third has none and falls back on its song.
  const playlists: Playlist[] = [
    { id: 1, t: '', tr: [50], l: 'ko' },
    { id: 2, t: '', tr: [12], l: 'fr' },
    { id: 3, t: '', tr: [11] },
  ];
  expect(ids(home(channels, { playlists }).recPl)).toEqual([1, 2, 3]);
});

test('the same input gives the same rows; another seed changes the daily ones', () => {
  const channels = many(1, 60, (id) => ({ albums: [{ id, days: 20 + id * 3 }] }));
  // Joins the ids in order, so two rows with the same cards in different places count as
  // different.
  const key = (seed: number) => {
    const rows = home(channels, { seed });
    return [rows.recAlb, rows.missed, rows.top].map((row: readonly (Release | Album | Site)[]) => ids(row).join());
  };
  expect(key(7)).toEqual(key(7));
  // The clock stays the same, so the difference comes from the seed alone, which decides the lots
  // drawn when part of each row is exchanged.
  for (const [i, row] of key(8).entries()) expect(row).not.toBe(key(7)[i]);
});
