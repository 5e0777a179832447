// `npm start`: the whole road on one computer. The Tavrin service, two artist sites with songs on them, and the player on
// top. Ctrl-C ends everything.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { startPlayer } from '../../shell/driver.ts';
import { demoHome, openRoad, type Progress, type Road, renderMusic } from './road.ts';

/** The first of two ports, below those that the system gives to anybody. */
const FIRST_PORT = 27_210;
const PORT_PAIRS = 50;

const { TVR_DIST: dist = 'dist', TVR_ELECTRON: electron } = process.env;
const headless = process.platform === 'linux' && !process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY'];

const endings: (() => unknown)[] = [];
let ending: Promise<void> | undefined;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => end(0));

try {
  await start();
} catch (error) {
  // What breaks while everything is being ended is no news.
  if (!ending) console.error(error instanceof Error ? error.message : error);
  await end(1);
}

async function start() {
  const home = demoHome();
  const music = join(home, 'music');
  await renderMusic(join(dist, 'local/demo/music.mjs'), music, progress, (child) =>
    endings.push(() => stopChild(child)),
  );
  const port = await freePorts();
  const folder = join(home, String(port));
  const road = await openRoad(folder, port, music, progress);
  endings.push(road.stop);
  console.log(await openPlayer(join(folder, 'player'), road));
  console.log(`\n${guide(road)}\n\nCtrl-C ends everything.`);
}

/** What there is to see, and the keys to it, in the order in which a newcomer needs them. */
function guide({ sites, keys }: Road): string {
  const lines = sites.flatMap(({ name, url }) => [
    [`${name}'s site`, `${url}/`],
    ['  its admin', `${url}/admin/`],
  ]);
  lines.push(
    ['Login, there and in the player', `${keys.email}  ${keys.password}`],
    ['Cloudflare key for a site of your own', keys.cloudflare],
  );
  const width = Math.max(...lines.map(([what]) => what!.length));
  return lines.map(([what, value]) => `${what!.padEnd(width)}  ${value}`).join('\n');
}

/** Opens the player and says in one line where it is to be seen. */
async function openPlayer(dataDir: string, { service, cloudflare }: Road): Promise<string> {
  mkdirSync(dataDir, { recursive: true });
  // Its list of sites belongs to the Cloudflare account of the last start.
  rmSync(join(dataDir, 'cf'), { recursive: true, force: true });
  const env = {
    TVR_BASE: service.url,
    TVR_CF_API: cloudflare.api,
    TVR_CF_SITE_URL: cloudflare.deployed.url,
    TVR_CF_FAST: '1',
  };
  if (electron) {
    const child = spawn(electron, ['.', `--user-data-dir=${dataDir}`], {
      stdio: 'ignore',
      // It can't see addresses of the service's domain, which lead to this computer only in our own shell.
      env: { ...process.env, ...env, TVR_QUICK_WAIT: '1' },
    });
    endings.push(() => stopChild(child));
    return 'The player is open.';
  }
  const player = await startPlayer({
    dataDir,
    env,
    doubles: { service: service.url },
    main: join(dist, 'src/main.shell.cjs'),
  });
  endings.push(player.kill);
  const isOpen = await player.windows().catch(() => []);
  if (isOpen.length === 0) {
    const why = player.output.join('').trim().split('\n').at(-1);
    return `The player could not open${why ? ` (${why})` : ''}; the artist site works without it.`;
  }
  if (!headless) return 'The player is open.';
  const picture = join(dist, 'player.png');
  await player.page.waitFor(picturesAreThere).catch(() => {});
  await player.page.screenshot(picture);
  return `There is no display, so the player runs unseen. This is how it looks: ${picture}`;
}

/** Runs in the page: whether it shows pictures, all of them loaded. */
function picturesAreThere(): boolean {
  // What home hides, since it has no room for it, is never loaded.
  const seen = [...document.images].filter((one) => one.checkVisibility());
  const pictures = seen.filter((one) => one.getBoundingClientRect().top < innerHeight);
  return pictures.length > 0 && pictures.every((one) => one.complete);
}

function stopChild(child: ChildProcess): Promise<void> | undefined {
  if (child.exitCode !== null || child.signalCode !== null) return undefined;
  const gone = new Promise<void>((resolve) => child.on('exit', () => resolve()));
  child.kill();
  return gone;
}

/** Says what is being done, on one line that fills up where the terminal can do that. */
function progress(...[what, done, all]: Parameters<Progress>): void {
  if (process.stdout.isTTY) process.stdout.write(`\r${what}: ${done} of ${all}${done === all ? '\n' : ''}`);
  else if (done === 1) console.log(`${what} …`);
}

/** The first pair of ports that nobody uses. */
async function freePorts(): Promise<number> {
  for (let port = FIRST_PORT; port < FIRST_PORT + 2 * PORT_PAIRS; port += 2) {
    if ((await isFree(port)) && (await isFree(port + 1))) return port;
    console.log(`Port ${port} or ${port + 1} is in use, perhaps by another start of this demo; taking the next two.`);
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

/** Ends everything that was started, the newest first. */
function end(code: number): Promise<void> {
  ending ??= (async () => {
    for (const stop of endings.reverse()) await Promise.resolve(stop()).catch(() => {});
    process.exit(code);
  })();
  return ending;
}
