// The arithmetic behind the home view's rows: how many places go to the listener's own languages, to English and to the
// rest, how the three are interleaved, and how no language, genre or channel runs on. Pure computation over the
// catalog's maps; nothing of it leaves this computer.
import type { Site } from '../../../common/snapshot.ts';
import type { Song, TrackId } from '../frame/state.ts';

/** The tuning. The catalog may replace the first three through `setRk`. */
export const N = {
  /** Share of a row's places for the own languages, and English's share of the others. */
  MINE_NEW: 0.8,
  EN_OF_REST: 0.75,
  /** Share of a row in the order of the taste that goes to genres outside of it. */
  EXPLORE: 0.2,
  /** Another language counts as own from this share of the listening on, heard on so many days. */
  STEADY: 0.2,
  STEADY_DAYS: 3,
  /** A play shorter than this, in seconds, says nothing about the taste. */
  SKIP_SEC: 30,
  /** A main genre belongs to the taste from this share on. */
  TASTE_MIN: 0.1,
  /** Share of a row that the day may replace, and how deep the recommended albums look for it. */
  TOP_FRESH: 0.5,
  FRESH_NEAR: 48,
  /** A release is new for so many days; at least so many releases (and channels) count as new. */
  NEW_DAYS: 30,
  NEW_MIN: 60,
  /** A priority release stands within the first places of the new releases. */
  GUARANTEE: 3,
  /** Items of one channel before the others get their turn. */
  SITE_CAP: 2,
  /** A release shown more often than this within the days without being opened steps back. */
  SEEN_DAYS: 7,
  SEEN_MAX: 3,
  /** Places of the daily turn of hardly heard releases. */
  TURN: 3,
};

/** What people in a country sing in. */
const COUNTRY_LANG: Record<string, string> = {
  ...{ KR: 'ko', JP: 'ja', TW: 'zh', HK: 'zh', CN: 'zh', BR: 'pt', PT: 'pt', FR: 'fr', DE: 'de', AT: 'de', IT: 'it' },
  ...{ ES: 'es', MX: 'es', AR: 'es', CO: 'es', CL: 'es', PE: 'es', UY: 'es', VE: 'es', EC: 'es' },
  ...{ RU: 'ru', ID: 'id', VN: 'vi', TH: 'th', TR: 'tr', IN: 'hi' },
  ...{ US: 'en', GB: 'en', CA: 'en', AU: 'en', NZ: 'en', IE: 'en' },
};
const OLD_CODES: Record<string, string> = { in: 'id', iw: 'he' };

/** The numbers by which the rows are sorted: 0 own language, 1 English, 2 any other or no words. */
export type Group = 0 | 1 | 2;

export type IndexInput = {
  tracks: ReadonlyMap<TrackId, Song>;
  bySite: ReadonlyMap<number, readonly Song[]>;
  /** Main genres in the order of the genre menu. */
  genreMains?: readonly string[];
  mainOf: (genre: string) => string | undefined;
  /** Language of the page, country of the listener. */
  lang: string;
  country: string;
};

/** Takes at most so many of a list, in an order of its own. */
export type Chooser<T> = (list: readonly T[], count: number) => T[];

export function roundHalfUp(x: number): number {
  return Math.floor(x + 0.5);
}

const normal = new Map<string, string>();

/** `zh-TW` is `zh`; no code gives the empty text. */
export function normLang(code: string | null | undefined): string {
  if (!code) return '';
  let known = normal.get(code);
  if (known === undefined) {
    const short = code.toLowerCase().split(/[-_]/)[0]!;
    known = OLD_CODES[short] ?? short;
    normal.set(code, known);
  }
  return known;
}

/** Takes over the tuning that came with the catalog; what is missing or no number leaves things as they are. */
export function setRk(rk: unknown): void {
  if (typeof rk !== 'object' || rk === null) return;
  const { ml, er, tg } = rk as Record<string, unknown>;
  if (isNumber(ml)) N.MINE_NEW = limit(ml, 0.5, 1);
  if (isNumber(er)) N.EN_OF_REST = limit(er, 0, 1);
  if (isNumber(tg)) N.EXPLORE = roundHalfUp((1 - limit(tg, 0.5, 1)) * 1000) / 1000;
}

/** How popular a song is: its chart position above all, its likes a little. */
export function pop(track: Pick<Song, 'r' | 'lk'>): number {
  return (track.r ? 1 / Math.log2(track.r + 1.5) : 0) + 0.3 * Math.min(1, (track.lk ?? 0) / 20);
}

/** 1 for a song of today, 0 from two months on. */
export function fresh(track: Pick<Song, 'f'>, now = Date.now()): number {
  return Math.max(0, 1 - (now / 1000 - (track.f ?? 0)) / 86_400 / 60);
}

/** Languages, genres and places, for one catalog and one listener. */
export class Index {
  /** Two capital letters, or nothing: then no rule looks at countries. */
  readonly country: string;
  /** The listener's own languages. Listening can add some, none is taken away. */
  private readonly myLangs: Set<string>;
  /** Depends on the catalog only, so it holds as long as the index. */
  private readonly siteLangs = new Map<number, string | undefined>();
  private readonly listLangs = new Map<readonly TrackId[], string>();
  private readonly listGenres = new Map<readonly TrackId[], string>();

  constructor(private readonly ix: IndexInput) {
    const country = (ix.country ?? '').toUpperCase();
    this.country = /^[A-Z]{2}$/.test(country) ? country : '';
    this.myLangs = new Set([normLang(ix.lang) || 'en']);
    const sung = COUNTRY_LANG[this.country];
    if (sung) this.myLangs.add(sung);
  }

  genreMains(): readonly string[] {
    return this.ix.genreMains ?? [];
  }

  addMine(code: string): void {
    const language = normLang(code);
    if (language && language !== 'zxx') this.myLangs.add(language);
  }

  /** The language that most of the tracks carry. */
  langOf(ids: readonly TrackId[]): string | undefined {
    if (ids.length === 1) return normLang(this.ix.tracks.get(ids[0]!)?.l?.find(Boolean)) || undefined;
    let language = this.listLangs.get(ids);
    if (language === undefined) {
      const counts = new Map<string, number>();
      for (const id of ids) for (const code of this.ix.tracks.get(id)?.l ?? []) count(counts, normLang(code));
      language = heaviest(counts) ?? '';
      this.listLangs.set(ids, language);
    }
    return language || undefined;
  }

  siteLang(site: number): string | undefined {
    if (!this.siteLangs.has(site)) {
      const counts = new Map<string, number>();
      for (const track of this.ix.bySite.get(site) ?? [])
        for (const code of track.l ?? []) count(counts, normLang(code));
      this.siteLangs.set(site, heaviest(counts));
    }
    return this.siteLangs.get(site);
  }

  trackGroup(track: Song): Group {
    let group: Group = 2;
    for (const code of track.l ?? []) {
      const language = normLang(code);
      if (this.myLangs.has(language)) return 0;
      if (language === 'en') group = 1;
    }
    return group;
  }

  trackLang(track: Song): string | undefined {
    return normLang(track.l?.[0]) || undefined;
  }

  langTier(code: string | undefined): Group {
    if (!code) return 2;
    return this.myLangs.has(code) ? 0 : code === 'en' ? 1 : 2;
  }

  listGroup(ids: readonly TrackId[]): Group {
    return this.langTier(this.langOf(ids));
  }

  /** 0 for a channel of the listener's country, then own language, English, other. */
  siteTier(site: Pick<Site, 'id' | 'cc'>): number {
    if (this.isHome(site)) return 0;
    return 1 + this.langTier(this.siteLang(site.id));
  }

  siteGroup(site: Pick<Site, 'id' | 'cc'>): Group {
    return Math.max(0, this.siteTier(site) - 1) as Group;
  }

  isHome(site: Pick<Site, 'cc'>): boolean {
    return this.country !== '' && site.cc?.toUpperCase() === this.country;
  }

  /** How many songs of the channel are in an own language. */
  mineCount(site: number): number {
    let mine = 0;
    for (const track of this.ix.bySite.get(site) ?? []) if (this.trackGroup(track) === 0) mine++;
    return mine;
  }

  mainGenre(track: Song): string | undefined {
    const genre = track.g?.[0];
    return genre === undefined ? undefined : this.ix.mainOf(genre);
  }

  /** The main genre that most of the tracks have. */
  listGenre(ids: readonly TrackId[]): string | undefined {
    if (ids.length === 1) return this.genreOf(ids[0]!);
    let genre = this.listGenres.get(ids);
    if (genre === undefined) {
      const counts = new Map<string, number>();
      for (const id of ids) count(counts, this.genreOf(id) ?? '');
      genre = heaviest(counts) ?? '';
      this.listGenres.set(ids, genre);
    }
    return genre || undefined;
  }

  private genreOf(id: TrackId): string | undefined {
    const track = this.ix.tracks.get(id);
    return track && this.mainGenre(track);
  }

  /** How many of `n` places each group gets. Places that a group can't fill go to the others, own languages first. */
  quotas(n: number, share: number, sizes: readonly number[]): [number, number, number] {
    let own = limit(roundHalfUp(n * limit(share, 0, 1)), 0, n);
    const rest = n - own;
    const other = Math.min(rest, roundHalfUp(n * Math.max(0, 1 - share) * (1 - N.EN_OF_REST)));
    let english = rest - other;
    if (this.myLangs.has('en')) {
      own += english;
      english = 0;
    }
    const places = [own, english, other].map((wanted, i) => Math.min(wanted, sizes[i]!)) as [number, number, number];
    let free = n - places[0] - places[1] - places[2];
    for (const i of [0, 1, 2] as const) {
      const more = Math.min(free, sizes[i]! - places[i]);
      places[i] += more;
      free -= more;
    }
    return places;
  }

  /** At most `n` of the list with the languages in their shares. `keepOrder` leaves the other languages as they come. */
  mixWorld<T>(
    list: Iterable<T>,
    n: number,
    share: number,
    group: (item: T) => Group,
    lang: (item: T) => string | undefined,
    sel?: Chooser<T>,
    keepOrder = false,
  ): T[] {
    const groups: [T[], T[], T[]] = [[], [], []];
    // Where the first ones of every group are taken, nobody needs to know the language of all the others.
    const enough = !sel && keepOrder ? this.quotas(n, share, [n, n, n]) : [Infinity];
    for (const item of list) {
      groups[group(item)].push(item);
      if (enough.every((count, i) => groups[i]!.length >= count)) break;
    }
    const places = this.quotas(n, share, [groups[0].length, groups[1].length, groups[2].length]);
    const take = (i: 0 | 1) => (sel && places[i] > 0 ? sel(groups[i], places[i]) : groups[i].slice(0, places[i]));
    const others = keepOrder || places[2] === 0 ? groups[2] : rotate(groups[2], lang);
    return weave([take(0), take(1), others.slice(0, places[2])]);
  }

  mixTracks(list: readonly Song[], n: number, share: number): Song[] {
    const group = (track: Song) => this.trackGroup(track);
    return this.mixWorld(list, n, share, group, (track) => this.trackLang(track));
  }
}

/** One of each branch in turn: a, a, b, c, b gives a, b, c, a, b. */
export function rotate<T>(list: readonly T[], key: (item: T) => string | undefined): T[] {
  const branches = new Map<string, T[]>();
  for (const item of list) {
    const name = key(item) ?? '';
    const branch = branches.get(name);
    if (branch) branch.push(item);
    else branches.set(name, [item]);
  }
  const out: T[] = [];
  for (let round = 0; out.length < list.length; round++) {
    for (const branch of branches.values()) if (round < branch.length) out.push(branch[round]!);
  }
  return out;
}

/** Spreads the groups evenly through each other; the first group opens when it has anything. */
export function weave<T>(groups: readonly (readonly T[])[]): T[] {
  const at = groups.map(() => 0);
  const total = groups.reduce((sum, group) => sum + group.length, 0);
  const out: T[] = [];
  while (out.length < total) {
    let next = -1;
    let best = Number.POSITIVE_INFINITY;
    groups.forEach((group, i) => {
      const value = (at[i]! + 0.5) / group.length;
      if (at[i]! < group.length && value < best - 1e-9) {
        next = i;
        best = value;
      }
    });
    out.push(groups[next]![at[next]!++]!);
  }
  const opener = groups[0]?.[0];
  const place = opener === undefined ? 0 : out.indexOf(opener);
  if (place > 0) out.unshift(...out.splice(place, 1));
  return out;
}

/** Moves what a key has beyond `per` items behind everything else. */
export function* spread<T>(
  list: Iterable<T>,
  per: number,
  key: (item: T) => string | number | undefined,
): Generator<T, void, undefined> {
  const taken = new Map<string | number, number>();
  const tail: T[] = [];
  for (const item of list) {
    const name = key(item) ?? '';
    const before = taken.get(name) ?? 0;
    if (before < per) {
      taken.set(name, before + 1);
      yield item;
    } else {
      tail.push(item);
    }
  }
  yield* tail;
}

/** The key with the most; of equal ones the one that came first. */
export function heaviest(weights: ReadonlyMap<string, number>): string | undefined {
  let best: string | undefined;
  let most = 0;
  for (const [key, weight] of weights) {
    if (weight > most) {
      best = key;
      most = weight;
    }
  }
  return best;
}

function count(counts: Map<string, number>, key: string): void {
  if (key) counts.set(key, (counts.get(key) ?? 0) + 1);
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

function limit(value: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, value));
}
