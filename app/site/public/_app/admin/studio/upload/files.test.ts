/*
 * Sends made-up file names through `usable` and `songsOf`, one after the other as for a real drop.
 * The files are empty, since only their names are looked at.
 */
import { expect, it } from 'vitest';
import type { AdminState } from '../../state.ts';
import { songsOf, usable, usualGenre } from './files.ts';

/**
 * With no genres and no codes nothing in a bracket is understood, so only pairing and titles are
 * tested.
 */
const CONTEXT = { genres: {}, moods: [], moodMax: 2, langs: [], codes: null };
const given = (...names: string[]) => songsOf(usable(names.map((name) => new File([], name))), CONTEXT);

it('pairs pictures and lyrics with the songs that have their name, and takes 50 songs of a drop', () => {
  const songs = given(
    'song.jpg',
    'Song.WAV',
    'Song.mp3',
    'SONG.lrc',
    'Song.png',
    'Track.final.mp3',
    'Track.srt',
    'a.txt',
  );
  // Of two pictures with the same base name the first in the drop wins, and case doesn't matter.
  expect(songs.map((one) => [one.file.name, one.picture?.name, one.lyrics?.name])).toEqual([
    ['Song.WAV', 'song.jpg', 'SONG.lrc'],
    ['Song.mp3', 'song.jpg', 'SONG.lrc'],
    ['Track.final.mp3', undefined, undefined],
  ]);
  const many = given(...Array.from({ length: 60 }, (_, i) => `${i}.mp3`), '49.jpg', '55.jpg');
  expect(many).toHaveLength(50);
  expect(many[49]).toMatchObject({ title: '49', picture: { name: '49.jpg' } });
});

it.each([
  ['.mp3', '.mp3'],
  [' (1).mp3', '(1)'],
  [`${'🎵'.repeat(120)}.mp3`, '🎵'.repeat(100)],
])('gives every song a title that the site takes: %s', (name, title) => {
  // The cut counts whole characters, so an emoji of two UTF-16 units isn't split.
  expect(given(name)[0]!.title).toBe(title);
});

it('proposes the genre of most songs', () => {
  // 'x' is the second genre of each track that has one. It would win if more than the first were
  // counted.
  const site = (...genres: string[]) => ({ tracks: genres.map((key) => ({ genres: key ? [key, 'x'] : [] })) });
  const usual = (...genres: string[]) => usualGenre(site(...genres) as unknown as AdminState);
  expect([usual('rock', 'jazz', 'jazz'), usual('rock', 'jazz'), usual(''), usual()]).toEqual([
    'jazz',
    'rock',
    'pop',
    'pop',
  ]);
});
