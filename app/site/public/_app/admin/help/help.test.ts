// The "?" of the admin screen in a real browser: each opens its own explanation, in the language of the screen.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { addAlbum, expectOk } from '../../../../../../local/site/seed.ts';
import german from '../../lang-help/de.json';
import english from '../../lang-help/en.json';
import { type AdminSite, openAdminSite } from '../testing/adminsite.ts';

/**
 * The expected titles come from the texts themselves, so rewording an entry needs no change in the
 * tests. An unknown key gives undefined, which never equals a title read from the page.
 */
const book = english as Record<string, { t?: string; close?: string }>;

let admin: AdminSite;

// Songs, albums and messages come in pairs, because one "?" for all rows can only be proved with
// more than one row. All tests share this one site.
beforeAll(async () => {
  admin = await openAdminSite({ songs: [{ title: 'Rain' }, { title: 'Snow' }] });
  const { artist, songs } = admin;
  // A subtitle file with a single line, shown from second 1 to second 4.
  const words = '1\n00:00:01,000 --> 00:00:04,000\nRain again\n';
  for (const id of songs) expectOk(await artist.ask('PUT', `/api/admin/tracks/${id}/lyrics`, words));
  for (const title of ['One', 'Two']) await addAlbum(artist, [], { title });
  for (const text of ['Lovely', 'More'])
    expectOk(await admin.site.client().ask('POST', '/api/gb', { name: 'Ann', text }));
});
afterEach(() => admin.rest());
afterAll(() => admin.close());

/** Shows a tab, with what it has yet to ask the site for. */
async function openTab(page: Page, tab: string): Promise<void> {
  // Changing the hash switches the tab without loading the page anew.
  await page.evaluate((hash) => {
    location.hash = hash;
  }, tab);
  // The messages arrive after the tab is drawn, and their list exists only when there is at least
  // one, so the guestbook tab depends on the seeded messages.
  await page.locator(`#panel[data-tab=${tab}]${tab === 'guestbook' ? ' .posts' : ''}`).waitFor();
}

/** Presses every "?" in a part of the page: the key of what it stands at, and the title that it opens. */
const pressAll = (page: Page, part = '#app') =>
  page.evaluate(async (part) => {
    const opened: [key: string, title: string][] = [];
    const frame = () => new Promise(requestAnimationFrame);
    // Looks the elements up afresh each time, since a redraw may have replaced them. Past the last
    // one it gives undefined, which ends the loop.
    const at = (i: number) => document.querySelectorAll<HTMLElement>(`${part} [data-help]`)[i];
    const markOf = (element: HTMLElement) => {
      // A mark is either a direct child of its element, as in a summary, or the next sibling of
      // the element or of the label around it.
      const mark = element.querySelector(':scope > .hq') ?? (element.closest('label') ?? element).nextElementSibling;
      return mark?.matches('.hq') ? (mark as HTMLElement) : undefined;
    };
    for (let i = 0; at(i); i++) {
      // What has just been drawn gets its mark with the next frame.
      while (at(i) && !markOf(at(i)!)) await frame();
      const element = at(i);
      if (!element) break;
      markOf(element)!.click();
      // The dialog opens with a waiting line of role `status`, which does not count. Only a
      // finished explanation or the failure message ends the wait.
      while (!document.querySelector('.help section, .help [role=alert]')) await frame();
      opened.push([element.dataset['help']!, document.querySelector('.help h2')!.textContent]);
      // Closed before the next mark is pressed, so that the next round cannot read this
      // explanation again.
      document.querySelector<HTMLElement>('.help [data-close]')!.click();
    }
    return opened;
  }, part);

test('every "?" opens the explanation of what it stands at', async () => {
  const page = await admin.open('#site');
  // The tabs are read from the page, so a new one is tested without being added here.
  const tabs = await page.locator('.subtabs a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!));
  const pressed: string[] = [];
  for (const tab of tabs) {
    await openTab(page, tab.slice(1));
    const opened = await pressAll(page);
    // Without this a tab with no marks would pass, as the next line would compare two empty lists.
    expect(opened.length).toBeGreaterThan(5);
    expect(opened).toEqual(opened.map(([key]) => [key, book[key]?.t]));
    pressed.push(...opened.map(([key]) => key));
  }
  // Each of these stands in rows that repeat. Over all tabs together it must turn up exactly once:
  // none gives an empty list, two give the key twice, and both fail.
  for (const key of ['help.menus.form', 'help.skins.use', 'help.skins.download', 'help.guestbook.reply'])
    expect(pressed.filter((one) => one === key)).toEqual([key]);
});

test('songs and albums have one "?" for all rows, and their dialogs have their own', async () => {
  const page = await admin.open('#songs');
  // Compares the complete list in page order, so an extra, missing or misplaced "?" fails too.
  const expectHelp = async (part: string, ...keys: string[]) =>
    expect(await pressAll(page, part)).toEqual(keys.map((key) => [key, book[key]?.t]));
  await expectHelp('#panel', 'help.tracks.pub');
  // Each entry holds the buttons to press in turn, the dialog they lead to, and the one key
  // expected in it.
  for (const [way, dialog, key] of [
    [['lyrics'], '.stu-lybox', 'help.tracks.lyrics_delete'],
    [['more', 'prm'], '.stu-prmbox', 'help.tracks.prompt_public'],
    [['tip'], '.stu-tip', 'help.tracks.upguide_dl'],
  ] as const) {
    for (const act of way) await page.locator(`[data-act=${act}]`).first().click();
    // An enabled text field or main button is the sign that the dialog is ready for use.
    await page.locator(`${dialog} :enabled:is(textarea, .primary)`).first().waitFor();
    await expectHelp(dialog, key);
    await page.click(`${dialog} [data-close]`);
  }
  await openTab(page, 'albums');
  await expectHelp('#panel', 'help.albums.pub_switch');
  // The wait has to begin before the click, or the event could pass unnoticed. It is awaited
  // further down, once the click is done.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('.stu-cov').first().click();
  const buffer = await sharp({ create: { width: 300, height: 300, channels: 3, background: '#57a' } })
    .png()
    .toBuffer();
  await (await chooser).setFiles({ name: 'one.png', mimeType: 'image/png', buffer });
  await page.locator('#img-editor').waitFor();
  const tools = ['editor', 'mode_crop', 'mode_fit', 'result', 'frame', 'save'];
  await expectHelp('#img-editor', ...tools.map((tool) => `help.img.${tool}`));
});

test('on a phone no "?" lies over the middle of a control', async () => {
  const page = await admin.open('#songs', { phone: true, isMobile: true });
  // Ticking a song brings up the bar for several songs, so its controls are tested as well.
  await page.locator('.stu-trk input').first().check();
  await page.locator('.stu-bulk .hq').waitFor();
  for (const tab of ['songs', 'albums', 'skins', 'menus', 'guestbook', 'site']) {
    await openTab(page, tab);
    const covered = await page.evaluate(async () => {
      // Marks are added in an animation frame after a change, so their places are only worth
      // checking after that.
      for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
      const controls = document.querySelectorAll<HTMLElement>('#panel :is(button, input, select, a):not(.hq)');
      return [...controls]
        .filter((control) => {
          if (!control.checkVisibility()) return false;
          // `elementFromPoint` finds nothing outside the visible area, and a covered control there
          // would pass as free.
          control.scrollIntoView({ block: 'center' });
          const { x, y, width, height } = control.getBoundingClientRect();
          // A control at 20, 100 that measures 40 by 30 is probed at 40, 115. If the topmost
          // element there belongs to a mark, the control is listed.
          return document.elementFromPoint(x + width / 2, y + height / 2)?.closest('.hq');
        })
        .map(({ outerHTML }) => outerHTML);
    });
    expect(covered, tab).toEqual([]);
  }
});

test('every explanation that the screen names is there', () => {
  const folder = join(import.meta.dirname, '..');
  const sources = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /(?<!\.test)\.ts$/.test(name),
  );
  const page = readFileSync(join(folder, '../../admin/index.html'), 'utf8');
  const code = sources.map((name) => readFileSync(join(folder, name), 'utf8')).join() + page;
  // Finds complete keys in quotes, such as 'help.tab.guestbook'. Keys put together from parts,
  // like those of the guestbook rows, are not matched; the tests in the browser press those.
  const named = [...code.matchAll(/['"](help\.(?!forgot)\w+\.\w+)['"]/g)].map(([, key]) => key!);
  // Shows that the search reaches real keys; with nothing found, the next check would pass by
  // itself.
  expect(named).toContain('help.login.email');
  expect(named.filter((key) => !book[key])).toEqual([]);
});

test('help comes in the language of the screen, by mouse and by keyboard, and again after a failure', async () => {
  const page = await admin.open('#site', { locale: 'de-DE' });
  const packs: string[] = [];
  await page.route('**/lang-help/*', (route) => {
    // Keeps the bare file name: a path ending in '/lang-help/de.js?x=1' is noted as 'de.js'.
    packs.push(
      route
        .request()
        .url()
        .replace(/.*\/|\?.*/g, ''),
    );
    // The first two requests fail and the third goes through. The name is noted before this line,
    // so the count includes the current request.
    return packs.length > 2 ? route.continue() : route.abort();
  });
  const title = page.locator('.help h2');
  await page.locator('#si-name').focus();
  await page.keyboard.press('F1');
  await page.locator('.help [role=alert]').waitFor();
  // The language of the screen is tried first, then English as the substitute.
  expect(packs).toEqual(['de.js', 'en.js']);
  await page.keyboard.press('Escape');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('si-name');

  const logOut = page.locator('#logout');
  await logOut.hover();
  await page.locator('#logout + .hq').click();
  // The dialog first shows the name of the control as its title, so the test polls until the
  // loaded entry replaces it.
  await expect.poll(() => title.textContent()).toBe(german['help.top.logout'].t);
  expect(await page.locator('.help h3').first().textContent()).toBe(german._ui.what);
  // The failed German file is asked for again, and as it now has the entry, English is not needed.
  expect(packs).toEqual(['de.js', 'en.js', 'de.js']);
  // Pressing the mark must not press the button it belongs to.
  expect(await logOut.isVisible()).toBe(true);
});
