// Lists of thousands of songs and cards: what isn't drawn is there all the same for the listener, the keyboard, the search
// in the page and screen readers.
import { expect, test } from 'vitest';
import { openCatalog, small, songs } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';

declare const catalog: CatalogPage;

const COUNT = 5000;
const all = small({
  sites: [{ id: 1 }],
  tracks: songs(COUNT, 1),
  playlists: songs(1700, 1) as { id: number }[],
});
const ids = all.tracks.map((track) => track.id);

test('a table of 5,000 songs', async () => {
  const stage = await openCatalog(all);
  const { page } = stage;
  const table = page.locator('#center .tracks');
  const row = (id: number) => table.locator(`.trow[data-id="${id}"]`);
  /** Where a row stands in the list by the pixels, whatever is drawn. */
  const placeOf = (id: number) =>
    row(id).evaluate((element) => {
      const first = document.querySelector('#center .trow[data-id="1"]')!;
      return (element.getBoundingClientRect().top - first.getBoundingClientRect().top) / element.clientHeight;
    });
  await stage.go({ name: 'charts', ids, opt: { ctx: 'list:1' } });
  expect(await table.locator('.trow[data-id]').count()).toBeLessThan(100);
  // What stands below the window follows by itself.
  await row(20).waitFor({ state: 'attached' });
  expect(await table.getAttribute('aria-rowcount')).toBe(String(COUNT + 1));
  await row(2).locator('b').click();

  // The search in the page scrolls to the text that it has found; the song of that name stands there.
  await page.evaluate(() => {
    const texts = document.createTreeWalker(document.querySelector('#center .tracks')!, NodeFilter.SHOW_TEXT);
    while (!texts.nextNode()?.textContent?.includes('Song 3456')) if (!texts.currentNode) return;
    const found = document.createRange();
    const at = texts.currentNode.textContent!.indexOf('Song 3456');
    found.setStart(texts.currentNode, at);
    found.setEnd(texts.currentNode, at + 9);
    document.getElementById('center')!.scrollTop += found.getBoundingClientRect().top - innerHeight / 2;
  });
  await row(3456).waitFor();
  expect([await placeOf(3456), await row(3456).getAttribute('aria-rowindex')]).toEqual([3455, '3457']);
  expect(await row(3456).evaluate((element) => element.getBoundingClientRect().top < innerHeight)).toBe(true);
  expect(await row(1700).count()).toBe(0);

  // Dragging the scroll bar through the whole list leaves nothing behind that would slow it down.
  const most = await page.evaluate(async () => {
    const center = document.getElementById('center')!;
    const before = center.scrollTop;
    let rows = 0;
    for (let i = 0; i < 40; i++) {
      center.scrollTop = i * 5000;
      await new Promise(requestAnimationFrame);
      rows = Math.max(rows, center.querySelectorAll('.trow').length);
    }
    center.scrollTop = before;
    return rows;
  });
  expect(most).toBeLessThan(150);
  await row(3456).waitFor();

  // Far down in the list the arrow keys go on from song to song, past everything that was drawn together.
  await row(3456).locator('b').click();
  await row(3456).focus();
  for (let i = 0; i < 40; i++) await page.keyboard.press('ArrowDown');
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset['id'])).toBe('3496');

  // A new catalog leaves the listener where they are: place, focus and selected song.
  const scrolled = () => page.evaluate(() => document.getElementById('center')!.scrollTop);
  const before = await scrolled();
  await stage.push('onSnapshot', { ...all, hash: 'b' });
  expect([await scrolled(), await page.evaluate(() => (document.activeElement as HTMLElement).dataset['id'])]).toEqual([
    before,
    '3496',
  ]);
  expect(
    await table.locator('.sel').evaluateAll((rows) => rows.map((one) => (one as HTMLElement).dataset['id'])),
  ).toEqual(['3456']);

  await page.keyboard.press('Enter');
  expect(await page.evaluate(() => [catalog.S.queue.length, catalog.S.qi, catalog.S.cur])).toEqual([COUNT, 3495, 3496]);
  await stage.go({ name: 'charts', ids, opt: {}, hl: 4800 });
  await expect.poll(() => row(4800).evaluate((one) => one.getBoundingClientRect().top < innerHeight)).toBe(true);
  await stage.close();
});

test('cards in as many columns as there is room for', async () => {
  const stage = await openCatalog(all);
  const { page } = stage;
  await stage.go({ name: 'playlists' });
  const cards = page.locator('#center .card');
  const drawn = await cards.count();
  expect(drawn).toBeLessThan(300);
  const end = () =>
    page.evaluate(() => {
      const center = document.getElementById('center')!;
      center.scrollTop = center.scrollHeight;
      return center.scrollHeight;
    });
  const height = await end();
  await expect.poll(() => cards.last().innerText()).toContain('List 1');
  await page.setViewportSize({ width: 1600, height: 680 });
  await expect.poll(end).toBeLessThan(height * 0.9);
  // Every line is full, however the list was divided before.
  const lines = async () => {
    const tops = await cards.evaluateAll((all) => all.map((card) => Math.round(card.getBoundingClientRect().top)));
    return [...new Set(tops.map((top) => tops.filter((other) => other === top).length))];
  };
  await expect.poll(lines).toEqual([5]);
  await stage.close();
});
