// The `tvrfile` scheme, by which the page shows and plays files that it can't read itself: songs of the local library,
// stored picture copies and private songs of the member's own site. Beside it, the rule that lets the visualiser analyse
// what artist sites stream.
import { createReadStream, readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { Readable } from 'node:stream';
import { protocol, session } from 'electron';
import { dataFile } from '../base/files.ts';

type SongFile = 'audio' | 'jpg' | 'lrc';

const TYPES: Record<string, string> = {
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  wav: 'audio/wav',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
};
const LYRICS_TYPE = 'text/plain; charset=utf-8';

const SONG_PATH = /^\/([0-9a-f]{20})\.(audio|jpg|lrc)$/;
const PICTURE_PATH = /^\/([0-9a-f]{20}\.(?:jpg|jpeg|png|webp))$/;
const STUDIO_PATH = /^\/(\d{1,10})\/([a-z0-9_-]{1,64})$/;

/** The file of a song of the local library, when the library has one of that kind. */
export let songFile: (id: string, kind: SongFile) => string | null = () => null;
let studioSong: (channel: number, track: string, range: string | null) => Response | Promise<Response> = missing;

/** The local library says here where its songs lie. */
export function songsFrom(lookup: typeof songFile) {
  songFile = lookup;
}

/** The artist studio answers here for songs of the member's own site. */
export function studioSongsFrom(answer: typeof studioSong) {
  studioSong = answer;
}

/** Has to run before the shell is ready. */
export function registerScheme() {
  const privileges = { standard: true, secure: true, stream: true, supportFetchAPI: true, corsEnabled: true };
  protocol.registerSchemesAsPrivileged([{ scheme: 'tvrfile', privileges }]);
}

export function localFiles() {
  protocol.handle('tvrfile', answerFile);
}

export async function answerFile(request: Request): Promise<Response> {
  const { hostname, pathname } = new URL(request.url);
  const range = request.headers.get('range');
  if (hostname === 'stu') {
    const [, channel, track] = STUDIO_PATH.exec(pathname) ?? [];
    return track ? studioSong(Number(channel), track, range) : missing();
  }
  if (hostname === 'upimg') return pictureCopy(PICTURE_PATH.exec(pathname)?.[1]);
  const [, id, kind] = SONG_PATH.exec(pathname) ?? [];
  const file = hostname === 'song' && id ? songFile(id, kind as SongFile) : null;
  return file ? part(file, kind === 'lrc' ? LYRICS_TYPE : typeOf(file), range) : missing();
}

/** Artist sites need not send the header for the player's sake. */
export function allowMediaCors() {
  const filter = { urls: ['http://*/*', 'https://*/*'], types: ['media' as const] };
  session.defaultSession.webRequest.onHeadersReceived(filter, ({ responseHeaders }, done) => {
    const others = Object.entries(responseHeaders ?? {}).filter(
      ([name]) => name.toLowerCase() !== 'access-control-allow-origin',
    );
    done({ responseHeaders: { ...Object.fromEntries(others), 'Access-Control-Allow-Origin': ['*'] } });
  });
}

function pictureCopy(name: string | undefined): Response {
  try {
    if (name)
      return new Response(readFileSync(dataFile(`upimg/${name}`)), { headers: { 'content-type': typeOf(name) } });
  } catch {
    // Not there.
  }
  return missing();
}

/** The file, or the one range of it that was asked for, straight from the disk. */
function part(file: string, type: string, range: string | null): Response {
  const info = statSync(file, { throwIfNoEntry: false });
  if (!info?.isFile()) return missing();
  const { size } = info;
  const headers: Record<string, string> = {
    'content-type': type,
    'access-control-allow-origin': '*',
    'accept-ranges': 'bytes',
  };
  const asked = size > 0 ? rangeOf(range, size) : undefined;
  if (asked === 'none') return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  const { start, end } = asked ?? { start: 0, end: size - 1 };
  headers['content-length'] = String(end - start + 1);
  if (asked) headers['content-range'] = `bytes ${start}-${end}/${size}`;
  const bytes = size > 0 ? (Readable.toWeb(createReadStream(file, { start, end })) as ReadableStream) : null;
  return new Response(bytes, { status: asked ? 206 : 200, headers });
}

/** The bytes that the header asks for, "none" when the file has no such bytes, nothing when it asks for no one range. */
function rangeOf(header: string | null, size: number): { start: number; end: number } | 'none' | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (from === undefined || to === undefined) return undefined;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(size - 1, Number(to)) : size - 1;
  return start > end || start >= size ? 'none' : { start, end };
}

const typeOf = (file: string) => TYPES[extname(file).slice(1).toLowerCase()] ?? 'application/octet-stream';

function missing(): Response {
  return new Response(null, { status: 404 });
}
