// Where the ranks come from. The catalog carries the daily charts of everything and of each genre; all others are files
// that the main process has or gets. What the page has asked for stays here, and whatever arrives is drawn.
import type { ChartLine, ChartRow } from '../../charts/bridge.ts';
import { current, render } from '../frame/nav.ts';
import { onSnapshot } from '../frame/registry.ts';
import { CC, LANG, S, type TrackId, tvr } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { t, uniq } from '../frame/text.ts';
import type { RankEntry } from '../views/cards.ts';
import { songLangName } from '../views/languages.ts';

/** The most ranks of one chart. */
const CH_MAX = 10_000;
const ASK_AGAIN_MS = 60_000;

type File = { date: string; rows: readonly ChartRow[] };

const CX = {
  /** All charts there are, once that is known. */
  list: null as ChartLine[] | null,
  /** When the list was asked for. */
  asked: 0,
  /** By the chart's name: its file, or nothing when it can't be had. An old one serves until its successor is there. */
  data: new Map<string, { file: File | null; old: boolean }>(),
  /** Names of the charts that are on their way. */
  wait: new Set<string>(),
};

export type Ranks = { rows: RankEntry[]; date: string; state: 'ok' | 'wait' | 'fail' };

/** The whole chart. `sc` is the country, language or genre that it is about. */
export function chartRows(pd: string, k: string, sc: string): Ranks {
  const known = CX.data.get(nameOf(pd, k, sc));
  const carried = inCatalog(pd, k);
  if (known?.file && (!carried || cxHas(pd, k, sc))) {
    return { rows: fileRows(known.file), date: known.file.date, state: 'ok' };
  }
  if (carried && (snapHas(sc) || !cxHas(pd, k, sc))) {
    return { rows: chartList(sc), date: S.snap?.chart_date ?? '', state: 'ok' };
  }
  return { rows: [], date: '', state: known ? 'fail' : 'wait' };
}

/** A daily chart of the catalog: that of a main genre, or of everything. Songs that are gone leave no gap. */
function chartList(g = ''): RankEntry[] {
  const charts = S.snap?.charts;
  const moves = (g ? charts?.mv?.genre?.[g] : charts?.mv?.global) ?? [];
  const songs = (carriedIds(g) ?? []).map((id, i) => ({ id, m: moves[i] })).filter(({ id }) => S.tr.has(id));
  return songs.slice(0, CH_MAX).map(({ id, m }, i) => ({ id, r: i + 1, m }));
}

/** The ranks of a file as it numbers them: a song that the catalog lacks leaves a gap. */
function fileRows({ rows }: File): RankEntry[] {
  return rows.flatMap(([id, r, m]) => (S.tr.has(id) ? { id, r, m } : [])).slice(0, CH_MAX);
}

/** Whether the catalog carries that daily chart, if only an empty one. */
export function snapHas(g = ''): boolean {
  return carriedIds(g) !== undefined;
}

export function cxHas(pd: string, k: string, sc = ''): boolean {
  return !!CX.list?.some((line) => line.period === pd && line.kind === k && line.scope === sc);
}

/** The countries, languages or genres that have a chart. */
export function cxScopes(k: string): string[] {
  return uniq((CX.list ?? []).filter((line) => line.kind === k).map((line) => line.scope));
}

/** The country whose chart the listener wants to see, when it has one. */
export function myCountry(): string {
  return among('country', store.get('chCountry', '') || CC.toLowerCase());
}

export function myLang(): string {
  return among('language', store.get('chLang', '') || LANG.split('-')[0]!);
}

/** What the charts call a language of songs. */
export function langName(l: string): string {
  return l === 'zxx' ? t('charts.lang_zxx') : songLangName(l);
}

const among = (k: string, scope: string) => (cxScopes(k).includes(scope) ? scope : '');

/** The newest daily chart of everything. */
export function dailyGlobalIds(): readonly TrackId[] {
  return CX.data.get(nameOf('daily', 'global', ''))?.file?.rows.map(([id]) => id) ?? carriedIds('') ?? [];
}

function carriedIds(g: string): number[] | undefined {
  const charts = S.snap?.charts;
  return g ? charts?.genre?.[g] : charts?.global;
}

const inCatalog = (pd: string, k: string) => pd === 'daily' && (k === 'global' || k === 'genre');
const nameOf = (pd: string, k: string, sc: string) => `${pd}/${k}${sc && `-${sc}`}`;

// ---- asking for more

/** Asks which charts there are. Once that is known, only a new catalog is a reason to ask again (`force`). */
export async function cxIndex(force = false): Promise<void> {
  if (!force && (CX.list || Date.now() - CX.asked < ASK_AGAIN_MS)) return;
  CX.asked = Date.now();
  const answer = await tvr.chartsIndex().catch(() => undefined);
  if (!answer?.ok) return;
  CX.list = answer.list;
  for (const [name, known] of CX.data) {
    if (known.file) known.old = true;
    else CX.data.delete(name);
  }
  redraw(true);
}

/** Asks for a chart, unless the page has it, waits for it or has learnt that it can't be had. */
export async function cxLoad(pd: string, k: string, sc: string): Promise<void> {
  const name = nameOf(pd, k, sc);
  if (CX.wait.has(name) || CX.data.get(name)?.old === false) return;
  if (inCatalog(pd, k) && !cxHas(pd, k, sc)) return;
  CX.wait.add(name);
  const { list } = CX;
  const answer = await tvr.chartsGet(pd, k, sc).catch(() => undefined);
  CX.wait.delete(name);
  // An answer from before the newest list may be outdated: drawing asks again.
  if (!list || list === CX.list) CX.data.set(name, { file: answer?.ok ? answer : null, old: false });
  redraw(name === nameOf('daily', 'global', ''));
}

/** Without a chart in the catalog the home view lives from the file. */
export const homeNeedsFile = () => !carriedIds('')?.length;

function redraw(ofHome: boolean): void {
  const { name } = current();
  if (name === 'charts' || (name === 'home' && ofHome && homeNeedsFile())) render();
}

onSnapshot(({ first }) => {
  if (!first) void cxIndex(true);
});
