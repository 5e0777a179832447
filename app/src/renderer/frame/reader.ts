// The catalog file on its way into the page. A worker takes the large text apart; the page gets it in small ones, each of
// which is read in a moment.
import type { Snapshot } from '../../../common/snapshot.ts';
import type { CatalogFile } from '../../catalog/bridge.ts';

const LISTS = ['tracks', 'sites', 'albums', 'playlists', 'members'] as const;
const RECORDS = 500;

/** A part of the catalog as JSON: everything but the long lists comes first, without a name. The last message is empty. */
type Part = { list?: (typeof LISTS)[number]; text: string } | null;

/** The whole catalog at once, for the start: nothing is on screen that could stop. */
export function readCatalog(file: CatalogFile): Snapshot {
  return JSON.parse(new TextDecoder().decode(file));
}

/** The file is the worker's from then on: copying it would take longer than all the rest. */
export function readInPieces(file: CatalogFile): Promise<Snapshot> {
  const worker = new Worker('reader.js');
  return new Promise<Snapshot>((resolve, reject) => {
    let snapshot: Snapshot;
    worker.onerror = reject;
    worker.onmessage = ({ data }: MessageEvent<Part>) => {
      if (!data) return resolve(snapshot);
      const part = JSON.parse(data.text);
      if (!data.list) snapshot = part;
      else (snapshot[data.list] ??= []).push(...part);
    };
    worker.postMessage(file, [file.buffer]);
  }).finally(() => worker.terminate());
}

/** The worker's side. */
export function* partsOf(file: CatalogFile): Generator<Part> {
  const snapshot = readCatalog(file);
  const lists = LISTS.filter((list) => Array.isArray(snapshot[list]));
  yield { text: JSON.stringify({ ...snapshot, ...Object.fromEntries(lists.map((list) => [list, []])) }) };
  for (const list of lists) {
    const records = snapshot[list]!;
    for (let i = 0; i < records.length; i += RECORDS) {
      yield { list, text: JSON.stringify(records.slice(i, i + RECORDS)) };
    }
  }
  yield null;
}
