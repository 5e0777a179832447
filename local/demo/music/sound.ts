// Oscillators, filters and envelopes.

import { cubed, TAU } from './basics.ts';

export const CYCLE = 2048;
const SINE = Float32Array.from({ length: CYCLE + 1 }, (_, i) => Math.sin((TAU * i) / CYCLE));

/** One cycle of a wave, in versions from many harmonics to one, so that no pitch folds back at the top. */
export class Wave {
  private readonly versions: { harmonics: number; table: Float32Array }[] = [];

  /** `scatter` sets the harmonics apart in time, which takes away the buzz of a bare synthesiser. */
  constructor(strength: (harmonic: number) => number, scatter = 0) {
    let power = 0;
    for (let n = 1; n <= 24; n++) power += strength(n) ** 2;
    const sum = new Float32Array(CYCLE + 1);
    let filled = 0;
    for (let harmonics = 1; harmonics < CYCLE / 3; harmonics = Math.ceil(harmonics * 1.3)) {
      for (let n = filled + 1; n <= harmonics; n++) {
        const level = strength(n) / Math.sqrt(power);
        const shift = Math.round(scatter * n * n * CYCLE);
        for (let i = 0; i <= CYCLE && level; i++) sum[i] += level * SINE[(n * i + shift) % CYCLE];
      }
      filled = harmonics;
      this.versions.unshift({ harmonics, table: sum.slice() });
    }
  }

  at(frequency: number, rate: number): Float32Array {
    const room = (0.46 * rate) / frequency;
    return (this.versions.find(({ harmonics }) => harmonics <= room) ?? this.versions[this.versions.length - 1]).table;
  }
}

/** Sine of a phase counted in whole turns. */
export const sine = (turns: number) => {
  const place = (turns - Math.floor(turns)) * CYCLE;
  const index = place | 0;
  return SINE[index] + (SINE[index + 1] - SINE[index]) * (place - index);
};

export type Shape = 'low' | 'high' | 'bell' | 'low shelf' | 'high shelf';

/** State-variable filter: stays stable while its frequency moves. */
export class Filter {
  private a = 0;
  private b = 0;
  private c = 0;
  private direct = 0;
  private middle = 0;
  private deep = 0;
  private first = 0;
  private second = 0;
  private readonly shape: Shape;
  private readonly rate: number;

  constructor(shape: Shape, rate: number, frequency = 1000, width = Math.SQRT1_2, gain = 0) {
    this.shape = shape;
    this.rate = rate;
    this.tune(frequency, width, gain);
  }

  /** `width` is the quality factor, `gain` in decibels is for bells and shelves. */
  tune(frequency: number, width = Math.SQRT1_2, gain = 0): void {
    const { shape } = this;
    const amount = 10 ** (gain / 40);
    let g = Math.tan(Math.PI * Math.min(frequency / this.rate, 0.48));
    let k = 1 / width;
    if (shape === 'bell') k /= amount;
    if (shape === 'low shelf') g /= Math.sqrt(amount);
    if (shape === 'high shelf') g *= Math.sqrt(amount);
    this.a = 1 / (1 + g * (g + k));
    this.b = g * this.a;
    this.c = g * this.b;
    [this.direct, this.middle, this.deep] = {
      low: [0, 0, 1],
      high: [1, -k, -1],
      bell: [1, k * (amount * amount - 1), 0],
      'low shelf': [1, k * (amount - 1), amount * amount - 1],
      'high shelf': [amount * amount, k * (1 - amount) * amount, 1 - amount * amount],
    }[shape];
  }

  /** Filters samples in place. */
  run(samples: Float32Array, from = 0, to = samples.length): void {
    const { a, b, c, direct, middle, deep } = this;
    let { first, second } = this;
    for (let i = from; i < to; i++) {
      const input = samples[i];
      const rest = input - second;
      const band = a * first + b * rest;
      const low = second + b * first + c * rest;
      first = 2 * band - first;
      second = 2 * low - second;
      samples[i] = direct * input + middle * band + deep * low;
    }
    this.first = Math.abs(first) < 1e-15 ? 0 : first;
    this.second = Math.abs(second) < 1e-15 ? 0 : second;
  }
}

export interface Envelope {
  /** Seconds. */
  attack: number;
  /** Seconds until most of the way down to `sustain` (0 to 1). */
  decay?: number;
  sustain?: number;
  /** Seconds from the end of the note to silence. */
  release: number;
}

export const levelAt = (time: number, length: number, { attack, decay = 1, sustain = 1, release }: Envelope) => {
  const held = Math.min(time, length);
  const rise = held < attack ? Math.sin((Math.PI * held) / attack / 2) ** 2 : 1;
  const body = sustain + (1 - sustain) * Math.exp((-3 * Math.max(0, held - attack)) / decay);
  const fall = time > length ? cubed(Math.max(0, 1 - (time - length) / release)) : 1;
  return rise * body * fall;
};

/** Only the odd harmonics. */
export const SQUARE = new Wave((n) => (n % 2 ? 1 / n : 0));
