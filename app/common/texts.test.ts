// How texts are found, and the texts themselves: every language against English.
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { LANGUAGES, SITE_ORDER } from './languages.ts';
import { countForm, findText, type TextTable } from './texts.ts';

const ENGLISH = { both: 'English', 'both.one': 'One', songs: '{n} songs', 'songs.one': '{n} song', two: '{a} {b} {a}' };
const GERMAN = { both: 'Deutsch', empty: '' };

test.each([
  ['both', undefined, 'Deutsch'],
  ['songs', undefined, '{n} songs'],
  ['empty', undefined, ''],
  ['constructor', {}, 'constructor'],
  ['no.{n}', { n: 1 }, 'no.{n}'],
  ['two', { a: '{b}', b: null }, '{b} {b} {b}'],
  ['songs', { n: 1 }, '1 song'],
  // One thing and many are called by the same language.
  ['both', { n: 1 }, 'Deutsch'],
])('the text of %s with %j', (key, params, text) => {
  expect(findText([GERMAN, ENGLISH], key, params)).toBe(text);
});

test.each([
  ['en', { 'n.one': '', 'n.other': '' }, [0, 1, 2], 'other one other'],
  ['fr', { 'n.one': '', 'n.other': '' }, [0, 1, 2], 'one one other'],
  ['ru', { 'n.one': '', 'n.few': '', 'n.many': '' }, [1, 3, 5, 21], 'one few many one'],
  ['ru', { 'n.one': '', 'n.other': '' }, [3, 5], 'other other'],
  ['de', { 'n.other': '' }, [1], 'other'],
  ['de', {}, [1, 2], 'one other'],
  ['no language', {}, [1, 2], 'one other'],
])('the forms of a counted text in %s', (language, table: TextTable, counts, forms) => {
  expect(counts.map((n) => countForm(table, language, 'n', n)).join(' ')).toBe(forms);
});

/** Folders of texts, a file per language. Only where it says so must a language have every text. */
const FOLDERS: [folder: string, isWhole: boolean][] = [
  ['site/public/_app/lang', true],
  ['site/public/_app/lang-seo', true],
  ['site/public/_app/lang-admin', false],
  ['src/renderer/texts', false],
  ['src/renderer/texts/games', true],
];
const app = join(import.meta.dirname, '..');
const PLURAL = /\.(one|few|many|other)$/;
/** What a text has in common with its translations: places to fill, marks and line breaks. */
const marksOf = (text: string) => (text.match(/\{\{?\w+\}?\}|\*\*|\[\[|\]\]|\n/g) ?? []).sort().join(' ');

describe.each(FOLDERS)('%s', (folder, isWhole) => {
  const read = (code: string) => JSON.parse(readFileSync(join(app, folder, `${code}.json`), 'utf8')) as TextTable;
  const english = read('en');
  const codes = readdirSync(join(app, folder)).flatMap((name) =>
    name.endsWith('.json') ? basename(name, '.json') : [],
  );

  test.each(codes)('%s', (code) => {
    expect(Object.keys(LANGUAGES)).toContain(code);
    const table = read(code);
    const faults = Object.entries(table).flatMap(([key, text]) => {
      const model = english[key] ?? english[key.replace(PLURAL, '.other')];
      if (model === undefined) return `${key} is no text of the program`;
      if (!text.trim()) return `${key} is empty`;
      if (text !== text.trim() && model === model.trim()) return `${key} has outer spaces`;
      // "One song" may do without the number.
      const isFree = PLURAL.test(key) && !key.endsWith('.other');
      return isFree || marksOf(text) === marksOf(model) ? [] : `${key} has other places or marks than "${model}"`;
    });
    const hasSingular = new Intl.PluralRules(code).resolvedOptions().pluralCategories.includes('one');
    const missing = Object.keys(english).filter(
      (key) => !Object.hasOwn(table, key) && (hasSingular || !key.endsWith('.one')),
    );
    expect([...faults, ...(isWhole ? missing.map((key) => `${key} is missing`) : [])]).toEqual([]);
  });
});

test('the texts of the admin screen replace none of the visitor page', () => {
  const [visitor, admin] = ['lang', 'lang-admin'].map((name) =>
    Object.keys(JSON.parse(readFileSync(join(app, `site/public/_app/${name}/en.json`), 'utf8'))),
  );
  expect(admin!.filter((key) => visitor!.includes(key))).toEqual([]);
});

test('a site offers every language, each once', () => {
  expect(SITE_ORDER.toSorted()).toEqual(Object.keys(LANGUAGES).sort());
});
