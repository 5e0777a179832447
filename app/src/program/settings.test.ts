import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const system = vi.hoisted(() => ({ dir: '', locale: 'en-US', region: 'US', languages: ['en-US'] }));
vi.mock('electron', () => ({
  app: {
    getPath: (name: string) => (name === 'exe' ? join(system.dir, 'player') : join(system.dir, name)),
    getLocale: () => system.locale,
    getSystemLocale: () => system.locale,
    getLocaleCountryCode: () => system.region,
    getPreferredSystemLanguages: () => system.languages,
  },
}));

const file = () => join(system.dir, 'userData/settings.json');
/** The module as it is after a start of the program. */
async function started(stored?: unknown) {
  vi.resetModules();
  const settings = await import('./settings.ts');
  if (stored !== undefined) settings.saveSettings({});
  if (stored !== undefined) writeFileSync(file(), typeof stored === 'string' ? stored : JSON.stringify(stored));
  vi.resetModules();
  return import('./settings.ts');
}

beforeEach(() => {
  Object.assign(system, { dir: mkdtempSync(join(tmpdir(), 'tvr-set-')), locale: 'en-US', region: 'US', languages: [] });
});
afterEach(() => rmSync(system.dir, { recursive: true }));

test.each(['', '{"lang":"ko"', 'null', '[1]', '"text"', '{"local":7,"seen":[],"snapEvery":{}}'])(
  'a damaged file gives the defaults: %s',
  async (text) => {
    const { settings } = await started(text);
    expect(settings()).toMatchObject({ lang: 'en', snapEvery: 10, sendEvery: 30, seen: {}, chartCountry: '' });
    const folders = ['music/Tavrin', 'music', 'downloads'].map((name) => ({ path: join(system.dir, name), on: true }));
    expect(settings().local).toEqual({ show: true, folders });
  },
);

test.each([
  [{ snapEvery: 5 }, { snapEvery: 10 }],
  [{ snapEvery: 2000 }, { snapEvery: 1440 }],
  [{ snapEvery: '30' }, { snapEvery: 30 }],
  [{ snapEvery: 'often' }, { snapEvery: 10 }],
  [{ sendEvery: 20 }, { sendEvery: 30 }],
  [{ sendEvery: 60 }, { sendEvery: 60 }],
  [{ chartCountry: 'KR' }, { chartCountry: '' }],
  [{ chartCountry: 'kr' }, { chartCountry: 'kr' }],
  [{ chartLang: 'pt-br' }, { chartLang: 'pt-br' }],
  [{ chartLang: 'portuguese' }, { chartLang: '' }],
  [{ mainCh: 7.9 }, { mainCh: 7 }],
  [{ mainCh: -1 }, { mainCh: 0 }],
  [{ lang: 'pt-PT' }, { lang: 'pt-br' }],
])('%j is kept as %j', async (patch, kept) => {
  const { saveSettings } = await started();
  expect(saveSettings(patch as object)).toMatchObject(kept);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toMatchObject(kept);
});

test('one notice or one switch changes nothing beside it; maps are replaced whole', async () => {
  const { saveSettings } = await started({ seen: { home: true }, verifiedAcc: { a: 1 }, own: 'kept', suno: 1 });
  const paths = [...Array(60).keys()].map((n) => ({ path: `/music/${n}` }));
  saveSettings({ seen: { trayTip: 5 }, local: { folders: [{ path: 'x'.repeat(1000), on: true }, ...paths] as never } });
  const saved = saveSettings({ local: { show: false }, verifiedAcc: {} });
  expect(saved).toMatchObject({ seen: { home: true, trayTip: 5 }, verifiedAcc: {}, own: 'kept' });
  expect(saved).not.toHaveProperty('suno');
  expect(saved.local.show).toBe(false);
  expect(saved.local.folders).toHaveLength(50);
  expect(saved.local.folders[0]).toEqual({ path: '/music/0', on: true });
});

test.each([
  ['zh-CN', 'zh-tw'],
  ['en-GB', 'en'],
  ['xx-YY', 'en'],
  ['hi', 'hi'],
])('a computer in %s shows %s', async (locale, lang) => {
  system.locale = locale;
  expect((await started()).settings().lang).toBe(lang);
});

test('the language chosen in the installer wins over the computer', async () => {
  writeFileSync(join(system.dir, 'lang.txt'), 'ko\r\n');
  expect((await started()).settings().lang).toBe('ko');
});

test.each([
  ['kr', [], 'en-US', 'KR'],
  ['ZZ', ['de', 'zh-Hant-TW'], 'en-US', 'TW'],
  ['', [], 'en_US', 'US'],
  ['', ['de'], 'de', ''],
])('region %j and languages %j give the country', async (region, languages, locale, country) => {
  Object.assign(system, { region, languages, locale });
  expect((await started()).localCountry()).toBe(country);
});
