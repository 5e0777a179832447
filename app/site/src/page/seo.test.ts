// The parts of the search-engine pages that need no running site.
import { expect, test } from 'vitest';
import type { CatalogSite, SeoContext } from './pagedata.ts';
import type { PageAlbum, PageData, PageTrack } from './pagedata-types.ts';
import { seoPage, seoRoute, seoSitemap, srtText } from './seo.ts';
import { clip } from './seoviews.ts';
import { renderSkin } from './skin.ts';
import { moreSongs, newestFirst } from './songorder.ts';

/**
 * The day is padded to two digits so that the dates are valid and also sort correctly as text.
 */
const song = (id: string, day: number): PageTrack => ({
  id,
  title: id.toUpperCase(),
  artist: 'Mia',
  genres: ['pop'],
  duration: 60,
  published_at: `2026-01-${String(day).padStart(2, '0')}T00:00:00Z`,
});
const album = (id: string, track_ids: string[]): PageAlbum => ({
  id,
  title: id,
  artist: 'Mia',
  has_cover: false,
  cover: '',
  track_ids,
  published_at: '',
});
/**
 * `g` and `h` share a day, so their order rests on the id. The album names a song that doesn't
 * exist, which `moreSongs` has to pass over.
 */
const data: PageData = {
  v: '33',
  site: {
    name: 'Tide',
    artist_name: 'Mia',
    description: '',
    default_lang: 'en',
    guestbook: false,
    gb_mode: 'open',
    likes: false,
    profile_v: '',
  },
  games: '',
  gr: null,
  add: '',
  lka: null,
  lkl: false,
  lkd: '',
  menus: [],
  socials: [],
  sprite: '',
  icons: '',
  albums: [album('x', ['b', 'gone', 'd', 'f'])],
  tracks: [
    song('a', 9),
    song('b', 8),
    song('c', 7),
    song('d', 6),
    song('e', 5),
    song('f', 4),
    song('g', 3),
    song('h', 3),
  ],
  genres: {},
  fields: {},
};
/**
 * The language differs from the site's `default_lang` on purpose: the test of the head can tell
 * which of the two ends up in `<html lang>`.
 */
const context: SeoContext = {
  origin: 'https://mia.test',
  lang: 'ko',
  gsv: 'token-1234567890',
  off: false,
  img: '',
  gm: '',
  gro: '',
};

// An address that fits no view gives `undefined` and doesn't throw. Capitals, a slash at the end,
// a missing id and an id of 65 characters are refused.
test.each<[path: string, route: object | undefined]>([
  ['/', { k: 'home', id: '' }],
  ['/songs', { k: 'songs', id: '' }],
  ['/m/a_1-b', { k: 'm', id: 'a_1-b' }],
  ['/song/a/', undefined],
  ['/Song/a', undefined],
  ['/song/A', undefined],
  ['/m/', undefined],
  ['/songs/', undefined],
  [`/album/${'a'.repeat(65)}`, undefined],
])('the address %s stands for %j', (path, route) => {
  expect(seoRoute(path)).toEqual(route);
});

// For `d`, the other songs of its album come first, `f` and `b`. Then follow its neighbours by
// date, the older before the newer: `e` and `c` at one place's distance, `g` and `a` at three. Six
// is the limit, so `h` is left out. At the ends of the list, as for `a` and `h`, only one side is
// left to take from.
test.each<[id: string, more: string]>([
  ['d', 'f b e c g a'],
  ['a', 'b c d e f g'],
  ['h', 'g f e d c b'],
  ['e', 'f d g c h b'],
])('after %s come %s', (id, more) => {
  // `toSorted` makes a copy, because the other tests share `data`.
  const newest = data.tracks.toSorted(newestFirst);
  expect(moreSongs(data, newest, id).map((next) => next.id)).toEqual(more.split(' '));
});

test('the head says what the view shows, whatever the skin says there', () => {
  // Old tags come in awkward forms: capitals, values without quotes, `content` before `name`. The
  // word `title` in the style and the tags in the body only look like something to replace and
  // must survive.
  const skin = [
    '<html lang=xx class="a"><head><meta charset="utf-8"><title>Skin</title>',
    '<META content="old" NAME=description> <meta property="og:image" content="old"><style>title { color: red }</style></head>',
    '<body><title>Kept</title><meta name="robots" content="kept"><main id="tvr-content" class="tvr-content"></main>',
  ].join('\n');
  const { html, status } = seoPage(skin, data, { k: 'home', id: '' }, context, {});
  expect(status).toBe(200);
  expect(html).toMatch(
    /^<html lang="ko" class="a"><head><meta charset="utf-8"><style>title \{ color: red \}<\/style><title>Tide — Mia<\/title>\n/,
  );
  expect(html).toContain('<meta name="google-site-verification" content="token-1234567890">');
  expect(html).toContain('<title>Kept</title><meta name="robots" content="kept">');
  expect(html).not.toContain('old');
  expect(seoPage(skin, data, { k: 'songs', id: '' }, context, {}).html).not.toContain('google-site');
  // A skin without a head gets the new tags at its very start.
  expect(seoPage('<p>', data, { k: 'home', id: '' }, context, {}).html).toMatch(/^<title>/);
});

test.each<[what: string, k: 'home' | 'song', img: string, first: string[]]>([
  ['on home the banner', 'home', '', ['tvr-banner-img']],
  ['on the page of a song its cover', 'song', '/i/a?v=0123abcd', ['tvr-song-art']],
  ['without a cover the banner', 'song', '', ['tvr-banner-img']],
])('the picture loaded first: %s', (_what, k, img, first) => {
  // `CatalogSite` has more fields than the site above, hence the cast; the banner is the only one
  // added for this test.
  const site = { ...data.site, banner: { v: '0123abcd', w: 1600, h: 400 } } as unknown as CatalogSite;
  const shown = { ...data, tracks: [{ ...song('a', 9), img }] };
  const page = renderSkin('<body>{{banner}}{{content}}', shown, site);
  const { html } = seoPage(page, shown, { k, id: k === 'song' ? 'a' : '' }, context, {});
  // `match` gives `null` when nothing is found; the empty list lets the comparison below fail
  // readably. That comparison also fails when two pictures claim priority.
  const pictures = html.match(/<img [^>]*fetchpriority="high"[^>]*>/g) ?? [];
  expect(pictures.map((tag) => /class="([^"]+)"/.exec(tag)?.[1])).toEqual(first);
});

test('descriptions end within 160 characters', () => {
  // The clef takes two UTF-16 units, so 160 of them have a `length` of 320. They stay whole
  // because `clip` counts characters, not units.
  expect(clip('𝄞'.repeat(160), 160)).toBe('𝄞'.repeat(160));
  // These are 200 characters. The cut would fall inside the last word, so that word goes entirely,
  // with the space before it: 158 clefs and the ellipsis make 159.
  expect(clip(`${'𝄞'.repeat(158)} ${'b'.repeat(41)}`, 160)).toBe(`${'𝄞'.repeat(158)}…`);
});

test('lyrics keep what is sung', () => {
  // Byte order mark, numbers, times, `<b>` and `{\an8}` go, and the repeated line appears once. `1
  // < 2` and `{so}` look similar to markup but are text and stay.
  const srt =
    '\ufeff1\r\n00:00:01,000 --> 00:00:02,000\r\n<b>Oh</b>\r\n\r\n2\r\n00:02 --> 00:03\r\nOh\r\n{\\an8}1 < 2 {so}\r\n99\r\n';
  expect(srtText(srt)).toBe('Oh\n1 < 2 {so}');
});

test('the sitemap lists what there is, newest first', () => {
  // No song has the genre `folk`, so its menu gets no entry. `a` and `b` share a day and are given
  // in the wrong order. The origin has an `&` only to show that it is escaped.
  const lines = seoSitemap(
    {
      tracks: [song('b', 2), song('a', 2), { ...song('c', 3), genres: ['jazz'] }],
      albums: [],
      menus: [
        { id: 'p', label: '', main: 'pop', sub: '' },
        { id: 'f', label: '', main: 'folk', sub: '' },
      ],
    },
    'https://mia.test/?a&b',
  ).split('\n');
  const entry = (path: string, day: string) =>
    `<url><loc>https://mia.test/?a&amp;b${path}</loc><lastmod>2026-01-${day}</lastmod></url>`;
  // The slice leaves out the two lines before the entries and the two after them. Home and
  // `/songs` carry the date of the newest song, the 3rd, while `/m/p` carries that of the newest
  // `pop` song, the 2nd.
  expect(lines.slice(2, -2)).toEqual([
    entry('/', '03'),
    entry('/songs', '03'),
    entry('/m/p', '02'),
    entry('/song/c', '03'),
    entry('/song/a', '02'),
    entry('/song/b', '02'),
  ]);
});
