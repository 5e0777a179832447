// The mixing desk: a score becomes two channels of sound.

import { amplitude, clamp, hertz, type Piece, Random, type Stereo } from './basics.ts';
import { type Clock, curve, type Echo, type Effect, echoes, type Room, reverberation } from './effects.ts';
import { master } from './mastering.ts';
import { HAIR, type Note, song } from './notation.ts';
import { silence, type Tone, type Voice } from './voices.ts';

export type Part = [voice: Voice, notes: Note[]];

interface Track {
  parts: Part[];
  mix: {
    /** Decibels. */
    level: number;
    /** From -1, left, to 1, right. */
    pan?: number;
    /** How much goes into the room and the echo, 0 to 1. */
    room?: number;
    echo?: number;
    /** Seconds that the player is free with time, behind the beat, and needs from one note of a chord to the next. */
    loose?: number;
    late?: number;
    roll?: number;
  };
  effects?: Effect[];
}

export interface Score extends Omit<Piece, 'seconds' | 'lyrics'> {
  bars: number;
  /** Beats in a bar, 4 unless told. */
  beats?: number;
  /** Where the second of two sixteenths falls: 0.5 is straight, 0.67 a triplet. */
  swing?: number;
  /** A curve of factors: rubato, and the slowing at the end. */
  tempo?: string;
  /** Seconds after the last bar for the sound to die away. */
  tail: number;
  /** See `song`. */
  tune: string;
  room: Room;
  echo?: Echo;
  /** For the whole mix. */
  effects?: Effect[];
  band: (tune: Note[]) => Track[];
}

/** Bars in which tempo is measured out evenly. */
const GRID = 1 / 32;

/** From bars to seconds, with swing and changes of tempo. */
const timing = ({ bpm, bars, beats = 4, swing = 0.5, tempo = '0:1' }: Score) => {
  const factor = curve(tempo, (bar) => bar);
  const seconds = new Float64Array((bars + 8) / GRID);
  for (let i = 1; i < seconds.length; i++) {
    seconds[i] = seconds[i - 1] + (60 * beats * GRID) / (bpm * factor(i * GRID));
  }
  return (bar: number): number => {
    const pair = Math.floor(bar * 8 + HAIR);
    const way = bar * 8 - pair;
    const swung = way < 0.5 ? way * 2 * swing : swing + (way - 0.5) * 2 * (1 - swing);
    const exact = clamp((pair + swung) / 8 / GRID, 0, seconds.length - 2);
    const index = Math.floor(exact);
    return seconds[index] + (seconds[index + 1] - seconds[index]) * (exact - index);
  };
};

/** Whole seconds: the last ones are for the sound to die away. */
export const duration = (score: Score) => Math.ceil(timing(score)(score.bars) + score.tail);

/** The words with LRC time stamps, taken from the notes they are sung to. */
export const lyrics = (score: Score): string | undefined => {
  const time = timing(score);
  const stamped = song(score.tune).words.map(([bar, text]) => {
    const minutes = String(Math.floor(time(bar) / 60)).padStart(2, '0');
    return `[${minutes}:${(time(bar) % 60).toFixed(2).padStart(5, '0')}]${text}`;
  });
  return stamped.length ? stamped.join('\n') : undefined;
};

/** Adds a sound to another from a sample on. */
const add = (to: Stereo, sound: Stereo, at = 0, left = 1, right = left) => {
  const end = Math.min(sound.left.length, to.left.length - at);
  for (let i = 0; i < end; i++) {
    to.left[at + i] += sound.left[i] * left;
    to.right[at + i] += sound.right[i] * right;
  }
};

/** In the last bar everybody plays once more and lets it ring until `end`. */
const settled = (notes: Note[], last: number, end: number): Note[] =>
  notes
    .filter(({ at }) => at < last + HAIR)
    .map((note) => (note.at + note.length > last + HAIR ? { ...note, length: end - note.at } : note));

/** Plays notes as people do: a little loose in time and strength. */
const perform = (
  [voice, notes]: Part,
  { loose = 0.006, late = 0, roll = 0 }: Track['mix'],
  sound: Stereo,
  clock: Clock,
) => {
  const { rate, time, random } = clock;
  let before: Note | undefined;
  let order = 0;
  for (const note of notes) {
    const start = time(note.at);
    const tied = before && Math.abs(before.at + before.length - note.at) < HAIR;
    order = before?.at === note.at ? order + 1 : 0;
    const tone: Tone = {
      pitch: note.pitch,
      frequency: hertz(note.pitch),
      velocity: clamp(note.velocity * (1 + random.near(0.1)), 0.05, 1),
      seconds: time(note.at + note.length) - start,
      from: before && tied ? before.pitch : note.pitch - 0.4,
    };
    const at = Math.max(0, start + late + order * roll + random.near(loose));
    add(sound, voice(tone, rate, random), Math.round(at * rate));
    before = note;
  }
};

/** Plays all tracks of a score and mixes them. */
export const play = (score: Score, rate: number): Stereo => {
  const { id, bpm, bars, beats = 4, tail, effects = [] } = score;
  const length = duration(score) * rate;
  const shared = { rate, beat: 60 / bpm, time: timing(score) };
  const end = bars + (tail * bpm) / (90 * beats);
  const [mix, room, echo, sound] = [silence(length), silence(length), silence(length), silence(length)];
  score.band(song(score.tune).notes).forEach((track, index) => {
    const clock = { ...shared, random: new Random(`${id} ${index}`) };
    sound.left.fill(0);
    sound.right.fill(0);
    for (const [voice, notes] of track.parts) perform([voice, settled(notes, bars - 1, end)], track.mix, sound, clock);
    for (const effect of track.effects ?? []) effect(sound, clock);
    const { level, pan = 0, room: toRoom = 0, echo: toEcho = 0 } = track.mix;
    const [left, right] = [amplitude(level) * Math.sqrt(1 - pan), amplitude(level) * Math.sqrt(1 + pan)];
    add(mix, sound, 0, left, right);
    if (toRoom) add(room, sound, 0, left * toRoom, right * toRoom);
    if (toEcho) add(echo, sound, 0, left * toEcho, right * toEcho);
  });
  const clock = { ...shared, random: new Random(id) };
  if (score.echo) {
    echoes(score.echo)(echo, clock);
    add(mix, echo);
    add(room, echo, 0, 0.3);
  }
  reverberation(score.room)(room, clock);
  add(mix, room);
  for (const effect of effects) effect(mix, clock);
  master(mix, clock);
  const fade = tail * rate;
  for (let i = 0; i < fade; i++) {
    const gain = Math.sin((Math.PI * i) / fade / 2) ** 2;
    mix.left[length - 1 - i] *= gain;
    mix.right[length - 1 - i] *= gain;
  }
  return mix;
};
