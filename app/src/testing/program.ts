// Starts the player with the background work of `job.ts`.
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { Page, Player, ShellRecord } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';

declare const tvr: Bridge;

const here = dirname(fileURLToPath(import.meta.url));
const root = join(here, '../../..');

/** Builds the main process beside the ordinary one, whose page and preload script it uses. */
export async function buildWithJob(name: string): Promise<string> {
  const outfile = join(process.env.TVR_DIST || join(root, 'dist'), `src/${name}.job.cjs`);
  await build({
    entryPoints: [join(here, 'job.ts')],
    outfile,
    alias: { electron: join(root, 'shell/electron.ts') },
    inject: [join(root, 'shell/computer.ts')],
    bundle: true,
    platform: 'node',
    format: 'cjs',
    logLevel: 'error',
  });
  return outfile;
}

export const newFolder = () => mkdtempSync(join(tmpdir(), 'tvr-player-'));

export const stored = (dataDir: string, name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'));

/** The lines of the start-up log without their times. */
export const logOf = (dataDir: string) =>
  readFileSync(join(dataDir, 'start.log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => line.replace(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z /, ''));

/** What a program that has ended had asked of the system. */
export const lastRecords = (dataDir: string): ShellRecord[] => stored(dataDir, 'records.json');

/** Starts the sending of plays and likes as the page does, with the number that the page keeps for this computer. */
export const startSender = (player: Player) =>
  player.page.evaluate(() => tvr.outboxStart(JSON.parse(localStorage.getItem('tvr.device') ?? '"test-computer"')));

/** Waits until the song of the page is heard, and hears so many seconds of it: a step too short for a jump at a time. */
export async function listen(page: Page, seconds: number) {
  await page.waitFor(() => document.querySelector('audio')!.currentTime > 0, { timeout: 60_000 });
  await page.evaluate(async (seconds) => {
    const audio = document.querySelector('audio')!;
    for (let heard = 0; heard < seconds; heard++) {
      const there = new Promise((done) => audio.addEventListener('seeked', done, { once: true }));
      audio.currentTime++;
      await there;
    }
  }, seconds);
}
