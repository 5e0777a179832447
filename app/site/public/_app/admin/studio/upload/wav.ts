// What a WAV file holds. It is read in pieces at given places, never as a whole.

export interface Wav {
  channels: number;
  /** Samples a second. */
  rate: number;
  bits: number;
  /** Where the samples begin, and how many moments there are; each has a sample of every channel. */
  start: number;
  frames: number;
}

const PCM = 1;
const EXTENSIBLE = 0xfffe;
const FORMAT_MAX = 40;

/** Nothing for a file that is no WAV, or one with samples other than 16 or 24 bits of one or two channels. */
export async function header(file: Blob): Promise<Wav | undefined> {
  const riff = await read(file, 0, 12);
  if (riff.byteLength < 12 || tag(riff, 0) !== 'RIFF' || tag(riff, 8) !== 'WAVE') return undefined;
  let format: DataView | undefined;
  for (let at = 12; at + 8 <= file.size; ) {
    const chunk = await read(file, at, 8);
    const size = chunk.getUint32(4, true);
    const start = at + 8;
    if (tag(chunk, 0) === 'data') {
      // Recorders that were cut off leave no length, or a wrong one.
      const end = size > 0 && start + size <= file.size ? start + size : file.size;
      return format && wavOf(format, start, end);
    }
    if (tag(chunk, 0) === 'fmt ') format = await read(file, start, Math.min(size, FORMAT_MAX));
    at = start + size + (size % 2);
  }
  return undefined;
}

function wavOf(format: DataView, start: number, end: number): Wav | undefined {
  if (format.byteLength < 16) return undefined;
  const named = format.getUint16(0, true);
  const code = named === EXTENSIBLE && format.byteLength >= 26 ? format.getUint16(24, true) : named;
  const channels = format.getUint16(2, true);
  const rate = format.getUint32(4, true);
  const frame = format.getUint16(12, true);
  const bits = format.getUint16(14, true);
  const isKnown =
    code === PCM &&
    (channels === 1 || channels === 2) &&
    (rate === 44_100 || rate === 48_000) &&
    (bits === 16 || bits === 24) &&
    frame === (channels * bits) / 8;
  return isKnown ? { channels, rate, bits, start, frames: Math.floor((end - start) / frame) } : undefined;
}

/** The samples of so many frames from the given one on, a list per channel, between -1 and 1. */
export async function samples(file: Blob, wav: Wav, from: number, count: number): Promise<Float32Array[]> {
  const { channels, bits, start } = wav;
  const width = bits / 8;
  const frame = channels * width;
  const view = await read(file, start + from * frame, count * frame);
  if (view.byteLength < count * frame) throw new Error('The file ended early');
  const valueAt =
    bits === 16
      ? (at: number) => view.getInt16(at, true) / 0x8000
      : (at: number) => ((view.getInt8(at + 2) << 16) | view.getUint16(at, true)) / 0x800000;
  return Array.from({ length: channels }, (_, channel) => {
    const values = new Float32Array(count);
    for (let i = 0; i < count; i++) values[i] = valueAt(i * frame + channel * width);
    return values;
  });
}

async function read(file: Blob, from: number, length: number): Promise<DataView> {
  return new DataView(await file.slice(from, from + length).arrayBuffer());
}

function tag(view: DataView, at: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((i) => view.getUint8(at + i)));
}
