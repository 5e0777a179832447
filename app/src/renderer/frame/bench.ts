// How long the page takes to make its indexes from a catalog that has just arrived.
import { least, type Row, several, stopwatch } from '../../../../local/bench/measure.ts';
import { demoCatalog, openPage } from './harness.ts';

const TIMES = 7;

export async function measureIndex(tracks: number): Promise<Row[]> {
  const entry = new URL('./benchpage.ts', import.meta.url);
  const { page, close } = await openPage({ snapshot: demoCatalog(tracks, Date.now()), entry });
  try {
    const spent = await stopwatch(page);
    const value = least(await several(TIMES, () => spent('indexAgain()')));
    return [{ what: `index, ${tracks} tracks`, value, limit: tracks > 20_000 ? 1000 : 100, unit: 'ms' }];
  } finally {
    await close();
  }
}
