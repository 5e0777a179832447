// How long somebody with a phone and a slow line waits, from opening an address of a site to its largest picture.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { launchBrowser } from '../browser.ts';
import { fillSite } from '../demo/fill.ts';
import { solenne } from '../demo/solenne.ts';
import { loneSite } from '../site/ready.ts';
import { SOUND } from '../site/seed.ts';
import { least, type Row, several } from './measure.ts';

const LOADS = 5;
const LIMIT_MS = 1500;
/**
 * The size is in CSS pixels. With two device pixels to each, the screen has 780 by 1688, which
 * matters where a page offers a picture in several sizes.
 */
const PHONE = { viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, isMobile: true, hasTouch: true };
/** Slow 4G, as browsers' own tools understand it: 1.6 Mbit a second, and 150 ms there and back. */
const LINE = { offline: false, latency: 150, downloadThroughput: 204_800, uploadThroughput: 96_000 };
const SLOWDOWN = 4;

export async function measurePhone(): Promise<Row[]> {
  const music = mkdtempSync(join(tmpdir(), 'bench-'));
  const { site, artist, close } = await loneSite();
  const browser = await launchBrowser();
  try {
    // Nobody listens.
    const pieces = [...new Set(solenne.songs.map(({ piece }) => piece))];
    // Songs may share a piece, so the set above makes each id appear once here and among the sound
    // files.
    writeFileSync(join(music, 'pieces.json'), JSON.stringify(pieces.map((id) => ({ id, seconds: 180, moods: [] }))));
    for (const id of pieces) writeFileSync(join(music, `${id}.mp3`), SOUND);
    await fillSite(
      site,
      artist,
      '',
      { ...solenne, songs: solenne.songs.map((song) => ({ ...song, words: '' })) },
      music,
      () => {},
    );

    const home = await (await fetch(site.url)).text();
    // The pattern stops before the closing quote: `href="/song/abc"` gives `/song/abc`. A home
    // page without such a link ends the measurement with an error, after the cleanup below.
    const pages = { home: '/', song: /\/song\/[^"]+/.exec(home)![0], album: /\/album\/[^"]+/.exec(home)![0] };
    const rows: Row[] = [];
    for (const [name, path] of Object.entries(pages)) {
      const value = least(await several(LOADS, () => largestPicture(browser, site.url + path)));
      rows.push({ what: `largest picture on a slow phone, ${name}`, value, limit: LIMIT_MS, unit: 'ms' });
    }
    return rows;
  } finally {
    await browser.close();
    await close();
    rmSync(music, { recursive: true });
  }
}

/** Milliseconds from opening the address until the picture is on the screen, on a first visit. */
async function largestPicture(browser: Browser, address: string): Promise<number> {
  // A new context starts with an empty cache. In a shared one, later loads would find the pictures
  // there, and `least` would pick those.
  const context = await browser.newContext(PHONE);
  const page = await context.newPage();
  const tools = await context.newCDPSession(page);
  await tools.send('Network.enable');
  // Line and processor are slowed before the address is opened, or the first bytes would come at
  // full speed.
  await tools.send('Network.emulateNetworkConditions', LINE);
  await tools.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  await page.goto(address, { waitUntil: 'networkidle' });
  const time = await page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        // The page has loaded by now, so `buffered` is needed to get the entries from before;
        // without it the promise could wait forever.
        new PerformanceObserver((list) => {
          // Large text makes entries too, but without a url.
          const pictures = list.getEntries().filter((entry) => (entry as unknown as { url: string }).url);
          // Each entry is larger than the one before, so the last is the largest picture. Without
          // a picture the load counts as infinite, which any finite load beats in `least`.
          resolve(pictures.at(-1)?.startTime ?? Number.POSITIVE_INFINITY);
        }).observe({ type: 'largest-contentful-paint', buffered: true });
      }),
  );
  await context.close();
  return time;
}
