// The "?" of the admin screen in a real browser: each opens its own explanation, in the language of the screen.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import german from '../../lang-help/de.json';
import english from '../../lang-help/en.json';
import { type AdminSite, openAdminSite } from '../testing/adminsite.ts';

const book = english as Record<string, { t?: string; close?: string }>;
let admin: AdminSite;

beforeAll(async () => {
  admin = await openAdminSite({ songs: [{ title: 'Rain' }] });
});
afterAll(() => admin.close());

/** Presses every "?" of the page: the key of what it stands at, and the title that it opens. */
const pressAll = (page: Page) =>
  page.evaluate(async () => {
    const opened: [key: string, title: string][] = [];
    const frame = () => new Promise(requestAnimationFrame);
    await frame();
    for (const element of document.querySelectorAll<HTMLElement>('#app [data-help]')) {
      const mark = element.querySelector(':scope > .hq') ?? (element.closest('label') ?? element).nextElementSibling;
      (mark as HTMLElement).click();
      while (!document.querySelector('.help section, .help [role=alert]')) await frame();
      opened.push([element.dataset['help']!, document.querySelector('.help h2')!.textContent]);
      document.querySelector<HTMLElement>('.help [data-close]')!.click();
    }
    return opened;
  });

test('every "?" opens the explanation of what it stands at', async () => {
  const page = await admin.open('#site');
  const tabs = await page.locator('.subtabs a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!));
  expect(tabs).toContain('#menus');
  for (const tab of tabs) {
    await page.click(`.subtabs a[href="${tab}"]`);
    await page.locator(`#panel[data-tab="${tab.slice(1)}"]`).waitFor();
    const opened = await pressAll(page);
    expect(opened.length).toBeGreaterThan(5);
    expect(opened).toEqual(opened.map(([key]) => [key, book[key]?.t]));
  }
});

test('every explanation that the screen names is there', () => {
  const folder = join(import.meta.dirname, '..');
  const sources = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /(?<!\.test)\.ts$/.test(name),
  );
  const page = readFileSync(join(folder, '../../admin/index.html'), 'utf8');
  const code = sources.map((name) => readFileSync(join(folder, name), 'utf8')).join() + page;
  const named = [...code.matchAll(/['"](help\.(?!forgot)\w+\.\w+)['"]/g)].map(([, key]) => key!);
  expect(named).toContain('help.login.email');
  expect(named.filter((key) => !book[key])).toEqual([]);
});

test('help comes in the language of the screen, by mouse and by keyboard, and again after a failure', async () => {
  const page = await admin.open('#site', { locale: 'de-DE' });
  const packs: string[] = [];
  await page.route('**/lang-help/*', (route) => {
    packs.push(
      route
        .request()
        .url()
        .replace(/.*\/|\?.*/g, ''),
    );
    return packs.length > 2 ? route.continue() : route.abort();
  });
  const title = page.locator('.help h2');
  await page.locator('#si-name').focus();
  await page.keyboard.press('F1');
  await page.locator('.help [role=alert]').waitFor();
  expect(packs).toEqual(['de.js', 'en.js']);
  await page.keyboard.press('Escape');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('si-name');

  const logOut = page.locator('#logout');
  await logOut.hover();
  await page.locator('#logout + .hq').click();
  await expect.poll(() => title.textContent()).toBe(german['help.top.logout'].t);
  expect(await page.locator('.help h3').first().textContent()).toBe(german._ui.what);
  expect(packs).toEqual(['de.js', 'en.js', 'de.js']);
  expect(await logOut.isVisible()).toBe(true);
});
