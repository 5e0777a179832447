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
import { type ReadyOptions, readySite } from '../../../../../../local/site/ready.ts';
import { leaveTab, openTab } from '../../../../../../local/tabs.ts';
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
  /** Runs before the page is asked for: routes, listeners, scripts. */
  prepare?: (page: Page) => Promise<unknown>;
};

export async function openAdminSite(options: ReadyOptions = {}) {
  const ready = await readySite(options);
  const { url } = ready.site;
  let pages: Page[] = [];
  return {
    ...ready,
    /** Each page has a browser profile of its own: two of them are two windows on two computers. */
    async open(hash = '', options: OpenOptions = {}): Promise<Page> {
      const { phone = false, loggedOut = false, at = `${url}/admin/`, prepare, ...more } = options;
      const viewport = phone ? { width: 390, height: 844 } : { width: 1440, height: 900 };
      const page = await openTab({ locale: 'en-US', hasTouch: phone, reducedMotion: 'reduce', viewport, ...more });
      pages.push(page);
      await page.addInitScript(keepNotices);
      const cookies = [...ready.artist.cookies].map(([name, value]) => ({ name, value, url }));
      if (!loggedOut) await page.context().addCookies(cookies);
      await prepare?.(page);
      await page.goto(at + hash);
      await page.locator(SHOWN).first().waitFor({ state: 'attached' });
      return page;
    },
    /** The test is over. Its pages forget it and are there for the next. */
    async rest(): Promise<void> {
      await Promise.all(pages.map(leaveTab));
      pages = [];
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
