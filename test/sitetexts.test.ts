// The artist site's page and every tab of its admin screen, in the languages that need the most room.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AdminSite, openAdminSite } from '../app/site/public/_app/admin/testing/adminsite.ts';
import { leaveTab } from '../local/tabs.ts';
import { LANGUAGES, LEAST, misfits, PHONE, textsOf, WIDE } from './misfits.ts';

const SIZES = [WIDE, LEAST, PHONE];
/**
 * One site serves the tests of all languages, which run concurrently, so each test opens pages of
 * its own.
 */
let admin: AdminSite;

beforeAll(async () => {
  admin = await openAdminSite({ songs: ['Rain', 'Paper boats at noon'].map((title) => ({ title })) });
});
// Still undefined if opening the site failed, hence the optional call.
afterAll(() => admin?.close());

test.concurrent.each(LANGUAGES)('%s', async (locale) => {
  const texts = textsOf(locale, ['site/public/_app/lang', 'site/public/_app/lang-admin']);
  const login = await admin.open('', { locale, loggedOut: true });
  const faults = await misfits(login, 'login', texts, SIZES);
  await login.goto(admin.site.url);
  await login.locator('.tvr-track-title').first().click();
  faults.push(...(await misfits(login, 'visitor page', texts, SIZES)));
  await leaveTab(login);

  const page = await admin.open('#site', { locale });
  // The hrefs are read before the loop, since each navigation below can replace the links.
  const tabs = await page.locator('#tabs a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!));
  for (const tab of new Set(tabs)) {
    await page.goto(`${admin.site.url}/admin/${tab}`);
    // Going from one hash to another loads no new document, so goto alone doesn't show that the
    // tab is drawn. For "#site" this waits for data-tab="site".
    await page.locator(`#panel[data-tab="${tab.slice(1)}"]`).waitFor();
    // Text in a closed guide has no layout to measure.
    await page.evaluate(() => {
      for (const guide of document.querySelectorAll('details')) guide.open = true;
    });
    faults.push(...(await misfits(page, tab, texts, SIZES)));
  }
  await leaveTab(page);
  // Compared only at the end, so one failure lists the misfits of every page and tab.
  expect(faults).toEqual([]);
});
