// The artist site, exactly as the player uploads it: the Worker as one module, and the public folder. There the
// scripts of `_app` and `admin` are built one by one; what they share lies in folders below.
import { cpSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';

const SCRIPTS = ['_app', 'admin'];

export default async function site({ root, dist }) {
  const from = join(root, 'app/site');
  const to = join(dist, 'site');
  await Promise.all([worker(from, to), publicFolder(join(from, 'public'), join(to, 'public'))]);
}

async function worker(from, to) {
  await build({
    entryPoints: [join(from, 'src/index.ts')],
    outfile: join(to, 'src/index.js'),
    bundle: true,
    platform: 'neutral',
    mainFields: ['module', 'main'],
    target: 'es2023',
    format: 'esm',
    logLevel: 'warning',
  });
}

async function publicFolder(from, to) {
  mkdirSync(to, { recursive: true });
  cpSync(from, to, { recursive: true, filter: (file) => !file.endsWith('.ts') });
  const scripts = SCRIPTS.filter((folder) => existsSync(join(from, folder))).flatMap((folder) =>
    readdirSync(join(from, folder))
      .filter((name) => name.endsWith('.ts') && !/\.(d|test)\.ts$/.test(name))
      .map((name) => ({ in: join(from, folder, name), out: `${folder}/${basename(name, '.ts')}` })),
  );
  if (scripts.length === 0) return;
  await build({
    entryPoints: scripts,
    outdir: to,
    bundle: true,
    platform: 'browser',
    target: 'es2022',
    format: 'iife',
    logLevel: 'warning',
  });
}
