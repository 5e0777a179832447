// `npm start`: the whole road on one computer. The Tavrin service, an artist site with songs on it, and the player on
// top. Everything it keeps lies in one folder outside the repository, so a second start finds it as it was left.
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Player, startPlayer } from '../../shell/driver.ts';
import { startCloudflare } from '../cloudflare/index.ts';
import { doubles } from '../doubles.ts';
import { demoCatalog, demoFolder } from '../service/demo.ts';
import { startService } from '../service/index.ts';
import { startSite } from '../site/index.ts';
import { fillSite, type Login } from './fill.ts';
import { songs } from './solenne.ts';

/** The first of two ports; sites and service remember addresses, so each pair of ports has a folder of its own. */
const FIRST_PORT = 27_210;
const TRACKS = 900;

const { TVR_DIST: dist = 'dist', TVR_ELECTRON: electron } = process.env;
const headless = process.platform === 'linux' && !process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY'];
const home = process.env['TVR_DEMO'] || join(cacheFolder(), 'tavrin-demo');

const endings: (() => unknown)[] = [];
let ending: Promise<void> | undefined;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => end(0));

try {
  await start();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  await end(1);
}

async function start() {
  const port = await freePorts();
  const folder = join(home, String(port));
  const music = join(home, 'music');
  await renderMusic(music);

  const audioDir = music;
  const service = await startService({
    port,
    data: join(folder, 'service'),
    audioDir,
    catalog: (url) => demoCatalog(url, TRACKS, audioDir),
  });
  endings.push(service.close);
  const cloudflare = await startCloudflare();
  endings.push(cloudflare.close);

  const filled = join(folder, 'filled');
  if (!existsSync(filled)) rmSync(join(folder, 'site'), { recursive: true, force: true });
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
  endings.push(site.stop);
  if (!existsSync(filled)) {
    const say = progress('Publishing the songs of the artist site');
    const login = loginOf(folder);
    await fillSite(site, login, music, demoFolder('art/site'), (done) => say(done, songs.length));
    await service.gathered();
    writeFileSync(filled, '');
  }

  const player = await openPlayer(join(folder, 'player'), { TVR_BASE: service.url });
  console.log(player);
  console.log(`The artist site: ${site.url}`);
  console.log('Ctrl-C ends everything.');
}

/** Opens the player and says in one line where it is to be seen. */
async function openPlayer(dataDir: string, env: Record<string, string>): Promise<string> {
  mkdirSync(dataDir, { recursive: true });
  if (electron) {
    const child = spawn(electron, ['.', `--user-data-dir=${dataDir}`], {
      stdio: 'ignore',
      env: { ...process.env, ...env },
    });
    endings.push(() => stopChild(child));
    return 'The player is open.';
  }
  let player: Player;
  try {
    player = await startPlayer({ dataDir, env, main: join(dist, 'src/main.shell.cjs') });
  } catch (error) {
    return `The player could not open (${error instanceof Error ? error.message : error}); the site works without it.`;
  }
  endings.push(player.kill);
  if (!headless) return 'The player is open.';
  const picture = join(dist, 'player.png');
  await player.page.waitFor(picturesAreThere).catch(() => {});
  await player.page.screenshot(picture);
  return `There is no display, so the player runs unseen; this is how it looks: ${picture}`;
}

/** Runs in the page: whether it shows pictures, all of them loaded. */
function picturesAreThere(): boolean {
  const pictures = [...document.images].filter((one) => one.getBoundingClientRect().top < innerHeight);
  return pictures.length > 0 && pictures.every((one) => one.complete);
}

/** Renders and encodes what is missing: once, on all cores. */
function renderMusic(folder: string): Promise<void> {
  const child = spawn(process.execPath, [join(dist, 'local/demo/music.mjs'), folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const stop = () => stopChild(child);
  endings.push(stop);
  const say = progress('Playing in the demo music (only this once)');
  child.stdout.setEncoding('utf8').on('data', (lines: string) => {
    const [, done, all] = /(\d+)\/(\d+)\s*$/.exec(lines) ?? [];
    if (done) say(Number(done), Number(all));
  });
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code) => {
      endings.splice(endings.indexOf(stop), 1);
      if (code === 0) resolve();
      else reject(new Error('The demo music could not be made; the lines above say why.'));
    });
  });
}

function stopChild(child: ChildProcess): Promise<void> | undefined {
  if (child.exitCode !== null || child.signalCode !== null) return undefined;
  const gone = new Promise<void>((resolve) => child.on('exit', () => resolve()));
  child.kill();
  return gone;
}

/** Says what is being done, on one line that fills up where the terminal can do that. */
function progress(what: string): (done: number, all: number) => void {
  let begun = false;
  return (done, all) => {
    if (process.stdout.isTTY) process.stdout.write(`\r${what}: ${done} of ${all}${done === all ? '\n' : ''}`);
    else if (!begun) console.log(`${what} …`);
    begun = true;
  };
}

/** The first pair of ports that nobody uses. */
async function freePorts(): Promise<number> {
  for (let port = FIRST_PORT; port < FIRST_PORT + 100; port += 2) {
    if ((await isFree(port)) && (await isFree(port + 1))) return port;
    console.log(`Port ${port} or ${port + 1} is in use, perhaps by another start of this demo; taking the next ones.`);
  }
  throw new Error('No free port was found.');
}

function isFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', () => resolve(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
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

function cacheFolder(): string {
  const { XDG_CACHE_HOME, LOCALAPPDATA } = process.env;
  if (process.platform === 'win32' && LOCALAPPDATA) return LOCALAPPDATA;
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches');
  return XDG_CACHE_HOME || join(homedir(), '.cache');
}

/** Ends everything that was started, the newest first. */
function end(code: number): Promise<void> {
  ending ??= (async () => {
    for (const stop of endings.reverse()) await Promise.resolve(stop()).catch(() => {});
    process.exit(code);
  })();
  return ending;
}
