// Puts a site bundle onto an artist's Cloudflare account: first the static files that aren't there yet, then the
// program, which replaces the running one in one step, then its schedules.
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { asRecord } from '../base/files.ts';
import { publicText, type SiteMeta } from './bundle.ts';
import { CfError, cf, send } from './cf.ts';

/**
 * Keys are in lower case, as `assetManifest` lowers the extension before it looks here. Anything
 * else is sent as `application/octet-stream`.
 */
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'application/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.txt': 'text/plain',
};
/** Rules for the static files. They go with the program and are no files of the site themselves. */
const RULES = ['_headers', '_redirects'];
/** What an update leaves as it finds it. */
const SECRETS = ['secret_text', 'secret_key'];

/**
 * `size` counts the file's own bytes, not the longer base64 text in `b64`.
 */
export type Asset = { hash: string; size: number; b64: string; type: string };
/**
 * `done` and `total` count batches, not files.
 */
export type Say = (step: string, extra?: { done: number; total: number }) => void;

/**
 * The order is binding: the program's metadata needs the ticket from `upload`. A failure up to
 * there leaves the running program as it was, whereas refused schedules come when the new program
 * is already in place.
 */
export async function deploy(
  token: string,
  accountPath: string,
  script: string,
  bucket: string,
  dir: string,
  meta: SiteMeta,
  say: Say = () => {},
  opts: { keep?: boolean } = {},
): Promise<void> {
  const scriptPath = `${accountPath}/workers/scripts/${script}`;
  say('assets');
  const assets = await assetManifest(join(dir, 'public'));
  const config: Record<string, string> = {};
  for (const name of RULES) {
    // `delete` tells whether the file was there and at once keeps it out of the upload. Only the
    // top of the folder counts: `/deep/_headers` stays an ordinary file.
    if (!assets.delete(`/${name}`)) continue;
    config[name] = publicText(dir, name)!;
  }
  const jwt = await upload(token, accountPath, scriptPath, assets, say);

  say('program');
  const { main_module, compatibility_date, compatibility_flags, multi } = meta;
  // Variables are sent as text, so a 1 in the bundle becomes "1". Without `keep`, the key
  // `keep_bindings` is missing altogether.
  const metadata = {
    main_module,
    compatibility_date,
    compatibility_flags,
    bindings: [
      { type: 'r2_bucket', name: 'BUCKET', bucket_name: bucket },
      { type: 'assets', name: 'ASSETS' },
      ...Object.entries(multi.vars).map(([name, value]) => ({ type: 'plain_text', name, text: String(value) })),
    ],
    assets: { jwt, config },
    ...(opts.keep && { keep_bindings: SECRETS }),
  };
  const form = new FormData();
  form.append('metadata', new Blob([JSON.stringify(metadata)], { type: 'application/json' }));
  const program = new Blob([await readFile(join(dir, main_module))], { type: 'application/javascript+module' });
  // The part has to bear the name that `main_module` has in the metadata, as that is how the
  // program is found in the form.
  form.append(main_module, program, main_module);
  await cf(token, 'PUT', scriptPath, form);
  if (multi.crons.length > 0) {
    await cf(
      token,
      'PUT',
      `${scriptPath}/schedules`,
      multi.crons.map((cron) => ({ cron })),
    );
  }
}

/** The files below the folder by their path on the site. */
export async function assetManifest(dir: string, path = '/'): Promise<Map<string, Asset>> {
  const assets = new Map<string, Asset>();
  for (const entry of await readdir(dir, { withFileTypes: true })) {
    const file = join(dir, entry.name);
    if (entry.isDirectory()) {
      // The folder's name goes into `path` with a slash at the end, so `in/y.jpg` gets the key
      // `/in/y.jpg` whatever the system's own separator is.
      for (const [name, asset] of await assetManifest(file, `${path}${entry.name}/`)) assets.set(name, asset);
      continue;
    }
    const bytes = await readFile(file);
    const b64 = bytes.toString('base64');
    const extension = extname(entry.name);
    // Covers the base64 text plus the extension without its dot, as written: a file `x.JPG`
    // holding "x" gives "eA==JPG". Of the 64 hex digits the first 32 are kept.
    const hash = createHash('sha256').update(b64 + extension.slice(1));
    assets.set(path + entry.name, {
      hash: hash.digest('hex').slice(0, 32),
      size: bytes.length,
      b64,
      type: TYPES[extension.toLowerCase()] ?? 'application/octet-stream',
    });
  }
  return assets;
}

/** Sends the files that Cloudflare doesn't have yet. Answers the ticket that stands for the whole set. */
async function upload(
  token: string,
  accountPath: string,
  scriptPath: string,
  assets: Map<string, Asset>,
  say: Say,
): Promise<string> {
  const manifest = Object.fromEntries([...assets].map(([path, { hash, size }]) => [path, { hash, size }]));
  const session = asRecord(await cf(token, 'POST', `${scriptPath}/assets-upload-session`, { manifest }));
  const jwt = String(session['jwt'] ?? '');
  // Each batch is a list of hashes that Cloudflare wants. If it wants none, the loop below doesn't
  // run and the session's own ticket is the answer.
  const batches = Array.isArray(session['buckets']) ? (session['buckets'] as string[][]) : [];
  // Files with the same hash fall together here, so equal content is sent once though the manifest
  // names every path.
  const byHash = new Map([...assets.values()].map((asset) => [asset.hash, asset]));
  let ticket = jwt;
  for (const [i, batch] of batches.entries()) {
    const form = new FormData();
    for (const hash of batch) {
      const asset = byHash.get(hash);
      if (asset) form.append(hash, new Blob([asset.b64], { type: asset.type }), hash);
    }
    // `send` and not `cf`, so that any refusal gets the one code `cf_assets`. The body holds
    // base64 text, which the query has to announce.
    const { answer, json, failed } = await send(jwt, 'POST', `${accountPath}/workers/assets/upload?base64=true`, form);
    if (failed) throw new CfError('cf_assets', JSON.stringify(json['errors'] ?? answer.status).slice(0, 300));
    // A batch's answer may bring a newer ticket; without one the last known stays. The batches
    // themselves all go out with the session's first.
    ticket = String(asRecord(json['result'])['jwt'] ?? ticket);
    say('assets', { done: i + 1, total: batches.length });
  }
  return ticket;
}
