/*
 * Drives the player in a browser against one test site that is opened once and shared by the whole
 * run. The tests click, drag and press keys as a visitor would, then read the result back from the
 * player bar's title, time and notice. Those in the concurrent group leave the site as it is, so
 * they can overlap with a page apiece. The two after the group change things for everyone, one by
 * cutting the connection and one by deleting songs, so they run by themselves and in this order.
 * Playback is real, which is why most checks poll instead of reading once.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { addAlbum, expectOk } from '../../../../../local/site/seed.ts';
import { leaveTab } from '../../../../../local/tabs.ts';
import type {} from '../shared/tvr.ts';
import { openTestSite, soon, type TestSite } from '../testing/testsite.ts';

/**
 * This and the next text are compared whole with what the page shows, so a change of wording in
 * the English texts has to be made here too.
 */
const PLAYING_FROM = 'Playing this song and every song after it';
const UNAVAILABLE = 'This track is not available right now. Skipping.';
/** The songs' own. */
const BYTES_A_SECOND = 32_000;

// Songs take their time, and more than one test runs at once.
vi.setConfig({ testTimeout: 180_000 });

/**
 * Stays undefined if opening the site fails, which is why closing it below asks first.
 */
let site: TestSite;

// The tests count on 25 songs: a list shows 10, then 20 after one "Load more", and the last queue
// index is 24. The albums reuse the first three songs and add none.
beforeAll(async () => {
  const songs = Array.from({ length: 25 }, (_, i) => ({ title: `Song ${i + 1}` }));
  site = await openTestSite(songs, async (artist, ids) => {
    const some = [...ids.values()].slice(0, 3);
    for (let i = 1; i <= 5; i++) await addAlbum(artist, some, { title: `Album ${i}` });
  });
});
afterAll(() => site?.close());
// A cut made by one test would otherwise still hold for the next. It does no harm among the
// concurrent tests, as none of them cuts the line.
afterEach(() => site.line.mend());

/** All songs, with the first ones in sight. The moving bars have tests of their own, and keep a processor busy. */
async function openSongs(options: Parameters<TestSite['open']>[1] = {}): Promise<Page> {
  // The caller's options come last, so a test can override the reduced motion.
  const page = await site.open('/songs', { reducedMotion: 'reduce', ...options });
  await page.waitForSelector('body[data-tvr-view]');
  // Notices vanish again, so a test that looked later could miss one. The observer notes them as
  // they appear and leaves out the empty text that clears them. It has to be in place before the
  // first click.
  await page.evaluate(() => {
    const place = document.querySelector('.tvr-player-notice')!;
    const said: string[] = [];
    new MutationObserver(() => place.textContent && said.push(place.textContent)).observe(place, { childList: true });
    Object.assign(window, { said });
  });
  return page;
}
/** All notices so far: each goes by itself. */
const said = (page: Page) => page.evaluate(() => (window as unknown as { said: string[] }).said);
const titles = (page: Page) => page.locator('.tvr-track-title').allTextContents();
const current = (page: Page) => page.locator('.tvr-player-title').textContent();
const notice = (page: Page) => page.locator('.tvr-player-notice').textContent();
/**
 * Without the exact match, "Play" would also find "Open player", and "Mute" would also find
 * "Unmute".
 */
const bar = (page: Page, name: string) => page.locator('#tvr-player').getByRole('button', { name, exact: true });
const seek = (page: Page) => page.locator('#tvr-player').getByRole('slider', { name: 'Seek' });
const isFocused = (place: Locator) => place.evaluate((element) => element === document.activeElement);
/**
 * Takes the part before the slash: "1:05 / 3:20" gives 1 * 60 + 5 = 65.
 */
const seconds = async (page: Page) => {
  const [minutes, rest] = (await page.locator('.tvr-player-time').textContent())!.split(' / ')[0]!.split(':');
  return Number(minutes) * 60 + Number(rest);
};
/** Until the song has come so far. */
const heard = (page: Page, from: number) => soon(() => seconds(page)).toBeGreaterThanOrEqual(from);

// Most of their time goes by in listening.
describe.concurrent('on its way', () => {
  test('listening to a site while moving about in it', async () => {
    const page = await openSongs();
    const rows = page.locator('.tvr-track');
    // Without scrolling there, which would load the next songs by itself.
    const loadMore = () => page.getByRole('button', { name: 'Load more' }).dispatchEvent('click');
    // The locator is evaluated anew at each use, so the same one counts 20 rows after loading
    // more.
    expect(await rows.count()).toBe(10);
    expect(await page.title()).toBe('All tracks | My Music');

    // Starting at index 2 matters further down, where the number of presses on "Next" is reckoned
    // from it.
    const third = (await titles(page))[2];
    await rows.nth(2).click();
    expect(await page.locator('#tvr-player').isVisible()).toBe(true);
    expect(await current(page)).toBe(third);
    expect(await said(page)).toEqual([PLAYING_FROM]);

    await loadMore();
    expect(await rows.count()).toBe(20);
    // The button that was pressed may be gone or moved, so the focus belongs on the first of the
    // new rows, index 10.
    expect(await isFocused(rows.nth(10).locator('.tvr-play'))).toBe(true);

    await heard(page, 1);
    const asked: string[] = [];
    // Listening starts once the song is under way, so the list holds what the change of view
    // itself asks for.
    page.on('request', (request) => {
      const { origin, pathname } = new URL(request.url());
      if (origin === site.line.url) asked.push(pathname);
    });
    await page.getByRole('link', { name: 'Albums' }).first().click();
    expect(new URL(page.url()).pathname).toBe('/albums');
    // The next song may have begun meanwhile.
    const before = await seconds(page);
    await soon(async () => (await seconds(page)) !== before).toBe(true);
    // A path outside these prefixes, such as /albums, would mean that the browser had loaded a
    // whole new document, and that would have ended the music.
    expect(asked.filter((path) => !/^\/(a|c|i|_app)\//.test(path))).toEqual([]);

    // Read from the page's data, since the albums view need not list the songs.
    const all = await page.evaluate(() => TVR.data!.tracks.map(({ title }) => title));
    // From index 2, 22 steps lead to 24, the last song.
    for (let i = 0; i < 22; i++) await bar(page, 'Next').dispatchEvent('click');
    expect(await current(page)).toBe(all[24]);
    // Index 25 has no song, so the queue stops and nothing is current. The bar isn't drawn anew
    // for that and keeps the last title.
    await bar(page, 'Next').click();
    expect(await current(page)).toBe(all[24]);
    // With nothing current, toggling starts the whole list from its beginning.
    await bar(page, 'Play').click();
    expect(await current(page)).toBe(all[0]);
    await leaveTab(page);
  });

  test('without a network the player waits for it', async () => {
    // The clock has to be installed before the page's own scripts run, or their timers would
    // escape it.
    const page = await openSongs({ prepare: (opened) => opened.clock.install() });
    const first = (await titles(page))[0];
    await page.context().setOffline(true);
    // Jumps an hour ahead and stops there. From here on the page's timers fire only when the test
    // runs the clock.
    await page.clock.pauseAt(Date.now() + 3_600_000);
    await page.locator('.tvr-track').first().click();
    // A minute is ample for the 1.2 seconds after which an unavailable song is skipped. Title and
    // empty notice show that a missing network isn't taken for a missing song.
    await page.clock.runFor(60_000);
    expect(await current(page)).toBe(first);
    expect(await notice(page)).toBe('');
    const isBusy = () => page.locator('#tvr-player').getAttribute('aria-busy');
    expect(await isBusy()).toBe('true');

    // No timer can run now.
    await page.context().setOffline(false);
    // The page's clock still stands, so the return of the network itself has to set the song
    // going, not a timed retry.
    await heard(page, 1);
    expect(await current(page)).toBe(first);
    expect(await isBusy()).toBe('false');
    await leaveTab(page);
  });

  test('a song that was paused while the network was gone stays paused', async () => {
    const page = await openSongs({ prepare: async (opened) => void (await keepSounds(opened)) });
    await page.context().setOffline(true);
    await page.locator('.tvr-track').first().click();
    // Looks at the first audio element the page made, which keepSounds has recorded.
    const failed = () =>
      page.evaluate(() => (window as unknown as { sounds: HTMLAudioElement[] }).sounds[0]!.error !== null);
    await soon(failed).toBe(true);
    // The song is asked for once more, and the visitor is quicker than the answer.
    await page.evaluate(() => {
      // The event is made by hand while the page is still offline, so this new attempt fails as
      // well. Both lines run in one go, and no answer can come in between them.
      dispatchEvent(new Event('online'));
      document.querySelector<HTMLElement>('#tvr-player .tvr-toggle')!.click();
    });
    await soon(failed).toBe(true);
    await page.context().setOffline(false);
    await page.evaluate(() => dispatchEvent(new Event('online')));
    // The button is named "Pause" while a song plays or waits, so one named "Play" shows that the
    // network's return didn't override the visitor.
    expect(await bar(page, 'Play').count()).toBe(1);
    await bar(page, 'Play').click();
    await heard(page, 1);
    await leaveTab(page);
  });

  test('places in a song, and the media keys', async () => {
    const page = await openSongs({
      async prepare(opened) {
        // The test can't press real media keys, so it catches the handlers as the player registers
        // them. The script has to run before the player is set up.
        await opened.addInitScript(() => {
          const keys: Record<string, () => void> = {};
          MediaSession.prototype.setActionHandler = (key, run) => Object.assign(keys, { [key]: run });
          Object.assign(window, { keys });
        });
      },
    });
    const press = (key: string) =>
      page.evaluate((name) => (window as unknown as { keys: Record<string, () => void> }).keys[name]!(), key);
    const names = await titles(page);
    const rows = page.locator('.tvr-track');
    await rows.nth(0).click();
    // There is nothing before index 0, so the first song stays current, whether it is started over
    // or simply left alone.
    await bar(page, 'Previous').click();
    expect(await current(page)).toBe(names[0]);

    await rows.nth(7).click();
    await heard(page, 1);
    // 500 of the slider's 1000 steps is the middle of the song. Filling it fires both input and
    // change, as a finished drag does.
    await seek(page).fill('500');
    await heard(page, 15);
    // Past three seconds "Previous" returns to the start of the same song, so the time drops while
    // the title stays.
    await bar(page, 'Previous').click();
    expect(await seconds(page)).toBeLessThan(15);
    expect(await current(page)).toBe(names[7]);

    await heard(page, 1);
    await seek(page).fill('500');
    await heard(page, 15);
    // A press on the song that plays pauses it and never starts it anew.
    await rows.nth(7).click();
    await bar(page, 'Play').waitFor();
    const paused = await seconds(page);
    // The browser's own step would be a thousandth of the song. Exactly five seconds shows that
    // the player handles the key itself, and being paused keeps the time from drifting.
    await seek(page).press('ArrowRight');
    expect(await seconds(page)).toBe(paused + 5);
    await seek(page).press('ArrowLeft');
    expect(await seconds(page)).toBe(paused);
    await press('play');
    await heard(page, 16);
    expect(await page.evaluate(() => navigator.mediaSession.metadata!.title)).toBe(names[7]);
    // Unlike the button in the bar, this key goes back a song even when the current one is well
    // past three seconds.
    await press('previoustrack');
    expect(await current(page)).toBe(names[6]);
    await press('nexttrack');
    expect(await current(page)).toBe(names[7]);

    // By itself the next song follows.
    await heard(page, 1);
    // At 99 percent the end is close, so the test needn't sit through the song.
    await seek(page).fill('990');
    await soon(() => current(page)).toBe(names[8]);
    await leaveTab(page);
  });

  test('the menu of a song puts it behind the current one', async () => {
    const page = await openSongs();
    const names = await titles(page);
    const choose = async (row: number, entry: string) => {
      await page.locator('.tvr-track').nth(row).locator('[data-more]').click();
      await page.getByRole('menuitem', { name: entry }).click();
    };
    await page.locator('.tvr-track').nth(0).click();
    await choose(4, 'Play next');
    expect(await said(page)).toContain('Plays next');
    expect(await isFocused(page.locator('.tvr-track').nth(4).locator('[data-more]'))).toBe(true);
    const heardNames = [];
    for (let i = 0; i < 5; i++) {
      await bar(page, 'Next').click();
      heardNames.push(await current(page));
    }
    // Song 4 moves up from its later place and isn't heard twice: 0, 1, 2, 3, 4, 5 becomes 0, 4,
    // 1, 2, 3, 5.
    expect(heardNames).toEqual([4, 1, 2, 3, 5].map((i) => names[i]));

    const more = page.locator('.tvr-track').nth(2).locator('[data-more]');
    await more.click();
    await page.keyboard.press('ArrowUp');
    expect(await isFocused(page.getByRole('menuitem', { name: 'Song page' }))).toBe(true);
    await page.keyboard.press('Escape');
    expect(await page.getByRole('menu').count()).toBe(0);
    expect(await isFocused(more)).toBe(true);
    await choose(2, 'Song page');
    expect(await page.locator('h1').last().textContent()).toBe(names[2]);
    await leaveTab(page);
  });

  test('the volume is remembered', async () => {
    const page = await openSongs();
    const slider = page.locator('#tvr-player').getByRole('slider', { name: 'Volume' });
    await page.locator('.tvr-track').first().click();
    expect(await slider.inputValue()).toBe('100');
    await slider.fill('35');
    // A reload drops what the scripts held in memory, so 35 can only come back from storage.
    await page.reload();
    await page.locator('.tvr-track').first().click();
    expect(await slider.inputValue()).toBe('35');
    await bar(page, 'Mute').click();
    expect(await slider.inputValue()).toBe('0');
    // Unmuting returns to the last volume above zero, not to full.
    await bar(page, 'Unmute').click();
    expect(await slider.inputValue()).toBe('35');
    await leaveTab(page);
  });

  test('the player in full on a phone', async () => {
    const page = await openSongs({ phone: true });
    const full = page.getByRole('dialog', { name: 'Now playing' });
    const art = bar(page, 'Open player');
    await page.locator('.tvr-track').first().tap();
    await art.tap();
    await full.waitFor();
    expect(await full.locator('.tvr-fp-title').textContent()).toBe((await titles(page))[0]);
    await soon(() => isFocused(full.getByRole('button', { name: 'Close player' }))).toBe(true);

    // A tap can't express a pull, so the touches are sent to the browser one by one.
    const touch = await page.context().newCDPSession(page);
    const pull = async (from: { x: number; y: number }, by: number) => {
      const at = (y: number) => ({ touchPoints: [{ x: from.x, y }] });
      await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', ...at(from.y) });
      await touch.send('Input.dispatchTouchEvent', { type: 'touchMove', ...at(from.y + by) });
      await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    };
    const isOpen = () => full.evaluate((element) => element.classList.contains('is-open'));
    // A top edge at 0 means that the sliding in is over. Pulling or measuring earlier would work
    // with places that are still moving.
    const hasComeUp = () => soon(async () => (await full.boundingBox())?.y).toBe(0);
    await hasComeUp();
    const slider = (await full.getByRole('slider').boundingBox())!;
    // Pulls of 90 and, further down, 91 pixels stand on either side of the limit: the first
    // springs back and the second closes.
    await pull({ x: 200, y: 200 }, 90);
    await hasComeUp();
    // This one is well beyond the limit but starts on the slider, where a drag is meant for the
    // song and mustn't close the player.
    await pull({ x: slider.x + 20, y: slider.y + slider.height / 2 }, 150);
    expect(await isOpen()).toBe(true);
    await pull({ x: 200, y: 200 }, 91);
    await full.waitFor({ state: 'hidden' });
    expect(await isFocused(art)).toBe(true);

    await page.setViewportSize({ width: 1000, height: 700 });
    await art.click();
    // Search by role passes over hidden elements, so zero means not shown. The element itself
    // stays in the document.
    expect(await full.count()).toBe(0);
    await leaveTab(page);
  });
});

/** Makes the page's audio elements known to the test. */
const keepSounds = (page: Page) =>
  page.addInitScript(() => {
    const sounds: HTMLAudioElement[] = [];
    const Real = Audio;
    // Extends the real class, so the elements play as usual and are merely noted. It passes no
    // arguments on: a source given to the constructor would be lost.
    window.Audio = class extends Real {
      constructor() {
        super();
        sounds.push(this);
      }
    };
    Object.assign(window, { sounds });
  });
/** How much of the song there is to hear (0 nothing, 2 the present moment, 4 enough to play on), and up to where. */
const sound = (page: Page) =>
  page.evaluate(() => {
    const [{ readyState, buffered, duration }] = (window as unknown as { sounds: [HTMLAudioElement] }).sounds;
    // With nothing buffered, asking for the end of a range would throw, so the share is 0 then.
    return { ready: readyState, share: buffered.length > 0 ? buffered.end(buffered.length - 1) / duration : 0 };
  });
const ready = async (page: Page) => (await sound(page)).ready;

test('a broken connection: the song goes on where it stopped', async () => {
  const page = await openSongs({
    async prepare(opened) {
      await keepSounds(opened);
      await opened.clock.install();
    },
  });
  // Lets 18 * 32,000 = 576,000 bytes through, about 18 seconds of song, and then breaks off.
  site.line.cutAfter(18 * BYTES_A_SECOND);
  await page.locator('.tvr-track').first().click();
  await heard(page, 1);
  // Nobody needs to hear it all up to the break.
  await seek(page).fill(String(Math.floor((await sound(page)).share * 1000) - 50));
  // State 2 means that the present moment is there but nothing after it: playback has used up what
  // arrived before the break.
  await soon(() => ready(page)).toBe(2);
  const broken = await seconds(page);
  expect(broken).toBeGreaterThan(3);

  // The handle keeps the array alive in the page, where it goes on filling until the test fetches
  // it at the end.
  const shown = await page.evaluateHandle(() => {
    const place = document.querySelector('.tvr-player-time')!;
    const times: string[] = [];
    new MutationObserver(() => times.push(place.textContent)).observe(place, { childList: true });
    return times;
  });
  // The first try finds nobody there.
  await page.clock.runFor(30_000);
  // Having less than the present moment shows that the player has let go of the old sound and
  // tried anew.
  await soon(() => ready(page)).toBeLessThan(2);
  site.line.mend();
  await page.clock.runFor(30_000);
  await heard(page, broken + 2);
  const times = await shown.jsonValue();
  // The times shown may not jump back, say to 0:00, during the new attempts. Sorting them as text
  // works while the minutes have one digit.
  expect(times).toEqual(times.toSorted());
  await leaveTab(page);
});

// The last one, since it takes songs away.
test('songs that have gone are skipped, but not for ever', async () => {
  // Index 3 stays between the two gaps. It plays, and that sets the count of failures back to
  // zero.
  const gone = [1, 2, 4, 5, 6];
  const page = await openSongs();
  const names = (await titles(page)).slice(0, 10);
  for (const i of gone) expectOk(await site.artist.ask('DELETE', `/api/admin/tracks/${site.songs.get(names[i]!)}`));
  const stops = () => soon(() => bar(page, 'Play').count()).toBe(1);

  await page.locator('.tvr-track').nth(1).click();
  // Looks through the notices so far, since the one on display is cleared as soon as song 3
  // starts.
  await soon(() => said(page)).toContain(UNAVAILABLE);
  await soon(() => current(page)).toBe(names[3]);
  await heard(page, 1);
  expect(await notice(page)).toBe('');

  // The two before don't count any more.
  await bar(page, 'Next').click();
  // Songs 4, 5 and 6 fail in a row, and the third failure ends the queue with its notice still
  // showing. Had 1 and 2 still counted, it would have stopped at 4.
  await stops();
  expect([await current(page), await notice(page)]).toEqual([names[6], UNAVAILABLE]);
  await leaveTab(page);
});
