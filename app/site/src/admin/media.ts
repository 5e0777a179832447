// A song's files: audio, picture and lyrics. The way a picture in two sizes is taken in serves albums as well.

import { ApiError, fail, json } from '../common/answers.ts';
import { sha256Hex } from '../common/crypto.ts';
import { AUDIO_TYPES, LIMITS } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import type { AdminCall, Route } from '../routes.ts';
import { mutate } from '../service/commit.ts';
import { requireOwnerVerified } from '../service/owner.ts';
import { type Database, getTrack, loadDb } from '../store/db.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import { contentType, IMAGE_RULES, type ImageRule, readBody, readWebp } from './webp.ts';

const VERSION = /^[0-9a-f]{8}$/;
const TIME = '\\d{1,2}:\\d\\d:\\d\\d[,.]\\d{1,3}';
const SRT_TIMING = new RegExp(`${TIME}\\s*-->\\s*${TIME}`);

/** A picture that is kept small and large. The large one is sent first, and the small one names it. */
export type Picture<T extends object> = {
  small: { key: string; rule: ImageRule };
  large: { key: string; rule: ImageRule };
  /** What the answer calls the record that owns the picture. */
  name: string;
  /** The record; fails when it is gone. */
  find(db: Database): T;
  /** Notes the versions on the record. A picture that isn't there has none. */
  note(record: T, small: string | undefined, large: string | undefined): void;
};

export const mediaRoutes: Route<AdminCall>[] = [
  ['PUT', '/api/admin/tracks/{id}/audio', trackAudio],
  ['PUT DELETE', '/api/admin/tracks/{id}/image', trackImage],
  ['PUT DELETE', '/api/admin/tracks/{id}/lyrics', trackLyrics],
];

/** The bytes go into the bucket as they arrive; nothing looks into them. */
export async function trackAudio(call: AdminCall): Promise<Response> {
  const { request, env, id } = call;
  await requireOwnerVerified(env);
  const type = AUDIO_TYPES[contentType(request)];
  if (!type) fail(415, 'err.upload.type_invalid', { allowed: 'mp3,m4a' });
  const size = Number(request.headers.get('content-length'));
  if (!size || !request.body) fail(411, 'err.upload.length_required');
  if (size > LIMITS.audioMaxBytes) fail(413, 'err.upload.too_large', { max_bytes: LIMITS.audioMaxBytes });
  getTrack((await loadDb(env)).db, id);
  await env.BUCKET.put(KEY.audio(id), request.body, { httpMetadata: { contentType: type } });
  const change = (db: Database) =>
    Object.assign(getTrack(db, id), { has_audio: true, size, type, audio_updated_at: nowIso() });
  const noted = mutate(call, change, call.defer).catch(async (error) => {
    // The song was deleted while its sound came in, which nobody could remove any more.
    if (error instanceof ApiError && error.status === 404) await dropFiles(env, [KEY.audio(id)]);
    throw error;
  });
  const { value: track, commit } = await noted;
  return json({ ok: true, track, ...commit });
}

export async function trackImage(call: AdminCall): Promise<Response> {
  const { id } = call;
  return pictureRoute(call, {
    small: { key: KEY.trackImg(id), rule: IMAGE_RULES.track },
    large: { key: KEY.trackImgL(id), rule: IMAGE_RULES.trackLg },
    name: 'track',
    find: (db) => getTrack(db, id),
    note(track, small, large) {
      track.img_v = small;
      track.img_lg_v = large;
    },
  });
}

/** PUT with `s=l` (the large picture), PUT (the small one) and DELETE (both). */
export async function pictureRoute<T extends object>(call: AdminCall, picture: Picture<T>): Promise<Response> {
  const { request, env, url } = call;
  const { small, large, find } = picture;
  if (request.method === 'DELETE') {
    const answer = await notePicture(call, picture, undefined, undefined);
    await dropFiles(env, [small.key, large.key]);
    return answer;
  }
  if (url.searchParams.get('s') === 'l') {
    const { bytes, v, w, h } = await readWebp(request, large.rule);
    find((await loadDb(env)).db);
    await env.BUCKET.put(large.key, bytes, { httpMetadata: { contentType: 'image/webp' }, customMetadata: { v } });
    return json({ ok: true, large: { v, w, h } });
  }
  const { bytes, v } = await readWebp(request, small.rule);
  find((await loadDb(env)).db);
  const named = request.headers.get('x-tvr-large')?.toLowerCase() ?? '';
  const stored = VERSION.test(named) ? await env.BUCKET.head(large.key) : null;
  const paired = stored?.customMetadata?.['v'] === named ? named : undefined;
  await env.BUCKET.put(small.key, bytes, { httpMetadata: { contentType: 'image/webp' } });
  const answer = await notePicture(call, picture, v, paired);
  // Only now does no record name the large picture any more.
  if (!paired) await dropFiles(env, [large.key]);
  return answer;
}

async function notePicture<T extends object>(
  call: AdminCall,
  { name, find, note }: Picture<T>,
  small: string | undefined,
  large: string | undefined,
): Promise<Response> {
  const { value, commit } = await mutate(call, (db) => {
    const record = find(db);
    note(record, small, large);
    return record;
  });
  return json({ ok: true, [name]: value, ...commit });
}

export async function trackLyrics(call: AdminCall): Promise<Response> {
  const { request, env, id } = call;
  const note = async (version: string | undefined) => {
    const { value: track, commit } = await mutate(call, (db) => {
      const track = getTrack(db, id);
      track.lyrics_v = version;
      return track;
    });
    return json({ ok: true, track, ...commit });
  };
  if (request.method === 'DELETE') {
    const answer = await note(undefined);
    await dropFiles(env, [KEY.lyrics(id)]);
    return answer;
  }
  const text = lyricsText(await readBody(request, LIMITS.lyricsMaxBytes));
  getTrack((await loadDb(env)).db, id);
  await env.BUCKET.put(KEY.lyrics(id), text, { httpMetadata: { contentType: 'text/plain; charset=utf-8' } });
  return note((await sha256Hex(text)).slice(0, 8));
}

function lyricsText(bytes: Uint8Array): string {
  let text: string;
  try {
    // The decoder drops a leading byte-order mark.
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    fail(422, 'err.lyrics.encoding');
  }
  return SRT_TIMING.test(text) ? text : fail(422, 'err.lyrics.format');
}
