// Newer versions of the artist site, as the service announces them in the catalog snapshot. Nothing of a package is
// written down before its size, its hash and its signature are proved.
import { createHash, createPublicKey, verify } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { SERVICE_ORIGIN } from '../../common/service.ts';
import type { Snapshot } from '../../common/snapshot.ts';
import { asRecord, writeAtomic } from '../base/files.ts';
import { request } from '../base/http.ts';
import { metaOf, readMeta, type SiteMeta } from './bundle.ts';
import { UpdError } from './upderror.ts';
import { unzip } from './zip.ts';

/** The raw Ed25519 key that proves packages, in Base64. Without one no package counts, and sites aren't updated. */
const SITE_PKG_PUB = '';
const URL_PREFIX = `${SERVICE_ORIGIN}/app/tvr-site-`;
/** Says what kind of message was signed. `scripts/pack-site.mjs` writes the same. */
const TAG = 'tvr-site-pkg';
const VER_RE = /^\d{1,4}(\.\d{1,4}){2}$/;
const MAX_SIZE = 40 * 1024 * 1024;
const NOTES_MAX = 300;
const DOWNLOAD_MS = 10 * 60_000;
/** Stands in front of a raw Ed25519 key in the form that the crypto library reads. */
const KEY_HEAD = Buffer.from('302a300506032b6570032100', 'hex');
/** The last file that is written: a folder without it is not complete. */
const DONE = '.ok';

export type SitePackage = {
  v: string;
  url: string;
  size: number;
  sha256: string;
  sig: string;
  /** Sites below this version should be updated soon. */
  min: string | null;
  notes: string;
};
export type Bundle = { dir: string; meta: SiteMeta };

export const isVersion = (value: unknown): value is string => typeof value === 'string' && VER_RE.test(value);

/** What the snapshot announces, or null when any of it is out of order. */
export function pkgOf(snapshot: Pick<Snapshot, 'site_pkg'> | null): SitePackage | null {
  const { v, url, size, sha256, sig, min, notes } = asRecord(snapshot?.site_pkg);
  if (!isVersion(v)) return null;
  if (typeof url !== 'string' || !url.startsWith(testing('TVR_SITE_PKG_PREFIX') ?? URL_PREFIX)) return null;
  if (!url.endsWith('.zip')) return null;
  if (!Number.isInteger(size) || (size as number) <= 0 || (size as number) > MAX_SIZE) return null;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256) || typeof sig !== 'string') return null;
  return {
    v,
    url,
    size: size as number,
    sha256,
    sig,
    min: isVersion(min) ? min : null,
    notes: String(notes ?? '').slice(0, NOTES_MAX),
  };
}

export const pubKey = () => testing('TVR_SITE_PKG_PUB') ?? SITE_PKG_PUB;

/** Another key or package host counts only while the player doesn't speak to the real Cloudflare. */
function testing(name: string): string | undefined {
  return process.env.TVR_CF_API ? process.env[name] : undefined;
}

/** What the signature covers. */
export function message(v: string, sha256: string, size: number): Buffer {
  return Buffer.from([TAG, v, sha256, size].join('\n'));
}

export function sigOk(pkg: SitePackage, keyText: string): boolean {
  const [key, signature] = [Buffer.from(keyText, 'base64'), Buffer.from(pkg.sig, 'base64')];
  if (key.length !== 32 || signature.length !== 64) return false;
  try {
    const publicKey = createPublicKey({ key: Buffer.concat([KEY_HEAD, key]), format: 'der', type: 'spki' });
    return verify(null, message(pkg.v, pkg.sha256, pkg.size), publicKey, signature);
  } catch {
    return false;
  }
}

export function checkBuf(pkg: SitePackage, bytes: Buffer, keyText = pubKey()): true {
  if (bytes.length !== pkg.size) throw new UpdError('pkg_bad', 'size');
  if (createHash('sha256').update(bytes).digest('hex') !== pkg.sha256) throw new UpdError('pkg_bad', 'sha256');
  if (!sigOk(pkg, keyText)) throw new UpdError('pkg_bad', 'sig');
  return true;
}

/** Unpacks a proved archive into a folder of its own, in place of what was there. */
export async function extract(bytes: Buffer, v: string, dest: string): Promise<Bundle> {
  const files = await unzip(bytes);
  const meta = bundleMeta(files, v);
  const root = resolve(dest);
  const targets = [...files].map(([name, content]) => ({ name, content, file: resolve(root, ...name.split('/')) }));
  const stray = targets.find(({ file }) => !file.startsWith(root + sep));
  if (stray) throw new UpdError('pkg_bad', `path ${stray.name}`);
  await rm(dest, { recursive: true, force: true });
  for (const { file, content } of targets) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content, { flush: true });
  }
  return { dir: dest, meta };
}

/** A package is always the Worker for any number of sites, as the player installs it. */
function bundleMeta(files: Map<string, Buffer>, v: string): SiteMeta {
  let meta: SiteMeta | undefined;
  try {
    meta = metaOf(JSON.parse(files.get('site.json')?.toString('utf8') ?? ''));
  } catch {
    // It counts as missing.
  }
  const whole = files.has('worker.js') && [...files.keys()].some((name) => name.startsWith('public/'));
  const { TVR_MULTI, TVR_INSTALL } = meta?.multi.vars ?? {};
  if (
    !meta ||
    !whole ||
    meta.version !== v ||
    meta.main_module !== 'worker.js' ||
    TVR_MULTI !== '1' ||
    TVR_INSTALL !== 'pc'
  )
    throw new UpdError('pkg_bad', 'site.json');
  return meta;
}

const fetching = new Map<string, Promise<Bundle>>();

/** The package's bundle. It is downloaded once; two jobs that want it at the same time share the download. */
export function fetchPkg(pkg: SitePackage, cacheFolder: string, options: { ua?: string; pub?: string } = {}) {
  const dest = join(cacheFolder, pkg.v);
  const running = fetching.get(dest) ?? fetchInto(pkg, dest, options).finally(() => fetching.delete(dest));
  fetching.set(dest, running);
  return running;
}

async function fetchInto(pkg: SitePackage, dest: string, { ua = 'TavrinPlayer', pub }: { ua?: string; pub?: string }) {
  const stored = readMeta(dest);
  if (stored?.version === pkg.v && existsSync(join(dest, DONE))) return { dir: dest, meta: stored };
  const answer = await request(pkg.url, { headers: { 'User-Agent': ua }, timeout: DOWNLOAD_MS });
  if (answer.status < 200 || answer.status > 299) throw new UpdError('pkg_get', `http ${answer.status}`);
  checkBuf(pkg, answer.body, pub);
  const bundle = await extract(answer.body, pkg.v, dest);
  writeAtomic(join(dest, DONE), pkg.sha256);
  return bundle;
}
