/*
 * Arranges a 44-bar song from a sung tune, an instrumental solo and chord text. Verse and refrain
 * progressions are stored once and reused, and the band places them at the bars where the melodies
 * expect them. Voicings are worked out in a chain: the keyboard chords come first from the
 * melodies, and the string lines are then voiced with both in view. The rest is a list of parts
 * with their own mix and effects.
 */
import type { Score } from '../desk.ts';
import { chorus, drift, eq, swell, warmth } from '../effects.ts';
import { beat, celesta, electricBass, lead, singer, steel, strings, vowel } from '../instruments.ts';
import { bassline, harmony, melody, secondVoice, strum, sustain, voiced, within } from '../notation.ts';
import { tines } from '../voices.ts';

export const nightAquarium: Score = {
  id: 'night-aquarium',
  title: '밤의 수족관',
  artist: 'Sora Vale',
  genres: ['citypop', 'dreampop'],
  moods: ['night', 'dreamy'],
  bpm: 92,
  key: 'G major',
  language: 'ko',
  bars: 44,
  swing: 0.54,
  tempo: '0:1 41.5:1 43.5:0.86',
  tail: 3.5,
  tune: `
    4: . b4 b4 a4 . b4 a4 g4 | . a4 a4 g4 f#4 g4 f#4 -      // 폐장을 알리는 노래가 흐르고
    . g4 g4 f#4 . g4 f#4 e4 | . e4 f4 a4 c5 - b4 -          // 하나둘 우산을 펴는 사람들
    . b4 b4 a4 . b4 d5 - | d5 d5 b4 a4 g#4 - b4 -           // 우리만 아직 파란 불빛 앞에
    . c5 b4 . a4 b4 g4 . | . e4 g4 a4 - - - .               // 젖은 구두로 서 있네
    . b4 b4 b4 d5 - b4 . | . g4 a4 b4 c#5 - b4 -            // 숨을 참으면 들릴 것 같아
    . a4 a4 a4 c5 - a4 . | . f4 g4 a4 b4 - - .              // 유리 너머의 낮은 노래

    16: e5 - d5 e5 - d5 b4 . | . b4 d5 b4 a4 - - .          // 밤의 수족관, 조금만 더
    . d5 b4 a4 . f#4 a4 b4 | d5 - b4 - - - . .              // 우리를 가라앉혀 줘
    e5 - d5 c5 - . . b4 | d5 - c5 - a4 - - .                // Hold my hand, the tide is slow
    . b4 b4 d5 - b4 a4 . | . a4 c5 d5 b4 - - .              // 불이 꺼져도 너는 빛나

    32: e5 - d5 e5 - d5 b4 . | . b4 d5 e5 d5 - - .          // 밤의 수족관, 조금만 더
    . d5 b4 a4 . f#4 a4 b4 | d5 - b4 - - - . .              // 우리를 가라앉혀 줘
    e5 - d5 c5 - . . b4 | d5 - c5 - a4 - - .                // Nowhere left we have to go
    . b4 b4 a4 . b4 d5 e5 | d5 - b4 a4 b4 - d5 - | - - . .  // 물결이 우리를 기억하니까`,
  room: { seconds: 1.9, size: 0.7, top: 6000 },
  echo: { beats: 0.75, again: 0.35, top: 3500 },
  effects: [eq('bell', 480, -2, 0.8)],
  band: (tune) => {
    const verse = 'Cmaj9 | B7b13 | Em9 | Dm9 G13 | Cmaj9 | Bm7 E7b9 | Am9 | D13sus';
    // Only six bars, because the two uses end differently. The first closes with Gmaj9 and then
    // Dm9 G13, which leads back to the verse's Cmaj9 at bar 24; the second goes through Am7 D13 to
    // Gmaj9 at 39.
    const refrain = 'Cmaj9 | D13 | Bm7 | Em9 | Am9 | D9sus';
    // Two names between bar signs share one bar. The sections start at 0, 4, 12, 16, 24 and 32,
    // and the closing chords bring the total to 44, so an added chord would push all later ones
    // off the melody.
    const chords = harmony(`Cmaj9 | D13 | Bm7 E7b9 | Am9 D13 | ${verse} | Em9 | A13 | Dm9 | G13
      | ${refrain} | Gmaj9 | Dm9 G13 | ${verse} | ${refrain} | Am7 D13 | Gmaj9 | Cmaj9 | D13 | Cmaj9 D13 | Gmaj9`);
    // Eight bars over the second verse, filling 24 to 31 while the singer is silent.
    const solo = melody(`
      24: b4 d5 e5 g5 - e5 d5 b4 | a4 - b4 d#5 f#5 - - . | g5 - f#5 e5 - b4 d5 e5 | f5 - e5 d5 b4 - - .
      . e5 g5 b5 a5 g5 e5 - | f#5 - d5 b4 g#4 b4 d5 f5 | e5 - c5 b4 c5 - e5 g5 | a5 - g5 e5 d5 - - .`);
    const tunes = [...tune, ...solo];
    // Kept in a variable because it is used twice: strummed by the tines, and sustained as an
    // input to the guide lines below.
    const keys = voiced(chords, tunes, 54, 76);
    // Needs keys first. Since the held keyboard notes count among the lines given to voiced,
    // changing the range of keys can change the string part as well.
    const guides = voiced(chords, [...tunes, ...sustain(keys)], 62, 82, 2);
    // The drums leave bar 42 empty while the tempo is falling, then mark bar 43 once. The three
    // bass rows cover bars 0 to 43 with no gap or overlap, so a range moved in one row needs its
    // neighbour moved too. The strings start at bar 12 from -14 and reach 0 at 15.5, just before
    // the refrain.
    return [
      {
        parts: beat(`
          kick   4-12 14-42  x.....x.x.....x.|x.....x.x..x....
          kick   12-14       x.......x.......
          kick   43          x
          snare  3 15        ..........x.xoxX
          snare  4-12 16-42  ....X.......X...|....X.......X..o
          snare  14          ............X...
          rim    12-14       ....x.......x...
          clap   16-24 32-40 ....x.......x...
          hat    4-12        x.x.x.x.x.x.x.x.
          hat    12-42       xoxoxoxoxoxoxoxo
          open   16-24 32-40 ..............x.
          crash  16 32       x
          crash  24 43       o`),
        mix: { level: -2, room: 0.12 },
        effects: [warmth(1.4)],
      },
      {
        parts: [
          [
            electricBass,
            bassline(
              chords,
              `
          0-4 12-14   1-------|1-----5-
          4-12 24-32  1--1..8.1-.5..>-|1--1..8.1-5-8.>-
          14-24 32-44 1--1.18.1--5.8>-|1--1.18.1.55.8>-`,
            ),
          ],
        ],
        mix: { level: -8 },
        effects: [eq('low', 2400), warmth(1.8)],
      },
      {
        parts: [[tines, strum(keys, '0-43 x--.x--x|.x--x-.x\n 43 x')]],
        mix: { level: -6.5, pan: -0.15, room: 0.18 },
        effects: [eq('high', 200), warmth(1.5), chorus(0.45), drift(0.2, 1.5)],
      },
      {
        parts: [[steel, strum(voiced(chords, tunes, 62, 81, 3), '8-12 16-43 ..x...x...x.o.x.\n 43 o')]],
        mix: { level: -15, pan: 0.5, room: 0.1, roll: 0.004 },
        effects: [eq('high', 500), chorus(0.3)],
      },
      {
        parts: [[strings, sustain(within(guides, '12-24 32-44'))]],
        mix: { level: -19, room: 0.4 },
        effects: [eq('high', 300), swell('12:-14 15.5:0')],
      },
      {
        parts: [
          [singer, tune],
          [singer, secondVoice(within(tune, '32-41'), chords)],
        ],
        mix: { level: -16, room: 0.28, echo: 0.14 },
        effects: vowel,
      },
      { parts: [[lead, solo]], mix: { level: -14, pan: 0.1, room: 0.3, echo: 0.25 } },
      {
        parts: [[celesta, strum(voiced(chords, tunes, 72, 90, 3), '0-4 40-44 3.2.1.2.')]],
        mix: { level: -8, pan: 0.3, room: 0.5, echo: 0.3 },
      },
    ];
  },
};
