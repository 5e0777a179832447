// Brings a fresh clone to the point where everything else can run: the packages of the lock file, and the two
// programs that are no packages (Chromium for the windows and tests, LAME for MP3). Plain Node: it runs before
// anything is installed.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
/** Where the build goes. Another folder lets two builds run side by side. */
export const dist = process.env.TVR_DIST || join(root, 'dist');

const PROGRAMS = { chromium: ['chromium', 'chromium-browser', 'google-chrome'], lame: ['lame'] };
/** What makes the tests quicker, and the letters of the languages whose screens they look at; each with a file of it. */
const EXTRAS = {
  'chromium-headless-shell': '/usr/bin/chromium-headless-shell',
  'fonts-noto-cjk': '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
  'fonts-noto-core': '/usr/share/fonts/truetype/noto/NotoSansThai-Regular.ttf',
};

export function setUp() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) stop(`This needs Node 20.19 or newer; here is ${process.version}.`);
  const isNew = installPackages();
  installPrograms(isNew);
}

/** Says whether there was anything to install. */
function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.installed');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return false;
  console.log('Installing the packages …');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const done = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) stop('npm ci failed; the lines above say why.');
  writeFileSync(mark, lock);
  return true;
}

/** The extras are tried once for each clone: the programs do without them. */
function installPrograms(withExtras) {
  const missing = Object.keys(PROGRAMS).filter((name) => !PROGRAMS[name].some(onPath));
  const extras = withExtras ? Object.keys(EXTRAS).filter((name) => !existsSync(EXTRAS[name])) : [];
  const mayInstall = process.platform === 'linux' && process.getuid?.() === 0 && onPath('apt-get');
  if (mayInstall && missing.length + extras.length > 0) {
    console.log(`Installing ${[...missing, ...extras].join(', ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const apt = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'ignore', 'inherit'], env });
    apt('update', '-qq');
    for (const packages of [missing, extras]) {
      if (packages.length) apt('install', '-y', '-qq', '--no-install-recommends', ...packages);
    }
  }
  const still = missing.filter((name) => !PROGRAMS[name].some(onPath));
  if (still.length) console.error(`Please install ${still.join(' and ')} and see that the command is on the PATH.`);
}

/** The full path of a command, or nothing. */
export function onPath(command) {
  const ends = process.platform === 'win32' ? ['.exe', '.cmd'] : [''];
  for (const folder of (process.env.PATH || '').split(process.platform === 'win32' ? ';' : ':')) {
    for (const end of ends) if (folder && existsSync(join(folder, command + end))) return join(folder, command + end);
  }
  return undefined;
}

/** The real Electron, where its download has worked. */
export function electronBinary() {
  const folder = join(root, 'node_modules/electron');
  const name = join(folder, 'path.txt');
  if (!existsSync(name)) return undefined;
  const file = join(folder, 'dist', readFileSync(name, 'utf8'));
  return existsSync(file) ? file : undefined;
}

function stop(message) {
  console.error(message);
  process.exit(1);
}
