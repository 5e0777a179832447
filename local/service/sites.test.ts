/*
 * Runs the service against a small artist site on this computer and checks both ends over real
 * HTTP. Each test gets a newly started service and site in `service` and `site`, which are closed
 * after it. A typical test registers the site, puts a document into `site.catalog`, pings, waits
 * for `service.gathered()` and then reads `service.snapshot()`. The wait is needed because a ping
 * is answered before the catalog has been fetched. `site.calls` tells what the service asked of
 * the site, and `site.answer` sets another answer for a path.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, it } from 'vitest';
import { type Service, startService } from './index.ts';
import { type Loopback, listen } from './loopback.ts';
import { commandToken, proofOf } from './tokens.ts';

/**
 * 16 characters four times make the 64 lower-case hex digits that registration demands.
 */
const SECRET = '0123456789abcdef'.repeat(4);
const OTHER = 'fedcba9876543210'.repeat(4);
/**
 * Only the restart test keeps its data here; the service that `beforeEach` starts is given no
 * folder.
 */
const folder = mkdtempSync(join(tmpdir(), 'service-'));
afterAll(() => rmSync(folder, { recursive: true }));

let service: Service;
let site: Loopback & { secret: string; catalog: object };

/** An artist site reduced to what the service asks of it. */
async function startSite(secret = SECRET) {
  const server = await listen(0, (call) => {
    // The proof is made from `here.secret` at the moment of the call, so a test can change the
    // secret of a running site and be proved or refused accordingly.
    if (call.path === '/.well-known/tavrin/verify')
      return { json: { site_id: null, proof: proofOf(here.secret, call.query['c']!) } };
    if (call.path === '/.well-known/tavrin/catalog.json') return { json: here.catalog, headers: { etag: '"1"' } };
    if (call.path === '/api/tvr/prompts') {
      // The payload is the part of the token before the first dot. With a list `t` in it the
      // caller wants those prompts, without one it wants the index, so one path serves both steps
      // of the fetch.
      const payload = (call.json as { token: string }).token.split('.')[0]!;
      const { t } = JSON.parse(Buffer.from(payload, 'base64url').toString()) as { t?: string[] };
      return { json: t ? { ok: true, items: { t_1: 'lofi, rain' } } : { ok: true, index: { t_1: 'f5775c02' } } };
    }
    return { status: 404 };
  });
  // The handler above uses `here` before this line in the text, but runs only once a request comes
  // in. Tests have to assign to `site.catalog` and `site.secret` on this very object, since a copy
  // would not reach the handler.
  const here = { ...server, secret, catalog: {} };
  return here;
}

beforeEach(async () => {
  service = await startService();
  site = await startSite();
});
// `service` is read when the test ends, so a test that restarts the service must leave the running
// one in this variable.
afterEach(() => Promise.all([service.close(), site.close()]));

/**
 * `secret` goes out as the bearer; without it no authorization header is sent, as in registration,
 * where the secret is in the body.
 */
const post = async (path: string, body: unknown, secret?: string) => {
  const answer = await fetch(service.api + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(secret && { authorization: `Bearer ${secret}` }) },
    body: JSON.stringify(body),
  });
  return { status: answer.status, json: (await answer.json()) as { site_id: string; error?: { code: string } } };
};
/**
 * The defaults make a valid registration for the running site. A change to `undefined` removes the
 * field, because `JSON.stringify` leaves it out.
 */
const application = (changes: object = {}) => ({
  url: site.url,
  name: 'Mina Room',
  artist_name: 'Mina',
  contact_email: 'Mina@example.com',
  default_lang: 'ko',
  site_secret: SECRET,
  ...changes,
});
const register = async () => (await post('/sites/auto', application())).json.site_id;
const track = (id: string, changes: object = {}) => ({
  id,
  title: 'Neon Rain',
  artist: 'Mina',
  genres: ['citypop'],
  duration: 187,
  audio_url: `${site.url}/a/${id}`,
  published_at: '2026-03-01T10:00:00Z',
  ...changes,
});
/**
 * `id` must be the one the service gave at registration, or the catalog is refused with
 * `site.site_id`.
 */
const catalog = (id: string, tracks: object[], albums: object[] = []) => ({
  schema: '1.3',
  generated_at: '2026-03-01T10:00:00Z',
  site: {
    site_id: id,
    url: site.url,
    name: 'Mina Room',
    artist_name: 'Mina',
    default_lang: 'ko',
    country: 'KR',
    socials: ['x'],
    social_links: [{ key: 'x', url: 'https://x.com/mina' }],
  },
  albums,
  tracks,
});

describe('registration', () => {
  it('gives an id to a site that proves its address, and the same id again', async () => {
    const first = await post('/sites/auto', application());
    expect(first).toMatchObject({
      status: 200,
      json: { ok: true, site_id: expect.stringMatching(/^s_[a-z0-9]{4,20}$/) },
    });
    expect(site.calls('/.well-known/tavrin/verify')[0]!.query['c']).toMatch(/^[\w-]{8,128}$/);
    // The second registration sends the same secret, and it is the secret by which the service
    // finds the site again.
    expect(await register()).toBe(first.json.site_id);
    expect(service.sites).toHaveLength(1);
  });

  it.each([
    ['the address proves another secret', { site_secret: OTHER }, 422, 'err.site.verify_failed'],
    ['nobody answers there', { url: 'http://127.0.0.1:1' }, 422, 'err.site.offline'],
    ['the address has a query', { url: 'https://mina.example/?a' }, 400, 'err.site.url_invalid'],
    ['plain http outside this computer', { url: 'http://mina.example' }, 400, 'err.site.url_invalid'],
    ['the secret is short', { site_secret: 'abc' }, 400, 'err.request.invalid'],
    ['the name is missing', { name: undefined }, 400, 'err.request.invalid'],
  ])('refuses when %s', async (_why, changes, status, code) => {
    expect(await post('/sites/auto', application(changes))).toMatchObject({ status, json: { error: { code } } });
    // A refusal must leave no half-registered site behind, whether it came before or after the
    // call to the address.
    expect(service.sites).toHaveLength(0);
  });

  it('keeps ids and song numbers over a restart', async () => {
    // The service from `beforeEach` keeps no data in `folder`, so it makes room for one that does.
    await service.close();
    service = await startService({ data: folder });
    const id = await register();
    site.catalog = catalog(id, [track('t_1')]);
    await post('/ping', { site_id: id }, SECRET);
    await service.gathered();
    const number = service.snapshot().tracks[0]!.id;
    await service.close();
    // Members' passwords are in it.
    expect(statSync(join(folder, 'service.json')).mode & 0o077).toBe(0);
    // No ping follows this start: the song with its old number has to come from the stored data
    // alone.
    service = await startService({ data: folder });
    expect(service.snapshot().tracks.map((one) => one.id)).toEqual([number]);
    // Registering again after the restart finds the stored site by its secret instead of making a
    // second one.
    expect(await register()).toBe(id);
  });
});

describe('catalogs', () => {
  it('brings the songs of a site into the snapshot after its ping', async () => {
    const id = await register();
    const before = service.snapshot().hash;
    const album = { id: 'a_1', title: 'Neon', artist: 'Mina', cover_url: null, published_at: '2026-03-01T10:00:00Z' };
    const songs = [track('t_1', { langs: ['ko'], lyrics_url: `${site.url}/l/t_1` }), track('t_2')];
    // The album names t_2 before t_1 while the catalog lists them the other way round, so the
    // check of `tr` below shows that the album's own order is kept.
    site.catalog = catalog(id, songs, [{ ...album, track_ids: ['t_2', 't_1'] }]);
    expect((await post('/ping', { site_id: id }, SECRET)).status).toBe(200);
    await service.gathered();
    const { tracks, sites, albums, hash } = service.snapshot();
    expect(hash).not.toBe(before);
    // `toEqual` also fails on extra fields, so this is the complete record of a song with no likes
    // and no place. `f` is the publishing time in seconds: 2026-03-01T10:00:00Z is 1772359200.
    expect(tracks[0]).toEqual({
      id: expect.any(Number),
      t: 'Neon Rain',
      a: 'Mina',
      s: sites[0]!.id,
      g: ['citypop'],
      l: ['ko'],
      d: 187,
      f: 1772359200,
      u: `${site.url}/a/t_1`,
      ly: `${site.url}/l/t_1`,
    });
    expect(sites[0]).toMatchObject({ n: 'Mina Room', p: id, cc: 'KR', sns: ['x'], sl: { x: 'https://x.com/mina' } });
    expect(albums[0]).toMatchObject({ t: 'Neon', tr: [tracks[1]!.id, tracks[0]!.id] });
  });

  it('fetches prompts when their version is new, and drops the songs of a closed site', async () => {
    const id = await register();
    const open = catalog(id, [track('t_1')]);
    site.catalog = { ...open, site: { ...open.site, prompts_v: '360ff4a0' } };
    const ping = async () => {
      await post('/ping', { site_id: id }, SECRET);
      await service.gathered();
    };
    await ping();
    await ping();
    expect(service.sites[0]!.prompts).toEqual({ t_1: 'lofi, rain' });
    // Two requests are one for the index and one for the single part that one song needs. Both
    // belong to the first ping; the second finds the version unchanged and asks for nothing.
    expect(site.calls('POST /api/tvr/prompts')).toHaveLength(2);
    // With 410 the site says that it is closed. The songs leave the snapshot although the service
    // still has the site.
    site.answer('/.well-known/tavrin/catalog.json', { status: 410 });
    await ping();
    expect(service.snapshot().tracks).toEqual([]);
  });

  it.each([
    ['a stranger', 'nobody', SECRET, 404, 'err.site.not_found'],
    ['a wrong secret', undefined, OTHER, 401, 'err.auth.invalid_secret'],
  ])('refuses the ping of %s', async (_who, id, secret, status, code) => {
    const known = await register();
    // An `undefined` id in the table stands for the registered site, whose id isn't known before
    // the test runs.
    expect(await post('/ping', { site_id: id ?? known }, secret)).toMatchObject({ status, json: { error: { code } } });
    // A refused ping must not make the service call the site.
    expect(site.calls('/.well-known/tavrin/catalog.json')).toHaveLength(0);
  });

  it('keeps the songs it has when a catalog is wrong, and says why', async () => {
    const id = await register();
    site.catalog = catalog(id, [track('t_1')]);
    await post('/ping', { site_id: id }, SECRET);
    await service.gathered();
    const wrong: [object, string][] = [
      [catalog('s_other', [track('t_1')]), 'site.site_id'],
      [catalog(id, [track('t_1', { audio_url: 'https://elsewhere.example/a/t_1' })]), 'track t_1: audio_url'],
      [catalog(id, [track('t_1'), track('t_1')]), 'track t_1: twice'],
      [{ ...catalog(id, []), schema: '1.2' }, 'schema'],
    ];
    // Each wrong catalog is waited for before the next one is set. Pings sent during a fetch are
    // joined into one more fetch, and then fewer than four reasons would be noted.
    for (const [document] of wrong) {
      site.catalog = document;
      await post('/ping', { site_id: id }, SECRET);
      await service.gathered();
    }
    expect(service.refused.map((one) => one.reason)).toEqual(wrong.map(([, reason]) => reason));
    // The one song left is from the first, valid catalog: a refused document replaces nothing.
    expect(service.snapshot().tracks).toHaveLength(1);
  });
});

describe('an address of its own', () => {
  const handle = async (id: string, query = '') => {
    const headers = { authorization: `Bearer ${SECRET}` };
    return (await fetch(`${service.api}/sites/${id}/handle${query}`, { headers })).json() as Promise<object>;
  };

  it('checks and gives a handle, and lets it rest after a change', async () => {
    const id = await register();
    // The second column is the reason against the wish, and `null` means free. 'mi' is below the 3
    // characters needed, and 'mi--na' has two hyphens in a row.
    for (const [wish, code] of [
      ['mina', null],
      ['mi', 'handle.err.format'],
      ['mi--na', 'handle.err.format'],
      ['admin', 'handle.err.reserved'],
    ])
      expect(await handle(id, `?h=${wish}`)).toMatchObject({ check: { handle: wish, free: !code, code } });
    expect((await post(`/sites/${id}/handle`, { handle: 'Mina' }, SECRET)).json).toMatchObject({
      ok: true,
      live: true,
    });
    expect(await handle(id)).toMatchObject({ handle: 'mina', url: expect.stringMatching(/^https:\/\/mina\./) });
    // The first handle starts no waiting time, so this first change passes. It starts the 30 days,
    // and the next change gets 429.
    expect((await post(`/sites/${id}/handle`, { handle: 'mina-park' }, SECRET)).status).toBe(200);
    expect((await post(`/sites/${id}/handle`, { handle: 'mina-room' }, SECRET)).status).toBe(429);
  });

  it.each([
    ['the public address', (path: string) => `/sub/mina${path}`, 'https://mina.tavrin.com', 'service.test'],
    ['an address of this computer', (path: string) => path, 'http://mina.localhost:27210', 'mina.localhost:27210'],
  ])('hands visitors on to the site from %s', async (_what, path, visited, host) => {
    const id = await register();
    await post(`/sites/${id}/handle`, { handle: 'mina' }, SECRET);
    site.answer('PUT /api/look', { json: { ok: true }, headers: { 'set-cookie': ['a=1', 'b=2'] } });
    // These bytes are not valid UTF-8, so they would arrive changed if the body were turned into
    // text anywhere on the way.
    const picture = Buffer.from([0xff, 0xd8, 0x00, 0x80]);
    const headers = { host, origin: visited, referer: `${visited}/admin/?x`, cookie: 'c=3', 'x-tvr-color': 'ff8800' };
    const [status, cookies] = await new Promise<unknown[]>((resolve, reject) => {
      // `request` connects to the local port while the `host` header names another address, and
      // that difference is what the test is about.
      const options = {
        port: service.port,
        host: '127.0.0.1',
        method: 'PUT',
        path: path('/api/look?q=a%20b'),
        headers,
      };
      const call = request(options, (answer) => resolve([answer.statusCode, answer.headers['set-cookie']]));
      call.on('error', reject).end(picture);
    });
    expect([status, cookies]).toEqual([200, ['a=1', 'b=2']]);
    // Origin and referer must name the site's own address when they arrive, the referer with its
    // path and query kept. The visited host is told in `x-forwarded-host`, which is the public
    // name in both cases. Query, cookie and bytes pass as they were sent.
    expect(site.calls('PUT /api/look')[0]).toMatchObject({
      search: '?q=a%20b',
      headers: {
        origin: site.url,
        referer: `${site.url}/admin/?x`,
        cookie: 'c=3',
        'x-tvr-color': 'ff8800',
        'x-forwarded-host': 'mina.tavrin.com',
      },
      bytes: picture,
    });
  });

  it('moves a site only to an address where it answers', async () => {
    const id = await register();
    // It answers with the other secret at first, so the service reaches the address but gets the
    // wrong proof.
    const elsewhere = await startSite(OTHER);
    const move = () => post(`/sites/${id}/url`, { url: elsewhere.url }, SECRET);
    expect(await move()).toMatchObject({ status: 422, json: { error: { code: 'err.site.verify_failed' } } });
    elsewhere.secret = SECRET;
    expect(await move()).toMatchObject({ status: 200, json: { changed: true } });
    // The site is already at this address, so the same request succeeds without a change.
    expect(await move()).toMatchObject({ status: 200, json: { changed: false } });
    await elsewhere.close();
  });
});

it('tells the artist how often the songs were heard', async () => {
  const id = await register();
  site.catalog = catalog(id, [track('t_1'), track('t_2')]);
  await post('/ping', { site_id: id }, SECRET);
  await service.gathered();
  // Index 1 is t_2, so every count below must be on the second song and t_1 must stay at zero.
  const heard = service.snapshot().tracks[1]!.id;
  const play = { track_id: heard, played_seconds: 31, ago: 0, source: 'album' };
  const batch = { device_id: 'pc-12345678', plays: [], likes: [{ track_id: heard, liked: true }] };
  // A first batch without plays fetches the session that the second one sends along. The like goes
  // out in both batches and still counts once.
  const { session } = (await post('/plays/batch', batch)).json as { session?: string };
  await post('/plays/batch', { ...batch, session, plays: [play, play] });
  // The rank is read from the charts in the snapshot, so a new one is needed after the plays. No
  // charts were given, which puts the only played song at place 1.
  service.publish();
  const answer = await fetch(`${service.api}/sites/${id}/stats?days=90`, {
    headers: { authorization: `Bearer ${SECRET}` },
  });
  expect(await answer.json()).toMatchObject({
    schema: 'site-stats-1',
    days: [{ plays: 2, valid: 2 }],
    tracks: [
      { id: 't_1', plays7: 0, chart_rank: null, likes: 0 },
      { id: 't_2', plays7: 2, valid7: 2, chart_rank: 1, likes: 1 },
    ],
  });
  expect(service.snapshot().charts).toMatchObject({ global: [heard], mv: { global: ['n'] } });
});

it('counts the likes that visitors give on the site', async () => {
  const id = await register();
  site.catalog = catalog(id, [track('t_1')]);
  await post('/ping', { site_id: id }, SECRET);
  await service.gathered();
  const like = async (changes: object) => {
    // The body goes out without a JSON content type, so `fetch` labels it as plain text, and the
    // service has to read it all the same.
    const body = JSON.stringify({ site: id, key: 't_1', device_id: 'visitor-0001', liked: true, ...changes });
    const answer = await fetch(`${service.api}/likes`, { method: 'POST', body });
    expect(answer.headers.get('access-control-allow-origin')).toBe('*');
    return answer.json();
  };
  expect(await like({})).toEqual({ ok: true, likes: 1 });
  expect(await like({ device_id: 'visitor-0002' })).toEqual({ ok: true, likes: 2 });
  // The first visitor takes the like back: 2 less 1 leaves 1, the like of the second visitor.
  expect(await like({ liked: false })).toEqual({ ok: true, likes: 1 });
  // The catalog has only t_1, so a like for t_2 finds no song.
  expect(await like({ key: 't_2' })).toMatchObject({ ok: false });
});

it('announces the newest package of the artist site', async () => {
  const packages = mkdtempSync(join(tmpdir(), 'packages-'));
  // Sorted as text, 3.9.0 would be the newest, since '9' comes after '7'. Compared as numbers, 70
  // is more than 9.
  for (const v of ['3.9.0', '3.70.0']) {
    writeFileSync(join(packages, `tvr-site-${v}.json`), JSON.stringify({ v, url: 'https://elsewhere.example/' }));
    writeFileSync(join(packages, `tvr-site-${v}.zip`), `archive ${v}`);
  }
  const own = await startService({ packages });
  const { site_pkg } = own.snapshot();
  // The address in the package's own JSON is not used: the service announces its own, from which
  // the archive can then be fetched.
  expect(site_pkg).toEqual({ v: '3.70.0', url: `${own.url}/app/tvr-site-3.70.0.zip` });
  expect(await (await fetch(site_pkg!.url)).text()).toBe('archive 3.70.0');
  await own.close();
  rmSync(packages, { recursive: true });
});

it('asks only unconfirmed members to confirm their email', async () => {
  const id = await register();
  const verify = async (body: object) => (await post(`/sites/${id}/owner-verify`, body, SECRET)).json;
  expect(await verify({})).toEqual({ ok: true, member: false });
  // The site registered with a capital M in the address, so the member is found only if case
  // doesn't matter.
  const member = service.addMember({ email: 'mina@example.com', verified: false });
  expect(await verify({ send: true })).toMatchObject({
    member: true,
    verified: false,
    sent: true,
    email: member.email,
  });
  // `addMember` hands out the record that the service itself reads, so this assignment confirms
  // the member without a request.
  member.verified = true;
  expect(await verify({})).toMatchObject({ member: true, verified: true });
});

it('publishes extra fields once there are any', async () => {
  const read = (headers = {}) => fetch(`${service.api}/fields.json`, { headers });
  expect((await read()).status).toBe(404);
  service.documents.fields = { schema: 'fields-1', version: 7, fields: [] };
  const first = await read();
  expect(await first.json()).toMatchObject({ version: 7 });
  // The tag of the first answer, sent back unchanged, spares the document.
  expect((await read({ 'if-none-match': first.headers.get('etag')! })).status).toBe(304);
});

it('signs commands as the sites expect them', () => {
  // Fixed results pin the way of signing: a change to it would pass wherever both ends share
  // `proofOf`, but not here.
  expect(proofOf(SECRET, 'abcdefgh')).toBe('94786110bdaa5548996f1d4bdf17cbd50da396e95148e8990e683def91ae5cde');
  expect(commandToken({ id: 'site_42', secret: SECRET }, 'close', { e: 1_800_000_000 })).toBe(
    'eyJzIjoic2l0ZV80MiIsImEiOiJjbG9zZSIsImUiOjE4MDAwMDAwMDB9.ffb59ed041d1b4f33e4573560e6a2d94aab6a6262341d4fb659dc2faf4173a33',
  );
});
