/*
 * Pins the two pure functions of the slot module: a text's minute of the day, and turns across
 * midnight.
 */
import { expect, test } from 'vitest';
import type { Env } from '../common/env.ts';
import { isTurn, slotOf } from './slot.ts';

test('a site’s minute comes from its name', () => {
  expect([slotOf('site_42'), slotOf('tvr')]).toEqual([901, 1191]);
});

// Minute 0 is 1 past target 1439, outside step 1; 'x' counts as 1, '90' as 30.
test.each([
  ['1', 1439, 1439, 1440, true],
  ['1', 0, 1439, 1440, false],
  ['5', 3, 1439, 1440, true],
  ['5', 4, 1439, 1440, false],
  ['x', 65, 5, 60, true],
  ['90', 29, 0, 60, true],
  ['90', 30, 0, 60, false],
])('with a step of %s, minute %i is the turn of %i of %i: %s', (TVR_CRON_STEP, minute, target, period, turn) => {
  expect(isTurn({ TVR_CRON_STEP } as Env, minute, target, period)).toBe(turn);
});
