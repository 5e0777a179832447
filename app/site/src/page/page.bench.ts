/*
 * Measures what the visitor page costs with a large library: time in the Worker, first paint in a
 * browser, and bytes sent. The site starts behind a small module from front(), which answers one
 * extra address by making many visits itself and passes other requests on. perVisit calls that
 * address, while firstLook opens the real page in a browser. The results become rows, each with
 * the limit it is held against.
 */
import type { Browser } from 'playwright-core';
import type { Row } from '../../../../local/bench/measure.ts';
import { launchBrowser } from '../../../../local/browser.ts';
import { library, SONGS } from '../../../../local/site/bench.ts';
import { startSite } from '../../../../local/site/index.ts';

/**
 * Visits within one request; the cost of the request itself is spread over them.
 */
const ROUNDS = 20;
const BATCHES = 25;
const LOADS = 7;
const TOKEN = 'token-of-the-deployment-0123456789abcdef';
const VISITS = '/cdn-cgi/visits';

export async function measurePages(): Promise<Row[]> {
  const site = await startSite({ env: { TVR_ADMIN_TOKEN: TOKEN }, front: front() });
  const browser = await launchBrowser();
  try {
    // firstLook needs this. The visits that perVisit asks for read the same library from the
    // bucket in front().
    await site.bucket.put('meta/db.json', JSON.stringify(library()));
    const drawn = await perVisit(site.url, 'drawn');
    const remembered = await perVisit(site.url, 'remembered');
    const { paint, bytes } = await firstLook(browser, site.url);
    const row = (what: string, value: number, limit: number, unit: string): Row => ({
      what: `visitor page, ${SONGS} songs: ${what}`,
      value,
      limit,
      unit,
    });
    return [
      row('drawn after a change', drawn, 10, 'ms of CPU time'),
      row('from memory', remembered, 1, 'ms of CPU time'),
      row('first contentful paint', paint, 1000, 'ms'),
      row('page, styles and scripts', bytes / 1024, 200, 'KiB sent'),
    ];
  } finally {
    await browser.close();
    await site.stop();
  }
}

/** Milliseconds that one visit takes the Worker, with nothing to wait for: those of the least disturbed batch. */
async function perVisit(url: string, kind: 'drawn' | 'remembered'): Promise<number> {
  let least = Infinity;
  for (let batch = 0; batch < BATCHES; batch++) {
    const before = performance.now();
    const answer = await fetch(`${url}${VISITS}?rounds=${ROUNDS}&kind=${kind}`);
    // The text is awaited before the clock is read. 'ok' comes after the last round, so the time
    // covers all 20 visits: a batch of 60 ms counts as 3 ms each.
    if ((await answer.text()) !== 'ok') throw new Error('The page could not be measured.');
    least = Math.min(least, (performance.now() - before) / ROUNDS);
  }
  return least;
}

/** The middle one of several first visits. */
async function firstLook(browser: Browser, url: string) {
  const looks: { paint: number; bytes: number }[] = [];
  for (let i = 0; i < LOADS; i++) {
    // A new context starts with an empty cache. With a shared one, later loads would take files
    // from the cache and count too few bytes.
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
    const page = await context.newPage();
    await page.goto(url, { waitUntil: 'load' });
    const painted = () => performance.getEntriesByName('first-contentful-paint')[0]?.startTime;
    // The paint entry may not exist yet when the load event fires, so this waits until there is
    // one.
    const paint = Number(await (await page.waitForFunction(painted)).jsonValue());
    const bytes = await page.evaluate(() =>
      [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
        .map((entry) => entry.toJSON() as { initiatorType: string; transferSize: number })
        .filter(({ initiatorType }) => ['navigation', 'link', 'script'].includes(initiatorType))
        .reduce((sum, { transferSize }) => sum + transferSize, 0),
    );
    looks.push({ paint, bytes });
    await context.close();
  }
  // Sorted by paint, index 3 of 7 is the median. The bytes are those of that same load, not a
  // median of their own.
  return looks.sort((a, b) => a.paint - b.paint)[Math.floor(LOADS / 2)]!;
}

/**
 * The program's clock stands still while it computes, so many visits are made at once and timed from outside. The bucket
 * is held in memory, since the platform does not count its own storage. A minute later everything is read anew.
 */
function front(): string {
  // The library is stringified twice: once into the database's text, once into a string literal
  // for this source. Each 'drawn' round moves the clock by 60 s, past the 30 s for which loadMemo
  // keeps a page. The bucket holds no stored page, so it must be drawn again.
  return `
import site from './index.js';
const text = ${JSON.stringify(JSON.stringify(library()))};
const database = { etag: '0'.repeat(32), text: async () => text };
const read = async (key) => (key === 'meta/db.json' ? database : null);
const BUCKET = { site: 'measured', get: read, head: read, put: async () => null };
const clock = Date.now;
let later = 0;
Date.now = () => clock() + later;
export default {
  async fetch(request, env, ctx) {
    const { pathname, searchParams } = new URL(request.url);
    if (pathname !== '${VISITS}') return site.fetch(request, env, ctx);
    for (let left = Number(searchParams.get('rounds')); left > 0; left--) {
      if (searchParams.get('kind') === 'drawn') later += 60_000;
      const { status } = await site.fetch(new Request('https://mia.test/'), { ...env, BUCKET }, ctx);
      if (status !== 200) return new Response('no');
    }
    return new Response('ok');
  },
};`;
}
