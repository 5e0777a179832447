// A note becomes sound: synthesisers, strings, bells, a piano and drums.

import { clamp, cubed, type Random, type Stereo, TAU } from './basics.ts';
import { CYCLE, type Envelope, Filter, levelAt, SQUARE, sine, type Wave } from './sound.ts';

export const silence = (samples: number): Stereo => ({
  left: new Float32Array(samples),
  right: new Float32Array(samples),
});

/** A note as a voice gets it. */
export interface Tone {
  pitch: number;
  frequency: number;
  velocity: number;
  seconds: number;
  /** Where voices that slide begin: at the pitch of the note before, else a little below their own. */
  from: number;
}

/** Turns one note into sound. */
export type Voice = (tone: Tone, rate: number, random: Random) => Stereo;

export const BLOCK = 32;

interface Patch {
  wave: Wave;
  envelope: Envelope;
  /** How many play in unison, how far they are out of tune (cents) and apart (0 to 1). */
  ensemble?: { players: number; detune: number; width?: number };
  /** Low-pass: hertz at middle C, how far that follows the pitch, octaves that it moves at the start, in how long. */
  filter?: { cutoff: number; follow?: number; bite?: number; time?: number; resonance?: number };
  /** Cents, turns per second, seconds until it sets in. */
  vibrato?: [depth: number, speed: number, delay: number];
  /** Level of breath or bow noise, and of a sine an octave below. */
  breath?: number;
  below?: number;
  /** Seconds to slide from a tied note. */
  slide?: number;
}

/** Oscillators through a filter: pads, strings, winds, basses, leads. */
export const synth = (patch: Patch): Voice => {
  const { wave, envelope, breath = 0, below = 0, slide = 0, vibrato = [0, 5, 0] } = patch;
  const { players, detune, width = 0 } = patch.ensemble ?? { players: 1, detune: 0 };
  const { cutoff, follow = 0.5, bite = 0, time: biteTime = 0.2, resonance } = patch.filter ?? { cutoff: 18000 };
  return (tone, rate, random) => {
    const { frequency, pitch, velocity, seconds } = tone;
    const length = Math.ceil((seconds + envelope.release) * rate);
    const { left, right } = silence(length);
    const table = wave.at(frequency * 1.03, rate);
    const ensemble = Array.from({ length: players }, (_, index) => {
      const side = players > 1 ? (2 * index) / (players - 1) - 1 : 0;
      const place = side * width * (index % 2 ? 1 : -1);
      return {
        cents: side * detune + random.near(detune * 0.3),
        speed: vibrato[1] * (1 + random.near(0.12)),
        lag: random.near(players > 1 ? 8 : 0),
        phase: (random.noise() + 1) / 2,
        toLeft: Math.sqrt((1 - place) / (2 * players)),
        toRight: Math.sqrt((1 + place) / (2 * players)),
      };
    });
    const filters = [new Filter('low', rate), new Filter('low', rate)];
    const open = cutoff * 2 ** (((pitch - 60) / 12) * follow) * (0.45 + 0.75 * velocity);
    let level = 0;
    let depth = 0;
    for (let start = 0; start < length; start += BLOCK) {
      const end = Math.min(length, start + BLOCK);
      const time = start / rate;
      const sliding = slide ? (tone.from - pitch) * 100 * Math.exp((-4 * time) / slide) : 0;
      const settling = clamp((time - vibrato[2]) * 2.5, 0, 1);
      const shake = vibrato[0] * settling;
      for (const player of ensemble) {
        const swing = time * player.speed + player.lag;
        const cents = player.cents + 0.6 * detune * sine(swing * 0.13) + sliding + shake * sine(swing);
        const turn = (frequency * 2 ** (cents / 1200)) / rate;
        const { toLeft, toRight } = player;
        let { phase } = player;
        for (let i = start; i < end; i++) {
          const place = phase * CYCLE;
          const index = place | 0;
          const value = table[index] + (table[index + 1] - table[index]) * (place - index);
          left[i] += value * toLeft;
          right[i] += value * toRight;
          phase += turn;
          if (phase >= 1) phase -= 1;
        }
        player.phase = phase;
      }
      for (let i = start; i < end && breath; i++) {
        const air = random.noise() * breath;
        left[i] += air;
        right[i] += air;
      }
      const bitten = open * 2 ** (bite * Math.exp((-3 * time) / biteTime));
      for (const filter of filters) filter.tune(Math.min(bitten, 18000), resonance);
      filters[0].run(left, start, end);
      filters[1].run(right, start, end);
      const bloom = vibrato[0] ? 0.88 + settling * (0.12 + 0.05 * sine(time * vibrato[1])) : 1;
      const next = levelAt(end / rate, seconds, envelope) * velocity * bloom;
      for (let i = start; i < end; i++) {
        level += (next - level) / (end - i);
        depth += frequency / 2 / rate;
        const low = below ? below * sine(depth) : 0;
        left[i] = (left[i] + low) * level;
        right[i] = (right[i] + low) * level;
      }
    }
    return { left, right };
  };
};

interface Ring {
  frequency: number;
  /** Until it has died away. */
  seconds: number;
  left: number;
  right: number;
  phase?: number;
}

/** Adds a sine that dies away, by the cheapest recursion there is. */
const ring = (sound: Stereo, rate: number, { frequency, seconds, left, right, phase = 0 }: Ring) => {
  const shrink = 10 ** (-3 / (seconds * rate));
  const turn = (TAU * frequency) / rate;
  const end = Math.min(sound.left.length, Math.ceil(1.2 * seconds * rate));
  const one = 2 * shrink * Math.cos(turn);
  const two = shrink * shrink;
  let before = Math.sin(phase - 2 * turn) / two;
  let last = Math.sin(phase - turn) / shrink;
  for (let i = 0; i < end; i++) {
    const value = one * last - two * before;
    before = last;
    last = value;
    sound.left[i] += value * left;
    sound.right[i] += value * right;
  }
};

/** Lets a sound that rings by itself start softly and end when the key is released. */
const damped = (sound: Stereo, rate: number, seconds: number, attack: number, release: number): Stereo => {
  const length = sound.left.length;
  const rise = Math.ceil(attack * rate);
  const fall = Math.round(release * rate);
  const key = Math.max(0, Math.min(length - fall, Math.round(seconds * rate)));
  for (const side of [sound.left, sound.right]) {
    for (let i = 0; i < rise && i < length; i++) side[i] *= Math.sin((Math.PI * i) / rise / 2) ** 2;
    for (let i = key; i < length; i++) side[i] *= cubed(Math.max(0, 1 - (i - key) / fall));
  }
  return sound;
};

/**
 * A grand piano: stiff strings whose partials are a little sharp, each struck by a felt hammer and sounding
 * twice, loud and short, then soft and long. `felt` above 1 takes away brightness.
 */
export const piano =
  (felt = 1): Voice =>
  (tone, rate, random) => {
    const { pitch, frequency, velocity } = tone;
    const stiffness = Math.exp(0.0926 * pitch - 13.64) + Math.exp(-0.0847 * pitch - 5.82);
    const longest = 18 * 2 ** ((45 - pitch) / 22);
    const release = pitch > 88 ? 0.8 : 0.28;
    const sound = silence(Math.ceil((Math.min(tone.seconds, longest) + release) * rate));
    const hardness = ((750 + 3800 * velocity ** 1.6) * 2 ** ((pitch - 60) / 30)) / felt;
    const strength = 0.75 * velocity ** 1.3 * 2 ** ((pitch - 60) / 35);
    for (let n = 1; n <= 48; n++) {
      const partial = n * frequency * Math.sqrt(1 + stiffness * n * n);
      if (partial > Math.min(14000, rate * 0.45)) break;
      const hammer = (0.25 + Math.abs(Math.sin(n * 0.39))) * n ** -0.85 * Math.exp(-partial / hardness);
      const level = strength * hammer * (1 + random.near(0.35)) * (partial < 90 ? partial / 90 : 1);
      if (level < 2e-5) continue;
      const seconds = longest / (1 + 0.22 * (n - 1) + (partial / 2600) ** 2);
      const side = random.near(0.5) + clamp((pitch - 62) / 90, -0.25, 0.25);
      const phase = random.noise() * Math.PI;
      const strings = [[partial, seconds * 0.45, 0.72], ...(n < 14 ? [[partial * 1.0004, seconds, 0.28]] : [])];
      for (const [pitched, rings, share] of strings) {
        const [left, right] = [level * share * (1 - side), level * share * (1 + side)];
        ring(sound, rate, { frequency: pitched, seconds: rings, left, right, phase });
      }
    }
    // The knock of the key and the hammer on the wood.
    for (const [knock, rings, share] of [
      [92, 0.12, 1],
      [187, 0.09, 0.9],
      [1370 / felt, 0.03, 0.5],
      [2610 / felt, 0.02, 0.4],
    ]) {
      const level = 0.05 * strength * share;
      ring(sound, rate, { frequency: knock, seconds: rings, left: level, right: level });
    }
    return damped(sound, rate, tone.seconds, 0.0025 + 0.004 / (1 + 4 * velocity), release);
  };

/** An electric piano: a steel tine swings before a pickup, which answers the more unevenly the harder it swings. */
export const tines: Voice = (tone, rate, random) => {
  const { pitch, frequency, velocity } = tone;
  const longest = 7 * 2 ** ((55 - pitch) / 22);
  const length = Math.ceil((Math.min(tone.seconds, longest) + 0.25) * rate);
  const sound = silence(length);
  const swing = (0.25 + 0.95 * velocity ** 1.5) * 2 ** ((55 - pitch) / 40);
  const offset = 0.42 + random.near(0.03);
  const level = 1.3 * 2 ** ((pitch - 60) / 48);
  const turn = frequency / rate;
  const shrink = 10 ** (-3 / (longest * rate));
  let phase = 0;
  let size = swing;
  for (let i = 0; i < length; i++) {
    const tine = offset + size * sine(phase);
    const pull = 1 + tine * tine;
    sound.left[i] = (level * size * sine(phase + 0.25) * tine) / (pull * pull);
    phase += turn;
    size *= shrink;
  }
  sound.right.set(sound.left);
  const chime = 0.05 * velocity ** 2;
  const high = Math.min(frequency * 7.1, rate * 0.4);
  ring(sound, rate, { frequency: high, seconds: 0.35, left: chime, right: chime });
  return damped(sound, rate, tone.seconds, 0.002, 0.22);
};

interface Strings {
  /** Seconds that a middle C rings. */
  rings: number;
  /** 0 is a fingertip on nylon, 1 a plectrum on steel. */
  bright: number;
  release?: number;
}

/** A plucked string: the wave that the finger leaves on it runs round in a loop and loses its edge. */
export const plucked =
  ({ rings, bright, release = 0.18 }: Strings): Voice =>
  (tone, rate, random) => {
    const { frequency, velocity, pitch } = tone;
    const longest = rings * 2 ** ((60 - pitch) / 30);
    const length = Math.ceil((Math.min(tone.seconds, longest) + release) * rate);
    const sound = silence(length);
    const blend = clamp((0.5 - 0.4 * bright) * (196 / frequency) ** 0.8, 0.02, 0.5);
    const exact = rate / frequency - blend;
    const whole = Math.floor(exact - 0.2);
    const fraction = exact - whole;
    const tuning = (1 - fraction) / (1 + fraction);
    const loss = 10 ** (-3 / (frequency * longest));
    const string = new Float32Array(whole);
    const edge = (1100 + 5200 * bright) * (0.4 + velocity) + frequency;
    for (let n = 1; n < 60 && n * frequency < rate * 0.4; n++) {
      const level = (Math.sin(n * Math.PI * 0.19) / n) * Math.exp((-n * frequency) / edge);
      for (let i = 0; i < whole; i++) string[i] += level * sine((n * i) / whole);
    }
    for (let i = 0; i < whole; i++) string[i] = velocity * (string[i] + random.noise() * 0.03);
    let place = 0;
    let last = 0;
    let input = 0;
    let output = 0;
    for (let i = 0; i < length; i++) {
      const value = string[place];
      const softened = (value * (1 - blend) + last * blend) * loss;
      last = value;
      output = tuning * (softened - output) + input;
      input = softened;
      string[place] = output;
      sound.left[i] = value;
      if (++place === whole) place = 0;
    }
    sound.right.set(sound.left);
    return damped(sound, rate, tone.seconds, 0.0015, release);
  };

interface Bell {
  /** Frequency of the modulator against the carrier, and how strongly it bends it. */
  ratio: number;
  depth: number;
  /** Seconds until the brightness and the tone have died away at middle C. */
  glitter: number;
  rings: number;
  attack?: number;
  release?: number;
}

/** Frequency modulation with two sines: bells, mallets, glass. */
export const bell =
  ({ ratio, depth, glitter, rings, attack = 0.001, release = 0.4 }: Bell): Voice =>
  (tone, rate, random) => {
    const longest = rings * 2 ** ((60 - tone.pitch) / 24);
    const length = Math.ceil((Math.min(tone.seconds, longest) + release) * rate);
    const sound = silence(length);
    const shrink = 10 ** (-3 / (longest * rate));
    const dull = 10 ** (-3 / (glitter * rate));
    const swaying = (4 + random.near(1)) / rate;
    const turn = tone.frequency / rate;
    const room = clamp((rate * 0.4) / tone.frequency / ratio - 1, 0, 1);
    let level = 0.6 * tone.velocity;
    let bend = (depth * (0.3 + tone.velocity) * room) / TAU;
    let phase = 0;
    for (let i = 0; i < length; i++) {
      const value = level * sine(phase + bend * sine(phase * ratio));
      const side = 0.2 * sine(i * swaying);
      sound.left[i] = value * (1 - side);
      sound.right[i] = value * (1 + side);
      phase += turn;
      level *= shrink;
      bend *= dull;
    }
    return damped(sound, rate, tone.seconds, attack, release);
  };

/** The shape of a stroke: at once, or within `attack`, to its full strength, then away within `rings`. */
const stroke = (time: number, rings: number, attack = 0.0005) =>
  time < attack ? time / attack : Math.max(0, 1 - time / rings) * Math.exp((-4 * (time - attack)) / rings);

/** Sines that fall from one pitch to another: hertz, hertz, seconds of the fall, seconds of the sound, level. */
type Skin = [from: number, to: number, fall: number, rings: number, level: number];

const skinned = ([from, to, fall, rings, level]: Skin, force: number, rate: number) => {
  let phase = 0;
  return Float32Array.from({ length: Math.ceil(rings * rate) }, (_, i) => {
    const time = i / rate;
    phase += (to + (from - to) * force * Math.exp((-4 * time) / fall)) / rate;
    return level * sine(phase) * stroke(time, rings);
  });
};

/** Noise between two frequencies: hertz, hertz, seconds of attack, seconds of the sound, level, seconds of delay. */
type Air = [low: number, high: number, attack: number, rings: number, level: number, delay?: number];

const blown = ([low, high, attack, rings, level, delay = 0]: Air, force: number, rate: number, random: Random) => {
  const noise = new Float32Array(Math.ceil((delay + rings) * rate));
  const first = Math.round(delay * rate);
  for (let i = first; i < noise.length; i++) noise[i] = random.noise();
  new Filter('high', rate, low).run(noise);
  new Filter('low', rate, high * (0.6 + 0.4 * force)).run(noise);
  for (let i = first; i < noise.length; i++) noise[i] *= level * stroke((i - first) / rate, rings, attack);
  return noise;
};

/** Squares in no tune with each other, heard above a frequency: hertz, seconds, level. */
type Metal = [low: number, rings: number, level: number];

const struck = ([low, rings, level]: Metal, rate: number, random: Random) => {
  const sum = new Float32Array(Math.ceil(rings * rate));
  for (const frequency of [634, 930, 1126, 1466, 1642, 2246]) {
    const table = SQUARE.at(frequency, rate);
    const turn = (frequency * (1 + random.near(0.01)) * CYCLE) / rate;
    let place = (random.noise() + 1) * 0.5 * CYCLE;
    for (let i = 0; i < sum.length; i++) {
      sum[i] += table[place | 0];
      place = (place + turn) % CYCLE;
    }
  }
  new Filter('high', rate, low, 0.9).run(sum);
  new Filter('high', rate, low * 0.8).run(sum);
  for (let i = 0; i < sum.length; i++) sum[i] *= 0.3 * level * stroke(i / rate, rings);
  return sum;
};

/** A drum or a cymbal, made of several layers. */
export const drum =
  ({
    skin = [],
    air = [],
    metal = [],
    pan = 0,
  }: {
    skin?: Skin[];
    air?: Air[];
    metal?: Metal[];
    pan?: number;
  }): Voice =>
  ({ velocity }, rate, random) => {
    const layers = [
      ...skin.map((one) => skinned(one, velocity, rate)),
      ...air.map((one) => blown(one, velocity, rate, random)),
      ...metal.map((one) => struck(one, rate, random)),
    ];
    const sound = silence(Math.max(...layers.map(({ length }) => length)));
    for (const layer of layers) {
      for (let i = 0; i < layer.length; i++) {
        sound.left[i] += layer[i] * velocity * Math.sqrt(1 - pan);
        sound.right[i] += layer[i] * velocity * Math.sqrt(1 + pan);
      }
    }
    return sound;
  };

interface Weather {
  /** The noise lies between two frequencies, and comes and goes in waves of some seconds. */
  low: number;
  high: number;
  wave: number;
  /** Drops or crackles a second. */
  drops?: number;
}

/** Rain, surf, the dust on a record. */
export const weather =
  ({ low, high, wave, drops = 0 }: Weather): Voice =>
  (tone, rate, random) => {
    const sound = silence(Math.ceil(tone.seconds * rate));
    for (const side of [sound.left, sound.right]) {
      const shift = random.noise() * 0.1;
      for (let i = 0; i < side.length; i++) {
        const turns = i / rate / wave + shift;
        side[i] = 0.3 * random.noise() * (1 + 0.5 * sine(turns) + 0.35 * sine(turns * 0.62));
      }
      new Filter('high', rate, low).run(side);
      new Filter('low', rate, high).run(side);
    }
    for (let drop = 0; drop < drops * tone.seconds; drop++) {
      const at = Math.floor(((random.noise() + 1) / 2) * (sound.left.length - 400));
      const pan = random.noise() * 0.7;
      const size = 0.25 * random.noise() ** 4;
      const turn = (1500 + 2500 * Math.abs(random.noise())) / rate;
      for (let i = 0; i < 400; i++) {
        const value = size * sine(i * turn) * (1 - i / 400) ** 6 * Math.min(1, i / 8);
        sound.left[at + i] += value * (1 - pan);
        sound.right[at + i] += value * (1 + pan);
      }
    }
    return damped(sound, rate, tone.seconds - 2, 1.5, 2);
  };
