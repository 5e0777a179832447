// The artist's corner on the visitor page, in a real browser on a real site.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTab } from '../../../../../local/tabs.ts';
import { type AdminSite, openAdminSite } from '../admin/testing/adminsite.ts';
import { faultsOf } from '../admin/testing/looks.ts';

/**
 * One site is opened for the whole run, so whatever a test changes on the server is still there
 * for the next one. What differs per test, such as cookies, window size and language, is given to
 * the tab in openPage.
 */
let admin: AdminSite;

beforeAll(async () => {
  admin = await openAdminSite({ songs: [{ title: 'Rain' }] });
});
// The question mark covers a failed beforeAll, where admin was never set.
afterAll(() => admin?.close());

/**
 * Calls the getter again and again until the matcher holds or 30 seconds are over. The result has
 * to be awaited, or the test goes on without the check.
 */
const soon = <T>(get: () => T | Promise<T>) => expect.poll(get, { timeout: 30_000 });

/** A visitor's page, with the paths of what it asked of the site's accounts. */
async function openPage({ loggedIn = false, phone = false } = {}): Promise<{ page: Page; asked: string[] }> {
  const viewport = phone ? { width: 390, height: 844 } : { width: 1280, height: 800 };
  const page = await openTab({ locale: 'en-US', viewport });
  const { url } = admin.site;
  const cookies = [...admin.artist.cookies].map(([name, value]) => ({ name, value, url }));
  // The cookies go in before the first visit, so that already the first load finds the artist
  // logged in.
  if (loggedIn) await page.context().addCookies(cookies);
  const asked: string[] = [];
  // Listening starts before goto, so requests made during loading are counted too. The caller gets
  // the same array the listener fills, and it goes on growing after openPage has returned.
  page.on('request', (request) => {
    const { pathname } = new URL(request.url());
    if (pathname.startsWith('/api/auth/')) asked.push(pathname);
  });
  await page.goto(url);
  // Either button will do, the login or the portrait. With the hint cookie the corner is drawn
  // only after the status request has settled, so by now that request is in the list.
  await page.locator('#tvr-acct button').waitFor();
  return { page, asked };
}

/**
 * The email field is left as it is, so a second try needs only the password.
 */
async function logIn(page: Page, password: string): Promise<void> {
  await page.fill('#tvr-login-pw', password);
  await page.press('#tvr-login-pw', 'Enter');
}

test('the artist logs in over the page, goes on to the songs, and logs out', async () => {
  const { page, asked } = await openPage();
  // A browser without the hint cookie draws the login button without asking the site anything.
  expect(asked).toEqual([]);
  // A mark that only stays as long as the page does.
  await page.evaluate(() => Object.assign(globalThis, { isPlaying: true }));
  await page.click('.tvr-acct-btn');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('tvr-login-email');
  await page.fill('#tvr-login-email', 'mia@example.com');
  await logIn(page, 'wrong1');
  await soon(() => page.textContent('.tvr-login-msg')).toBe('The email or password is wrong.');
  // A refused password is emptied for the next try; after the network error below it stays, so
  // that the button alone can send it again.
  expect(await page.inputValue('#tvr-login-pw')).toBe('');
  expect(await faultsOf(page)).toEqual([]);

  await page.context().setOffline(true);
  await logIn(page, 'abc123');
  await soon(() => page.textContent('.tvr-login-msg')).toContain('Network error.');
  expect(await page.inputValue('#tvr-login-pw')).toBe('abc123');
  await page.context().setOffline(false);
  await page.click('.tvr-login .p');
  await page.locator('.tvr-acct-av').click();
  // The mark would be lost with a reload, so finding it shows that logging in kept the same
  // document, and with it any playing music.
  expect(await page.evaluate(() => 'isPlaying' in globalThis)).toBe(true);
  // The browser tells of the opening a moment later, and only then is the menu placed and seen.
  await soon(() => page.locator('#tvr-acct-menu').innerText()).toContain('mia@example.com');
  expect(await page.locator('.tvr-acct-av').getAttribute('aria-expanded')).toBe('true');
  await page.keyboard.press('Escape');
  await page.locator('#tvr-acct-menu').waitFor({ state: 'hidden' });

  // Nobody is out before the site has said so.
  await page.click('.tvr-acct-av');
  await page.context().setOffline(true);
  await page.click('#tvr-acct-menu button');
  await soon(() => page.innerText('.tvr-acct-menu [role=alert]')).toContain('Network error.');
  expect(await page.locator('.tvr-acct-av').isVisible()).toBe(true);
  await page.context().setOffline(false);

  // The menu may be open or closed at this point, and a click on the portrait toggles it. Clicking
  // without looking could close the menu just before its button is needed.
  if (!(await page.locator('#tvr-acct-menu').isVisible())) await page.click('.tvr-acct-av');
  await page.click('#tvr-acct-menu button');
  await page.locator('.tvr-acct-btn').waitFor();
  expect(await page.evaluate(() => document.cookie)).not.toContain('tvr_li');
});

test('the footer and the menu lead to the admin screen', async () => {
  const { page } = await openPage({ loggedIn: true });
  expect(await page.getAttribute('.tvr-admin-link', 'href')).toBe('/admin/');
  await page.click('.tvr-acct-av');
  await page.click('#tvr-acct-menu a[href="/admin/#skins"]');
  await page.locator('#card-skins').waitFor();
});

test('an ended session is asked about once', async () => {
  const { page, asked } = await openPage({ loggedIn: true });
  // Only the session goes; the hint cookie stays. The first reload therefore still asks, learns
  // that nobody is logged in and drops the hint, and the second has no reason to ask.
  await page.context().clearCookies({ name: 'tvr_s' });
  await page.reload();
  await page.locator('.tvr-acct-btn').waitFor();
  // Emptied in place, because the listener holds this very array.
  asked.length = 0;
  await page.reload();
  await page.locator('.tvr-acct-btn').waitFor();
  expect(asked).toEqual([]);
});

test.each([false, true])('the menu stays inside the window (phone: %s), also without an answer', async (phone) => {
  const { page } = await openPage({ loggedIn: true, phone });
  // With the request broken off, the hint cookie alone decides, and the portrait is drawn without
  // an email.
  await page.route('**/api/auth/status', (route) => route.abort());
  await page.reload();
  await page.locator('.tvr-acct-av').click();
  // The class is set as the last step of placing, so the box measured after it has its final
  // position.
  await page.locator('#tvr-acct-menu.is-placed').waitFor();
  const box = (await page.locator('#tvr-acct-menu').boundingBox())!;
  const { width, height } = page.viewportSize()!;
  // The smallest of the distances to the left, top, right and bottom edges; 8 is the gap that the
  // placing keeps.
  expect(Math.min(box.x, box.y, width - box.x - box.width, height - box.y - box.height)).toBeGreaterThanOrEqual(8);
});

test('where there are several sites, their list comes with a script of its own', async () => {
  const { page } = await openPage({ loggedIn: true });
  await page.route('**/api/auth/status', (route) =>
    route.fulfill({ json: { ok: true, logged_in: true, multi: true } }),
  );
  // The handler below reads this at every request, so changing it later lets the same address
  // succeed.
  let isThere = false;
  const body = 'TVR.switcher = { mount: (box) => box.append("Two sites") };';
  await page.route('**/_app/switch.js*', (route) => (isThere ? route.fulfill({ body }) : route.abort()));
  await page.reload();
  await page.click('.tvr-acct-av');
  await page.locator('#tvr-acct-menu [href="/admin/#sites"]').waitFor();
  expect(await page.textContent('.tvr-acct-sw')).toBe('');
  await page.keyboard.press('Escape');
  // Changed while the menu is closed: the next opening has to ask for the script again instead of
  // remembering the failure.
  isThere = true;
  await page.click('.tvr-acct-av');
  await soon(() => page.textContent('.tvr-acct-sw')).toBe('Two sites');
});
