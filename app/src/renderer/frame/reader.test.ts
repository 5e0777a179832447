// The parts that the worker makes of a catalog are the whole catalog again.
import { expect, test } from 'vitest';
import { demoCatalog } from '../testing/harness.ts';
import { partsOf } from './reader.ts';

test.each([
  ['a catalog with long lists', demoCatalog(1300)],
  ['one that lacks some of them', { v: 1, tracks: [], members: null, labels: {} }],
])('%s', (_, catalog) => {
  const [head, ...parts] = [...partsOf(new TextEncoder().encode(JSON.stringify(catalog)))];
  const read = JSON.parse(head!.text);
  for (const part of parts) if (part) read[part.list!].push(...JSON.parse(part.text));
  expect(read).toEqual(catalog);
  expect(parts.findIndex((part) => !part)).toBe(parts.length - 1);
});
