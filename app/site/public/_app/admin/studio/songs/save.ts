// Every change of songs and albums ends here. The site keeps them all in one object, so the changes take turns: two quick
// clicks never meet, and each makes its body from what is there when it is sent.

import { Refusal } from '../../../shared/request.ts';
import { api, type Content, type ContentType } from '../../api.ts';
import {
  type Album,
  albumById,
  loaded,
  mergeInto,
  normAlbum,
  normTrack,
  type Raw,
  type Song,
  trackById,
} from '../../state.ts';

let last: Promise<unknown> = Promise.resolve();

/** A request that changes a song or an album, when those before it are through. */
export function change(
  method: string,
  path: string,
  body?: Content | (() => Content),
  type?: ContentType,
): Promise<Raw> {
  const answer = last.catch(() => {}).then(() => api(method, path, body, type));
  last = answer;
  return answer;
}

type Fields = Record<string, unknown>;

/**
 * A list takes a function, which gets the song as it is known and also says in `was` what the list was. If another window
 * has changed that, the site refuses it, and the function is called again with what is there now.
 */
export async function patchTrack(id: string, body: Fields | ((song: Song) => Fields)): Promise<void> {
  const fields = typeof body === 'function' ? () => body(trackById(id) ?? gone()) : body;
  takeTrack(await change('PATCH', `/api/admin/tracks/${id}`, fields));
}

export async function patchAlbum(id: string, body: Fields | ((album: Album) => Fields)): Promise<void> {
  const fields = typeof body === 'function' ? () => body(albumById(id) ?? gone()) : body;
  takeAlbum(await change('PATCH', `/api/admin/albums/${id}`, fields));
}

function gone(): never {
  // Without a session there are no songs at all.
  loaded();
  throw new Refusal(404, 'err.not_found');
}

/** What the site answers about a song. Everybody who holds the record sees it. */
export function takeTrack({ track }: Raw): void {
  const raw = track as Raw;
  const song = trackById(raw['id'] as string);
  if (song) mergeInto(song, normTrack(raw));
}

export function takeAlbum({ album }: Raw): void {
  const raw = album as Raw;
  const known = albumById(raw['id'] as string);
  if (known) mergeInto(known, normAlbum(raw));
  else loaded().albums.unshift(normAlbum(raw));
}

/** A changed list, on top of what it has become meanwhile: only what the artist added or took away is done to it. */
export function onTopOf(now: string[], before: string[], chosen: string[]): string[] {
  const kept = now.filter((key) => chosen.includes(key) || !before.includes(key));
  return [...kept, ...chosen.filter((key) => !before.includes(key) && !kept.includes(key))];
}
