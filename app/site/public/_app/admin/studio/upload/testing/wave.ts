/// <reference types="node" />
// WAV files for the tests, sound ones and strange ones.

export interface Sound {
  seconds: number;
  rate?: number;
  bits?: number;
  channels?: number;
  /** Format code; 0xfffe has the given one in its extension. */
  code?: number;
  extensible?: boolean;
  /** What the file says about the length of its samples. */
  dataSize?: number;
  /** A chunk before the samples, with the pad byte that an odd length needs. */
  note?: string;
  /** From -1 to 1. The first second is repeated. */
  valueAt?: (time: number, channel: number) => number;
}

export function wave({
  seconds,
  rate = 44_100,
  bits = 16,
  channels = 1,
  code = 1,
  extensible = false,
  dataSize,
  note,
  valueAt,
}: Sound): Buffer<ArrayBuffer> {
  const width = bits / 8;
  const frame = channels * width;
  const samples = Buffer.alloc(Math.round(seconds * rate) * frame);
  const second = Math.min(samples.length, rate * frame);
  for (let at = 0; valueAt && at < second; at += width) {
    const value = valueAt(Math.floor(at / frame) / rate, (at % frame) / width);
    samples.writeIntLE(Math.round(value * (2 ** (bits - 1) - 1)), at, width);
  }
  for (let at = second; valueAt && at < samples.length; at += second) samples.copyWithin(at, 0, second);
  const format = Buffer.alloc(extensible ? 40 : 16);
  format.writeUInt16LE(extensible ? 0xfffe : code, 0);
  format.writeUInt16LE(channels, 2);
  format.writeUInt32LE(rate, 4);
  format.writeUInt32LE(rate * frame, 8);
  format.writeUInt16LE(frame, 12);
  format.writeUInt16LE(bits, 14);
  if (extensible) format.writeUInt16LE(code, 24);
  const chunks = [chunk('fmt ', format), ...(note ? [chunk('LIST', Buffer.from(note))] : [])];
  const body = Buffer.concat([Buffer.from('WAVE'), ...chunks, chunk('data', samples, dataSize)]);
  return Buffer.concat([chunk('RIFF', body)]);
}

function chunk(name: string, content: Buffer, size = content.length): Buffer {
  const head = Buffer.alloc(8);
  head.write(name);
  head.writeUInt32LE(size, 4);
  return Buffer.concat([head, content, Buffer.alloc(content.length % 2)]);
}
