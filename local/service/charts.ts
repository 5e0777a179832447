// The chart files: more charts than the snapshot carries, each as a packed file of its own, with an index beside them.
// The places come from the catalog; how the songs moved is made up, always in the same way.
import { gzipSync } from 'node:zlib';
import type { Snapshot, Track } from '../../app/common/snapshot.ts';
import type { Call, Reply } from './loopback.ts';
import type { Routes, World } from './world.ts';

/** Days that each period looks back. */
const PERIODS: Record<string, number> = { daily: 1, weekly: 7, monthly: 30, rolling7: 7 };
const COLUMNS = ['rank', 'track', 'prev', 'entry'];
const LONGEST = 10_000;
/** A country or language with fewer songs has no chart. */
const FEWEST = 5;
const DAY = 86_400;
const RISING_DAYS = 60;

/** Songs in the order of their places, by `global`, `rising`, `country-kr` and so on. */
type Lists = Map<string, Track[]>;

export function chartRoutes(world: World): Routes {
  let made: { of: Snapshot; lists: Lists } | undefined;
  const lists = () => {
    const of = world.published.snapshot();
    if (made?.of !== of) made = { of, lists: listsOf(of) };
    return made.lists;
  };
  const stamp = () => ({ date: world.published.snapshot().chart_date, made: world.published.snapshot().chartsx?.rt });
  return {
    'GET /charts/now/index.json.gz': (call) => {
      const charts = Object.keys(PERIODS).flatMap((period) =>
        [...lists()].map(([name, songs]) => {
          const [kind, scope = ''] = parts(name);
          return { period, kind, scope, date: stamp().date, size: songs.length, at: stamp().made };
        }),
      );
      return packed(call, { charts }, stamp().made);
    },
    'GET /charts/*/now/*': (call, period, file) => {
      const name = file!.replace(/\.json\.gz$/, '');
      const songs = lists().get(name);
      const days = PERIODS[period!];
      if (!songs || !days) return { status: 404 };
      const [kind, scope = ''] = parts(name);
      const rows = rowsOf(songs, days, Date.parse(`${stamp().date}`) / 1000);
      const chart = { v: 1, period, kind, scope, ...stamp(), size: rows.length, cols: COLUMNS, rows };
      return packed(call, chart, `${period}-${name}-${stamp().made}`);
    },
  };
}

/** `country-kr` is the chart of a kind for one scope. */
const parts = (name: string) => name.split(/-(.*)/s, 2) as [string, string?];

function packed(call: Call, document: object, version = ''): Reply {
  const headers = { etag: `"${version}"`, 'content-type': 'application/gzip' };
  if (call.headers['if-none-match'] === headers.etag) return { status: 304, headers };
  return { headers, body: gzipSync(JSON.stringify(document)) };
}

function listsOf({ tracks, sites, charts, labels }: Snapshot): Lists {
  const top = new Map(charts.global.map((id, at) => [id, at]));
  const place = (track: Track) => top.get(track.id) ?? top.size + (track.r ?? Number.POSITIVE_INFINITY);
  const ranked = tracks.filter((track) => place(track) < Number.POSITIVE_INFINITY).sort((a, b) => place(a) - place(b));
  const countries = new Map(sites.map((site) => [site.id, site.cc?.toLowerCase()]));
  const newest = Math.max(...ranked.map((track) => track.f));
  const lists: Lists = new Map([
    ['global', ranked],
    ['rising', ranked.filter((track) => track.f > newest - RISING_DAYS * DAY)],
  ]);
  const groups: Lists = new Map();
  for (const track of ranked) {
    const names = [
      `country-${countries.get(track.s)}`,
      `language-${track.l?.[0]}`,
      `genre-${labels['en']?.p[track.g?.[0] ?? ''] ?? track.g?.[0]}`,
    ];
    for (const name of names) groups.set(name, [...(groups.get(name) ?? []), track]);
  }
  for (const [name, songs] of groups)
    if (songs.length >= FEWEST && !name.endsWith('-undefined')) lists.set(name, songs);
  return new Map([...lists].map(([name, songs]) => [name, songs.slice(0, LONGEST)]));
}

function rowsOf(songs: Track[], days: number, today: number) {
  const before = songs
    .map((track, at) => ({ id: track.id, at: (at + 1) * (0.8 + ((track.id * 7919 * days) % 97) / 240) }))
    .sort((a, b) => a.at - b.at);
  const places = new Map(before.map(({ id }, at) => [id, at + 1]));
  return songs.map((track, at) => {
    if (track.f > today - days * DAY) return [at + 1, track.id, null, 'new'];
    return track.id % 23 ? [at + 1, track.id, places.get(track.id)!, null] : [at + 1, track.id, null, 're'];
  });
}
