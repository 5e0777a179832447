// The demo catalog and the songs behind it. Its songs are the recordings of a given folder, which its
// `pieces.json` lists; without one, soft tones that LAME encodes once.
import { createReadStream, existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Snapshot } from '../../app/common/snapshot.ts';
import { generateSnapshot, type Recording } from '../demo/catalog.ts';
import { tone } from '../mp3.ts';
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
export function serveAudio(call: Call, piece: string, key: string, folder: string | undefined): Reply {
  if (piece === 'tone') return serveFile(call, toneFile(Buffer.from(key).at(-1)! % CHORDS.length));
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

/** The file of a tone, made when it is first asked for. */
function toneFile(chord: number): string {
  const folder = join(tmpdir(), 'tavrin-tones');
  const file = join(folder, `tone-${chord}.mp3`);
  if (existsSync(file)) return file;
  mkdirSync(folder, { recursive: true });
  const draft = `${file}.${process.pid}`;
  writeFileSync(draft, tone(TONE, melody(CHORDS[chord]!), { rate: RATE, kbps: 64 }));
  renameSync(draft, file);
  return file;
}

/** Single notes of the chord, one after the other, each fading into the next. */
function melody(chord: number[]): (time: number) => number {
  return (time) => {
    const beat = Math.floor(time * 2);
    let sum = 0;
    for (let back = 0; back < 4 && back <= beat; back++) {
      const note = chord[(beat - back) % chord.length]!;
      const age = time - (beat - back) / 2;
      const swell = Math.min(1, age * 40) * Math.exp(-2.2 * age);
      const turn = 2 * Math.PI * 220 * 2 ** (note / 12) * age;
      sum += swell * (Math.sin(turn) + 0.3 * Math.sin(2 * turn));
    }
    return 0.27 * sum * Math.min(1, time, TONE - time);
  };
}
