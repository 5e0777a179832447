// Twelve pieces of music, free of anybody's rights: written, played and mixed by code. `pieces` tells what there is,
// `render` plays.

import type { Piece, Stereo } from './basics.ts';
import { duration, lyrics, play, type Score } from './desk.ts';
import { cloudStop } from './pieces/cloud-stop.ts';
import { hanabi } from './pieces/hanabi-1998.ts';
import { harvest } from './pieces/harvest-slowly.ts';
import { siesta } from './pieces/la-siesta-larga.ts';
import { lastTrain } from './pieces/last-train.ts';
import { longWayRound } from './pieces/long-way-round.ts';
import { nightAquarium } from './pieces/night-aquarium.ts';
import { praca } from './pieces/praca-ao-meio-dia.ts';
import { quicksilver } from './pieces/quicksilver.ts';
import { regarde } from './pieces/regarde-plus-longtemps.ts';
import { sonntag } from './pieces/sonntag-im-park.ts';
import { umbrellaWeather } from './pieces/umbrella-weather.ts';

const scores: Score[] = [
  umbrellaWeather,
  nightAquarium,
  longWayRound,
  hanabi,
  praca,
  cloudStop,
  regarde,
  quicksilver,
  sonntag,
  siesta,
  lastTrain,
  harvest,
];

export const pieces: Piece[] = scores.map((score) => {
  const { id, title, artist, genres, moods, bpm, key, language } = score;
  const words = lyrics(score);
  const piece = { id, title, artist, genres, moods, bpm, key, language, seconds: duration(score) };
  return words ? { ...piece, lyrics: words } : piece;
});

/** Plays a piece. The same piece at the same sample rate always gives the same samples. */
export const render = (id: string, sampleRate = 44100): Stereo => {
  const score = scores.find((one) => one.id === id);
  if (!score) throw new Error(`No piece is called ${id}`);
  return play(score, sampleRate);
};
