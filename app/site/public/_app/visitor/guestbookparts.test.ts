/*
 * Checks which page buttons the pager offers, by boiling its markup down to a short line of text
 * and comparing that with a table of cases, among them the edges of a group of ten.
 */
import { beforeAll, expect, test } from 'vitest';
import { gbPager } from './guestbookparts.ts';

beforeAll(() => {
  globalThis.TVR = { t: (key: string) => key } as TvrGlobal;
});

/** The buttons with the pages they lead to; the current one in brackets, disabled ones left out. */
function buttons(page: number, pages: number): string {
  // Captures the target page, the remaining attributes and the label's first character, which is
  // enough to tell a number from an arrow.
  const found = gbPager(page, pages).text.matchAll(/data-gb-page="(\d+)"([^>]*)>(.)/g);
  return [...found]
    .filter(([, , state]) => !state!.includes('disabled'))
    .map(([, to, state, sign]) => (/\d/.test(sign!) ? (state!.includes('is-on') ? `[${to}]` : to) : `${sign}${to}`))
    .join(' ');
}

test.each([
  [1, 1, ''],
  [2, 3, '1 [2] 3'],
  [10, 10, '1 2 3 4 5 6 7 8 9 [10]'],
  [1, 11, '[1] 2 3 4 5 6 7 8 9 10 ›11'],
  [13, 25, '‹10 11 12 [13] 14 15 16 17 18 19 20 ›21'],
  [25, 25, '‹20 21 22 23 24 [25]'],
])('page %i of %i: %s', (page, pages, shown) => {
  expect(buttons(page, pages)).toBe(shown);
});
