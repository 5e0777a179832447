/*
 * Pins down how lyrics in any of three forms become SRT. Text that already holds an SRT timing
 * passes through, tagged lines take their times from the tags, and anything else is spread evenly
 * over the song. Most cases go through `cues`, which drops the cue numbers and each `00:`, so
 * expected times lack zero hours and minutes.
 */
import { expect, test } from 'vitest';
import { toSrt, ts } from './srt.ts';

/** Start, end and words of each line. */
const cues = (text: string, duration = 0) =>
  toSrt(text, duration)
    .split('\n\n')
    .map((cue) => cue.trim().split('\n').slice(1).join(' ').replace(/00:/g, ''));

test('SRT stays as it is, but for its line ends', () => {
  const srt = '\ufeff7\r\n0:00:01.5 --> 0:00:03,000\r\nHello\r\n\r\n9\r00:00:04,000 --> 00:00:05,000\rWorld\r\n\r\n';
  // The numbers 7 and 9 and the time `0:00:01.5` survive, as cues are neither renumbered nor
  // reformatted.
  expect(toSrt(srt, 60)).toBe('7\n0:00:01.5 --> 0:00:03,000\nHello\n\n9\n00:00:04,000 --> 00:00:05,000\nWorld\n');
});

test('the whole form of a made one', () => {
  // The first line ends 0.05 s before the next, at 3.45; the last runs to the song's end.
  expect(toSrt('[00:01.00]Hello\n[00:03.50]World', 10)).toBe(
    '1\n00:00:01,000 --> 00:00:03,450\nHello\n\n2\n00:00:03,500 --> 00:00:10,000\nWorld\n',
  );
});

test.each<[what: string, text: string, duration: number, lines: string[]]>([
  ['of unknown length', '[00:01.00]Hello\n[00:03.50]World', 0, ['01,000 --> 03,450 Hello', '03,500 --> 07,500 World']],
  [
    'with two times a line',
    '[ar:Mia]\n[00:40.00] x [00:10.00] Chorus\nfree text\n[00:10.30]Echo\n[00:12]',
    60,
    ['10,000 --> 10,500 Chorus', '10,300 --> 39,950 Echo', '40,000 --> 01:00,000 Chorus'],
  ],
  [
    'without words',
    '[00:01]\n[00:02.5]',
    30,
    ['00,000 --> 14,950 [00:01]', '15,000 --> 29,950 [00:02.5]'].map((s) => s.replace('[00:', '[')),
  ],
  [
    'plain',
    ' One \n\nTwo\nThree',
    0,
    ['00,000 --> 59,950 One', '01:00,000 --> 01:59,950 Two', '02:00,000 --> 02:59,950 Three'],
  ],
  ['plain and short', 'One\nTwo', 12, ['00,000 --> 14,950 One', '15,000 --> 29,950 Two']],
])('lyrics %s', (_what, text, duration, lines) => {
  expect(cues(text, duration)).toEqual(lines);
});

test('of a long text and a long song only so much counts', () => {
  const lines = cues(Array.from({ length: 500 }, (_, i) => `Line ${i + 1}`).join('\n'), 2000);
  // 2000 s is capped at 900, and 900 / 400 gives 2.25 s a line: the last starts at 399 × 2.25 =
  // 897.75.
  expect([lines.length, lines.at(-1)]).toEqual([400, '14:57,750 --> 14:59,950 Line 400']);
});

test('nothing comes of nothing', () => {
  expect([toSrt(' \r\n\n', 60), toSrt('\ufeff', 60)]).toEqual(['', '']);
});

test('times', () => {
  // Negative times clamp to zero, and hours grow past two digits instead of wrapping.
  expect([3725.5, -1, 360_000].map(ts)).toEqual(['01:02:05,500', '00:00:00,000', '100:00:00,000']);
});
