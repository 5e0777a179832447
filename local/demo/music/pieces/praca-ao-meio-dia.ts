/*
 * Builds a 52-bar bossa nova in which the melody passes between flute and piano. The sung-style
 * tune, a solo and a set of replies are separate texts that follow one another, and together they
 * guide the chord voicings. The guitar, bass and percussion keep short repeating patterns
 * underneath, while level curves mark where sections begin.
 */
import type { Score } from '../desk.ts';
import { eq, swell } from '../effects.ts';
import { beat, flute, grand, nylon, strings, upright } from '../instruments.ts';
import { bassline, harmony, melody, strum, sustain, voiced, within } from '../notation.ts';

/**
 * The closely spaced swell points make quick level changes at section borders: -2.5 at 11.5
 * becomes 0 at 12, where the refrain starts. Tempo falls from factor 1 at bar 49 to 0.8, which
 * takes 128 down to 102.4.
 */
export const praca: Score = {
  id: 'praca-ao-meio-dia',
  title: 'Praça ao meio-dia',
  artist: 'Os Telhados',
  genres: ['bossanova', 'latin'],
  moods: ['sunny', 'calm'],
  bpm: 128,
  key: 'D major',
  language: 'pt',
  bars: 52,
  tempo: '0:1 49:1 51.5:0.8',
  tail: 3.5,
  tune: `
    4: . f#4 a4 f#4 e4 - f#4 a4 | a4 - c5 - b4 - - .              // A praça dorme ao meio-dia
    . g4 b4 g4 f#4 - g4 . | b4 - a4 - f#4 - - .                   // A sombra é curta, o céu é mar
    . a4 c#5 a4 g#4 - a4 c#5 | d5 - b4 - ab4 - f4 .               // Um gato deita na melodia
    . g4 f#4 g4 b4 - a4 . | bb4 - a4 - - - . .                    // E ninguém quer acordar

    d5 - b4 a4 - b4 d5 - | bb4 - d5 - - - . .                     // Fica mais um pouco, vem
    . c#5 c#5 a4 - c#5 b4 a4 | c5 - b4 - f#4 - - .                // Que o café ainda tem calor
    . b4 b4 d5 b4 - a4 g4 | bb4 - g4 - e4 - - .                   // O relógio não diz a ninguém
    . a4 c#5 a4 b4 - a4 . | g4 - f#4 - e4 - - .                   // Que a tarde é nossa, meu amor

    36: . f#4 a4 f#4 e4 - f#4 a4 | a4 - c5 - b4 - - .             // A praça dorme ao meio-dia
    . g4 b4 g4 f#4 - g4 . | b4 - a4 - f#4 - - .                   // A sombra é curta, o céu é mar
    . a4 c#5 a4 g#4 - a4 c#5 | d5 - b4 - ab4 - - .                // A praça dorme, e a gente fica
    . g4 f#4 g4 b4 - a4 . | c#5 - f#5 - - - - - | - - - - - - . . // Até a sombra voltar`,
  room: { seconds: 1.3, size: 0.5, top: 6000 },
  effects: [
    eq('bell', 480, -2, 0.8),
    eq('high shelf', 3500, 2),
    swell('0:-1 11.5:-2.5 12:0 19.5:0 20:-2 28:0 35:1 36:-2 43:0 50:-2'),
  ],
  band: (tune) => {
    const verse = 'Dmaj9 | B7b9 | Em9 | A13 | F#m7 | Fdim7 | Em9 | A7b9';
    const refrain = 'Gmaj9 | Gm6 | F#m7 | B7b9 | Em9 | Gm6 | F#m7 B7b9 | Em9 A7b9';
    // Four bars of introduction, five sections of 8 and a closing 8 give 52. The bar sign that
    // opens the second line is needed, or A7b9 and Dmaj9 would share bar 43 and the ending would
    // come a bar early.
    const chords = harmony(`Dmaj9 | Gm6 | Dmaj9 | Em9 A13 | ${verse} | ${refrain} | ${verse} | ${refrain} | ${verse}
      | Dmaj9 | Gm6 | Dmaj9 | Gm6 | Dmaj9 | Gm6 | Em9 A13 | Dmaj9`);
    const solo = melody(`
      20: . a4 d5 e5 f#5 - e5 c#5 | d#5 - c5 b4 a4 - f#4 . | g4 b4 d5 f#5 - e5 d5 b4 | c#5 - - f#5 - e5 c#5 .
      . e5 c#5 a4 e5 - f#5 a5 | ab5 - f5 d5 - b4 ab4 . | . b4 d5 g5 f#5 - d5 b4 | bb4 c#5 e5 g5 - e5 c#5 .`);
    // The first block answers the solo over bars 28 to 35. The second starts at 45, right after
    // the tune's last held bar, and its bb4 in 45, 47 and 49 is the minor third of the Gm6 found
    // there.
    const reply = melody(`
      28: b4 - d5 f#5 - a5 f#5 d5 | e5 - - d5 bb4 - g4 . | . a4 c#5 e5 - g#5 e5 c#5 | d#5 - - c5 a4 - b4 .
      . d5 f#5 g5 - b5 g5 f#5 | e5 - d5 bb4 - - g4 bb4 | c#5 - e5 a4 b4 - d#5 f#5 | g5 - f#5 d5 c#5 - bb4 .
      45: . . bb4 d5 - e5 g5 - | f#5 - - . a4 d5 e5 f#5 | e5 - - d5 bb4 - . .
      . a4 d5 e5 f#5 - a5 - | g5 - e5 d5 bb4 - . . | b4 d5 f#5 e5 - c#5 b4 - | a4`);
    // The three lines cover bar 4 to the end without overlapping: tune, solo at 20, reply at 28,
    // tune at 36, reply at 45.
    const tunes = [...tune, ...solo, ...reply];
    // The piano's chord ranges leave out 20 to 27, where the same instrument plays the solo. The
    // strings enter twice, at 12 and 36, and each entry has its own rise from -12 to 0 over three
    // bars.
    return [
      {
        parts: [[nylon, strum(voiced(chords, tunes, 54, 73), '0-51 x..x..x-|..x-.x--\n 51 x')]],
        mix: { level: -15.5, pan: -0.25, room: 0.15, roll: 0.009 },
        effects: [eq('high', 110), eq('bell', 210, 2, 1.2), eq('bell', 2600, 3, 1)],
      },
      {
        parts: [[upright, bassline(chords, '2-52 1--55--1|1--55-->')]],
        mix: { level: -10 },
        effects: [eq('low', 1800)],
      },
      {
        parts: beat(`
          rim    4-51  x..x..x.|..x..x..
          shaker 4-51  xoXoxoXo
          thump  4-51  o..oo..o
          brush  12-51 ..x...x.
          conga  20-36 ..o...xx|..o..o.x`),
        mix: { level: -3.5, room: 0.15 },
      },
      { parts: [[flute, [...tune, ...reply]]], mix: { level: -11, pan: 0.08, room: 0.3 } },
      {
        parts: [[grand, [...solo, ...strum(voiced(chords, tunes, 60, 79, 3), '12-20 28-44 ..x-..o-|.x-...o-', 0.7)]]],
        mix: { level: -9.5, pan: 0.3, room: 0.2 },
        effects: [eq('high', 150)],
      },
      {
        parts: [[strings, sustain(within(voiced(chords, tunes, 62, 80, 2), '12-20 36-52'), 0.5)]],
        mix: { level: -17.5, room: 0.4 },
        effects: [eq('high', 250), swell('12:-12 15:0 36:-12 39:0 51:-2')],
      },
    ];
  },
};
