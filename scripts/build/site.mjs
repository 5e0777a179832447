// The artist site, exactly as the player uploads it: the Worker as one module, and the public folder.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

export default async function site({ root, dist }) {
  const entry = join(root, 'app/site/src/index.ts');
  if (!existsSync(entry)) return;
  await build({
    entryPoints: [entry],
    outfile: join(dist, 'site/src/index.js'),
    bundle: true,
    platform: 'neutral',
    mainFields: ['module', 'main'],
    target: 'es2023',
    format: 'esm',
    logLevel: 'warning',
  });
}
