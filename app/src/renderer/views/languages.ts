// The languages in which songs are sung: their order in menus and their names in the language of the page.
import songLangs from '../../../common/songlangs.json';
import { LANG } from '../frame/state.ts';
import { lazy, t } from '../frame/text.ts';

/** Songs without words, and languages that have no code here. */
const REST = ['zxx', 'mis'];

const SONG_LANGS = songLangs.langs.map(({ code }) => code);

const FIRST = 'en ko ja es pt zh fr de id hi vi th tr ru it'.split(' ');

/** The song language that belongs to the language of the page. */
export const MY_SONG_LANG: string = songLangOf(LANG);

function songLangOf(language: string): string {
  const code = language.toLowerCase().split('-')[0]!;
  return SONG_LANGS.includes(code) ? code : 'en';
}

const names = lazy(languageNames);

export function songLangName(code: string): string {
  if (REST.includes(code)) return t(`lang.${code}`);
  try {
    return names()?.of(code) ?? code;
  } catch {
    return code;
  }
}

let order: string[] | undefined;

/** All song languages: the listener's own, the large ones, the others by name, and what has no name. */
export function langOrder(): string[] {
  if (order) return order;
  const collator = new Intl.Collator(LANG);
  const first = new Set([MY_SONG_LANG, ...FIRST]);
  const others = SONG_LANGS.filter((code) => !first.has(code) && !REST.includes(code));
  others.sort((a, b) => collator.compare(songLangName(a), songLangName(b)));
  order = [...first, ...others, ...REST];
  return order;
}

function languageNames(): Intl.DisplayNames | undefined {
  try {
    return new Intl.DisplayNames([LANG], { type: 'language' });
  } catch {
    return undefined;
  }
}
