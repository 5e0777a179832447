// What a visitor page costs when the artist has a thousand songs: the Worker's processor time, which the platform limits
// and which is the handler's own work alone, and what the visitor waits for.
import { existsSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { startSite } from '../../../local/site/index.ts';
import { bumpPageGen, type Env } from './common.ts';
import { uiFetch } from './page.ts';

/**
 * `value` and `limit` share `unit`. The rows only report the two side by side; nothing here
 * compares them.
 */
export type Row = { what: string; value: number; limit: number; unit: string };

const SONGS = 1000;
/**
 * Rounds run before the clock is read, so that compiling and one-time reads, such as the texts
 * `assetText` remembers, stay out of the average.
 */
const WARM_UP = 50;
const ROUNDS = 200;
/**
 * Odd, so that one load is exactly in the middle: index 3 of 0 to 6, with three on either side.
 */
const LOADS = 7;
const TOKEN = 'token-of-the-deployment-0123456789abcdef';
const CHROMIUM = ['/usr/bin/chromium', '/usr/bin/chromium-browser', '/usr/bin/google-chrome'];

export async function measurePages(): Promise<Row[]> {
  const site = await startSite({ env: { TVR_ADMIN_TOKEN: TOKEN } });
  const browser = await chromium.launch({
    executablePath: process.env['CHROMIUM'] || CHROMIUM.find(existsSync),
    args: ['--no-sandbox'],
  });
  try {
    await site.bucket.put('meta/db.json', library());
    // Only the path of an address is kept and put on the running site, so the handler can ask for
    // its files under the made-up host of its request.
    const asset = async (address: string) => fetch(new URL(new URL(address).pathname, site.url));
    // `process.cpuUsage` counts the whole process, so this must finish before the browser is
    // driven; run side by side, that work would be charged to the handler.
    const { drawn, remembered } = await processorTime(asset);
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

/** The handler by itself, over a bucket that costs nothing. */
async function processorTime(asset: (address: string) => Promise<Response>) {
  const text = library();
  const object = { etag: '0'.repeat(32), text: async () => text };
  // Any key but the library's reads as absent, and `head` and `get` share this one answer.
  const read = async (key: string) => (key === 'meta/db.json' ? object : null);
  const env = {
    TVR_ADMIN_TOKEN: TOKEN,
    BUCKET: { get: read, head: read, put: async () => null },
    ASSETS: { fetch: asset },
  } as unknown as Env;
  const work: Promise<unknown>[] = [];
  // Background work is collected here and awaited by `visit`, so its cost falls in the round that
  // caused it. `splice(0)` empties the list as it hands it over.
  const ctx = { waitUntil: (promise: Promise<unknown>) => work.push(promise) } as unknown as ExecutionContext;
  const visit = async () => {
    await uiFetch(new Request('https://mia.test/'), env, ctx);
    await Promise.all(work.splice(0));
  };
  const change = async () => {
    bumpPageGen();
    await visit();
  };
  // The first average is complete before the second begins, so the warm-up of `visit` alone fills
  // the memory that its rounds then measure.
  return { drawn: await average(change), remembered: await average(visit) };
}

async function average(work: () => Promise<void>): Promise<number> {
  for (let i = 0; i < WARM_UP; i++) await work();
  const before = process.cpuUsage();
  for (let i = 0; i < ROUNDS; i++) await work();
  const { user, system } = process.cpuUsage(before);
  // `cpuUsage` gives microseconds: 400,000 over the 200 rounds is 400 ms, thus 2 ms a round.
  return (user + system) / 1000 / ROUNDS;
}

/** The middle one of several first visits. */
async function firstLook(browser: Awaited<ReturnType<typeof chromium.launch>>, url: string) {
  const looks: { paint: number; bytes: number }[] = [];
  for (let i = 0; i < LOADS; i++) {
    // A new context starts with an empty cache, so each load is a first visit and sends everything
    // again.
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
    const page = await context.newPage();
    await page.goto(url, { waitUntil: 'load' });
    // Runs inside the page. It yields undefined until the paint is recorded, which keeps
    // `waitForFunction` waiting even when `load` came earlier.
    const painted = () => performance.getEntriesByName('first-contentful-paint')[0]?.startTime;
    const paint = Number(await (await page.waitForFunction(painted)).jsonValue());
    // `transferSize` is what went over the wire, compressed and with headers. Images and fetched
    // data have other initiator types and are left out.
    const bytes = await page.evaluate(() =>
      [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
        .map((entry) => entry.toJSON() as { initiatorType: string; transferSize: number })
        .filter(({ initiatorType }) => ['navigation', 'link', 'script'].includes(initiatorType))
        .reduce((sum, { transferSize }) => sum + transferSize, 0),
    );
    looks.push({ paint, bytes });
    await context.close();
  }
  // Sorted by paint alone; the bytes are those of that same load, not a median of their own.
  return looks.sort((a, b) => a.paint - b.paint)[Math.floor(LOADS / 2)]!;
}

function library(): string {
  const created_at = '2026-01-01T00:00:00Z';
  const tracks = Array.from({ length: SONGS }, (_, i) => ({
    id: `t_${i}`,
    title: `The song that came to me as number ${i}`,
    artist: null,
    genres: ['lofi', 'jazz'],
    duration: 180,
    has_audio: true,
    img: i + 1,
    tvr: true,
    created_at,
    published_at: created_at,
  }));
  const site = { name: 'Mia', artist_name: 'Mia', default_lang: 'en', description: '', artists: [] };
  const byId = Object.fromEntries(tracks.map((track) => [track.id, track]));
  return JSON.stringify({ v: 2, vis2: 1, loose_v: 1, site, tracks: byId, albums: {} });
}
