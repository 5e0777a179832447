/*
 * Sets out a slow 28-bar instrumental in which one melody feeds nearly all the layers. The band
 * lengthens the melody's notes, uses that copy for the piano and as the guide for the chord
 * voicings, and keeps the untouched tune for the glass. There are no drums, so movement comes from
 * the harp pattern, the drone and the level curves.
 */
import type { Score } from '../desk.ts';
import { chorus, eq, sweep, swell } from '../effects.ts';
import { drone, feltPiano, glass, harp, pad, strings } from '../instruments.ts';
import {
  bassline,
  harmony,
  melody,
  softer,
  strum,
  sustain,
  throughout,
  transposed,
  voiced,
  within,
} from '../notation.ts';
import { weather } from '../voices.ts';

export const longWayRound: Score = {
  id: 'long-way-round',
  title: 'The Long Way Round the Harbour',
  artist: 'Saltglass',
  genres: ['ambient'],
  moods: ['calm', 'dreamy'],
  bpm: 60,
  key: 'D major',
  language: 'zxx',
  bars: 28,
  tail: 6,
  tune: `
    4: . . d5 - f#5 - a5 - | f#5 - - - e5 - d5 - | e5 - - - a4 - - - | .
    . . b4 - d5 - g5 - | f#5 - - - e5 - b4 - | c#5 - - - e5 - - - | d5 - - - - - . .
    . d5 f#5 a5 b5 - a5 - | a5 - g5 - e5 - d5 - | e5 - - - c#5 - a4 - | d5 - - - . . . .
    . g5 f#5 g5 b5 - a5 - | f#5 - d5 - b4 - - - | . . d5 - e5 - g5 - | e5 - - - - - . .
    . . f5 - a5 - c6 - | a5 - f5 - d5 - - - | . . e5 - g5 - bb5 - | a5 - - - e5 - - .
    f#5 - - - a4 - - - | d5 - e5 - f#5 - - - | . . . . a4 - - - | d5`,
  room: { seconds: 6, size: 1, top: 4800 },
  echo: { beats: 1.5, again: 0.5, top: 2600 },
  effects: [eq('bell', 420, -2, 0.7), eq('high shelf', 3500, 3)],
  band: (tune) => {
    // The 12, 12 and 4 chords add up to the 28 bars of the piece, one chord to a bar.
    const chords = harmony(`Dadd9 | Dadd9 | Dmaj9 | Dmaj9 | Gmaj9 | Gmaj9 | Dmaj9 | Dmaj9 | Em9 | Em9 | F#m7 | Bm9
      | Gmaj9 | A9sus | F#m7 | Bm9 | Em9 | Gmaj9 | A9sus | A9sus | Bbmaj9 | Bbmaj9 | Gm6 | A9sus
      | Gmaj9 | Dadd9 | Dadd9 | Dadd9`);
    // Makes new note objects, so the tune itself stays as it was for the glass part. A note of
    // length 2 becomes 2.25 with its other fields unchanged, which lets it ring into the next.
    const slow = tune.map((note) => ({ ...note, length: note.length + 0.25 }));
    // A single repeated a5 that sounds before the tune enters at bar 4 and again in bar 7, where
    // the tune rests.
    const buoy = melody('0: . . . . . a5 - -\n 2: . . a5 -\n 7: . . . a5\n 11: . a5 - -\n 19: . . . a5');
    // The drone's two-bar pattern is used where a chord lasts two bars, such as A9sus in 18 and
    // 19, and the one-bar pattern where it changes each bar. Moving a chord change means moving
    // these ranges too. The 28 given to throughout repeats the bars field.
    return [
      {
        parts: [[pad, sustain(voiced(chords, slow, 52, 74))]],
        mix: { level: -14.5, room: 0.5, loose: 0.05 },
        effects: [chorus(0.4, 0.2), sweep('0:2.6 8:3.8 20:4.6 28:2.8')],
      },
      {
        parts: [[strings, sustain(within(voiced(chords, slow, 66, 86, 3), '8-28'), 0.45)]],
        mix: { level: -15, pan: 0.15, room: 0.6 },
        effects: [eq('low', 4500), swell('8:-20 12:-3 20:0 25:-4 28:-12')],
      },
      {
        parts: [[drone, bassline(chords, '0-10 18-22 25-27 1---|----\n 10-18 22-25 27 1---', 33)]],
        mix: { level: -14 },
      },
      { parts: [[feltPiano, slow]], mix: { level: -5.5, room: 0.45, echo: 0.3, loose: 0.02 } },
      {
        parts: [[glass, [...transposed(within(tune, '12-28'), 12, 0.6), ...softer(buoy, 0.6)]]],
        mix: { level: -9.5, pan: 0.35, room: 0.7, echo: 0.5, loose: 0.04 },
      },
      {
        parts: [[harp, strum(voiced(chords, slow, 62, 84), '4-27 1-2-3-4-|4-3-2-1-|.-2-4-3-|2---1---', 0.6)]],
        mix: { level: -6, pan: -0.35, room: 0.5, echo: 0.3, loose: 0.03 },
      },
      { parts: [[weather({ low: 250, high: 3500, wave: 8 }), throughout(28)]], mix: { level: -15 } },
    ];
  },
};
