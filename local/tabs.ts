// Pages of one browser for everybody in this process: for tests, which need many and look at each but for a moment. A page
// that is left waits for the next who opens one in the same way, and takes a third of what a new one does.
import type { Browser, BrowserContextOptions, CDPSession, Page } from 'playwright-core';
import { launchBrowser } from './browser.ts';

const EVENTS = ['console', 'dialog', 'download', 'pageerror', 'popup', 'request', 'requestfailed', 'response'];
const MEDIUM = { width: 1440, height: 900 };

type Tab = {
  /** How it was opened. */
  options: BrowserContextOptions;
  tools: CDPSession;
  /** Scripts and functions that its user has put into the page. */
  own: { dispose(): Promise<void> }[];
  /** Something was done to it that can't be undone. */
  isSpent?: boolean;
};

let browser: Promise<Browser> | undefined;
let opened = 0;
const inUse = new Map<Page, Tab>();
const resting = new Map<string, [Page, Tab][]>();

/** A page without a past, in a profile of its own. */
export async function openTab({ viewport, ...options }: BrowserContextOptions = {}): Promise<Page> {
  const [page, tab] = resting.get(JSON.stringify(options))?.pop() ?? (await newTab(options));
  inUse.set(page, tab);
  await page.setViewportSize(viewport ?? MEDIUM);
  await page.addInitScript({ content: forgetOnce(++opened) });
  return page;
}

async function newTab(options: BrowserContextOptions): Promise<[Page, Tab]> {
  browser ??= launchBrowser();
  const context = await (await browser).newContext(options);
  const page = await context.newPage();
  const tools = await context.newCDPSession(page);
  // On a phone they lie over the page.
  await tools.send('Emulation.setScrollbarsHidden', { hidden: options.hasTouch ?? false });
  const tab: Tab = { options, tools, own: [] };
  const keep = (own: Tab['own'][0]) => tab.own.push(own);
  const spend = () => {
    tab.isSpent = true;
  };
  afterwards(page, 'addInitScript', keep);
  afterwards(page, 'exposeFunction', keep);
  afterwards(page.clock, 'install', spend);
  afterwards(context, 'newCDPSession', spend);
  return [page, tab];
}

function afterwards<Owner extends object>(owner: Owner, name: keyof Owner, then: (answer: never) => unknown): void {
  const call = owner[name] as (...given: unknown[]) => Promise<never>;
  const noted = async (...given: unknown[]) => {
    const answer = await call.apply(owner, given);
    then(answer);
    return answer;
  };
  Object.assign(owner, { [name]: noted });
}

/** The page may be had by others now. */
export async function leaveTab(page: Page): Promise<void> {
  const tab = inUse.get(page);
  inUse.delete(page);
  if (!tab || page.isClosed()) return;
  const { options, tools, own } = tab;
  const { colorScheme = 'light', reducedMotion = 'no-preference', forcedColors = 'none' } = options;
  const context = page.context();
  if (tab.isSpent) return context.close();
  for (const other of context.pages()) if (other !== page) await other.close();
  for (const event of EVENTS) page.removeAllListeners(event as 'request');
  await page.unrouteAll({ behavior: 'ignoreErrors' });
  await page.goto('about:blank');
  await Promise.all([
    ...own.splice(0).map((one) => one.dispose()),
    page.mouse.move(-1, -1),
    page.emulateMedia({ media: null, colorScheme, reducedMotion, forcedColors }),
    context.setOffline(false),
    context.clearCookies(),
    context.clearPermissions(),
    tools.send('Network.clearBrowserCache'),
    tools.send('Page.resetNavigationHistory'),
  ]);
  const way = JSON.stringify(options);
  resting.set(way, [...(resting.get(way) ?? []), [page, tab]]);
}

/** Whoever opened a page and went has no use for it any more. */
export async function leaveTabs(): Promise<void> {
  await Promise.all([...inUse.keys()].map(leaveTab));
}

export async function closeBrowser(): Promise<void> {
  const open = await browser;
  browser = undefined;
  inUse.clear();
  resting.clear();
  await open?.close();
}

/** Runs in the page before its scripts: its first document at an address finds nothing that another one has kept there. */
const forgetOnce = (opened: number) => `
  if (self === top && location.protocol.startsWith('http') && sessionStorage.opened !== '${opened}') {
    localStorage.clear();
    sessionStorage.clear();
    sessionStorage.opened = '${opened}';
  }`;
