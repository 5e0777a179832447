// A catalog as the service publishes it, made by code: any number of songs, always the same for the same options, with
// the spread of a real one (few artists that everybody plays, many that hardly anybody has heard yet). Eighteen artists
// written by hand come first, so that a small catalog reads like a record shop and a large one still opens with them.

import type { Album, Charts, Member, Movement, Playlist, Site, Snapshot, Track } from '../../app/common/snapshot.ts';
import { ARTISTS, type Artist } from './artists.ts';
import { GENRES, genreLabels } from './genres.ts';
import { TONGUES, type Tongue } from './words.ts';

/**
 * In seconds, like the release dates and `now` inside the catalog; only the options count in
 * milliseconds.
 */
const DAY = 86_400;
/**
 * How far back artists can have started. With the share of 0.02 to 1.02 in `addArtist` that is
 * between about 22 and 1,117 days ago.
 */
const YEARS = 3;
/**
 * Scale for the singles of a made-up artist. The draw is squared and rounded down, so it gives 0
 * to 13, with small numbers the most frequent.
 */
const SONGS_AN_ARTIST = 14;
/** How much more a song is played that has a recording of its own. */
const HIT = 12;
/**
 * An upper limit; a small catalog shows half of its songs at most, so 900 songs give a chart of
 * 450.
 */
const GLOBAL_CHART = 500;
const GENRE_CHART = 200;
/**
 * Weights against each other, not percentages; `weighted` divides by their sum. A key has to exist
 * in `GENRES`, because `invent` looks it up there and relies on finding it.
 */
const GENRE_SPREAD: Record<string, number> = {
  ...{ pop: 22, ballad: 8, rock: 9, hiphop: 9, rnb: 8, electronic: 9, house: 6, jazz: 5, lofi: 6, ambient: 3 },
  ...{ folk: 5, latin: 4, classical: 2, cinematic: 2, metal: 1, world: 2 },
};
/**
 * A song takes its moods from one row only, so that `sunny` and `lonely` don't meet in the same
 * song.
 */
const MOODS_BY_FEELING = [
  ['calm', 'cozy', 'dreamy', 'tender', 'warm', 'smooth'],
  ['night', 'lonely', 'sad', 'nostalgic', 'dark', 'restless'],
  ['sunny', 'cheerful', 'playful', 'energetic', 'hopeful', 'romantic'],
];
/** How often a language is sung, of a hundred artists. */
const SPREAD: [string, number][] = [
  ...([
    ['en', 30],
    ['ko', 17],
    ['ja', 14],
    ['es', 9],
    ['pt', 7],
    ['fr', 6],
    ['de', 5],
    ['zh', 4],
  ] as [string, number][]),
  ...([
    ['it', 3],
    ['id', 2],
    ['ru', 2],
    ['tr', 1],
  ] as [string, number][]),
];

/** A picture of the demo: its file, and by how many degrees its colours are turned. */
export type Picture = { art: string; hue: number };

/** A recording that really exists and can stand behind several songs. */
export type Recording = {
  id: string;
  /**
   * Title and artist together make a recording a song's own, and both must match exactly. Such a
   * song also takes over genres, moods, language and length.
   */
  title: string;
  artist: string;
  genres: readonly string[];
  moods: readonly string[];
  language: string;
  seconds: number;
};

/**
 * The functions should give the same answer for the same input, since their results stand in the
 * catalog as they are.
 */
export type CatalogOptions = {
  tracks: number;
  /**
   * Left out, it is 1. It enters each sequence of chance and the key of each song, so another seed
   * gives another catalog with the same hand-written artists at the front.
   */
  seed?: number;
  /** The service's own address. */
  base: string;
  /** Milliseconds; the newest releases are a few hours older. */
  now?: number;
  /** With recordings every song gets the one that suits it best, and its length. */
  recordings?: readonly Recording[];
  picture: (picture: Picture, size: 'small' | 'large') => string;
  /** A member's photo. The file name must end in `-64.webp`; without the `-64` the address gives the large one. */
  avatar?: (picture: Picture) => string;
  /** The address must end in `/a/` and the key. */
  audio: (key: string, recording: string | undefined) => string;
  /**
   * Not asked for songs without words. If it gives nothing, the song simply has no `ly`.
   */
  lyrics?: (key: string, recording: string | undefined) => string | undefined;
  /** The artist's own site, from its name in the address. */
  home?: (handle: string) => string;
};

/**
 * First the songs are made, then everything that needs to see all of them: ranks, the marks for
 * hardly heard releases, playlists and charts. These steps share the track objects and write into
 * them, and find the plays of a song in `heat` by its id.
 */
export function generateSnapshot(options: CatalogOptions): Snapshot {
  const { tracks: wanted, seed = 1, base } = options;
  // Cut down to the full hour and given in seconds, so that calls without `now` agree with each
  // other within the same hour.
  const now = Math.floor((options.now ?? Date.now()) / 3_600_000) * 3600;
  const maker = new Maker({ ...options, seed }, now);
  // Ends because each artist adds at least one song: a made-up one without albums has a single at
  // least. The number may not skip a place, since ids and decks build on the artists before.
  for (let i = 0; maker.tracks.length < wanted; i++) maker.addArtist(i, wanted);
  const { tracks, albums, sites, heat } = maker;

  const ranked = rank(tracks, heat, () => 1);
  // Only the upper 40 percent get a rank, counted from 1: of 900 songs, 360 do.
  for (const [i, track] of ranked.slice(0, Math.ceil(tracks.length * 0.4)).entries()) track.r = i + 1;
  markHardlyHeard(tracks, albums, heat, now);
  // One member for 90 songs, but at least 12: 900 songs give 12 members, 1,200 give 14.
  const members = makeMembers(Math.max(12, Math.ceil(wanted / 90)), seed, options);
  return {
    v: 1,
    at: new Date(now * 1000).toISOString().replace('.000', ''),
    hash: `${wanted}-${seed}-${now}`,
    base,
    poll: { snap: 60, send: 30, batch: 100 },
    tracks,
    sites,
    albums,
    playlists: makePlaylists(tracks, members, seed, now),
    members,
    labels: genreLabels(),
    charts: makeCharts(tracks, heat, seed),
    chart_date: new Date((now - DAY) * 1000).toISOString().slice(0, 10),
    artists_top: topArtists(tracks, heat),
    app: { hs: 1 },
  };
}

/** Adds one artist with its albums and songs after the other. What an artist gets depends on its number alone, so a
 * larger catalog holds the smaller one of the same seed. */
class Maker {
  /**
   * Its length gives the next id, so songs may only be added at the end.
   */
  readonly tracks: Track[] = [];
  readonly albums: Album[] = [];
  readonly sites: Site[] = [];
  /** How much a song is played, beside `tracks` by id. */
  readonly heat = new Map<number, number>();
  /**
   * Begins with the hand-written names, so that no made-up artist takes one of them as long as
   * other names turn up.
   */
  private readonly names = new Set(ARTISTS.map((artist) => artist.name));
  private readonly titles = new Set<string>();
  /**
   * One deck for albums and singles, another for songs inside albums, so that neither uses up the
   * other's covers. Both pass from artist to artist, another reason to add artists in order.
   */
  private readonly covers = new Deck(COVERS);
  private readonly songPictures = new Deck(COVERS);

  constructor(
    private readonly options: CatalogOptions & { seed: number },
    private readonly now: number,
  ) {}

  addArtist(index: number, limit: number) {
    // Numbers from 1 up belong to artists; members and playlists start in the millions, so their
    // sequences stay apart. Within an artist each draw moves the following ones: an additional
    // `random()` here changes all that comes after it.
    const random = chance(this.options.seed, index + 1);
    const artist = ARTISTS[index] ?? this.invent(random);
    const id = 1001 + index;
    // The id at the end keeps artists apart whose names leave the same letters or none.
    const handle = `${romanHandle(artist.name) || `artist-${artist.cc.toLowerCase()}`}-${id}`;
    // The exponent makes a few artists very well known and leaves many small. The 1.6 gives the
    // hand-written ones about five times the plays, as e to the power of 1.6 is 4.95.
    const fame = Math.exp(normal(random) * 0.8 + (index < ARTISTS.length ? 1.6 : 0));
    const since = this.now - Math.floor((0.02 + random() ** 1.6) * YEARS * 365 * DAY);
    const home = this.options.home?.(handle) ?? `${this.options.base}/@${handle}/`;
    const site: Site = {
      id,
      n: artist.name,
      a: artist.name,
      u: home,
      i: this.options.picture(artist.portrait, 'large'),
      d: artist.about,
      c: tintOf(artist.portrait),
      cc: artist.cc,
      g: [...artist.genres],
      f: since,
      p: handle.replaceAll('-', '_'),
      ...socials(random, home),
    };
    if (random() < 0.22) site.pr = 1;
    if (random() < 0.06)
      site.ads = [{ k: 'text', t: `${artist.name}: ${artist.albums[0]?.title ?? artist.genres[0]}`, u: home }];
    this.sites.push(site);

    const used = new Set<string>();
    for (const album of artist.albums) {
      // An exponent below 1 pulls albums towards today: a draw of 0.5 lands at 0.62 of the way
      // from the start to now. Singles are spread evenly.
      const released = Math.floor(since + random() ** 0.7 * (this.now - since));
      const own = random() < 0.5;
      const ids: number[] = [];
      for (let k = 0; k < album.size && this.tracks.length < limit; k++) {
        const title = album.songs[k] ?? this.newTitle(artist.language, random, used);
        used.add(title);
        // A card is drawn only if the song needs a picture of its own; an album with one cover for
        // all its songs leaves the deck alone.
        const cover = own || k === 0 || title === album.title ? album.cover : this.songPictures.draw(random);
        ids.push(this.addTrack(site, artist, title, cover, released, fame, random));
      }
      // Happens only when the catalog is full. An album without songs must not get in, as its mean
      // of plays would be a division by zero.
      if (ids.length === 0) return;
      this.albums.push({
        id: 5001 + this.albums.length,
        s: id,
        t: album.title,
        a: artist.name,
        tr: ids,
        f: released,
        i: this.options.picture(album.cover, 'large'),
        c: tintOf(album.cover),
        ...(album.about ? { d: album.about } : {}),
      });
    }
    for (let k = 0; k < artist.singles && this.tracks.length < limit; k++) {
      const released = Math.floor(since + random() * (this.now - since));
      const title = this.newTitle(artist.language, random, used);
      used.add(title);
      this.addTrack(site, artist, title, this.covers.draw(random), released, fame, random);
    }
  }

  private addTrack(site: Site, artist: Artist, title: string, cover: Picture, f: number, fame: number, random: Random) {
    const { options } = this;
    const id = 100_001 + this.tracks.length;
    // Made from seed and id alone, so a song keeps its key when the catalog grows.
    const key = `t_${hash(`${options.seed}/${id}`).toString(16).padStart(8, '0')}`;
    // A song with its own recording skips the draws for language, genres and moods, so the
    // artist's later songs come out differently than without it.
    const own = options.recordings?.find((one) => one.title === title && one.artist === artist.name);
    const language = own?.language ?? (random() < artist.wordless ? 'zxx' : artist.language);
    // The copy matters: `reverse` works in place and would otherwise turn the artist's list for
    // the songs that follow.
    const genres = own ? [...own.genres] : random() < 0.7 ? [...artist.genres] : [...artist.genres].reverse();
    const moods = own ? [...own.moods] : pickMoods(random);
    const recording = own ?? bestRecording(options.recordings, genres, language, hash(key));
    // `normal` lies between -3 and 3, so this gives 78 to 330 seconds, mostly near 204. It is
    // drawn even if a recording brings its own length.
    const seconds = Math.round(Math.min(480, Math.max(74, 204 + normal(random) * 42)));
    // In days. New songs are played more: the factor made from it is 1.35 on the first day, about
    // 0.72 after 60 days, and sinks towards 0.35.
    const age = (this.now - f) / DAY;
    // Every artist has a hit or two. Songs that sound as they are called are heard first.
    const heat = fame * Math.exp(normal(random) * 1.5) * (0.35 + Math.exp(-age / 60)) * (own ? HIT : 1);
    const track: Track = {
      id,
      t: title,
      a: artist.name,
      s: site.id,
      g: genres,
      m: moods,
      l: language !== 'en' && language !== 'zxx' && random() < 0.08 ? [language, 'en'] : [language],
      d: recording?.seconds ?? seconds,
      f,
      i: options.picture(cover, 'small'),
      il: options.picture(cover, 'large'),
      u: options.audio(key, recording?.id),
      c: tintOf(cover),
    };
    const likes = Math.floor(heat * 3 * random());
    if (likes > 0) track.lk = likes;
    const lyrics = language === 'zxx' ? undefined : options.lyrics?.(key, recording?.id);
    if (lyrics) track.ly = lyrics;
    this.tracks.push(track);
    this.heat.set(id, heat);
    return id;
  }

  /** A title that the artist has not used yet and, as long as that is easy, nobody else either. */
  private newTitle(language: string, random: Random, used: Set<string>): string {
    let title = '';
    for (let tries = 0; tries < 12; tries++) {
      title = capital(phrase(TONGUES[language]!, 'title', random));
      // The first five tries insist on a title new to the whole catalog; from the sixth on it only
      // has to be new to the artist. After twelve tries the last one is taken as it is, so a
      // repeat is possible but the loop ends.
      if (!used.has(title) && !SAME_TWICE.test(title) && (tries > 4 || !this.titles.has(title))) break;
    }
    this.titles.add(title);
    return title;
  }

  private invent(random: Random): Artist {
    const language = weighted(SPREAD, random);
    const tongue = TONGUES[language]!;
    let name = '';
    // Gives up after 30 tries and then accepts a name that exists already; the id in the handle
    // still keeps the addresses different.
    for (let tries = 0; tries < 30 && (name === '' || this.names.has(name)); tries++) {
      name = capital(phrase(tongue, 'band', random));
    }
    this.names.add(name);
    const key = weighted(Object.entries(GENRE_SPREAD), random);
    const genre = GENRES.find((one) => one.key === key)!;
    const sub = genre.subs.length ? one(genre.subs, random) : undefined;
    // With a sub-genre both orders occur equally often. The main genre of the songs stays the
    // same, as `mainOf` leads from the sub-genre to its parent.
    const genres = sub ? (random() < 0.5 ? [sub.key, genre.key] : [genre.key, sub.key]) : [genre.key];
    const used = new Set<string>();
    // Up to three albums; a draw below about 0.4 gives none. Only the title song is named here,
    // the other 3 to 11 titles are made in `addArtist`.
    const albums = Array.from({ length: Math.floor(random() ** 1.5 * 4) }, () => {
      const title = this.newTitle(language, random, used);
      used.add(title);
      return { title, cover: this.covers.draw(random), size: 4 + Math.floor(random() * 9), songs: [title] };
    });
    return {
      name,
      cc: one(tongue.countries, random),
      language,
      genres,
      portrait: random() < 0.3 ? { art: one(PORTRAITS, random), hue: 0 } : this.covers.draw(random),
      about: one(tongue.about, random),
      albums,
      singles: (albums.length ? 0 : 1) + Math.floor(random() ** 2 * SONGS_AN_ARTIST),
      wordless: ['ambient', 'classical', 'lofi', 'cinematic'].includes(genre.key) ? 0.8 : 0.05,
    };
  }
}

// ---- charts, playlists, members ----

function makeCharts(tracks: Track[], heat: Map<number, number>, seed: number): Charts {
  // Both days start from the same plays and differ only in the noise, so the chart moves a little
  // without any history being stored.
  const today = rank(tracks, heat, (id) => noise(seed, id, 1));
  const yesterday = rank(tracks, heat, (id) => noise(seed, id, 2));
  const charts: Charts = { global: [], genre: {}, mv: { global: [], genre: {} } };
  const list = (from: Track[], before: Track[], size: number): [number[], Movement[]] => {
    // Only places that were visible yesterday count; a song from below the cut is treated as a
    // newcomer.
    const places = new Map(before.slice(0, size).map((track, i) => [track.id, i]));
    const shown = from.slice(0, size);
    const moves = shown.map((track, i): Movement => {
      const was = places.get(track.id);
      // Positive means up: from index 6 yesterday to index 2 today is 4.
      if (was !== undefined) return was - i;
      return track.id % 3 ? 'n' : 'r';
    });
    return [shown.map((track) => track.id), moves];
  };
  [charts.global, charts.mv!.global] = list(today, yesterday, Math.min(GLOBAL_CHART, Math.ceil(tracks.length / 2)));
  const now = byGenre(today);
  const before = byGenre(yesterday);
  for (const { key } of GENRES) {
    // `before` needs no check of its own: both days hold the same songs, so they have the same
    // genres.
    if (!now.has(key)) continue;
    [charts.genre[key], charts.mv!.genre![key]] = list(now.get(key)!, before.get(key)!, GENRE_CHART);
  }
  return charts;
}

/**
 * Keeps the order of the list it is given, so a ranked list falls apart into ranked lists. A song
 * counts once, under the parent of its first genre.
 */
function byGenre(tracks: Track[]): Map<string, Track[]> {
  const lists = new Map<string, Track[]>();
  for (const track of tracks) {
    const main = mainOf(track.g![0]!);
    const list = lists.get(main);
    if (list) list.push(track);
    else lists.set(main, [track]);
  }
  return lists;
}

/**
 * Sorts a new array and leaves `tracks` in the order of the ids. Each song must have its entry in
 * `heat`, or the comparison gets no number.
 */
function rank(tracks: Track[], heat: Map<number, number>, factor: (id: number) => number): Track[] {
  return tracks
    .map((track) => ({ track, value: heat.get(track.id)! * factor(track.id) }))
    .sort((a, b) => b.value - a.value)
    .map(({ track }) => track);
}

function topArtists(tracks: Track[], heat: Map<number, number>): number[] {
  const plays = new Map<number, number>();
  for (const track of tracks) plays.set(track.s, (plays.get(track.s) ?? 0) + heat.get(track.id)!);
  return [...plays]
    .sort((a, b) => b[1] - a[1])
    .slice(0, 50)
    .map(([site]) => site);
}

/** One release in ten that has been out for a month and found no ears yet. */
function markHardlyHeard(tracks: Track[], albums: Album[], heat: Map<number, number>, now: number) {
  const old = now - 35 * DAY;
  const onAlbum = new Set(albums.flatMap((album) => album.tr));
  // The plays at the lowest tenth: with 900 songs, the value at index 90 of the sorted list.
  const cold = [...heat.values()].sort((a, b) => a - b)[Math.floor(heat.size * 0.1)] ?? 0;
  // Songs on an album are passed over here; the album is judged as a whole below.
  for (const track of tracks) if (track.f < old && !onAlbum.has(track.id) && heat.get(track.id)! <= cold) track.z = 1;
  const mean = (album: Album) => album.tr.reduce((sum, id) => sum + heat.get(id)!, 0) / album.tr.length;
  // A mean seldom sinks as low as the coldest single songs, so albums get a limit 1.6 times as
  // high.
  for (const album of albums) if (album.f < old && mean(album) <= cold * 1.6) album.z = 1;
}

function makeMembers(count: number, seed: number, { avatar, base }: CatalogOptions): Member[] {
  return Array.from({ length: count }, (_, i) => {
    const random = chance(seed, 7_000_003 + i);
    const language = weighted(SPREAD, random);
    const tongue = TONGUES[language]!;
    const en = TONGUES['en']!;
    // The handle keeps only a to z and digits, so it is built from English words even if the name
    // is in another language; a name in Hangul would leave nothing but the number.
    const handle = `${one(en.first, random)}${one(en['n'] as string[], random)}${10 + i}`
      .toLowerCase()
      .replace(/[^a-z0-9]/g, '');
    const member: Member = { id: 11 + i, n: one(tongue.first, random), h: handle, u: `${base}/@${handle}` };
    if (avatar && random() < 0.6) member.a = avatar({ art: one(PORTRAITS, random), hue: 0 });
    return member;
  });
}

/** Members collect what fits together, mostly in their own language. */
function makePlaylists(tracks: Track[], members: Member[], seed: number, now: number): Playlist[] {
  const count = Math.max(8, Math.ceil(tracks.length / 120));
  const playlists: Playlist[] = [];
  const byLanguage = new Map<string, Track[]>();
  for (const track of tracks) {
    const list = byLanguage.get(track.l![0]!);
    if (list) list.push(track);
    else byLanguage.set(track.l![0]!, [track]);
  }
  // Below 20 songs there are no playlists, since ten songs that fit could hardly be found.
  for (let i = 0; i < count && tracks.length >= 20; i++) {
    const random = chance(seed, 9_000_011 + i);
    const language = weighted(SPREAD, random);
    // A language that nobody sings in this catalog falls back to all songs.
    const sung = byLanguage.get(language) ?? tracks;
    const first = one(sung, random);
    const size = 10 + Math.floor(random() ** 2 * 50);
    const ids = new Set([first.id]);
    // The limit on tries ends the search when too few songs fit: a list meant for 30 gives up
    // after 600 draws.
    for (let tries = 0; ids.size < size && tries < size * 20; tries++) {
      const track = one(random() < 0.8 ? sung : tracks, random);
      // The first song sets the tone: the others share its main genre or first mood, and one in
      // five of the rest gets in anyway.
      const fits = mainOf(track.g![0]!) === mainOf(first.g![0]!) || track.m![0] === first.m![0] || random() < 0.2;
      if (fits) ids.add(track.id);
    }
    // Too short a list is dropped with its number, so the ids of playlists can have gaps.
    if (ids.size < 10) continue;
    playlists.push({
      id: 301 + i,
      t: one(TONGUES[language]!.playlist, random),
      tr: [...ids],
      o: one(members, random).id,
      f: now - Math.floor(random() * 400 * DAY),
      ...(random() < 0.4 ? { l: language } : {}),
    });
  }
  return playlists;
}

// ---- pictures ----

const PORTRAITS = ['p-mint', 'p-night', 'p-ray', 'p-sea', 'p-sky', 'p-sora', 'p-sun', 'p-violet', 'portrait'];

/** By how many degrees most covers may be turned. The others name what suits them: a green sun looks wrong. */
const HUES = [0, 40, 85, 130, 180, 225, 275, 320];

/** The covers: the colour of each, and the turns that make other covers of it. */
const TINTS: Record<string, [tint: string, hues?: number[]]> = {
  aquarium: ['2b7683'],
  arch: ['d7805f', HUES],
  blinds: ['a13d29', HUES],
  cherries: ['d22945'],
  chrome: ['97c41a', HUES],
  clouds: ['607dc5', [0, 40, 320]],
  clouds2: ['54a8af', [0, 40, 320]],
  contour: ['152c4b', HUES],
  contour2: ['49152d', HUES],
  dunes: ['d9715c', [0, 40, 180, 225, 275, 320]],
  facade: ['3c3f7a', HUES],
  flower: ['be4d58', HUES],
  flower2: ['8632b0'],
  forest: ['5d6f62'],
  impasto: ['3f7fb5', [0, 85, 180, 320]],
  iris: ['36968e'],
  jelly: ['1d395f', HUES],
  jelly2: ['40115c', HUES],
  moon: ['b7a17c'],
  moon2: ['8a6f9a'],
  ocean: ['8a6f9a', [0, 40, 180, 225]],
  orbs: ['5f6fd0', HUES],
  orbs2: ['4dcd7a', HUES],
  'p-mint': ['5fae83'],
  'p-night': ['4a4780'],
  'p-ray': ['dd432d'],
  'p-sea': ['5aaa8e'],
  'p-sky': ['70a5d3'],
  'p-sora': ['7fa9b0'],
  'p-sun': ['e29672'],
  'p-violet': ['a656d3'],
  papercut: ['ea884f', HUES],
  papercut2: ['2ed09e', HUES],
  pool: ['4dc7da'],
  portrait: ['5dc3b8'],
  rain: ['3c4a80', [0, 225, 275]],
  ridges: ['4a7077', HUES],
  riso: ['d53a0f', HUES],
  silk: ['6f4bba', HUES],
  silk2: ['52a2c4', HUES],
  smoke: ['8a8a92'],
  streaks: ['ab3943', HUES],
  waves: ['35568f', HUES],
};
/**
 * One card for each allowed turn: `clouds` gives three, `aquarium` one. Portraits are kept out, as
 * they belong to people and not to records.
 */
const COVERS: Picture[] = Object.entries(TINTS)
  .filter(([art]) => !PORTRAITS.includes(art))
  .flatMap(([art, [, hues]]) => (hues ?? [0]).map((hue) => ({ art, hue })));

/** Deals every cover once before one comes again, and never the same motif within a few releases. */
class Deck {
  private cards: Picture[] = [];
  private recent: string[] = [];
  constructor(private readonly all: Picture[]) {}
  draw(random: Random): Picture {
    // Refilled while up to 11 cards are still there, so there is something to choose from when a
    // motif has just been shown.
    if (this.cards.length < 12) this.cards = [...this.cards, ...this.all];
    let at = Math.floor(random() * this.cards.length);
    // Looks further in steps of seven while the motif is among the last twelve. After twelve steps
    // the card is taken even so.
    for (let tries = 0; tries < 12 && this.recent.includes(motif(this.cards[at]!)); tries++)
      at = (at + 7) % this.cards.length;
    const card = this.cards[at]!;
    // The last card fills the gap, which saves moving the others; their order doesn't matter as
    // the draw is random.
    this.cards[at] = this.cards[this.cards.length - 1]!;
    this.cards.pop();
    this.recent = [motif(card), ...this.recent.slice(0, 11)];
    return card;
  }
}

/** `silk2` is `silk` in other colours. */
const motif = ({ art }: Picture) => art.replace(/\d$/, '');

const tints = new Map<string, string>();

function tintOf({ art, hue }: Picture): string {
  const name = `${art}/${hue}`;
  const known = tints.get(name);
  if (known) return known;
  // Grey for a picture without an entry, so that a new file without a colour doesn't stop the
  // catalog.
  const hex = TINTS[art]?.[0] ?? '5b5b6b';
  const made = hue ? turnHue(hex, hue) : hex;
  tints.set(name, made);
  return made;
}

/** The colour after a turn on the colour wheel, its lightness kept. */
function turnHue(hex: string, degrees: number): string {
  const [r, g, b] = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) / 255) as [number, number, number];
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const chroma = max - min;
  // A grey has no hue to turn, and the divisions by `chroma` below need it to be above zero.
  if (chroma === 0) return hex;
  // The place on the wheel in steps of 60 degrees, counted from the strongest channel: around 0
  // for red, 2 for green, 4 for blue.
  const sector = max === r ? (g - b) / chroma : max === g ? (b - r) / chroma + 2 : (r - g) / chroma + 4;
  const light = (max + min) / 2;
  const strength = chroma / (1 - Math.abs(2 * light - 1));
  // The 720 keeps the value positive before the remainder is taken, as `sector` can be as low as
  // -1. `d7805f` stands at 16.5 degrees; turned by 180 it comes to 196.5 and gives `5fb6d7`.
  const turned = (sector * 60 + degrees + 720) % 360;
  const part = (n: number) => {
    const k = (n + turned / 30) % 12;
    const value = light - strength * Math.min(light, 1 - light) * Math.max(-1, Math.min(k - 3, 9 - k, 1));
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0');
  };
  // Red, green and blue, in this order; the offsets 0, 8 and 4 read the same curve at three places
  // a third of the wheel apart.
  return part(0) + part(8) + part(4);
}

// ---- words ----

function phrase(tongue: Tongue, list: string, random: Random): string {
  const text = one(tongue[list] as string[], random);
  // A word in braces is replaced by a draw from the list of that name, and so on inside the
  // result. Lists that lead back to each other without a way out would never end.
  return text.replace(/\{(\w+)\}/g, (_, name: string) => phrase(tongue, name, random));
}

/** “밤의 밤”, “窓と窓”. */
const SAME_TWICE = /^(.+?)(?:의 |と|與)\1$/u;

function capital(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** The Latin letters of a name, as they stand in an address. */
function romanHandle(name: string): string {
  // The accents must be split off before the filter: `ä` becomes `a` and a mark that is removed,
  // where the filter alone would put a hyphen. A name without Latin letters gives an empty text,
  // for which the caller has a substitute.
  return name
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 30);
}

function socials(random: Random, home: string): Pick<Site, 'sns' | 'sl'> {
  // Makes seven draws whatever comes out, so the number of networks doesn't shift the artist's
  // later draws.
  const sns = ['youtube', 'instagram', 'soundcloud', 'bandcamp', 'discord', 'tiktok', 'x'].filter(
    () => random() < 0.38,
  );
  if (sns.length === 0) return {};
  return { sns, sl: Object.fromEntries(sns.map((network) => [network, `${home}#/links/${network}`])) };
}

function pickMoods(random: Random): string[] {
  const feeling = one(MOODS_BY_FEELING, random);
  const first = one(feeling, random);
  const second = one(feeling, random);
  return first === second ? [first] : [first, second];
}

function bestRecording(all: readonly Recording[] | undefined, genres: string[], language: string, pick: number) {
  if (!all?.length) return undefined;
  const mains = new Set(genres.map(mainOf));
  // The language weighs more than the genre: a recording in the right language with a foreign
  // genre has 2 points, one with only the genre right has 1.
  const suits = (one: Recording) =>
    (one.language === language ? 2 : 0) + (one.genres.some((g) => mains.has(mainOf(g))) ? 1 : 0);
  const best = Math.max(...all.map(suits));
  const fitting = all.filter((one) => suits(one) === best);
  // Among equals the song's key decides, so the songs spread over the recordings and each keeps
  // its choice from run to run.
  return fitting[pick % fitting.length];
}

const parents = new Map(GENRES.flatMap((genre) => genre.subs.map((sub) => [sub.key, genre.key] as const)));
/**
 * A main genre isn't in the map and stands for itself, and so does a key that `GENRES` doesn't
 * know.
 */
const mainOf = (genre: string) => parents.get(genre) ?? genre;

// ---- chance, the same on every computer ----

type Random = () => number;

/** A sequence of its own for every seed and number. */
function chance(seed: number, number: number): Random {
  // Each call has a state of its own, so draws for one artist don't disturb another's. The result
  // is at least 0 and below 1, which `one` needs to stay inside its list.
  let state = hash(`${seed}:${number}`);
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let x = Math.imul(state ^ (state >>> 15), 1 | state);
    x = (x + Math.imul(x ^ (x >>> 7), 61 | x)) ^ x;
    return ((x ^ (x >>> 14)) >>> 0) / 4_294_967_296;
  };
}

function hash(text: string): number {
  let h = 2_166_136_261;
  // `Math.imul` keeps the product at 32 bits, where a plain multiplication would lose its lowest
  // digits. Any change here changes the keys and every draw.
  for (let i = 0; i < text.length; i++) h = Math.imul(h ^ text.charCodeAt(i), 16_777_619);
  h = Math.imul(h ^ (h >>> 15), 2_246_822_507);
  return (h ^ (h >>> 13)) >>> 0;
}

/** Between about 0.7 and 1.4: what one day does to a song's plays. */
const noise = (seed: number, id: number, day: number) => Math.exp((chance(seed * 31 + day, id)() - 0.5) * 0.7);

/**
 * Six draws added up lie around 0, between -3 and 3, and mostly within 1. It uses up six numbers
 * of the sequence each time.
 */
const normal = (random: Random) => random() + random() + random() + random() + random() + random() - 3;

function one<T>(list: readonly T[], random: Random): T {
  // An empty list gives `undefined` in spite of the type, so callers have to pass at least one
  // entry.
  return list[Math.floor(random() * list.length)]!;
}

function weighted(list: readonly [string, number][], random: Random): string {
  let at = random() * list.reduce((sum, [, weight]) => sum + weight, 0);
  // Walks through the weights until the draw is used up: with `en` 30 and `ko` 17, a draw of 35
  // leaves 5 after `en` and falls below zero at `ko`.
  for (const [value, weight] of list) if ((at -= weight) < 0) return value;
  // Reached only if rounding leaves a tiny rest after the last weight.
  return list[0]![0];
}
