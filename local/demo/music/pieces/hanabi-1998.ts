/*
 * Builds a synthwave track of 48 bars from one tune, a repeated eight-bar chord theme and drum
 * patterns. `band` voices the pad and the sequencer around the tune and the bells, and derives one
 * ducking effect from the kick drum for bass, pad and sequencer. Sections change mostly at
 * multiples of eight bars, and chords, patterns and sweeps have to agree on them.
 */
import type { Score } from '../desk.ts';
import { duck, eq, sweep, warmth } from '../effects.ts';
import { beat, brightStrings, glass, growl, kicksOf, lead, pad, sequencer } from '../instruments.ts';
import { bassline, harmony, melody, softer, strum, sustain, transposed, voiced, within } from '../notation.ts';

export const hanabi: Score = {
  id: 'hanabi-1998',
  title: 'Hanabi, 1998',
  artist: 'Hanabi Club',
  genres: ['synthwave', 'electronic'],
  moods: ['night', 'nostalgic'],
  bpm: 104,
  key: 'F# minor',
  language: 'zxx',
  bars: 48,
  tail: 4,
  tune: `
    8: c#5 - - b4 a4 - g#4 - | a4 - - - f#4 - - . | a4 - - b4 c#5 - e5 - | c#5 - - - - - . .
    e5 - - d5 c#5 - b4 - | b4 - - c#5 g#4 - - . | . f#4 a4 b4 d5 - c#5 b4 | c#5 - - f#5 f5 - - .
    c#5 - e5 c#5 f#5 - e5 c#5 | a4 - b4 - c#5 - - . | a4 - b4 c#5 e5 - f#5 - | e5 - - c#5 - - . .
    a5 - - g#5 e5 - c#5 - | b4 - - e5 g#5 - - . | f#5 - e5 d5 - c#5 b4 - | f#5 - - - f5 - - .

    32: c#5 - e5 c#5 f#5 - e5 c#5 | a4 - b4 - c#5 - - . | a4 - b4 c#5 e5 - f#5 - | e5 - - c#5 - - . .
    a5 - - g#5 e5 - c#5 - | b4 - - e5 g#5 - - . | f#5 - e5 d5 - c#5 b4 - | f#5 - g#5 - f5 - - . | f#5 - - .`,
  room: { seconds: 2.4, size: 0.9, top: 6500 },
  echo: { beats: 0.75, again: 0.42, top: 4000 },
  effects: [eq('bell', 900, -1.5, 0.7)],
  band: (tune) => {
    // Eight bars long; the last is shared by two chords of half a bar each.
    const theme = 'F#m9 | F#m9 | Dmaj9 | Dmaj9 | Aadd9 | E/G# | Bm9 | C#sus4 C#7';
    // The theme stands at bars 0, 8, 16 and 32. The eight chords between 24 and 31 carry the
    // bells, and the last eight, from bar 40, the ending.
    const chords =
      harmony(`${theme} | ${theme} | ${theme} | Dmaj9 | E6 | C#m7 | F#m9 | Bm9 | C#m7 | Dmaj9 | E | ${theme}
      | F#m9 | F#m9 | Dmaj9 | Dmaj9 | Bm9 | Dmaj9 | F#m9 | F#m9`);
    const bells = melody(`
      24: f#5 - a5 - c#6 - a5 - | g#5 - - - e5 - - . | e5 - g#5 - b5 - g#5 - | a5 - - - c#5 - - .
      d5 - f#5 - a5 - f#5 - | e5 - - - g#4 - b4 - | c#5 - d5 - f#5 - a5 - | g#5 - - - b5 - - .`);
    // Not part of `tunes` below, so these notes have no influence on how pad and sequencer chords
    // are voiced.
    const farewell = melody(`
      41: . . . c#6 - a5 - f#5 | e5 - - - c#5 - - . | . . . f#5 - a5 - c#6 | b5 - - - f#5 - - . | a5 - e5 -`);
    const tunes = [...tune, ...bells];
    // Kept apart from the snare, toms and crashes because `kicksOf` reads this value, and because
    // those get room and this does not. The kick pauses in bars 24 to 29 and 44 to 46.
    const drums = beat(`
      kick  4-24 30-44  x...x...x...x...
      kick  47          x
      hat   4-8 28-32   ..x...x...x...x.
      hat   8-24 32-44  oxx.oxx.oxx.oxx.
      open  16-24 32-40 ..............x.`);
    // Depends on the kick rows above: moving a kick also changes the timing handed to the three
    // tracks that use this effect.
    const pump = duck(kicksOf(drums), 0.55, 0.32);
    // Tom fills at 7, 15 and 23 and the snare roll at 31 lead into the next section's crash. The
    // sequencer names no span and so runs through all chords; on a triad such as E/G# its digit 4
    // wraps round to the lowest pitch plus 12. The bass has 30 as its floor, which puts F# at 30
    // and its "8" at 42. The doubling strings end at 41, exclusive, to include the tune's last
    // note in bar 40.
    return [
      { parts: drums, mix: { level: -3 }, effects: [warmth(1.4)] },
      {
        parts: beat(`
          snare 8-24 32-44    ....X.......X...
          snare 31            o.o.o.o.oxxxxxxX
          tom   7 15          ..........x.xX..
          tom   23            ........x.xxxX..
          crash 8 16 24 40 47 x
          crash 32            X`),
        mix: { level: -3, room: 0.5 },
        effects: [warmth(1.5)],
      },
      {
        parts: [[growl, bassline(chords, '4-24 30-48 1.1.1.8.1.1.1.8.', 30)]],
        mix: { level: -7 },
        effects: [pump, warmth(1.5)],
      },
      {
        parts: [[pad, sustain(voiced(chords, tunes, 54, 76))]],
        mix: { level: -21, room: 0.35 },
        effects: [eq('high', 180), pump, sweep('0:2.5 8:4.2 24:5 25:3.4 32:5.2 44:4.6 48:2.8')],
      },
      {
        parts: [[sequencer, strum(voiced(chords, tunes, 61, 85), '1234321234123432')]],
        mix: { level: -13.5, pan: -0.3, room: 0.2, echo: 0.35 },
        effects: [pump, sweep('0:3 8:5 24:5.4 32:4.5 40:5.6 48:3')],
      },
      { parts: [[lead, tune]], mix: { level: -13, room: 0.3, echo: 0.28 } },
      {
        parts: [[brightStrings, transposed(within(tune, '16-24 32-41'), -12, 0.8)]],
        mix: { level: -19, pan: 0.25, room: 0.3 },
      },
      { parts: [[glass, [...bells, ...softer(farewell, 0.8)]]], mix: { level: -8.5, room: 0.5, echo: 0.4 } },
    ];
  },
};
