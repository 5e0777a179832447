// Every change of songs and albums ends here. The site keeps them all in one object, so the changes take turns: two quick
// clicks never meet, and each makes its body from what is there when it is sent.

import { Refusal } from '../../../shared/request.ts';
import { api, type Content, type ContentType, reload } from '../../api.ts';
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
  body?: Content | (() => Content | Promise<Content>),
  type?: ContentType,
): Promise<Raw> {
  const answer = last.catch(() => {}).then(() => api(method, path, body, type));
  last = answer;
  return answer;
}

/** `body` may be a function: it gets the song as the site has it now, with what another window has changed. */
export async function patchTrack(id: string, body: object | ((song: Song) => object)): Promise<void> {
  takeTrack(await patch('tracks', id, body));
}

export async function patchAlbum(id: string, body: object | ((album: Album) => object)): Promise<void> {
  takeAlbum(await patch('albums', id, body));
}

function patch<T>(list: 'tracks' | 'albums', id: string, body: object | ((record: T) => object)): Promise<Raw> {
  const norm = list === 'tracks' ? normTrack : normAlbum;
  const onWhatIsThere = async () => {
    const there = ((await api('GET', '/api/admin/state'))[list] as Raw[]).find((record) => record['id'] === id);
    if (!there) throw new Refusal(404, 'err.not_found');
    return (body as (record: T) => object)(norm(there) as T);
  };
  return change('PATCH', `/api/admin/${list}/${id}`, typeof body === 'function' ? onWhatIsThere : body);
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

/** One after the other. The first failure ends it; then the screen shows how far it came. */
export async function forEach(ids: string[], work: (id: string) => Promise<unknown>): Promise<void> {
  try {
    for (const id of ids) await work(id);
  } finally {
    await reload();
  }
}

/**
 * A changed list, on top of what it has become meanwhile. Only what the artist added or took away is done to it.
 */
export function onTopOf(now: string[], before: string[], chosen: string[]): string[] {
  const kept = now.filter((key) => chosen.includes(key) || !before.includes(key));
  return [...kept, ...chosen.filter((key) => !before.includes(key) && !kept.includes(key))];
}
