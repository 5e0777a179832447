// The doubles of the outside world and the commands around them: every `main.ts` below `local/` becomes a program with
// the name of its folder.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';

/** Modules look for files beside themselves, so each keeps the address of its source. */
const ownAddresses = {
  name: 'own addresses',
  setup({ onLoad }) {
    onLoad({ filter: /(app|local|shell)[\\/].*\.ts$/ }, ({ path }) => ({
      contents: readFileSync(path, 'utf8').replaceAll('import.meta.url', JSON.stringify(pathToFileURL(path).href)),
      loader: 'ts',
    }));
  },
};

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
    plugins: [ownAddresses],
    logLevel: 'warning',
  });
}
