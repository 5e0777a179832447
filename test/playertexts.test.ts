// Every screen of the player in the languages that need the most room.
import { expect, test } from 'vitest';
import { demoCatalog, openPage } from '../app/src/renderer/testing/harness.ts';
import { LANGUAGES, LEAST, misfits, textsOf, WIDE } from './misfits.ts';

/**
 * Opens the player once per language, goes through its menu, an artist, a search and the panels
 * behind four buttons, and collects the texts that don't fit at two window sizes. The languages
 * run concurrently and share this one catalog, while each has its own player, page and list of
 * faults.
 */
const snapshot = demoCatalog(150);

test.concurrent.each(LANGUAGES)('%s', async (lang) => {
  const player = await openPage({
    snapshot,
    settings: { lang },
    bridge: { 'account.me': () => ({ member: { id: 1, name: 'Mia', email: 'mia@example.com' } }) },
    // Only texts matter.
    reducedMotion: true,
    files: { 'https://art.test/': 'no pictures' },
  });
  const { page } = player;
  const texts = textsOf(lang, ['src/renderer/texts', 'src/renderer/texts/games']);
  const faults: string[] = [];
  const look = async (screen: string) => {
    // The screen's name goes into each fault, since the list is compared only at the end.
    faults.push(...(await misfits(page, screen, texts, [WIDE, LEAST])));
  };
  for (const entry of await page.locator('#menu button:visible').all()) {
    await entry.click();
    await look((await entry.textContent())!);
  }
  await page.click('#btn-home');
  await page.locator('#center [data-open="artist"]').first().click();
  await look('artist');
  await page.fill('#q', 'rain');
  await page.locator('#center .trow[data-id] .pic').first().click();
  await look('search');
  for (const button of ['#b-queue', '#b-lyrics', '#np-add', '#acct button']) {
    await page.locator(button).first().click();
    await look(button);
    await page.keyboard.press('Escape');
  }
  // Comes before the comparison, so the player is closed even when there are faults.
  await player.close();
  expect(faults).toEqual([]);
});
