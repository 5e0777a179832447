/*
 * Composes a 60-bar chiptune whose melody runs without a break from bar 4 to the end. Chord text,
 * drum rows and the tune are prepared first, and the pulse-like parts are then derived from them.
 * The same material returns a whole tone higher from bar 36, so the tune, the chords and the level
 * curve all have to turn at that bar.
 */
import type { Score } from '../desk.ts';
import { duck, eq, swell, warmth } from '../effects.ts';
import { beat, chipBass, chipLead, chipSoft, kicksOf } from '../instruments.ts';
import { bassline, harmony, strum, transposed, voiced, within } from '../notation.ts';

export const quicksilver: Score = {
  id: 'quicksilver',
  title: 'Quicksilver',
  artist: 'Velvet Antenna',
  genres: ['chiptune', 'hyperpop'],
  moods: ['playful', 'energetic'],
  bpm: 150,
  key: 'C major',
  language: 'zxx',
  bars: 60,
  tail: 1.5,
  tune: `
    4: g5 - e5 g5 c6 - g5 e5 | g#5 - e5 b4 e5 - d5 . | c5 e5 a5 - g5 e5 c5 - | bb4 - c5 e5 g5 - - .
    a5 - f5 a5 c6 - a5 f5 | a5 - f#5 eb5 c5 - eb5 . | e5 g5 e5 c5 c#5 - e5 g5 | f5 - d5 b4 g4 - - .
    g5 - e5 g5 c6 - g5 e5 | g#5 - e5 b4 e5 - d5 . | c5 e5 a5 - g5 e5 c5 - | bb4 - c5 e5 g5 - - .
    a5 - f5 a5 c6 - a5 f5 | a5 - f#5 eb5 c5 - eb5 . | e5 g5 c6 - b5 - d5 f5 | e5 - g5 - c5 - - .

    a4_c5 e5 a5 - g5 e5 c5 a4 | b4 - c5 e5 - g5 e5 . | f4_a4 c5 f5 - e5 c5 a4 f4 | g#4 - b4 e5 - - d5 b4
    c5_d5 e5 a5 - b5 c6 - a5 | f#5 - a5 c6 - a5 f#5 . | b5 - g5 d5 - b4 d5 g5 | f5 - d5 b4 - g4 - .

    c6 - - - a5 - - . | b5 - - - g5 - - . | a5 - - - f5 - - . | g5 - - - - - e5 .
    f5 - - - a5 - - . | g5 - - - e5 - c5 . | d5 - - - bb4 - - . | c#5 - e5 - g5 - - .

    a5 - f#5 a5 d6 - a5 f#5 | a#5 - f#5 c#5 f#5 - e5 . | d5 f#5 b5 - a5 f#5 d5 - | c5 - d5 f#5 a5 - - .
    b5 - g5 b5 d6 - b5 g5 | b5 - g#5 f5 d5 - f5 . | f#5 a5 f#5 d5 d#5 - f#5 a5 | g5 - e5 c#5 a4 - - .
    b4_d5 f#5 b5 - a5 f#5 d5 b4 | c#5 - d5 f#5 - a5 f#5 . | g4_b4 d5 g5 - f#5 d5 b4 g4 | a#4 - c#5 f#5 - - e5 c#5
    b5 - g5 b5 d6 - b5 g5 | b5 - g#5 f5 d5 - f5 . | f#5 a5 d6 - c#6 - e5 g5 | f#5 - a5 - d5 - - .
    b5 - g5 b5 d6 - b5 g5 | b5 - g#5 f5 d5 - f5 . | f#5 a5 d6 - c#6 - e5 g5 | f#5_a5 d6_a5 f#5_d5 a4 d5 - - .
    d5_f#5 b5 f#5 d5 g4_b4 d5 g5 b5 | a5 - e5 c#5 a4 - c#5 e5 | d5_f#5 a5_d6 a5_f#5 d5 a4 - - . | d6`,
  room: { seconds: 0.9, size: 0.5, top: 7000 },
  echo: { beats: 0.75, again: 0.3, top: 5000 },
  effects: [
    eq('high shelf', 9000, -2),
    eq('bell', 1000, -1.5, 0.7),
    swell('0:-2 11.5:-2 12:-0.5 27.8:0 28.2:-4 35:-2 36:1'),
  ],
  band: (tune) => {
    const theme = 'C | E7 | Am | C7 | F | F#dim7';
    // The theme two semitones up, so C and E7 become D and F#7, followed by the raised turnaround
    // and the raised form of Am, Am/G, F, E7. Editing the theme does not change this copy; both
    // strings need the same edit.
    const raised = 'D | F#7 | Bm | D7 | G | G#dim7 | D/A B7 | Em7 A7 | Bm | Bm/A | G | F#7';
    // The last four bars of the theme section, raised like the rest. It is used twice because the
    // tune repeats its phrase at 48 and 52.
    const close = 'G | G#dim7 | D/A A7 | D';
    // From bar 28 the roots step down from F to G, one per bar, and A7 in bar 35 prepares the move
    // to D at 36. The total is 60 bars.
    const chords = harmony(`C | Am | F | G7 | ${theme} | C/G A7 | Dm7 G7 | ${theme} | C/G G7 | C
      | Am | Am/G | F | E7 | Am | D7 | G | G7 | Fmaj7 | Em7 | Dm7 | Cmaj7 | Bbmaj7 | Am7 | Gm7 | A7
      | ${raised} | ${close} | ${close} | Bm G | A7 | D | D`);
    // Kicks stop for bars 34 and 35 so the snare roll stands alone before the key change. Bar 58
    // has no hits at all, which sets off the final stroke in 59.
    const drums = beat(`
      kick  2-28        x.....x.x.......|x.....x.x..x....
      kick  28-34       x...............
      kick  36-58       x...x...x...x...
      kick  59          x
      snare 4-28 36-58  ....x.......x...
      snare 27          ........x.x.xxxx
      snare 35          o.o.x.x.xxxxxxxX
      snare 59          x
      hat   3-28 36-58  x.xox.xox.xox.xo
      hat   28-36       ..x...x...x...x.
      crash 4 36 59     x
      crash 20 52       o`);
    // Patterns without a bar range, such as the bass and the fast arpeggio, are not tied to a
    // section. The arpeggio uses the digits 1 to 3, matching the three voices asked of voiced.
    // Only the bass ducks under the kick.
    return [
      { parts: drums, mix: { level: -3.5 }, effects: [warmth(1.5)] },
      {
        parts: [[chipBass, bassline(chords, '1.8.1.8.|1.8.5.8.', 33)]],
        mix: { level: -8.5 },
        effects: [duck(kicksOf(drums), 0.3, 0.15)],
      },
      {
        parts: [[chipSoft, strum(voiced(chords, tune, 60, 80, 3), '12321232123212321232123212321232')]],
        mix: { level: -16.5, pan: -0.65, room: 0.15 },
      },
      {
        parts: [[chipSoft, strum(voiced(chords, tune, 55, 74, 3), '0-59 ..x...x.|..x..x.x\n 59 x')]],
        mix: { level: -16, pan: 0.65, room: 0.2 },
      },
      { parts: [[chipLead, tune]], mix: { level: -10.5, room: 0.15, echo: 0.2 } },
      {
        parts: [[chipSoft, transposed(within(tune, '12-20 44-60'), -12, 0.8)]],
        mix: { level: -11, pan: 0.4, room: 0.15, echo: 0.3 },
      },
    ];
  },
};
