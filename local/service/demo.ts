// The demo catalog and the songs behind it. Its songs are the recordings of a given folder, which its
// `pieces.json` lists; without one, soft tones that LAME encodes once.
import { execFile } from 'node:child_process';
import {
  createReadStream,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { Snapshot } from '../../app/common/snapshot.ts';
import { generateSnapshot, type Recording } from '../demo/catalog.ts';
import type { Call, Reply } from './loopback.ts';

const TYPES: Record<string, string> = { webp: 'image/webp', png: 'image/png', jpg: 'image/jpeg', mp3: 'audio/mpeg' };
/** Seconds of a tone: long enough to count as a play. */
const TONE = 60;
const RATE = 22_050;
/** Chords of the tones, in semitones from A3. */
const CHORDS = [
  [0, 3, 7, 10],
  [-2, 2, 5, 9],
  [-4, 0, 3, 7],
  [-5, -1, 2, 5],
  [3, 7, 10, 14],
  [-7, -4, 0, 3],
];

/** A folder of `local/demo`, found from the source as well as from the built program. */
export function demoFolder(name: string): string {
  for (const start of [dirname(fileURLToPath(import.meta.url)), process.cwd()]) {
    for (let at = start; ; at = dirname(at)) {
      const folder = join(at, 'local/demo', name);
      if (existsSync(folder)) return folder;
      if (at === dirname(at)) break;
    }
  }
  throw new Error(`The folder local/demo/${name} is missing.`);
}

/** A catalog of that many songs, whose pictures and recordings the service at `home` serves. */
export function demoCatalog(home: string, tracks: number, audioDir?: string): Snapshot {
  const recordings = recordingsIn(audioDir);
  const sung = new Set(recordings.filter((piece) => piece.lyrics).map((piece) => piece.id));
  return generateSnapshot({
    tracks,
    base: home,
    recordings,
    picture: ({ art, hue }, size) => `${home}/demo/art/${art}.webp?hue=${hue}&w=${size === 'small' ? 320 : 640}`,
    audio: (key, recording) => `${home}/demo/${recording ?? 'tone'}/a/${key}`,
    lyrics: (_key, recording) => (sung.has(recording ?? '') ? `${home}/demo/${recording}/words` : undefined),
  });
}

export function serveWords(piece: string, folder: string | undefined): Reply {
  const words = recordingsIn(folder).find((one) => one.id === piece)?.lyrics;
  return words ? { body: words, headers: { 'content-type': 'text/plain; charset=utf-8' } } : { status: 404 };
}

/** The recording, or a tone that depends on the song. */
export async function serveAudio(call: Call, piece: string, key: string, folder: string | undefined): Promise<Reply> {
  if (piece === 'tone') return serveFile(call, await tone(Buffer.from(key).at(-1)! % CHORDS.length));
  const known = recordingsIn(folder).some((one) => one.id === piece);
  return known ? serveFile(call, join(folder!, `${piece}.mp3`)) : { status: 404 };
}

/** `pieces.json` tells which recordings the folder holds. */
function recordingsIn(folder: string | undefined): (Recording & { lyrics?: string })[] {
  const list = folder && join(folder, 'pieces.json');
  return list && existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : [];
}

/** The file, or the part of it that is asked for. */
export function serveFile(call: Call, file: string): Reply {
  const size = existsSync(file) ? statSync(file).size : -1;
  if (size < 0) return { status: 404 };
  const headers = {
    'content-type': TYPES[file.slice(file.lastIndexOf('.') + 1)] ?? 'application/octet-stream',
    'accept-ranges': 'bytes',
    'access-control-allow-origin': '*',
    'cache-control': 'public, max-age=86400',
  };
  const range = /^bytes=(\d*)-(\d*)$/.exec(call.headers['range'] ?? '');
  if (!range || range[0] === 'bytes=-')
    return { headers: { ...headers, 'content-length': String(size) }, body: createReadStream(file) };
  const [start, end] = range[1]
    ? [Number(range[1]), Math.min(range[2] ? Number(range[2]) : size - 1, size - 1)]
    : [Math.max(0, size - Number(range[2])), size - 1];
  if (start > end) return { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` } };
  const part = { 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': String(end - start + 1) };
  return { status: 206, headers: { ...headers, ...part }, body: createReadStream(file, { start, end }) };
}

const tones = new Map<number, Promise<string>>();

function tone(chord: number): Promise<string> {
  const made = tones.get(chord) ?? makeTone(chord);
  tones.set(chord, made);
  made.catch(() => tones.delete(chord));
  return made;
}

async function makeTone(chord: number): Promise<string> {
  const folder = join(tmpdir(), 'tavrin-tones');
  const file = join(folder, `tone-${chord}.mp3`);
  if (existsSync(file)) return file;
  mkdirSync(folder, { recursive: true });
  const draft = join(folder, `${chord}-${process.pid}`);
  writeFileSync(`${draft}.wav`, wave(CHORDS[chord]!));
  await promisify(execFile)('lame', ['--quiet', '-m', 'm', '-b', '64', `${draft}.wav`, `${draft}.mp3`]);
  renameSync(`${draft}.mp3`, file);
  rmSync(`${draft}.wav`);
  return file;
}

/** Single notes of the chord, one after the other, each fading into the next. */
function wave(chord: number[]): Buffer {
  const samples = TONE * RATE;
  const file = Buffer.alloc(44 + samples * 2);
  file.write('RIFF');
  file.writeUInt32LE(36 + samples * 2, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(samples * 2, 40);
  const step = RATE / 2;
  for (let i = 0; i < samples; i++) {
    const beat = Math.floor(i / step);
    let sum = 0;
    for (const back of [0, 1, 2, 3]) {
      if (beat < back) continue;
      const note = chord[(beat - back) % chord.length]!;
      const age = (i - (beat - back) * step) / RATE;
      const swell = Math.min(1, age * 40) * Math.exp(-2.2 * age);
      const turn = 2 * Math.PI * 220 * 2 ** (note / 12) * age;
      sum += swell * (Math.sin(turn) + 0.3 * Math.sin(2 * turn));
    }
    const edge = Math.min(1, i / RATE, (samples - i) / RATE);
    file.writeInt16LE(Math.round(sum * edge * 9000), 44 + i * 2);
  }
  return file;
}
