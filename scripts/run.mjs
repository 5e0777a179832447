// `npm run player`, `site`, `service` and `bench`: builds what the program needs and runs it in the foreground.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { dist, root, setUp } from './setup.mjs';

const [name, ...args] = process.argv.slice(2);
setUp();
await build({ player: ['player', 'page', 'site'], site: ['site', 'local'], service: ['local'] }[name]);
const child =
  name === 'player'
    ? player(args)
    : spawn(process.execPath, [join(dist, 'local', `${name}.mjs`), ...args], { stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));

/** Electron where its binary is there, else our own shell. */
function player(args) {
  const electron = electronBinary();
  if (electron) return spawn(electron, [root, ...args], { stdio: 'inherit' });
  return spawn(process.execPath, [join(dist, 'src/main.shell.cjs'), ...args], { stdio: 'inherit' });
}

function electronBinary() {
  const folder = join(root, 'node_modules/electron');
  const name = join(folder, 'path.txt');
  if (!existsSync(name)) return undefined;
  const file = join(folder, 'dist', readFileSync(name, 'utf8'));
  return existsSync(file) ? file : undefined;
}
