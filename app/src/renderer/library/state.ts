// The listener's own part of the shared state: the playlists on this computer and the open tab of the library.
// Owner: playlists.ts
import type { TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';

/** What the service knows of a playlist. */
export type Shared = { title: string; track_ids: number[]; is_public: boolean; lang: string };

/** A playlist kept on this computer. */
export type MyPlaylist = {
  id: number;
  t: string;
  tr: TrackId[];
  at: number;
  /** Changed since the last sync, and what it was before the change. */
  dirty?: 0 | 1;
  was?: Shared;
  pub?: boolean;
  /** Its public address, and its number on the service: 0 when it was deleted there and lives on here. */
  url?: string;
  sid?: number;
  /** The language of its songs; empty for "as the service thinks". */
  lang?: string;
};

export const TABS = ['liked', 'hist', 'pc', 'playlist'] as const;
export type LibTab = (typeof TABS)[number];

export const LIBRARY = {
  my: readPlaylists(),
  /** Numbers on the service of playlists that were deleted here since the last sync. */
  myGone: store.list<number>('myplDel', isNumberOf),
  libFilter: TABS.find((tab) => tab === store.get<string>('libTab', '')) ?? ('liked' as LibTab),
};

export function isNumberOf(id: unknown): id is number {
  return Number.isInteger(id) && (id as number) > 0;
}

/** The stored playlists, as far as they can be read: songs are worth keeping when the rest of a record is damaged. */
function readPlaylists(): MyPlaylist[] {
  const found = store.list<MyPlaylist>('mypl', ({ tr }) => Array.isArray(tr));
  let last = Math.max(0, ...found.map(({ id }) => (isNumberOf(id) ? id : 0)));
  const taken = new Set<number>();
  return found.map(({ was, sid, ...list }) => {
    const id = isNumberOf(list.id) && !taken.has(list.id) ? list.id : ++last;
    taken.add(id);
    return {
      ...list,
      id,
      t: typeof list.t === 'string' ? list.t : '',
      tr: [...new Set(list.tr.filter((song) => isNumberOf(song) || (typeof song === 'string' && song !== '')))],
      ...(Array.isArray(was?.track_ids) && { was }),
      ...((sid === 0 || isNumberOf(sid)) && { sid }),
    };
  });
}
