/// <reference types="node" />
// For the tests of the visitor page: the built site in its own runtime, with songs that can really be heard, seen in
// Chromium through a line that a test can cut. The build must be there (`TVR_BUILD=site,local npx vitest` makes it).

import { createServer, request, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { tone } from '../../../../../local/mp3.ts';
import type { Client, Site } from '../../../../../local/site/index.ts';
import { loneSite } from '../../../../../local/site/ready.ts';
import { addSong, expectOk } from '../../../../../local/site/seed.ts';
import { openTab } from '../../../../../local/tabs.ts';

/** The site counts no plays of robots, and Chromium without a window calls itself one. */
const AGENT = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36';
const RATE = 44_100;
const DATABASE = 'meta/db.json';

export interface TestSite {
  site: Site;
  artist: Client;
  /** The songs' ids by title. */
  songs: Map<string, string>;
  line: Line;
  open(path: string, options?: OpenOptions): Promise<Page>;
  close(): Promise<void>;
}

export type OpenOptions = BrowserContextOptions & { phone?: boolean; prepare?: (page: Page) => Promise<void> };

export interface Line {
  url: string;
  /** Paths of the requests so far, with their method. */
  asked: string[];
  /** Lets so many more bytes of sound through, then nothing. */
  cutAfter(bytes: number): void;
  mend(): void;
}

export interface TestSong {
  title: string;
  seconds?: number;
  hz?: number;
  lyrics?: string;
  fields?: object;
  /** Nobody plays it: it is only a record, written together with all others of its kind. */
  isSilent?: boolean;
}

type Records = Record<string, object>;

/** Expects something as soon as this machine gets there. Unlike `expect.poll` it also serves tests that run together. */
export const soon = <T>(get: () => T | Promise<T>) =>
  new Proxy({} as ReturnType<typeof expect.poll<T>>, {
    get: (_, matcher: 'toBe') => (expected: T) =>
      vi.waitFor(async () => expect(await get())[matcher](expected), { timeout: 40_000 }),
  });

/** Songs are published in the order given, so the last one is the newest. */
export async function openTestSite(
  songs: TestSong[],
  albums?: (artist: Client, ids: Map<string, string>) => Promise<unknown>,
): Promise<TestSite> {
  const { site, artist } = await loneSite();
  const ids = new Map<string, string>();
  for (const { title, seconds = 30, hz = 440, lyrics, fields, isSilent } of songs) {
    ids.set(title, `t_${ids.size}`);
    if (isSilent) continue;
    const song = { title, duration: Math.max(30, seconds), ...fields };
    const id = await addSong(artist, song, pitch(seconds, hz), '?defer=1');
    if (lyrics) expectOk(await artist.ask('PUT', `/api/admin/tracks/${id}/lyrics`, lyrics));
    ids.set(title, id);
  }
  if (songs.some(({ isSilent }) => isSilent)) await addSilent(site, songs, ids);
  await albums?.(artist, ids);
  expectOk(await artist.ask('POST', '/api/admin/commit'));
  const line = await openLine(site.url);
  return {
    site,
    artist,
    songs: ids,
    line,
    async open(path, { phone = false, prepare, ...options } = {}) {
      const page = await openTab({
        userAgent: AGENT,
        locale: 'en-US',
        viewport: phone ? { width: 390, height: 844 } : { width: 1440, height: 900 },
        hasTouch: phone,
        ...options,
      });
      await prepare?.(page);
      await page.goto(line.url + path);
      return page;
    },
    async close() {
      line.close();
      await site.stop();
    },
  };
}

/** They are like the first song with a sound, but for what is said about it. */
async function addSilent(site: Site, songs: TestSong[], ids: Map<string, string>): Promise<void> {
  const db = await (await site.bucket.get(DATABASE))!.json<{ tracks: Records }>();
  const [heard] = Object.values(db.tracks);
  const tracks = songs.map(({ title, isSilent, fields }) => {
    const id = ids.get(title)!;
    const silent = { ...heard, id, title, genres: ['lofi'], lyrics_v: undefined, ...fields };
    return [id, isSilent ? silent : db.tracks[id]];
  });
  await site.bucket.put(DATABASE, JSON.stringify({ ...db, tracks: Object.fromEntries(tracks) }));
}

const tones = new Map<string, Uint8Array<ArrayBuffer>>();

/** A real MP3 with one pitch, 32 KB a second. */
function pitch(seconds: number, hz: number): Uint8Array<ArrayBuffer> {
  const name = `${seconds} ${hz}`;
  const file =
    tones.get(name) ?? tone(seconds, (time) => 0.4 * Math.sin(2 * Math.PI * hz * time), { rate: RATE, kbps: 256 });
  tones.set(name, file);
  return file;
}

/** Stands between the browser and the site. */
async function openLine(to: string): Promise<Line & { close(): void }> {
  const asked: string[] = [];
  const open = new Set<ServerResponse>();
  let left = Number.POSITIVE_INFINITY;
  const server = createServer((incoming, answer) => {
    const path = incoming.url ?? '/';
    asked.push(`${incoming.method} ${path}`);
    const isSound = path.startsWith('/a/');
    if (isSound && left <= 0) {
      incoming.socket.destroy();
      return;
    }
    open.add(answer);
    answer.on('close', () => open.delete(answer));
    // A connection that was kept could be closed by the site just as the next request goes out.
    const options = { method: incoming.method, headers: incoming.headers, agent: false };
    const outgoing = request(to + path, options, (reply) => {
      answer.writeHead(reply.statusCode ?? 502, reply.headers);
      reply.on('data', (chunk: Buffer) => {
        if (isSound) left -= chunk.length;
        if (isSound && left <= 0) answer.destroy();
        else answer.write(chunk);
      });
      reply.on('end', () => answer.end());
    });
    outgoing.on('error', () => answer.destroy());
    incoming.pipe(outgoing);
  });
  server.keepAliveTimeout = 0;
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    cutAfter(bytes) {
      left = bytes;
    },
    mend() {
      left = Number.POSITIVE_INFINITY;
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
