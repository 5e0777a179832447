// Turns one WAV file into an MP3 of 320 kbit/s, in a worker. It reads the file block by block, so a long song takes no
// more memory than a short one, except for the MP3 itself.
import { createEncoder } from 'wasm-media-encoders';
import { header, samples } from './wav.ts';

export interface Order {
  file: Blob;
  /** The largest MP3 in bytes, and the song's length in seconds; what is missing is as usual. */
  max?: number;
  min?: number;
  maxSec?: number;
}

export type Result =
  | { blob: Blob; duration: number; rate: number; ch: number; bits: number }
  | {
      /** Not a WAV to convert, an MP3 that is too large, a wrong length, or something that didn't work. */
      err: 'fmt' | 'big' | 'len' | 'read';
      duration?: number;
    };

/** What the worker says: how far it is in per cent, again and again, and at last how it went. */
export type Message = { p: number } | Result;

const KBPS = 320;
const MAX_BYTES = 15 * 1024 * 1024;
const MIN_SECONDS = 30;
const MAX_SECONDS = 900;
/** Frames in a block: 64 of those that an MP3 is made of. */
const BLOCK = 1152 * 64;
const ENCODER = 'mp3enc/mp3.wasm';

async function run({ file, max, min, maxSec }: Order): Promise<Result> {
  const wav = await header(file);
  if (!wav) return { err: 'fmt' };
  const { channels, rate, bits, frames } = wav;
  const seconds = frames / rate;
  const duration = Math.round(seconds);
  const limit = max || MAX_BYTES;
  if (duration < (min || MIN_SECONDS) || duration > (maxSec || MAX_SECONDS)) return { err: 'len', duration };
  if (seconds * KBPS * 125 > limit) return { err: 'big', duration };

  const encoder = await loadEncoder();
  encoder.configure({ channels: channels as 1 | 2, sampleRate: rate, outputSampleRate: rate as 44100, bitrate: KBPS });
  const parts: Blob[] = [];
  let size = 0;
  // The encoder's bytes are gone with its next call; a Blob is a copy.
  const keep = (bytes: Uint8Array) => {
    size += bytes.length;
    parts.push(new Blob([bytes as Uint8Array<ArrayBuffer>]));
  };
  let told = -1;
  for (let at = 0; at < frames; at += BLOCK) {
    const count = Math.min(BLOCK, frames - at);
    keep(encoder.encode(await samples(file, wav, at, count)));
    if (size > limit) return { err: 'big', duration };
    const p = Math.floor(((at + count) * 100) / frames);
    if (p !== told) postMessage({ p } satisfies Message);
    told = p;
  }
  keep(encoder.finalize());
  if (size > limit) return { err: 'big', duration };
  return { blob: new Blob(parts, { type: 'audio/mpeg' }), duration, rate, ch: channels, bits };
}

async function loadEncoder() {
  const answer = await fetch(new URL(ENCODER, location.href));
  if (!answer.ok) throw new Error(`The encoder: ${answer.status}`);
  return createEncoder('audio/mpeg', await answer.arrayBuffer());
}

addEventListener('message', async ({ data }: MessageEvent<Order>) => {
  const result = await run(data).catch((error): Result => {
    console.error(error);
    return { err: 'read' };
  });
  postMessage(result);
});
