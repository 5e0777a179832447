// The admin window with a site in it that means harm.
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Loopback, listen } from '../../../local/service/loopback.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { newFolder } from '../testing/program.ts';

/**
 * The callbacks given to `evaluate` run in the player's page, where `tvr` exists. Here it is a
 * type without a value.
 */
declare const tvr: Bridge;

const PATIENT = { timeout: 60_000, interval: 50 };
const SESSION = `${Math.floor(Date.now() / 1000) + 86_400}.abc`;
const dataDir = newFolder();
let service: Service;
let site: Loopback;
let player: Player;

beforeAll(async () => {
  [service, site] = await Promise.all([
    startService(),
    listen(0, ({ path }) =>
      path === '/api/auth/pass'
        ? { json: { ok: true, session: SESSION } }
        : { headers: { 'content-type': 'text/html' }, body: '<title>Log in to Tavrin</title><p>Admin' },
    ),
  ]);
  // The answer holds the address of the site, which is known once `listen` has resolved, so it
  // can't be prepared any earlier.
  service.answer('POST /api/v1/me/channels/*', { json: { ok: true, url: `${site.url}/admin/#pass=abc` } });
  player = await startPlayer({ dataDir, env: { TVR_BASE: service.url } });
});
afterAll(async () => {
  // The player goes first, so that it no longer uses the servers or the folder when they are taken
  // away. The question marks cover a `beforeAll` that failed halfway.
  await player?.kill();
  await Promise.all([service?.close(), site?.close()]);
  rmSync(dataDir, { recursive: true, force: true });
});

async function signIn(email: string) {
  // The promise is kept and awaited at the end, because the login form that it waits for is filled
  // in below.
  const done = player.page.evaluate(() => tvr.account.login('en'));
  const { id } = await vi.waitUntil(
    async () => (await player.windows()).find(({ url }) => url.includes('/login')),
    PATIENT,
  );
  const page = player.pageOf(id);
  await page.type('[name=email]', email);
  await page.type('[name=password]', 'abc123');
  await page.click('button');
  await done;
}
const adminWindow = async () => (await player.windows()).find(({ url }) => url.startsWith(site.url));
const opened = async () =>
  (await player.records()).flatMap((entry) => (entry.kind === 'open-external' ? [entry.url] : []));

test('its page stays in its window, without the bridge, and loses its login with the member', async () => {
  await signIn('mia@example.com');
  expect(await player.page.evaluate(() => tvr.chAdminOpen(7, 'tracks', { title: 'Wind' }))).toEqual({ ok: true });
  const { id } = await vi.waitUntil(adminWindow, PATIENT);
  const page = player.pageOf(id);
  await page.waitFor('p');
  // `signIn` in window.ts puts the cookie into the channel's store before the window loads, so the
  // first request carries it already. `document.cookie` is empty below all the same, because the
  // cookie is `httpOnly`.
  expect(site.calls('/admin/')[0]!.headers['cookie']).toBe(`tvr_s=${SESSION}`);

  const reach = await page.evaluate(async () => [
    ...['tvr', 'require', 'process'].map((name) => name in globalThis),
    document.cookie,
    (await navigator.permissions.query({ name: 'geolocation' })).state,
    (await navigator.permissions.query({ name: 'notifications' })).state,
  ]);
  expect(reach).toEqual([false, false, false, '', 'denied', 'denied']);
  // Each address is tried as a new window and as a navigation. Two records are expected in all,
  // both of the https address; the other two schemes leave none.
  for (const address of ['file:///etc/hostname', 'tvrfile://song/x', 'https://elsewhere.example/']) {
    await page.evaluate((to) => {
      window.open(to);
      location.href = to;
    }, address);
  }
  await vi.waitFor(async () => expect(await opened()).toHaveLength(2), PATIENT);
  expect(new Set(await opened())).toEqual(new Set(['https://elsewhere.example/']));
  // `slice(1)` leaves out the player's own window. The lengths of the arrays must match too, so a
  // popup would fail here. The title is the one from `chAdminOpen`, not the `<title>` that the
  // site sends.
  expect((await player.windows()).slice(1)).toMatchObject([{ title: 'Wind', url: `${site.url}/admin/#tracks` }]);

  await player.page.evaluate(() => tvr.account.logout());
  // The request goes to the site's own origin and would carry the cookie if the store still had
  // it. The empty `then` keeps the response, which can't be passed out of the page, from being the
  // result.
  await page.evaluate(() => fetch('/after').then(() => {}));
  expect(site.calls('/after')[0]!.headers['cookie']).toBeUndefined();
  expect(await player.page.evaluate(() => tvr.chAdmin(7, 'GET', 'api/admin/state'))).toMatchObject({ error: 'login' });
});
