/*
 * Arranges a slow bolero of 28 bars with twelve steps to the bar, where a guitar answers the sung
 * tune. `band` works in layers: it voices the keys around the melodies first, then voices organ
 * and strings around melodies and keys together. That order matters, since each later layer can
 * only avoid clashes with what already exists.
 */
import type { Score } from '../desk.ts';
import { chorus, drift, eq, swell, warmth } from '../effects.ts';
import { beat, electricBass, nylon, organ, strings, trumpet } from '../instruments.ts';
import { bassline, harmony, melody, strum, sustain, voiced, within } from '../notation.ts';
import { tines } from '../voices.ts';

/**
 * The "<" in the second verse puts three notes ahead of bar 16: nine rests are added before them,
 * so they begin at 15.75, in the silence that ends bar 15.
 */
export const siesta: Score = {
  id: 'la-siesta-larga',
  title: 'La siesta larga',
  artist: 'Paloma Kern',
  genres: ['soul', 'bolero'],
  moods: ['romantic', 'warm'],
  bpm: 62,
  key: 'D minor',
  language: 'es',
  bars: 28,
  tempo: '0:1 25.5:1 27.2:0.8',
  tail: 4,
  tune: `
    2: . . a4 d5 - c5 a4 - - f4 . . | . g4 a4 bb4 - a4 g4 - - - . .             // La siesta larga, la persiana azul
    . f4 g4 a4 - g4 c5 - - - . . | bb4 - a4 g4 - - a4 - - - . .                 // Y un ventilador que habla de ti
    . . a4 d5 - c5 d5 - f5 e5 - . | d5 - - . . bb4 a4 - - g4 . .                // El mundo puede esperar su turno
    . . bb4 bb4 - a4 g4 - e4 f4 - . | a4 - e4 f4 - - - - - . . .                // Yo solo quiero quedarme aquí

    . . c5 f5 - d5 . c5 d5 f5 - - | . . d5 e5 - - c5 - - . . .                  // Despacio, corazón, despacio
    . a4 a4 c5 - a4 . . c5 eb5 - d5 | . . c5 d5 - - - - - . . .                 // Que la tarde no tiene reloj
    . . g4 bb4 - a4 d5 - c5 . bb4 c5 | e5 - - c5 - - . . . . . .                // Si el sol se cansa de esperarnos
    a4 bb4 c5 < e5 d5 c5 a4 g4 a4 c5 - - - . . | .                              // Que nos despierte la luna a los dos

    22: . . c5 f5 - d5 . c5 d5 f5 - - | . . d5 e5 - - c5 - - . . .              // Despacio, corazón, despacio
    . . bb4 bb4 - a4 g4 - e4 f4 - . | a4 - e4 f4 - - - - - . . .                // Yo solo quiero quedarme aquí`,
  room: { seconds: 1.7, size: 0.6, top: 5500 },
  effects: [
    eq('bell', 420, -1.5, 0.8),
    eq('high shelf', 3500, 2),
    swell('0:-2 9.5:-2 10:0.5 17.8:0.5 18.3:-2 21.8:-1 22.2:1 26:0 28:-1'),
  ],
  band: (tune) => {
    // The rows hold 2, 8, 8, 4 and 6 bars, 28 in all. In bars with two chords the second enters at
    // step 6 of 12, which the bass pattern meets with a fresh "1".
    const chords = harmony(`Gm9 A7b9 | Dm9
      | Dm9 | Gm9 C13 | Fmaj9 Bbmaj9 | Em7b5 A7b9 | Dm9 | Gm9 C13 | Em7b5 A7b9 | Dm9
      | Bbmaj9 | C13 | Am7 D7b9 | Gm9 | Gm9 | C13 | Fmaj9 | Em7b5 A7b9
      | Dm9 | Gm9 C13 | Fmaj9 Bbmaj9 | Em7b5 A7b9
      | Bbmaj9 | C13 | Em7b5 A7b9 | Dm9 | Gm9 A7b9 | Dm9`);
    // Fills the bars without singing: 0 and 1, then from two thirds into bar 17 up to the tune's
    // return at 22, and the last two.
    const guitar = melody(`
      0: . . d5 g5 - f5 e5 - c#5 bb4 - a4 | a4 - f4 d4 - - - - - . . .
      17: . . . . . . . . a4 c#5 - e5 | . . a4 d5 f5 e5 d5 - c5 a4 - f4 | g4 bb4 d5 f5 - d5 e5 - c5 bb4 a4 g4
      a4 c5 e5 g5 - e5 f5 - d5 c5 - a4 | bb4 - d5 g5 - e5 c#5 - e5 g4 bb4 a4
      26: . . d5 g5 - f5 e5 - c#5 bb4 - a4 | f5`);
    const tunes = [...tune, ...guitar];
    // Melody notes count as obstacles from 0.125 bars on. One step here is 1/12, about 0.083, and
    // is ignored; two steps, about 0.167, are respected.
    const keys = voiced(chords, tunes, 53, 73);
    // Adds the keys as long notes, so that `voiced` also charges the organ and string chords for
    // half-step clashes with them.
    const held = [...tunes, ...sustain(keys)];
    // In the bass, ">" looks at the next bar's chord: from A (33) to D (38) it plays 37, while
    // between two bars of Dm9 it plays the fifth, 45. C13 lists no fifth, so "5" falls back to the
    // root plus 7. The strings take two voices, which for every chord here are the third and the
    // seventh. Electric piano and guitar share `keys` and thus the same pitches in different
    // rhythms.
    return [
      {
        parts: beat(`
          thump 2-10        x.....x.....
          thump 10-27       x....ox..x..
          thump 27          x
          rim   2-10 18-22  ...x.....x..
          dusty 9           .........xox
          dusty 10-18 22-27 ...x.....x..
          dusty 21          ........oxxx
          hat   2-10 18-22  x.ox.ox.ox.o
          ride  10-18 22-27 x.ox.ox.ox.o
          ride  27          x
          conga 2-27        ..o..x..o.xx`),
        mix: { level: -3, room: 0.15, late: 0.012 },
      },
      {
        parts: [[electricBass, bassline(chords, '1----51--5->')]],
        mix: { level: -8, late: 0.008 },
        effects: [eq('low', 1400), warmth(1.5)],
      },
      {
        parts: [[organ, sustain(voiced(chords, held, 57, 76, 3), 0.5)]],
        mix: { level: -16, pan: -0.4, room: 0.2 },
        effects: [eq('low', 3200), eq('high', 220), chorus(0.5, 0.9), swell('0:-8 10:0 18:-4 22:1 28:-6')],
      },
      {
        parts: [[tines, strum(keys, '0-27 ...x-.o--x--\n 27 x')]],
        mix: { level: -10.5, pan: 0.3, room: 0.2, roll: 0.008 },
        effects: [eq('high', 200), warmth(1.5), drift(0.2, 1.03)],
      },
      {
        parts: [
          [nylon, strum(keys, '1.23.24.32.2', 0.7)],
          [nylon, guitar],
        ],
        mix: { level: -10, pan: -0.2, room: 0.2 },
        effects: [eq('bell', 210, 2, 1.2), eq('bell', 2500, 3, 1)],
      },
      { parts: [[trumpet, tune]], mix: { level: -11, room: 0.3 }, effects: [eq('low', 5000)] },
      {
        parts: [[strings, sustain(within(voiced(chords, held, 65, 82, 2), '10-18 22-28'), 0.5)]],
        mix: { level: -16.5, room: 0.4 },
        effects: [eq('high', 300), swell('10:-16 12.5:0 22:-10 23.5:0 27.5:-4')],
      },
    ];
  },
};
