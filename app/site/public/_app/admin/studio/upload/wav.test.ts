/*
 * Builds small WAV files in memory and checks which ones `header` accepts, what it reports about
 * them, and that `samples` picks the right values. Refusal means `undefined`, not an error.
 */
import { expect, it } from 'vitest';
import { type Sound, wave } from './testing/wave.ts';
import { header, samples } from './wav.ts';

const read = (sound: Sound) => header(new Blob([wave(sound)]));

// Only the named fields are compared. The samples start at 44, after 12 + 8 + 16 + 8 bytes. The
// three-byte note adds 8 + 3 and a padding byte, which gives 56.
it.each<[string, Omit<Sound, 'seconds'>, object]>([
  ['16 bits', {}, { channels: 1, rate: 44_100, bits: 16, frames: 44_100, start: 44 }],
  ['24 bits, extensible', { bits: 24, extensible: true, channels: 2, rate: 48_000 }, { bits: 24, frames: 48_000 }],
  ['a note of odd length before the samples', { note: 'odd' }, { frames: 44_100, start: 56 }],
  ['no length', { dataSize: 0 }, { frames: 44_100 }],
  ['a length beyond the end', { dataSize: 2 ** 32 - 1 }, { frames: 44_100 }],
])('a WAV file with %s is read', async (_what, sound, expected) => {
  expect(await read({ seconds: 1, ...sound })).toMatchObject(expected);
});

it.each<[string, Omit<Sound, 'seconds'>]>([
  ['floating-point samples', { code: 3, bits: 32 }],
  ['8 bits', { bits: 8 }],
  ['six channels', { channels: 6 }],
  ['another rate', { rate: 96_000 }],
  ['compressed samples in the extensible form', { code: 2, extensible: true }],
])('a WAV file with %s is refused', async (_what, sound) => {
  expect(await read({ seconds: 0.1, ...sound })).toBeUndefined();
});

it('a file that is cut off anywhere in its header is refused', async () => {
  const file = wave({ seconds: 0.1 });
  // No length below the full 44 bytes may throw or pass for a WAV file.
  for (let length = 0; length < 44; length++) {
    expect(await header(new Blob([file.subarray(0, length)]))).toBeUndefined();
  }
  expect(await header(new Blob(['ID3'.repeat(50)]))).toBeUndefined();
});

it.each([16, 24])('samples of %d bits keep their sign and their channel', async (bits) => {
  // Each value equals its time, negated on the right, so frame 11,025 at 44,100 a second must read
  // 0.25 and -0.25.
  const valueAt = (time: number, channel: number) => (channel ? -1 : 1) * time;
  const file = new Blob([wave({ seconds: 0.5, bits, channels: 2, valueAt })]);
  const [left, right] = await samples(file, (await header(file))!, 11_025, 100);
  expect([left![0], right![0], right!.length]).toEqual([expect.closeTo(0.25, 4), expect.closeTo(-0.25, 4), 100]);
});
