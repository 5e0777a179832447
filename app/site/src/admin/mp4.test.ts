/*
 * Builds small MP4 files in memory, box by box, and checks the duration that mp4Info reads from
 * them. Boxes serve as content of other boxes, and the parts of a row are joined into one file.
 * Rows expecting undefined hold files that the reader must turn down without throwing.
 */
import { expect, test } from 'vitest';
import { mp4Info } from './mp4.ts';

/**
 * MP4 numbers are big-endian, so the bytes of a little-endian machine are swapped.
 */
const u32 = (...numbers: number[]) =>
  Buffer.concat(numbers.map((n) => Buffer.from(new Uint32Array([n]).buffer).swap32()));
const box = (type: string, ...content: Buffer[]) => {
  const payload = Buffer.concat(content);
  // The size counts its own eight header bytes, so an empty box says 8.
  return Buffer.concat([u32(payload.length + 8), Buffer.from(type), payload]);
};
/** The same box with its size in the 64-bit form. */
const wideBox = (type: string, payload: Buffer) =>
  Buffer.concat([u32(1), Buffer.from(type), u32(0, payload.length + 16), payload]);

const ftyp = box('ftyp', Buffer.from('isom'), u32(512));
const mdat = box('mdat', Buffer.alloc(40));
const rest = Buffer.alloc(80);
/**
 * Version 0: a time scale of 600 and a duration of 7500 make 12.5 seconds.
 */
const mvhd = box('mvhd', u32(0, 0, 0, 600, 7500), rest);
/**
 * A first byte of 1 selects the 64-bit layout: scale 1000, duration halves 1 and 0, so 2 ** 32.
 */
const longMvhd = box('mvhd', u32(0x01000000, 0, 0, 0, 0, 1000, 1, 0), rest);

test.each<[string, Buffer[], number | undefined]>([
  ['a plain file', [ftyp, box('moov', mvhd), mdat], 12.5],
  ['the header after the media and another box', [ftyp, mdat, box('moov', box('udta'), mvhd)], 12.5],
  ['media with a 64-bit size before it', [ftyp, wideBox('mdat', Buffer.alloc(9)), box('moov', mvhd)], 12.5],
  ['a 64-bit duration', [ftyp, box('moov', longMvhd)], 2 ** 32 / 1000],
  ['a header box with a 64-bit size', [ftyp, wideBox('moov', mvhd)], undefined],
  ['a time scale of nothing', [ftyp, box('moov', box('mvhd', u32(0, 0, 0, 0, 7500), rest))], undefined],
  ['no file type at the start', [mdat, ftyp, box('moov', mvhd)], undefined],
  ['a box that runs past the end', [ftyp, u32(9999), Buffer.from('free'), box('moov', mvhd)], undefined],
  ['a box smaller than its own header', [ftyp, u32(4), Buffer.from('free'), box('moov', mvhd)], undefined],
  ['a file cut off in the header', [ftyp, box('moov', mvhd).subarray(0, 30)], undefined],
  ['nothing but noise', [Buffer.alloc(100, 7)], undefined],
])('%s', (_name, parts, seconds) => {
  expect(mp4Info(Buffer.concat(parts))?.sec).toBe(seconds);
});
