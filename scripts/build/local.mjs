// The doubles of the outside world and the commands around them: every `main.ts` below `local/` becomes a program with
// the name of its folder.
import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';

export default async function local({ root, dist }) {
  const from = join(root, 'local');
  const programs = readdirSync(from, { recursive: true }).filter((file) => /[\\/]main\.ts$/.test(file));
  await build({
    entryPoints: programs.map((file) => ({ in: join(from, file), out: dirname(file) })),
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
