// The instruments that the scores play.

import type { Part } from './desk.ts';
import { eq } from './effects.ts';
import { FORCE, type Note, rhythms } from './notation.ts';
import { SQUARE, Wave } from './sound.ts';
import { bell, drum, piano, plucked, synth } from './voices.ts';

/**
 * Each wave is given by the strength of its n-th harmonic, here 1, 1/2, 1/3 and so on. The
 * formulas serve n from 1 up, since 1/0 is infinite. All waves must stand above the instruments,
 * which take them as arguments while the module loads. Four instruments share this one, so a
 * change here is heard in each of them.
 */
const SAW = new Wave((n) => 1 / n);
/**
 * The series of a pulse that is high for a quarter of its period: about 0.71, 0.5 and 0.24, then
 * nothing at 4 and every multiple of it, with negative signs from 5 to 7.
 */
const PULSE = new Wave((n) => Math.sin((n * Math.PI) / 4) / n);
/**
 * Odd harmonics only, with alternating signs: 1, 0, -1/9, 0, 1/25. The remainder by 4 picks the
 * sign; in a sum of sines, that change of sign keeps the flanks straight.
 */
const TRIANGLE = new Wave((n) => (n % 2 ? (n % 4 === 1 ? 1 : -1) / n ** 2 : 0));
const ROUND = new Wave((n) => n ** -2.2);
/**
 * Falls off faster than SAW and slower than ROUND: the tenth harmonic has 0.045 here, against 0.1
 * and 0.006.
 */
const SUNG = new Wave((n) => n ** -1.35, 0.02);
/**
 * The cosine scales 1/n by a factor between 0.5 and 1 that peaks at nearly every third harmonic.
 * The first three come to about 0.62, 0.31 and 0.33, so the third is stronger than the second.
 */
const BOWED = new Wave((n) => (n < 60 ? (0.75 + 0.25 * Math.cos(n * 2.1)) / n : 0), 0.07);
/**
 * The power rises while the exponential falls, so the first two harmonics are about equal, near
 * 0.79, and the third drops to 0.72. At 26, where the series is cut, less than 0.01 would be left.
 */
const BRASS = new Wave((n) => (n < 26 ? n ** 0.35 * Math.exp(-n / 4.2) : 0));
/**
 * The table is indexed by n, hence the 0 in front. From 8 on the formula takes over, starting at
 * 0.125. It has to be ?? and not ||, which would also replace the 0 at n = 0, by 8/0.
 */
const REED = new Wave((n) => (n < 20 ? ([0, 1, 0.62, 0.6, 0.34, 0.34, 0.2, 0.17][n] ?? 8 / n ** 2) : 0), 0.05);
/**
 * Nothing sounds above the sixth harmonic: for pitch 81, 880 hertz, that is 5280 hertz.
 */
const FLUTE = new Wave((n) => [0, 1, 0.32, 0.12, 0.05, 0.02, 0.01][n] ?? 0);
const ORGAN = new Wave((n) => [0, 0.9, 0.7, 0.5, 0.28, 0, 0.12, 0, 0.16][n] ?? 0);

/**
 * The desk runs only the effects that a track lists, so a score has to name `vowel` itself. With
 * each tone comes a pitch `from`: for a 67 after a 64 it is 64 if the two notes touch, and 66.6
 * after a rest.
 */
export const singer = synth({
  wave: SUNG,
  envelope: { attack: 0.035, release: 0.2 },
  filter: { cutoff: 3000, follow: 0.3, bite: 0.5 },
  vibrato: [17, 5.2, 0.28],
  breath: 0.03,
  slide: 0.06,
});
/** The resonances of an open mouth, for `singer`. */
export const vowel = [eq('bell', 680, 4, 1.4), eq('bell', 1150, 4, 2), eq('bell', 2700, 7, 1.6), eq('high', 180)];

export const flute = synth({
  wave: FLUTE,
  envelope: { attack: 0.05, release: 0.16 },
  filter: { cutoff: 5200, follow: 0.3 },
  vibrato: [13, 4.9, 0.28],
  breath: 0.035,
  slide: 0.03,
});
export const trumpet = synth({
  wave: BRASS,
  envelope: { attack: 0.045, release: 0.16 },
  filter: { cutoff: 2600, follow: 0.3, bite: -0.9, time: 0.12 },
  vibrato: [14, 5.1, 0.35],
  breath: 0.02,
  slide: 0.05,
});
export const cello = synth({
  wave: BOWED,
  envelope: { attack: 0.11, release: 0.28 },
  filter: { cutoff: 2100, follow: 0.35, bite: -0.6, time: 0.3 },
  vibrato: [15, 5.2, 0.22],
  breath: 0.03,
  slide: 0.07,
});
/**
 * Shares BOWED with `cello`, so reshaping that wave changes both.
 */
export const strings = synth({
  wave: BOWED,
  envelope: { attack: 0.26, release: 0.5 },
  ensemble: { players: 5, detune: 7, width: 0.75 },
  filter: { cutoff: 2600, follow: 0.35, bite: -0.5, time: 0.5 },
  vibrato: [9, 5.3, 0.25],
  breath: 0.02,
});
/** The body of a violin or a cello, for `strings` and `cello` when they lead. */
export const wood = [eq('bell', 290, 2, 2), eq('bell', 1300, -4, 0.8), eq('bell', 2700, 2, 1.5), eq('low', 7500)];

export const pad = synth({
  wave: SAW,
  envelope: { attack: 0.7, release: 1.6 },
  ensemble: { players: 5, detune: 9, width: 0.8 },
  filter: { cutoff: 1100, follow: 0.4 },
});
export const accordion = synth({
  wave: REED,
  envelope: { attack: 0.05, release: 0.09 },
  ensemble: { players: 2, detune: 7, width: 0.35 },
  filter: { cutoff: 3000, follow: 0.2 },
});
export const organ = synth({
  wave: ORGAN,
  envelope: { attack: 0.012, release: 0.07 },
  ensemble: { players: 2, detune: 2, width: 0.4 },
  vibrato: [7, 5.9, 0],
});
export const lead = synth({
  wave: SAW,
  envelope: { attack: 0.012, release: 0.24 },
  ensemble: { players: 3, detune: 7, width: 0.4 },
  filter: { cutoff: 2500, bite: 1, time: 0.35, resonance: 1.1 },
  vibrato: [12, 5.6, 0.35],
  slide: 0.07,
});
export const brightStrings = synth({
  wave: SAW,
  envelope: { attack: 0.05, release: 0.4 },
  ensemble: { players: 5, detune: 10, width: 0.8 },
  filter: { cutoff: 2600, follow: 0.4 },
});
export const sequencer = synth({
  wave: PULSE,
  envelope: { attack: 0.003, decay: 0.28, sustain: 0.1, release: 0.12 },
  ensemble: { players: 2, detune: 5, width: 0.5 },
  filter: { cutoff: 1300, bite: 1.8, time: 0.12 },
});
export const growl = synth({
  wave: SAW,
  envelope: { attack: 0.004, decay: 0.5, sustain: 0.7, release: 0.07 },
  ensemble: { players: 2, detune: 4 },
  filter: { cutoff: 420, follow: 0.6, bite: 1.7, time: 0.14, resonance: 1.3 },
  below: 0.35,
});
export const sub = synth({
  wave: ROUND,
  envelope: { attack: 0.008, decay: 0.6, sustain: 0.75, release: 0.09 },
  filter: { cutoff: 700 },
});
export const drone = synth({
  wave: ROUND,
  envelope: { attack: 0.9, release: 1.4 },
  filter: { cutoff: 500 },
});
export const chipLead = synth({
  wave: PULSE,
  envelope: { attack: 0.002, decay: 0.35, sustain: 0.6, release: 0.04 },
  filter: { cutoff: 9000 },
  vibrato: [14, 6, 0.12],
});
export const chipSoft = synth({
  wave: SQUARE,
  envelope: { attack: 0.002, decay: 0.2, sustain: 0.35, release: 0.03 },
  filter: { cutoff: 6000 },
});
/**
 * Has no filter: the wave itself is dull enough, with its ninth harmonic down to 1/81.
 */
export const chipBass = synth({
  wave: TRIANGLE,
  envelope: { attack: 0.003, decay: 0.3, sustain: 0.75, release: 0.03 },
});

/**
 * Voices are built once, when the module loads, and shared by all scores. Tone, sample rate and
 * random numbers arrive with each call, so nothing here may assume a certain rate.
 */
export const grand = piano();
export const feltPiano = piano(1.9);

export const nylon = plucked({ rings: 3.2, bright: 0.28 });
export const steel = plucked({ rings: 4.5, bright: 0.62 });
export const harp = plucked({ rings: 4, bright: 0.35, release: 1.2 });
export const upright = plucked({ rings: 1.9, bright: 0.12, release: 0.1 });
export const electricBass = plucked({ rings: 3.2, bright: 0.3, release: 0.07 });

export const vibes = bell({ ratio: 4, depth: 0.9, glitter: 0.25, rings: 4.5 });
export const glass = bell({ ratio: 3.5, depth: 1.3, glitter: 1.6, rings: 6, attack: 0.004, release: 2 });
export const celesta = bell({ ratio: 5, depth: 1, glitter: 0.3, rings: 2.2, release: 0.8 });

/**
 * The keys are the names that rhythm texts use, so renaming one breaks the scores that play it.
 * The cast in `beat` keeps the compiler from noticing: an unknown name yields undefined, which
 * fails only when the desk calls it as a voice. Every stroke comes with pitch 60, so what tells
 * the drums apart has to stand here.
 */
const kit = {
  kick: drum({ skin: [[210, 47, 0.06, 0.42, 1]], air: [[2500, 9000, 0, 0.01, 0.35]] }),
  thump: drum({ skin: [[130, 52, 0.07, 0.3, 0.9]], air: [[900, 3500, 0, 0.012, 0.25]] }),
  boom: drum({ skin: [[88, 55, 0.12, 1.1, 1]], air: [[150, 900, 0.004, 0.12, 0.3]] }),
  snare: drum({
    skin: [
      [230, 178, 0.03, 0.14, 0.5],
      [360, 320, 0.02, 0.08, 0.25],
    ],
    air: [
      [1100, 9500, 0, 0.2, 0.55],
      [4000, 12000, 0, 0.05, 0.3],
    ],
  }),
  dusty: drum({ skin: [[215, 172, 0.03, 0.12, 0.55]], air: [[700, 5200, 0, 0.16, 0.6]] }),
  rim: drum({
    skin: [
      [1750, 1680, 0.01, 0.045, 0.4],
      [820, 790, 0.01, 0.05, 0.4],
    ],
    air: [[1800, 8000, 0, 0.012, 0.4]],
    pan: 0.2,
  }),
  clap: drum({
    air: [
      [900, 7000, 0, 0.016, 0.7],
      [900, 7000, 0, 0.016, 0.6, 0.011],
      [900, 7500, 0, 0.2, 0.65, 0.022],
    ],
  }),
  hat: drum({ metal: [[7600, 0.06, 0.55]], air: [[7000, 12000, 0, 0.05, 0.35]], pan: 0.25 }),
  open: drum({ metal: [[6800, 0.34, 0.5]], air: [[6500, 12000, 0, 0.3, 0.28]], pan: 0.25 }),
  ride: drum({
    skin: [[3150, 3150, 1, 0.12, 0.05]],
    air: [[5500, 12000, 0, 0.5, 0.22]],
    metal: [[5200, 0.4, 0.2]],
    pan: -0.3,
  }),
  crash: drum({ metal: [[3600, 1.6, 0.25]], air: [[3500, 12000, 0.004, 2.4, 0.4]], pan: -0.2 }),
  shaker: drum({ air: [[4800, 9500, 0.03, 0.09, 0.6]], pan: -0.35 }),
  brush: drum({ air: [[1800, 8000, 0.04, 0.2, 0.5]], pan: 0.1 }),
  conga: drum({ skin: [[260, 205, 0.03, 0.22, 0.7]], air: [[900, 4000, 0, 0.02, 0.25]], pan: 0.35 }),
  tom: drum({ skin: [[190, 105, 0.09, 0.4, 0.8]], air: [[600, 4000, 0, 0.05, 0.2]], pan: -0.2 }),
};

/** Drum parts, each line for one instrument of the kit: "kick 4-12 x...x...". */
export const beat = (text: string): Part[] =>
  rhythms(text, [0, 0]).map(({ name, steps: strokes }) => [
    kit[name as keyof typeof kit],
    strokes.map(({ at, length, mark }) => ({ at, length, pitch: 60, velocity: FORCE[mark] })),
  ]);

/**
 * Finds the kick by identity, which works because `beat` puts the very function from `kit` into
 * each part; `thump` and `boom` don't count. Two kick lines of 4 and 2 strokes give 6 notes, line
 * after line and not in order of time, which `duck` sorts out. Without a kick the list is empty
 * and `duck` changes nothing.
 */
export const kicksOf = (drums: Part[]): Note[] => drums.flatMap(([voice, notes]) => (voice === kit.kick ? notes : []));
