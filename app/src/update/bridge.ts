// What the page asks and hears about a newer version of the program.
import { event, request } from '../bridge/kinds.ts';

/** Work that keeps the program alive after its window was closed. An update waits for its end, too. */
export type WorkKind = 'publish' | 'sitemake';

export type LatestVersion = {
  /** The last number counts as a fraction: 1.2 is newer than 1.13. */
  v: string;
  url: string;
  /** Bytes, 0 when unknown. */
  size: number;
  sha256: string;
  notes: string;
  at: string | number | null;
};
export type UpdateInfo = {
  cur: string;
  latest: LatestVersion | null;
  newer: boolean;
  busy: boolean;
  work: WorkKind | '';
  store: boolean;
  mac: boolean;
};
export type UpdateProgress = { phase: 'down'; got: number; total: number } | { phase: 'run' };
/** `opened`: the browser downloads it. */
export type UpdateStart =
  | { ok: true; opened?: boolean; test?: boolean; file?: string; args?: string[] }
  | { ok: false; err: 'store' | 'none' | 'busy' | 'running' | 'cancel' | 'down' };

export const UPDATE = {
  update: {
    info: request<() => UpdateInfo>(),
    start: request<(options: { shortcuts?: boolean; lang?: string }) => UpdateStart>(),
    cancel: request<() => true>(),
    onProgress: event<UpdateProgress>(),
  },
};
