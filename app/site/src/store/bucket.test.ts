/*
 * Checks which refused writes `patient` repeats. Each case makes a fake bucket throw a given
 * number of times, lets the pauses run on a fake clock, and compares the outcome, the count of
 * stored values and a plain property read through the proxy.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Bucket } from '../common/env.ts';
import { patient } from './bucket.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A bucket that refuses the first writes. */
function refusing(times: number, reason: string) {
  const written: unknown[] = [];
  const bucket = {
    site: 'mia',
    async put(_key: string, value: unknown) {
      // Counts down with each attempt: with 3, three calls throw and the fourth stores, which is
      // within the six tries of `patient`.
      if (times-- > 0) throw new Error(reason);
      written.push(value);
      return { etag: 'e' };
    },
  };
  return { bucket: patient(bucket as unknown as Bucket), written };
}

const BUSY = 'put: Reduce your concurrent request rate for the same object. (10058)';

test.each<[what: string, times: number, reason: string, body: string | ReadableStream, written: number]>([
  ['waits until the key can be written again', 3, BUSY, 'x', 1],
  ['gives up in the end', 99, BUSY, 'x', 0],
  ['does not repeat other failures', 1, 'put: Internal error (10001)', 'x', 0],
  ['does not send half a stream', 1, BUSY, new ReadableStream(), 0],
])('%s', async (_what, times, reason, body, written) => {
  const { bucket, written: values } = refusing(times, reason);
  const outcome = bucket.put('meta/db.json', body).then(
    (object) => object?.etag,
    (error) => error.message,
  );
  // The write waits on fake timers, so it has to be started before this and awaited after it.
  await vi.runAllTimersAsync();
  expect([await outcome, values.length, bucket.site]).toEqual([written ? 'e' : reason, written, 'mia']);
});
