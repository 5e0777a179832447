// The page's texts, and how it writes times, numbers and countries. Each language is a script of its own, and
// `start.ts` loads those that the page needs.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { findText, type TextParams, type TextTable } from '../../../common/texts.ts';
import type { SettingsView } from '../../program/bridge.ts';
import { LANG, S } from './state.ts';

declare global {
  var I18N: Record<string, TextTable>;
  var SETTINGS: SettingsView | undefined;
}

const tables = globalThis.I18N ?? {};
const inOrder = [tables[LANG], tables['en']];

/** The text of a key with its `{name}` places filled in; English where the language has none, then the key itself. */
export function t(key: string, params?: TextParams): string {
  return findText(inOrder, key, params);
}

/** Names of buttons stand in brackets in the texts. */
export function named(text: string): Insertable {
  return text.split(/\[([^\]]+)\]/).map((part, i) => (i % 2 ? html`<b class="nm">${part}</b>` : part));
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

/** Makes something when it is first asked for. The first formatter of a page takes as long as all its modules. */
export function lazy<T>(make: () => T): () => T {
  let made: T | undefined;
  return () => (made ??= make());
}

const numbers = lazy(() => new Intl.NumberFormat(LANG));

export function num(n: number): string {
  return numbers().format(n);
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
