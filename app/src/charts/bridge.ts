// What the page asks about the charts.
import type { Movement } from '../../common/snapshot.ts';
import { type Answer, request } from '../bridge/kinds.ts';

export type ChartLine = { period: string; kind: string; scope: string; date: string; size: number; made: string };
/** Track id, rank, movement. */
export type ChartRow = [track: number, rank: number, movement: Movement];
/** `stale`: the last copy that could be had. */
export type Chart = { date: string; rows: ChartRow[]; stale?: boolean };

export const CHARTS = {
  chartsIndex: request<() => { ok: true; list: ChartLine[] } | { ok: false }>(),
  chartsGet: request<(period: string, kind: string, scope: string) => Answer<Chart>>(),
};
