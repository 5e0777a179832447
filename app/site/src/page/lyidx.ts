// The words of all songs in one document, which the visitor page asks for when somebody searches the lyrics, too. It is
// kept in the bucket. When the songs that have lyrics, or their words, are others, the new one is put together from the
// pieces of the old one, so that only the new words have to be read.

import { sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { siteBox } from '../common/memory.ts';
import type { Call, Route } from '../routes.ts';
import { loadDb } from '../store/db.ts';
import { getJson, KEY } from '../store/objects.ts';
import { normalizeCatalog, pageSource } from './pagedata.ts';
import { newestFirst } from './songorder.ts';

const INDEX = 'meta/lyidx.json';
/** Which piece of the index belongs to which song. */
const PIECES = 'meta/lyidx_pieces.json';
const JSON_TYPE = 'application/json; charset=utf-8';
const MAX_SONGS = 2000;
const MAX_CHARS = 12_000;
/** So many files are read side by side. */
const AT_ONCE = 25;
/** So many files are read for one answer. What is left over comes with the next ones. */
const A_REQUEST = 200;
const CACHED = 'public, max-age=300';

interface Song {
  id: string;
  /** The song's key with the version of its words. */
  words: string;
}

/** The song's entry in the document, as the bytes that stand there; empty for a song without any words. */
type Piece = Uint8Array;
interface Pieces {
  fp: string;
  sizes: [words: string, bytes: number][];
}

const utf8 = new TextEncoder();
const COMMA = 0x2c;
const END = utf8.encode('}}');

export const lyricsRoutes: Route[] = [['GET HEAD', '/api/lyrics', lyricsIndex]];

export async function lyricsIndex({ request, env }: Call): Promise<Response> {
  const { songs, fp } = await wanted(env);
  const stored = await env.BUCKET.get(INDEX);
  const answer = (body: BodyInit, cache = CACHED) =>
    new Response(request.method === 'HEAD' ? null : body, {
      headers: { 'content-type': JSON_TYPE, 'cache-control': cache, 'x-content-type-options': 'nosniff' },
    });
  if (stored?.customMetadata?.['fp'] === fp) return answer(stored.body);
  const made = await makeIndex(env, songs, stored);
  return answer(made.index, made.fp === fp ? CACHED : 'no-store');
}

/** Subtitles as plain lines: no numbers, times or styling, and nothing twice in a row. */
export function lyricLines(srt: string): string {
  const kept: string[] = [];
  for (const raw of srt.replace(/^\ufeff/, '').split('\n')) {
    if (raw.includes('-->')) continue;
    const isStyled = raw.includes('<') || raw.includes('{');
    const line = (isStyled ? raw.replace(/<[^<>]*>|\{\\[^{}]*\}/g, '') : raw).trim();
    if (line !== '' && line !== kept.at(-1) && !/^\d+$/.test(line)) kept.push(line);
  }
  return kept.join('\n');
}

/** The songs whose words belong into the index. They are looked up once for each state of the database. */
async function wanted(env: Env): Promise<{ songs: Song[]; fp: string }> {
  const memo = siteBox(env, 'lyidx', () => ({ db: '', songs: [] as Song[], fp: '' }));
  const state = (await env.BUCKET.head(KEY.db))?.etag ?? 'none';
  if (memo.db === state) return memo;
  const { tracks } = normalizeCatalog(pageSource((await loadDb(env)).db));
  const songs = tracks
    .filter(({ ly }) => ly)
    .sort(newestFirst)
    .slice(0, MAX_SONGS)
    .map(({ id, ly }) => ({ id, words: `${id}:${ly}` }));
  return Object.assign(memo, { db: state, songs, fp: await fingerprint(songs) });
}

async function fingerprint(songs: Song[]): Promise<string> {
  const versions = songs.map(({ words }) => words).sort();
  return (await sha256Hex(versions.join('|'))).slice(0, 16);
}

async function makeIndex(
  env: Env,
  songs: Song[],
  stored: R2ObjectBody | null,
): Promise<{ index: Uint8Array; fp: string }> {
  const pieces = stored ? await readPieces(env, stored) : new Map<string, Piece>();
  const missing = songs.filter(({ words }) => !pieces.has(words)).slice(0, A_REQUEST);
  for (let from = 0; from < missing.length; from += AT_ONCE) {
    await Promise.all(
      missing.slice(from, from + AT_ONCE).map(async ({ id, words }) => {
        const piece = await makePiece(env, id).catch(() => undefined);
        if (piece) pieces.set(words, piece);
      }),
    );
  }
  const held = songs.filter(({ words }) => pieces.has(words));
  const fp = await fingerprint(held);
  const index = join(
    fp,
    held.map(({ words }) => pieces.get(words)!),
  );
  const sizes = held.map(({ words }): [string, number] => [words, pieces.get(words)!.length]);
  const httpMetadata = { contentType: JSON_TYPE };
  await env.BUCKET.put(INDEX, index, { httpMetadata, customMetadata: { fp } });
  await env.BUCKET.put(PIECES, JSON.stringify({ fp, sizes } satisfies Pieces), { httpMetadata });
  return { index, fp };
}

/** Cuts the stored index up again. */
async function readPieces(env: Env, stored: R2ObjectBody): Promise<Map<string, Piece>> {
  const [{ data }, buffer] = await Promise.all([getJson<Pieces>(env, PIECES), stored.arrayBuffer()]);
  const pieces = new Map<string, Piece>();
  if (data?.fp !== stored.customMetadata?.['fp'] || !data) return pieces;
  let at = headOf(data.fp).length;
  for (const [words, size] of data.sizes) {
    pieces.set(words, new Uint8Array(buffer, at, size));
    if (size > 0) at += size + 1;
  }
  return pieces;
}

async function makePiece(env: Env, id: string): Promise<Piece> {
  const lyrics = await env.BUCKET.get(KEY.lyrics(id));
  const lines = lyrics ? lyricLines(await lyrics.text()).slice(0, MAX_CHARS) : '';
  return utf8.encode(lines && JSON.stringify({ [id]: lines }).slice(1, -1));
}

function headOf(fp: string): string {
  return `{"v":1,"fp":"${fp}","l":{`;
}

function join(fp: string, all: Piece[]): Uint8Array {
  const pieces = all.filter(({ length }) => length > 0);
  const head = utf8.encode(headOf(fp));
  const commas = Math.max(pieces.length - 1, 0);
  const index = new Uint8Array(pieces.reduce((size, { length }) => size + length, head.length + commas + END.length));
  // A comma everywhere; the pieces cover all but those between them.
  index.fill(COMMA);
  index.set(head);
  index.set(END, index.length - END.length);
  let at = head.length;
  for (const piece of pieces) {
    index.set(piece, at);
    at += piece.length + 1;
  }
  return index;
}
