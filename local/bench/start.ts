// How long the player takes from its start to the first view, when it has been open before.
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
    await openOnce(dataDir, service.url);
    const value = least(await several(STARTS, () => openOnce(dataDir, service.url)));
    return [{ what: `warm start to the first view, ${tracks} tracks`, value, limit: 1000, unit: 'ms' }];
  } finally {
    await service.close();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

/** Milliseconds from the start of the process to the home view. */
async function openOnce(dataDir: string, base: string): Promise<number> {
  const before = Date.now();
  const player = await startPlayer({ dataDir, env: { TVR_BASE: base } });
  const shown = await player.page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const look = () => {
          if (document.querySelector('#center h1')) resolve(Date.now());
          else requestAnimationFrame(look);
        };
        look();
      }),
  );
  await player.closeAsUser();
  await player.exited;
  return shown - before;
}
