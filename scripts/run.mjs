// `npm run player`, `site`, `service` and `bench`: builds what the program needs and runs it in the foreground.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { dist, electronBinary, root, setUp } from './setup.mjs';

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
