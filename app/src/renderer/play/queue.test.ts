// The order of the queue, as tables.
import { expect, test } from 'vitest';
import { after, before, onlyKnown, shuffled } from './queue.ts';

/**
 * Each character is one song id, so a whole queue can be written as a word.
 */
const list = (text: string) => [...text];
/** Small letters are songs that the catalog no longer holds. */
const known = (id: string | number) => /[A-Z]/.test(String(id));

// The new place is the number of known songs before the old one. In 'aBcDE' at 3 that is B alone,
// so D stands at 1 in 'BDE'. In 'ABc' at 2 the count of 2 would lie behind 'AB' and is cut to 1.
test.each([
  ['the pressed song', 'ABCD', 2, 'ABCD', 'C'],
  ['the pressed song behind unknown ones', 'aBcDE', 3, 'BDE', 'D'],
  ['the next one after an unknown song', 'AbCD', 1, 'ACD', 'C'],
  ['the last one when nothing follows', 'ABc', 2, 'AB', 'B'],
  ['the first one for a place before the list', 'ABC', -1, 'ABC', 'A'],
  ['nothing', 'abc', 1, '', undefined],
])('a list starts with %s', (_what, ids, start, queue, first) => {
  const order = onlyKnown(list(ids), start, known);
  expect([order.ids.join(''), order.ids[order.at]]).toEqual([queue, first]);
});

test('shuffling keeps the song that plays in front, loses none and is fair', () => {
  const order = { ids: list('ABCD'), at: 2 };
  const seen = new Map<string, number>();
  for (let i = 0; i < 6000; i++) {
    const { ids, at } = shuffled(order);
    expect([ids[at], [...ids].sort().join('')]).toEqual(['C', 'ABCD']);
    seen.set(ids.join(''), (seen.get(ids.join('')) ?? 0) + 1);
  }
  // Six orders of the other three, each about a thousand times.
  expect(seen.size).toBe(6);
  // With 6000 tries and a chance of one in six, the standard deviation is about 29, so a fair
  // shuffle practically never strays by 200.
  for (const times of seen.values()) expect(Math.abs(times - 1000)).toBeLessThan(200);
  expect(shuffled({ ids: [], at: -1 })).toEqual({ ids: [], at: 0 });
  // The swaps happen in a copy; the list that was handed in keeps its order.
  expect(order.ids.join('')).toBe('ABCD');
});

// With wrapping, the search ends on the starting place itself: from B in 'aBcc' it looks at 2, 3
// and 0, then finds 1 again.
test.each([
  ['ABC', 0, { next: 1, wrapped: 1, previous: undefined }],
  ['ABC', 2, { next: undefined, wrapped: 0, previous: 1 }],
  ['AbcD', 0, { next: 3, wrapped: 3, previous: undefined }],
  ['AbcD', 3, { next: undefined, wrapped: 0, previous: 0 }],
  ['aBcc', 1, { next: undefined, wrapped: 1, previous: undefined }],
  ['abc', 1, { next: undefined, wrapped: undefined, previous: undefined }],
])('from %s at %i', (ids, at, places) => {
  const order = { ids: list(ids), at };
  expect({
    next: after(order, known, false),
    wrapped: after(order, known, true),
    previous: before(order, known),
  }).toEqual(places);
});
