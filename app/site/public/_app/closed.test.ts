/*
 * Opens the page of a closed site in a browser with an Austrian German locale and compares its
 * language, title, heading and text. The German pack is answered by the test itself, once with
 * texts and once with a 404, so both the translation and the English fallback are covered. All
 * cases share one site, and each has a page of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { leaveTab } from '../../../../local/tabs.ts';
import { openTestSite, soon, type TestSite } from './testing/testsite.ts';

const GERMAN = {
  'closed.title': 'Diese Website ist geschlossen',
  'closed.body': 'Die Person, der sie gehört, hat Tavrin verlassen.',
};

let site: TestSite;
beforeAll(async () => {
  site = await openTestSite([{ title: 'One', seconds: 1 }]);
});
afterAll(() => site?.close());

test.each([
  ['in the visitor’s language', 200, Object.values(GERMAN)],
  [
    'in English without it',
    404,
    ['This site is closed', 'The owner of this music site has left Tavrin, so the site is no longer open.'],
  ],
])('a closed site says so %s', async (_, status, [title, body]) => {
  const page = await site.open('/closed', {
    locale: 'de-AT',
    // The route has to stand before the page loads, or the pack could be asked for without it.
    async prepare(opened) {
      await opened.route('**/_app/lang/de.js?v=*', (route) =>
        route.fulfill({ status, contentType: 'text/javascript', body: `TVR.addLang('de', ${JSON.stringify(GERMAN)})` }),
      );
    },
  });
  await soon(() => page.locator('html').getAttribute('lang')).toBe(status === 200 ? 'de' : 'en');
  // Polled, since the texts come after the load. Title, heading and paragraph are then set in one
  // go, so the two below can be read at once.
  await soon(() => page.title()).toBe(title);
  expect(await page.locator('h1').textContent()).toBe(title);
  expect(await page.locator('p').textContent()).toBe(body);
  expect(await page.evaluate(() => localStorage.length)).toBe(0);
  await leaveTab(page);
});
