// Reads a ZIP archive. An archive with one file that would land outside its own folder is refused whole.
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { UpdError } from './upderror.ts';

const END = 0x06054b50;
const ENTRY = 0x02014b50;
const FILE = 0x04034b50;
const END_SIZE = 22;
const COMMENT_MAX = 65_535;
const STORED = 0;
const DEFLATED = 8;
/**
 * Limits what one deflated entry may grow to while it is inflated, whereas ALL_MAX limits the sum
 * of the sizes that the directory declares.
 */
const FILE_MAX = 64 * 1024 * 1024;
const ALL_MAX = 200 * 1024 * 1024;

/** The files by their names; folders are none. */
export async function unzip(bytes: Buffer): Promise<Map<string, Buffer>> {
  // Reads a little-endian number. An offset or length from the archive that points past its end
  // becomes `pkg_bad` here instead of a RangeError from Buffer.
  const number = (size: 2 | 4, at: number) => (at + size <= bytes.length ? bytes.readUIntLE(at, size) : bad());
  const end = endOf(bytes);
  const files = new Map<string, Buffer>();
  let total = 0;
  let at = number(4, end + 16);
  for (let left = number(2, end + 10); left > 0; left--) {
    if (number(4, at) !== ENTRY) bad();
    const method = number(2, at + 10);
    const packedSize = number(4, at + 20);
    const size = number(4, at + 24);
    const nameEnd = at + 46 + number(2, at + 28);
    const name = bytes.toString('utf8', at + 46, nameEnd);
    const start = number(4, at + 42);
    // Moves on to the next directory entry before anything can skip this one, so that `continue`
    // for a folder doesn't read the same entry again.
    at = nameEnd + number(2, at + 30) + number(2, at + 32);

    const isFolder = name.endsWith('/');
    if (!okName(isFolder ? name.slice(0, -1) : name)) throw new UpdError('pkg_bad', `path ${name}`);
    if (isFolder) continue;
    if (number(4, start) !== FILE) bad();
    // The name and extra field are measured again from the file's own header, since their lengths
    // there may differ from those in the directory.
    const from = start + 30 + number(2, start + 26) + number(2, start + 28);
    const packed = bytes.subarray(from, from + packedSize);
    if (method !== STORED && method !== DEFLATED) bad();
    total += size;
    if (total > ALL_MAX) bad();
    // A stored file is a view into `bytes` and shares its memory; an inflated one has its own.
    const content = method === STORED ? packed : await promisify(inflateRaw)(packed, { maxOutputLength: FILE_MAX });
    if (content.length !== size) bad();
    files.set(name, content);
  }
  return files;
}

export function okName(name: string): boolean {
  // `a/../b` is refused because one part is exactly `..`, while `a..b` passes.
  if (!name || name.startsWith('/') || /\\|^[A-Za-z]:|[\0-\x1f]/.test(name)) return false;
  return !name.split('/').some((part) => part === '..' || part === '.');
}

/** Where the record stands that every archive ends with, before an optional comment. */
function endOf(bytes: Buffer): number {
  // Searches backwards, as a comment of up to 65,535 bytes may follow the record. With fewer than
  // 22 bytes `last` is negative, the loop never runs and the archive is refused.
  const last = bytes.length - END_SIZE;
  for (let at = last; at >= Math.max(0, last - COMMENT_MAX); at--) if (bytes.readUInt32LE(at) === END) return at;
  return bad();
}

function bad(): never {
  throw new UpdError('pkg_bad', 'zip');
}
