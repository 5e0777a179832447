// For the tests of the site jobs: a shell whose requests really go out, and site bundles of a few lines.
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { newFolder } from '../testing/program.ts';
import type { SitePackage } from './package.ts';

export const ACCOUNT = 'c0ffee00c0ffee00c0ffee00c0ffee00';
export const TOKEN = 'token-of-the-artist-0123456789-abcdefghi';

/** What `vi.mock('electron', …)` answers. `system.encrypts` says whether the system can. */
export async function shellFor(system: { folder: string; encrypts: boolean }) {
  const { net } = await import('../../../shell/net.ts');
  const { safeStorage } = await import('../../../shell/secrets.ts');
  return {
    net,
    app: { getPath: () => system.folder },
    safeStorage: { ...safeStorage, isEncryptionAvailable: () => system.encrypts },
  };
}

export type Files = Record<string, string>;

/** A bundle whose program says its version and keeps one text in the bucket. */
export function bundle(version: string, { files = {} as Files, multi = {}, main_module = 'worker.js' } = {}): string {
  const program = `export default {
  async fetch(request, env) {
    const { pathname } = new URL(request.url);
    if (pathname === '/api/version') return Response.json({ version: '${version}', multi: true, via: 'pc' });
    if (pathname === '/secret') return new Response(env.SECRET ?? 'none');
    if (pathname !== '/song') return env.ASSETS.fetch(request);
    if (request.method === 'PUT') await env.BUCKET.put('song', request.body);
    return new Response((await env.BUCKET.get('song'))?.body ?? 'none');
  },
};`;
  const site = {
    version,
    main_module,
    compatibility_date: '2026-04-01',
    multi: {
      script: 'tvr-sites',
      bucket: 'tvr-sites',
      vars: { TVR_MULTI: '1', TVR_INSTALL: 'pc' },
      crons: ['* * * * *'],
      ...multi,
    },
  };
  const dir = newFolder();
  const all: Files = { 'site.json': JSON.stringify(site), 'worker.js': program, 'public/a.txt': 'a', ...files };
  for (const [name, text] of Object.entries(all)) {
    mkdirSync(dirname(join(dir, name)), { recursive: true });
    writeFileSync(join(dir, name), text);
  }
  return dir;
}

const { privateKey } = generateKeyPairSync('ed25519');
const TVR_SITE_PKG_KEY = privateKey.export({ format: 'pem', type: 'pkcs8' }).toString();

/** A bundle's signed package in the folder `out`, its record, and the key that proves it. */
export function packed(from: string, out: string, url: string): { pkg: SitePackage; pub: string; archive: Buffer } {
  const script = fileURLToPath(new URL('../../../scripts/pack-site.mjs', import.meta.url));
  const args = [script, '--from', from, '--out', out, '--url', url];
  const said = execFileSync(process.execPath, args, { encoding: 'utf8', env: { ...process.env, TVR_SITE_PKG_KEY } });
  const { version } = JSON.parse(readFileSync(join(from, 'site.json'), 'utf8'));
  const file = join(out, `tvr-site-${version}`);
  const pkg = { min: null, ...JSON.parse(readFileSync(`${file}.json`, 'utf8')) };
  return { pkg, pub: said.trim().split('\n').at(-1)!, archive: readFileSync(`${file}.zip`) };
}
