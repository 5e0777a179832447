/*
 * Exercises the whole way of a site package: from the announcement in the snapshot, through
 * download, proof and unpacking, to the cached folder. The setup packs and signs one bundle, and a
 * local host serves its archive; tests then change one property of it, or call the steps directly
 * with archives put together byte by byte. The host, the packed result and the cache folder are
 * shared, and only the host's request log is cleared between tests. A refusal is checked by its
 * code and detail, which tell the step that raised it.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Loopback, listen } from '../../../local/service/loopback.ts';
import type { Snapshot } from '../../common/snapshot.ts';
import { newFolder } from '../testing/program.ts';
import { bundle, packed } from './fixture.ts';
import { checkBuf, extract, fetchPkg, pkgOf, type SitePackage, sigOk } from './package.ts';
import { cmp } from './rules.ts';
import { unzip } from './zip.ts';

vi.mock('electron', async () => (await import('./fixture.ts')).shellFor({ folder: '', encrypts: true }));

const cache = newFolder();
let host: Loopback;
let made: ReturnType<typeof packed>;

beforeAll(async () => {
  // The host starts before the package exists, because the package's address contains the host's.
  // The answer reads `made` only when a request comes.
  host = await listen(0, () => ({ body: made.archive }));
  made = packed(bundle('3.70.0'), newFolder(), `${host.url}/app`);
  // Must not be empty: otherwise the prefix and key below are ignored and the built-in ones count.
  vi.stubEnv('TVR_CF_API', 'http://127.0.0.1:1');
  vi.stubEnv('TVR_SITE_PKG_PREFIX', `${host.url}/app/tvr-site-`);
  vi.stubEnv('TVR_SITE_PKG_PUB', made.pub);
});
beforeEach(() => {
  host.requests.length = 0;
});
afterAll(() => host?.close());

/** An archive with one stored entry for each name; `method` lies about how they are packed. */
function archive(names: string[], { method = 0, comment = 0 } = {}): Buffer {
  const parts: Buffer[] = [];
  const list: Buffer[] = [];
  const text = Buffer.from('x');
  for (const name of names.map((one) => Buffer.from(one))) {
    const offset = Buffer.concat(parts).length;
    // These 26 bytes are the same in an entry's local header and in its directory record, so both
    // lists share them.
    const fields = Buffer.alloc(26);
    fields.writeUInt16LE(method, 4);
    fields.writeUInt32LE(crc32(text), 10);
    fields.writeUInt32LE(1, 14);
    fields.writeUInt32LE(1, 18);
    fields.writeUInt16LE(name.length, 22);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(offset, 10);
    parts.push(Buffer.from('PK\x03\x04'), fields, name, text);
    list.push(Buffer.from('PK\x01\x02\0\0'), fields, place, name);
  }
  // The end record has 22 bytes before its comment. Only the signature, the number of entries and
  // the start of the directory are filled in.
  const end = Buffer.alloc(22 + comment);
  end.write('PK\x05\x06');
  end.writeUInt16LE(names.length, 10);
  end.writeUInt32LE(Buffer.concat(parts).length, 16);
  return Buffer.concat([...parts, ...list, end]);
}

test('a package is downloaded and proved once, then lies ready', async () => {
  // The second call finds the first one's promise under the same folder, so its own user agent is
  // never sent.
  const [first, second] = await Promise.all([fetchPkg(made.pkg, cache), fetchPkg(made.pkg, cache, { ua: 'other' })]);
  expect(first).toEqual(second);
  expect(first.meta).toMatchObject({ version: '3.70.0', multi: { script: 'tvr-sites', crons: ['* * * * *'] } });
  expect(readFileSync(join(first.dir, 'public/a.txt'), 'utf8')).toBe('a');
  expect(host.requests.map(({ headers }) => headers['user-agent'])).toEqual(['TavrinPlayer']);
  await fetchPkg(made.pkg, cache);
  expect(host.requests).toHaveLength(1);

  // One that was cut off while it was unpacked is made anew.
  rmSync(join(first.dir, '.ok'));
  // Without the mark the folder is fetched again, and this file must vanish, because unpacking
  // clears the folder first.
  writeFileSync(join(first.dir, 'public/stray.txt'), '');
  await fetchPkg(made.pkg, cache);
  expect(host.requests).toHaveLength(2);
  expect(readdirSync(join(first.dir, 'public'))).toEqual(['a.txt']);
});

/**
 * Changes the first byte but keeps all 64, so the signature fails in the verification and not by
 * its length.
 */
const flipped = (text: string) => (text[0] === 'A' ? 'B' : 'A') + text.slice(1);
test.each<[string, (pkg: SitePackage) => Partial<SitePackage>, string]>([
  ['a shorter one', ({ size }) => ({ size: size + 1 }), 'size'],
  ['other content', () => ({ sha256: '0'.repeat(64) }), 'sha256'],
  ['a wrong signature', ({ sig }) => ({ sig: flipped(sig) }), 'sig'],
  ['half a signature', ({ sig }) => ({ sig: sig.slice(0, 40) }), 'sig'],
  ['a signature for another version', () => ({ v: '3.71.0' }), 'sig'],
])('%s leaves nothing on the disk', async (_what, change, detail) => {
  const folder = newFolder();
  const wrong = { ...made.pkg, ...change(made.pkg) };
  await expect(fetchPkg(wrong, folder)).rejects.toMatchObject({ code: 'pkg_bad', detail });
  expect(readdirSync(folder)).toEqual([]);
});

test('without a whole key nothing is proved', () => {
  expect(sigOk(made.pkg, made.pub)).toBe(true);
  for (const key of ['', made.pub.slice(0, 40)]) expect(sigOk(made.pkg, key)).toBe(false);
  expect(() => checkBuf(made.pkg, made.archive, '')).toThrow('pkg_bad');
});

test('a host that has no package', async () => {
  const back = host.answer('/*', { status: 404 });
  const folder = newFolder();
  await expect(fetchPkg(made.pkg, folder)).rejects.toMatchObject({ code: 'pkg_get', detail: 'http 404' });
  expect(readdirSync(folder)).toEqual([]);
  back();
});

test.each(['../x', '/x', 'a\\b', 'C:x', 'a/./b', 'a/../b', '../', 'a\tb'])('%j is no name for a file', async (name) => {
  const folder = join(newFolder(), 'v');
  // There is no site.json in here, which would be refused with that detail. The expected path
  // detail shows that the name is refused earlier, while unzipping.
  const bytes = archive(['good.txt', name]);
  await expect(extract(bytes, '1.0.0', folder)).rejects.toMatchObject({ code: 'pkg_bad', detail: `path ${name}` });
  expect(existsSync(folder)).toBe(false);
});

test('archives of all kinds', async () => {
  expect([...(await unzip(archive(['a', 'b/', 'b/c', 'a'], { comment: 65_535 }))).keys()]).toEqual(['a', 'b/c']);
  // The directory began at byte 32 and now begins at 12, but the end record still says 32.
  const cut = archive(['a']).subarray(20);
  for (const bad of [Buffer.alloc(9), archive(['a'], { comment: 65_536 }), archive(['a'], { method: 12 }), cut])
    await expect(unzip(bad)).rejects.toMatchObject({ code: 'pkg_bad', detail: 'zip' });
});

test.each([
  ['another version', bundle('3.69.0')],
  ['one for GitHub', bundle('3.70.0', { multi: { vars: { TVR_MULTI: '1', TVR_INSTALL: 'github' } } })],
  ['another program', bundle('3.70.0', { main_module: '../worker.js' })],
])('a proved bundle is still refused: %s', async (_what, from) => {
  // Unpacking checks no signature itself, so these bytes go straight to the check of site.json.
  const { archive: bytes } = packed(from, newFolder(), host.url);
  const folder = join(newFolder(), 'v');
  await expect(extract(bytes, '3.70.0', folder)).rejects.toMatchObject({ code: 'pkg_bad', detail: 'site.json' });
  expect(existsSync(folder)).toBe(false);
});

test('what the service announces', () => {
  const announced = (change: object) => pkgOf({ site_pkg: { ...made.pkg, ...change } } as unknown as Snapshot);
  // A minimum of two parts is no version and becomes null, without spoiling the rest.
  expect(announced({ min: '2.0', notes: 'n'.repeat(500) })).toEqual({ ...made.pkg, notes: 'n'.repeat(300) });
  expect(announced({ min: '3.69.0' })?.min).toBe('3.69.0');
  // Each change breaks one rule; 41,943,041 is one byte above the 40 MiB limit.
  const wrong = [
    { v: '1.2' },
    { url: 'https://example.com/app/tvr-site-3.70.0.zip' },
    { url: `${host.url}/app/tvr-site-3.70.0.tar` },
    { size: 0 },
    { size: 41_943_041 },
    { size: 1.5 },
    { sha256: createHash('sha256').digest('hex').toUpperCase() },
    { sig: undefined },
  ];
  for (const change of wrong) expect(announced(change), JSON.stringify(change)).toBeNull();
  expect(pkgOf(null)).toBeNull();
  // Now the built-in prefix counts, and the local host's address doesn't begin with it.
  vi.stubEnv('TVR_CF_API', '');
  expect(announced({})).toBeNull();
  vi.stubEnv('TVR_CF_API', 'http://127.0.0.1:1');
});

test('versions compare by numbers', () => {
  // As text, 3.9.0 would come after 3.10.0. A part that is absent counts as 0.
  expect([cmp('3.9.0', '3.10.0'), cmp('3.10', '3.10.0'), cmp('4.0.0', '3.99.9')]).toEqual([-1, 0, 1]);
});
