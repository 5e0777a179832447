// The words of all songs in one document. The visitor page asks for it when somebody searches the lyrics, too. It is
// kept in the bucket and made anew once the songs that have lyrics, or their words, are others.
import { type Env, KEY, sha256Hex } from '../common.ts';
import { loadDb } from '../store/db.ts';
import { normalizeCatalog, pageSource } from './pagedata.ts';
import { newestFirst } from './songorder.ts';

const INDEX = 'meta/lyidx.json';
const JSON_TYPE = 'application/json; charset=utf-8';
const MAX_SONGS = 2000;
const MAX_CHARS = 12_000;
/** So many files are read side by side. */
const AT_ONCE = 25;

/** GET and HEAD `/api/lyrics`. */
export async function lyricsIndex(request: Request, env: Env): Promise<Response> {
  const songs = await songsWithLyrics(env);
  const versions = songs.map(({ id, ly }) => `${id}:${ly}`).sort();
  const fp = (await sha256Hex(versions.join('|'))).slice(0, 16);
  const stored = await (await env.BUCKET.get(INDEX))?.text();
  const text = stored?.startsWith(`{"v":1,"fp":"${fp}"`) ? stored : await makeIndex(env, fp, songs);
  return new Response(request.method === 'HEAD' ? null : text, {
    headers: {
      'content-type': JSON_TYPE,
      'cache-control': 'public, max-age=300',
      'x-content-type-options': 'nosniff',
    },
  });
}

/** Subtitles as plain lines: no numbers, times or styling, and nothing twice in a row. */
export function lyricLines(srt: string): string {
  const kept: string[] = [];
  for (const raw of srt.replace(/^\ufeff/, '').split(/\r?\n/)) {
    if (raw.includes('-->')) continue;
    const line = raw.replace(/<[^<>]*>|\{\\[^{}]*\}/g, '').trim();
    if (line !== '' && !/^\d+$/.test(line) && line !== kept.at(-1)) kept.push(line);
  }
  return kept.join('\n');
}

async function songsWithLyrics(env: Env): Promise<{ id: string; ly?: string }[]> {
  const { tracks } = normalizeCatalog(pageSource((await loadDb(env)).db));
  return tracks
    .filter(({ ly }) => ly)
    .sort(newestFirst)
    .slice(0, MAX_SONGS);
}

async function makeIndex(env: Env, fp: string, songs: { id: string }[]): Promise<string> {
  const l: Record<string, string> = {};
  for (let from = 0; from < songs.length; from += AT_ONCE) {
    const group = songs.slice(from, from + AT_ONCE);
    const texts = await Promise.all(group.map(({ id }) => readLyrics(env, id)));
    for (const [i, { id }] of group.entries()) if (texts[i]) l[id] = texts[i];
  }
  const text = JSON.stringify({ v: 1, fp, l });
  await env.BUCKET.put(INDEX, text, { httpMetadata: { contentType: JSON_TYPE } });
  return text;
}

/** A file that can't be read leaves its song out. */
async function readLyrics(env: Env, id: string): Promise<string> {
  try {
    const lyrics = await env.BUCKET.get(KEY.lyrics(id));
    return lyrics ? lyricLines(await lyrics.text()).slice(0, MAX_CHARS) : '';
  } catch {
    return '';
  }
}
