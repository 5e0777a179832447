/*
 * Describes a ballad of 35 bars as data, plus a `band` function that turns its tune into
 * instrument tracks. `band` reads the chords first, adds fills and a counter-melody, and gives all
 * of these melodies to `voiced`, so that the accompaniment is chosen around them. Chords, patterns
 * and swells are tied to the tune by bar numbers alone, so inserting a bar means moving every
 * later number.
 */
import type { Score } from '../desk.ts';
import { eq, swell } from '../effects.ts';
import { cello, grand, strings, wood } from '../instruments.ts';
import { bassline, harmony, melody, pedalled, secondVoice, strum, sustain, voiced, within } from '../notation.ts';

/**
 * Tune lines without a number follow on, so the first eight fill bars 4 to 19 and "24:" jumps over
 * the interlude. The last line has three bars: its final eb5 starts at 31.5 and is held through
 * two quarter-bar cells of bar 32, until 32.5.
 */
export const cloudStop: Score = {
  id: 'cloud-stop',
  title: '구름 위의 정류장',
  artist: '여름정류장',
  genres: ['ballad', 'piano'],
  moods: ['tender', 'nostalgic'],
  bpm: 72,
  key: 'Eb major',
  language: 'ko',
  bars: 35,
  tempo: '0:0.94 4:1 12:1.02 20:1.02 23:0.96 24:0.98 31:1 32.7:0.88 34.2:0.74',
  tail: 4.5,
  tune: `
    4: . g4 ab4 bb4 - eb5 - . | d5 - c5 bb4 - f4 - .           // 구름 위의 정류장에
    . eb5 d5 c5 - g4 c5 . | bb4 - g4 - eb4 - - .               // 여름이 앉아 있어요
    . c5 c5 eb5 - d5 c5 . | bb4 - ab4 - g4 - - .               // 표 한 장 없는 우리를
    . ab4 ab4 c5 - bb4 ab4 . | eb5 - f5 - d5 - - .             // 바람이 태워 준대요

    eb5 - eb5 d5 eb5 - g5 . | f5 - eb5 - d5 - - .              // 천천히 와도 괜찮아
    . d5 d5 d5 f5 - d5 . | . eb5 d5 c5 - bb4 g4 -              // 다음 버스는 노을이니까
    . c5 c5 c5 eb5 - c5 . | . d5 eb5 f5 - d5 - .               // 손을 흔들면 보일 거야
    . c5 c5 eb5 d5 - f5 eb5 | g4 - bb4 - eb5 - - .             // 우리가 두고 온 여름날

    24: . g4 ab4 bb4 - eb5 - . | d5 - c5 bb4 - f4 - .          // 구름 위의 정류장에
    . eb5 d5 c5 - g4 - . | . bb4 ab4 bb4 - g4 - .              // 아직 불이 켜져 있어
    eb5 - eb5 d5 eb5 - g5 . | f5 - eb5 - d5 - - .              // 천천히 와도 괜찮아
    . c5 c5 eb5 d5 - f5 eb5 | g4 - bb4 - eb5 - - - | - - . .   // 우리가 두고 온 여름날`,
  room: { seconds: 2.6, size: 0.9, top: 5500 },
  effects: [eq('bell', 520, -2, 0.7), eq('bell', 1500, -3, 0.6), eq('low shelf', 130, 2.5), eq('high shelf', 3500, 2)],
  band: (tune) => {
    // The rows hold 4, 8, 8, 4 and 11 bars, together the 35 of `bars`. Two symbols in one bar get
    // half of it each.
    const chords = harmony(`Abmaj7 | Eb/G | Fm7 | Bbsus4 Bb7
      | Ebadd9 | Bb/D | Cm7 | Eb/Bb | Abmaj7 | Eb/G | Fm7 | Bbsus4 Bb7
      | Abmaj7 | Bb | Gm7 | Cm7 | Fm7 | Bb7 | Abmaj7 Bb7 | Ebadd9
      | Abmaj7 | Gm7 | Fm7 | Bbsus4 Bb7
      | Ebadd9 | Bb/D | Cm7 | Eb/Bb | Abmaj7 | Bb | Abmaj7 Bb7 | Ebadd9 | Abmaj7 | Eb/G | Ebadd9`);
    // These play where the tune is silent: bars 0 to 3, 20 to 23, and from 32.75, just after its
    // last note ends at 32.5.
    const fills = melody(`
      0: . c5 eb5 g5 - bb5 g5 - | eb5 - - bb4 - g4 - . | . ab4 c5 eb5 - g5 eb5 - | f5 - - eb5 d5 - - .
      20: . g5 eb5 c5 bb4 - c5 eb5 | d5 - f5 d5 bb4 - - . | . eb5 c5 ab4 g4 - ab4 c5 | bb4 - eb5 - d5 - f5 -
      32: . . . . . . c5 eb5 | . g5 - eb5 - bb4 - g4 | eb5`);
    const counter = melody(`
      12: c4 - eb4 - | d4 - bb3 . | bb3 - d4 - | eb4 - g4 . | ab4 - g4 f4 | f4 - ab4 . | g4 eb4 f4 ab4 | g4 - - .
      28: c4 - eb4 - | d4 - bb3 . | g4 eb4 f4 ab4 | g4 - - .`);
    const tunes = [...tune, ...fills, ...counter];
    // With three voices only the first three tones of a chord are used: Abmaj7 gives C, G and Eb,
    // and its root is left to the bass line.
    const left = voiced(chords, tunes, 46, 65, 3);
    // The spans cover bars 0 to 34 once, without gap or overlap. Both digit patterns open with a
    // rest because the bass note stands there, and the busier one runs exactly where `counter`
    // plays.
    const broken = strum(left, '0-12 20-28 32-34 .1.2.3.2\n 12-20 28-32 .1232321\n 34 o', 0.9);
    // Pedalling stretches a chord tone to the end of its chord: a broken note at 0.125 rings for
    // 0.875 bars. The second voice for eb5 (75) over Abmaj7 tries 72, a C, and keeps it. The
    // string chords are voiced before `within` cuts them, so at bar 26 they still lead on from bar
    // 25.
    return [
      {
        parts: [
          [grand, pedalled(broken, chords)],
          [grand, bassline(chords, '1-------', 32, 0.62)],
        ],
        mix: { level: -7.5, room: 0.2, loose: 0.012, roll: 0.02 },
      },
      {
        parts: [
          [grand, pedalled([...tune, ...fills], chords)],
          [grand, secondVoice(within(tune, '12-20 28-32'), chords)],
        ],
        mix: { level: -8, room: 0.22, loose: 0.012 },
        effects: [eq('high shelf', 2500, 2)],
      },
      {
        parts: [[strings, sustain(within(voiced(chords, tunes, 58, 79, 3), '12-20 26-35'), 0.55)]],
        mix: { level: -16.5, room: 0.45 },
        effects: [...wood, eq('high', 200), swell('12:-20 14:-3 18:0 20:-6 26:-20 28.5:0 32:0 34.5:-8')],
      },
      {
        parts: [[cello, counter]],
        mix: { level: -18, pan: -0.3, room: 0.4 },
        effects: [...wood, swell('12:-12 13.5:0')],
      },
    ];
  },
};
