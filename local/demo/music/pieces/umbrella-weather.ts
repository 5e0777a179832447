/*
 * Defines a 36-bar lofi song with swing, soft drums and a steady rain-like layer. The guitar plays
 * the tune with a quiet voice on top, while the vibraphone takes the solo and later answers the
 * tune. The chord part is voiced against tune and solo together. Small delays on drums, bass and
 * keys differ from one another, which keeps the groove loose.
 */
import type { Score } from '../desk.ts';
import { chorus, drift, eq, swell, tape, warmth } from '../effects.ts';
import { beat, electricBass, singer, steel, vibes } from '../instruments.ts';
import { bassline, harmony, melody, softer, strum, throughout, voiced } from '../notation.ts';
import { tines, weather } from '../voices.ts';

export const umbrellaWeather: Score = {
  id: 'umbrella-weather',
  title: 'Umbrella Weather',
  artist: 'Low Orchard',
  genres: ['lofi', 'jazz'],
  moods: ['calm', 'cozy'],
  bpm: 78,
  key: 'F major',
  language: 'en',
  bars: 36,
  swing: 0.58,
  tempo: '0:1 33.5:1 35.5:0.84',
  tail: 1.8,
  tune: `
    4: . a4 c5 a4 g4 - a4 . | g4 - bb4 a4 c#5 - - .        // Umbrella weather, nowhere to be
    d5 - c5 a4 f4 - g4 a4 | bb4 - - a4 g4 - - .            // Rain keeps the time on the balcony
    . f4 a4 c5 d5 - c5 a4 | g4 - a4 - c5 - - .             // You hum the half of a song I know
    . bb4 a4 g4 d5 - c5 bb4 | a4 - g4 - e4 - - .           // I hum the rest of it, soft and low

    12: f5 - - - . . d5 c5 | e5 - c5 - a4 - - .            // Stay, let the gutters play
    . bb4 c5 bb4 d5 - c5 . | a4 - g4 - c5 - - .            // Nobody needs us anyway
    f5 - - - . . f5 e5 | d5 - b4 - d5 - - .                // Stay till the streetlights show
    . a4 c5 a4 d5 - c5 - | bb4 - a4 - g4 - - .             // We've got a whole grey day to go

    24: . c5 f5 e5 c5 - a4 . | g4 - bb4 a4 c#5 - - .       // Umbrella weather, shoes by the door
    d5 - c5 a4 f4 - g4 a4 | bb4 - - d5 c5 - - .            // Puddles of lamplight across the floor
    . f4 a4 c5 d5 - c5 a4 | g4 - a4 - c5 - - .             // You say the sun may be back by three
    . bb4 a4 g4 d5 - c5 bb4 | a4 - g4 - a4 - - - | - - . . // I say the clouds have been good to me`,
  room: { seconds: 1.5, size: 0.5, top: 4500 },
  echo: { beats: 0.75, again: 0.3, top: 2400 },
  effects: [
    tape(0.4),
    eq('bell', 480, -2, 0.8),
    eq('high shelf', 3000, 3),
    swell('0:-1 11.5:-1.5 12:0.5 19.7:0.5 20.2:-2 24:0'),
  ],
  band: (tune) => {
    const verse = 'Fmaj9 | Em7b5 A7b13 | Dm9 | Cm9 F13 | Bbmaj9 | Am7 D7b9 | Gm9 | C13';
    // The opening 4 bars, the verse, an 8-bar middle, a 4-bar bridge, the verse again and 4
    // closing bars make 36. Dbmaj9 at bar 20 lies outside F major, and Gm9 C13 in bar 23 leads
    // back to the verse's Fmaj9.
    const chords = harmony(`Gm9 | C13 | Am7 D7b9 | Gm9 C13 | ${verse}
      | Bbmaj9 | Am7 | Gm9 C9 | Fmaj9 F9 | Bbmaj9 | Bdim7 | Am7 D7b9 | Gm9 C13
      | Dbmaj9 | Cm9 F13 | Bbmaj9 | Gm9 C13 | ${verse} | Fmaj9 | Bbmaj9 | Gm9 C13 | Fmaj9`);
    // Covers only the bridge, bars 20 to 23, between the tune's second and third stanzas. Its ab5
    // and eb5 belong to the Dbmaj9 below, so they depend on that chord.
    const solo = melody(`
      20: . c5 eb5 f5 ab5 - f5 eb5 | d5 - . bb4 c5 d5 a4 - | . a4 c5 d5 f5 - d5 c5 | bb4 - d5 - e5 - . .`);
    // Two-note replies near the end of bars 25, 27, 29 and 31, while the tune holds a long note.
    // They use tones of the chord there: f#5 and a5 over D7b9 in 29, e5 and bb5 over C13 in 31.
    // From 32 they become a full closing line.
    const answers = melody(`
      25: . . . . . . g5 e5 | . | . . . . . . a5 c6 | . | . . . . . . f#5 a5 | . | . . . . . . e5 bb5
      32: . . a5 g5 e5 - c5 - | . . d5 f5 a5 - - . | . bb5 - a5 f5 - d5 e5 | g5`);
    // The kick rests in bars 20 and 21 so the solo opens over hats, and the snare fill in 23
    // brings back the verse. The late values rise from 0.008 for drums to 0.01 for bass and 0.015
    // for keys, so changing one alters how the three sit together. The keys are voiced without the
    // answers. The 36 given to throughout has to match bars.
    return [
      {
        parts: beat(`
          thump  4-20 22-35  x.....x...x.....|x.....xo..x..x..
          thump  35          x
          dusty  3           ..............xo
          dusty  4-20        ....x.......x...|....x.......x..o
          dusty  23          ............x.ox
          dusty  24-35       ....x.......x...|....x..o....x...
          hat    2-12        x.x.x.x.x.x.x.x.
          hat    12-35       x.o.x.oox.o.x.oo
          open   12-20 28-34 ..............o.`),
        mix: { level: 1.5, room: 0.1, late: 0.008 },
        effects: [warmth(1.8), eq('low', 11000)],
      },
      {
        parts: [[electricBass, bassline(chords, '0-4 20-24 1-------\n 4-20 24-36 1--.5.1-|1--.8-5>', 29)]],
        mix: { level: -7, late: 0.01 },
        effects: [eq('low', 1100), warmth(1.5)],
      },
      {
        parts: [[tines, strum(voiced(chords, [...tune, ...solo], 52, 74), '..x--.x-|x--x--..')]],
        mix: { level: -6.5, room: 0.2, late: 0.015, roll: 0.006 },
        effects: [eq('high', 180), warmth(1.6), chorus(0.35), drift(0.25, 1.1)],
      },
      {
        parts: [
          [steel, tune],
          [singer, softer(tune, 0.35)],
        ],
        mix: { level: -10, room: 0.25, echo: 0.16 },
        effects: [eq('low', 4200), eq('high', 200), eq('bell', 2300, 3, 1)],
      },
      { parts: [[vibes, [...solo, ...softer(answers, 0.6)]]], mix: { level: -8, pan: 0.2, room: 0.35, echo: 0.2 } },
      { parts: [[weather({ low: 500, high: 6000, wave: 9, drops: 14 }), throughout(36)]], mix: { level: -21.5 } },
    ];
  },
};
