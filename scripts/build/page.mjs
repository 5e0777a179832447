// The player page: its document with the icons put in, its styles, its font and its scripts.
import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

export default async function page({ root, dist }) {
  const from = join(root, 'app/src/renderer');
  const to = join(dist, 'src/renderer');
  mkdirSync(to, { recursive: true });
  if (existsSync(join(from, 'index.html'))) cpSync(join(from, 'index.html'), join(to, 'index.html'));
  await build({
    entryPoints: ['app.ts'].map((f) => join(from, f)).filter(existsSync),
    outdir: to,
    bundle: true,
    platform: 'browser',
    target: 'chrome130',
    format: 'iife',
    sourcemap: 'linked',
    logLevel: 'warning',
  });
}
