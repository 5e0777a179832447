// Reads the text files that lyrics come in: LRC with a time before each line, subtitles, or plain lines.
import type { Cue } from './state.ts';

/** The start of lines without a time: they are never reached. */
const NEVER = 1e9;
const TIMED = /^\[(\d+):(\d+(?:\.\d+)?)\](.*)$/;
const SUBTITLE_TIME = /(?<!\d)(\d+):(\d+):(\d+)[,.](\d+)/;

export function readLyrics(file: string): Cue[] {
  const lines = file
    .replace(/^\uFEFF/, '')
    .replaceAll('\r', '')
    .split('\n');
  if (lines.some((line) => TIMED.test(line))) return lines.flatMap(timedLine);
  if (!file.includes('-->')) return lines.flatMap((line) => cue(NEVER, line));
  return lines
    .join('\n')
    .split(/\n\s*\n/)
    .flatMap(subtitle);
}

function timedLine(line: string): Cue[] {
  const [, minutes, seconds, text] = TIMED.exec(line) ?? [];
  return text === undefined ? [] : cue(Number(minutes) * 60 + Number(seconds), text);
}

function subtitle(block: string): Cue[] {
  const lines = block.split('\n');
  const timing = lines.findIndex((line) => line.includes('-->'));
  if (timing < 0) return [];
  const [h, m, s, ms] = (SUBTITLE_TIME.exec(lines[timing]!) ?? []).slice(1).map(Number);
  const start = h === undefined ? 0 : h * 3600 + m! * 60 + s! + ms! / 1000;
  const text = lines.slice(timing + 1).join('\n');
  // A mark without an end stays as it is. To look for each one's end would take seconds in a text full of them.
  return cue(
    start,
    text.replace(/<[^>]*(>?)/g, (mark, end) => (end ? '' : mark)),
  );
}

function cue(start: number, text: string): Cue[] {
  return text.trim() ? [{ start, text: text.trim() }] : [];
}
