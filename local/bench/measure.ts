// What the measurements have in common: the form of their results, and a clock that other programs don't disturb.
import type { Page } from 'playwright-core';

/** One line of the table: what was measured, and what it may be at most. */
export type Row = { what: string; value: number; limit: number; unit: string };

export const CPU = 'ms of CPU time';

/** Measures, in milliseconds of processor time, how long a page's own thread is busy with what is done to the page. */
export async function stopwatch(page: Page): Promise<(work: () => Promise<unknown>) => Promise<number>> {
  const channel = await page.context().newCDPSession(page);
  await channel.send('Performance.enable', { timeDomain: 'threadTicks' });
  const now = async () => {
    const { metrics } = await channel.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ThreadTime')!.value * 1000;
  };
  const spent = async (work: () => Promise<unknown>) => {
    const before = await now();
    await work();
    return (await now()) - before;
  };
  // What it costs to ask the page for anything at all is none of the work.
  const asking = least(await several(20, () => spent(() => page.evaluate(() => 0))));
  return async (work) => Math.max(0, (await spent(work)) - asking);
}

export async function several<T>(times: number, measure: () => Promise<T>): Promise<T[]> {
  const all: T[] = [];
  for (let i = 0; i < times; i++) all.push(await measure());
  return all;
}

/** Whatever else a computer does only adds to a time, so the shortest of several is nearest to the truth. */
export function least(times: readonly number[]): number {
  return Math.min(...times);
}
