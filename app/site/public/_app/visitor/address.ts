// Addresses of the views. On the site they are real paths; where the page has no path of its own (the skin preview), and
// for views that only the script can draw, they are hash addresses.

export interface Address {
  /** Empty for home; `nf` for a path that no view has; otherwise the view's word. */
  view: string;
  /** Of the song, album, menu or network; or the words searched for. */
  id: string;
  /** Songs by popularity instead of newest first. */
  top: boolean;
}

/** What an address is read from; the browser's `location` is one. */
export interface Place {
  protocol: string;
  pathname: string;
  search: string;
  hash: string;
}

const HASH_ONLY = ['gb', 'links', 'search'];
/** Paths of the others; a slash at the end waits for an id. */
const PATHS: Record<string, string> = {
  '': '/',
  tracks: '/songs',
  albums: '/albums',
  song: '/song/',
  album: '/album/',
  m: '/m/',
};
const SORTED = ['', 'tracks', 'm'];
const ITEM_PATH = /^\/(song|album|m)\/([a-z0-9_-]{1,64})$/;
const TOP = /[?&]sort=top(&|$)/;

/** Whether addresses are paths: not in a page written from a text. */
export function hasPaths({ protocol }: Pick<Place, 'protocol'> = location): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

/** The address of a view, to be written into a link. */
export function link(view: string, id = '', top = false, paths = hasPaths()): string {
  const item = id ? `/${encodeURIComponent(id)}` : '';
  if (HASH_ONLY.includes(view)) return `${paths ? '/' : ''}#/${view}${item}`;
  if (!paths) {
    if (!view) return top ? '#/top' : '#/';
    return `#/${view}${item}${top && SORTED.includes(view) ? '/top' : ''}`;
  }
  const path = PATHS[view] ?? '/';
  const place = view && path.endsWith('/') ? path + encodeURIComponent(id) : path;
  return top && SORTED.includes(view) ? `${place}?sort=top` : place;
}

/** What the address bar shows. */
export function current(place: Place = location): Address {
  if (!hasPaths(place) || /^#\/./.test(place.hash)) return readHash(place.hash);
  return readPath(place.pathname, place.search);
}

/** The view of a path; the hash plays no part. */
export function readPath(path: string, search: string): Address {
  const top = TOP.test(search);
  if (path === '/') return { view: '', id: '', top };
  if (path === '/songs') return { view: 'tracks', id: '', top };
  if (path === '/albums') return { view: 'albums', id: '', top: false };
  const [, view, id] = ITEM_PATH.exec(path) ?? [];
  if (!view || !id) return { view: 'nf', id: '', top: false };
  return { view, id, top: top && view === 'm' };
}

export function readHash(hash: string): Address {
  const text = hash.replace(/^#?\/?/, '');
  if (text.startsWith('search/'))
    return { view: 'search', id: decoded(text.slice('search/'.length)) ?? '', top: false };
  const [view = '', item = '', order = ''] = text.split('/');
  if (view === 'top') return { view: '', id: '', top: true };
  if (view === 'tracks') return { view, id: '', top: item === 'top' };
  // The view for unknown paths has no hash address.
  return { view: view === 'nf' ? '' : view, id: decoded(item) ?? item, top: view === 'm' && order === 'top' };
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
