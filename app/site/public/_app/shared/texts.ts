// The texts as the pages' own code asks for them; `strings.ts` holds the tables.
import type {} from './tvr.ts';

export function t(...args: Parameters<TvrGlobal['t']>): string {
  return TVR.t(...args);
}

export function tn(...args: Parameters<TvrGlobal['tn']>): string {
  return TVR.tn(...args);
}

/** A text of a map by language, which may have it for the region or for the language only. */
export function labelOf(names: Record<string, string> | undefined, otherwise: string): string {
  return names?.[TVR.lang] || names?.[TVR.lang.split('-')[0]!] || names?.['en'] || otherwise;
}
