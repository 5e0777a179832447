// How long the page takes to make its indexes from a catalog, and how long it stops when a new one arrives.
import { least, type Row, several, stopwatch } from '../../../../local/bench/measure.ts';
import type { Bridge } from '../../bridge/table.ts';
import { demoCatalog, openPage, type Receiving } from '../testing/harness.ts';

declare const tvr: Bridge;
declare const harnessTell: Receiving['harnessTell'];
declare const file: Uint8Array;
declare let arriving: Uint8Array;

const TIMES = 7;

export async function measureIndex(tracks: number): Promise<Row[]> {
  const entry = new URL('../testing/benchpage.ts', import.meta.url);
  const { page, close } = await openPage({ snapshot: demoCatalog(tracks, Date.now()), entry });
  try {
    const spent = await stopwatch(page);
    const value = least(await several(TIMES, () => spent('indexAgain()')));
    return [{ what: `index, ${tracks} tracks`, value, limit: tracks > 20_000 ? 1000 : 100, unit: 'ms' }];
  } finally {
    await close();
  }
}

const UPDATES = 3;
/** On a busy computer a large catalog takes its time. */
const UPDATE_MS = 120_000;

/** The longest task of the page from the arriving file to the end of all work that it makes, with the home view open. */
export async function measureUpdate(tracks: number): Promise<Row[]> {
  const { page, close } = await openPage({ snapshot: demoCatalog(tracks, Date.now()) });
  const browser = page.context().browser()!;
  try {
    await page.evaluate(async () => {
      const { data } = await tvr.snapshot();
      Object.assign(globalThis, { file: data, arriving: null });
    });
    const longest = await several(UPDATES, async () => {
      await page.evaluate(() => {
        arriving = file.slice();
      });
      await page.requestGC();
      await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline', '__metadata'] });
      await page.evaluate(async () => {
        harnessTell('onSnapshot', arriving);
        await new Promise((next) => setTimeout(next));
        const { ariaBusy } = document.getElementById('center')!;
        if (ariaBusy !== 'true') throw new Error('The page takes no notice of the new catalog.');
      });
      await page.waitForSelector('#center:not([aria-busy])', { timeout: UPDATE_MS });
      await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
      return longestTask(JSON.parse(String(await browser.stopTracing())).traceEvents);
    });
    return [{ what: `longest stop for a new catalog, ${tracks} tracks`, value: least(longest), limit: 50, unit: 'ms' }];
  } finally {
    await close();
  }
}

type TraceEvent = { name: string; pid: number; tid: number; dur?: number; tdur?: number; args: { name?: string } };

/** In ms, by whichever clock shows less: other programs may have had the processor meanwhile. */
function longestTask(events: TraceEvent[]): number {
  const thread = ({ pid, tid }: TraceEvent) => `${pid}:${tid}`;
  const pages = events.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain').map(thread);
  const tasks = events.filter((event) => event.name === 'RunTask' && pages.includes(thread(event)));
  if (!tasks.length) throw new Error('The browser has kept no record of its work.');
  return Math.max(...tasks.map(({ dur = 0, tdur = dur }) => Math.min(dur, tdur))) / 1000;
}
