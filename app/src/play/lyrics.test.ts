/*
 * Checks how an answer about a prompt is read, cleaned and remembered, without a network: the memo
 * gets a clock that the test moves by hand. The last test is one long story whose steps build on
 * the same memo, so their order matters.
 */
import { expect, test, vi } from 'vitest';

// Loading lyrics.ts registers its handlers, so this has to stand in for the shell before the
// import below.
vi.mock('electron', () => ({ ipcMain: { handle() {} } }));
const { clean, makeMemo, parse } = await import('./lyrics.ts');

test.each([
  [200, { state: 'public', text: 'city pop \t\r\n\x07slow\r' }, { state: 'public', text: 'city pop\nslow' }],
  [200, { state: 'public', text: ' \n\t' }, { state: 'private' }],
  [200, { state: 'login' }, { state: 'login' }],
  [200, { state: 'sold' }, { state: 'off' }],
  [200, null, { state: 'off' }],
  [500, { state: 'public', text: 'x' }, { state: 'off' }],
])('a prompt answer %i %j', (status, body, answer) => {
  expect(parse(status, body)).toEqual(answer);
});

test('a prompt is cut after its blanks are gone', () => {
  // The "a" and the line break take two of the 3000 signs.
  expect(clean(`a   \n${'b'.repeat(5000)}`)).toBe(`a\n${'b'.repeat(2998)}`);
  // A million blanks are looked at once, not once for each of them.
  expect(clean(`a${' '.repeat(1_000_000)}b`)).toHaveLength(3000);
});

test('the service is asked no more often than needed', () => {
  let now = 1e12;
  const memo = makeMemo(() => now);
  const hour = 3_600_000;

  memo.put(1, { state: 'login' });
  expect(memo.get(2, false)).toEqual({ state: 'login' });
  expect(memo.get(2, true)).toBeUndefined();
  now += 6 * hour;
  expect(memo.get(2, false)).toBeUndefined();

  memo.put(1, { state: 'public', text: 'x' });
  expect(memo.get(1, true)).toEqual({ state: 'public', text: 'x' });
  now += hour / 6;
  expect(memo.get(1, true)).toBeUndefined();

  // Song 501 is one more than the memo holds, so the oldest, song 1, drops out.
  for (let id = 1; id <= 501; id++) memo.put(id, { state: 'private' });
  expect([memo.get(1, true), memo.get(2, true), memo.get(501, true)]).toEqual([
    undefined,
    { state: 'private' },
    { state: 'private' },
  ]);

  memo.put(9, { state: 'off' });
  expect(memo.get(501, true)).toEqual({ state: 'off' });
  // An "off" hides the stored songs without deleting them, and the next other answer lifts it.
  memo.put(9, { state: 'private' });
  expect(memo.get(501, true)).toEqual({ state: 'private' });

  // The clock was a year ahead and has been put right.
  memo.put(9, { state: 'off' });
  now -= 365 * 24 * hour;
  expect(memo.get(501, true)).toBeUndefined();
});
