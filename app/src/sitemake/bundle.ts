// A site bundle: the folder with everything that becomes an artist site. One ships with the player, newer ones come as
// packages.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, readJson } from '../base/files.ts';
import { shipped } from '../base/platform.ts';

/** What a bundle says about itself in its `site.json`. */
export type SiteMeta = {
  version: string;
  main_module: string;
  compatibility_date: string;
  compatibility_flags: string[];
  multi: { script: string; bucket: string; vars: Record<string, unknown>; crons: string[] };
};

/** The folder of the bundle that ships with the player, or nothing. */
export function siteDir(): string | undefined {
  const resources = (process as { resourcesPath?: string }).resourcesPath;
  const places = [...(resources ? [join(resources, 'site')] : []), shipped('..', 'site')];
  return places.find((dir) => existsSync(join(dir, 'site.json')));
}

/** Nothing when the folder holds no bundle, or one that doesn't say where it belongs. */
export function readMeta(dir: string | undefined): SiteMeta | undefined {
  return dir ? metaOf(readJson(join(dir, 'site.json'))) : undefined;
}

export function metaOf(value: unknown): SiteMeta | undefined {
  const meta = asRecord(value);
  const { script, bucket, vars, crons } = asRecord(meta['multi']);
  if (typeof script !== 'string' || typeof bucket !== 'string' || !script || !bucket) return undefined;
  const texts = (list: unknown) => (Array.isArray(list) ? list.map(String) : []);
  return {
    version: String(meta['version'] ?? ''),
    main_module: String(meta['main_module'] ?? 'worker.js'),
    compatibility_date: String(meta['compatibility_date'] ?? ''),
    compatibility_flags: texts(meta['compatibility_flags']),
    multi: { script, bucket, vars: asRecord(vars), crons: texts(crons) },
  };
}

/** The text of a file at the top of the bundle's public folder, or nothing. */
export function publicText(dir: string, name: string): string | undefined {
  const file = join(dir, 'public', name);
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined;
}
