// Brings a finished mix to the loudness of everything else.

import { amplitude, type Stereo } from './basics.ts';
import { type Clock, eq, warmth } from './effects.ts';
import { Filter } from './sound.ts';
import { BLOCK } from './voices.ts';

/** Integrated loudness in LUFS, as broadcasters measure it (ITU-R BS.1770). */
const loudness = ({ left, right }: Stereo, rate: number): number => {
  const hop = Math.round(rate / 10);
  const powers = new Float64Array(Math.floor(left.length / hop));
  for (const side of [left, right]) {
    const weighted = side.slice();
    new Filter('high shelf', rate, 1500, Math.SQRT1_2, 4).run(weighted);
    new Filter('high', rate, 38, 0.5).run(weighted);
    for (let part = 0; part < powers.length; part++) {
      for (let i = part * hop; i < (part + 1) * hop; i++) powers[part] += (weighted[i] * weighted[i]) / hop;
    }
  }
  const blocks = Array.from(powers.subarray(3), (power, i) => (power + powers[i] + powers[i + 1] + powers[i + 2]) / 4);
  const level = (power: number) => 10 * Math.log10(power) - 0.691;
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / Math.max(1, values.length);
  const audible = blocks.filter((power) => level(power) > -70);
  return level(mean(audible.filter((power) => level(power) > level(mean(audible)) - 10)));
};

const amplify = ({ left, right }: Stereo, gain: number) => {
  for (let i = 0; i < left.length; i++) {
    left[i] *= gain;
    right[i] *= gain;
  }
};

/** Evens out loud and quiet passages a little, as one hand on the whole mix. */
const compress = ({ left, right }: Stereo, rate: number, threshold: number, ratio: number) => {
  const attack = 1 - Math.exp(-BLOCK / (0.03 * rate));
  const release = 1 - Math.exp(-BLOCK / (0.25 * rate));
  let power = 0;
  let gain = 1;
  for (let start = 0; start < left.length; start += BLOCK) {
    const end = Math.min(left.length, start + BLOCK);
    let now = 0;
    for (let i = start; i < end; i++) now += (left[i] * left[i] + right[i] * right[i]) / (end - start);
    power += (now - power) * (now > power ? attack : release);
    const over = Math.max(0, 10 * Math.log10(power + 1e-12) - threshold);
    const step = (amplitude(-over * (1 - 1 / ratio)) - gain) / (end - start);
    for (let i = start; i < end; i++) {
      gain += step;
      left[i] *= gain;
      right[i] *= gain;
    }
  }
};

/** The value half-way between samples `i` and `i + 1`, where converters find peaks that the samples hide. */
const between = (side: Float32Array, i: number) =>
  0.598 * (side[i] + side[i + 1]) - 0.1196 * (side[i - 1] + side[i + 2]) + 0.0239 * (side[i - 2] + side[i + 3]);

/** Keeps every peak under `ceiling` by turning down smoothly before it comes. */
const limit = ({ left, right }: Stereo, rate: number, ceiling: number) => {
  const ahead = Math.round(0.0025 * rate);
  const needed = new Float32Array(left.length).fill(1);
  for (const side of [left, right]) {
    for (let i = 2; i < side.length - 3; i++) {
      const peak = Math.abs(side[i]);
      if (peak < ceiling * 0.7) continue;
      const gain = ceiling / Math.max(peak, Math.abs(between(side, i)), Math.abs(between(side, i - 1)));
      for (let j = Math.max(0, i - ahead); j <= i && gain < 1; j++) needed[j] = Math.min(needed[j], gain);
    }
  }
  const back = 1 - Math.exp(-1 / (0.09 * rate));
  const recent = new Float32Array(ahead).fill(1);
  let gain = 1;
  let sum = ahead;
  for (let i = 0; i < left.length; i++) {
    gain = Math.min(needed[i], gain + (1 - gain) * back);
    sum += gain - recent[i % ahead];
    recent[i % ahead] = gain;
    left[i] *= sum / ahead;
    right[i] *= sum / ahead;
  }
};

const LOUDNESS = -14;
const CEILING = amplitude(-1.4);

/** Brings a finished mix to the loudness that players expect, without a peak above the ceiling. */
export const master = (mix: Stereo, clock: Clock) => {
  const { rate } = clock;
  eq('high', 27)(mix, clock);
  amplify(mix, amplitude(LOUDNESS - 2 - loudness(mix, rate)));
  compress(mix, rate, -17, 1.6);
  warmth(0.9)(mix, clock);
  for (let round = 0; round < 2; round++) {
    amplify(mix, amplitude(LOUDNESS - loudness(mix, rate)));
    limit(mix, rate, CEILING);
  }
};
