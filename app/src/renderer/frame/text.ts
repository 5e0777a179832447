// The page's texts, and how it writes times, numbers and countries. The tables are a script of their own that is
// loaded before this one, so a table can be replaced without the program.
import { html, type Markup } from '../../../common/html.ts';
import { LANG, S } from './state.ts';

type TextTable = Record<string, string>;

declare global {
  var I18N: Record<string, TextTable>;
}

const tables = globalThis.I18N ?? {};
const english: TextTable = tables['en'] ?? {};
const table: TextTable = tables[LANG] ?? english;
const has = Object.prototype.hasOwnProperty;

/**
 * The text of a key with its `{name}` places filled in; English where the language has none, then the key itself. Where
 * one thing is called otherwise than many, the text of `key.one` stands for an `n` of 1.
 */
export function t(key: string, params?: Record<string, string | number>): string {
  const from = has.call(table, key) ? table : english;
  const one = String(params?.['n']) === '1' && has.call(from, `${key}.one`);
  let text = one ? from[`${key}.one`]! : has.call(from, key) ? from[key]! : key;
  for (const [name, value] of Object.entries(params ?? {})) text = text.split(`{${name}}`).join(String(value));
  return text;
}

/** The element with that id, which the caller knows to be there. */
export function $<T extends HTMLElement = HTMLElement>(id: string): T {
  return document.getElementById(id) as T;
}

/** Seconds as minutes and seconds: 3725 gives 62:05. */
export function fmt(seconds: number | null | undefined): string {
  const whole = Math.max(0, Math.floor(seconds || 0));
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** A time of day as hours and minutes: 21:04. */
export function clock(at: number | string | Date): string {
  return new Date(at).toLocaleTimeString(LANG, CLOCK);
}
export const CLOCK = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;

const numbers = new Intl.NumberFormat(LANG);

export function num(n: number): string {
  return numbers.format(n);
}

export function countryName(code: string): string {
  try {
    return new Intl.DisplayNames([LANG], { type: 'region' }).of(code) ?? code;
  } catch {
    return code;
  }
}

/** A country's flag; one that doesn't load is taken away. */
export function flag(code: string | null | undefined): Markup {
  if (!code) return html``;
  return html`<img class="flag" alt="" src="${S.base}/assets/img/flags/${encodeURIComponent(code.toLowerCase())}.webp">`;
}

/** The list without repeats; the first of equal ones stays. */
export function uniq<T>(list: readonly T[], keyOf: (item: T) => unknown = (item) => item): T[] {
  const seen = new Set<unknown>();
  return list.filter((item) => {
    const key = keyOf(item);
    return !seen.has(key) && seen.add(key);
  });
}
