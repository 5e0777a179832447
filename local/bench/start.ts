// How long the player takes from its start to the first view, when it has been open before.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startPlayer } from '../../shell/driver.ts';
import { demoCatalog } from '../service/demo.ts';
import { startService } from '../service/index.ts';

const STARTS = 5;

export async function measureStart(tracks: number) {
  const service = await startService({ catalog: (home) => demoCatalog(home, tracks) });
  const dataDir = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    await openOnce(dataDir, service.url);
    const spent: number[] = [];
    for (let i = 0; i < STARTS; i++) spent.push(await openOnce(dataDir, service.url));
    const usual = spent.sort((a, b) => a - b)[Math.floor(STARTS / 2)]!;
    return [
      { what: `warm start to the first view, ${tracks} tracks`, value: Math.round(usual), limit: 1000, unit: 'ms' },
    ];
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
