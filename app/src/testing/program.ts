// Starts the player with the background work of `job.ts`.
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { Player, ShellRecord } from '../../../shell/driver.ts';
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
