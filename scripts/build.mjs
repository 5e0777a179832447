// Builds everything into `dist`, which mirrors `app`. One file in `build/` per program; all of them run side by side.
import { mkdirSync } from 'node:fs';
import { dist, root, setUp } from './setup.mjs';

export const TARGETS = ['player', 'page', 'site', 'local'];

export async function build(targets = TARGETS) {
  mkdirSync(dist, { recursive: true });
  await Promise.all(targets.map(async (name) => (await import(`./build/${name}.mjs`)).default({ root, dist })));
}

if (process.argv[1]?.endsWith('build.mjs')) {
  setUp();
  const named = process.argv.slice(2);
  await build(named.length ? named : TARGETS).catch((error) => {
    console.error(error.errors ? 'The build failed.' : error);
    process.exitCode = 1;
  });
}
