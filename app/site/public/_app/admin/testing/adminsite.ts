/// <reference types="node" />
// For the tests of the admin screen: the built screen in Chromium on a real site, with the artist logged in. The build
// must be there (`TVR_BUILD=site,local npx vitest` makes it).
//
//   const admin = await openAdminSite({ songs: [{ title: 'Rain' }] });
//   const page = await admin.open('#songs');          // drawn, logged in
//   const phone = await admin.open('#site', { phone: true });
//   await admin.rest();                               // after each test: the next one takes its pages over
//   await admin.close();
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { launchBrowser } from '../../../../../../local/browser.ts';
import { type ReadyOptions, readySite } from '../../../../../../local/site/ready.ts';
import { soon } from '../../testing/testsite.ts';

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
  /** Runs before the page is asked for: routes, listeners. A page with a script of its own has to be closed after use. */
  prepare?: (page: Page) => Promise<unknown>;
};

export async function openAdminSite(options: ReadyOptions = {}) {
  const [ready, browser] = await Promise.all([readySite(options), launchBrowser()]);
  const { url } = ready.site;
  /** Pages that wait for a test, by how they were opened. One that is loaded anew takes a third of what a new one does. */
  const resting = new Map<string, Page[]>();
  let inUse: { page: Page; way: string }[] = [];
  return {
    ...ready,
    browser,
    /** Each page has a browser profile of its own: two of them are two windows on two computers. */
    async open(hash = '', options: OpenOptions = {}): Promise<Page> {
      const { phone = false, loggedOut = false, at = `${url}/admin/`, prepare, viewport, ...more } = options;
      const way = JSON.stringify([phone, more]);
      let page = resting.get(way)?.pop();
      if (!page) {
        page = await browser.newPage({ locale: 'en-US', hasTouch: phone, reducedMotion: 'reduce', ...more });
        await page.addInitScript(keepNotices);
      }
      inUse.push({ page, way });
      await page.setViewportSize(viewport ?? (phone ? { width: 390, height: 844 } : { width: 1440, height: 900 }));
      const cookies = [...ready.artist.cookies].map(([name, value]) => ({ name, value, url }));
      if (!loggedOut) await page.context().addCookies(cookies);
      await prepare?.(page);
      await page.goto(at + hash);
      await page.locator(SHOWN).first().waitFor({ state: 'attached' });
      return page;
    },
    /** The test is over. Its pages forget it and are there for the next. */
    async rest(): Promise<void> {
      for (const { page, way } of inUse) {
        if (page.isClosed()) continue;
        for (const event of ['request', 'dialog']) page.removeAllListeners(event);
        await page.unrouteAll({ behavior: 'ignoreErrors' });
        await page.evaluate(() => localStorage.clear());
        await page.goto('about:blank');
        await page.context().setOffline(false);
        await page.context().clearCookies();
        resting.set(way, [...(resting.get(way) ?? []), page]);
      }
      inUse = [];
    },
    async close(): Promise<void> {
      await browser.close();
      await ready.close();
    },
  };
}

declare global {
  /** What the page has said since it was loaded. */
  var notices: string[];
}

function keepNotices(): void {
  globalThis.notices = [];
  addEventListener('DOMContentLoaded', () => {
    const place = document.getElementById('toast');
    const note = () => place?.textContent && notices.push(place.textContent);
    if (place) new MutationObserver(note).observe(place, { childList: true });
  });
}

export const noticesOf = (page: Page) => soon(() => page.evaluate(() => notices));

/** Waits for a notice, which may be gone again before this machine has looked. Each counts once. */
export async function notice(page: Page, text: string): Promise<void> {
  await noticesOf(page).toContain(text);
  await page.evaluate((seen) => void notices.splice(0, notices.indexOf(seen) + 1), text);
}

let probe: Promise<string> | undefined;

/** For `prepare`: the screen with the section of `probe.ts` in it. */
export async function withProbe(page: Page): Promise<void> {
  probe ??= buildProbe();
  const body = await probe;
  await page.route('**/_app/admin.js*', (route) => route.fulfill({ contentType: 'text/javascript', body }));
}

async function buildProbe(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('probe.ts', import.meta.url))],
    bundle: true,
    write: false,
    format: 'iife',
    loader: { '.css': 'empty' },
    define: { LANGUAGE_PACKS: JSON.stringify({ lang: ['en'], 'lang-admin': ['en'], 'lang-help': [] }) },
  });
  return outputFiles[0]!.text;
}
