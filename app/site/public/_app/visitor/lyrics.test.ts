/*
 * Checks how subtitles are turned into plain lines, first by calling `srtText` alone, then through
 * the lyrics window of a real page. One test site is opened for the whole file and both browser
 * tests ask it for their own page. Within the window test the order of steps matters: lyrics
 * fetched early on are remembered by the page, and later steps rely on which songs are known by
 * then. The phone test is about the browser's history instead.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { leaveTab } from '../../../../../local/tabs.ts';
import { openTestSite, soon, type TestSite } from '../testing/testsite.ts';
import { srtText } from './lyrics.ts';

const HELLO =
  '1\n00:00:01,000 --> 00:00:02,000\nHello <i>world</i>\n\n2\n00:00:02,000 --> 00:00:04,000\n{\\an8}Again\n';

// A line is dropped as a number only if it holds nothing but digits, so "99 boats" stays. Braces
// count as a mark only with a backslash after the opening one, so "{la}" stays too. For a million
// "<" the pattern runs to the line's end once, finds no ">" and puts the whole match back.
test.each([
  ['two numbered subtitles with marks', HELLO, 'Hello world\nAgain'],
  ['a Windows file with a byte-order mark', `\uFEFF${HELLO.replaceAll('\n', '\r\n')}`, 'Hello world\nAgain'],
  ['a line sung twice', `${HELLO}\n3\n00:00:05,000 --> 00:00:06,000\nAgain`, 'Hello world\nAgain\nAgain'],
  [
    'figures within the words, and braces that are no marks',
    '1\n00:00:01,000 --> 00:00:02,000\n99 boats\n{la}',
    '99 boats\n{la}',
  ],
  // Whoever looked for the end of each would not be done today.
  ['marks without an end', '<'.repeat(1e6), '<'.repeat(1e6)],
  ['a million blanks', `${' '.repeat(1e6)}la`, 'la'],
  ['times alone', '1\n00:00:01,000 --> 00:00:02,000\n<b></b>\n', ''],
])('lyrics without their times: %s', (_, srt, text) => {
  expect(srtText(srt)).toBe(text);
});

let site: TestSite;
beforeAll(async () => {
  // Without its tags the only line of words is empty, so `srtText` gives an empty string and the
  // window shows a message instead.
  const empty = '1\n00:00:01,000 --> 00:00:02,000\n<b></b>\n';
  site = await openTestSite([
    { title: 'One', seconds: 1, lyrics: HELLO },
    { title: 'Two & <b>more</b>', seconds: 1, lyrics: HELLO.replace('Hello', 'Goodbye & "more"') },
    { title: 'Empty', seconds: 1, lyrics: empty },
    { title: 'Long', lyrics: HELLO },
  ]);
});
// `site` is still undefined if opening it failed.
afterAll(() => site?.close());

test('the window with a song’s lyrics', async () => {
  const page = await site.open('/songs');
  const button = (title: string) => page.getByRole('button', { name: `Lyrics of ${title}`, exact: true });
  const dialog = page.getByRole('dialog');
  const text = dialog.locator('.tvr-lyrics-text');
  const fetched = () => site.line.asked.filter((one) => one.startsWith('GET /l/')).length;
  // Sends the event straight to the button, which an open window may be covering; a real click
  // would wait for the button to be reachable.
  const open = (title: string) => button(title).dispatchEvent('click');

  await button('One').click();
  await soon(() => text.textContent()).toBe('Hello world\nAgain');
  expect(await dialog.getByRole('heading').textContent()).toBe('Lyrics · One');
  // Nothing behind the window can be reached.
  await page.keyboard.press('Shift+Tab');
  expect(await page.evaluate(() => document.activeElement?.closest('main, header, .tvr-bar, .tvr-footer'))).toBeNull();
  await page.keyboard.press('Escape');
  expect(await dialog.count()).toBe(0);
  expect(await button('One').evaluate((element) => element === document.activeElement)).toBe(true);
  await button('One').click();
  // Read without waiting: the second opening finds the text in `lyricsTexts` and draws it at once.
  // The single request counted next confirms it.
  expect(await text.textContent()).toBe('Hello world\nAgain');
  expect(fetched()).toBe(1);
  await page.mouse.click(5, 5);
  expect(await dialog.count()).toBe(0);

  await open('Empty');
  await soon(() => text.textContent()).toBe('The lyrics file has no text.');

  // What can't be fetched is asked for again the next time.
  await page.context().setOffline(true);
  // This song must not have been opened before, or its remembered text would appear even offline.
  // The failed fetch throws before anything is stored, so a later opening asks again.
  await open('Two & <b>more</b>');
  await soon(() => text.textContent()).toBe('Could not load the lyrics. Try again later.');
  await page.context().setOffline(false);

  // The answer for a song that isn't shown any more changes nothing.
  let answer = () => {};
  // The function given to the promise runs at once, so `answer` already releases the held request
  // when the route below is set.
  const held = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/l/**', async (route) => {
    await held;
    await route.continue();
  });
  const answered = page.waitForResponse('**/l/**');
  await open('Two & <b>more</b>');
  expect(await text.textContent()).toBe('Loading lyrics…');
  // "One" is known and replaces the paragraph that "Two" was waiting to fill. When the held answer
  // arrives, it is written into an element that has left the page.
  await open('One');
  answer();
  await (await answered).finished();
  expect(await text.textContent()).toBe('Hello world\nAgain');
  await open('Two & <b>more</b>');
  await soon(() => text.textContent()).toBe('Goodbye & "more" world\nAgain');
  expect(await dialog.getByRole('heading').textContent()).toBe('Lyrics · Two & <b>more</b>');
  await leaveTab(page);
});

test('on a phone Back closes what lies over the page first', async () => {
  const page = await site.open('/songs', { phone: true });
  const full = page.getByRole('dialog', { name: 'Now playing' });
  const lyrics = page.getByRole('dialog', { name: 'Lyrics · Long' });
  // Going from the songs to the home page by link puts two steps into the history, `/songs` and
  // then `/`. The last Back of this test counts on that.
  await page.getByRole('link', { name: 'Home' }).first().tap();
  await page.locator('.tvr-track', { hasText: 'Long' }).first().tap();
  const openBoth = async () => {
    await page.locator('#tvr-player').getByRole('button', { name: 'Open player' }).tap();
    await full.getByRole('button', { name: 'Lyrics' }).tap();
    await lyrics.waitFor();
  };
  // The first Back takes away the lyrics alone, the second the player, and the address is still
  // `/` after both.
  await openBoth();
  await page.goBack();
  await lyrics.waitFor({ state: 'hidden' });
  expect(await full.isVisible()).toBe(true);
  await page.goBack();
  await full.waitFor({ state: 'hidden' });
  expect(new URL(page.url()).pathname).toBe('/');

  // Closed by hand, they leave no step behind.
  await openBoth();
  await lyrics.getByRole('button', { name: 'Close' }).tap();
  await full.getByRole('button', { name: 'Close player' }).tap();
  await full.waitFor({ state: 'hidden' });
  // One Back must now leave the home page. Had either window left its step in the history, the
  // address would still be `/`.
  await page.goBack();
  expect(new URL(page.url()).pathname).toBe('/songs');
  await leaveTab(page);
});
