// The charts that the player has at hand. The index is fetched once for each of its revisions, a chart once for each of
// its own; what fails is left alone for a while, and the last good copy serves meanwhile.
import { asRecord } from '../base/files.ts';
import { isRecent } from '../base/memo.ts';
import type { Chart, ChartRow } from './bridge.ts';
import { type Line, nameOf, type Place, readChart, readIndex, usualKey } from './files.ts';

const RETRY_MS = 30 * 60_000;
const MOST_FILES = 24;

type Kept = { made: string; etag: string; date: string; rows: ChartRow[]; seen: number };
/** The content of `charts-x.json`. Without an address nothing is held. */
type Held = Place & { index: Line[]; files: Record<string, Kept>; fail: Record<string, number> };

export type Services = {
  /** Where the files lie now. */
  place(): Place | null;
  /** Fails when no answer comes. `json` is null when the file can't be read. */
  fetch(url: string, etag: string): Promise<{ status: number; json: unknown; etag: string }>;
  load(): unknown;
  save(held: object): void;
};

type Failure = { error: 'off' | 'none' | 'net' };

export function chartStore({ place, fetch, load, save }: Services) {
  let loaded: Held | undefined;
  const coming = new Map<string, ReturnType<Services['fetch']>>();
  const held = () => (loaded ??= tidy(load()));

  async function index(): Promise<{ lines: Line[] } | Failure> {
    const at = place();
    if (!at) return { error: 'off' };
    const { u, rt } = at;
    const store = held();
    if (store.u === u && store.rt === rt) return { lines: store.index };
    const failure = `i|${u}|${rt}`;
    if (!failedLately(failure)) {
      const { status, json } = await ask(`${u}now/index.json.gz`, rt);
      const lines = status === 200 ? readIndex(json) : null;
      if (lines) {
        Object.assign(store, { u, rt, index: lines, files: store.u === u ? store.files : {}, fail: {} });
        save(store);
        return { lines };
      }
      failed(failure);
    }
    return store.u === u ? { lines: store.index } : { error: 'net' };
  }

  async function chart(period: string, kind: string, scope: string): Promise<Chart | Failure> {
    const found = await index();
    if ('error' in found) return found;
    const name = nameOf({ period, kind, scope: scope.toLowerCase() });
    const line = found.lines.find((one) => nameOf(one) === name);
    if (!line) return { error: 'none' };

    const store = held();
    const { u } = store;
    const kept = store.files[name];
    if (kept) kept.seen = Date.now();
    if (kept?.made && kept.made === line.made) return { date: kept.date, rows: kept.rows };
    const failure = `f|${name}|${line.made}`;
    if (!failedLately(failure)) {
      const answer = await ask(u + (line.key || usualKey(line)), line.made, kept?.etag);
      const same = answer.status === 304 && kept;
      const read = same || (answer.status === 200 && readChart(answer.json));
      if (read) {
        const { rows } = read;
        const date = read.date || line.date;
        const etag = answer.etag || (kept?.etag ?? '');
        // Meanwhile the charts may have moved to another address.
        if (store.u === u) keep(name, { made: line.made, etag, date, rows, seen: Date.now() });
        return { date, rows };
      }
      failed(failure);
    }
    return kept ? { date: kept.date, rows: kept.rows, stale: true } : { error: 'net' };
  }

  /** Whoever asks for a file that is on its way gets the same answer. */
  function ask(address: string, version: string, etag = '') {
    const url = version ? `${address}?v=${encodeURIComponent(version)}` : address;
    const answer =
      coming.get(url) ??
      fetch(url, etag)
        .catch(() => ({ status: 0, json: null, etag: '' }))
        .finally(() => coming.delete(url));
    coming.set(url, answer);
    return answer;
  }

  function keep(name: string, file: Kept) {
    const store = held();
    store.files[name] = file;
    const newest = Object.entries(store.files).sort(([, a], [, b]) => b.seen - a.seen);
    store.files = Object.fromEntries(newest.slice(0, MOST_FILES));
    save(store);
  }

  const failedLately = (what: string) => isRecent(held().fail[what] ?? Number.NaN, RETRY_MS);

  function failed(what: string) {
    const store = held();
    store.fail = Object.fromEntries(Object.entries(store.fail).filter(([one]) => failedLately(one)));
    store.fail[what] = Date.now();
    save(store);
  }

  return { index, chart };
}

function tidy(value: unknown): Held {
  const { u, rt, index, files, fail } = asRecord(value);
  const lines = readIndex(index);
  const isWhole = typeof u === 'string' && typeof rt === 'string' && lines;
  const kept = Object.entries(asRecord(files)).filter(([, file]) => Array.isArray(asRecord(file).rows));
  return {
    ...(isWhole ? { u, rt, index: lines } : { u: '', rt: '', index: [] }),
    files: isWhole ? (Object.fromEntries(kept) as Held['files']) : {},
    fail: asRecord(fail) as Held['fail'],
  };
}
