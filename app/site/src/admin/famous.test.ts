/*
 * Packs lists of famous names and checks which artist names match them. The real list is packed
 * once for the two tables of examples, while the last test packs a small list of its own to show
 * how each kind of entry matches.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { check, pack } from './nametable.ts';

const table = pack(readFileSync(new URL('famous-names.txt', import.meta.url), 'utf8'));

test.each([
  'Beyoncé',
  'ＢＥＹＯＮＣÉ',
  'Taylor – Swift (fan club)',
  'The   BEATLES!',
  'A$AP Rocky',
  'Queen',
  '나의방탄소년단노래',
  '宇多田ひかる',
])('%s is famous', (name) => {
  expect(check(name, table)).toBeDefined();
});

test.each([
  '',
  ' - ',
  'Mia',
  'My Music',
  'Queen of Hearts',
  'Beyoncelike',
  'Tide',
  '바다',
  '夜',
  'Harbour Lights',
  'constructor',
])('%j is free', (name) => {
  expect(check(name, table)).toBeUndefined();
});

test('each spelling of the list is found in its place', () => {
  // "=Air" fits only the whole name, so "Air Supply" is free.
  const small = pack('# Queen\n=Air | ~소녀시대\nU2\nSigur Rós\n周杰倫\n');
  const found = [
    'Air',
    'Air Supply',
    '소녀시대 팬',
    '소녀시대팬',
    'U2',
    'U2 songs',
    'the sigur-ros',
    'sigurros',
    '我的周杰倫歌',
    '周杰',
  ];
  expect(found.map((name) => check(name, small))).toEqual([
    'air',
    undefined,
    '소녀시대',
    undefined,
    'u2',
    undefined,
    'sigurros',
    'sigurros',
    '周杰倫',
    undefined,
  ]);
});
