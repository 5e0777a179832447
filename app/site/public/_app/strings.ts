// The texts of every page of the site. English is built in; any other language is one script that registers its table
// here when it is asked for. This runs before the scripts of the page.
import { LANGUAGES, SITE_ORDER } from '../../../common/languages.ts';
import { countForm, findText, type TextParams, type TextTable, textIn } from '../../../common/texts.ts';
import english from './lang/en.json';
import { packs } from './shared/packs.ts';
import { store, stored } from './shared/store.ts';
import type { SiteError } from './shared/tvr.ts';

/** In the order of the language chooser. */
const LANGS = Object.fromEntries(
  SITE_ORDER.filter((code) => packs.lang.includes(code)).map((code) => [code, LANGUAGES[code]!]),
);
/** To be raised with every change of a pack: browsers keep the packs until then. */
const VERSION = '21';
const STORE_KEY = 'tvr_lang';
/** Whoever waits for a pack longer than this reads English. */
const PACK_MS = 5000;

/** Seen under another address, the page still takes its packs from the site that its scripts come from. */
const packOrigin = foreignOrigin(document.currentScript);
/** One load per language, shared by all who wait for it. */
const loads = new Map<string, Promise<boolean>>();

globalThis.TVR ??= {} as TvrGlobal;
TVR.strings ??= {};
TVR.strings['en'] = english;
Object.assign(TVR, {
  LANGS,
  V: VERSION,
  STORE_KEY,
  lang: 'en',
  addLang,
  t,
  tn,
  errText,
  pickLang,
  loadLang,
  setLang,
  langSelect,
  missingKeys,
} satisfies Partial<TvrGlobal>);

// Texts

function t(key: string, params?: TextParams): string {
  return findText([tableOf(TVR.lang), tableOf('en')], key, params);
}

function tn(key: string, n: number, params?: TextParams): string {
  return t(`${key}.${countForm(tableOf(TVR.lang), TVR.lang, key, n)}`, { n, ...params });
}

function errText(error?: SiteError | null): string {
  const code = error?.code;
  if (!code) return t('err.network');
  const text = t(code, error.params ?? {});
  return text === code ? t('err.unknown', { code }) : text;
}

function missingKeys(code = TVR.lang): string[] {
  const has = (key: string) => textIn(tableOf(code), key) !== undefined;
  return Object.keys(TVR.strings['en']!).filter((key) => !has(key) && !has(key.replace(/\.one$/, '.other')));
}

function tableOf(code: string): TextTable | undefined {
  return Object.hasOwn(TVR.strings, code) ? TVR.strings[code] : undefined;
}

// Languages

function addLang(code: string, table: TextTable, name?: string): void {
  TVR.strings[code] = { ...tableOf(code), ...table };
  if (name && !isOffered(code)) TVR.LANGS[code] = name;
}

function pickLang(siteDefault: string): string {
  const preferred = navigator.languages ?? [navigator.language ?? ''];
  const own = preferred.flatMap((tag) => [tag.toLowerCase(), tag.toLowerCase().split('-')[0]!]);
  return [stored(STORE_KEY) ?? '', ...own, siteDefault].find(isOffered) ?? 'en';
}

function isOffered(code: string): boolean {
  return Object.hasOwn(TVR.LANGS, code);
}

async function loadLang(code: string): Promise<boolean> {
  if (tableOf(code)) return true;
  if (!isOffered(code)) return false;
  const load = loads.get(code) ?? requestPack(code);
  loads.set(code, load);
  return load;
}

function requestPack(code: string): Promise<boolean> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      resolve(tableOf(code) !== undefined);
    };
    // A pack that comes later still registers and is there for the next one who asks.
    const timer = setTimeout(end, PACK_MS);
    const script = document.createElement('script');
    script.onload = end;
    script.onerror = () => {
      loads.delete(code);
      end();
    };
    script.src = `${packOrigin}/_app/lang/${encodeURIComponent(code)}.js?v=${TVR.V}`;
    document.head.append(script);
  });
}

async function setLang(code: string, remember = false): Promise<string> {
  const isThere = await loadLang(code);
  TVR.lang = isThere ? code : 'en';
  document.documentElement.lang = TVR.lang;
  if (remember && isThere) store(STORE_KEY, code);
  return TVR.lang;
}

function langSelect(box: HTMLElement | null | undefined, after: () => void): void {
  if (!box) return;
  const languages = Object.entries(TVR.LANGS);
  box.hidden = languages.length < 2;
  if (box.hidden) return;
  const select = document.createElement('select');
  select.className = 'tvr-lang-select';
  for (const [code, name] of languages) {
    const option = new Option(name, code);
    // Each name is read out in its own language.
    option.lang = code;
    select.add(option);
  }
  const label = () => {
    select.value = TVR.lang;
    select.title = t('lang.label');
    select.ariaLabel = select.title;
  };
  label();
  select.addEventListener('change', async () => {
    select.disabled = true;
    await setLang(select.value, true);
    select.disabled = false;
    label();
    after();
  });
  box.replaceChildren(select);
}

function foreignOrigin(script: HTMLOrSVGScriptElement | null): string {
  if (!(script instanceof HTMLScriptElement) || !script.src) return '';
  const { origin, protocol } = new URL(script.src);
  return protocol === 'https:' && origin !== location.origin ? origin : '';
}
