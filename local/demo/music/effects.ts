// Equalisers, echoes, rooms and tape.

import { amplitude, clamp, type Random, type Stereo, TAU } from './basics.ts';
import type { Note } from './notation.ts';
import { Filter, type Shape, sine } from './sound.ts';
import { BLOCK } from './voices.ts';

/** What players and effects need to know about the piece. */
export interface Clock {
  rate: number;
  /** Seconds of a beat, and seconds from the start of the piece to a bar. */
  beat: number;
  time: (bar: number) => number;
  random: Random;
}

/** Changes a sound in place. */
export type Effect = (sound: Stereo, clock: Clock) => void;

export const eq =
  (shape: Shape, frequency: number, gain = 0, width = Math.SQRT1_2): Effect =>
  (sound, { rate }) => {
    new Filter(shape, rate, frequency, width, gain).run(sound.left);
    new Filter(shape, rate, frequency, width, gain).run(sound.right);
  };

/** Rounds off loud moments the way tape and valves do: a quick and smooth stand-in for the hyperbolic tangent. */
export const warmth =
  (drive: number): Effect =>
  ({ left, right }) => {
    for (const side of [left, right]) {
      for (let i = 0; i < side.length; i++) {
        const x = clamp(side[i] * drive, -3, 3);
        side[i] = (x * (27 + x * x)) / (27 + 9 * x * x) / drive;
      }
    }
  };

interface Wander {
  /** Seconds; `depth` is how far the delay moves. */
  delay: number;
  depth: number;
  speed: number;
  phase?: number;
  /** 1 leaves nothing of the sound as it was. */
  blend: number;
}

/** Blends a sound with itself, a moving moment earlier. */
const wander = (side: Float32Array, rate: number, { delay, depth, speed, phase = 0, blend }: Wander) => {
  const past = new Float32Array(4096);
  let shift = (delay + depth * sine(phase)) * rate;
  let target = shift;
  for (let i = 0; i < side.length; i++) {
    if (i % BLOCK === 0) target = (delay + depth * sine((i * speed) / rate + phase)) * rate;
    shift += (target - shift) / BLOCK;
    past[i & 4095] = side[i];
    const place = i - shift + 4096;
    const index = Math.floor(place);
    const early = past[index & 4095];
    const moved = early + (past[(index + 1) & 4095] - early) * (place - index);
    side[i] += blend * (moved - side[i]);
  }
};

export const chorus =
  (blend: number, speed = 0.7): Effect =>
  ({ left, right }, { rate }) => {
    wander(left, rate, { delay: 0.011, depth: 0.0022, speed, blend });
    wander(right, rate, { delay: 0.013, depth: 0.0022, speed, phase: 0.35, blend });
  };

/** An old tape machine: slow and quick changes of speed, a soft top. */
export const tape =
  (wear: number): Effect =>
  (sound, clock) => {
    for (const side of [sound.left, sound.right]) {
      wander(side, clock.rate, { delay: 0.006, depth: 0.0016 * wear, speed: 0.55, blend: 1 });
      wander(side, clock.rate, { delay: 0.002, depth: 0.00004 * wear, speed: 6.3, blend: 1 });
    }
    eq('low', 15000 - 5500 * wear)(sound, clock);
  };

/** Moves a sound gently from side to side. */
export const drift =
  (amount: number, speed: number): Effect =>
  ({ left, right }, { rate }) => {
    for (let i = 0; i < left.length; i++) {
      const side = amount * sine((i * speed) / rate);
      left[i] *= 1 - side;
      right[i] *= 1 + side;
    }
  };

/** Reads a curve such as "0:-3 8:0": the value is -3 in bar 0 and moves evenly to 0 in bar 8. */
export const curve = (text: string, time: (bar: number) => number) => {
  const points = text.split(' ').map((point) => point.split(':').map(Number));
  const values = points.map(([, value]) => value);
  const times = points.map(([bar]) => time(bar));
  return (now: number) => {
    const next = times.findIndex((at) => at > now);
    if (next < 1) return values[next < 0 ? values.length - 1 : 0];
    const way = (now - times[next - 1]) / (times[next] - times[next - 1]);
    return values[next - 1] + way * (values[next] - values[next - 1]);
  };
};

/** Changes the level along a curve of decibels. */
export const swell =
  (text: string): Effect =>
  ({ left, right }, { rate, time }) => {
    const level = curve(text, time);
    let gain = amplitude(level(0));
    for (let start = 0; start < left.length; start += BLOCK) {
      const end = Math.min(left.length, start + BLOCK);
      const step = (amplitude(level(end / rate)) - gain) / (end - start);
      for (let i = start; i < end; i++) {
        gain += step;
        left[i] *= gain;
        right[i] *= gain;
      }
    }
  };

/** A low-pass filter that opens and closes along a curve of octaves above 100 hertz. */
export const sweep =
  (text: string): Effect =>
  ({ left, right }, { rate, time }) => {
    const octaves = curve(text, time);
    const filters = [new Filter('low', rate), new Filter('low', rate)];
    for (let start = 0; start < left.length; start += BLOCK) {
      const end = Math.min(left.length, start + BLOCK);
      for (const filter of filters) filter.tune(100 * 2 ** octaves(start / rate), 0.9);
      filters[0].run(left, start, end);
      filters[1].run(right, start, end);
    }
  };

/** Makes room for every one of `notes`, usually the bass drum: down at once, back within `seconds`. */
export const duck =
  (notes: Note[], amount: number, seconds: number): Effect =>
  ({ left, right }, { rate, time }) => {
    const starts = notes.map(({ at }) => Math.round(time(at) * rate)).sort((a, b) => a - b);
    const early = Math.round(0.004 * rate);
    const length = Math.round(seconds * rate);
    starts.forEach((start, index) => {
      const end = Math.min(start + length, (starts[index + 1] ?? Infinity) - early, left.length);
      for (let i = Math.max(0, start - early); i < end; i++) {
        const depth = i < start ? 1 - (start - i) / early : (1 - (i - start) / length) ** 2;
        left[i] *= 1 - amount * depth;
        right[i] *= 1 - amount * depth;
      }
    });
  };

export interface Echo {
  beats: number;
  /** How much of each echo comes back, and how high it reaches in hertz. */
  again: number;
  top: number;
}

/** Echoes that cross from one side to the other. */
export const echoes =
  ({ beats, again, top }: Echo): Effect =>
  ({ left, right }, { rate, beat }) => {
    const length = Math.round(beats * beat * rate);
    const near = new Float32Array(length);
    const far = new Float32Array(length);
    const dull = 1 - Math.exp((-TAU * top) / rate);
    let crossing = 0;
    let returning = 0;
    for (let i = 0, place = 0; i < left.length; i++) {
      const first = near[place];
      const second = far[place];
      crossing += (first - crossing) * dull;
      returning += (second - returning) * dull;
      near[place] = (left[i] + right[i]) * 0.7 + returning * again;
      far[place] = crossing;
      left[i] = first;
      right[i] = second;
      if (++place === length) place = 0;
    }
  };

/** A short ring of delay that passes all frequencies alike but smears them in time. */
const smear = (samples: Float32Array, length: number) => {
  const past = new Float32Array(length);
  for (let i = 0, place = 0; i < samples.length; i++) {
    const old = past[place];
    const value = samples[i] + old * 0.62;
    past[place] = value;
    samples[i] = old - value * 0.62;
    if (++place === length) place = 0;
  }
};

export interface Room {
  /** Until the sound has died away. */
  seconds: number;
  /** 1 is a hall. */
  size: number;
  /** Hertz above which the walls swallow the sound. */
  top: number;
}

/** The reverberation of a room: eight long delays feed each other, each wandering a little and growing dull. */
export const reverberation =
  ({ seconds, size, top }: Room): Effect =>
  (sound, clock) => {
    const { rate } = clock;
    const { left, right } = sound;
    eq('high', 170)(sound, clock);
    eq('low', 9000)(sound, clock);
    for (const milliseconds of [4.7, 3.6, 12.7, 9.3]) {
      smear(left, Math.round((milliseconds * rate) / 1000));
      smear(right, Math.round((milliseconds * 1.07 * rate) / 1000));
    }
    const lengths = [31.3, 37.1, 42.7, 47.9, 53.9, 61.3, 68.3, 76.1].map(
      (ms) => (ms * (0.35 + 0.65 * size) * rate) / 1000,
    );
    const losses = lengths.map((length) => 10 ** ((-3 * length) / (seconds * rate)));
    const delays = lengths.map(() => new Float32Array(8192));
    const dull = 1 - Math.exp((-TAU * top) / rate);
    const level = 1.25 * Math.sqrt(1 - losses[3] ** 2) + 0.17;
    const shifts = new Float64Array(8);
    const dulled = new Float64Array(8);
    const heard = new Float64Array(8);
    for (let i = 0; i < left.length; i++) {
      for (let line = 0; line < 8; line++) {
        if (i % 64 === 0) shifts[line] = lengths[line] + 7 * sine((i * (0.31 + 0.083 * line)) / rate + line / 8);
        const place = i - shifts[line] + 16384;
        const index = place | 0;
        const past = delays[line];
        const early = past[index & 8191];
        dulled[line] += (early + (past[(index + 1) & 8191] - early) * (place - index) - dulled[line]) * dull;
        heard[line] = dulled[line] * losses[line];
      }
      // Every delay hears all others, with the signs of a Hadamard matrix.
      for (let stride = 1; stride < 8; stride *= 2) {
        for (let line = 0; line < 8; line++) {
          if (line & stride) continue;
          const one = heard[line];
          const two = heard[line + stride];
          heard[line] = one + two;
          heard[line + stride] = one - two;
        }
      }
      for (let line = 0; line < 8; line++) {
        delays[line][i & 8191] = heard[line] / Math.sqrt(8) + (line & 1 ? right[i] : left[i]) / 2;
      }
      left[i] = level * (dulled[0] - dulled[2] + dulled[4] - dulled[6]);
      right[i] = level * (dulled[1] - dulled[3] + dulled[5] - dulled[7]);
    }
  };
