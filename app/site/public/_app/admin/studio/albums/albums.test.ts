// The albums tab in a real browser, on the built site.
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { addAlbum, expectOk } from '../../../../../../../local/site/seed.ts';
import { soon } from '../../../testing/testsite.ts';
import { type AdminSite, notice, type OpenOptions, openAdminSite } from '../../testing/adminsite.ts';
import { faultsOf } from '../../testing/looks.ts';

/**
 * Ten titles against an album of nine, so Song 10 is the one left over. The n-th title belongs to
 * the n-th id in `songs`, which the tests use to turn names into ids.
 */
const titles = Array.from({ length: 10 }, (_, i) => `Song ${i + 1}`);
/**
 * The page builds this sentence from ALB_PUB_MIN and ALB_MAX, so a new limit there has to be
 * followed here.
 */
const RULE = 'To make an album public it needs 10–35 songs.';

let admin: AdminSite;
let songs: string[];
/** The album of each test: nine songs, private. */
let id = '';

// One site serves the whole file. Its songs live on from test to test; the albums are made anew.
beforeAll(async () => {
  admin = await openAdminSite({ songs: titles.map((title) => ({ title })) });
  songs = admin.songs;
});
// `admin` is still unset when opening the site failed, and then there is nothing to close.
afterAll(() => admin?.close());

beforeEach(async () => {
  // Clears what the previous test left, so that selectors such as `.a-desc` find a single row.
  for (const album of await albums()) expectOk(await admin.artist.ask('DELETE', `/api/admin/albums/${album.id}`));
  // Songs 1 to 9, one short of the ten that a public album needs.
  id = await addAlbum(admin.artist, songs.slice(0, 9), { title: 'Night', vis: 'private' });
});
afterEach(() => admin.rest());

type Stored = { id: string; track_ids: string[] } & Record<string, unknown>;
/**
 * Asks the site and not the page, so a check on it proves that a change was really saved.
 */
const albums = async (): Promise<Stored[]> => (await admin.artist.get('/api/admin/state')).json.albums;
const stored = async () => (await albums()).find((album) => album.id === id)!;

async function open(options?: OpenOptions) {
  // The options come last, so a caller's viewport replaces this one.
  const page = await admin.open('#albums', { viewport: { width: 1440, height: 1400 }, ...options });
  const sent: string[] = [];
  // Listens only once the page is open, and skips reads: `sent` holds what the test's own actions
  // change, as method and body.
  page.on('request', (request) => {
    if (request.method() !== 'GET') sent.push(`${request.method()} ${request.postData()}`);
  });
  return { page, sent };
}

async function show(page: Page, tab: string): Promise<void> {
  await page.click(`#tabs [href="#${tab}"]`);
  await page.locator(`#panel[data-tab=${tab}]`).waitFor();
}

const order = (page: Page) => page.locator('.stu-order b').allTextContents();

/** To the place of the other song. */
async function drag(page: Page, title: string, onto: string): Promise<void> {
  // Without `exact`, "Song 1" would find the row of "Song 10" as well.
  const place = async (text: string) =>
    (await page.locator('.stu-order li', { has: page.getByText(text, { exact: true }) }).boundingBox())!;
  // Both places are measured before the button goes down, because the rows shift during the drag.
  const [from, to] = [await place(title), await place(onto)];
  await page.mouse.move(from.x + 60, from.y + 18);
  await page.mouse.down();
  // The pointer goes deep into the row, then back near its top. On the way down, the first move
  // carries the song past the other, and the second rests on the moved song itself, which is
  // skipped. On the way up, the second move puts it before the other. Either way it ends in the
  // other's place.
  await page.mouse.move(to.x + 60, to.y + 30, { steps: 5 });
  await page.mouse.move(to.x + 60, to.y + 6);
  await page.mouse.up();
}

test('an album becomes public with its tenth song, and its songs with it', async () => {
  const { page, sent } = await open();
  const sharing = page.locator('.stu-vis');
  await sharing.click();
  await notice(page, RULE);
  // Nine songs are refused in the page itself; the site is not asked.
  expect(sent).toEqual([]);

  await show(page, 'songs');
  await page.locator('.stu-trk', { hasText: 'Song 10' }).locator('.talb').click();
  await page.click('.stu-pop >> text=Night');
  await notice(page, 'Saved');
  await show(page, 'albums');
  await sharing.click();
  await soon(() => sharing.textContent()).toBe('Public');
  await show(page, 'songs');
  // The songs were private until the album took them along, and the page shows it without being
  // loaded again.
  await soon(() => sharing.allTextContents()).toEqual(Array(10).fill('Public'));
  await sharing.first().click();
  await notice(page, "This song is in an album. Change the album's sharing first.");
  expect(await sharing.first().textContent()).toBe('Public');

  await show(page, 'albums');
  await page.click('[data-act=a-order]');
  await drag(page, 'Song 10', 'Song 1');
  await notice(page, 'Saved');
  // Loading again proves that the order comes from the site. It also closes the sheet, hence the
  // second click.
  await page.reload();
  await page.click('[data-act=a-order]');
  const moved = ['Song 10', ...titles.slice(0, 9)];
  expect(await order(page)).toEqual(moved);
  // A row has two `i` elements, number and duration; the first must count 1 to 10 whatever song
  // stands there.
  expect(await page.locator('.stu-order i:first-of-type').allTextContents()).toEqual(titles.map((_, i) => `${i + 1}`));
  // What visitors see.
  await page.goto(`${admin.site.url}/album/${id}`);
  await soon(() => page.locator('.tvr-track-title').allTextContents()).toEqual(moved);
});

test('two windows that order one album keep what the other did', async () => {
  // Both are opened before either changes anything, so the second still knows the order 1 to 9
  // when it saves.
  const [one, two] = [await open(), await open()];
  for (const { page } of [one, two]) await page.click('[data-act=a-order]');
  await drag(one.page, 'Song 9', 'Song 1');
  await notice(one.page, 'Saved');
  await drag(two.page, 'Song 2', 'Song 8');
  await notice(two.page, 'Saved');
  // The first window leaves 9, 1, 2 … 8. In the second, Song 2 is dropped below Song 8, so it is
  // taken out of the site's order and put back after Song 8. Song 9 stays in front, though this
  // window had it last.
  const expected = [9, 1, 3, 4, 5, 6, 7, 8, 2].map((n) => `Song ${n}`);
  await soon(() => order(two.page)).toEqual(expected);
  expect((await stored()).track_ids).toEqual(expected.map((title) => songs[titles.indexOf(title)]));

  // What was put back where it was changes nothing.
  two.sent.length = 0;
  await drag(two.page, 'Song 3', 'Song 3');
  expect(two.sent).toEqual([]);
});

test('songs are moved by keyboard, and saved when Alt is let go', async () => {
  const { page, sent } = await open();
  await page.click('[data-act=a-order]');
  await page.locator('.stu-order li').first().focus();
  await page.keyboard.down('Alt');
  // Three down and one up take Song 1 from index 0 to 3 and back to 2, with nothing sent while Alt
  // is held.
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowUp');
  expect(sent).toEqual([]);
  await page.keyboard.up('Alt');
  // This press lets go of Alt as well, so it is a second save, from index 2 to 3.
  await page.keyboard.press('Alt+ArrowDown');
  await soon(async () => (await stored()).track_ids.indexOf(songs[0]!)).toBe(3);
  await soon(() => order(page)).toEqual([2, 3, 4, 1, 5, 6, 7, 8, 9].map((n) => `Song ${n}`));
  expect(sent).toHaveLength(2);
  // The focus has to outlast both moves and the redrawing, or the next key would go nowhere.
  expect(await page.locator('li:focus b').textContent()).toBe('Song 1');
});

test('a finger moves a song by its grip, and scrolls the page everywhere else', async () => {
  const { page } = await open({ phone: true });
  await page.click('[data-act=a-order]');
  const touch = await page.context().newCDPSession(page);
  const swipe = async (element: string) => {
    // Measured for each swipe, since the one before may have scrolled the page.
    const { x, y } = (await page.locator(`.stu-order li:first-child ${element}`).boundingBox())!;
    const at = (down: number) => [{ x: x + 8, y: y + 20 + down }];
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0) });
    for (const down of [20, 50, 75]) {
      await touch.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(down) });
    }
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  };
  // Touch outside the grip is not taken as a drag, so the order stays.
  await swipe('b');
  expect(await order(page)).toEqual(titles.slice(0, 9));
  await swipe('.grip');
  await notice(page, 'Saved');
  // 75 pixels down carry Song 1 past two rows.
  expect(await order(page)).toEqual(['Song 2', 'Song 3', 'Song 1', ...titles.slice(3, 9)]);
});

test('name, description and language are saved where they stand', async () => {
  const { page, sent } = await open();
  await page.click('.stu-name');
  await page.keyboard.type('Day');
  await page.keyboard.press('Enter');
  await notice(page, 'Saved');
  await page.fill('.a-desc', '  Ten songs. ');
  // It goes by itself, maybe before this machine has looked.
  const mark = page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        const look = () => document.querySelector('.stu-saved') && resolve();
        new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
      }),
  );
  // The observer was started before this key, because leaving the field is what saves and brings
  // the mark.
  await page.keyboard.press('Tab');
  await mark;
  // Trimmed, this equals what is stored, so it must not appear among the requests below.
  await page.fill('.a-desc', 'Ten songs. ');
  await page.selectOption('.a-lang', 'ko');
  await soon(stored).toMatchObject({ title: 'Day', desc: 'Ten songs.', lang: 'ko' });
  await page.selectOption('.a-lang', '');
  await page.fill('.a-desc', '');
  await page.keyboard.press('Tab');
  await soon(() => sent).toEqual(
    [{ title: 'Day' }, { desc: 'Ten songs.' }, { lang: 'ko' }, { lang: null }, { desc: '' }].map(
      (body) => `PATCH ${JSON.stringify(body)}`,
    ),
  );
  // An emptied description is no longer part of the record at all.
  await soon(async () => (await stored())['desc']).toBe(undefined);

  // Playwright tries the newest matching route first, so a second call replaces the first refusal.
  const refuse = (code: string, params: object) =>
    page.route('**/api/admin/albums/*', (route) => route.fulfill({ status: 422, json: { error: { code, params } } }));
  await refuse('err.album.desc_long', { max: 200 });
  await page.fill('.a-desc', 'Long');
  await page.keyboard.press('Tab');
  await notice(page, 'The album introduction can be up to 200 characters.');
  // A refused text stays in the field, so that the artist can shorten it.
  expect(await page.inputValue('.a-desc')).toBe('Long');
  await refuse('err.request.invalid', { field: 'lang' });
  await page.selectOption('.a-lang', 'en');
  await notice(page, 'Some input is not valid. (lang)');
  // The choice, unlike the text, falls back to what is stored.
  await soon(() => page.inputValue('.a-lang')).toBe('');
});

test('albums are made empty and private, get a cover, and leave their songs behind', async () => {
  // The newest stands first, and the site counts in seconds.
  await admin.site.later(1000);
  const { page, sent } = await open();
  await page.click('[data-act=alb-new]');
  // Enter on an empty name makes no album, which is why a single POST is expected below.
  await page.keyboard.press('Enter');
  await page.click('[data-act=alb-new]');
  await page.keyboard.type(' Day ');
  await page.keyboard.press('Enter');
  await soon(() => page.locator('.stu-name').allTextContents()).toEqual(['Day', 'Night']);
  expect(sent).toEqual(['POST {"title":"Day","track_ids":[],"vis":"private"}']);
  await page.locator('[data-act=a-order]').first().click();
  expect(await page.locator('.stu-order').textContent()).toBe('No songs yet.');

  // Waiting starts before the click, or the event could be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('.stu-cov').first().click();
  const picture = sharp({ create: { width: 900, height: 900, channels: 3, background: '#57a' } });
  await (await chooser).setFiles({ name: 'day.png', mimeType: 'image/png', buffer: await picture.png().toBuffer() });
  await page.click('#imged-save');
  await notice(page, 'Saved');
  const [day] = await albums();
  expect(day).toMatchObject({ has_cover: true, cover_lg_v: expect.stringMatching(/^[0-9a-f]{8}$/) });
  // The sheet of the new album is open here, so its large cover is shown; the next click closes it
  // and brings the small one.
  expect(await page.locator('.stu-cov img').getAttribute('src')).toBe(`/c/${day!.id}?s=l&v=${day!['cover_lg_v']}`);
  await page.locator('[data-act=a-order]').first().click();
  expect(await page.locator('.stu-cov img').getAttribute('src')).toBe(`/c/${day!.id}?v=${day!['cover_v']}`);

  let asked = '';
  // Without a listener Playwright dismisses dialogs, `confirm` would return false and nothing
  // would be deleted.
  page.on('dialog', (dialog) => {
    asked = dialog.message();
    void dialog.accept();
  });
  // The second row is Night, the older album.
  await page.locator('[data-act=a-del]').nth(1).click();
  await soon(() => page.locator('.stu-alb').count()).toBe(1);
  expect(asked).toBe('Delete “Night”?\nSongs stay — they move to “No album”.');
  expect((await admin.artist.get('/api/admin/state')).json.tracks).toHaveLength(10);
});

test.each([false, true])('everything has a name and can be read; phone: %s', async (phone) => {
  const { page } = await open({ phone, viewport: { width: phone ? 390 : 1440, height: 800 } });
  expect(await faultsOf(page)).toEqual([]);
  // Opened by keyboard, then looked over again, because the sheet adds rows, grips and a larger
  // cover.
  await page.locator('[data-act=a-order]').focus();
  await page.keyboard.press('Enter');
  await page.locator('.stu-order').waitFor();
  expect(await faultsOf(page)).toEqual([]);
  const edges = await page
    .locator('#panel > *')
    .evaluateAll((all) => all.map((one) => one.getBoundingClientRect().right));
  // Nothing in the panel may stick out past the right edge of the window.
  expect(Math.max(...edges)).toBeLessThanOrEqual(phone ? 390 : 1440);
});
