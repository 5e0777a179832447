// Picks the cards of the home view's rows. The same catalog, history, taste and seeds always give the same rows: what
// changes with the day, with every opening or with the listening comes in from outside.
import type { Album, Playlist, Site, Track } from '../../../common/snapshot.ts';
import { each, highestFirst, type Work } from '../frame/pieces.ts';
import type { Song, TrackId } from '../frame/state.ts';
import { type Chooser, type Group, type Index, type IndexInput, N, normLang, roundHalfUp, spread } from './index.ts';
import type { Taste } from './taste.ts';

const ROW = 12;
const DAY = 86_400_000;
/** Music counts as missed when it is at least so many days old. */
const MISSED_DAYS = 14;
const CHART_TOP = 300;
/** Keeps the rows' daily rotations apart. */
const SALT = { albums: 11, missed: 41, genreHalf: 21, styleHalf: 31, top: 51, cold: 7, playlists: 3 };

/** An album, or a song that no album lists; then `track` is that song and the id begins with `T`. */
export type Release = {
  id: number | string;
  s: number;
  tr: readonly TrackId[];
  f: number;
  /** The language that most of its songs are sung in. */
  l: string | undefined;
  z?: Album['z'];
  album?: Album;
  track?: Track;
};

export type ShelvesInput = {
  I: Index;
  taste: Taste;
  /** The home seed, which stands for the day in every daily rotation. */
  seed: number;
  albums: readonly Album[];
  singles: readonly Track[];
  playlists: readonly Playlist[];
  /** The channels that have songs; the same by popularity, and by their first song, newest first. */
  sites: readonly Site[];
  top: readonly Site[];
  newSites: readonly Site[];
  /** Tracks and channels of the listening history. */
  heard: ReadonlySet<TrackId>;
  hSites: ReadonlySet<number>;
  scoreList: (ids: readonly TrackId[]) => number;
  /** Nothing for a listener of whom nothing is known. */
  simScore: (site: Site) => number | undefined;
  styleScore: (site: Site) => number | undefined;
  /** The next number of the sequence that belongs to this opening of the home view. */
  openRand: () => number;
  /** Release id to how often it was shown lately without being opened. */
  seen: ReadonlyMap<string, number>;
  /** 1 to 3: how far the catalog holds back what has no priority. */
  stage: number;
  devSalt: number;
  now?: number;
};

export type Shelves = {
  newAlb: Release[];
  recAlb: Album[];
  newArt: Site[];
  recPl: Playlist[];
  likeA: Site[];
  missed: Release[];
  top: Site[];
};

export function* shelves(c: ShelvesInput): Work<Shelves> {
  const { I, taste, seed } = c;
  const now = c.now ?? Date.now();
  const today = Math.floor(now / DAY);
  const newFrom = now / 1000 - N.NEW_DAYS * 86_400;
  const missedTo = now / 1000 - MISSED_DAYS * 86_400;

  const hasPr = c.sites.some((site) => site.pr) || c.albums.some((album) => album.z);
  const stage = hasPr ? Math.min(3, Math.max(1, Math.floor(c.stage || 1))) : 1;
  const prSites = new Set(c.sites.filter((site) => site.pr).map((site) => site.id));
  const prSite = (site: Site) => !hasPr || !!site.pr;
  const prAlb = (release: Pick<Release, 's' | 'z'>) => !hasPr || prSites.has(release.s) || !!release.z;
  const tierA = (release: Pick<Release, 's' | 'z'>) => (prAlb(release) ? (release.z ? 0 : 1) : 2);
  const tierS = (site: Site) => (prSite(site) ? 0 : 2);
  const introOk = (priority: boolean) => stage < 3 || priority;

  const group = (release: Release) => I.langTier(release.l);
  const lang = (release: Release) => release.l;
  const genre = (release: { tr: readonly TrackId[] }) => I.listGenre(release.tr);
  const siteGroup = (site: Site) => I.siteGroup(site);
  const siteLang = (site: Site) => I.siteLang(site.id);
  const bySite = (release: { s: number }) => release.s;

  const pick = <T>(
    pool: Iterable<T>,
    n: number,
    groupOf: (item: T) => Group,
    langOf: (item: T) => string | undefined,
    chooser?: Chooser<T>,
  ) => I.mixWorld(pool, n, N.MINE_NEW, groupOf, langOf, chooser, taste.known);

  /** Inside the places of each language group, priority moves forward; the mix of languages stays. */
  const prInGroups = <T>(row: readonly T[], tier: (item: T) => number, groupOf: (item: T) => Group): T[] => {
    if (!hasPr) return [...row];
    const groups = row.map(groupOf);
    const sorted = ([0, 1, 2] as const).map((g) =>
      prFirst(
        row.filter((_, i) => groups[i] === g),
        tier,
      ),
    );
    return groups.map((g) => sorted[g]!.shift()!);
  };

  const frontPr = <T>(
    pool: readonly T[],
    priority: (item: T) => boolean,
    groupOf: (item: T) => Group,
    langOf: (item: T) => string | undefined,
  ): T[] => {
    if (!hasPr) return pick(pool, ROW, groupOf, langOf);
    const first = pool.filter(priority);
    const head = pick(first, Math.min(ROW, first.length), groupOf, langOf);
    const rest = pool.filter((item) => !priority(item));
    return [...head, ...pick(rest, ROW - head.length, groupOf, langOf)];
  };

  const shuffleIn = <T>(list: readonly T[], tier: (item: T) => number): T[] =>
    list
      .map((item) => ({ item, tier: tier(item), drawn: c.openRand() }))
      .sort((a, b) => a.tier - b.tier || a.drawn - b.drawn)
      .map(({ item }) => item);

  const sitesRow = (list: readonly Site[], noPr = false) => {
    const rank = (site: Site) => (noPr ? 0 : tierS(site)) * 2 + (I.isHome(site) ? 0 : 1);
    return pick(prFirst(list, rank), ROW, siteGroup, siteLang);
  };

  // Releases, and those that the new-releases row keeps for itself.
  const { releases, newest } = yield* releasesOf(I, c.albums, c.singles);
  const byNew = stage === 1 ? newest : newest.filter(prAlb);
  const firstOld = byNew.findIndex((release) => release.f < newFrom);
  let cand = firstOld < 0 ? byNew : byNew.slice(0, firstOld);
  if (cand.length < N.NEW_MIN) cand = byNew.slice(0, N.NEW_MIN);
  const prCand = new Set(hasPr ? cand.filter(prAlb) : []);

  const turn = hasPr ? dailyTurn(releases, newFrom, today, c.heard) : [];
  const reserved = (release: Release) => prCand.has(release) || turn.includes(release);
  const scored = yield* highestFirst(releases, (release) => c.scoreList(release.tr));

  yield;
  // Recommended albums.
  const albumPool = prFirst(
    scored.filter(
      (release) =>
        release.album && !reserved(release) && introOk(prAlb(release)) && release.tr.some((id) => !c.heard.has(id)),
    ),
    tierA,
  );
  const place = new Map(albumPool.map((release, i) => [release, i]));
  const albumChooser: Chooser<Release> = taste.known
    ? (list, n) => taste.byShares(list, n, tracksOf, (a, b) => place.get(a)! - place.get(b)!, 0, genre)
    : (list, n) => [...spread(list, 3, genre)].slice(0, n);
  yield;
  let recAlb = pick(spread(albumPool, N.SITE_CAP, bySite), ROW, group, lang, albumChooser);
  yield;
  recAlb = freshen(recAlb, albumPool.slice(0, N.FRESH_NEAR), group, seed, SALT.albums);
  recAlb = prInGroups(recAlb, tierA, group);

  yield;
  // Missed music, with the daily turn put in.
  const inRec = new Set(recAlb);
  const missedPool = prFirst(
    scored.filter(
      (release) =>
        release.f < missedTo &&
        !inRec.has(release) &&
        !reserved(release) &&
        introOk(prAlb(release)) &&
        !release.tr.some((id) => c.heard.has(id)),
    ),
    tierA,
  );
  yield;
  let missed = pick(spread(missedPool, N.SITE_CAP, bySite), ROW - turn.length, group, lang);
  yield;
  missed = prInGroups(freshen(missed, missedPool, group, seed, SALT.missed), tierA, group);
  turn.forEach((release, i) => {
    missed.splice((c.devSalt + i * 7919 + today) % (missed.length + 1), 0, release);
  });

  yield;
  // New releases.
  const shown = new Set([...recAlb, ...missed]);
  const tired = (release: Release) => (c.seen.get(String(release.id)) ?? 0) > N.SEEN_MAX;
  const channels = new Map<number, Release[]>();
  for (const release of cand) {
    if (shown.has(release)) continue;
    const list = channels.get(release.s);
    if (list) list.push(release);
    else channels.set(release.s, [release]);
  }
  const shuffled = shuffleIn(
    [...channels.values()].map((list) => prFirst(list, (release) => (tired(release) ? 1 : 0))),
    (list) => 2 * Math.min(...list.map(tierA)) + (tired(list[0]!) ? 1 : 0),
  );
  const inTurns = Array.from({ length: N.SITE_CAP }, (_, i) => shuffled.flatMap((list) => list[i] ?? [])).flat();
  const newPool = prFirst(inTurns, (release) => (prAlb(release) ? 0 : 1));
  const newAlb = guarantee(frontPr(newPool, prAlb, group, lang), newPool, prCand, prAlb);

  yield;
  // New artists.
  const newSites = c.newSites.filter((site) => stage === 1 || prSite(site)).slice(0, N.NEW_MIN);
  const newArt = frontPr(shuffleIn(newSites, tierS), prSite, siteGroup, siteLang);

  yield;
  // Recommended playlists.
  const playlists = yield* highestFirst(c.playlists, (playlist) => c.scoreList(playlist.tr));
  const order = new Map(playlists.map((playlist, i) => [playlist, i]));
  const plLang = (playlist: Playlist) => normLang(playlist.l) || I.langOf(playlist.tr);
  yield;
  const recPl = pick(
    playlists,
    ROW,
    (playlist) => I.langTier(plLang(playlist)),
    plLang,
    taste.known
      ? (list, n) => taste.byShares(list, n, tracksOf, (a, b) => order.get(a)! - order.get(b)!, SALT.playlists, genre)
      : (list, n) => [...spread(list, 3, genre)].slice(0, n),
  );

  yield;
  // Artists you may like: one half alike in genre, the other in style.
  const half = function* (
    pool: readonly Site[],
    score: (site: Site) => number | undefined,
    salt: number,
  ): Work<Site[]> {
    const cold = (site: Site) => I.mineCount(site.id) + dayMix(site.id, seed, SALT.cold) / 4_294_967_296;
    const ranked = prFirst(yield* highestFirst(pool, (site) => score(site) ?? cold(site)), tierS);
    yield;
    return prInGroups(freshen(sitesRow(ranked), pool, siteGroup, seed, salt), tierS, siteGroup);
  };
  const unheard = c.sites.filter((site) => !c.hSites.has(site.id) && introOk(prSite(site)));
  const genreHalf = yield* half(unheard, c.simScore, SALT.genreHalf);
  const inHalf = new Set(genreHalf);
  const styleHalf = yield* half(
    unheard.filter((site) => !inHalf.has(site)),
    c.styleScore,
    SALT.styleHalf,
  );
  const pairs = Array.from({ length: ROW }, (_, i) => [genreHalf[i], styleHalf[i]]).flat();
  const likeA = [...new Set(pairs.filter((site) => site !== undefined))].slice(0, ROW);

  yield;
  // Popular artists.
  const liked = new Set(likeA);
  const others = c.sites.filter((site) => !liked.has(site));
  const top = freshen(sitesRow(c.top, true), others, siteGroup, seed, SALT.top);

  return { newAlb, recAlb: recAlb.map((release) => release.album!), newArt, recPl, likeA, missed, top };
}

/** The first block for a listener without history: the chart, without one genre taking it over. */
export function popularNow(I: Index, ix: Pick<IndexInput, 'tracks'>, chart: readonly TrackId[], n: number): Song[] {
  const known: Song[] = [];
  for (const id of chart) {
    const track = ix.tracks.get(id);
    if (track) known.push(track);
    if (known.length === CHART_TOP) break;
  }
  const per = Math.max(1, Math.floor(n / 4));
  const list = ([0, 1, 2] as const).flatMap((group) => [
    ...spread(
      known.filter((track) => I.trackGroup(track) === group),
      per,
      (track) => I.mainGenre(track),
    ),
  ]);
  return I.mixTracks(list, n, N.MINE_NEW);
}

/** Replaces about half of the row, never its first place, by what the day draws from the pool. */
export function freshen<T extends { id: number | string }>(
  row: readonly T[],
  pool: readonly T[],
  group: (item: T) => Group,
  day: number,
  salt: number,
): T[] {
  const out = [...row];
  const n = row.length;
  if (n < 4) return out;
  const k = Math.max(1, roundHalfUp(n * N.TOP_FRESH));
  const places = Array.from({ length: k }, (_, j) => Math.min(n - 1, Math.max(1, Math.floor(((j + 0.5) * n) / k))));
  const wanted = [...new Set(places.map((at) => group(row[at]!)))];
  const inRow = new Set(row);
  const drawn: [Lot<T>[], Lot<T>[], Lot<T>[]] = [[], [], []];
  // What has no chance any more isn't asked for its group, which takes much longer than drawing its lot.
  let highest = Infinity;
  for (const item of pool) {
    const mix = dayMix(item.id, day, salt);
    if (mix >= highest || inRow.has(item)) continue;
    keepLowest(drawn[group(item)], { item, mix }, k);
    highest = Math.max(...wanted.map((g) => drawn[g][k - 1]?.mix ?? Infinity));
  }
  for (const at of places) out[at] = drawn[group(out[at]!)].shift()?.item ?? out[at]!;
  return out;
}

type Lot<T> = { item: T; mix: number };

/** Keeps the list sorted and short; of equal lots the earlier one stays in front. */
function keepLowest<T>(list: Lot<T>[], lot: Lot<T>, most: number): void {
  if (list.length === most && lot.mix >= list[most - 1]!.mix) return;
  let at = list.length;
  while (at > 0 && list[at - 1]!.mix > lot.mix) at--;
  list.splice(at, 0, lot);
  if (list.length > most) list.pop();
}

/** A number that looks drawn by lot and is the same for everybody on one day. */
export function dayMix(id: number | string, day: number, salt: number): number {
  const x = Number(id) || 0;
  let h = (Math.imul(x, 2_654_435_761) + Math.imul(day, 40_503) + Math.imul(salt, 97)) | 0;
  h = Math.imul(h ^ (h >>> 15), 2_246_822_507);
  h = Math.imul(h ^ (h >>> 13), 3_266_489_909);
  return (h ^ (h >>> 16)) >>> 0;
}

// ---- helpers ----

let made: { albums: readonly Album[]; singles: readonly Track[]; releases: Release[]; newest: Release[] } | undefined;

/** All releases, as they come and newest first. They are the same for every drawing of one catalog. */
function* releasesOf(I: Index, albums: readonly Album[], singles: readonly Track[]) {
  if (made?.albums !== albums || made.singles !== singles) {
    const releases: Release[] = [];
    yield* each(albums, (album) => void releases.push(albumRelease(album, I.langOf(album.tr))));
    yield* each(singles, (song) => void releases.push(singleRelease(song, I.langOf([song.id]))));
    made = { albums, singles, releases, newest: yield* highestFirst(releases, (release) => release.f) };
  }
  return made;
}

function albumRelease(album: Album, l: string | undefined): Release {
  return { id: album.id, s: album.s, tr: album.tr, f: album.f || 0, l, z: album.z, album };
}

function singleRelease(track: Track, l: string | undefined): Release {
  return { id: `T${track.id}`, s: track.s, tr: [track.id], f: track.f || 0, l, z: track.z, track };
}

function tracksOf(item: { tr: readonly TrackId[] }): readonly TrackId[] {
  return item.tr;
}

/** Hardly heard releases that are no longer new take turns: three a day, the next three tomorrow. */
function dailyTurn(all: readonly Release[], newFrom: number, today: number, heard: ReadonlySet<TrackId>): Release[] {
  const list = all.filter((release) => release.z && release.f < newFrom).sort((a, b) => a.s - b.s || b.f - a.f);
  const taken: Release[] = [];
  const start = (today * N.TURN) % list.length;
  for (let i = 0; i < list.length && taken.length < N.TURN; i++) {
    const release = list[(start + i) % list.length]!;
    if (release.tr.some((id) => !heard.has(id))) taken.push(release);
  }
  return taken;
}

/** Puts a priority release back among the first places when the mix of languages has moved all of them away. */
function guarantee(
  row: readonly Release[],
  pool: readonly Release[],
  prCand: ReadonlySet<Release>,
  priority: (release: Release) => boolean,
): Release[] {
  const candidate = (release: Release) => prCand.has(release);
  const next = row.find(candidate) ?? pool.find(candidate);
  if (!next || row.slice(0, N.GUARANTEE).some(priority)) return [...row];
  const out = row.filter((release) => release !== next);
  out.splice(Math.min(N.GUARANTEE - 1, out.length), 0, next);
  return out.slice(0, ROW);
}

/** The lowest tier first; inside a tier the order stays. */
function prFirst<T>(list: readonly T[], tier: (item: T) => number): T[] {
  const tiers: T[][] = [];
  for (const item of list) {
    const at = tier(item);
    tiers[at] ??= [];
    tiers[at].push(item);
  }
  return ([] as T[]).concat(...Object.values(tiers));
}
