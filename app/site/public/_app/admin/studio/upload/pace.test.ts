/*
 * Runs `paced` on a fake clock that starts at 0 and notes when each write ends. The calls share
 * the module's last write time, so their order matters.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { paced } from './pace.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

it('leaves a second between changes of the database, however quickly the site answers', async () => {
  const writes: number[] = [];
  const write = (sending: number) => async () => {
    await new Promise((resolve) => setTimeout(resolve, sending));
    writes.push(performance.now());
  };
  const all = (async () => {
    await paced(write(0));
    await paced(write(10));
    // The audio of a song is on its way for longer than that anyway.
    await paced(write(3000), 3000);
    await paced(() => Promise.reject(new Error('refused'))).catch(() => {});
    await paced(write(0));
  })();
  await vi.runAllTimersAsync();
  await all;
  // The second waits until 1000 and sends for 10. The third needs no wait, as its 3000 of sending
  // cover the gap. The refused one ends at 5010 and still counts, hence 6010.
  expect(writes).toEqual([0, 1010, 4010, 6010]);
});
