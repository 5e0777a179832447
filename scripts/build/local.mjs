// The doubles of the outside world and the commands around them: every `main.ts` below `local/` becomes a program.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

export default async function local({ root, dist }) {
  const entryPoints = {};
  for (const name of readdirSync(join(root, 'local'))) {
    const file = join(root, 'local', name, 'main.ts');
    if (existsSync(file)) entryPoints[name] = file;
  }
  if (Object.keys(entryPoints).length === 0) return;
  await build({
    entryPoints,
    outdir: join(dist, 'local'),
    outExtension: { '.js': '.mjs' },
    bundle: true,
    packages: 'external',
    platform: 'node',
    target: 'node20',
    format: 'esm',
    sourcemap: 'linked',
    logLevel: 'warning',
  });
}
