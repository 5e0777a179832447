/*
 * Drives the screens for new songs and for artists in a browser page that runs on small made-up
 * catalogs. A test opens a catalog, reaches a screen through the menu or `stage.go`, presses
 * chips, tabs and buttons, and compares the texts on the page with what the records should give.
 * Some steps also read the program's own state through `catalog.S`, such as the play queue and the
 * length of the navigation list. The first two tests share one catalog, so a change to its counts
 * or languages moves the numbers in both.
 */
import { expect, test } from 'vitest';
import { type CatalogStage, openCatalog, small, songs } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';
import ja from '../texts/ja.json' with { type: 'json' };

declare const catalog: CatalogPage;

/**
 * Album 1 is Korean by its only song, album 2 by its own `l` although its song is Japanese. Album
 * 3 has two songs of either language and goes to Japanese, which is met first.
 */
const japanese = small({
  sites: [{ id: 1 }],
  tracks: [...songs(250, 1, { l: ['ja'] }), ...songs(3, 900, { l: ['ko', 'en'] })],
  albums: [
    { id: 1, tr: [900] },
    { id: 2, tr: [1], l: 'ko' },
    { id: 3, tr: [1, 900, 2, 901] },
  ],
});
/**
 * `ariaRowCount` includes the header row, hence the minus one. The button's text is missing from
 * the result once no songs remain.
 */
const rows = async (stage: CatalogStage) => [
  // A long list says how long it is, and draws what is near the window.
  await stage.page
    .locator('#center .tracks')
    .evaluate((table) =>
      table.ariaRowCount ? Number(table.ariaRowCount) - 1 : table.querySelectorAll('[data-row]').length,
    ),
  ...(await stage.texts('.more')),
];
const choose = ({ page }: CatalogStage, name: string) =>
  page.locator('#center').getByRole('button', { name, exact: true }).click();

test('new songs of a language, a hundred at a time', async () => {
  const stage = await openCatalog(japanese);
  const { page } = stage;
  await page.locator('#menu').getByRole('button', { name: 'New' }).click();
  expect(await stage.texts('.chip')).toEqual(['All languages', 'English', 'Korean', 'Japanese']);
  // Nothing is chosen yet, so English applies. The three songs have it only as their second
  // language, which is enough for songs but not for albums.
  expect(await rows(stage)).toEqual([3]);
  await choose(stage, 'Korean');
  expect(await stage.texts('.card b')).toEqual(['Album 2', 'Album 1']);
  await choose(stage, 'Japanese');
  expect(await stage.texts('.card b')).toEqual(['Album 3']);
  expect(await rows(stage)).toEqual([100, 'Show 100 more']);

  // The list grows in place, and who pressed the button with a key goes on at the first new song.
  await page.locator('.more button').scrollIntoViewIfNeeded();
  const top = () => page.evaluate(() => document.getElementById('center')!.scrollTop);
  const before = await top();
  await page.locator('.more button').press('Enter');
  expect([await rows(stage), await top()]).toEqual([[200, 'Show 50 more'], before]);
  // Rows count from 0, so 100 is the 101st song, the first that the press added.
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset['row'])).toBe('100');
  await page.locator('.more button').click();
  expect(await rows(stage)).toEqual([250]);
  // Chips and the button for more change the current entry; added entries would make this longer.
  expect(await page.evaluate(() => catalog.S.nav.length)).toBe(2);
  await stage.close();
});

test('the buttons play the whole language, and the choice outlives the program', async () => {
  const stage = await openCatalog(japanese);
  const { page } = stage;
  const play = async () => {
    await choose(stage, 'Play new songs');
    return page.evaluate(() => [catalog.S.queue.length, catalog.S.queue[0], catalog.S.ctx?.kind]);
  };
  await stage.go({ name: 'newsongs' });
  await choose(stage, 'Japanese');
  // The queue gets all 250 songs although 100 are drawn, and starts with the newest.
  expect(await play()).toEqual([250, 250, 'list']);
  await page.click('#b-queue');
  expect(await page.locator('#side .mini').count()).toBe(40);
  await choose(stage, 'Korean');
  expect(await play()).toEqual([3, 902, 'list']);
  await choose(stage, 'Japanese');
  await page.reload();
  await page.locator('#menu').getByRole('button', { name: 'New' }).click();
  expect(await rows(stage)).toEqual([100, 'Show 100 more']);
  await stage.close();
});

test('a language without songs says so', async () => {
  const stage = await openCatalog(small({ tracks: songs(3, 1, { l: ['ko'] }) }), { settings: { lang: 'ja' } });
  await stage.go({ name: 'newsongs' });
  // The user's own language stays on offer without any songs, and the play button is left out.
  expect(await stage.texts('.chip.on, .empty, .play')).toEqual(['日本語', ja['new.lang_empty']]);
  await stage.close();
});

test('artists by songs, by plays and by age, in one country or all', async () => {
  const stage = await openCatalog(
    small({
      sites: [
        { id: 1, n: 'Zoe', cc: 'kr' },
        { id: 2, n: 'Ada', cc: 'DE' },
        { id: 3, n: 'Bo', cc: 'de' },
        { id: 4, n: 'Silent' },
      ],
      tracks: [
        // One song in two versions, a jingle, and two that only share a title.
        { id: 1, s: 1, t: 'Rain', d: 180, f: 50 },
        { id: 2, s: 1, t: 'rain', d: 181, f: 60 },
        { id: 3, s: 1, d: 45, f: 70 },
        { id: 4, s: 2, t: 'Rain', d: 180, f: 40 },
        { id: 5, s: 2, t: 'Rain', d: 190, f: 90 },
        { id: 6, s: 3, f: 80 },
        { id: 7, s: 77, f: 99 },
      ],
      artists_top: [3, 99, 1],
    }),
  );
  const { page } = stage;
  const list = () => stage.texts('.rank, .card b');
  const press = (name: string) => choose(stage, name);

  await stage.go({ name: 'artists' });
  // Zoe's two versions of Rain differ by one second and count once, and her 45 seconds are too
  // short. Ada's two differ by ten and count twice. Bo and Zoe tie and go by name.
  expect(await list()).toEqual(['1Ada Germany2 songs', '2Bo Germany1 song', '3Zoe South Korea1 song'].map(joined));
  await press('Most played');
  expect(await list()).toEqual(['1Bo Germany', '2Zoe South Korea'].map(joined));
  await press('New');
  // The earliest song decides: Bo 80, Zoe 50, Ada 40. Ada's later song at 90 doesn't help her.
  expect(await list()).toEqual(['Bo', 'Zoe', 'Ada']);
  await press('South Korea');
  expect([await list(), await stage.texts('h1')]).toEqual([['Zoe'], ['Artists · South Korea']]);
  await press('Most songs');
  // Places are counted within the country, so Zoe is first here and third among all.
  expect(await list()).toEqual([joined('1Zoe South Korea1 song')]);
  expect(await page.evaluate(() => catalog.S.nav.length)).toBe(2);
  await stage.go({ name: 'artists', cc: 'FR' });
  expect(await stage.texts('.empty')).toEqual(['No artists here yet.']);

  await stage.push('onSnapshot', small({ sites: [{ id: 1 }], tracks: songs(1, 1) }));
  await stage.go({ name: 'artists', tab: 'played' });
  // Without `artists_top` the tab for plays is not offered, even when the view asks for it.
  expect(await stage.texts('.seg button, .seg .on')).toEqual(['Most songs', 'New']);
  await stage.close();
});

/** A row's texts stand side by side without a space between them. */
function joined(text: string): string {
  return text.replace(/ (?=Germany|South)/, '');
}
