/*
 * Describes a 76-bar song as data plus a band function that turns its melody into mixed instrument
 * parts. Chords and an extra hook are written as text, then combined with the sung tune so that
 * helpers can derive bass, chord and pad notes. Bars count from 0 and range ends are exclusive, so
 * the layers line up only while their bar numbers agree.
 */
import type { Score } from '../desk.ts';
import { chorus, duck, eq, sweep, warmth } from '../effects.ts';
import { beat, celesta, growl, kicksOf, lead, pad, singer, sub, vowel } from '../instruments.ts';
import { bassline, harmony, melody, secondVoice, strum, sustain, voiced, within } from '../notation.ts';
import { tines } from '../voices.ts';

export const lastTrain: Score = {
  id: 'last-train',
  title: '終電まで',
  artist: '青猫電報',
  genres: ['drumandbass', 'jpop'],
  moods: ['night', 'restless'],
  bpm: 172,
  key: 'F minor',
  language: 'ja',
  bars: 76,
  tail: 3.5,
  tune: `
    8: ab4 ab4 g4 ab4 | c5 - ab4 . | bb4 ab4 bb4 db5 | bb4 - - .           // 終電まで あと五分
    g4 g4 g4 f4 | eb4 f4 g4 . | ab4 ab4 g4 f4 | g4 - - .                   // 改札の灯が 海みたい
    ab4 ab4 c5 c5 | eb5 c5 ab4 . | . bb4 bb4 ab4 | bb4 c5 db5 .            // 帰りたくない 言えないまま
    c5 bb4 g4 g4 | bb4 - g4 . | ab4 g4 f4 eb4 | f4 - - .                   // 青い窓が 流れてく

    eb5 c5 eb5 . | eb5 c5 eb5 . | f5 eb5 db5 . | bb4 db5 eb5 db5           // 走れ 走れ 夜の真ん中
    c5 c5 bb4 c5 | eb5 - c5 . | ab4 bb4 c5 . | g4 ab4 f4 .                 // 名前のない星をひとつ
    eb5 c5 eb5 f5 | eb5 - c5 . | db5 db5 eb5 . | f5 eb5 bb4 .              // 握ったまま 次の駅へ
    c5 eb5 g5 . | f5 eb5 c5 . | eb5 c5 ab4 . | g4 ab4 f4 .                 // 君と僕の 影が伸びる

    56: eb5 c5 eb5 . | eb5 c5 eb5 . | f5 eb5 db5 . | bb4 db5 eb5 db5       // 走れ 走れ 夜の真ん中
    c5 c5 bb4 c5 | eb5 - c5 . | ab4 bb4 c5 . | g4 ab4 f4 .                 // 名前のない星をひとつ
    eb5 c5 eb5 f5 | eb5 - c5 . | db5 db5 eb5 . | f5 eb5 bb4 .              // 握ったまま 次の駅へ
    c5 eb5 g5 . | f5 eb5 c5 . | eb5 f5 g5 . | f5 eb5 f5 - | - - . .        // 君と僕の 影が伸びる`,
  room: { seconds: 2.2, size: 0.8, top: 6000 },
  echo: { beats: 1.5, again: 0.4, top: 3500 },
  effects: [eq('bell', 520, -2, 0.8), eq('high shelf', 10000, -2)],
  band: (tune) => {
    const cycle = 'Dbmaj9 | Dbmaj9 | Eb9sus | Eb9sus | Cm7 | Cm7 | Fm9 | Fm9';
    // Nine cycles of 8 bars give 72, and the four added chords make 76, equal to bars. The
    // sections at 24, 48 and 56 start on multiples of 8 and so meet the first Dbmaj9 of a cycle.
    const chords = harmony(`${Array(9).fill(cycle).join(' | ')} | Dbmaj9 | Dbmaj9 | Fm9 | Fm9`);
    const hook = melody(`
      48: c5_eb5 f5 ab5 - | g5 eb5 c5 . | bb4_db5 eb5 f5 - | eb5 db5 bb4 .
      c5_eb5 g5 bb5 - | g5 f5 eb5 . | ab5 g5 f5 eb5 | f5 - - .`);
    // The hook fills bars 48 to 55, where the tune is silent, so the joined list never carries two
    // melodies at once.
    const tunes = [...tune, ...hook];
    // The main snare range skips bar 23 so that the fill replaces the beat there instead of
    // sounding on top of it.
    const drums = beat(`
      kick  8-40 48-72        x.........x.....|x.........x..x..
      kick  75                x
      snare 8-23 24-40 48-72  ....X..o.o..X...|....X..o.o..X..o
      snare 23                ....X..o..x.xoxX
      snare 47                o.o.o.o.oooxxxxX
      hat   4-24 44-48        x.x.x.x.x.x.x.x.
      hat   24-40 48-72       xoxoxoxoxoxoxoxo
      ride  24-40 56-72       x...x...x...x...
      crash 24 48 56 72       x
      crash 8 40 75           o`);
    // Built from the list that is also played, so moving a kick moves the dip in the bass and pad
    // with it.
    const stay = duck(kicksOf(drums), 0.35, 0.18);
    // The sub stops at bar 24, where the growl takes over. The second voice runs to 73, not 72,
    // because the tune's last note is still held in bar 72.
    return [
      { parts: drums, mix: { level: -3, room: 0.08 }, effects: [warmth(1.5)] },
      {
        parts: [
          [sub, bassline(chords, '8-24 1-------1---5---', 29)],
          [growl, bassline(chords, '24-40 48-74 75 1-----1.8---5-7.', 29)],
        ],
        mix: { level: -9.5 },
        effects: [stay, warmth(1.6)],
      },
      {
        parts: [[tines, strum(voiced(chords, tunes, 55, 75), '0-75 x-----x-----x---|....x-----x-----\n 75 x')]],
        mix: { level: -9.5, room: 0.3, echo: 0.2 },
        effects: [eq('high', 200), chorus(0.4), sweep('0:3 8:5.5 24:7')],
      },
      {
        parts: [[pad, sustain(voiced(chords, tunes, 58, 80))]],
        mix: { level: -21.5, room: 0.4 },
        effects: [eq('high', 250), stay, sweep('0:2.6 8:4 24:5.4 40:3 48:5.4 76:3')],
      },
      {
        parts: [
          [singer, tune],
          [singer, secondVoice(within(tune, '32-40 56-73'), chords)],
        ],
        mix: { level: -16.5, room: 0.28, echo: 0.18 },
        effects: vowel,
      },
      { parts: [[lead, hook]], mix: { level: -14, room: 0.4, echo: 0.35 } },
      {
        parts: [[celesta, strum(voiced(chords, tunes, 72, 92), '0-8 40-48 72-76 1-2-3-4-3-2-1-2-')]],
        mix: { level: -12.5, pan: 0.25, room: 0.45, echo: 0.35 },
      },
    ];
  },
};
