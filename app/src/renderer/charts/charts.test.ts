/*
 * Drives the charts view in a real page against a small catalog and a table of chart files, and
 * compares the headings, ranks and moves on screen. The bridge answers from that table, so a test
 * changes what the program can get by changing `isOn`, `made` or a row. All tests but the last
 * share one page and these variables and must run in order: the first starts without chart files
 * and then brings them in, which the following ones rely on. The last opens a page of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChartRow } from '../../charts/bridge.ts';
import { small, songs } from '../testing/catalog.ts';
import { type OpenPage, openPage } from '../testing/harness.ts';
import type { Program } from '../testing/programpage.ts';
import type { ChartRecord } from './choice.ts';

declare const program: Program;

const ROCK = ['rock'];
/**
 * Song 9 stands in charts but has no track here, which shows how unknown songs are passed over.
 * City pop belongs to Pop and Indie to Rock through `p`; Jazz is a main genre that no song has, so
 * no chip may appear for it.
 */
const catalog = small({
  sites: [{ id: 1 }],
  tracks: [
    { id: 1, g: ['city', 'pop'], m: ['calm'] },
    { id: 2, g: ROCK, m: ['warm'] },
    { id: 3, g: ['indie', 'rock'], m: ['warm', 'calm'] },
    ...songs(250, 100, { g: ['pop'] }),
  ],
  labels: {
    en: {
      g: { pop: 'Pop', city: 'City pop', rock: 'Rock', indie: 'Indie', jazz: 'Jazz' },
      m: { calm: 'Calm', warm: 'Warm' },
      main: ['pop', 'rock', 'jazz'],
      p: { city: 'pop', indie: 'rock' },
    },
  },
  charts: { global: [1, 9, 2], genre: { rock: [3, 2] }, mv: { global: [0, 5, 2], genre: { rock: ['n', 1] } } },
  chart_date: '2026-04-30',
});

/** Every chart there is; those without rows never arrive, or can't be had. */
const FILES: Record<string, ChartRow[] | 'coming' | 'broken'> = {
  'weekly/global': [
    [3, 1, 3],
    [2, 2, null],
    [1, 3, -2],
  ],
  'daily/global': [
    [1, 1, 0],
    [9, 2, 1],
    [2, 3, 'n'],
    [3, 4, -2],
  ],
  'rolling7/global': [],
  'daily/country-kr': [
    [2, 40, 2],
    [1, 41, 'r'],
    [3, 80, -50],
  ],
  'daily/country-de': 'broken',
  'daily/country-jp': Array.from({ length: 250 }, (_, i) => [100 + i, i + (i < 50 ? 1 : 3), null]),
  'daily/language-zxx': [[9, 1, 'n']],
  'daily/language-ko': [[1, 1, 'n']],
  'daily/rising': 'coming',
};
/**
 * Both are read anew at each request. `made` goes into every line of the index, and changing it
 * marks the files as newer.
 */
let made = 'a';
let isOn = true;

/**
 * The index is derived from the names: "daily/country-kr" gives "daily", "country" and "kr", and
 * "daily/global" gets an empty scope. Files that are broken or still coming are listed as well.
 */
const lines = () =>
  Object.keys(FILES).map((name) => {
    const [period = '', kind = '', scope = ''] = name.split(/[/-]/);
    return { period, kind, scope, date: '2026-05-01', size: 1, made };
  });

let stage: OpenPage;
beforeAll(async () => {
  stage = await openPage({
    snapshot: catalog,
    entry: new URL('../testing/programpage.ts', import.meta.url),
    size: [1100, 760],
    settings: { country: 'KR' },
    bridge: {
      chartsIndex: () => (isOn ? { ok: true, list: lines() } : { ok: false }),
      chartsGet(period, kind, scope) {
        // Puts the name together again as in the table; an empty scope adds no hyphen.
        const rows = FILES[`${period}/${kind}${scope && `-${scope}`}`];
        // A promise that stays open holds the page in its waiting state for as long as the test
        // looks.
        if (rows === 'coming') return new Promise(() => {});
        // "broken" and a name that isn't in the table both end as a failed request.
        return Array.isArray(rows) ? { ok: true, date: '2026-05-01', rows } : { ok: false, error: 'net' };
      },
    },
  });
});
afterAll(() => stage.close());

const open = (record: ChartRecord) => stage.page.evaluate((v) => program.go({ name: 'charts', ...v }), record);
const texts = (selector: string) =>
  stage.page
    .locator(`#center :is(${selector})`)
    .evaluateAll((all) => all.map((one) => one.textContent!.replace(/\s+/g, ' ').trim()));
/** Title, line with the date, and the first ranks with their songs; or what stands there in place of songs. */
const chart = async () => [
  ...(await texts('h1, .ch-when')),
  (await texts('.trow[data-id] :is(.n, b), .empty p')).slice(0, 8).join(' '),
];

test('without chart files the charts of the catalog serve', async () => {
  // Must come before the view is opened, since the index is asked for then.
  isOn = false;
  await open({});
  // The catalog's chart is 1, 9, 2. Song 9 is unknown, so two songs are left and song 2 moves up
  // to rank 2, keeping its own move of 2.
  expect(await chart()).toEqual(['Charts›Worldwide', 'Daily chart · April 30 · 2 songs', '1– Song 1 2▲2 Song 2']);
  expect(await texts('.seg button, .pager')).toEqual([]);
  expect(await texts('.chip')).toEqual(['Worldwide', 'All genres', 'Pop', 'Rock']);
  // Without files there are no countries either, so the country in the record is dropped and the
  // worldwide rock chart appears.
  await open({ k: 'country', g: 'rock' });
  expect(await chart()).toEqual([
    'Charts›Worldwide›Rock',
    'Daily chart · April 30 · 2 songs',
    '1NEW Song 3 2▲1 Song 2',
  ]);

  // The next catalog brings the files along.
  isOn = true;
  // The other hash makes this a different catalog, which leads the page to ask for the index
  // again.
  await stage.push('onSnapshot', { ...catalog, hash: 'b' });
  await stage.page.waitForSelector('.chip:text("Rising")');
  expect(await texts('.ch-rows > :first-child .chip')).toEqual(['Worldwide', 'South Korea', 'Language', 'Rising']);
});

// In a file's own chart the ranks stay as they are, so the unknown song 9 leaves a gap: 1, 3, 4. A
// genre's ranks are counted anew, and so are the moves. In Korea song 2 is at 40 after 42 and song
// 3 at 80 after 30; among rock songs, song 3 was first and is now second, hence ▲1 and ▼1. A null
// move shows no mark.
test.each<[ChartRecord, string[]]>([
  [{}, ['Charts›Worldwide', 'Daily chart · May 1 · 3 songs', '1– Song 1 3NEW Song 2 4▼2 Song 3']],
  [{ pd: 'weekly' }, ['Charts›Worldwide', 'Weekly chart · May 1 · 3 songs', '1▲3 Song 3 2 Song 2 3▼2 Song 1']],
  [{ g: 'rock' }, ['Charts›Worldwide›Rock', 'Daily chart · April 30 · 2 songs', '1NEW Song 3 2▲1 Song 2']],
  // Where a genre has no chart of its own, what everybody hears is looked through for it.
  [{ g: 'rock', pd: 'weekly' }, ['Charts›Worldwide›Rock', 'Weekly chart · May 1 · 2 songs', '1– Song 3 2 Song 2']],
  [{ g: 'pop' }, ['Charts›Worldwide›Pop', 'Daily chart · May 1 · 1 song', '1– Song 1']],
  [{ k: 'country', g: 'rock' }, ['Charts›South Korea›Rock', 'Daily chart · May 1 · 2 songs', '1▲1 Song 2 2▼1 Song 3']],
  [
    { k: 'country', sc: 'kr', g: 'rock', sub: 'indie', mood: 'warm' },
    ['Charts›South Korea›Rock›Indie · Warm', 'Daily chart · May 1 · 1 song', '1– Song 3'],
  ],
  [{ k: 'language', sc: 'zxx' }, ['Charts›Instrumental', 'Daily chart · May 1', 'The chart will appear here soon.']],
  [{ k: 'rising' }, ['Charts›Rising', 'Daily chart', 'Getting the chart…']],
  ...['de', 'fr'].map((sc): [ChartRecord, string[]] => [
    { k: 'country', sc },
    [
      `Charts›${sc === 'de' ? 'Germany' : 'France'}`,
      'Daily chart',
      "This chart isn't available right now. Please try again in a moment.",
    ],
  ]),
])('the chart for %j', async (record, expected) => {
  await open(record);
  // Rows arrive after the view is drawn, so the page is read repeatedly until it matches.
  await expect.poll(chart).toEqual(expected);
});

test('a mood that nothing has can be given up again', async () => {
  await open({ k: 'country', sc: 'kr', mood: 'sad' });
  // The button in the empty list drops the mood, and all three songs of the Korean chart return in
  // their order.
  await stage.page.click('.empty button');
  expect(await texts('.trow b')).toEqual(['Song 2', 'Song 1', 'Song 3']);
  await stage.page.click('.mood-pick');
  expect(await stage.page.locator('.pop button').allTextContents()).toEqual(['All moods', 'Warm', 'Calm']);
  await stage.page.click('.pop button:has-text("Calm")');
  // The picked mood stands on the button, and song 2, which is only warm, is gone.
  expect(await texts('.trow b, .mood-pick')).toEqual(['Calm', 'Song 1', 'Song 3']);
});

test('a country that was picked stays the listener’s, its pages are one place in the history', async () => {
  const { page } = stage;
  await open({ g: 'pop' });
  await page.click('.chip:has-text("South Korea") .down');
  expect(await page.locator('.pop button').allTextContents()).toEqual(['South Korea', 'Japan', 'Germany']);
  // The open list takes typed text, and a country can be found by its code. The setting stores it
  // in small letters, as the chart names have it.
  await page.keyboard.type('JP');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chip.on:has-text("Japan")');
  expect(stage.calls('setSettings').at(-1)).toEqual([{ chartCountry: 'jp' }]);
  expect(await page.locator('.pop').count()).toBe(0);

  // Page 7 doesn't exist, so the last one opens. The 250 rows go by hundreds, but the labels show
  // ranks: after the 50th row two ranks are missing, so row 100 has rank 102 and the last page
  // holds 50 songs, 203 to 252.
  await open({ k: 'country', sc: 'jp', p: 7 });
  expect(await texts('.pager:not(.more *) option')).toEqual(['1–102', '103–202', '203–252']);
  expect(await texts('.trow b')).toHaveLength(50);
  await page.click('#ch--1');
  expect(await texts('.trow b')).toHaveLength(100);
  // The pager is drawn again with the page, and the focus must come back to the same button so
  // that it can be pressed repeatedly.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('ch--1');
  await page.locator('select').first().selectOption('0');
  expect((await texts('.trow b'))[0]).toBe('Song 100');

  // Another catalog with newer files changes the ranks and nothing else.
  await page.evaluate(() => document.getElementById('center')!.scrollTo(0, 900));
  // Remembers how many requests there were, so that only those caused by the new catalog are
  // compared below.
  const asked = stage.calls('chartsGet').length;
  made = 'b';
  // Every song becomes a re-entry at its old rank, which gives the page a visible sign to wait
  // for.
  FILES['daily/country-jp'] = (FILES['daily/country-jp'] as ChartRow[]).map(([id, r]) => [id, r, 'r']);
  await stage.push('onSnapshot', { ...catalog, hash: 'c' });
  await page.waitForSelector('.mv.re');
  // Only the chart on screen is fetched again, not those looked at earlier.
  expect(stage.calls('chartsGet').slice(asked)).toEqual([['daily', 'country', 'jp']]);
  expect(await page.evaluate(() => document.getElementById('center')!.scrollTop)).toBe(900);

  // One step back leaves all of Japan's pages at once and reaches the chart from before, with its
  // genre.
  await page.click('#btn-back');
  expect(await texts('h1')).toEqual(['Charts›Japan›Pop']);
  // After a reload the picked country must still have its chip, so the choice can't live in the
  // page's memory alone.
  await page.reload();
  await page.click('#menu [data-open=charts]');
  await page.waitForSelector('.chip:has-text("Japan")');
});

// The catalog's worldwide chart is empty here, so the popular artists can only come from the daily
// file. Exactly one request is expected for it.
test('home lives from the file where the catalog has no chart', async () => {
  const home = await openPage({
    snapshot: { ...catalog, charts: { global: [], genre: {} } },
    bridge: {
      chartsIndex: () => ({ ok: true, list: lines() }),
      chartsGet: () => ({ ok: true, date: '2026-05-01', rows: [[3, 1, null]] }),
    },
  });
  await home.page.waitForSelector('h2:text("Popular artists")');
  expect(home.calls('chartsGet')).toEqual([['daily', 'global', '']]);
  await home.close();
});
