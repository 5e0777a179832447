// What the songs tab lists: an album or all songs, and of these what is searched for. Both survive every redraw.
import { onEvent } from '../../registry.ts';
import { albumById, loaded, type Song, trackById } from '../../state.ts';
import { byNew } from './catalog.ts';
import { showRows } from './row.ts';

export const filter = {
  /** The album, or empty. */
  al: '',
  /** As the artist typed it. */
  q: '',
};

/** In the album's own order, or the newest first. */
export function listed(): Song[] {
  const album = albumById(filter.al);
  if (!album) filter.al = '';
  return album ? album.track_ids.flatMap((id) => trackById(id) ?? []) : byNew(loaded().tracks);
}

export function applyFind(): void {
  const wanted = filter.q.trim().toLowerCase();
  const shown = showRows((found) => found.includes(wanted));
  const none = document.querySelector<HTMLElement>('.stu-none');
  if (none) none.hidden = !wanted || shown > 0;
}

onEvent<HTMLInputElement>('input', '#song-q', ({ value }) => {
  filter.q = value;
  applyFind();
});
