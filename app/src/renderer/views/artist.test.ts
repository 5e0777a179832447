/*
 * Opens an artist's pages over a small catalog and compares the texts, addresses and navigation
 * they give. The first test walks through the tabs of a full artist and of a nearly empty one; the
 * second presses the same network button before and after the artist signs in. Both read one
 * snapshot, but each opens and closes its own page.
 */
import { expect, test } from 'vitest';
import { openCatalog, small, songs } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';

/**
 * Exists in the page, so it can be used only inside `page.evaluate`.
 */
declare const catalog: CatalogPage;

/**
 * Artist 1 has 23 + 2 songs. Its Instagram address is usable, while X has none and VK a broken
 * one, so those two lead to the artist's own site. The first album's date lies in June, where no
 * time zone changes the year; the second has no date and shows none.
 */
const snapshot = small({
  sites: [
    {
      ...{ id: 1, n: 'Mina', cc: 'kr', p: 'mina_01', u: 'https://mina.example/' },
      ...{ sns: ['x', 'instagram'], sl: { instagram: 'https://photos.example/mina#a', vk: 'not an address' } },
    },
    { id: 2, n: 'New', u: 'ftp://old.example' },
  ],
  tracks: [...songs(23, 1), { id: 50, r: 1 }, { id: 51, lk: 4 }, { id: 60, s: 2 }],
  albums: [
    { id: 1, tr: [1, 2], f: Date.UTC(2024, 5) / 1000 },
    { id: 2, f: 0 },
  ],
});

test('an artist and the tabs', async () => {
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  await stage.go({ name: 'artist', id: 1 });
  expect(await stage.texts('.meta, .artist-bar button, .sec h2, .card .sub, .sec .btn')).toEqual([
    ...['South Korea· 25 songs', 'Visit site', 'Albums', 'Guestbook', 'Links'],
    ...['Popular songs', 'Albums', 'Show all', '2024 · Album', 'Album'],
  ]);
  // Songs 50 and 51 lead by popularity, the rest follow from 23 down, and the cut at ten ends the
  // list at 16.
  expect(await stage.texts('.trow b')).toEqual([50, 51, 23, 22, 21, 20, 19, 18, 17, 16].map((id) => `Song ${id}`));
  const networks = await page
    .locator('.sns.all button')
    .evaluateAll((all) =>
      (all as HTMLElement[]).slice(0, 5).map((one) => [one.title, one.dataset['ext'] ?? one.ariaDisabled]),
    );
  expect(networks).toEqual([
    ['Instagram', 'https://photos.example/mina#a'],
    ['X', 'https://mina.example/#/links/x'],
    ['VK', 'https://mina.example/#/links/vk'],
    ['YouTube · No account linked yet', 'true'],
    ['TikTok · No account linked yet', 'true'],
  ]);
  // Three linked networks and twenty that are not.
  expect(await page.locator('.sns.all button').count()).toBe(23);

  await page.getByRole('button', { name: 'Show all' }).click();
  expect(await stage.texts('h1, [aria-current], .card .sub')).toEqual([
    ...['Mina›Albums', 'Albums', '2024 · Album · 2 songs', 'Album · 0 songs'],
  ]);
  await page.locator('.artist-bar').getByRole('button', { name: 'Links' }).click();
  expect(await stage.texts('.link-row .sub')).toEqual([
    ...['mina.example', 'photos.example/mina#a', 'mina.example#/links/x', 'mina.example#/links/vk'],
  ]);
  await page.getByRole('link', { name: 'Mina' }).click();
  expect(await stage.texts('h1')).toEqual(['Mina']);

  // This artist's ftp address is no web address, so even the row for the own site is left out.
  await stage.go({ name: 'artist', id: 2 });
  expect(await stage.texts('.sec h2')).toEqual(['Popular songs']);
  for (const [tab, empty] of [
    ['Albums', 'No albums yet.'],
    ['Links', 'No links yet.'],
  ]) {
    await page.locator('.artist-bar').getByRole('button', { name: tab! }).click();
    expect(await stage.texts('.empty')).toEqual([empty]);
  }
  await stage.close();
});

test('artists can add what is missing on their own page', async () => {
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  const channel = { id: 8, title: 'Mina', artist: 'Mina', url: '', admin: '', status: 'active', public_id: 'mina_01' };
  await stage.go({ name: 'artist', id: 1 });
  // Playwright waits for an `aria-disabled` button to become enabled; `force` presses it anyway,
  // and no view may be added.
  await page.locator('[title^=TikTok]').click({ force: true });
  expect(await page.evaluate(() => catalog.S.nav.length)).toBe(2);
  // The channel's `public_id` equals `p` of artist 1. Once signed in, the button carries
  // `data-snsmine` and a plain click works.
  await stage.push('account.onChange', { name: 'Mina', likes: [], channels: { artists: [channel] } } as never);
  await page.locator('[title^=TikTok]').click();
  expect(await page.evaluate(() => catalog.S.nav.at(-1))).toMatchObject({
    name: 'studio',
    ch: 8,
    tab: 'site',
    sec: 'basic',
  });
  await stage.close();
});
