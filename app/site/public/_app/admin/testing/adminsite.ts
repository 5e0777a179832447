/// <reference types="node" />
// For the tests of the admin screen: the built screen in Chromium on a real site, with the artist logged in. The build
// must be there (`TVR_BUILD=site,local npx vitest` makes it).
//
//   const admin = await openAdminSite({ songs: [{ title: 'Rain' }] });
//   const page = await admin.open('#songs');          // drawn, logged in
//   const phone = await admin.open('#site', { phone: true });
//   await admin.close();
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { launchBrowser } from '../../../../../../local/browser.ts';
import { type ReadyOptions, readySite } from '../../../../../../local/site/ready.ts';

/** The page has settled on one of its screens; the admin screen has its tab in it. */
const SHOWN = [
  '#setup:not([hidden])',
  '#login[open]',
  '#trouble:not([hidden]) > #trouble-again:not([hidden])',
  '#app:not([hidden]) #acct-email:not([hidden])',
  '#panel > .msg',
].join();

export type AdminSite = Awaited<ReturnType<typeof openAdminSite>>;

export type OpenOptions = BrowserContextOptions & {
  phone?: boolean;
  /** Whoever isn't logged in sees the login. */
  loggedOut?: boolean;
  /** Another address than that of the admin screen. */
  at?: string;
  /** Runs before the page is asked for: routes, listeners. */
  prepare?: (page: Page) => Promise<unknown>;
};

export async function openAdminSite(options: ReadyOptions = {}) {
  const [ready, browser] = await Promise.all([readySite(options), launchBrowser()]);
  const { url } = ready.site;
  return {
    ...ready,
    browser,
    /** Each page has a browser profile of its own: two of them are two windows on two computers. */
    async open(hash = '', { phone = false, loggedOut = false, at, prepare, ...more }: OpenOptions = {}): Promise<Page> {
      const context = await browser.newContext({
        locale: 'en-US',
        viewport: phone ? { width: 390, height: 844 } : { width: 1440, height: 900 },
        hasTouch: phone,
        ...more,
      });
      const cookies = [...ready.artist.cookies].map(([name, value]) => ({ name, value, url }));
      if (!loggedOut) await context.addCookies(cookies);
      const page = await context.newPage();
      await prepare?.(page);
      await page.goto(`${at ?? `${url}/admin/`}${hash}`);
      await page.locator(SHOWN).first().waitFor({ state: 'attached' });
      return page;
    },
    async close(): Promise<void> {
      await browser.close();
      await ready.close();
    },
  };
}

/** For `prepare`: the screen with the section of `probe.ts` in it. */
export async function withProbe(page: Page): Promise<void> {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('probe.ts', import.meta.url))],
    bundle: true,
    write: false,
    format: 'iife',
    loader: { '.css': 'empty' },
    define: { LANGUAGE_PACKS: JSON.stringify({ lang: ['en'], 'lang-admin': ['en'], 'lang-help': [] }) },
  });
  const body = outputFiles[0]!.text;
  await page.route('**/_app/admin.js*', (route) => route.fulfill({ contentType: 'text/javascript', body }));
}
