// Whether an audio file can go to the site, how long it is, and what is sent: an MP3 as it is, a WAV as an MP3.
import { t } from '../../../shared/texts.ts';
import { GV } from '../../fixed.ts';
import type { Message, Order } from './converter.ts';

/** What is sent, or why the file can't be used. */
export type Checked = { audio: Blob; duration: number; type: string } | { err: string };

const MAX_BYTES = 15 * 1024 * 1024;
const MIN_SECONDS = 30;
const MAX_SECONDS = 900;
/** Whoever waits longer than this for the length of a file will never get it. */
const LENGTH_MS = 15_000;
const MP3 = 'audio/mpeg';

const WAV_ERRORS: Record<string, string> = {
  fmt: 'wav.err.fmt',
  big: 'wav.err.big',
  len: 'track.upload.bad_length',
  read: 'wav.err.read',
};

export function isWav(file: File): boolean {
  return /\.wave?$/i.test(file.name) || file.type.includes('wav');
}

/** `progress` hears how far a conversion is, in per cent. */
export async function checkAudio(file: File, progress: (pct: number) => void): Promise<Checked> {
  if (isWav(file)) return toMp3(file, progress);
  const refused = (key: string) => ({ err: t(key, { file: file.name }) });
  if (file.size > MAX_BYTES) return refused('track.upload.too_big');
  const duration = await readDuration(file);
  if (duration === 0) return refused('track.upload.no_length');
  if (duration < MIN_SECONDS || duration > MAX_SECONDS) return refused('track.upload.bad_length');
  return { audio: file, duration, type: MP3 };
}

async function toMp3(file: File, progress: (pct: number) => void): Promise<Checked> {
  const worker = new Worker(`/_app/wav-mp3.js?v=${GV}`);
  const result = await new Promise<Exclude<Message, { p: number }>>((resolve) => {
    worker.onmessage = ({ data }: MessageEvent<Message>) => ('p' in data ? progress(data.p) : resolve(data));
    worker.onerror = () => resolve({ err: 'read' });
    worker.postMessage({ file, max: MAX_BYTES } satisfies Order);
  });
  worker.terminate();
  if ('blob' in result) return { audio: result.blob, duration: result.duration, type: MP3 };
  return { err: t(WAV_ERRORS[result.err]!, { file: file.name }) };
}

/** Whole seconds; 0 when the browser finds none. */
function readDuration(file: Blob): Promise<number> {
  const audio = new Audio();
  const address = URL.createObjectURL(file);
  return new Promise<number>((resolve) => {
    audio.onloadedmetadata = () => resolve(Number.isFinite(audio.duration) ? Math.round(audio.duration) : 0);
    audio.onerror = () => resolve(0);
    setTimeout(resolve, LENGTH_MS, 0);
    audio.preload = 'metadata';
    audio.src = address;
  }).finally(() => {
    audio.removeAttribute('src');
    URL.revokeObjectURL(address);
  });
}
