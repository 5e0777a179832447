// How texts are found, and the texts themselves: every language against English.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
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

/** Folders of texts, a file per language, and the languages that have every text. The others have the same ones among
 * themselves, and English for the rest. */
const ALL = Object.keys(LANGUAGES);
const FOLDERS: [folder: string, whole: string[]][] = [
  ['site/public/_app/lang', ALL],
  ['site/public/_app/lang-seo', ALL],
  ['site/public/_app/lang-admin', ['ko', 'ja']],
  ['src/renderer/texts', ['ko', 'ja']],
  ['src/renderer/texts/games', ALL],
];
const app = join(import.meta.dirname, '..');
const read = (folder: string, code: string) => JSON.parse(readFileSync(join(app, folder, `${code}.json`), 'utf8'));
const PLURAL = /\.(one|few|many|other)$/;
/** What a text has in common with its translations: places to fill, marks and line breaks. */
const marksOf = (text: string) => (text.match(/\{\{?\w+\}?\}|\*\*|\[\[|\]\]|\n/g) ?? []).sort().join(' ');

describe.each(FOLDERS)('%s', (folder, whole) => {
  const english: TextTable = read(folder, 'en');
  const shared = Object.keys(read(folder, 'de'));

  test.each(ALL)('%s', (code) => {
    const table: TextTable = read(folder, code);
    const faults = Object.entries(table).flatMap(([key, text]) => {
      const model = english[key] ?? english[key.replace(PLURAL, '.other')];
      if (model === undefined) return `${key} is no text of the program`;
      if (!text.trim() || text === key) return `${key} is empty`;
      if (text !== text.trim() && model === model.trim()) return `${key} has outer spaces`;
      // "One song" may do without the number.
      const isFree = PLURAL.test(key) && !key.endsWith('.other');
      return isFree || marksOf(text) === marksOf(model) ? [] : `${key} has other places or marks than "${model}"`;
    });
    const hasSingular = new Intl.PluralRules(code).resolvedOptions().pluralCategories.includes('one');
    // A language that says "one song" like "many songs" needs no text of its own for it.
    const isNeeded = (key: string) =>
      !key.endsWith('.one') || (hasSingular && Object.hasOwn(english, key.replace(/one$/, 'other')));
    const missing = (whole.includes(code) ? Object.keys(english) : shared).filter(
      (key) => !Object.hasOwn(table, key) && isNeeded(key),
    );
    expect([...faults, ...missing.map((key) => `${key} is missing`)]).toEqual([]);
  });
});

describe('the help of the admin screen', () => {
  type Book = Record<string, Record<string, string>>;
  const english: Book = read('site/public/_app/lang-help', 'en');
  /** Buttons on other pages, which are in English, and on screens that this edition of the site doesn't have. */
  const elsewhere = [
    'Copy',
    'Create Token',
    'Continue to summary',
    'HTML tag',
    'Verify',
    'Refresh now',
    'Add selected →',
  ];
  const labelsIn = (text: string) => [...text.matchAll(/\[\[(.+?)\]\]/g)].map(([, label]) => label!);
  /** Names and numbers on a button are left out where somebody speaks of it. */
  const bare = (label: string) => label.replace(/\{\w+\}|[…○()（）\s]/g, '');
  const screen = (code: string) =>
    ['lang', 'lang-admin'].flatMap((folder) => Object.entries<string>(read(`site/public/_app/${folder}`, code)));
  const englishScreen = screen('en');
  const keysOf = new Map<string, string[]>();
  for (const [key, label] of englishScreen) keysOf.set(bare(label), [...(keysOf.get(bare(label)) ?? []), key]);

  test.each(ALL)('%s', (code) => {
    const book: Book = read('site/public/_app/lang-help', code);
    const texts = new Map([...englishScreen, ...screen(code)]);
    const faults = Object.entries(book).flatMap(([key, entry]) => {
      const model = english[key] ?? {};
      if (Object.keys(entry).join() !== Object.keys(model).join()) return `${key} has other parts`;
      return Object.entries(entry).flatMap(([part, text]) => {
        const [marks, expected] = [text, model[part]!].map((one) => marksOf(one.replace(/\{\w+\}/g, '')));
        if (!text.trim() || marks !== expected) return `${key} ${part} is empty or has other marks`;
        const wanted = labelsIn(model[part]!);
        // A button has the name that it has on the screen of the language.
        const names = wanted.flatMap((label) => keysOf.get(bare(label)) ?? []).map((id) => bare(texts.get(id)!));
        const isFree = wanted.some((label) => elsewhere.includes(label));
        return labelsIn(text)
          .filter((label) => !isFree && !names.includes(bare(label)))
          .map((label) => `${key} ${part}: no button is called ${label}`);
      });
    });
    const missing = Object.keys(read('site/public/_app/lang-help', 'de')).filter((key) => !book[key]);
    expect([...faults, ...missing]).toEqual([]);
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
