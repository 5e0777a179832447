// Every screen in the languages that need the most room: long words, wide letters, high letters.
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type AdminSite, openAdminSite } from '../app/site/public/_app/admin/testing/adminsite.ts';
import { demoCatalog, openPage } from '../app/src/renderer/testing/harness.ts';
import { misfits } from './misfits.ts';

/**
 * Walks through the player and the artist site once per language and gathers the texts that don't
 * fit, at several window sizes. Each test first loads the program's own texts for its language,
 * then opens one screen after another and hands each to `check()`. The faults are collected in a
 * list and compared with an empty one only at the end, so one run names them from all screens.
 */
const LANGUAGES = ['de', 'ru', 'ja', 'th', 'hi'];
const WIDE = { width: 1440, height: 900 };
const LEAST = { width: 980, height: 640 };
const PHONE = { width: 390, height: 844 };

const textsOf = (language: string, folders: string[]) =>
  folders.flatMap((folder) => {
    // Resolved against this module and not the working directory, so the tests can be started from
    // anywhere.
    const file = new URL(`../app/${folder}/${language}.json`, import.meta.url);
    return Object.values<string>(JSON.parse(readFileSync(file, 'utf8')));
  });

/** Misfits of the page as it is, by the sizes of the window. */
async function check(page: Page, screen: string, texts: string[], sizes: (typeof WIDE)[]): Promise<string[]> {
  const faults: string[] = [];
  for (const size of sizes) {
    // The page keeps the last size of the list, and the steps after a check run at that size.
    await page.setViewportSize(size);
    faults.push(...(await misfits(page, texts)).map((fault) => `${screen}, ${size.width} px: ${fault}`));
  }
  return faults;
}

describe('the player', () => {
  test.each(LANGUAGES)('%s', { timeout: 240_000 }, async (lang) => {
    const player = await openPage({
      snapshot: demoCatalog(),
      settings: { lang },
      bridge: { 'account.me': () => ({ member: { id: 1, name: 'Mia', email: 'mia@example.com' } }) },
    });
    const { page } = player;
    const texts = textsOf(lang, ['src/renderer/texts', 'src/renderer/texts/games']);
    const faults: string[] = [];
    const look = async (screen: string) => {
      faults.push(...(await check(page, screen, texts, [WIDE, LEAST])));
    };
    // The number of buttons is taken once, but each locator looks its button up again when it is
    // clicked.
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
    // Closed before the comparison, so that found faults don't leave the player open.
    await player.close();
    expect(faults).toEqual([]);
  });
});

describe('the artist site', () => {
  const TEXTS = ['site/public/_app/lang', 'site/public/_app/lang-admin'];
  let admin: AdminSite;

  beforeAll(async () => {
    admin = await openAdminSite({ songs: ['Rain', 'Paper boats at noon'].map((title) => ({ title })) });
  });
  afterAll(() => admin.close());

  test.each(LANGUAGES)('%s', { timeout: 240_000 }, async (locale) => {
    const texts = textsOf(locale, TEXTS);
    const sizes = [WIDE, LEAST, PHONE];
    // The same logged-out page serves for the login and then for the visitor's view of the site.
    const login = await admin.open('', { locale, loggedOut: true });
    const faults = await check(login, 'login', texts, sizes);
    await login.goto(admin.site.url);
    await login.locator('.tvr-track-title').first().click();
    faults.push(...(await check(login, 'visitor page', texts, sizes)));

    const page = await admin.open('#site', { locale });
    // Reads the attribute as written, such as `#site`, where the property `href` would give the
    // full address.
    const tabs = await page.locator('#tabs a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!));
    // Links that lead to the same tab are checked once.
    for (const tab of new Set(tabs)) {
      await page.goto(`${admin.site.url}/admin/${tab}`);
      // The panel's name has no #, so `#site` waits for the tab `site`.
      await page.locator(`#panel[data-tab="${tab.slice(1)}"]`).waitFor();
      await page.evaluate(() => {
        // Texts inside a closed guide aren't laid out and would escape the check.
        for (const guide of document.querySelectorAll('details')) guide.open = true;
      });
      faults.push(...(await check(page, tab, texts, sizes)));
      // The check ends at the phone's 390 px; the next tab is to be loaded in a wide window again.
      await page.setViewportSize(WIDE);
    }
    expect(faults).toEqual([]);
  });
});
