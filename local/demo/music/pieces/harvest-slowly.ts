/*
 * Lays out a slow orchestral build of 36 bars, from piano alone to the full tune in three octaves.
 * `band` voices the chords around the tune, then lets instruments enter by cutting the same few
 * sources into spans of bars. One shared swell shapes both string chord layers and the low cello,
 * so they grow together.
 */
import type { Score } from '../desk.ts';
import { eq, swell } from '../effects.ts';
import { beat, celesta, cello, feltPiano, strings, wood } from '../instruments.ts';
import { bassline, harmony, melody, pedalled, strum, sustain, transposed, voiced, within } from '../notation.ts';

export const harvest: Score = {
  id: 'harvest-slowly',
  title: 'Harvest, Slowly',
  artist: 'Reykavel',
  genres: ['neoclassical', 'cinematic'],
  moods: ['hopeful', 'epic'],
  bpm: 74,
  key: 'B minor',
  language: 'zxx',
  bars: 36,
  tempo: '0:0.95 4:1 23:1.02 32:1 34:0.9 35.5:0.76',
  tail: 5,
  tune: `
    4: f#4 - - - b4 - c#5 - | d5 - - - b4 - - . | a4 - - - d5 - e5 - | c#5 - - - - - . .
    b4 - - - g4 - b4 - | d5 - - c#5 b4 - - . | b4 - a4 - g4 - b4 - | b4 - - - a#4 - - .

    f#5 - - - d5 - c#5 - | d5 - e5 - b4 - - . | a4 - d5 - f#5 - e5 - | e5 - - - c#5 - . .
    b4 - d5 - g5 - f#5 - | f#5 - e5 d5 b4 - - . | b4 - d5 - g5 - d5 - | c#5 - - - a#4 - - .

    24: f#5 - - - a5 - - - | e5 - - - c#5 - e5 . | d5 - - - f#5 - - - | b4 - - - d5 - - .
    a5 - - - f#5 - d5 - | g5 - - - e5 - - . | f#5 - e5 - d5 - b4 - | c#5 - - - e5 - - - | d5 - - .`,
  room: { seconds: 3.2, size: 1, top: 5200 },
  effects: [eq('bell', 480, -2, 0.7), eq('low shelf', 120, 1.5), eq('high shelf', 4000, 2)],
  band: (tune) => {
    // Seven bars only, because its two uses end differently: the first on F#sus4 F#7 in bar 11,
    // the second on a whole bar of F#7 in bar 19.
    const theme = 'Bm | G | D/F# | A | Em7 | Bm/D | G';
    const chords = harmony(`Bm | Bm | Gmaj7 | Gmaj7 | ${theme} | F#sus4 F#7 | ${theme} | F#7 | Gmaj7 | A/G | Em7 | A
      | D | A/C# | Bm | G | D/F# | Em7 | G | A | D | G/D | Dadd9 | Dadd9`);
    // Continues the cello in bar 12, just where its lower octave of the tune stops.
    const inner = melody(`
      12: d4 - f#4 - | g4 - d4 . | f#4 - a4 - | a4 - e4 . | g4 - b4 - | f#4 - d4 . | g4 - b3 - | c#4 - e4 .`);
    // Starts its climb at 7.5, shortly before the string chords enter at bar 8, and reaches 0 at
    // bar 24, where the tune returns.
    const rise = swell('7.5:-24 11:-9 15.5:-5 20:-7 24:0 32:1 36:-9');
    // Used by both the piano pattern and the upper strings, so the two share their pitches.
    // Sevenths lose their root to the limit of three voices: Em7 becomes G, D and B.
    const high = voiced(chords, tune, 57, 79, 3);
    // From bar 24 the tune sounds at pitch, an octave lower and an octave higher: its first f#5 is
    // 78, 66 and 90. Spans end at 33 because the last note falls in bar 32. The two bass lines
    // have different floors, 35 and 33, so they agree on B (35 in both) but lie an octave apart on
    // A, 45 against 33. Between bars 12 and 20 the piano has no bass, and the cello carries it
    // alone.
    return [
      {
        parts: [
          [feltPiano, pedalled(strum(high, '0-35 12321232\n 35 o', 0.95), chords)],
          [feltPiano, bassline(chords, '0-12 20-36 1-------', 35, 0.5)],
        ],
        mix: { level: -7, room: 0.35, loose: 0.01 },
        effects: [swell('0:0 4:-3 23:-4 32:-3 36:0')],
      },
      {
        parts: [[cello, [...transposed(within(tune, '4-12'), -12), ...inner]]],
        mix: { level: -13.5, pan: 0.2, room: 0.35 },
        effects: wood,
      },
      {
        parts: [[strings, within(tune, '12-33')]],
        mix: { level: -10.5, pan: -0.25, room: 0.4 },
        effects: [...wood, swell('12:-5 16:-2 24:1 33:-2')],
      },
      { parts: [[strings, transposed(within(tune, '24-33'), -12, 0.9)]], mix: { level: -16, pan: 0.15, room: 0.4 } },
      {
        parts: [[strings, sustain(within(high, '8-36'))]],
        mix: { level: -17, pan: 0.1, room: 0.45 },
        effects: [...wood, rise],
      },
      {
        parts: [[strings, sustain(within(voiced(chords, tune, 46, 64, 3), '8-36'))]],
        mix: { level: -18, pan: 0.3, room: 0.4 },
        effects: [...wood, rise],
      },
      {
        parts: [[cello, bassline(chords, '6-36 1-------', 33, 0.7)]],
        mix: { level: -13.5, pan: 0.25, room: 0.3 },
        effects: [rise],
      },
      {
        parts: beat('boom 20-24 o.......\n boom 23 ....x.xx\n boom 24-32 x.....x.\n boom 32 x'),
        mix: { level: -9, room: 0.5 },
      },
      {
        parts: [[celesta, transposed(within(tune, '24-33'), 12, 0.6)]],
        mix: { level: -9.5, pan: -0.4, room: 0.6 },
      },
    ];
  },
};
