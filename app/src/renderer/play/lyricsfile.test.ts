/*
 * Checks how a lyrics file becomes cues, and which cue is lit at a given position, without opening
 * a page.
 */
import { expect, test } from 'vitest';
import { lineAt } from './lyrics.ts';
import { readLyrics } from './lyricsfile.ts';

/**
 * The start given to lines of a file without times, later than any song lasts.
 */
const NEVER = 1e9;

test.each([
  [
    'times before the lines; tags and blank lines are left out',
    '\uFEFF[00:01.00]Zero\r\n[ar:Mina]\r\n[ti:Blue]\r\n[00:12.00]First\r\n[00:13.00]  \r\n[01:15.5] Second \r\n',
    [
      [1, 'Zero'],
      [12, 'First'],
      [75.5, 'Second'],
    ],
  ],
  [
    'subtitles',
    '1\n00:00:12,500 --> 00:00:15,000\n<i>Two</i> lines\nof text\n\n2\n01:00:01.250 --> 01:00:02.000\nLate\n\n3\n00:09.000 --> 00:10.000\nNo hours\n\n4\n00:00:20,000 --> 00:00:21,000\n<b> </b>\n\nno time',
    [
      [12.5, 'Two lines\nof text'],
      [3601.25, 'Late'],
      [0, 'No hours'],
    ],
  ],
  [
    'plain lines',
    ' One \n\n[Chorus]\nTwo <3',
    [
      [NEVER, 'One'],
      [NEVER, '[Chorus]'],
      [NEVER, 'Two <3'],
    ],
  ],
  ['nothing', '', []],
])('%s', (_what, file, cues) => {
  // Compares only start and text, in the order of the file.
  expect(readLyrics(file).map(({ start, text }) => [start, text])).toEqual(cues);
});

test('a text made to be slow to read is read at once', () => {
  // A pattern that backtracks would take far too long on a million equal characters.
  const marks = '<'.repeat(1_000_000);
  expect(readLyrics(`${'1'.repeat(1_000_000)} -->\n<i>One</i> ${marks}`)).toEqual([{ start: 0, text: `One ${marks}` }]);
});

test.each([
  [0, -1],
  [11.5, -1],
  [11.75, 0],
  [15.3, 1],
  [500, 1],
])('at %d s line %i is lit', (position, line) => {
  // 11.75 is the edge: with the lead of 0.25 it is exactly 12, and the first line is lit.
  const cues = [12, 15.5].map((start) => ({ start, text: '' }));
  expect(lineAt(cues, position)).toBe(line);
  expect(lineAt([{ start: NEVER, text: '' }], position)).toBe(-1);
});
