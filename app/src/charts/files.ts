// Reads what the service publishes about its charts: where the files lie, the index, and the charts themselves.
import { SERVICE_ORIGIN } from '../../common/service.ts';
import type { Movement } from '../../common/snapshot.ts';
import { asRecord } from '../base/files.ts';
import { isLoopback } from '../base/http.ts';
import type { ChartLine, ChartRow } from './bridge.ts';

const PERIODS = ['daily', 'weekly', 'monthly', 'rolling7'];
/** The charts of everything, and those of one country, language or genre. */
const WHOLE = ['global', 'rising'];
const SCOPED = ['country', 'language', 'genre'];
const MOST_LINES = 2000;
const MOST_ROWS = 10_000;
const COLUMNS = ['rank', 'track', 'prev', 'entry'];

/** The address that all files hang on, and the revision of the index. */
export type Place = { u: string; rt: string };
/** A line of the index with the path of its file below the place, where it names one. */
export type Line = ChartLine & { key: string };

/** Where the catalog says that the charts are, if the service may have them there. */
export function placeOf(chartsx: unknown, isTest: boolean): Place | null {
  const { u, rt } = asRecord(chartsx);
  return isBase(u, isTest) ? { u, rt: text(rt, 40) } : null;
}

function isBase(address: unknown, isTest: boolean): address is string {
  if (typeof address !== 'string' || address.length >= 300 || !address.endsWith('/') || !URL.canParse(address)) {
    return false;
  }
  if (isTest && isLoopback(address)) return true;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' && `.${hostname}`.endsWith(`.${new URL(SERVICE_ORIGIN).hostname}`);
}

/** The lines of an index, or nothing when it is none. Of several lines for one chart the first counts. */
export function readIndex(json: unknown): Line[] | null {
  const lines = Array.isArray(json) ? json : asRecord(json).charts;
  if (!Array.isArray(lines)) return null;
  const charts = new Map<string, Line>();
  for (const line of lines.slice(0, MOST_LINES).map(lineOf)) {
    if (line && !charts.has(nameOf(line))) charts.set(nameOf(line), line);
  }
  return [...charts.values()];
}

export function nameOf({ period, kind, scope }: Pick<ChartLine, 'period' | 'kind' | 'scope'>): string {
  return `${period}/${kind}${scope && `-${scope}`}`;
}

/** Where a chart's file lies when the index doesn't say. */
export function usualKey({ period, kind, scope }: ChartLine): string {
  return `${period}/now/${kind}${scope && `-${scope}`}.json.gz`;
}

function lineOf(value: unknown): Line | null {
  const raw = asRecord(value);
  const period = text(raw.period, 12);
  const kind = text(raw.kind, 12);
  const scope = text(raw.scope, 16).toLowerCase();
  const fits = WHOLE.includes(kind) ? scope === '' : SCOPED.includes(kind) && /^[a-z0-9-]+$/.test(scope);
  if (!PERIODS.includes(period) || !fits) return null;
  const key = text(raw.file ?? raw.key, 200);
  return {
    period,
    kind,
    scope,
    date: text(raw.date, 10),
    size: Math.max(0, Math.trunc(Number(raw.size ?? raw.rows)) || 0),
    made: text(raw.at ?? raw.made, 40),
    key: /^[a-z0-9/._-]+\.json(\.gz)?$/.test(key) && !key.includes('..') ? key : '',
  };
}

/** A chart by rank, or nothing when the file is none. */
export function readChart(json: unknown): { date: string; rows: ChartRow[] } | null {
  const { v, date, cols, rows } = asRecord(json);
  if (v !== 1 || !Array.isArray(rows)) return null;
  const places = COLUMNS.map((name, usual) => {
    const at = Array.isArray(cols) ? cols.indexOf(name) : -1;
    return at < 0 ? usual : at;
  });
  const read: ChartRow[] = [];
  for (const row of rows) {
    if (read.length === MOST_ROWS) break;
    if (!Array.isArray(row)) continue;
    const [rank, track, prev, entry] = places.map((at) => row[at]);
    const [place, id] = [Math.trunc(Number(rank)), Math.trunc(Number(track))];
    if (place > 0 && id > 0) read.push([id, place, movement(place, prev, entry)]);
  }
  return { date: text(date, 10), rows: read.sort((a, b) => a[1] - b[1]) };
}

function movement(rank: number, prev: unknown, entry: unknown): Movement {
  if (entry === 'new') return 'n';
  if (entry === 're') return 'r';
  const known = prev !== null && prev !== undefined && prev !== '' && Number.isFinite(Number(prev));
  return known ? Number(prev) - rank : null;
}

function text(value: unknown, longest: number): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).slice(0, longest) : '';
}
