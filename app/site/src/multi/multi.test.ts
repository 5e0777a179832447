// One deployment with several sites: how a request finds its site, how the artist gets from one to another, and that nothing
// of one site can be had through another.
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../../local/cloudflare/index.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { WHOLE } from '../../../../local/site/front.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';
import { addSite, addSong, expectOk, onSite } from '../../../../local/site/seed.ts';
import { openTab } from '../../../../local/tabs.ts';
import type { Registry } from './registry.ts';

const ACCOUNT = { email: 'mia@example.com', password: 'abc123', cf_token: 'cf_token_of_mia_0123456789' };
const SERVICE = 'https://tavrin.test';
const REGISTRY = '_sites/index.json';

let service: Service;
let cloudflare: Cloudflare;
let site: Site;
let artist: Client;
let first: string;

// Service and platform run locally. The site is pointed at a made-up service host, so what it
// sends there has to be led to the local one.
beforeAll(async () => {
  [service, cloudflare] = await Promise.all([startService(), startCloudflare()]);
  const env = { TVR_MULTI: '1', TVR_INSTALL: 'pc', TVR_API_BASE: `${SERVICE}/api/v1`, TVR_CF_API_BASE: cloudflare.api };
  const lead = ({ origin, pathname, search }: URL) =>
    origin === SERVICE ? service.url + pathname + search : undefined;
  site = await startSite({ env, lead });
});
// The optional calls matter when `beforeAll` failed half-way: a variable that was never set must
// not hide the first error behind a second one.
afterAll(() => Promise.all([site?.stop(), service?.close(), cloudflare?.close()]));

const webp = (size = 100) =>
  sharp({ create: { width: size, height: size, channels: 3, background: '#3af' } })
    .webp()
    .toBuffer();
/**
 * Reads the bucket itself and not the program's memory of the list, which may be up to 30 seconds
 * old.
 */
const registry = async () => (await site.bucket.get(REGISTRY))!.json<Registry>();

test('a fresh deployment makes its first site for its first visitor', async () => {
  const origin = 'https://tvr-sites.demo.workers.dev';
  const visitor = site.client({ origin });
  // The version is answered before a site is looked for, so asking for it must leave the bucket
  // empty.
  const { json } = await visitor.get('/api/version');
  expect(json).toEqual({ version: '3.69.0', multi: true, via: 'pc' });
  expect(await site.contents()).toEqual({});

  // Without a cookie and without any site, this visit reaches `firstSite`, which writes the list
  // and notes the deployment's origin in it.
  const { headers, cookies } = await visitor.get('/');
  expect([headers.get('cache-control'), headers.get('x-robots-tag')]).toEqual(['no-store', 'noindex']);
  const { sites, origin: known } = await registry();
  expect(known).toBe(origin);
  const names = Object.keys(sites);
  // The first site has no title, so no name can be made from one and a random one is taken. The
  // letters l and o and the digits 0 and 1 don't occur in it.
  expect(names).toEqual([expect.stringMatching(/^site-[abcdefghijkmnpqrstuvwxyz23456789]{5}$/)]);
  expect(cookies).toEqual([`tvr_site=${names[0]}; Path=/; Max-Age=31536000; SameSite=Lax; Secure`]);

  // A well-formed name that isn't listed ends in 404. It must not fall back to the first site as
  // an unknown cookie does.
  const nobody = await visitor.get('/s/nobody/', { accept: 'text/html' });
  expect([nobody.status, nobody.json.error.code]).toEqual([404, 'err.not_found']);
  await site.bucket.delete(REGISTRY);
  // A minute is more than the 30 seconds for which the list is remembered. Without this step the
  // next tests could still meet the site whose list was just deleted.
  await site.later(60_000);
});

describe('with an artist', () => {
  beforeAll(async () => {
    artist = site.client();
    // With all that follows, so that nothing changes the list of sites later.
    await artist.get('/', { [WHOLE]: '1' });
    // The name is random, so the cookie is the only place to learn it from. The later tests
    // compare with it.
    first = artist.cookies.get('tvr_site')!;
    expectOk(await artist.ask('POST', '/api/setup', ACCOUNT, { [WHOLE]: '1' }));
  });

  test('a second site gets its name, its handle and the artist’s login', async () => {
    // With the site in the path these requests go to the first site, whichever one the artist's
    // cookie names by then.
    const api = `/s/${first}/api/admin/multi`;
    const before = await registry();
    const bad = await artist.ask('POST', `${api}/new`, { title: 'x', handle: 'a--b' });
    expect([bad.status, bad.json.error]).toEqual([
      409,
      { code: 'handle.err.format', params: { field: 'handle', min: 3, max: 30 } },
    ]);
    const famous = await artist.ask('POST', `${api}/new`, { title: 'Taylor Swift' });
    expect([famous.status, famous.json.error.code]).toEqual([422, 'err.name.famous']);
    // Neither refusal may leave a trace: the handle and the title are checked before anything is
    // listed.
    expect(await registry()).toEqual(before);

    const made = await artist.ask('POST', `${api}/new`, { title: 'Wind Harp', handle: 'wind' });
    const base = `${site.url}/s/wind`;
    expect([made.status, made.json]).toEqual([
      201,
      { ok: true, site: 'wind', base, handle: 'wind', url: 'https://wind.tavrin.test' },
    ]);
    // The local address is plain http, so `Secure` is missing here, unlike in the first test.
    expect(made.cookies).toEqual(['tvr_site=wind; Path=/; Max-Age=31536000; SameSite=Lax']);
    await service.until('POST /api/v1/sites/*');
    // The path names no site. That `Wind Harp` answers shows that the new cookie took effect, and
    // that the artist is logged in there without a login of his own.
    const state = await artist.get('/api/admin/state');
    expect(state.json).toMatchObject({
      site: { name: 'Wind Harp', artist_name: 'Wind Harp' },
      multi: { site: 'wind', base },
    });

    // The blank and the `#` in the tab are there to be dropped: `tra cks#` has to arrive as
    // `#tracks`.
    const hop = expectOk(await artist.ask('POST', `${api}/hop`, { site: 'wind', tab: 'tra cks#' }));
    const { pathname, search } = new URL(hop.json.url);
    // A new client has no cookies, so whatever login it ends up with came from the address alone.
    const landed = await site.client().get(pathname + search);
    expect([landed.status, landed.headers.get('location')]).toEqual([302, '/admin/#tracks']);
    expect(landed.cookies.map((cookie) => cookie.split('=')[0])).toEqual(['tvr_s', 'tvr_li', 'tvr_site']);
    // The same address works as a login only once. The second time it still leads to the site but
    // sets no session cookies.
    const again = await site.client().get(pathname + search);
    expect([again.status, again.cookies.map((cookie) => cookie.split('=')[0])]).toEqual([302, ['tvr_site']]);
  });

  test('creations at the same moment get sites of their own', async () => {
    // All three make the name `twin`, as the punctuation turns into a dash that is cut off. They
    // compete for one entry in the list.
    const titles = ['Twin', 'Twin!', 'Twin?'];
    const create = (title: string) =>
      artist.ask('POST', '/api/admin/multi/new', { title, stay: true }, { [WHOLE]: '1' });
    const made = await Promise.all(titles.map(create));
    const sites = made.map(({ json }) => json.site);
    expect(new Set(sites).size).toBe(3);
    // Taking out the random names must leave exactly one `twin`: one creation won the name and the
    // other two had to go on with random ones.
    expect(sites.filter((name) => !/^site-[a-z0-9]{5}$/.test(name))).toEqual(['twin']);
    const names = await Promise.all(sites.map((name) => artist.get(`/s/${name}/api/admin/state`)));
    // The order counts: each answer must carry the title sent for that very site, so no creation
    // wrote into another one's part of the bucket.
    expect(names.map(({ json }) => json.site.name)).toEqual(titles);
  });

  test('the service gives the handle, and the lists show it', async () => {
    await service.until('POST /api/v1/sites/*', 3);
    const handled = () => service.sites.find(({ handle }) => handle === 'wind');
    // The service has to know the address under `/s/`, as it hands the visitors of the sub-domain
    // on to it.
    await expect.poll(() => handled()?.url).toBe(`${site.url}/s/wind`);
    await artist.ask('POST', '/api/admin/multi/use', { site: 'wind' });
    // A good answer on this path starts `syncRegSub`, which runs on after the response. Hence the
    // list is polled below and not read once.
    expectOk(await artist.get('/api/admin/handle'));
    await expect.poll(async () => (await registry()).sites['wind']!.sub).toMatch(/^wind\./);
    const { json } = await artist.get('/api/admin/multi');
    // Five are the first site, `wind` and the three of the test before, so this test depends on
    // those above. The oldest comes first.
    expect(json).toMatchObject({ current: 'wind', count: 5 });
    expect(json.sites[0]).toMatchObject({ name: first, url: `${site.url}/s/${first}` });
    expect(json.sites[1]).toMatchObject({
      name: 'wind',
      title: 'Wind Harp',
      url: expect.stringMatching(/^https:\/\/wind\./),
    });
  });

  test('through its handle a site takes visitors, likes and its artist', async () => {
    const home = 'https://wind.tavrin.com';
    // With a body this is a POST that carries an origin, without one a browser's GET. Redirects
    // aren't followed, so a visitor sent elsewhere would show up as a wrong status.
    const ask = (path: string, body?: object, origin = home) =>
      fetch(`${service.url}/sub/wind${path}`, {
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
        headers: { accept: 'text/html', ...(body && { origin, 'content-type': 'application/json' }) },
        redirect: 'manual',
      });
    const page = await ask('/');
    expect([page.status, await page.text()]).toEqual([200, expect.stringContaining('Wind Harp')]);
    expect((await ask('/_app/visitor.js')).status).toBe(200);
    const like = { id: 't_1', on: true };
    expect((await ask('/api/like', like)).status).toBe(204);
    // The same like, sent from the sub-domain of another site, is refused: only the origin differs
    // from the request above.
    expect((await ask('/api/like', like, 'https://twin.tavrin.com')).status).toBe(403);
    const login = await ask('/api/auth/login', { email: 'mia@example.com', password: 'abc123' });
    expect([login.status, login.headers.getSetCookie().length]).toEqual([200, 2]);
  });

  test('the lists follow a site’s name and its picture', async () => {
    const twin = onSite(site, artist, 'twin', { [WHOLE]: '1' });
    const shown = async () => {
      const { json } = await twin.get('/api/admin/multi/pick');
      return json.sites.find(({ name }: { name: string }) => name === 'twin');
    };
    // The title in the list is a copy. A successful PUT here starts `syncTitle`, and the picture's
    // path below starts `syncRegPv`.
    expectOk(await twin.ask('PUT', '/api/admin/site', { name: 'Twin Peaks' }));
    const type = { 'content-type': 'image/webp' };
    expectOk(await twin.ask('PUT', '/api/admin/site/profile', await webp(200), type));
    const { title, img } = await shown();
    expect(title).toBe('Twin Peaks');
    expect((await site.client().get(img)).headers.get('content-type')).toBe('image/webp');

    // The description isn't part of the list. Saving it with the same name must leave the list's
    // object as it was, which the unchanged etag shows.
    const { etag } = (await site.bucket.head(REGISTRY))!;
    expectOk(await twin.ask('PUT', '/api/admin/site', { name: 'Twin Peaks', description: 'Two' }));
    expect((await site.bucket.head(REGISTRY))!.etag).toBe(etag);
    expectOk(await twin.ask('DELETE', '/api/admin/site/profile'));
    expect(await shown()).toMatchObject({ pv: '', img: '' });
  });

  const HTML = { accept: 'text/html' };
  // The header marks a visitor whom the service hands on. Such a request is answered under `/s/`
  // and not redirected to where it came from.
  const HANDED_ON = { ...HTML, 'x-forwarded-host': 'wind.tavrin.com' };
  const WORKER = 'https://tvr-sites.demo.workers.dev';
  // A cookie of `first` stands for the first site's name, because the table is built before
  // `beforeAll` has learned that name. A row without a cookie expects that none is set.
  type Way = [path: string, headers: Record<string, string>, status: number, location?: string, cookie?: string];

  // `/s/Twin/` doesn't match the path pattern because of its capital, so the first site answers it
  // and sets its cookie, while `/s/nobody/` matches and fails unlisted. `/_site/nobody` chooses
  // nothing and goes on to `twin`, which the cookie names. In `/s/twin//evil.test/` the two
  // slashes become one, else the location would name another host. `admin/` is relative and so
  // stays under `/s/twin/`.
  test.each<Way>([
    ['/s/twin', HTML, 302, '/', 'twin'],
    ['/s/twin/song/t_1?x=1', HTML, 302, '/song/t_1?x=1', 'twin'],
    ['/s/twin//evil.test/', HTML, 302, '/evil.test/', 'twin'],
    ['/s/twin/', {}, 200],
    ['/s/wind/', HANDED_ON, 200],
    ['/s/wind/songs?x=1', HTML, 301, 'https://wind.tavrin.com/songs?x=1'],
    ['/songs', { cookie: 'tvr_site=wind' }, 301, 'https://wind.tavrin.com/songs'],
    ['/s/Twin/', HTML, 404, undefined, 'first'],
    ['/s/nobody/', HTML, 404],
    ['/', { cookie: 'tvr_site=nobody; tvr_li=1' }, 200, undefined, 'first'],
    ['/s/twin/admin', {}, 301, 'admin/'],
    ['/s/twin/_skins/light', {}, 200],
    ['/s/twin/api/version', HTML, 200],
    ['/s/twin/api/admin/multi', {}, 401],
    ['/s/twin/api/admin/multi/nothing', {}, 401],
    ['/_site/twin', {}, 302, '/admin/', 'twin'],
    ['/_site/nobody', { cookie: 'tvr_site=twin' }, 404],
    ['/_hop?site=twin&tab=x%23y&t=z', {}, 302, '/admin/#xy', 'twin'],
    ['/s/twin/_hop?t=z', HANDED_ON, 302, '/admin/'],
  ])('GET %s with %o answers %i', async (path, headers, status, location, cookie) => {
    const answer = await site.client({ origin: WORKER }).get(path, headers);
    // A cookie of another name becomes undefined and still counts as an element, so an unexpected
    // session cookie fails the comparison too.
    const sent = answer.cookies.map((one) => /^tvr_site=([^;]+)/.exec(one)?.[1]);
    expect([answer.status, answer.headers.get('location') ?? undefined, ...sent]).toEqual([
      status,
      location,
      ...(cookie ? [cookie === 'first' ? first : cookie] : []),
    ]);
    // What depends on a cookie must not be remembered for the next one.
    const isByPath = path.startsWith('/s/') && !cookie;
    // A redirect under `/s/` that sets no cookie, such as the one to `admin/`, is the same for
    // every browser and is left out here.
    if (location && !isByPath) expect(answer.headers.get('cache-control')).toBe('no-store');
  });

  test('a browser that opens the address of a site stays with that site', async () => {
    const picture = await webp();
    const tide = await addSite(site, artist, { title: 'Tide' });
    const old = onSite(site, artist, first);
    // One song goes to each site, `Ebb` to `tide` and `Elsewhere` to the first one. Only the id of
    // the first result is kept, the song in `tide`.
    const [song] = await Promise.all(
      [tide, old].map(async (owner, i) => {
        const id = await addSong(owner, { title: ['Ebb', 'Elsewhere'][i] });
        expectOk(await owner.ask('PUT', `/api/admin/tracks/${id}/image`, picture, { 'content-type': 'image/webp' }));
        return id;
      }),
    );
    const page = await openTab();
    await page.goto(`${site.url}/s/tide/song/${song}`);
    // The browser was redirected to the plain address, so from here on only the cookie says which
    // site it is on.
    expect(page.url()).toBe(`${site.url}/song/${song}`);
    const cookies = await page.context().cookies();
    expect(cookies.find(({ name }) => name === 'tvr_site')?.value).toBe('tide');
    await page.getByText('Ebb').first().waitFor();
    await page.goto(`${site.url}/s/tide`);
    // A width above 0 means that the picture was loaded and decoded. Its request has to find the
    // right site as well, not just the page's.
    await page.waitForFunction('[...document.images].some((one) => one.src.includes("/i/") && one.naturalWidth > 0)');
    expect(await page.getByText('Ebb').count()).toBeGreaterThan(0);
    expect(await page.getByText('Elsewhere').count()).toBe(0);
    // Programs read the page under the site's own address.
    const { text } = await site.client().get('/s/tide/');
    // This client doesn't ask for `text/html`, so it gets the page at once where a browser gets a
    // redirect.
    expect(text).toContain('"title":"Ebb"');
  });
});
