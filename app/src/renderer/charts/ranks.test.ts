import { expect, test } from 'vitest';
import type { RankEntry } from '../views/cards.ts';
import { chRenumber } from './ranks.ts';

const entries = (...list: [r: number, m: RankEntry['m']][]) => list.map(([r, m], id) => ({ id, r, m }));

test.each([
  // Before, the second one stood above the first.
  [entries([40, 2], [80, -50]), entries([1, 1], [2, -1])],
  [entries([3, 'n'], [5, 4], [6, null], [9, 'r'], [12, -1]), entries([1, 'n'], [2, -1], [3, null], [4, 'r'], [5, -3])],
  // Two that stood in one place keep their order.
  [entries([2, 3], [5, 0]), entries([1, 0], [2, 0])],
  [[], []],
])('%j becomes %j', (before, after) => {
  expect(chRenumber(before)).toEqual(after);
});
