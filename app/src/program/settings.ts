// The player's settings: one record in `settings.json`, read once, kept in memory, and written whole and tidy on every
// change.
import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { app } from 'electron';
import { LANGUAGES } from '../../common/languages.ts';
import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';
import type { LocalFolder, Settings, SettingsPatch } from './bridge.ts';

/** The display languages, in the order of the menu. */
export const LANGS = Object.keys(LANGUAGES);
/** The shortest snapshot interval, in minutes. */
export const SNAP_MIN = 10;

const DAY_MIN = 1440;
const SEND_EVERY = [10, 30, 60];
const MAX_FOLDERS = 50;
const FILE = 'settings.json';

type Listener = (patch: SettingsPatch, before: Settings) => void;

let record: Settings | undefined;
const listeners = new Set<Listener>();

export function settings(): Settings {
  record ??= load();
  return record;
}

/** Lays the patch over the record. In `local` and `seen` only the named keys change; all others are replaced whole. */
export function saveSettings(patch: SettingsPatch): Settings {
  const before = settings();
  record = tidy({
    ...before,
    ...patch,
    local: { ...before.local, ...asRecord(patch.local) },
    seen: { ...before.seen, ...asRecord(patch.seen) },
  });
  writeAtomic(dataFile(FILE), JSON.stringify(record, null, 1));
  for (const listener of listeners) listener(patch, before);
  return record;
}

/** Calls the listener after every saved change. */
export function onSettings(listener: Listener) {
  listeners.add(listener);
}

/** The display language for a language tag of any kind. */
export function pickLang(tag: unknown): string {
  const code = String(tag ?? '').toLowerCase();
  if (LANGS.includes(code)) return code;
  if (code.startsWith('zh')) return 'zh-tw';
  if (code.startsWith('pt')) return 'pt-br';
  const language = code.split('-')[0]!;
  return LANGS.includes(language) ? language : 'en';
}

/** The listener's country by the system's own settings; the network is not asked. */
export function localCountry(): string {
  const region = app.getLocaleCountryCode().toUpperCase();
  if (isCountry(region)) return region;
  const tags = [...app.getPreferredSystemLanguages(), app.getSystemLocale(), app.getLocale()];
  return tags.map(countryOf).find(isCountry) ?? '';
}

/** The folders that are looked through for music until the listener chooses others. */
export function defaultFolders(): LocalFolder[] {
  const music = folder('music') || folder('documents');
  const downloads = folder('downloads');
  const paths = music ? [join(music, 'Tavrin'), music] : [];
  if (downloads && resolve(downloads) !== resolve(folder('home'))) paths.push(downloads);
  return paths.map((path) => ({ path, on: true }));
}

function load(): Settings {
  const file = asRecord(readJson(dataFile(FILE)));
  return tidy({
    lang: '',
    snapEvery: SNAP_MIN,
    sendEvery: 30,
    ...file,
    local: { show: true, folders: defaultFolders(), ...asRecord(file.local) },
    seen: asRecord(file.seen),
    ...(!file.lang && { lang: installLang() || app.getLocale() }),
  });
}

/** The record as it is kept, whatever the page or a hand-edited file put into it. */
function tidy(raw: Record<string, unknown>): Settings {
  const { suno: _, ...kept } = raw;
  const local = asRecord(raw.local);
  const sendEvery = Number(raw.sendEvery);
  return {
    ...kept,
    lang: pickLang(raw.lang),
    snapEvery: minutes(raw.snapEvery),
    sendEvery: SEND_EVERY.includes(sendEvery) ? sendEvery : 30,
    local: { ...local, show: local.show !== false, folders: folders(local.folders) },
    seen: asRecord(raw.seen) as Settings['seen'],
    mainCh: Math.max(0, Math.trunc(Number(raw.mainCh)) || 0),
    chartCountry: matching(raw.chartCountry, /^[a-z]{2}$/),
    chartLang: matching(raw.chartLang, /^[a-z]{2,3}(-[a-z0-9]{2,4})?$/),
  };
}

function minutes(value: unknown): number {
  const given = Number(value);
  return given > 0 ? Math.min(DAY_MIN, Math.max(SNAP_MIN, given)) : SNAP_MIN;
}

function folders(value: unknown): LocalFolder[] {
  if (!Array.isArray(value)) return [];
  return value
    .map(asRecord)
    .filter((entry) => typeof entry.path === 'string' && entry.path.length < 1000)
    .slice(0, MAX_FOLDERS)
    .map((entry) => ({ path: entry.path as string, on: entry.on !== false, ...(entry.user ? { user: true } : {}) }));
}

const matching = (value: unknown, form: RegExp) => (typeof value === 'string' && form.test(value) ? value : '');

/** The language that the listener chose in the installer. */
function installLang(): string {
  try {
    return readFileSync(join(dirname(app.getPath('exe')), 'lang.txt'), 'utf8').trim();
  } catch {
    return '';
  }
}

const isCountry = (code: string) => /^[A-Z]{2}$/.test(code) && code !== 'ZZ';

const countryOf = (tag: string) => /[-_]([a-z]{2})(?=$|[-_])/i.exec(tag)?.[1]?.toUpperCase() ?? '';

function folder(name: 'home' | 'music' | 'documents' | 'downloads'): string {
  try {
    return app.getPath(name);
  } catch {
    return '';
  }
}
