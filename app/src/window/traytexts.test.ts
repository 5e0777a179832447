/*
 * Checks where the program's name stands in the macOS menu: before the label in Korean and
 * Japanese, after it in English, which also serves `de`, a language without a list.
 */
import { expect, test, vi } from 'vitest';

vi.mock('electron', () => ({ app: {} }));
const { menuLabels } = await import('./traytexts.ts');

test.each([
  ['de', 'About Player', 'Hide Player', 'Show All'],
  ['ko', 'Player 정보', 'Player 가리기', '모두 보기'],
  ['ja', 'Player について', 'Player 隠す', 'すべてを表示'],
])('the menu of macOS in %s', (lang, about, hide, showAll) => {
  expect(menuLabels(lang, 'Player')).toMatchObject({ about, hide, showAll });
});
