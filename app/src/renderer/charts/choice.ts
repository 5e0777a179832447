// What the listener wants to see of the charts, and which chart answers that: where (everywhere, a country, a language,
// the rising songs), which genre and mood, and over which time.
import { cxHas, cxScopes, myCountry, myLang, snapHas } from './files.ts';

/** What the view's record says. */
export type ChartRecord = {
  k?: string;
  /** The country or language. */
  sc?: string;
  g?: string;
  sub?: string;
  mood?: string;
  pd?: string;
  /** The page, from 0 on. */
  p?: number;
};

export type Choice = Required<Omit<ChartRecord, 'p'>> & {
  /** The chart that the ranks come from. */
  base: { k: string; sc: string };
  /** The periods of that chart. */
  periods: string[];
};

const CH_SCOPES = ['global', 'country', 'language', 'rising'];
const CX_PERIODS = ['daily', 'weekly', 'monthly'];
const EVERYTHING = { k: 'global', sc: '' };

export function choose(v: ChartRecord): Choice {
  const scope = scopeOf(v);
  const g = v.g || (v.k === 'genre' && v.sc) || '';
  const ofGenre = { k: 'genre', sc: g };
  const hasOwn = !!g && (snapHas(g) || cxScopes('genre').includes(g));
  let base = scope.k === 'global' && hasOwn ? ofGenre : scope;
  const wanted = v.pd ?? '';
  if (base === ofGenre && !periodsOf(base).includes(wanted) && periodsOf(EVERYTHING).includes(wanted))
    base = EVERYTHING;
  const periods = periodsOf(base);
  const pd = periods.includes(wanted) ? wanted : (periods[0] ?? 'daily');
  return { ...scope, g, sub: (g && v.sub) || '', mood: v.mood || '', pd, base, periods };
}

function scopeOf({ k = '', sc }: ChartRecord): { k: string; sc: string } {
  if (!CH_SCOPES.includes(k)) return EVERYTHING;
  if (k === 'rising' || k === 'global') return { k, sc: '' };
  const scope = sc || (k === 'country' ? myCountry() : myLang());
  return scope ? { k, sc: scope } : EVERYTHING;
}

function periodsOf({ k, sc }: { k: string; sc: string }): string[] {
  const always = k === 'global' || k === 'genre' ? 'daily' : '';
  return CX_PERIODS.filter((pd) => pd === always || cxHas(pd, k, sc));
}
