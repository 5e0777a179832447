// Sound as MP3 files, encoded by LAME.
import { spawnSync } from 'node:child_process';

const HEADER = 44;

/** A sound of one channel from its value, between -1 and 1, at every moment. */
export function tone(seconds: number, valueAt: (time: number) => number, { rate = 16_000, kbps = 32 } = {}) {
  return mp3([Float32Array.from({ length: seconds * rate }, (_, i) => valueAt(i / rate))], rate, kbps);
}

/** One or two channels of samples between -1 and 1. */
export function mp3(channels: Float32Array[], rate: number, kbps: number): Uint8Array<ArrayBuffer> {
  const lame = ['--quiet', ...(channels.length === 1 ? ['-m', 'm'] : []), '-b', String(kbps), '-', '-'];
  const { stdout, stderr, error } = spawnSync('lame', lame, { input: wave(channels, rate), maxBuffer: 2 ** 28 });
  if (error) throw error;
  if (stdout.length === 0) throw new Error(`lame failed: ${stderr}`);
  return new Uint8Array(stdout);
}

/** The samples as a WAV file of 16 bits. */
function wave(channels: Float32Array[], rate: number): Buffer {
  const frame = channels.length * 2;
  const bytes = channels[0]!.length * frame;
  const file = Buffer.alloc(HEADER + bytes);
  file.write('RIFF');
  file.writeUInt32LE(HEADER - 8 + bytes, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(channels.length, 22);
  file.writeUInt32LE(rate, 24);
  file.writeUInt32LE(rate * frame, 28);
  file.writeUInt16LE(frame, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(bytes, 40);
  for (const [c, samples] of channels.entries()) {
    for (let i = 0; i < samples.length; i++) {
      const value = Math.max(-1, Math.min(1, samples[i]!));
      file.writeInt16LE(Math.round(value * 32_767), HEADER + i * frame + c * 2);
    }
  }
  return file;
}
