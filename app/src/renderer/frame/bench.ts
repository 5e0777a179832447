// How long the page takes to make its indexes from a catalog that has just arrived.
import { demoCatalog, openPage } from './harness.ts';

export type Measured = { what: string; value: number; limit: number; unit: string };

export async function measureIndex(tracks: number): Promise<Measured[]> {
  const entry = new URL('./benchpage.ts', import.meta.url);
  const { page, close } = await openPage({ snapshot: demoCatalog(tracks, Date.now()), entry });
  try {
    const spent = await page.evaluate<number[]>('measure()');
    const usual = spent.sort((a, b) => a - b)[Math.floor(spent.length / 2)]!;
    const limit = tracks > 20_000 ? 1000 : 100;
    return [{ what: `index, ${tracks} tracks`, value: Math.round(usual), limit, unit: 'ms' }];
  } finally {
    await close();
  }
}
