// Lyrics are stored as SRT. What the artist has may be that already, or LRC, or plain lines without any times.

interface Cue {
  start: number;
  end: number;
  text: string;
}

const TIME = '\\d{1,2}:\\d\\d:\\d\\d[,.]\\d{1,3}';
const SRT_TIMING = new RegExp(`${TIME}\\s*-->\\s*${TIME}`);
const LRC_TAG = /\[(\d+):(\d+(?:\.\d*)?)\]/g;
const LRC_LINE = /^\[\d+:\d+(?:\.\d*)?\]/m;

const PLAIN_LINES = 400;
const PLAIN_SECONDS = { min: 30, max: 900, usual: 180 };
/** Between the end of one line and the start of the next. */
const GAP = 0.05;
const SHORTEST = 0.5;

/** Empty when the text has no lyrics. `duration` is the song's, in seconds. */
export function toSrt(given: string, duration: number): string {
  const text = given
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n')
    .trim();
  if (!text) return '';
  if (SRT_TIMING.test(text)) return `${text}\n`;
  return (LRC_LINE.test(text) && lrcToSrt(text, duration)) || plainToSrt(text, duration);
}

/** A line may have several times. One without a time, or without words, is no lyrics. */
function lrcToSrt(text: string, duration: number): string {
  const lines = text.split('\n').flatMap((line) => {
    const tags = [...line.matchAll(LRC_TAG)];
    const last = tags.at(-1);
    const words = last ? line.slice(last.index + last[0].length).trim() : '';
    return words ? tags.map(([, min, sec]) => ({ start: Number(min) * 60 + Number(sec), text: words })) : [];
  });
  lines.sort((a, b) => a.start - b.start);
  return write(
    lines.map(({ start, text }, i) => {
      const next = lines[i + 1];
      const end = next ? next.start - GAP : Math.max(start + 3, duration || start + 4);
      return { start, end: Math.max(start + SHORTEST, end), text };
    }),
  );
}

/** Every line gets the same share of the song. */
function plainToSrt(text: string, duration: number): string {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(0, PLAIN_LINES);
  const { min, max, usual } = PLAIN_SECONDS;
  const step = Math.min(max, Math.max(min, duration || usual)) / lines.length;
  return write(
    lines.map((line, i) => ({
      start: i * step,
      end: Math.max(i * step + SHORTEST, (i + 1) * step - GAP),
      text: line,
    })),
  );
}

function write(cues: Cue[]): string {
  return cues.map(({ start, end, text }, i) => `${i + 1}\n${ts(start)} --> ${ts(end)}\n${text}\n`).join('\n');
}

/** `01:02:05,500` */
export function ts(seconds: number): string {
  const ms = Math.max(0, Math.round(seconds * 1000));
  const part = (unit: number, of: number, digits = 2) => String(Math.floor(ms / unit) % of).padStart(digits, '0');
  return `${part(3_600_000, Number.POSITIVE_INFINITY)}:${part(60_000, 60)}:${part(1000, 60)},${part(1, 1000, 3)}`;
}
