// What the measurements have in common: the form of their results, and a clock that other programs don't disturb.
import type { Page } from 'playwright-core';

/** One line of the table: what was measured, and what it may be at most. */
export type Row = { what: string; value: number; limit: number; unit: string };

/**
 * Runs an expression in a page and answers how many milliseconds it took. Two clocks tell that, and each may show too
 * much: the one on the wall goes on while other programs have the processor, the one of the page's thread also counts
 * the picture that is drawn afterwards.
 */
export async function stopwatch(page: Page): Promise<(expression: string) => Promise<number>> {
  const busy = await workOf(page);
  return async (expression) => {
    const before = await busy();
    const wall = await page.evaluate<number>(
      `(() => { const start = performance.now(); ${expression}; return performance.now() - start; })()`,
    );
    return Math.min(wall, (await busy()) - before);
  };
}

/** Asks for the milliseconds that the page's thread has worked so far, with all pictures that it has drawn. */
async function workOf(page: Page): Promise<() => Promise<number>> {
  const channel = await page.context().newCDPSession(page);
  await channel.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await channel.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ThreadTime')!.value * 1000;
  };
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
