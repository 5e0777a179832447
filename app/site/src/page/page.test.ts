/*
 * Asks a running site for its visitor pages and checks status, headers and HTML: caching by
 * country, lost addresses, hostile titles, search engines, a stored page, ads and the time before
 * the set-up. All tests but the last share one site and change it through the artist's client or
 * straight in the bucket. They therefore depend on their order: songs left over from one would
 * upset the counts of another, and search stays switched off once the sitemap test has run.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';
import { loneSite } from '../../../../local/site/ready.ts';
import { addAlbum, addSong, expectOk } from '../../../../local/site/seed.ts';
import { openTab } from '../../../../local/tabs.ts';

/**
 * The first two cues give the same word, once styled and once plain, and the song's page is
 * expected to show it once.
 */
const LYRICS =
  '1\n00:00:01,000 --> 00:00:02,000\n<i>La</i>\n\n2\n00:00:02,000 --> 00:00:03,000\nLa\n\n3\n00:00:03,000 --> 00:00:04,000\n{\\an8}Café\n';
/** Each would do harm if it were ever taken for more than a text. */
const TITLES = [
  "$& $' $` $1",
  '{{player}} {{year}} {year}',
  '</script><script>alert(1)</script>',
  '"><img src=x onerror=alert(1)>',
  '__TVR_NONCE__',
];

let site: Site;
let artist: Client;
const from = (country: string) => site.client({ country });
const put = (path: string, body: object | string) => artist.ask('PUT', `/api/admin/${path}`, body);
/**
 * Cuts the data out up to the first closing tag. A title with a raw closing tag in it would end
 * the cut too early and make the parsing fail.
 */
const dataOf = (html: string) =>
  JSON.parse(html.split('<script type="application/json" id="tvr-data">')[1]!.split('</script>')[0]!);

beforeAll(async () => {
  ({ site, artist } = await loneSite());
  expectOk(await put('site', { name: 'Tide', artist_name: 'Mia', description: 'Songs  by the sea' }));
});
afterAll(() => site?.stop());

test('a browser keeps a page until it changes, and one for each country', async () => {
  const korean = await from('KR').get('/');
  const etag = korean.headers.get('etag')!;
  expect(korean.text).toContain('<html data-tvr-cc="KR" lang="en"');
  // The tag is made of the site's stamp, the short name of the route, eight digits of the hash of
  // the content, and the country. The route's part is the same in each home page tag here.
  expect(etag).toMatch(/^"p[a-z0-9]{1,60}-vx3wc3-[0-9a-f]{8}-KR"$/);
  expect(await from('KR').get('/', { 'if-none-match': etag })).toMatchObject({ status: 304, text: '' });
  expect(await from('KR').ask('HEAD', '/', undefined, { 'if-none-match': etag })).toMatchObject({ status: 304 });
  // A visitor from the US is compared with a tag that ends in -US, so the Korean one doesn't match
  // and the whole page is sent.
  expect((await from('US').get('/', { 'if-none-match': etag })).status).toBe(200);
  // T1 fails the pattern of two letters and XX is excluded by name. Both count as no country: the
  // mark is missing and the tag ends after the hash.
  for (const nowhere of ['T1', 'XX']) {
    const { text, headers } = await from(nowhere).get('/');
    expect(text).not.toContain('data-tvr-cc');
    expect(headers.get('etag')).toMatch(/-vx3wc3-[0-9a-f]{8}"$/);
  }

  expectOk(await put('site', { description: 'Songs from the hills' }));
  // The remembered page would last 30 seconds. The change shows at once only if the count of
  // changes has moved on, which makes loadMemo look again.
  const changed = await from('KR').get('/', { 'if-none-match': etag });
  expect([changed.status, changed.text.includes('Songs from the hills')]).toEqual([200, true]);
});

test.each(['/song/nope', '/album/nope', '/m/nope', '/albums'])(
  '%s is no page, and no search engine keeps it',
  async (path) => {
    const { status, headers, text } = await site.client().get(path);
    // A tag is made for status 200 alone, so a 404 is sent in full each time.
    expect([status, headers.get('x-robots-tag'), headers.get('etag')]).toEqual([404, 'noindex', null]);
    expect(text).toContain('<meta name="robots" content="noindex">');
    expect(text).not.toMatch(/rel="canonical"|property="og:|is-active/);
  },
);

test('an address that leads nowhere is a page for browsers and an error for programs', async () => {
  // lostPage goes by the accept header: with text/html in it the visitor gets the site's page,
  // otherwise the error stays.
  const page = await site.client().get('/sogns', { accept: 'text/html,*/*' });
  expect([page.status, page.headers.get('x-robots-tag')]).toEqual([404, 'noindex']);
  expect(page.text).toContain('<a href="/">Go to the home page</a>');
  expect((await site.client().get('/sogns')).text).toContain('err.not_found');
});

test('titles are texts wherever they stand', async () => {
  const ids = [];
  // One after the other, so that ids has the order of TITLES; the loop over the album below pairs
  // them by index.
  for (const title of TITLES) ids.push(await addSong(artist, { title, artist: title }, undefined, '?defer=1'));
  const album = await addAlbum(artist, ids, { title: TITLES[0]! });
  expectOk(await put('menus', { menus: [{ id: 'm', main: 'lofi', label: '{{content}}</nav>' }] }));
  // Only {year} in the footer is to be filled in. The doubled braces and the $& must come out as
  // typed, though a plain replace would expand the latter.
  expectOk(await put('site', { name: '{{menu}} $&', footer: '© {year} {{footer}} <b>' }));

  // Without scripts the page shows just what the server wrote into it.
  const page = await openTab({ javaScriptEnabled: false });
  const texts = (selector: string) => page.locator(selector).allTextContents();
  // The pages are read here, not looked at.
  await page.route('**/_app/**', (route) => route.abort());
  await page.goto(site.url);
  // Both sides are sorted, since the order on the page isn't the point here.
  expect((await texts('.tvr-ssr-link')).sort()).toEqual([...TITLES].sort());
  expect(await texts('.tvr-menu-item')).toEqual(['Home', '{{content}}</nav>', 'Albums', 'Guestbook']);
  expect(await texts('.tvr-hero-name')).toEqual(['{{menu}} $&']);
  expect(await texts('.tvr-footer-text')).toEqual([`© ${new Date().getUTCFullYear()} {{footer}} <b>`]);
  const data = dataOf(await page.content());
  expect(data.tracks.map(({ title }: { title: string }) => title).sort()).toEqual([...TITLES].sort());

  // Without scripts the whole site can be read by its links alone.
  await page.click('.tvr-album');
  await page.waitForURL(`${site.url}/album/${album}`);
  for (const [i, id] of ids.entries()) {
    await page.goto(`${site.url}/album/${album}`);
    await page.locator('.tvr-ssr-link').nth(i).click();
    await page.waitForURL(`${site.url}/song/${id}`);
    expect(await texts('.tvr-song-title')).toEqual([TITLES[i]]);
    expect(await page.title()).toBe(`${TITLES[i]} — ${TITLES[i]} | {{menu}} $&`);
    const graph = JSON.parse((await texts('script[type="application/ld+json"]'))[0]!)['@graph'];
    expect(graph[0].name).toBe(TITLES[i]);
  }
  // The next tests count rows on the home page and need exactly their own 21 songs.
  for (const id of ids) expectOk(await artist.ask('DELETE', `/api/admin/tracks/${id}`));
});

describe('search engines', () => {
  const songs: string[] = [];
  beforeAll(async () => {
    // The first song lasts 187 seconds, that is 3 minutes and 7 seconds, for the two spellings of
    // its length checked below. 21 songs are one more than the home page shows.
    for (let i = 0; i < 21; i++) songs.push(await addSong(artist, { duration: i ? 60 : 187 }, undefined, '?defer=1'));
    expectOk(await put(`tracks/${songs[0]}/lyrics`, LYRICS));
  });

  test('the home page shows the newest songs, and the way to the others only if there are any', async () => {
    const rows = (html: string) => html.split('class="tvr-ssr-row"').length - 1;
    const { text } = await site.client().get('/');
    expect([rows(text), text.includes('href="/songs"')]).toEqual([20, true]);
    // With one song private 20 are left, which all fit, so the link to the rest has to go.
    expectOk(await artist.ask('PATCH', `/api/admin/tracks/${songs[1]}`, { vis: 'private' }));
    const fewer = (await site.client().get('/')).text;
    expect([rows(fewer), fewer.includes('href="/songs"')]).toEqual([20, false]);
  });

  test('a song’s page holds its length and its words', async () => {
    const { text } = await site.client().get(`/song/${songs[0]}`);
    expect(text).toContain('<span class="tvr-song-time">3:07</span>');
    expect(text).toContain('"duration":"PT3M7S"');
    expect(text).toContain('<p class="tvr-song-lyrics-text">La<br>Café</p>');
  });

  test('robots and sitemap follow the artist’s wish', async () => {
    const get = async (path: string, headers = {}) => {
      const { status, text, headers: got } = await site.client().get(path, headers);
      return { status, text, etag: got.get('etag') ?? '' };
    };
    const robots = (await get('/robots.txt')).text.split('\n');
    expect(robots.filter((line) => line.startsWith('Disallow: /'))).toHaveLength(12);
    expect(robots).toContain(`Sitemap: ${site.url}/sitemap.xml`);
    expectOk(await put('menus', { menus: [] }));
    const entry = `<loc>${site.url}/song/${songs[0]}</loc>`;
    // Asked repeatedly, as the first answer need not hold the song yet.
    await expect.poll(async () => (await get('/sitemap.xml')).text).toContain(entry);
    const { etag } = await get('/sitemap.xml');
    expect((await get('/sitemap.xml', { 'if-none-match': etag })).status).toBe(304);

    expectOk(await put('site', { search: false }));
    expect((await get('/robots.txt')).text).toBe('User-agent: *\nDisallow: /\n');
    expect((await get('/sitemap.xml')).status).toBe(404);
    // The page is still a 200, but seo.off alone is enough for noindex.
    const { headers, text } = await site.client().get('/');
    expect([headers.get('x-robots-tag'), text.includes('content="noindex"')]).toEqual(['noindex', true]);
  });
});

test('a stored page without its data is shown as it is, at the home address', async () => {
  const choose = () => put('skin', { name: 'light' });
  expectOk(await choose());
  await site.client().get('/');
  // The page is stored by waitUntil, which may finish after the answer has been sent.
  await expect.poll(() => site.bucket.head('meta/page.html')).toBeTruthy();
  const { customMetadata } = (await site.bucket.head('meta/page.html'))!;
  // The metadata has to stay: its stamp tells loadMemo that the page is current. With another
  // stamp the page would be drawn anew and this text never shown.
  await site.bucket.put('meta/page.html', '<p>Bare</p>', { customMetadata });
  // The same choice leaves everything as it is, but for what the instance remembers.
  expectOk(await choose());
  const answers = await Promise.all(['/', '/songs'].map((path) => site.client().get(path)));
  // Without the data tag split() puts everything into the top and no view can be drawn. The text
  // is then the same everywhere, and the route alone decides between 200 and 404.
  expect(answers.map(({ status, text }) => [status, text])).toEqual([
    [200, '<p>Bare</p>'],
    [404, '<p>Bare</p>'],
  ]);
});

test('a page with ads lets its scripts run by a number that no other answer has', async () => {
  const { db, etag } = await database();
  db.site.ads = { on: true, client: 'ca-pub-0123456789012345', top: '123456' };
  // Written only if nobody has changed the database since it was read.
  await site.bucket.put('meta/db.json', JSON.stringify(db), { onlyIf: { etagMatches: etag } });
  // The instance remembers its page for a while; another change of the look ends that.
  expectOk(await put('menus', { menus: [] }));
  const seen = new Set<string>();
  for (let i = 0; i < 2; i++) {
    const { headers, text } = await site.client().get('/');
    expect([headers.get('cache-control'), headers.get('etag')]).toEqual(['no-store', null]);
    // 16 random bytes make 24 characters in base 64. If the policy has no such number, the empty
    // default makes the next check fail.
    const [, nonce = ''] = /'nonce-([A-Za-z0-9+/=]{24})'/.exec(headers.get('content-security-policy')!) ?? [];
    // Four parts mean that three tags carry the number.
    expect(text.split(` nonce="${nonce}"`)).toHaveLength(4);
    expect(text).not.toContain('nonce="__TVR_NONCE__"');
    seen.add(nonce);
  }
  expect(seen.size).toBe(2);
});

test('before the set-up only the home page is the artist’s', async () => {
  // The shared site is already set up, so this needs one of its own.
  const fresh = await startSite();
  try {
    const home = await fresh.client().get('/');
    expect([home.headers.get('cache-control'), home.headers.get('x-robots-tag')]).toEqual(['no-store', 'noindex']);
    expect(home.text).not.toContain('tvr-data');
    // Only the home address goes through firstRun; the other pages are drawn even now.
    expect((await fresh.client().get('/songs')).text).toContain('tvr-data');
    const old = await fresh.client().get('/admin', { accept: 'text/html' });
    expect([301, 307]).toContain(old.status);
  } finally {
    await fresh.stop();
  }
});

// biome-ignore lint/suspicious/noExplicitAny: the test changes one member
async function database(): Promise<{ db: any; etag: string }> {
  // Content and tag come from the same read, so a write on condition of the tag replaces just this
  // state.
  const object = await site.bucket.get('meta/db.json');
  return { db: await object!.json(), etag: object!.etag };
}
