/*
 * Checks the written forms of times, numbers and sizes, with odd input among them. The formats
 * read the language from the global `TVR` at each call, so it is set anew before every test.
 */
import { beforeEach, expect, test } from 'vitest';
import { clock, fmtBytes, fmtClock, fmtCount, fmtNum } from './formats.ts';

beforeEach(() => {
  Object.assign(globalThis, { TVR: { lang: 'en' } });
});

test('times', () => {
  expect([187.9, 3600, -3, Number.NaN].map(clock)).toEqual(['3:07', '60:00', '0:00', '0:00']);
  expect(fmtClock('2026-03-04T21:05:00')).toBe('3/4, 09:05 PM');
  expect(fmtClock('soon')).toBe('');
});

test('numbers, short where the language has a short form', () => {
  expect([fmtNum(12_345), fmtCount(9999), fmtCount(12_345)]).toEqual(['12,345', '9,999', '12.3K']);
  TVR.lang = 'ko';
  expect(fmtCount(12_345)).toBe('1.23만');
  // No valid language tag, so `toLocaleString` throws and the plain digits remain.
  TVR.lang = 'no language';
  expect(fmtCount(12_345)).toBe('12345');
});

test('sizes', () => {
  expect([999, 1500, 15_240_000, 1e10].map(fmtBytes)).toEqual(['999 B', '2 KB', '15.2 MB', '10.00 GB']);
});
