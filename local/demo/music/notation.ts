// Text becomes notes: tunes, chords, rhythms and bass lines.

import { lines, modulo } from './basics.ts';

/** Times and lengths are in bars, counted from 0; pitches are MIDI numbers (60 is middle C), velocities 0 to 1. */
export interface Note {
  at: number;
  length: number;
  pitch: number;
  velocity: number;
}

interface Chord {
  at: number;
  length: number;
  root: number;
  bass: number;
  /** Semitones above the root, the most telling ones first. */
  tones: number[];
  /** Set by `voiced`: the pitches to play, from low to high. */
  pitches: number[];
}

interface Step {
  at: number;
  length: number;
  mark: string;
}

/** Room for rounding errors between times. */
export const HAIR = 0.001;

/**
 * Cuts every bar into equal steps: "-" holds the step before, "." rests, "a_b" shares a step.
 * Bars are divided by "|".
 */
const steps = (text: string, divider: string | RegExp): Step[] => {
  const found: Step[] = [];
  text.split('|').forEach((bar, index) => {
    const cells = bar.trim().split(divider);
    const length = 1 / cells.length;
    cells.forEach((cell, place) => {
      const last = found.at(-1);
      if (cell === '-') {
        if (last) last.length += length;
        return;
      }
      cell.split('_').forEach((mark, part, marks) => {
        const at = index + (place + part / marks.length) * length;
        found.push({ at, length: length / marks.length, mark });
      });
    });
  });
  return found.filter(({ mark }) => mark !== '.');
};

const CLASSES: Record<string, number> = { c: 0, d: 2, e: 4, f: 5, g: 7, a: 9, b: 11 };
const ACCIDENTALS: Record<string, number> = { '#': 1, b: -1 };
const pitchClass = (name: string) => CLASSES[name.charAt(0).toLowerCase()] + (ACCIDENTALS[name.charAt(1)] ?? 0);

const onBeat = (at: number) => [3, 4].some((beats) => Math.abs(at * beats - Math.round(at * beats)) < HAIR);

/** One phrase of a tune, such as "e5 - d5 c5 | a4". It swells towards its middle and leans on the beats. */
const phrase = (text: string): Note[] =>
  steps(text, /\s+/).map(({ at, length, mark }, index, all) => {
    const arch = Math.sin((Math.PI * (index + 1)) / (all.length + 1));
    const velocity = 0.6 + 0.14 * arch + (onBeat(at) ? 0.05 : 0) + (length >= 0.25 ? 0.04 : 0);
    return { at, length, pitch: 12 * (Number(mark.slice(-1)) + 1) + pitchClass(mark), velocity };
  });

interface Song {
  notes: Note[];
  /** When which words begin. */
  words: [at: number, text: string][];
}

/**
 * Reads a tune with a phrase on each line: "8: b4 < c5 b4 | a4 // The words". The number is the bar it begins in
 * (else it follows the phrase before); notes before "<" are an upbeat to it.
 */
export const song = (text: string): Song => {
  const found: Song = { notes: [], words: [] };
  let bar = 0;
  for (const line of lines(text)) {
    const [, start, upbeat = '', body, words] =
      /^(?:(\d+):)?\s*(?:(.*?)\s*<)?\s*(.*?)\s*(?:\/\/\s*(.*))?$/.exec(line) ?? [];
    if (start) bar = Number(start);
    const cells = body.split('|')[0].trim().split(/\s+/).length;
    const rests = cells - (upbeat ? upbeat.split(/\s+/).length : 0);
    const notes = phrase(`${'. '.repeat(rests)}${upbeat}|${body}`).map((note) => ({ ...note, at: note.at + bar - 1 }));
    found.notes.push(...notes);
    if (words) found.words.push([notes[0].at, words]);
    bar += body.split('|').length;
  }
  return found;
};

export const melody = (text: string): Note[] => song(text).notes;

const QUALITIES: Record<string, number[]> = {
  '': [4, 7, 0],
  m: [3, 7, 0],
  add9: [4, 2, 7, 0],
  sus4: [5, 7, 0],
  6: [4, 9, 7, 2],
  m6: [3, 9, 7, 0],
  maj7: [4, 11, 7, 0],
  maj9: [4, 11, 2, 7],
  m7: [3, 10, 7, 0],
  m9: [3, 10, 2, 7],
  7: [4, 10, 7, 0],
  9: [4, 10, 2, 7],
  13: [4, 10, 9, 2],
  '7b9': [4, 10, 1, 7],
  '7b13': [4, 10, 8, 0],
  '9sus': [5, 10, 2, 7],
  '13sus': [5, 10, 9, 2],
  m7b5: [3, 10, 6, 0],
  dim7: [3, 9, 6, 0],
};

/** Chord symbols such as "Fmaj9 | Em7b5 A7b13 | F/G". */
export const harmony = (text: string): Chord[] =>
  steps(text, /\s+/).map(({ at, length, mark }) => {
    const [, name, quality, bass = name] = /^([A-G][b#]?)(.*?)(?:\/([A-G][b#]?))?$/.exec(mark) ?? [];
    return { at, length, root: pitchClass(name), bass: pitchClass(bass), tones: QUALITIES[quality], pitches: [] };
  });

/** Every way to stack pitch classes in close position, or with the second voice from above an octave lower. */
const stackings = (classes: number[], low: number, high: number): number[][] => {
  const found: number[][] = [];
  for (let bottom = low; bottom <= high; bottom++) {
    if (!classes.includes(bottom % 12)) continue;
    const close = classes.map((one) => bottom + modulo(one - bottom, 12)).sort((a, b) => a - b);
    found.push(close);
    if (close.length > 3) {
      found.push(close.map((pitch, index) => (index === close.length - 2 ? pitch - 12 : pitch)).sort((a, b) => a - b));
    }
  }
  return found.filter((stack) => stack[0] >= low && stack[stack.length - 1] <= high);
};

/**
 * Chooses for every chord the pitches between `low` and `high` that are nearest to the chord before.
 * A tone that would rub against a long note of the `tune` is moved or left out.
 */
export const voiced = (chords: Chord[], tune: Note[], low: number, high: number, voices = 4): Chord[] => {
  let before: number[] = [];
  return chords.map((chord) => {
    const above = tune.filter(({ at, length }) => {
      return Math.min(at + length, chord.at + chord.length) - Math.max(at, chord.at) >= 0.125;
    });
    const classes = chord.tones.slice(0, voices).map((tone) => (chord.root + tone) % 12);
    const thinner = classes.map((_, left) => classes.filter((_, index) => index !== left));
    let best = Infinity;
    let pitches: number[] = [];
    for (const stack of [classes, ...thinner].flatMap((some) => stackings(some, low, high))) {
      const centre = stack.reduce((sum, pitch) => sum + pitch, 0) / stack.length;
      let cost = 0.4 * Math.abs(centre - (low + high) / 2) + (stack.length < classes.length ? 7 : 0);
      stack.forEach((pitch, index) => {
        if (before.length) cost += Math.abs(pitch - before[Math.min(index, before.length - 1)]);
        if (stack.includes(pitch + 1) || stack.includes(pitch + 13)) cost += 9;
        if (index && pitch - stack[index - 1] < 3 && pitch < 55) cost += 6;
        if (above.some((note) => [-13, -1, 1, 13, 25].includes(note.pitch - pitch))) cost += 14;
      });
      if (cost < best) [best, pitches] = [cost, stack];
    }
    before = pitches;
    return { ...chord, pitches };
  });
};

/** Bars are counted from 0; `end` is the first that is not played any more. */
type Span = [first: number, end: number];

const spanOf = (text: string): Span => {
  const [first, end = first + 1] = text.split('-').map(Number);
  return [first, end];
};

/** What stands in some spans of bars, such as "4-12 20". */
export const within = <T extends { at: number }>(events: T[], where: string): T[] => {
  const spans = where.split(' ').map(spanOf);
  return events.filter(({ at }) => spans.some(([first, end]) => at > first - HAIR && at < end - HAIR));
};

export const FORCE: Record<string, number> = { X: 0.95, x: 0.72, o: 0.42 };

/**
 * Rhythms with one on each line: "4-12 20 x...x..o" repeats the pattern, of one character per step, through
 * these bars, or through `all` when none are given. A name may stand in front.
 */
export const rhythms = (text: string, all: Span): { name: string; steps: Step[] }[] =>
  lines(text).map((line) => {
    const words = line.split(/\s+/);
    const written = steps(words.pop() ?? '', '');
    const size = Math.max(1, line.split('|').length);
    const name = /^[a-z]/i.test(words[0] ?? '') ? (words.shift() ?? '') : '';
    const found: Step[] = [];
    for (const [first, end] of words.length ? words.map(spanOf) : [all]) {
      for (let bar = first; bar < end; bar += size) {
        found.push(...written.map((step) => ({ ...step, at: step.at + bar })).filter(({ at }) => at < end - HAIR));
      }
    }
    return { name, steps: found };
  });

const chordAt = (chords: Chord[], time: number) =>
  chords.find(({ at, length }) => time > at - HAIR && time < at + length - HAIR);

/** The steps of rhythms, each with the chord that sounds there. */
export const over = (chords: Chord[], text: string): (Step & { chord: Chord })[] => {
  const last = chords[chords.length - 1];
  return rhythms(text, [chords[0].at, last.at + last.length]).flatMap((rhythm) =>
    rhythm.steps.flatMap((step) => {
      const chord = chordAt(chords, step.at);
      return chord ? [{ ...step, chord }] : [];
    }),
  );
};

/**
 * Plays voiced chords in a rhythm: "X", "x", "o" strike the whole chord, a digit plays one voice,
 * 1 being the lowest; digits above the number of voices go on an octave higher.
 */
export const strum = (chords: Chord[], text: string, velocity = 1): Note[] =>
  over(chords, text).flatMap(({ at, length, mark, chord: { pitches } }) => {
    if (mark in FORCE) return pitches.map((pitch) => ({ at, length, pitch, velocity: FORCE[mark] * velocity }));
    const voice = Number(mark) - 1;
    const pitch = pitches[voice % pitches.length] + 12 * Math.floor(voice / pitches.length);
    return [{ at, length, pitch, velocity: 0.62 * velocity }];
  });

/** Holds every voiced chord for its whole length, joining voices that stay where they are. */
export const sustain = (chords: Chord[], velocity = 0.6): Note[] => {
  const found: Note[] = [];
  const held = new Map<number, Note>();
  for (const { at, length, pitches } of chords) {
    for (const pitch of pitches) {
      const before = held.get(pitch);
      if (before && Math.abs(before.at + before.length - at) < HAIR && before.length < 2) {
        before.length += length;
      } else {
        const note = { at, length, pitch, velocity };
        held.set(pitch, note);
        found.push(note);
      }
    }
  }
  return found;
};

/**
 * A bass line: "1" the bass note, "3", "5", "7" those steps of the chord, "8" the octave,
 * ">" a half step before the next bass note. `low` is the lowest pitch it may reach.
 */
export const bassline = (chords: Chord[], text: string, low = 28, velocity = 0.72): Note[] => {
  const placed = (pitch: number) => low + modulo(pitch - low, 12);
  return over(chords, text).map(({ at, length, mark, chord }) => {
    const base = placed(chord.bass);
    const above = (...tones: number[]) => placed(chord.root) + (chord.tones.find((tone) => tones.includes(tone)) ?? 0);
    const next = placed((chordAt(chords, at + length) ?? chord).bass);
    const pitches: Record<string, number> = {
      8: base + 12,
      3: above(3, 4, 5),
      5: above(7, 6) === placed(chord.root) ? placed(chord.root) + 7 : above(7, 6),
      7: above(10, 11, 9),
      '>': next === base ? base + 7 : next + (next > base ? -1 : 1),
    };
    return { at, length, pitch: pitches[mark] ?? base, velocity: velocity * (onBeat(at) ? 1 : 0.88) };
  });
};

export const transposed = (notes: Note[], semitones: number, velocity = 1): Note[] =>
  notes.map((note) => ({ ...note, pitch: note.pitch + semitones, velocity: note.velocity * velocity }));

export const softer = (notes: Note[], velocity: number) => transposed(notes, 0, velocity);

/** A second voice to a tune: always the next tone of the chord that lies at least a third below. */
export const secondVoice = (tune: Note[], chords: Chord[]): Note[] =>
  tune.flatMap((note) => {
    const chord = chordAt(chords, note.at);
    if (!chord) return [];
    let pitch = note.pitch - 3;
    while (!chord.tones.includes(modulo(pitch - chord.root, 12))) pitch--;
    return [{ ...note, pitch, velocity: note.velocity * 0.6 }];
  });

/** Lets notes that belong to the harmony ring on until it changes, as a pianist's pedal does. */
export const pedalled = (notes: Note[], chords: Chord[]): Note[] =>
  notes.map((note) => {
    const chord = chordAt(chords, note.at);
    if (!chord || ![0, ...chord.tones].includes(modulo(note.pitch - chord.root, 12))) return note;
    return { ...note, length: Math.max(note.length, chord.at + chord.length - note.at) };
  });

/** One long note, for sounds that only need a beginning and an end. */
export const throughout = (bars: number): Note[] => [{ at: 0, length: bars, pitch: 60, velocity: 0.7 }];
