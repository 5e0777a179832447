// What the listener likes, worked out from the plays and likes on this computer and never sent anywhere. `Taste` knows
// the few genres and moods that make it up and fills rows in their proportions; `profile` gives every song, album,
// playlist and channel a score.
import type { Song, TrackId } from '../frame/state.ts';
import type { Heard } from '../play/state.ts';
import { fresh, type Index, type IndexInput, N, normLang, pop, roundHalfUp, weave } from './index.ts';

const DAY = 86_400_000;
const HALF_LIFE = 21;
/** Plays of the last week weigh more. */
const RECENT_DAYS = 7;
const RECENT = 1.5;
const LIKE = 2.5;
const SKIPPED = -0.3;
const SKIPPED_SEC = 15;
/** Plays whose length nobody wrote down: what each is worth, and how many count. */
const UNTIMED = 0.5;
const UNTIMED_MAX = 300;
/** The shares: at most so many, until together they reach enough, none smaller than the least. */
const SHARES = 4;
const SHARES_ENOUGH = 0.85;
const SHARE_MIN = 0.05;
/** A list belongs to a share when so much of its first tracks fits. */
const FITTING = 0.25;
const LOOK_AT = 60;

export class Taste {
  /** Track to weight. Skipped tracks go below zero. */
  readonly weights = new Map<TrackId, number>();
  /** `g:` with a main genre or `m:` with a mood, and its part of the taste; heaviest first, together 1. */
  readonly shares: [key: string, share: number][];
  readonly known: boolean;
  readonly tasteGenres: ReadonlySet<string>;
  /** Whole UTC days. */
  readonly day: number;
  readonly mineShare = N.MINE_NEW;

  constructor(
    private readonly I: Index,
    private readonly ix: IndexInput,
    hist: readonly Heard[],
    likes: Iterable<TrackId>,
    now = Date.now(),
  ) {
    this.day = Math.floor(now / DAY);
    this.weigh(hist, likes, now);
    this.shares = biggestShares(this.keyWeights());
    this.known = this.shares.length > 0;
    this.tasteGenres = this.findGenres();
    this.addSteadyLanguages(hist, now);
  }

  /** The genres outside the taste, beginning with another one every day. */
  exploreOrder(salt: number, skip?: ReadonlySet<string>): string[] {
    const others = this.I.genreMains().filter((genre) => !this.tasteGenres.has(genre) && !skip?.has(genre));
    if (others.length === 0) return [];
    const start = (((this.day + salt) % others.length) + others.length) % others.length;
    return [...others.slice(start), ...others.slice(0, start)];
  }

  exploreSlots(n: number): number {
    return n < 4 ? 0 : Math.max(1, roundHalfUp(n * N.EXPLORE));
  }

  /** At most `k` items from outside the taste, one genre after the other. */
  explore<T>(
    pool: readonly T[],
    k: number,
    salt: number,
    genreOf: (item: T) => string | undefined,
    skip?: ReadonlySet<string>,
  ): T[] {
    if (k <= 0) return [];
    const byGenre = new Map<string, T[]>();
    for (const item of pool) {
      const genre = genreOf(item);
      if (!genre) continue;
      const list = byGenre.get(genre);
      if (list) list.push(item);
      else byGenre.set(genre, [item]);
    }
    const lists = this.exploreOrder(salt, skip).flatMap((genre) => {
      const list = byGenre.get(genre);
      return list ? [list] : [];
    });
    const out: T[] = [];
    for (let round = 0; out.length < k && lists.some((list) => list.length > round); round++) {
      for (const list of lists) if (round < list.length && out.length < k) out.push(list[round]!);
    }
    return out;
  }

  /** At most `n` items in the proportions of the taste; with `genreOf` some places explore other genres. */
  byShares<T>(
    items: readonly T[],
    n: number,
    idsOf: (item: T) => readonly TrackId[],
    order: (a: T, b: T) => number,
    salt = 0,
    genreOf?: (item: T) => string | undefined,
  ): T[] {
    const all = [...items].sort(order);
    if (!this.known || all.length <= 1) return all.slice(0, n);

    if (genreOf) {
      const explored = this.explore(all, this.exploreSlots(n), salt, genreOf);
      if (explored.length > 0) {
        const out = new Set(explored);
        const others = all.filter((item) => !out.has(item));
        return weave([this.byShares(others, n - explored.length, idsOf, order), explored]);
      }
    }

    const taken = new Set<T>();
    const buckets = this.shares.map(([key, share]) => {
      const quota = Math.max(1, roundHalfUp(share * n));
      const bucket: T[] = [];
      for (const item of all) {
        if (bucket.length >= quota) break;
        if (taken.has(item) || this.shareIn(idsOf(item), key) < FITTING) continue;
        bucket.push(item);
        taken.add(item);
      }
      return bucket;
    });
    const out = interleave(buckets);
    for (const item of all) {
      if (out.length >= n) break;
      if (!taken.has(item)) out.push(item);
    }
    return out.slice(0, n);
  }

  fits(track: Song, key: string): boolean {
    const name = key.slice(2);
    if (key.startsWith('m:')) return !!track.m?.includes(name);
    return !!track.g?.some((genre) => this.ix.mainOf(genre) === name);
  }

  private shareIn(ids: readonly TrackId[], key: string): number {
    let known = 0;
    let fitting = 0;
    for (let i = 0; i < ids.length && i < LOOK_AT; i++) {
      const track = this.ix.tracks.get(ids[i]!);
      if (!track) continue;
      known++;
      if (this.fits(track, key)) fitting++;
    }
    return known ? fitting / known : 0;
  }

  private weigh(hist: readonly Heard[], likes: Iterable<TrackId>, now: number): void {
    let untimed = 0;
    for (const { id, at, sec } of hist) {
      const track = this.ix.tracks.get(id);
      if (!track) continue;
      // Only plays of catalog songs are timed; for all others the player writes down nothing but 0.
      const timed = typeof id === 'number' && sec !== undefined;
      if (!timed && ++untimed > UNTIMED_MAX) continue;
      this.add(id, (timed ? playValue(track.d || 180, sec) : UNTIMED) * decay(at, now));
    }
    for (const id of likes) this.add(id, LIKE);
  }

  private add(id: TrackId, weight: number): void {
    this.weights.set(id, (this.weights.get(id) ?? 0) + weight);
  }

  private keyWeights(): Map<string, number> {
    const keys = new Map<string, number>();
    const gain = (key: string, x: number) => keys.set(key, (keys.get(key) ?? 0) + x);
    for (const [track, x] of this.liked()) {
      const genre = this.I.mainGenre(track);
      if (genre) gain(`g:${genre}`, x);
      for (const mood of track.m ?? []) gain(`m:${mood}`, (x * 0.6) / track.m!.length);
    }
    for (const [id, x] of this.weights) {
      const track = x < 0 ? this.ix.tracks.get(id) : undefined;
      const key = track && `g:${this.I.mainGenre(track)}`;
      if (key && keys.has(key)) keys.set(key, Math.max(0, keys.get(key)! + x));
    }
    return keys;
  }

  /** The known tracks with a positive weight. */
  private *liked(): Generator<[Song, number]> {
    for (const [id, x] of this.weights) {
      const track = x > 0 ? this.ix.tracks.get(id) : undefined;
      if (track) yield [track, x];
    }
  }

  private findGenres(): Set<string> {
    const sums = new Map<string, number>();
    let total = 0;
    for (const [track, x] of this.liked()) {
      const genre = this.I.mainGenre(track);
      if (!genre) continue;
      sums.set(genre, (sums.get(genre) ?? 0) + x);
      total += x;
    }
    const most = Math.max(...sums.values());
    const top = [...sums].find(([, sum]) => sum === most)?.[0];
    return new Set(
      [...sums].filter(([genre, sum]) => genre === top || sum >= N.TASTE_MIN * total).map(([genre]) => genre),
    );
  }

  /** A language heard often enough on several days becomes one of the listener's own. */
  private addSteadyLanguages(hist: readonly Heard[], now: number): void {
    const days = new Map<string, Set<number>>();
    for (const { id, at } of hist) {
      const track = (this.weights.get(id) ?? 0) > 0 ? this.ix.tracks.get(id) : undefined;
      for (const language of track ? sung(track) : []) {
        if (!days.has(language)) days.set(language, new Set());
        days.get(language)!.add(Math.floor((at || now) / DAY));
      }
    }
    const gains = new Map<string, number>();
    let all = 0;
    for (const [track, x] of this.liked()) {
      const languages = sung(track);
      if (languages.length === 0) continue;
      all += x;
      for (const language of languages) gains.set(language, (gains.get(language) ?? 0) + x / languages.length);
    }
    for (const [language, gain] of gains) {
      if (gain >= N.STEADY * all && (days.get(language)?.size ?? 0) >= N.STEADY_DAYS) this.I.addMine(language);
    }
  }
}

// ---- the listening profile and its scores ----

/** `square` is the sum of the squared weights, once somebody has asked for it. */
type Weights = Map<string, number> & { square?: number };
/** Genres, moods and languages, as the catalog writes them. */
export type Vector = { g: Weights; m: Weights; l: Weights };
/** `n` is the total weight; 0 is a listener of whom nothing is known. */
type Profile = Vector & { n: number };

type Tracks = ReadonlyMap<TrackId, Song>;

const PROFILE_PLAYS = 300;
/** Genres after the first. */
const SIDE_GENRE = 0.6;
const SCORE_AT = 20;

export function profile(tracks: Tracks, hist: readonly Heard[], likes: Iterable<TrackId>): Profile {
  const P: Profile = { g: new Map(), m: new Map(), l: new Map(), n: 0 };
  const add = (id: TrackId, w: number) => {
    const track = tracks.get(id);
    if (!track) return;
    P.n += w;
    addTo(P, track, w, w, 0.5 * w);
  };
  hist.slice(0, PROFILE_PLAYS).forEach(({ id }, i) => {
    add(id, Math.max(0.2, 1 - i / PROFILE_PLAYS));
  });
  for (const id of likes) add(id, LIKE);
  return P;
}

export function scoreTrack(track: Song, P: Profile, now = Date.now()): number {
  if (P.n === 0) return pop(track) + 0.5 * fresh(track, now);
  let s = 0;
  const { g, m, l } = track;
  if (g) for (let i = 0; i < g.length; i++) s += (P.g.get(g[i]!) ?? 0) * (i === 0 ? 1 : SIDE_GENRE);
  if (m) for (const mood of m) s += (P.m.get(mood) ?? 0) * 0.7;
  if (l) for (const language of l) s += (P.l.get(language) ?? 0) * 0.4;
  return s / P.n + 0.6 * pop(track) + 0.25 * fresh(track, now);
}

/** The mean over the first tracks. */
export function scoreList(tracks: Tracks, ids: readonly TrackId[], P: Profile, now = Date.now()): number {
  let sum = 0;
  let known = 0;
  for (let i = 0; i < ids.length && i < SCORE_AT; i++) {
    const track = tracks.get(ids[i]!);
    if (!track) continue;
    sum += scoreTrack(track, P, now);
    known++;
  }
  return known ? sum / known : 0;
}

/** What a channel's tracks are made of. */
export function siteVec(tracks: readonly Song[]): Vector {
  const vector: Vector = { g: new Map(), m: new Map(), l: new Map() };
  for (const track of tracks) addTo(vector, track, 1, 1, 1);
  return vector;
}

/** How alike two weight tables are, 0 to 1. */
export function cos(a: Weights, b: Weights): number {
  const lengths = square(a) * square(b);
  if (!lengths) return 0;
  const [few, many] = a.size < b.size ? [a, b] : [b, a];
  let dot = 0;
  few.forEach((x, key) => {
    const y = many.get(key);
    if (y) dot += x * y;
  });
  return dot / Math.sqrt(lengths);
}

/** How alike a channel and the listener are in genre, mood and language. */
export type Likeness = { g: number; m: number; l: number };

export function likeness(P: Profile, vector: Vector): Likeness {
  return { g: cos(P.g, vector.g), m: cos(P.m, vector.m), l: cos(P.l, vector.l) };
}

/** Alike in genre, and a little in mood. */
export function simScore({ g, m }: Likeness): number {
  return g + 0.3 * m;
}

/** Alike in mood and language, whatever the genre. */
export function styleScore({ g, m, l }: Likeness): number {
  return m + 0.5 * l + 0.2 * g;
}

// ---- helpers ----

function addTo(to: Vector, { g, m, l }: Song, genre: number, mood: number, language: number): void {
  if (g) for (let i = 0; i < g.length; i++) gain(to.g, g[i]!, i === 0 ? genre : SIDE_GENRE * genre);
  if (m) for (const key of m) gain(to.m, key, mood);
  if (l) for (const key of l) gain(to.l, key, language);
}

/** Finished tables only: the sum is kept. */
function square(weights: Weights): number {
  if (weights.square === undefined) {
    let sum = 0;
    for (const x of weights.values()) sum += x * x;
    weights.square = sum;
  }
  return weights.square;
}

function gain(weights: Weights, key: string, x: number): void {
  weights.set(key, (weights.get(key) ?? 0) + x);
}

/** What a play of `sec` seconds says about a song of `d` seconds. */
function playValue(d: number, sec: number): number {
  if (sec < SKIPPED_SEC) return SKIPPED;
  if (sec < Math.min(N.SKIP_SEC, d * 0.5)) return 0;
  return Math.min(1, sec / Math.max(20, Math.min(d, 90)));
}

function decay(at: number | undefined, now: number): number {
  const days = Math.max(0, (now - (at || now)) / DAY);
  return Math.exp((-Math.LN2 * days) / HALF_LIFE) * (days < RECENT_DAYS ? RECENT : 1);
}

function biggestShares(keys: Map<string, number>): [string, number][] {
  let total = 0;
  for (const weight of keys.values()) total += weight;
  if (total <= 0) return [];
  const taken: [string, number][] = [];
  let sum = 0;
  for (const [key, weight] of [...keys].sort((a, b) => b[1] - a[1])) {
    const share = weight / total;
    if (taken.length >= SHARES || sum >= SHARES_ENOUGH || share < SHARE_MIN) break;
    taken.push([key, share]);
    sum += share;
  }
  return taken.map(([key, share]) => [key, share / sum]);
}

/** Unlike `weave`, the bigger bucket always opens. */
function interleave<T>(buckets: readonly (readonly T[])[]): T[] {
  const at = buckets.map(() => 0);
  const out: T[] = [];
  for (;;) {
    let next = -1;
    let best = Number.POSITIVE_INFINITY;
    buckets.forEach((bucket, i) => {
      const value = (at[i]! + 1) / bucket.length;
      if (at[i]! < bucket.length && value < best) {
        next = i;
        best = value;
      }
    });
    if (next < 0) return out;
    out.push(buckets[next]![at[next]!++]!);
  }
}

/** The languages that are really sung. */
function sung(track: Song): string[] {
  return (track.l ?? []).map(normLang).filter((language) => language && language !== 'zxx');
}
