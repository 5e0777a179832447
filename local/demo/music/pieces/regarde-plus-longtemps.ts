/*
 * Arranges a 56-bar house song around two four-bar chord loops. The sung tune and an instrumental
 * hook take turns, and both guide the chord voicings. Drums are built before the mix because their
 * kicks drive the ducking on bass, keys and pad, which therefore relaxes when the kick drops out.
 * A filtered noise layer and filter curves carry the break from bar 24 back to the full beat at
 * 32.
 */
import type { Score } from '../desk.ts';
import { drift, duck, eq, sweep, swell, warmth } from '../effects.ts';
import { beat, glass, kicksOf, pad, singer, sub, vibes, vowel } from '../instruments.ts';
import {
  bassline,
  harmony,
  melody,
  secondVoice,
  softer,
  strum,
  sustain,
  throughout,
  voiced,
  within,
} from '../notation.ts';
import { tines, weather } from '../voices.ts';

export const regarde: Score = {
  id: 'regarde-plus-longtemps',
  title: 'Regarde plus longtemps',
  artist: 'Mirabelle Noir',
  genres: ['deephouse', 'frenchpop'],
  moods: ['night', 'smooth'],
  bpm: 120,
  key: 'C minor',
  language: 'fr',
  bars: 56,
  swing: 0.54,
  tail: 3,
  tune: `
    8: . g4 c5 bb4 . g4 f4 . | g4 - - - - - . .       // Regarde plus longtemps
    . c5 c5 bb4 . ab4 g4 . | bb4 - - - - - . .        // La nuit n'a pas d'adresse
    . g4 c5 eb5 . d5 c5 bb4 | c5 - - - - - . .        // Tes yeux vont plus lentement
    . c5 bb4 ab4 . c5 bb4 ab4 | g4 - - - - - . .      // Que la ville qui nous presse

    eb5 - - d5 c5 - - . | bb4 - c5 - g4 - - .         // Reste encore un instant
    c5 - - bb4 ab4 - - . | g4 - bb4 - c5 - - .        // Le noir devient lumière
    eb5 - - d5 c5 - - . | bb4 - c5 - d5 - - .         // Reste encore un instant
    c5 - - bb4 ab4 - - . | bb4 - g4 - c5 - - .        // On danse à la frontière

    40: eb5 - - d5 c5 - - . | bb4 - c5 - g4 - - .     // Reste encore un instant
    c5 - - bb4 ab4 - - . | g4 - bb4 - c5 - - .        // Le noir devient lumière
    eb5 - - f5 g5 - - . | f5 - eb5 - d5 - - .         // Regarde plus longtemps
    c5 - - bb4 ab4 - - . | bb4 - g4 - c5 - - -        // On danse à la frontière`,
  room: { seconds: 1.8, size: 0.7, top: 5500 },
  echo: { beats: 0.75, again: 0.45, top: 3000 },
  effects: [eq('bell', 520, -2, 0.8), eq('bell', 2500, 2, 0.7)],
  band: (tune) => {
    const verse = 'Cm9 | Abmaj9 | Fm9 | Gm7';
    const refrain = 'Abmaj9 | Gm7 | Fm9 | Cm9';
    // Four verses and four refrains reach bar 32, two of each reach 48, and one more verse reaches
    // 52. The last four bars are the verse with Gm7 replaced by Cm9, so the song ends on its home
    // chord.
    const chords =
      harmony(`${verse} | ${verse} | ${verse} | ${verse} | ${refrain} | ${refrain} | ${refrain} | ${refrain}
      | ${verse} | ${verse} | ${refrain} | ${refrain} | ${verse} | Cm9 | Abmaj9 | Fm9 | Cm9`);
    const hook = melody(`
      32: c5 . g5 . eb5 f5 . d5 | . eb5 . c5 bb4 - - . | c5 . g5 . eb5 f5 . ab5 | . g5 . f5 d5 - - .
      c5 . g5 . eb5 f5 . d5 | . eb5 . c5 bb4 - c5 . | eb5 . ab5 . g5 f5 . eb5 | . f5 . d5 g5 - - .`);
    // Repeats the hook's first two bars at 48 and 52, after the singer has finished.
    const echoed = melody(`
      48: c5 . g5 . eb5 f5 . d5 | . eb5 . c5 bb4 - - .
      52: c5 . g5 . eb5 f5 . d5 | . eb5 . c5 bb4 - - .`);
    // Leaves echoed out, so the chords from bar 48 on are voiced without regard to it.
    const tunes = [...tune, ...hook];
    // The kick is absent from 24 to 31 except for bar 30. The clap fill in 31 then leads to the
    // crash and the returning kick at 32.
    const drums = beat(`
      kick   2-24 30 32-55  x...x...x...x...
      kick   55             x
      clap   8-24 32-54     ....x.......x...
      clap   31             o...o...x.x.xxxX
      open   6-24 32-54     ..x...x...x...x.
      hat    4-24 28-54     xoxoxoxoxoxoxoxo
      shaker 12-24 36-54    oxxooxxooxxooxxo
      rim    16-24 40-52    ...x..x....x..o.
      crash  16 40 55       o
      crash  32             x`);
    // One ducking effect shared by three parts, so they dip together. Changing its values changes
    // the bass, keys and pad alike.
    const pump = duck(kicksOf(drums), 0.6, 0.36);
    // The noise covers 32 bars, not the whole piece, because its swell climbs from -60 at 27.7 to
    // 0 at 31.7 and is back at -60 at 32. If the drop moves, these points have to move with the
    // drum, bass and filter ranges. The glass plays only in 24 to 31, where both tune and hook are
    // silent.
    return [
      { parts: drums, mix: { level: -2.5, room: 0.06 }, effects: [warmth(1.4), eq('high shelf', 9000, -3)] },
      {
        parts: [[sub, bassline(chords, '6-24 32-55 ..1.1..8..1..5>.|..1.1..8..1.7.8.\n 55 1', 29)]],
        mix: { level: -5 },
        effects: [pump, warmth(2.2)],
      },
      {
        parts: [[tines, strum(voiced(chords, tunes, 55, 75), '0-55 ..x..x....x..x..|.x..x.....x..x..\n 55 x')]],
        mix: { level: -7.5, room: 0.2, echo: 0.2 },
        effects: [
          eq('high', 220),
          warmth(1.7),
          pump,
          drift(0.3, 0.5),
          sweep('0:2.8 8:5.4 24:6.5 26:3.6 31.5:6.5 50:5 56:3'),
        ],
      },
      {
        parts: [[pad, sustain(voiced(chords, tunes, 58, 79))]],
        mix: { level: -22.5, room: 0.4 },
        effects: [eq('high', 250), pump],
      },
      {
        parts: [
          [singer, tune],
          [singer, secondVoice(within(tune, '40-48'), chords)],
        ],
        mix: { level: -16.5, room: 0.3, echo: 0.25 },
        effects: vowel,
      },
      { parts: [[vibes, [...hook, ...softer(echoed, 0.7)]]], mix: { level: -8, pan: 0.25, room: 0.3, echo: 0.4 } },
      {
        parts: [[glass, strum(voiced(chords, tunes, 72, 91, 3), '24-32 3...2...1...2...')]],
        mix: { level: -13, pan: -0.3, room: 0.6, echo: 0.4 },
      },
      {
        parts: [[weather({ low: 900, high: 9000, wave: 50 }), throughout(32)]],
        mix: { level: -2.5, room: 0.3 },
        effects: [swell('27.7:-60 31.7:0 32:-60')],
      },
    ];
  },
};
