// What a piece of music is, and the arithmetic that all files here share.

export interface Piece {
  id: string;
  title: string;
  artist: string;
  /** Genre keys, the main one first. */
  genres: string[];
  /** Mood keys. */
  moods: string[];
  bpm: number;
  key: string;
  /** Language code, "zxx" for music without words. */
  language: string;
  seconds: number;
  /** Text with LRC time stamps, one line per sung phrase. */
  lyrics?: string;
}

export interface Stereo {
  left: Float32Array;
  right: Float32Array;
}

export const TAU = 2 * Math.PI;
export const hertz = (pitch: number) => 440 * 2 ** ((pitch - 69) / 12);
export const amplitude = (decibels: number) => 10 ** (decibels / 20);
export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
export const cubed = (value: number) => value * value * value;
export const modulo = (value: number, size: number) => ((value % size) + size) % size;
export const lines = (text: string) => text.trim().split(/\s*\n\s*/);

/** Seeded random numbers, so that a piece sounds the same every time. */
export class Random {
  private state = 2166136261;

  constructor(seed: string) {
    for (let i = 0; i < seed.length; i++) this.state = Math.imul(this.state ^ seed.charCodeAt(i), 16777619);
  }

  /** Between -1 and 1, all values alike: white noise. */
  noise(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return (mixed ^ (mixed >>> 14)) / 2147483648;
  }

  /** Between -width and width, mostly near the middle, as people are. */
  near(width: number): number {
    return ((this.noise() + this.noise() + this.noise()) / 3) * width;
  }
}
