// What the visitor page's data holds of the site's database and of the service.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { doubles } from '../../../../local/doubles.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Site, startSite } from '../../../../local/site/index.ts';
import { genreIndex, pickGenreNames } from './genrenames.ts';
import type { PageData } from './pagedata-types.ts';

const ORIGIN = 'https://tavrin.com';
const TOKEN = 'token-of-the-deployment-0123456789abcdef';
const at = '2026-01-01T00:00:00Z';
/**
 * Far enough ahead that a record with this `pub_at` is still held back whenever the test runs.
 */
const later = '2999-01-01T00:00:00Z';

let service: Service;
/**
 * `start` adds each site once it is up, so that `afterAll` can stop them together.
 */
const running: Site[] = [];
beforeAll(async () => {
  service = await startService();
});
afterAll(() => Promise.all([service?.close(), ...running.map((site) => site.stop())]));

/**
 * The fraction is there to be cut: `normalizeCatalog` truncates 60.7 to 60. With no artist of its
 * own, the song is expected under the site's `name`, Tide, and not under its `artist_name`, Mia.
 */
const song = {
  title: 'Song',
  artist: null,
  genres: ['lofi'],
  duration: 60.7,
  has_audio: true,
  tvr: true,
  created_at: at,
};
const album = { title: 'Album', artist: 'Mia & Jo', tvr: true, has_cover: true, cover_v: '0123abcd', created_at: at };

async function start(env: Record<string, string> = {}): Promise<Site> {
  const { lead } = doubles({ service: service.url }, () => {});
  const site = await startSite({ env: { TVR_ADMIN_TOKEN: TOKEN, ...env }, lead });
  running.push(site);
  return site;
}

/**
 * Stores a whole database, fetches the front page and parses the JSON in it. The cut at the first
 * `</script>` works only as long as the JSON has no raw one inside. `html` is added beside the
 * data for checks on the markup; the type doesn't know it.
 */
async function dataOf(site: Site, siteFields: object): Promise<PageData> {
  const named = <T extends object>(records: Record<string, T>) =>
    Object.fromEntries(Object.entries(records).map(([id, record]) => [id, { id, ...record }]));
  // `full` has both kinds of picture, and `img_v` wins over the default picture 7. `plain` has a
  // large version but no `img_v`, so it gets no `il`; of its five genres the malformed key goes
  // first, then the limit of three cuts `rock`. `unsorted` falls out because a song needs at least
  // one genre.
  const tracks = named({
    full: { ...song, img: 7, img_v: '0123abcd', img_lg_v: 'abcd0123', lyrics_v: '11112222', ai_tool: 'suno' },
    plain: { ...song, genres: ['lofi', 'BAD KEY', 'jazz', 'pop', 'rock'], img: 42, img_lg_v: 'abcd0123', artist: 'Jo' },
    silent: { ...song, has_audio: false },
    hidden: { ...song, tvr: false, hide: true },
    held: { ...song, pub_at: later },
    unsorted: { ...song, genres: [] },
    // Private by itself and held back by an album to come, but out with one that can be heard.
    ahead: { ...song, tvr: false, hide: true, pub_at: later },
  });
  // `kept` loses a song that can't be heard and an id without a record, and keeps its own order
  // for the rest. `empty` is left with no song and goes altogether. `single` has a `cover_v`, but
  // `has_cover` decides, so its address stays empty.
  const albums = named({
    kept: { ...album, track_ids: ['silent', 'plain', 'gone', 'full'], desc: 'Two of four' },
    empty: { ...album, track_ids: ['silent'] },
    single: { ...album, has_cover: false, track_ids: ['ahead'] },
    waiting: { ...album, track_ids: ['full', 'held', 'ahead'], pub_at: later },
    draft: { ...album, track_ids: ['full', 'hidden', 'ahead'], tvr: false, hide: true },
  });
  const fields = { name: 'Tide', artist_name: 'Mia', default_lang: 'en', description: '', artists: [], ...siteFields };
  const db = { v: 2, vis2: 1, loose_v: 1, site: fields, tracks, albums };
  await site.bucket.put('meta/db.json', JSON.stringify(db));
  const { text } = await site.client().get('/');
  const json = text.split('<script type="application/json" id="tvr-data">')[1]!.split('</script>')[0]!;
  return { ...JSON.parse(json), html: text };
}

test('the page knows what can be heard now, and no more', async () => {
  const data = await dataOf(await start(), { default_lang: 'pt-BR' });
  // The dates are equal, so the ids decide the order. An exact match also proves that optional
  // keys such as `il`, `po` or `add` are absent where they have no value.
  expect(data.tracks).toEqual([
    { id: 'ahead', title: 'Song', artist: 'Tide', genres: ['lofi'], duration: 60, published_at: at },
    {
      id: 'full',
      title: 'Song',
      artist: 'Tide',
      genres: ['lofi'],
      duration: 60,
      published_at: at,
      img: '/i/full?v=0123abcd',
      il: 'abcd0123',
      ly: '11112222',
      at: 'suno',
    },
    {
      id: 'plain',
      title: 'Song',
      artist: 'Jo',
      genres: ['lofi', 'jazz', 'pop'],
      duration: 60,
      published_at: at,
      img: `${ORIGIN}/img/default/00042.webp`,
    },
  ]);
  expect(data.albums).toEqual([
    {
      id: 'kept',
      title: 'Album',
      artist: 'Mia & Jo',
      has_cover: true,
      cover: '/c/kept?v=0123abcd',
      track_ids: ['plain', 'full'],
      published_at: at,
      desc: 'Two of four',
    },
    {
      id: 'single',
      title: 'Album',
      artist: 'Mia & Jo',
      has_cover: false,
      cover: '',
      track_ids: ['ahead'],
      published_at: at,
    },
  ]);
  // Nobody counts likes, and the service does not know the site.
  expect([data.site.likes, data.lka, data.lkl, data.add]).toEqual([false, null, false, '']);
  // `poweredUrl` puts the language in lower case before it looks it up, so pt-BR leads to
  // `/pt-br/`.
  expect(data).toHaveProperty('html', expect.stringContaining(`class="tvr-powered" href="${ORIGIN}/pt-br/"`));
});

test('a site that the service knows takes likes, the names of genres and the page for adding songs from there', async () => {
  const link = { TVR_SITE_ID: 's_tide', TVR_SITE_SECRET: 'secret', TVR_API_BASE: `${ORIGIN}/api/v1/` };
  const site = await start(link);
  const data = await dataOf(site, {});
  // The path of `TVR_API_BASE` is dropped and only its origin is used. `countsOn` is false here,
  // so it is the site's id alone that turns likes on.
  expect([data.lka, data.add]).toEqual([{ u: `${ORIGIN}/api/v1/likes`, s: 's_tide' }, `${ORIGIN}/add?site=s_tide`]);
  expect(data.tracks.map(({ add }) => add)).toEqual([1, 1, 1]);
  expect(service.calls('GET /api/v1/genres.json')).toHaveLength(1);
  // Without an answer from the service, the English name would be the key itself.
  expect(data.genres['lofi']!.en).not.toBe('lofi');

  // What the instance remembers of its page is out of date after a while.
  await site.later(60_000);
  // Both switches take away the addresses, but a song's `add` mark depends only on the site's id
  // and stays 1.
  const quiet = await dataOf(site, { likes_off: true, add_off: true });
  expect([quiet.site.likes, quiet.lka, quiet.add, quiet.tracks[0]!.add]).toEqual([false, null, '', 1]);
});

test('a genre is called by its key where nobody names it', () => {
  // `pop` comes twice, as a genre and as a sub of `jazz`; the first one counts. Empty names,
  // `null` and a missing `names` must not break the index.
  const list = {
    genres: [
      {
        key: 'pop',
        names: { en: 'Pop', ko: '팝', de: '' },
        subs: [{ key: 'kpop', names: { ko: '케이팝' } }, { key: 'BAD' }],
      },
      { key: 'jazz', names: null, subs: [{ key: 'pop', names: { en: 'No' } }] },
    ],
  };
  // `constructor` is a name that plain objects inherit, so a careless lookup would find a function
  // there instead of falling back to the key.
  expect(pickGenreNames(genreIndex(list), ['pop', 'kpop', 'jazz', 'constructor'])).toEqual({
    pop: { en: 'Pop', ko: '팝' },
    kpop: { en: 'kpop', ko: '케이팝' },
    jazz: { en: 'jazz' },
    constructor: { en: 'constructor' },
  });
  // An empty list counts as no index, the same value with which `buildPageData` has the keys stand
  // in for names.
  expect(genreIndex({ genres: [] })).toBeUndefined();
});
