// How long lists take to appear and to draw what scrolling brings, and how long a keystroke in the search box takes in the real page, from the end of the pause in typing to the finished
// layout of the best results. What stands below them follows with the next picture on the screen.

import type { Page } from 'playwright-core';
import { least, type Row, several, stopwatch } from '../../../../local/bench/measure.ts';
import { demoCatalog, openPage } from '../testing/harness.ts';

/** What listeners type: words letter by letter, common and rare ones, two words, other scripts, nothing that exists. */
const TYPED = ['h', 'ha', 'han', 'hana', 'the', 'the sea', 'rain', 'rain li', 'バス', '밤', 'qzx', 'the qzx'];
const PASSES = 5;
const ROUNDS = 10;
const PAUSE = 120;

export async function measureSearch(tracks: number, store = {}, whose = ''): Promise<Row[]> {
  const { page, close } = await openPage({ snapshot: demoCatalog(tracks, Date.now()), store });
  try {
    await page.click('#q');
    const spent = await stopwatch(page);
    const times = TYPED.map(() => Infinity);
    for (let pass = 0; pass < PASSES; pass++) {
      for (const [i, text] of TYPED.entries()) {
        const batch = await spent(`(${type})(${JSON.stringify({ text, rounds: ROUNDS, pause: PAUSE })})`);
        times[i] = Math.min(times[i]!, batch / ROUNDS);
      }
    }
    times.sort((a, b) => a - b);
    const limit = tracks > 20_000 ? 16 : 5;
    const row = (what: string, value: number) => ({
      what: `${what} with ${tracks} tracks${whose}`,
      value,
      limit,
      unit: 'ms',
    });
    return [
      row('search, a usual keystroke', times[Math.floor(times.length / 2)]!),
      row('search, the slowest keystroke', times.at(-1)!),
    ];
  } finally {
    await close();
  }
}

/** Runs in the page. The pause itself is no work: what follows it is done at once. */
function type({ text, rounds, pause }: { text: string; rounds: number; pause: number }): void {
  const box = document.getElementById('q') as HTMLInputElement;
  const later = globalThis.setTimeout;
  globalThis.setTimeout = ((step: () => void, ms?: number) => {
    if (ms !== pause) return later(step, ms);
    step();
    return 0;
  }) as typeof globalThis.setTimeout;
  for (let round = 0; round < rounds; round++) {
    box.value = text;
    box.dispatchEvent(new Event('input', { bubbles: true }));
    document.getElementById('center')!.getBoundingClientRect();
  }
  globalThis.setTimeout = later;
}

const LONG = 5000;
const LISTS = 1667;
const OPENINGS = 5;
/** Pictures of one scroll, the pixels between them, and how often the same way is gone. */
const PICTURES = 60;
const STEP = 40;
const SCROLLS = 7;

/** From the click to the finished layout, and the longest that a picture takes while the list is scrolled. */
export async function measureLists(): Promise<Row[]> {
  const snapshot = demoCatalog(2 * LONG, Date.now());
  const ids = snapshot.tracks.map((track) => track.id);
  snapshot.playlists = Array.from({ length: LISTS }, (_, i) => ({
    id: i + 1,
    t: `List ${i + 1}`,
    tr: ids.slice(i, i ? i + 20 : LONG),
  }));
  const { page, close } = await openPage({ snapshot });
  try {
    const spent = await stopwatch(page);
    const opening = async (view: string) => {
      await page.click('#btn-home');
      return spent(`(${openView})(${JSON.stringify(view)})`);
    };
    const rows: Row[] = [];
    for (const [what, view] of [
      [`${LONG} songs`, 'playlist'],
      [`${LISTS} playlists`, 'playlists'],
    ] as const) {
      const opened = least(await several(OPENINGS, () => opening(view)));
      rows.push({ what: `a list of ${what}`, value: opened, limit: 100, unit: 'ms' });
      // Half of what a picture may take, for a slower computer.
      const scrolls = await several(SCROLLS, () => scroll(page));
      const pictures = Array.from({ length: PICTURES }, (_, i) => least(scrolls.map((times) => times[i]!)));
      rows.push({ what: `scrolling ${what}, the slowest picture`, value: Math.max(...pictures), limit: 8, unit: 'ms' });
    }
    return rows;
  } finally {
    await close();
  }
}

/** Runs in the page: follows a link to the view. */
function openView(view: string): void {
  const link = document.createElement('button');
  Object.assign(link.dataset, { open: view, id: '1' });
  document.body.append(link);
  link.click();
  link.remove();
  document.getElementById('center')!.getBoundingClientRect();
}

/** From the top of the list down, a little with each picture: the page's work for every one of them. */
async function scroll(page: Page): Promise<number[]> {
  const { width, height } = page.viewportSize()!;
  await page.mouse.move(width / 2, height / 2);
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['cc', 'blink.user_timing'] });
  await page.evaluate(
    async ({ pictures, step }) => {
      const center = document.getElementById('center')!;
      center.scrollTo(0, 0);
      // What the way back has brought is drawn before it counts.
      for (let i = -pictures; i < pictures; i++) {
        await new Promise(requestAnimationFrame);
        if (i < 0) continue;
        performance.mark('scrolled');
        center.scrollBy(0, step);
      }
    },
    { pictures: PICTURES, step: STEP },
  );
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  const named = (name: string) => traceEvents.filter((event) => event.name === name).sort((a, b) => a.ts - b.ts);
  const pictures = named('ProxyMain::BeginMainFrame');
  return named('scrolled').map(({ ts, tid }) => {
    return pictures.findLast((picture) => picture.tid === tid && picture.tdur && picture.ts <= ts)!.tdur! / 1000;
  });
}

/** When it began, and how many microseconds its thread has worked on it. */
type TraceEvent = { name: string; tid: number; ts: number; tdur?: number };
