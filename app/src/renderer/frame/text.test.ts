// Text lookup and formats, and the tables themselves against the program that reads them.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

// The modules read `I18N` and `SETTINGS` once, while they load, so both globals must exist before
// the imports below run.
vi.hoisted(() => {
  const tables = {
    en: {
      both: 'English',
      only: 'Only English',
      n: '{n} of {n}, {m}',
      songs: '{n} songs',
      'songs.one': '{n} song',
      'both.one': 'One',
    },
    ja: { both: '日本語', empty: '' },
  };
  // `k1` is not two letters, which is what makes `CC` empty in the test of formats.
  Object.assign(globalThis, { I18N: tables, SETTINGS: { lang: 'ja', country: 'k1' } });
});
const { fmt, t, uniq } = await import('./text.ts');
const { CC } = await import('./state.ts');

// The odd rows each hold a rule: `constructor` must not find an inherited property, an empty
// translation counts as found, `$&` goes in literally although `replace` gives it a meaning, and a
// place without a value stays. In the last row the plain Japanese text wins over the English
// singular.
test.each([
  ['both', undefined, '日本語'],
  ['only', undefined, 'Only English'],
  ['nowhere.at_all', undefined, 'nowhere.at_all'],
  ['constructor', undefined, 'constructor'],
  ['empty', undefined, ''],
  ['n', { n: '$&', x: 1 }, '$& of $&, {m}'],
  ['songs', { n: 1 }, '1 song'],
  ['songs', { n: '21' }, '21 songs'],
  ['both', { n: 1 }, '日本語'],
])('text of %s', (key, params, text) => expect(t(key, params)).toBe(text));

test('formats', () => {
  expect([-5, undefined, 59.9, 600, 3725].map(fmt)).toEqual(['0:00', '0:00', '0:59', '10:00', '62:05']);
  expect(uniq([{ a: 1 }, { a: 2 }, { a: 1, b: 1 }], (x) => x.a)).toEqual([{ a: 1 }, { a: 2 }]);
  expect(CC).toBe('');
});

const renderer = join(import.meta.dirname, '..');
const table = (name: string) =>
  JSON.parse(readFileSync(join(renderer, 'texts', name), 'utf8')) as Record<string, string>;
const english = { ...table('en.json'), ...table('games/en.json') };

test('every text that the page names is in the English table', () => {
  // The lookbehind leaves out `.test.ts` files, whose made-up keys are in no table.
  const sources = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).filter((f) =>
    /(?<!\.test)\.(ts|html)$/.test(f),
  );
  const missing = sources.flatMap((file) => {
    const source = readFileSync(join(renderer, file), 'utf8');
    // Only a literal key directly after `t('`, `data-tip="` or `data-i18n="` is seen. A key picked
    // by a condition inside the call goes unchecked, and a prefix that ends in a dot doesn't
    // match.
    const named = source.matchAll(/(?:\bt\(\s*'|data-(?:tip|i18n)=")([a-z][a-z0-9_.]*[a-z0-9_])['"]/g);
    return [...named].filter(([, key]) => !(key! in english)).map(([, key]) => `${file}: ${key}`);
  });
  expect(missing).toEqual([]);
});

test.each(
  readdirSync(join(renderer, 'texts'), { recursive: true, encoding: 'utf8' }).filter((f) => f.endsWith('.json')),
)('texts/%s is whole', (file) => {
  // Sorting lets a language put its places in another order, but each must occur as often as in
  // English. A key that English lacks compares as a text without places.
  const places = (text = '') => text.match(/\{\w+\}/g)?.sort() ?? [];
  const wrong = Object.entries(table(file)).filter(
    ([key, text]) =>
      !text || text === key || text !== text.trim() || String(places(text)) !== String(places(english[key])),
  );
  expect(wrong).toEqual([]);
});
