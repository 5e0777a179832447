// The catalog snapshot: the given catalog and the songs of all registered sites as one document, made anew when
// something was published and kept packed for the players.
import { createHash } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { Album, Charts, Member, Playlist, Site, Snapshot, Track } from '../../app/common/snapshot.ts';
import { genreLabels } from '../demo/genres.ts';
import { recordsOf } from './catalog.ts';
import type { Call, Reply } from './loopback.ts';
import type { State } from './state.ts';
import { likesOf, type Plays, playsSince } from './stats.ts';

/** A member's playlist becomes public for all from this many songs on. */
const PLAYLIST_MIN = 10;

export type Published = {
  snapshot(): Snapshot;
  /** The next reader gets a new document; the changes replace fields of the given catalog. */
  renew(changes?: Partial<Snapshot>): void;
  serve(call: Call): Reply;
};

/**
 * `base` and `made` are all that changes in here: `renew` replaces the first and clears the
 * second, and `current` builds again from `base` and `state` at the next read. A change in `state`
 * therefore reaches readers only after a call of `renew`.
 */
export function publisher(given: Snapshot | undefined, state: State, home: string): Published {
  // The given hash and time speak for the given catalog alone.
  let base: Snapshot = { ...(given ?? nothing()), ...(state.sites.length && { at: '', hash: '' }) };
  let made: { snapshot: Snapshot; packed: Buffer; tag: string } | undefined;

  const current = () => {
    if (!made) {
      // Time and hash are blank while the content is hashed, so two builds with equal content get
      // the same hash whatever the moment.
      const content = { ...join(base, state, home), at: '', hash: '' };
      const hash = base.hash || digest(JSON.stringify(content));
      const snapshot: Snapshot = { ...content, at: base.at || new Date().toISOString(), hash };
      const packed = gzipSync(JSON.stringify(snapshot), { level: 3 });
      // The tag comes from the packed bytes, which hold the time too, so a rebuild with a new time
      // gets a new tag even when `hash` stays the same.
      made = { snapshot, packed, tag: `"${digest(packed)}"` };
    }
    return made;
  };

  return {
    snapshot: () => current().snapshot,
    // Called without changes, it only makes the next read pick up `state`. Several calls before
    // that read cost a single build.
    renew(changes = {}) {
      // A time and a hash hold for one document unless they are given.
      base = { ...base, at: '', hash: '', ...changes };
      made = undefined;
    },
    serve(call) {
      const { packed, tag } = current();
      const headers = { etag: tag, 'cache-control': 'no-cache' };
      if (call.headers['if-none-match'] === tag) return { status: 304, headers };
      return { body: packed, headers: { ...headers, 'content-type': 'application/gzip' } };
    },
  };
}

function nothing(): Snapshot {
  const empty = { tracks: [], sites: [], albums: [], playlists: [], members: [] };
  return { v: 1, at: '', hash: '', base: '', ...empty, labels: genreLabels(), charts: { global: [], genre: {} } };
}

function join(base: Snapshot, state: State, home: string): Snapshot {
  const sites: Site[] = [];
  const tracks: Track[] = [];
  const albums: Album[] = [];
  for (const site of state.sites) {
    const records = recordsOf(site, home);
    // A site without records or without songs adds nothing, not even its albums.
    if (!records?.tracks.length) continue;
    sites.push(records.site);
    tracks.push(...records.tracks);
    albums.push(...records.albums);
  }
  const likes = likesOf(state);
  // The sites' songs come first, which the `slice` below relies on. A liked song is copied with
  // the sum: 5 given likes and 2 new ones make 7, while the given song keeps its 5, so the next
  // build doesn't add the 2 twice.
  const all = [...tracks, ...base.tracks].map((track) => {
    const more = likes.get(track.id);
    return more ? { ...track, lk: (track.lk ?? 0) + more } : track;
  });
  const charts = chartsOf(base, tracks, playsSince(state, ''));
  // Places count from 1: a `global` of [7, 9] puts song 7 at 1 and song 9 at 2.
  const places = new Map(charts.global.map((id, at) => [id, at + 1]));
  // Only the sites' songs get a place here; the given songs keep the `r` they came with.
  for (const track of all.slice(0, tracks.length)) {
    const place = places.get(track.id);
    if (place) track.r = place;
  }
  const { playlists, members } = listsOf(state, home);
  const chartsx = { u: `${home}/charts/`, rt: digest(`${all.length} ${JSON.stringify(charts)}`) };
  // The order of the spreads decides: a `chartsx` in `base` replaces the one made here, and the
  // fields after `base` replace those in it.
  return {
    ...(charts.global.length > 0 && { chartsx }),
    ...base,
    base: home,
    tracks: all,
    sites: [...sites, ...base.sites],
    albums: [...albums, ...base.albums],
    playlists: [...playlists, ...base.playlists],
    members: [...members, ...(base.members ?? [])],
    charts,
    chart_date: base.chart_date ?? new Date().toISOString().slice(0, 10),
  };
}

/** The songs of the sites that were played stand behind the given charts, the most played first. */
function chartsOf(base: Snapshot, tracks: Track[], plays: Plays): Charts {
  // A song without an entry counts 0, which also makes `filter` drop it.
  const counted = (track: Track) => plays.get(track.id)?.[1] ?? 0;
  const played = tracks.filter(counted).sort((a, b) => counted(b) - counted(a));
  if (!played.length) return base.charts;
  const labels = base.labels['en'];
  // The lists are copied, and the genre lists below are replaced instead of pushed to, because
  // `base` serves the next build as well and must not grow.
  const charts: Charts = { global: [...base.charts.global], genre: { ...base.charts.genre }, mv: {} };
  charts.mv = { global: [...(base.charts.mv?.global ?? [])], genre: { ...base.charts.mv?.genre } };
  for (const track of played) {
    // This has to come before the push, while the length is still the index of the new song:
    // behind 3 given songs the mark goes to index 3, and so does the id.
    charts.mv.global![charts.global.length] = 'n';
    charts.global.push(track.id);
    // Only the first genre counts. Its English label is the key of the chart, or the genre itself
    // when it has no label.
    const first = track.g?.[0] ?? '';
    const genre = labels?.p[first] ?? first;
    charts.mv.genre![genre] = [...(charts.mv.genre![genre] ?? []), 'n'];
    charts.genre[genre] = [...(charts.genre[genre] ?? []), track.id];
  }
  return charts;
}

function listsOf(state: State, home: string): { playlists: Playlist[]; members: Member[] } {
  const playlists: Playlist[] = [];
  const members: Member[] = [];
  for (const member of state.members) {
    // A public list of 9 songs stays out and one of 10 goes in. A member without such a list isn't
    // named in the snapshot at all.
    const open = member.playlists.filter((list) => list.is_public && list.track_ids.length >= PLAYLIST_MIN);
    if (!open.length) continue;
    members.push({
      id: member.id,
      n: member.name,
      h: member.handle,
      a: `${home}/img/avatar/${member.id}-64.webp`,
      u: `${home}/m/${member.handle}`,
    });
    // `f` is `at` divided by 1000 and rounded down, so 1999 becomes 1; `l` is left out when the
    // list has no language.
    for (const { id, title, track_ids, at, lang } of open)
      playlists.push({ id, t: title, tr: track_ids, o: member.id, f: Math.floor(at / 1000), ...(lang && { l: lang }) });
  }
  return { playlists, members };
}

function digest(text: string | Buffer): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}
