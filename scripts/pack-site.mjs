// Makes the signed package with which players bring artist sites to a new version:
//
//   node scripts/pack-site.mjs --key FILE --url https://HOST/app/ [--min 3.68.0] [--notes TEXT] [--out FOLDER]
//
// It packs a fresh build, or with `--from FOLDER` the bundle that lies there.
// The key is an Ed25519 private key as PEM text, in the named file or in the variable TVR_SITE_PKG_KEY. Beside the
// archive lies the record that the service puts into the catalog snapshot as `site_pkg`. The last line printed is the
// public key that the player proves packages with.
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { crc32, deflateRawSync } from 'node:zlib';
import { build } from './build.mjs';
import { dist, setUp } from './setup.mjs';

/** Says what kind of message is signed. The player's `package.ts` expects the same. */
const TAG = 'tvr-site-pkg';
/** The length of what stands before a raw Ed25519 key in its usual form. */
const KEY_HEAD = 12;
/** The first of January 1980, the earliest day that an archive knows: the same files give the same bytes. */
const DAY = 0x21;
const UTF8 = 0x800;
const DEFLATED = 8;

const text = { type: 'string' };
const { values } = parseArgs({ options: { key: text, url: text, min: text, notes: text, from: text, out: text } });
const key = values.key ? readFileSync(values.key, 'utf8') : process.env.TVR_SITE_PKG_KEY;
if (!key || !values.url) {
  console.error('Please name the signing key (--key FILE or TVR_SITE_PKG_KEY) and the address to serve from (--url).');
  process.exit(1);
}
if (!values.from) {
  setUp();
  await build(['site']);
}
const out = values.out ?? join(dist, 'packages');
const { v, size } = packSite({ ...values, from: values.from ?? join(dist, 'site'), out, key });
console.log(`Packed version ${v}, ${Math.ceil(size / 1024)} KB, into ${out}`);
console.log(publicKeyOf(key));

/** Packs the bundle in `from` into `out` and answers its record. `url` is the folder that it will be served from. */
function packSite({ from, out, key, url, min, notes = '' }) {
  const { version: v } = JSON.parse(readFileSync(join(from, 'site.json'), 'utf8'));
  const files = ['site.json', 'worker.js', ...filesBelow(from, 'public')];
  const archive = zip(files.map((name) => [name, readFileSync(join(from, name))]));
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const size = archive.length;
  const sig = sign(null, Buffer.from([TAG, v, sha256, size].join('\n')), createPrivateKey(key)).toString('base64');
  const name = `tvr-site-${v}.zip`;
  const record = { v, url: url.replace(/\/*$/, '/') + name, size, sha256, sig, ...(min && { min }), notes };
  mkdirSync(out, { recursive: true });
  writeFileSync(join(out, name), archive);
  writeFileSync(join(out, `tvr-site-${v}.json`), JSON.stringify(record, null, 2));
  return record;
}

/** The public half of a key as the player holds it. */
function publicKeyOf(key) {
  const der = createPublicKey(key).export({ format: 'der', type: 'spki' });
  return der.subarray(KEY_HEAD).toString('base64');
}

/** `files`: pairs of a name and its bytes. */
function zip(files) {
  const parts = [];
  const entries = [];
  let at = 0;
  for (const [name, bytes] of files) {
    const packed = deflateRawSync(bytes, { level: 9 });
    const path = Buffer.from(name);
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt16LE(UTF8, 2);
    common.writeUInt16LE(DEFLATED, 4);
    common.writeUInt16LE(DAY, 8);
    common.writeUInt32LE(crc32(bytes), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(bytes.length, 18);
    common.writeUInt16LE(path.length, 22);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(at, 10);
    const file = [Buffer.from('PK\x03\x04'), common, path, packed];
    parts.push(...file);
    entries.push(Buffer.from('PK\x01\x02\x14\x00'), common, place, path);
    at += Buffer.concat(file).length;
  }
  const list = Buffer.concat(entries);
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06');
  end.writeUInt16LE(files.length, 8);
  end.writeUInt16LE(files.length, 10);
  end.writeUInt32LE(list.length, 12);
  end.writeUInt32LE(at, 16);
  return Buffer.concat([...parts, list, end]);
}

function filesBelow(root, folder) {
  return readdirSync(join(root, folder), { withFileTypes: true })
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .flatMap((one) => (one.isDirectory() ? filesBelow(root, `${folder}/${one.name}`) : [`${folder}/${one.name}`]));
}
