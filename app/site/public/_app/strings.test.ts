// The texts of the site's pages, as the browser gets them.
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { leaveTab } from '../../../../local/tabs.ts';
import type { TextParams } from '../../../common/texts.ts';
import en from './lang/en.json';
import type { SiteError } from './shared/tvr.ts';
import { openTestSite, soon, type TestSite } from './testing/testsite.ts';

let site: TestSite;
beforeAll(async () => {
  site = await openTestSite([{ title: 'One', seconds: 1 }]);
});
// When `beforeAll` has failed, `site` is still undefined, and without the `?.` a second error here
// would distract from the first.
afterAll(() => site?.close());

/** A page with the texts alone, and the packs that `packs` answers: a script, an error, or never anything. */
async function openTexts(packs: Record<string, string | number> = {}): Promise<Page> {
  // The page's own script is answered with an empty body, so nothing but the test's calls works
  // with `TVR` after the start.
  return site.open('/closed', {
    async prepare(page) {
      // With a clock of its own the page can pass the five seconds that `requestPack` allows
      // without the test waiting for them.
      await page.clock.install();
      await page.route('**/_app/closed.js', (route) => route.fulfill({ body: '' }));
      await page.route('**/_app/lang/*', async (route) => {
        // The last part of the path without `.js` is the language, so `/_app/lang/ko.js?v=21`
        // looks up `ko`. For a language that `packs` leaves out, the route is neither fulfilled
        // nor aborted: the request hangs, and the page's timer has to end the wait.
        const answer = packs[new URL(route.request().url()).pathname.split('/').at(-1)!.replace('.js', '')];
        if (typeof answer === 'string') await route.fulfill({ body: answer, contentType: 'text/javascript' });
        else if (answer) await route.fulfill({ status: answer });
      });
    },
  });
}
/**
 * `requestPack` answers by whether the table is registered, not by whether the script loaded, so a
 * pack has to call `addLang` to count as there.
 */
const pack = (code: string, table: object) => `TVR.addLang('${code}', ${JSON.stringify(table)})`;

test('every text that the visitor page asks for is there', () => {
  const folder = fileURLToPath(new URL('./', import.meta.url));
  const sources = ['visitor', 'shared'].flatMap((name) =>
    readdirSync(folder + name)
      .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts'))
      .map((file) => `${name}/${file}`),
  );
  const used = sources.flatMap((name) => {
    const code = readFileSync(folder + name, 'utf8');
    // This finds keys written out in single quotes right behind the bracket; a key put together at
    // run time escapes it. A counted key needs two texts: `tn('plays.count'` asks for
    // `plays.count.one` and `plays.count.other`.
    const plain = [...code.matchAll(/\bt\('([\w.]+)'/g)].map(([, key]) => key!);
    return [...plain, ...[...code.matchAll(/\btn\('([\w.]+)'/g)].flatMap(([, key]) => [`${key}.one`, `${key}.other`])];
  });
  // If the patterns or folders stopped matching, the list would be empty and the next check would
  // pass without having looked at anything.
  expect(used.length).toBeGreaterThan(50);
  expect(used.filter((key) => !Object.hasOwn(en, key))).toEqual([]);
});

const RUSSIAN = { 'plays.count.one': '{n} один', 'plays.count.few': '{n} мало', 'plays.count.many': '{n} много' };
/**
 * The empty `nav.links` has to stay empty instead of falling back to English, and without a `.one`
 * the count 1 has to take `.other`.
 */
const GERMAN = { 'nav.links': '', 'plays.count.other': '{n}-mal', 'rank.up': '{n} rauf' };
type Case = [name: string, lang: string, call: ['t' | 'tn' | 'errText', ...unknown[]], text: string];
const CASES: Case[] = [
  ['a text', 'de', ['t', 'rank.up', { n: 0 }], '0 rauf'],
  ['one that the language lacks', 'de', ['t', 'nav.home'], 'Home'],
  ['an empty text', 'de', ['t', 'nav.links'], ''],
  ['an unknown key', 'en', ['t', 'constructor', {}], 'constructor'],
  ['a missing value', 'en', ['t', 'rank.up', { n: null }], 'up {n}'],
  ['a value that is no value of its own', 'en', ['t', 'rank.up', {}], 'up {n}'],
  ['braces for the reader', 'en', ['t', 'ads.left_note'], 'The left ad shows only in skins that have {{ad_left}}.'],
  ['one', 'en', ['tn', 'plays.count', 1], '1 play'],
  ['none', 'en', ['tn', 'plays.count', 0], '0 plays'],
  ['a number written by the caller', 'en', ['tn', 'plays.count', 12_345, { n: '12.3K' }], '12.3K plays'],
  ['a few', 'ru', ['tn', 'plays.count', 3], '3 мало'],
  ['many', 'ru', ['tn', 'plays.count', 5], '5 много'],
  ['twenty-one', 'ru', ['tn', 'plays.count', 21], '21 один'],
  ['one, where the language has a single form', 'de', ['tn', 'plays.count', 1], '1-mal'],
  ['a count that the language lacks', 'de', ['tn', 'hero.track_count', 1], '1 track'],
  ['no answer', 'en', ['errText', null], 'Network error. Check your connection and try again.'],
  [
    'an error',
    'en',
    ['errText', { code: 'err.rate_limited', params: { retry_after: 30 } }],
    'Too many requests. Try again in 30 seconds.',
  ],
  ['an unknown error', 'en', ['errText', { code: 'err.new' }], 'Something went wrong. (err.new)'],
];

test('looking texts up', async () => {
  const page = await openTexts({ de: pack('de', GERMAN), ru: pack('ru', RUSSIAN) });
  const found = await page.evaluate(async (cases) => {
    const texts = [];
    for (const [name, lang, [call, ...args]] of cases) {
      // A table stays registered, so the later German and Russian cases find it at once and load
      // nothing.
      await TVR.setLang(lang);
      if (call === 't') texts.push([name, TVR.t(...(args as [string, TextParams]))]);
      if (call === 'tn') texts.push([name, TVR.tn(...(args as [string, number, TextParams]))]);
      if (call === 'errText') texts.push([name, TVR.errText(args[0] as SiteError)]);
    }
    return texts;
  }, CASES);
  expect(found).toEqual(CASES.map(([name, , , text]) => [name, text]));
  await leaveTab(page);
});

test('the language that a page begins with', async () => {
  const page = await openTexts();
  // The stored language comes first, then the browser's, with each tag tried whole and then by its
  // first part, then the site's default. In the fourth case `xx`, `sv-se` and `sv` are all not
  // offered, which leaves `ja`.
  const cases: [stored: string, preferred: string[], siteDefault: string, lang: string][] = [
    ['ko', ['fr-CA', 'en'], 'ja', 'ko'],
    ['', ['fr-CA', 'en'], 'ja', 'fr'],
    ['', ['pt-BR'], 'ja', 'pt-br'],
    ['xx', ['sv-SE'], 'ja', 'ja'],
    ['', ['zh-CN', 'zh-TW'], 'ja', 'zh-tw'],
    ['', [], 'sv', 'en'],
  ];
  const picked = await page.evaluate(
    (all) =>
      all.map(([code, languages, siteDefault]) => {
        localStorage.setItem(TVR.STORE_KEY, code);
        // `configurable` lets the next case define the property again; without it the second
        // definition would throw.
        Object.defineProperty(navigator, 'languages', { value: languages, configurable: true });
        return TVR.pickLang(siteDefault);
      }),
    cases,
  );
  expect(picked).toEqual(cases.map(([, , , lang]) => lang));
  await leaveTab(page);
});

test('a language pack that never arrives leaves the page in English', async () => {
  const page = await openTexts({ ko: pack('ko', { 'nav.home': '홈' }), fr: 404 });
  const now = () => page.evaluate(() => [TVR.lang, document.documentElement.lang, localStorage.getItem(TVR.STORE_KEY)]);
  await page.evaluate(() => TVR.setLang('ko', true));
  expect(await now()).toEqual(['ko', 'ko', 'ko']);

  // The clock can only be paused at a time still ahead of it, and an hour is ample. From here on
  // timers run with `runFor` alone.
  await page.clock.pauseAt(Date.now() + 3_600_000);
  const waiting = page.evaluate(() => Promise.all([TVR.setLang('th', true), TVR.setLang('th', true)]));
  // The timer is set just before the script is added, so once the script is in the document the
  // five seconds have begun.
  await page.waitForFunction(() => document.querySelector('script[src*="/lang/th.js"]'));
  expect(await page.locator('script[src*="/lang/th.js"]').count()).toBe(1);
  await page.clock.runFor(4999);
  expect((await now())[0]).toBe('ko');
  await page.clock.runFor(1);
  expect(await waiting).toEqual(['en', 'en']);
  // Only a language whose pack is there gets remembered, so the earlier choice of Korean survives
  // the failed one.
  expect(await now()).toEqual(['en', 'en', 'ko']);

  // It comes after all, and the next one who asks has it.
  await page.addScriptTag({ content: pack('th', { 'nav.home': 'หน้าแรก' }) });
  expect(await page.evaluate(() => TVR.setLang('th'))).toBe('th');

  // A pack that couldn't be fetched is asked for anew.
  expect(await page.evaluate(() => TVR.loadLang('fr'))).toBe(false);
  expect(await page.evaluate(() => TVR.loadLang('fr'))).toBe(false);
  // `onerror` takes the failed load out of `loads`, so the second call adds a second script
  // instead of getting the old answer.
  expect(await page.locator('script[src*="/lang/fr.js"]').count()).toBe(2);
  await leaveTab(page);
});

test('choosing a language', async () => {
  const page = await openTexts({ ko: pack('ko', { 'lang.label': '언어' }), de: 500 });
  await page.evaluate(() => {
    const box = document.createElement('div');
    document.body.append(box);
    TVR.langSelect(box, () => document.body.append('again'));
  });
  const select = page.locator('.tvr-lang-select');
  expect(await select.locator('option').allTextContents()).toHaveLength(15);
  await select.selectOption('한국어');
  await soon(() => select.getAttribute('title')).toBe('언어');
  await select.selectOption('Deutsch');
  // The German pack fails, `setLang` falls back to English, and `label` sets the chooser to what
  // is really shown.
  await soon(() => select.inputValue()).toBe('en');
  expect(await page.evaluate(() => localStorage.getItem('tvr_lang'))).toBe('ko');
  expect(await page.locator('body').textContent()).toContain('againagain');
  await leaveTab(page);
});

test('a visitor from Korea reads Korean, after one request for texts', async () => {
  // Emptied in place, because the line goes on writing to this same array.
  site.line.asked.length = 0;
  const page = await site.open('/', { locale: 'ko-KR' });
  await soon(() => page.locator('#tvr-menu').textContent()).toContain('홈');
  expect(await page.locator('html').getAttribute('lang')).toBe('ko');
  // The number is `VERSION` in `strings.ts`; whoever raises it there has to raise it here.
  expect(site.line.asked.filter((one) => one.includes('/lang'))).toEqual(['GET /_app/lang/ko.js?v=21']);
  await leaveTab(page);
});
