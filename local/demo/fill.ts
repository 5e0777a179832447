// Makes an empty artist site the site of one of the demo's artists, the way their own programs would: through its API.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { TERMS } from '../../app/common/service.ts';
import { demoFolder } from '../service/demo.ts';
import type { Client, Site } from '../site/index.ts';
import { expectOk } from '../site/seed.ts';

export type DemoArtist = {
  name: string;
  country: string;
  lang: string;
  description: string;
  footer: string;
  /** The folder of the pictures; banner, portrait and covers are named without their ending. */
  art: string;
  banner?: string;
  profile: string;
  color: string;
  socials: { key: string; url: string }[];
  menus: { id: string; label: string; main: string }[];
  /** In the order in which they are uploaded: the last one is the newest. */
  songs: DemoSong[];
  /** An album needs ten songs to be public; a song may be on several. */
  albums: { title: string; cover: string; songs: string[] }[];
};
export type DemoSong = {
  title: string;
  /** Where it isn't the artist alone. */
  artist?: string;
  /** The sound is one of the pieces of `music/`. The words follow its time stamps, line by line. */
  piece: string;
  cover: string;
  genres: string[];
  langs: string[];
  words?: string;
};
/** A piece of music as the folder's `pieces.json` lists it. */
export type Piece = { id: string; seconds: number; moods: string[]; lyrics?: string };

const DAY_MS = 24 * 3600 * 1000;
/** The songs came out so far apart. */
const APART_MS = 17 * DAY_MS;
const WEBP = { 'content-type': 'image/webp' };

/**
 * `client` is the artist at work on the site, whose objects lie below `prefix` in the bucket. `music` is a folder; `said`
 * hears of every song that is done.
 */
export async function fillSite(
  site: Site,
  client: Client,
  prefix: string,
  artist: DemoArtist,
  music: string,
  said: () => void,
) {
  const pieces: Piece[] = JSON.parse(readFileSync(join(music, 'pieces.json'), 'utf8'));
  const art = (name: string) => join(demoFolder(artist.art), `${name}.webp`);
  await introduce(client, artist, art);
  const ids = new Map<string, string>();
  for (const song of artist.songs) {
    const piece = pieces.find((one) => one.id === song.piece)!;
    const sound = readFileSync(join(music, `${piece.id}.mp3`));
    ids.set(song.title, await upload(client, song, piece, sound, art(song.cover)));
    said();
  }
  for (const { title, cover, songs: titles } of artist.albums) {
    const track_ids = titles.map((name) => ids.get(name));
    const { album } = expectOk(await client.ask('POST', '/api/admin/albums', { title, track_ids })).json;
    await picture(client, `/api/admin/albums/${album.id}/cover`, art(cover), 200);
  }
  await date(site, `${prefix}meta/db.json`);
  expectOk(await client.ask('POST', '/api/admin/commit'));
}

/** Everything was uploaded in a few seconds, which would leave its order to chance. */
async function date(site: Site, key: string) {
  type Item = { created_at: string; published_at?: string };
  type Items = Record<string, Item>;
  const db = await (await site.bucket.get(key))!.json<{ tracks: Items; albums: Items }>();
  for (const items of [db.tracks, db.albums].map(Object.values) as Item[][]) {
    for (const [i, item] of items.entries()) {
      const time = new Date(Date.now() - (items.length - i) * APART_MS);
      item.created_at = item.published_at = `${time.toISOString().slice(0, 19)}Z`;
    }
  }
  await site.bucket.put(key, JSON.stringify(db));
}

async function introduce(client: Client, artist: DemoArtist, art: (name: string) => string) {
  const { name, country, lang, description, footer, color, socials, menus, banner, profile } = artist;
  const texts = { name, artist_name: name, description, footer };
  const about = { ...texts, country, default_lang: lang, socials, terms_ack: TERMS };
  expectOk(await client.ask('PUT', '/api/admin/site', about));
  if (banner) expectOk(await client.ask('PUT', '/api/admin/site/banner', readFileSync(art(banner)), WEBP));
  const headers = { ...WEBP, 'x-tvr-color': color };
  expectOk(await client.ask('PUT', '/api/admin/site/profile', readFileSync(art(profile)), headers));
  const small = await sharp(art(profile)).resize(400, 400).webp({ quality: 88 }).toBuffer();
  expectOk(await client.ask('PUT', '/api/admin/site/profile/small', small, WEBP));
  expectOk(await client.ask('PUT', '/api/admin/skin', { name: 'dark' }));
  expectOk(await client.ask('PUT', '/api/admin/menus', { menus }));
}

async function upload(client: Client, song: DemoSong, piece: Piece, sound: Uint8Array, cover: string) {
  const { title, artist, genres, langs } = song;
  const record = { title, artist, genres, langs, duration: piece.seconds };
  const { track } = expectOk(await client.ask('POST', '/api/admin/tracks?defer=1', record)).json;
  const path = `/api/admin/tracks/${track.id}`;
  expectOk(await client.ask('PUT', `${path}/audio?defer=1`, sound, { 'content-type': 'audio/mpeg' }));
  await picture(client, `${path}/image`, cover, 100);
  if (song.words) expectOk(await client.ask('PUT', `${path}/lyrics`, subtitles(song.words, piece)));
  return track.id as string;
}

/** The large picture goes first; the small one names it. */
async function picture(client: Client, path: string, file: string, small: number) {
  const large = expectOk(await client.ask('PUT', `${path}?s=l`, readFileSync(file), WEBP)).json.large;
  const bytes = await sharp(file).resize(small, small).webp({ quality: 88 }).toBuffer();
  expectOk(await client.ask('PUT', path, bytes, { ...WEBP, 'x-tvr-large': large.v }));
}

/** The words at the piece's own times, as SRT. */
export function subtitles(words: string, piece: Pick<Piece, 'lyrics' | 'seconds'>): string {
  const starts = [...(piece.lyrics ?? '').matchAll(/^\[(\d+):([\d.]+)\]/gm)].map(
    ([, m, s]) => Number(m) * 60 + Number(s),
  );
  const lines = words.trim().split(/\s*\n\s*/);
  return lines
    .map((line, i) => {
      const start = starts[i] ?? piece.seconds;
      const end = Math.min(starts[i + 1] ?? piece.seconds, start + 8);
      return `${i + 1}\n${clock(start)} --> ${clock(end)}\n${line}\n`;
    })
    .join('\n');
}

function clock(seconds: number): string {
  return new Date(Math.round(seconds * 1000)).toISOString().slice(11, 23).replace('.', ',');
}
