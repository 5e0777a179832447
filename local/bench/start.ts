// How long the player takes from its start to the first view, and until its catalog is there, when it has been open before.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startPlayer } from '../../shell/driver.ts';
import { demoCatalog } from '../service/demo.ts';
import { startService } from '../service/index.ts';
import { least, type Row, several } from './measure.ts';

const STARTS = 7;

export async function measureStart(tracks: number): Promise<Row[]> {
  const service = await startService({ catalog: (home) => demoCatalog(home, tracks) });
  const dataDir = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    // The first view of a start is drawn in the run before.
    for (const _ of 'ab') await openOnce(dataDir, service.url);
    const starts = await several(STARTS, () => openOnce(dataDir, service.url));
    const row = (what: string, value: number, limit: number) => ({ what, value, limit, unit: 'ms' });
    return [
      row(`warm start to the first view, ${tracks} tracks`, least(starts.map(({ seen }) => seen)), 1000),
      row(`… and to the whole catalog, ${tracks} tracks`, least(starts.map(({ whole }) => whole)), tracks / 40 + 1000),
    ];
  } finally {
    await service.close();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

/** Milliseconds from the start of the process to the home view, and to the catalog behind it. */
async function openOnce(dataDir: string, base: string): Promise<{ seen: number; whole: number }> {
  const before = Date.now();
  // The whole browser, as for a person: tests do with a smaller one.
  // Node would first read the certificates that some computers name for their network.
  const player = await startPlayer({ dataDir, env: { TVR_BASE: base, CHROMIUM: '', NODE_EXTRA_CA_CERTS: '' } });
  await player.page.waitFor('#sync:not(:empty)');
  const whole = Date.now();
  const seen = await player.page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        new PerformanceObserver((list) => {
          resolve(performance.timeOrigin + list.getEntries()[0]!.startTime);
        }).observe({ type: 'element', buffered: true });
      }),
  );
  await player.page.waitFor(() => localStorage.getItem('tvr.ahead'), { timeout: 60_000 });
  await player.closeAsUser();
  await player.exited;
  return { seen: seen - before, whole: whole - before };
}
