/*
 * Writes out an 80-bar waltz with three beats to the bar. An accordion carries the sung tune, a
 * flute has its own dance melody between and after the stanzas, and other instruments double or
 * support them. Chords are voiced against those two melodies, and one shared voicing feeds both
 * guitars. Patterns are one or two bars long and written in threes or sixes to fit the metre.
 */
import type { Score } from '../desk.ts';
import { eq, swell } from '../effects.ts';
import { accordion, beat, celesta, cello, flute, steel, upright } from '../instruments.ts';
import { bassline, harmony, melody, softer, strum, sustain, transposed, voiced, within } from '../notation.ts';

/**
 * In rows such as b4 < c5 b4 c5, the note before the sign takes no bar of its own, so the row
 * still counts as four. The row before it ends with a rest, which leaves room for that pickup.
 */
export const sonntag: Score = {
  id: 'sonntag-im-park',
  title: 'Sonntag im Park',
  artist: 'Kleine Fähre',
  genres: ['folk', 'waltz'],
  moods: ['cheerful', 'sunny'],
  bpm: 150,
  key: 'G major',
  language: 'de',
  bars: 80,
  beats: 3,
  tempo: '0:1 73:1 79:0.76',
  tail: 3.5,
  tune: `
    8: b4 a4 b4 | d5 b4 g4 | c5 b4 a4 | b4 - .        // Sonntag im Park, und der Himmel hat Zeit
    b4 < c5 b4 c5 | e5 d5 b4 | a4 - - | . . .         // Ein Hund trägt den Sommer im Maul
    a4 < b4 a4 b4 | d5 b4 g4 | e5 d5 b4 | c5 - .      // Wir haben die Jacken den Bäumen geliehn
    c5 < b4 a4 g4 | f#4 g4 a4 | g4 - - | - . .        // Und sind bis zum Abend zu faul

    e5 d5 e5 | g5 e5 c5 | d5 c5 b4 | a4 - .           // Dreh dich noch einmal, die Enten sehn zu
    b4 < c5 b4 c5 | e5 d5 c5 | b4 - - | . . .         // Der Kiosk spielt Walzer aus Blech
    b4 < e5 d5 e5 | g5 f#5 e5 | d5 b4 g4 | a4 - .     // Und klopft auch der Montag schon leis an die Tür
    a4 < b4 c5 d5 | c5 b4 a4 | g4 - - | - . .         // Heut hat er bei uns eben Pech

    56: b4 a4 b4 | d5 b4 g4 | c5 b4 a4 | b4 - .       // Sonntag im Park, und der Himmel hat Zeit
    b4 < c5 b4 c5 | e5 d5 b4 | a4 - - | . . .         // Die Schatten gehn barfuß nach Haus
    a4 < b4 a4 b4 | d5 b4 g4 | e5 d5 b4 | c5 - .      // Wir holen die Jacken vom untersten Ast
    c5 < b4 c5 d5 | c5 b4 a4 | g4 - - | - . .         // Und machen das Abendrot aus`,
  room: { seconds: 1.2, size: 0.5, top: 6000 },
  effects: [
    eq('bell', 800, -2.5, 0.6),
    eq('low shelf', 160, 1.5),
    swell('0:-2 23.5:-2.5 24:0 39.5:0 40:-1 55.5:1 56:-1.5 71:0.5 79:-2'),
  ],
  band: (tune) => {
    const verse = 'G | G/B | D7 | G | C | G/B | Am7 | D7 | G | G/B | C | Am7 | G/D | D7 | G | G';
    // Sixteen-bar sections start at 8, 24, 40 and 56 after an 8-bar opening, and 8 closing bars
    // make 80. The closing reuses the start of the section at 24 but stays on G in its fourth bar.
    const chords = harmony(`G | Em7 | Am7 | D7 | G | Em7 | Am7 | D7 | ${verse}
      | C | C/E | G | D/F# | Am7 | D9 | G | G/B | C | Em7 | G/B | Am7 | G/D | D7 | G | G
      | ${verse} | ${verse} | C | C/E | G | G | Am7 | D7 | G | G`);
    const intro = melody('4: d5 - b4 | g4 - b4 | c5 b4 a4 | d5 - .');
    // Sixteen bars over the verse chords while the tune rests, then the closing eight from 72. A
    // joined pair such as f#5_g5 shares one beat.
    const dance = melody(`
      40: g5 - f#5_g5 | b5 - g5 | f#5 e5 d5 | b4 - d5 | e5 - d5_e5 | g5 - d5 | c5 b4 a4 | d5 - .
      g5 - f#5_g5 | b5 - g5 | e5 g5 c6 | b5 a5 e5 | d5 g5 b5 | a5 f#5 d5 | g5 - - | - . .
      72: e5 d5 e5 | g5 e5 c5 | d5 c5 b4 | g4 - - | c5 b4 c5 | a4 d5 f#5 | g5 - - | -`);
    // A lower line for the tune's second stanza, often a third beneath it: bar 24 has c5 b4 c5
    // under e5 d5 e5.
    const second = melody(`
      24: c5 b4 c5 | e5 c5 g4 | b4 a4 g4 | f#4 - . | a4 g4 a4 | c5 b4 a4 | g4 - - | .
      c5 b4 c5 | e5 d5 b4 | b4 g4 d4 | e4 - . | g4 a4 b4 | a4 g4 f#4 | d4 - - | .`);
    const tunes = [...tune, ...dance];
    // Computed once so that the two guitars, placed left and right, pick from the same notes in
    // different rhythms.
    const frets = voiced(chords, tunes, 55, 74, 3);
    // The cello line is voiced between 62 and 74 and then moved down 12, so it sounds between 50
    // and 62. Changing only the voicing range shifts the result by the same amount. The celesta
    // doubles the second stanza an octave higher.
    return [
      {
        parts: [[steel, strum(frets, '1.2.32|1.3.23')]],
        mix: { level: -12.5, pan: -0.45, room: 0.12 },
        effects: [eq('high', 130), eq('high shelf', 3000, 2)],
      },
      {
        parts: [[steel, strum(frets, '16-79 ..x.x.\n 79 x', 0.8)]],
        mix: { level: -16.5, pan: 0.5, room: 0.12, roll: 0.01 },
        effects: [eq('high', 250)],
      },
      { parts: [[upright, bassline(chords, '4-80 1--|5--')]], mix: { level: -7.5 }, effects: [eq('low', 1600)] },
      {
        parts: beat(`
          thump  24-79 x.....
          brush  8-79  ..x.x.
          shaker 24-79 .oxoxo`),
        mix: { level: -3.5, room: 0.15 },
      },
      {
        parts: [
          [accordion, [...softer(intro, 0.8), ...tune]],
          [accordion, softer(second, 0.55)],
        ],
        mix: { level: -12.5, pan: -0.1, room: 0.2 },
        effects: [eq('bell', 900, -2, 0.8)],
      },
      {
        parts: [[accordion, sustain(within(voiced(chords, tunes, 55, 72, 2), '24-80'), 0.4)]],
        mix: { level: -22, pan: 0.3, room: 0.2 },
        effects: [eq('low', 2200)],
      },
      {
        parts: [
          [flute, dance],
          [celesta, transposed(within(tune, '24-40'), 12, 0.5)],
        ],
        mix: { level: -13, pan: 0.25, room: 0.25 },
      },
      {
        parts: [[cello, transposed(sustain(within(voiced(chords, tunes, 62, 74, 1), '40-80')), -12)]],
        mix: { level: -17, pan: -0.25, room: 0.3 },
        effects: [eq('low', 3500)],
      },
    ];
  },
};
