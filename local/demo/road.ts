// The outside world of the demo: the Tavrin service with a catalog, and an artist site with songs on it. Everything
// lies in one folder, so that the next start finds it as it was left.
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startCloudflare } from '../cloudflare/index.ts';
import { doubles } from '../doubles.ts';
import { demoCatalog, demoFolder } from '../service/demo.ts';
import { type Service, startService } from '../service/index.ts';
import { type Site, startSite } from '../site/index.ts';
import { fillSite, type Login } from './fill.ts';
import { songs } from './solenne.ts';

const TRACKS = 900;

export type Road = { service: Service; site: Site; stop(): Promise<void> };
/** Hears what is being done and how far it is. */
export type Progress = (what: string, done: number, all: number) => void;

/** Where the demo keeps its things unless TVR_DEMO names another folder. */
export function demoHome(): string {
  const { TVR_DEMO, XDG_CACHE_HOME, LOCALAPPDATA } = process.env;
  if (TVR_DEMO) return TVR_DEMO;
  const mac = process.platform === 'darwin' ? join(homedir(), 'Library/Caches') : undefined;
  const windows = process.platform === 'win32' ? LOCALAPPDATA : undefined;
  return join(windows || mac || XDG_CACHE_HOME || join(homedir(), '.cache'), 'tavrin-demo');
}

/** The service takes the port, the site the one behind it. Both remember addresses: another port, another folder. */
export async function openRoad(folder: string, port: number, music: string, progress: Progress): Promise<Road> {
  const stops: (() => Promise<void>)[] = [];
  const stop = async () => {
    for (const end of stops.splice(0).reverse()) await end();
  };
  try {
    const catalog = (url: string) => demoCatalog(url, TRACKS, music);
    const service = await startService({ port, data: join(folder, 'service'), audioDir: music, catalog });
    stops.push(service.close);
    const cloudflare = await startCloudflare();
    stops.push(cloudflare.close);

    const filled = join(folder, 'filled');
    const isFilled = existsSync(filled);
    if (!isFilled) rmSync(join(folder, 'site'), { recursive: true, force: true });
    const site = await startSite({
      port: port + 1,
      data: join(folder, 'site'),
      env: {
        TVR_BASE: service.url,
        TVR_API_BASE: service.api,
        TVR_CF_API_BASE: cloudflare.api,
        TVR_GB_BASE: `${service.url}/guestbook`,
      },
      lead: doubles({ service: service.url, cloudflare: cloudflare.url }, () => {}).lead,
    });
    stops.push(site.stop);
    if (!isFilled) {
      const said = (done: number) => progress('Publishing the songs of the artist site', done, songs.length);
      await fillSite(site, loginOf(folder), music, demoFolder('art/site'), said);
      await service.gathered();
      writeFileSync(filled, '');
    }
    return { service, site, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** Renders and encodes what is missing, on all cores. `started` gets the process, to end it early. */
export function renderMusic(
  program: string,
  folder: string,
  progress: Progress,
  started: (child: ChildProcess) => void,
) {
  const child = spawn(process.execPath, [program, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  started(child);
  child.stdout.setEncoding('utf8').on('data', (lines: string) => {
    const [, done, all] = /(\d+)\/(\d+)\s*$/.exec(lines) ?? [];
    if (done) progress('Playing in the demo music, only this once', Number(done), Number(all));
  });
  return new Promise<void>((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error('The demo music could not be made; the lines above say why.'));
    });
  });
}

/** The artist's login at the demo site, made up at the first start and kept beside the site. */
function loginOf(folder: string): Login {
  const file = join(folder, 'login.json');
  if (existsSync(file)) return JSON.parse(readFileSync(file, 'utf8'));
  const login = { email: 'solenne@example.com', password: randomBytes(9).toString('base64url') };
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, JSON.stringify(login), { mode: 0o600 });
  return login;
}
