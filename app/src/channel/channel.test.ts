/*
 * Asks the chAdmin and channelPage handlers by way of a shell double, with a double of the service
 * in place of the network. Both modules are loaded anew for each test, so the memo of pages starts
 * empty. Sessions come from a double that knows channel 7 alone and notes in `sessions` whether a
 * renewal was wanted. A test sets service.answer, asks, and then looks at the answer and at what
 * was sent.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Call, Reply } from '../testing/doubles.ts';
import type { ChannelPage } from './bridge.ts';

/**
 * Hoisted, because the mock factories below need these doubles before the ordinary imports have
 * run.
 */
const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  process.env['TVR_BASE'] = 'https://tavrin.test';
  return { electron: shellDouble(() => '/nowhere'), service: serviceDouble(), sessions: [] as boolean[] };
});
vi.mock('electron', () => world.electron);
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));
vi.mock('../account/channels.ts', () => ({
  // The session's text shows which of the two was used, so a service double can refuse 'old' and
  // accept 'new'.
  async chSession(id: number, force: boolean) {
    if (id !== 7) throw new Error('login');
    world.sessions.push(force);
    return { base: 'https://mia.example/s/wind/', session: force ? 'new' : 'old', exp: 0 };
  },
}));
const { service, sessions } = world;
const ask = world.electron.ask as (name: string, ...args: unknown[]) => Promise<unknown>;

// The modules register their handlers while they load, so they have to be imported again after
// each reset.
beforeEach(async () => {
  await import('./admin.ts');
  await import('./page.ts');
});
afterEach(() => {
  vi.useRealTimers();
  vi.resetModules();
  // Both arrays are emptied in place, as the doubles go on writing to the same ones.
  service.calls.length = sessions.length = 0;
});

describe('the way to the admin API', () => {
  test.each([
    ['get', 'api/admin/state'],
    ['GET', '/api/admin/state'],
    ['GET', 'api/auth/status'],
    ['GET', 'api/admin/../auth/status'],
    ['GET', 'api/admin/x/..'],
    ['GET', 'api/admin/state#x'],
    ['GET', 'api/admin/a%2e'],
  ])('takes no %s %s', async (method, path) => {
    // The error alone could also come from a later step; the empty list of calls shows that the
    // request was stopped before it was sent.
    expect(await ask('chAdmin', 7, method, path)).toEqual({ ok: false, error: 'bad' });
    expect(service.calls).toEqual([]);
  });

  test('renews the session once', async () => {
    service.answer = ({ options }) =>
      options.headers!['X-Tvr-Session'] === 'new' ? { body: { ok: true, etag: 'a' } } : { status: 401 };
    const answer = await ask('chAdmin', 7, 'PATCH', 'api/admin/tracks/t_1?defer=1', { title: 'A' });
    expect(answer).toEqual({ ok: true, etag: 'a', _base: 'https://mia.example/s/wind/' });
    // First the session at hand, then a forced renewal, and no third try.
    expect(sessions).toEqual([false, true]);
    // The second request must carry the whole path, with its query, and the body again.
    const [, { url, body }] = service.calls as [Call, Call];
    expect([url, body]).toEqual(['https://mia.example/s/wind/api/admin/tracks/t_1?defer=1', { title: 'A' }]);
  });

  test.each<[string, Reply, object]>([
    [
      'a code with its parameters',
      { status: 409, body: { ok: false, error: { code: 'err.conflict', params: { n: 1 } }, last: 5 } },
      { error: 'err.conflict', params: { n: 1 }, last: 5 },
    ],
    ['a plain text', { body: { ok: false, error: 'busy' } }, { error: 'busy' }],
    ['no JSON', { body: '<html>' }, { error: 'http 200' }],
    ['a second 401', { status: 401, body: { error: { code: 'err.auth.required' } } }, { error: 'err.auth.required' }],
  ])('hands on %s', async (_what, reply, failure) => {
    // The same reply comes to every request, so in the last row the renewed session gets a 401 as
    // well, and its code is handed on.
    service.answer = () => reply;
    expect(await ask('chAdmin', 7, 'GET', 'api/admin/state')).toEqual({ ok: false, ...failure });
  });

  test('says who must log in', async () => {
    // chSession throws before any request, and the handler turns that into an answer.
    expect(await ask('chAdmin', 8, 'GET', 'api/admin/state')).toEqual({ ok: false, error: 'login' });
  });
});

describe("a site's page", () => {
  // Uneven on purpose: a genre that is no text and a track without an id are dropped, the album's
  // number becomes '3', its picture comes from `cover_url`, the menu falls back from the empty
  // `sub` to `main`, and missing socials give an empty list.
  const data = {
    site: { name: 'Wind Song', artist_name: 'Ann', description: '' },
    tracks: [{ id: 't_1', title: 'First', duration: 60, img: '/i/t_1?v=1', po: 2, genres: ['pop', 5] }, { title: 'x' }],
    albums: [{ id: 3, title: 'All', cover_url: '/c/3', track_ids: ['t_1'] }],
    menus: [{ id: 'm', label: '', main: 'pop', sub: '' }],
  };
  // findData() looks for this script tag letter by letter, so the order of its attributes matters.
  // The `&amp;` must come out as a plain `&`.
  const pageOf = (json: string) =>
    `<img class="tvr-profile" src="/p?v=1&amp;s=2"><script type="application/json" id="tvr-data">${json}</script>`;
  const open = (url: string, force = false) => ask('channelPage', url, force) as Promise<ChannelPage>;

  test.each([
    ['https://wind.tavrin.com', 'https://wind.tavrin.com/', 'text/html,application/json'],
    // Browsers are sent on from here to an address that several sites share.
    ['https://x.workers.dev/s/wind', 'https://x.workers.dev/s/wind/', 'application/json'],
  ])('at %s gives its songs and pictures', async (url, base, accept) => {
    service.answer = () => ({ body: pageOf(JSON.stringify(data)) });
    const page = await open(url);
    expect(service.calls[0]).toMatchObject({ url: base, options: { headers: { Accept: accept } } });
    // At the shared address '/p' loses its leading slash and becomes '/s/wind/p'; otherwise it
    // would point to the root of the host, outside the site.
    expect(page).toMatchObject({ ok: true, base, profile: `${base}p?v=1&s=2` });
    const { tracks, albums, menus, socials } = page.data;
    expect(tracks).toMatchObject([{ id: 't_1', img: `${base}i/t_1?v=1`, place: 2, genres: ['pop'] }]);
    expect(albums).toMatchObject([{ id: '3', cover: `${base}c/3`, track_ids: ['t_1'] }]);
    expect([menus, socials]).toEqual([[{ id: 'm', label: '', genre: 'pop' }], []]);
  });

  test('is asked for once in ten minutes, and again on demand', async () => {
    // Only the date is faked, so waiting for promises works as usual.
    vi.useFakeTimers({ toFake: ['Date'] });
    service.answer = () => ({ body: pageOf(JSON.stringify(data)) });
    const asked = async (force?: boolean) => {
      await open('https://wind.tavrin.com/', force);
      return service.calls.length;
    };
    // Loaded, remembered, forced, remembered: the forced page replaces the one in the memo, so the
    // last question costs nothing.
    expect([await asked(), await asked(), await asked(true), await asked()]).toEqual([1, 1, 2, 2]);
    // A page that is exactly ten minutes old no longer counts.
    vi.setSystemTime(Date.now() + 10 * 60_000);
    expect(await asked()).toBe(3);
  });

  test('may keep its data in a file', async () => {
    // This tag has no `type` and so isn't taken for data in the page. Its path is resolved against
    // the site and fetched with a second request.
    service.answer = ({ url }) =>
      url.endsWith('/data.json') ? { body: data } : { body: '<script id="tvr-data" data-src="/data.json"></script>' };
    expect(await open('https://wind.tavrin.com/')).toMatchObject({ data: { name: 'Wind Song' } });
  });

  // The page with tracks but no albums isn't a site's, hence 'no_data'. 'too long' is reworded as
  // 'too big', while a timeout keeps its own text.
  test.each<[string, string, Reply | Error]>([
    ['url', 'http://wind.tavrin.com/', {}],
    ['http 404', 'https://wind.tavrin.com/', { status: 404 }],
    ['no_data', 'https://wind.tavrin.com/', { body: '<html>' }],
    ['no_data', 'https://wind.tavrin.com/', { body: pageOf('{"tracks":[]}') }],
    ['too big', 'https://wind.tavrin.com/', new Error('too long')],
    ['timeout', 'https://wind.tavrin.com/', new Error('timeout')],
  ])('fails with "%s"', async (error, url, reply) => {
    service.answer = () => (reply instanceof Error ? Promise.reject(reply) : reply);
    expect(await open(url)).toEqual({ ok: false, error });
    const calls = service.calls.length;
    await open(url);
    // Failures aren't remembered, so asking again doubles the requests: from 1 to 2, or from 0 to
    // 0 where the address itself is refused.
    expect(service.calls.length).toBe(calls * 2);
  });
});
