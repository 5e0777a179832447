// Two sites of one deployment whose names begin alike, with the same artist and a song under the same key: whatever a request
// brings along, it only ever reaches the one that it is for.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { addSite, expectOk } from '../../../../local/site/seed.ts';
import { openTab } from '../../../../local/tabs.ts';

/**
 * The first name is the beginning of the second, so a key or address compared without its closing
 * slash would mix them up: `s/wind-2/` starts with `s/wind`, but not with `s/wind/`.
 */
const SITES = ['wind', 'wind-2'];
const OLD = '2026-01-01T00:00:00Z';

let ready: ReadySite;
let service: Service;
let site: Site;
let artist: Client;

beforeAll(async () => {
  const made = await readySite({ env: { TVR_MULTI: '1' } });
  ready = made;
  ({ site, service, artist } = made);
  for (const name of SITES) {
    await addSite(site, artist, { title: name });
    // Waits for the second registration call in all for `wind` and the third for `wind-2`, as one
    // is expected from before this loop.
    await service.until('POST /api/v1/sites/auto', SITES.indexOf(name) + 2);
    await fill(name);
  }
  await site.later(60_000);
});
afterAll(() => ready?.close());

/** `t_same` is on both sites, `t_wind` and `t_wind-2` each on one. Every file holds the name of its site. */
async function fill(name: string) {
  const song = { artist: null, genres: ['lofi'], duration: 60, has_audio: true, tvr: true, created_at: OLD };
  // For `wind-2` this gives `t_same` and `t_wind-2`, both titled "Song of wind-2", so that a page
  // shows by its titles which site it belongs to.
  const tracks = ['t_same', `t_${name}`].map((id) => [
    id,
    { ...song, id, title: `Song of ${name}`, lyrics_v: '01234567' },
  ]);
  const about = { name, artist_name: name, default_lang: 'en', description: '', artists: [] };
  const db = { v: 2, vis2: 1, loose_v: 1, site: about, tracks: Object.fromEntries(tracks), albums: {} };
  await site.bucket.put(`s/${name}/meta/db.json`, JSON.stringify(db));
  for (const id of ['t_same', `t_${name}`]) {
    for (const folder of ['audio', 'lyrics', 'images'])
      await site.bucket.put(`s/${name}/${folder}/${id}`, `${name} ${id}`);
  }
}

/**
 * A case without `holds` has to be refused, and its answer must not show the content of a file
 * from either site.
 */
type Case = [request: string, headers: Record<string, string>, status: number, holds?: string];

// A site named in the path counts before the cookie and the forwarded host; without one, the
// cookie decides. The 404 rows ask one site for a song that only the other has, or write the way
// to the other with encoded dots, slashes or a hyphen. With two cookies of the same name, the 404
// for `t_wind-2` shows that the second doesn't win.
test.each<Case>([
  ['/s/wind/a/t_same', {}, 200, 'wind t_same'],
  ['/s/wind-2/a/t_same', {}, 200, 'wind-2 t_same'],
  ['/s/wind-2/l/t_same', {}, 200, 'wind-2 t_same'],
  ['/a/t_same', { cookie: 'tvr_site=wind' }, 200, 'wind t_same'],
  ['/i/t_same', { cookie: 'tvr_site=wind-2' }, 200, 'wind-2 t_same'],
  ['/s/wind/a/t_same', { cookie: 'tvr_site=wind-2' }, 200, 'wind t_same'],
  ['/s/wind/a/t_same', { 'x-forwarded-host': 'wind-2.tavrin.com' }, 200, 'wind t_same'],
  ['/s/wind/a/t_wind-2', {}, 404],
  ['/s/wind-2/a/t_wind', { cookie: 'tvr_site=wind' }, 404],
  ['/a/t_wind-2', { cookie: 'tvr_site=wind; tvr_site=wind-2' }, 404],
  ['/s/wind/..%2fwind-2/a/t_wind-2', {}, 404],
  ['/s/wind/s/wind-2/a/t_wind-2', {}, 404],
  ['/s/wind%2d2/a/t_wind-2', {}, 404],
  ['/s/wind/l/..%2f..%2fwind-2%2flyrics%2ft_same', {}, 404],
  ['/s/wind-/a/t_same', {}, 404],
  ['/s/wind/song/t_wind-2', {}, 404],
  ['/s/wind-2/', {}, 200, 'Song of wind-2'],
])('GET %s with %o answers %i', async (path, headers, status, holds) => {
  // Each row gets a new client, so no cookie from an earlier row can choose the site.
  const answer = await site.client().get(path, headers);
  expect(answer.status).toBe(status);
  // The pattern fits what `fill` puts into the files, such as `wind-2 t_same`. An id alone, like
  // `t_wind-2`, doesn't match, so an error page may repeat the address.
  if (holds) expect(answer.text).toContain(holds);
  else expect(answer.text).not.toMatch(/wind(-2)? t_/);
});

test('a page that a browser keeps of one site is not taken for that of another', async () => {
  const browser = site.client();
  browser.cookies.set('tvr_site', 'wind');
  const page = await browser.get('/');
  const tag = { 'if-none-match': page.headers.get('etag')! };
  // This 304 shows that the tag works at all. Without it, the 200 for the other site would prove
  // nothing.
  expect((await browser.get('/', tag)).status).toBe(304);
  browser.cookies.set('tvr_site', 'wind-2');
  expect(await browser.get('/', tag)).toMatchObject({ status: 200, text: expect.stringContaining('Song of wind-2') });
  // These addresses are the same for both sites and the cookie decides what they hold, so a cache
  // has to tell answers apart by cookie. The path stands in both lists so that a failure names it.
  for (const path of ['/robots.txt', '/sitemap.xml', '/i/t_same', '/']) {
    expect([path, (await browser.get(path)).headers.get('vary')]).toEqual([path, expect.stringContaining('Cookie')]);
  }
});

test('a tab stays with its site when the next one turns to another', async () => {
  const context = (await openTab()).context();
  await context.addCookies([...artist.cookies].map(([name, value]) => ({ name, value, url: site.url })));
  const open = async (path: string, ready: string) => {
    const page = await context.newPage();
    await page.goto(site.url + path);
    await page.locator(ready).first().waitFor();
    return page;
  };
  const admin = await open('/s/wind/admin/#site', '#si-desc');
  const page = await open('/s/wind/', '.tvr-track[data-id=t_wind]');
  // The tabs share the cookies of one context, so whatever this visit sets goes out with later
  // requests of the two older tabs as well.
  await open('/s/wind-2/', '.tvr-track');

  // The wait starts before the click, since an answer that came in between would be missed.
  // `wind-2` has no `t_wind`, so a request that went there would not be ok.
  const heard = page.waitForResponse((answer) => answer.url().includes('/a/t_wind'));
  await page.click('.tvr-track[data-id=t_wind] .tvr-track-title');
  expect((await heard).ok()).toBe(true);
  const saved = admin.waitForResponse((answer) => answer.request().method() === 'PUT');
  await admin.fill('#si-desc', 'Said in the tab of wind');
  await admin.click('#site-form .btn');
  expect((await saved).ok()).toBe(true);
  // The site is in the path of each request, so no cookie decides which state is read. The empty
  // description is the one that `fill` wrote for `wind-2`.
  const said = SITES.map(async (name) => (await artist.get(`/s/${name}/api/admin/state`)).json.site.description);
  expect(await Promise.all(said)).toEqual(['Said in the tab of wind', '']);

  // Here all tabs always have the focus, so that nobody returns to one.
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await page.reload();
  await page.locator('.tvr-track[data-id=t_wind]').first().waitFor();
});

test('what the service or the artist signs for one site counts for no other', async () => {
  const linkOf = (name: string) => service.sites.find(({ url }) => url === `${site.url}/s/${name}`)!;
  const pass = service.adminUrl(linkOf('wind').id).split('#pass=')[1];
  const enter = (name: string) => site.client().ask('POST', `/s/${name}/api/auth/pass`, { token: pass });
  // The wrong site is asked first: its 401 can't come from a pass that was already used, and the
  // 200 after it shows that the refused attempt didn't use it up.
  expect([(await enter('wind-2')).status, (await enter('wind')).status]).toEqual([401, 200]);

  const { json } = await artist.ask('POST', '/api/admin/multi/hop', { site: 'wind' });
  // Only the name of the site is exchanged; the rest of the link stays as it was made for `wind`.
  const { pathname, search } = new URL(json.url.replace('site=wind', 'site=wind-2'));
  const landed = await site.client().get(pathname + search);
  // The visitor may be led to `wind-2`, but gets the cookie that chooses a site and no other, so
  // he is not signed in there.
  expect(landed.cookies.map((cookie) => cookie.split(';')[0])).toEqual(['tvr_site=wind-2']);
});

test.each([
  ['the other site’s pages', 'wind-2', 403],
  ['its own pages', 'wind', 204],
])('likes from %s under the deployment’s address answer as they should', async (_, from, status) => {
  const like = { id: 't_same', on: true };
  // Both sites share one host, so it is the path behind it that has to make the difference between
  // 403 and 204.
  const answer = await site.client().ask('POST', '/s/wind/api/like', like, { origin: `${site.url}/s/${from}` });
  expect(answer.status).toBe(status);
});

test('a message for one site never reaches another', async () => {
  service.addMember({ email: 'ann@example.com', verified: true });
  const { cookie } = service.signIn('ann@example.com');
  const { gb_pass } = (await (await fetch(`${service.api}/me`, { headers: { cookie } })).json()) as { gb_pass: string };
  const guest = site.client({ headers: { 'x-tvr-pass': gb_pass } });
  const sent = await guest.ask('POST', '/s/wind/api/gb', { pass: gb_pass, text: 'For wind' });
  const { id } = expectOk(sent).json.post;
  const totals = async () =>
    Promise.all(SITES.map(async (name) => expectOk(await guest.get(`/s/${name}/api/gb`)).json.total));
  expect(await totals()).toEqual([1, 0]);
  // The artist may manage both sites, so this is a 404 because the message isn't in `wind-2`, not
  // for lack of rights.
  expect((await artist.ask('DELETE', `/s/wind-2/api/admin/gb/${id}`)).status).toBe(404);
  // The bare id is followed by two encoded paths that would lead from the messages of `wind-2` to
  // those of `wind` if they were decoded and resolved, one climbing two levels and one a single
  // level.
  for (const path of [id, `..%2F..%2Fwind%2Fgb%2F${id}`, encodeURIComponent(`../wind/gb/${id}`)]) {
    expect((await guest.ask('DELETE', `/s/wind-2/api/gb/${path}`)).status).toBeGreaterThan(400);
  }
  expect(await totals()).toEqual([1, 0]);
  // The same guest and id succeed under the right site, so the refusals above were due to the site
  // alone.
  expectOk(await guest.ask('DELETE', `/s/wind/api/gb/${id}`));
});

test('a change on one site leaves every object of the others as it was', async () => {
  const of = async (name: string) =>
    Object.entries(await site.contents()).filter(([key]) => key.startsWith(`s/${name}/`));
  const before = await of('wind');
  expectOk(await artist.ask('DELETE', '/s/wind-2/api/admin/tracks/t_same'));
  expectOk(await artist.ask('PUT', '/s/wind-2/api/admin/site', { name: 'Storm' }));
  expect(await of('wind')).toEqual(before);
  // Shows that the deletion really took place; otherwise an unchanged `wind` would say little.
  expect((await site.client().get('/s/wind-2/a/t_same')).status).toBe(404);
});
