// `npm start`: sets up, builds and runs the whole road on one computer.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { dist, electronBinary, root, setUp } from './setup.mjs';

setUp();
await build();
const child = spawn(process.execPath, [join(dist, 'local/demo.mjs')], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, TVR_DIST: dist, TVR_ELECTRON: electronBinary() ?? '' },
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
