/// <reference types="node" />
// An artist's way in the running player: from no site to one with an address, to a second one, and into their content and
// their admin screen.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { tone } from '../../../../local/mp3.ts';
import { addSong } from '../../../../local/site/seed.ts';
import type { Page } from '../../../../shell/driver.ts';
import { ANN, type Artist, artistAtWork, OLD } from '../../testing/artist.ts';
import { listen, stored } from '../../testing/program.ts';

// The waits below last up to a minute each, and a single test makes several of them.
vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });

const TOKEN = 'k'.repeat(40);
const PATIENT = { timeout: 60_000, interval: 30 };

/**
 * One player and one service serve all the tests, which build on each other in this order: the
 * second needs the site made by the first, and the last needs both channels.
 */
let artist: Artist;
let page: Page;
let says: Artist['says'];

beforeAll(async () => {
  artist = await artistAtWork();
  await artist.start();
  // Taken after start has finished, because the tests use this page throughout.
  ({ page, says } = artist);
});
// If artistAtWork itself fails there is nothing to close, hence the question mark.
afterAll(() => artist?.close());

/**
 * Selects what the field holds before typing, so that the new value replaces the old one.
 * Otherwise "ann" would be added to the address that had followed from the name.
 */
async function write(selector: string, value: string) {
  await page.waitFor(selector);
  await page.evaluate((selector) => document.querySelector<HTMLInputElement>(selector)!.select(), selector);
  await page.type(selector, value);
}

test('the first site', async () => {
  const { service, cloudflare } = artist;
  await artist.signIn();
  await page.click('#menu [data-open=studio]');
  await page.click('#center [data-open=sitemake]');
  await says('#center h1', 'Make my artist site');
  await write('#sm-token', TOKEN);
  await write('#sm-name', 'Wind Song');
  // Nobody has written an address yet: it follows from the name, where "Wind Song" becomes
  // "wind-song".
  await says('#sm-h-st', '✓ wind-song.tavrin.com is free to use.');
  // Nine keystrokes make one request, because each of them restarts the wait before the check.
  expect(service.calls('GET /api/v1/me/handle')).toHaveLength(1);
  // From here on the address is the artist's own and no longer follows the name.
  await write('#sm-h', 'ann');
  await says('#sm-h-st', "This is already your personal channel's address. Please choose another one.");
  // Filled in from the signed-in member without any typing.
  expect(await page.evaluate(() => document.querySelector<HTMLInputElement>('#sm-email')!.value)).toBe(ANN.email);
  await write('#sm-pw', ANN.password);
  await page.click('#sm-age');
  // Everything but the address is in order, so the address is what stops this press. The password
  // stays in the form, since it is only cleared once a creation really starts; the second press
  // needs it.
  await page.click('[data-sm=make]');
  await says('#toast', 'Please choose an address you can use.');
  // There is no wait for the check here: the press finds that the latest answer was about "ann"
  // and asks again at once.
  await write('#sm-h', 'wind-song');
  await page.click('[data-sm=make]');

  await page.waitFor('.making');
  expect(await page.evaluate(() => document.querySelectorAll('.making li').length)).toBe(9);
  await says('.made h2', 'Your site is ready!');
  // The address and the sentence stand in one element with nothing between them, which is why the
  // pattern joins them.
  await says('.made .own-addr', /^wind-song\.tavrin\.comYour channel is open at this address\.$/);
  const { buckets, scripts } = cloudflare.space();
  const { versions, crons } = scripts.get('tvr-sites')!;
  expect([buckets, versions[0]!.vars, crons.length]).toMatchObject([
    ['tvr-sites'],
    { TVR_MULTI: '1', TVR_INSTALL: 'pc' },
    1,
  ]);
  const version = await fetch(`${cloudflare.deployed.url}/api/version`);
  expect(await version.json()).toEqual({ version: OLD, multi: true, via: 'pc' });
  const all = await artist.written();
  // The second argument is the message of a failure, so it shows which of the three was found.
  for (const secret of [TOKEN, ANN.password, 'tvr_s=']) expect(all.includes(secret), secret).toBe(false);
  await page.click('#menu [data-open=studio]');
  await says('#center', 'Wind Song');
});

test('a second channel, for which a name and an address are enough', async () => {
  // Compared at the end of the test: a second channel has to come about without one more request
  // to Cloudflare.
  const asked = artist.cloudflare.requests.length;
  await page.click('#center [data-open=sitemake]');
  await says('#center h1', 'New artist channel');
  await write('#smq-name', 'Café Blue');
  await says('#smq-h-st', '✓ cafe-blue.tavrin.com is free to use.');
  await write('#smq-h', 'a--b');
  await says('#smq-h-st', 'Use 3–30 lowercase letters');
  // Taken by the site of the first test.
  await write('#smq-h', 'wind-song');
  await says('#smq-h-st', 'Someone is already using this address. Please choose another one.');
  await write('#smq-h', 'cafe-blue');
  // Needed again, because a finished creation takes the consent back along with the fields.
  await page.click('#sm-age');
  await page.click('[data-sm=quick]');
  await says('.made h2', 'Your new channel is ready!');
  await page.click('#menu [data-open=studio]');
  // The pattern also fixes the order, with the new channel above the older one. The next test
  // relies on it when it opens the last entry as Wind Song.
  await says('#center', /Café Blue[\s\S]*Wind Song/);
  expect(artist.cloudflare.requests).toHaveLength(asked);
});

test('a channel shows and plays what its site has', async () => {
  const { service, dataDir } = artist;
  const client = await artist.admin('wind-song');
  // Forty seconds of a sine: 440 · π · t is 2π · 220 · t, a tone of 220 Hz at a fifth of full
  // loudness.
  const sound = tone(40, (time) => 0.2 * Math.sin(440 * Math.PI * time));
  for (const title of ['First', 'Second']) await addSong(client, { title, duration: 40 }, sound);
  // Both songs have to be in the service's catalog before the next line makes its ping fail.
  await vi.waitFor(() => expect(service.snapshot().tracks).toHaveLength(2), PATIENT);
  // With the ping refused, the third song is on the site but not in the catalog. The channel must
  // list it all the same, without a like button.
  service.answer('POST /api/v1/ping', { status: 503 });
  await addSong(client, { title: 'Third', duration: 40 }, sound);
  await page.click('#menu [data-open=settings]');
  await page.click('[data-act=snap-now]');
  await says('#toast', 'The song list has been updated.');
  await page.waitFor('#center:not([aria-busy])');
  await page.click('#menu [data-open=studio]');
  await page.click('#center .set:last-child [data-open=chan]');
  await says('#center h1', 'Wind Song');
  await says('#center .meta', '3 songs · 0 albums');
  const rows = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('section:last-child .trow[data-id]')].map((row) => [
        row.querySelector('b')!.textContent,
        !!row.querySelector('[data-like]'),
      ]),
    );
  // The new catalog comes to the page a little later than to the program.
  await vi.waitFor(async () => {
    // Sorted, since this is about which songs are there and not about their order.
    expect((await rows()).sort()).toEqual([
      ['First', true],
      ['Second', true],
      ['Third', false],
    ]);
  }, PATIENT);

  // The song from outside the catalog is played first. Only the play of the second may be in the
  // outbox: toMatchObject wants arrays of equal length, so an extra entry for "Third" would fail.
  for (const title of ['Third', 'First']) {
    await page.evaluate((title) => {
      const rows = [...document.querySelectorAll<HTMLElement>('section:last-child .trow[data-id]')];
      const row = rows.find((row) => row.querySelector('b')!.textContent === title);
      row!.querySelector<HTMLElement>('.pic')!.click();
    }, title);
    await listen(page, 33);
  }
  const first = service.snapshot().tracks.find(({ t }) => t === 'First')!;
  await vi.waitFor(() => {
    expect(stored(dataDir, 'outbox.json').plays).toMatchObject([{ track_id: first.id, source: 'other' }]);
  }, PATIENT);
  await page.click('#b-play');
});

test('the admin screen opens without a password, each channel in a window of its own', async () => {
  const { player } = artist;
  for (const name of ['Café Blue', 'Wind Song']) {
    await page.click('#menu [data-open=studio]');
    await page.evaluate((name) => {
      const row = [...document.querySelectorAll<HTMLElement>('.chan-row')].find((row) =>
        row.textContent.includes(name),
      );
      row!.querySelector<HTMLElement>('[data-chadmin]')!.click();
    }, name);
    await page.click('dialog [data-dlg=yes]');
    // Waiting for each window before opening the next settles their order, on which the expected
    // names below depend.
    await artist.window(({ title }) => title === name);
  }
  // Leaves out the first window, the player's own.
  const windows = (await player.windows()).slice(1);
  const names = () =>
    Promise.all(
      windows.map(({ id }) =>
        player.pageOf(id).evaluate(async () => {
          // Asked from inside the window with a relative address, so each window answers for its
          // own site. The name is missing as long as the state holds no site, and the waiting
          // below tries again.
          const answer = await fetch('/api/admin/state');
          return ((await answer.json()) as { site?: { name: string } }).site?.name;
        }),
      ),
    );
  await vi.waitFor(async () => expect(await names()).toEqual(['Café Blue', 'Wind Song']), PATIENT);
});
