/*
 * Builds whole catalogs with a fixed clock and checks them from outside, through the snapshot
 * alone. One test follows the ids and keys from list to list, one compares catalogs of different
 * size and seed, and one adds two recordings to see which song gets which. The address functions
 * write their input into the result, so a test can read from an address what was chosen.
 */
import { expect, test } from 'vitest';
import { type CatalogOptions, generateSnapshot } from './catalog.ts';

const options: CatalogOptions = {
  tracks: 900,
  base: 'http://service.test',
  now: Date.UTC(2026, 2, 14),
  picture: ({ art, hue }, size) => `/${art}-${hue}-${size}.webp`,
  audio: (key, recording) => `/${recording}/a/${key}`,
};

test('everything in the catalog points at something in it', () => {
  const made = generateSnapshot(options);
  const tracks = new Set(made.tracks.map((track) => track.id));
  const sites = new Set(made.sites.map((site) => site.id));
  const members = new Set(made.members!.map((member) => member.id));
  const { g, m, p, main } = made.labels['en']!;
  expect(tracks.size).toBe(900);
  expect(
    made.tracks.filter(
      (track) => !sites.has(track.s) || track.g!.some((key) => !g[key]) || track.m!.some((key) => !m[key]),
    ),
  ).toEqual([]);
  // `p` leads from a sub-genre to its parent, which has to be among the main genres.
  expect(Object.values(p).filter((key) => !main.includes(key))).toEqual([]);
  const lists = [
    ...made.albums.map((album) => album.tr),
    ...made.playlists.map((playlist) => playlist.tr),
    made.charts.global,
    ...Object.values(made.charts.genre),
  ];
  expect(lists.flat().filter((id) => !tracks.has(id))).toEqual([]);
  expect(made.playlists.filter((playlist) => playlist.tr.length < 10 || !members.has(playlist.o!))).toEqual([]);
  expect(made.charts.mv!.global).toHaveLength(made.charts.global.length);
  // Each address holds the key made from seed and id, so two equal keys would bring the count
  // below 900.
  expect(new Set(made.tracks.map((track) => track.u)).size).toBe(900);
  expect(made.tracks.filter((track) => track.f * 1000 > options.now! || /[{}]|undefined/.test(track.t))).toEqual([]);
});

test('the same options give the same catalog, and a larger one holds its songs', () => {
  const made = generateSnapshot(options);
  expect(generateSnapshot(options)).toEqual(made);
  const larger = generateSnapshot({ ...options, tracks: 1200 });
  const names = (list: typeof made.tracks) => list.map((track) => [track.id, track.t, track.u]);
  // Only id, title and address are compared: ranks and charts depend on the whole catalog and may
  // shift as it grows.
  expect(names(larger.tracks).slice(0, 900)).toEqual(names(made.tracks));
  expect(generateSnapshot({ ...options, seed: 2 }).tracks[500]!.t).not.toBe(made.tracks[500]!.t);
});

test('a song keeps its own recording, the others borrow one that suits them, with its length', () => {
  const recordings = [
    {
      id: 'umbrella',
      title: 'Umbrella Weather',
      artist: 'Low Orchard',
      genres: ['lofi', 'jazz'],
      moods: ['calm'],
      language: 'en',
      seconds: 101,
    },
    {
      id: 'shuden',
      title: '終電まで',
      artist: '青猫電報',
      genres: ['drumandbass'],
      moods: ['night'],
      language: 'ja',
      seconds: 202,
    },
  ];
  const { tracks } = generateSnapshot({ ...options, recordings, lyrics: (_, recording) => `/${recording}/words` });
  const own = tracks.find((track) => track.t === 'Umbrella Weather')!;
  expect(own).toMatchObject({ d: 101, g: ['lofi', 'jazz'], l: ['en'], ly: '/umbrella/words' });
  // The language counts two points and the genre one, so the Japanese recording wins whatever the
  // genre.
  for (const track of tracks.filter((one) => one.l![0] === 'ja')) expect(track.u).toMatch(/^\/shuden\/a\/t_/);
  expect(new Set(tracks.map((track) => track.d))).toEqual(new Set([101, 202]));
});
