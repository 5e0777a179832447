// The main process and the preload script. The main process is built twice from the same source: once as Electron
// runs it, once with our own shell in Electron's place.
import { cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

export default async function player({ root, dist }) {
  const src = join(root, 'app/src');
  const common = {
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    sourcemap: 'linked',
    logLevel: 'warning',
    loader: { '.texts.json': 'json' },
  };
  await Promise.all([
    build({
      ...common,
      entryPoints: [join(src, 'main.ts')],
      outfile: join(dist, 'src/main.cjs'),
      external: ['electron'],
    }),
    build({
      ...common,
      entryPoints: [join(src, 'main.ts')],
      outfile: join(dist, 'src/main.shell.cjs'),
      alias: { electron: join(root, 'shell/electron.ts') },
      // What kind of computer it is has to be settled before the first module asks.
      inject: [join(root, 'shell/computer.ts')],
    }),
    build({
      ...common,
      entryPoints: [join(src, 'bridge/preload.ts')],
      outfile: join(dist, 'src/preload.cjs'),
      external: ['electron'],
      sourcemap: false,
    }),
  ]);
  for (const file of ['icon.png', 'icon.ico', 'tray.png', 'title-codes.json']) {
    if (existsSync(join(src, file))) cpSync(join(src, file), join(dist, 'src', file));
  }
}
