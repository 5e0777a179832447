/// <reference types="node" />
// Opens the program with songs that really play: MP3 files made by LAME and served by the local service.
//
//   const player = await openPlayer(['song', 'gone', 'song']);   // the second one can't be had
//   await player.play(3);                                         // presses the third song of the table
//
// The songs play, but sixteen times as slowly: they go on when the test says so, however long a busy machine takes.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { tone } from '../../../../local/mp3.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import type { Snapshot } from '../../../common/snapshot.ts';
import { type OpenPage, openPage, type PageOptions } from './harness.ts';
import type { Player } from './playpage.ts';

declare const player: Player;

const SECONDS = 40;
/** The slowest that there is. */
const SLOW = 1 / 16;
/** Seconds between two looks at the position; the player takes a longer way for a jump. */
const STEP = 1;

const folder = mkdtempSync(join(tmpdir(), 'songs-'));
/** A chord, so that more than one band of the spectrum has something to show. */
const chord = (time: number) =>
  [220, 554, 1320].reduce((sum, pitch) => sum + 0.2 * Math.sin(2 * Math.PI * pitch * time), 0);
writeFileSync(join(folder, 'song.mp3'), tone(SECONDS, chord));
const lyrics = { song: '[ar:Mina]\n[00:12.00]First\n[00:15.50]Second', plain: 'One\n\nTwo' };
writeFileSync(
  join(folder, 'pieces.json'),
  JSON.stringify(Object.entries(lyrics).map(([id, words]) => ({ id, lyrics: words }))),
);

export type Playing = OpenPage & {
  service: Service;
  catalog: Snapshot;
  /** Presses the picture of a song in the table. */
  play(id: number): Promise<void>;
  /** Waits until the song of that number is heard. */
  heard(id: number): Promise<void>;
  /** What the player bar says: title, and whether the button plays or pauses. */
  bar(): Promise<string[]>;
  /** Moves the sound itself. */
  audio(set: { currentTime?: number; playbackRate?: number }): Promise<void>;
  at(): Promise<number>;
  /** Listens on to that second of the song. */
  listen(to: number): Promise<void>;
  /** Hears the last moments of the song, until it has ended by itself. */
  end(): Promise<void>;
};

/** One song for each name; all of them are on one album by Mina, whose table is open. */
export async function openPlayer(names: string[], options: PageOptions & { port?: number } = {}): Promise<Playing> {
  const service = await serveSongs(options.port);
  const catalog = catalogOf(service.url, names);
  const opened = await openPage({
    snapshot: catalog,
    entry: new URL('./playpage.ts', import.meta.url),
    // What moves to the music keeps a processor busy, and has tests of its own.
    reducedMotion: true,
    ...options,
    bridge: { lyrics: (url) => fetch(url).then((answer) => answer.text()), ...options.bridge },
  });
  const { page } = opened;
  await page.context().grantPermissions(['local-network-access']);
  await page.route(`${service.url}/**`, (route) => route.continue());
  const ids = catalog.tracks.map((track) => track.id);
  await page.evaluate(
    ({ list, slow }) => {
      document.querySelector('audio')!.defaultPlaybackRate = slow;
      player.go({ name: 'songs', ids: list, ctx: 'album:21' });
    },
    { list: ids, slow: SLOW },
  );
  return {
    ...opened,
    service,
    catalog,
    play: (id) => page.locator(`.trow[data-id="${id}"] .pic`).click(),
    async heard(id) {
      const state = () =>
        page.evaluate(() => {
          const { paused, currentTime } = document.querySelector('audio')!;
          return [player.S.cur, !paused && currentTime > 0];
        });
      await vi.waitFor(async () => expect(await state()).toEqual([id, true]), { timeout: 60_000 });
    },
    bar: () =>
      page.evaluate(() =>
        ['np-title', 'b-play'].map((id) => document.getElementById(id)!).map((e) => e.ariaLabel || e.textContent),
      ),
    audio: (set) => page.evaluate((values) => void Object.assign(document.querySelector('audio')!, values), set),
    at: () => page.evaluate(() => document.querySelector('audio')!.currentTime),
    listen: (to) =>
      page.evaluate(
        async ({ end, step }) => {
          const audio = document.querySelector('audio')!;
          while (audio.currentTime < end) {
            const there = new Promise((done) => audio.addEventListener('seeked', done, { once: true }));
            audio.currentTime = Math.min(end, audio.currentTime + step);
            await there;
          }
        },
        { end: to, step: STEP },
      ),
    end: () =>
      page.evaluate(async () => {
        const audio = document.querySelector('audio')!;
        const ended = new Promise((done) => audio.addEventListener('ended', done, { once: true }));
        audio.currentTime = Math.max(audio.currentTime, audio.duration - 0.5);
        audio.playbackRate = 2;
        await ended;
        audio.playbackRate = audio.defaultPlaybackRate;
      }),
    async close() {
      await opened.close();
      await service.close();
    },
  };
}

export function serveSongs(port = 0): Promise<Service> {
  return startService({ port, audioDir: folder });
}

function catalogOf(home: string, names: string[]): Snapshot {
  const tracks = names.map((name, i) => ({
    id: i + 1,
    t: `Song ${i + 1}`,
    a: 'Mina',
    s: 7,
    g: ['citypop', 'pop', 'jazz'],
    d: 187,
    f: 1000 + i,
    u: `${home}/demo/${name}/a/t_${i + 1}`,
    ly: `${home}/demo/${name}/words`,
  }));
  return {
    ...{ v: 1, at: '2026-03-14T21:04:00Z', hash: 'a', base: home, playlists: [] },
    tracks,
    sites: [
      { id: 7, n: 'Mina Room', a: 'Mina', u: 'https://mina.example/', cc: 'KR', p: 'mina_01', d: 'Night songs.' },
    ],
    albums: [{ id: 21, s: 7, t: 'Six', a: 'Mina', tr: tracks.map((track) => track.id), f: 1000 }],
    labels: { en: { g: { citypop: 'City pop', pop: 'Pop' }, m: {}, main: ['pop'], p: {} } },
    charts: { global: [], genre: {} },
  };
}
