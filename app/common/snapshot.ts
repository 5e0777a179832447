// The catalog snapshot: the one document that the service publishes for all players. Field names are short because
// the document holds every track of the catalog.

export type Snapshot = {
  v: 1;
  /** When it was made: ISO-8601 text or milliseconds. */
  at: string | number;
  /** Another value means that the catalog has changed. */
  hash: string;
  /** The service's own address; relative paths hang on it. */
  base: string;
  mirror?: string;
  poll?: { snap?: number; send?: number; batch?: number };
  tracks: Track[];
  sites: Site[];
  albums: Album[];
  playlists: Playlist[];
  members?: Member[];
  labels: Record<string, Labels>;
  charts: Charts;
  /** YYYY-MM-DD */
  chart_date?: string;
  /** Site ids, most played first. */
  artists_top?: number[];
  chartsx?: { u: string; rt?: string };
  games?: { u: string; r?: string; rt?: string };
  compare?: { id: string | number; t: string; d?: string; o: string; m: string }[];
  site_pkg?: { v: string; url: string; size: number; sha256: string; sig: string; min?: string; notes?: string };
  app?: AppSection;
};

export type Track = {
  id: number;
  /** Title and artist. */
  t: string;
  a: string;
  /** Site id. */
  s: number;
  /** Genre keys, the main one first; moods; song languages, the main one first (`zxx`: no words). */
  g?: string[];
  m?: string[];
  l?: string[];
  /** Duration in seconds. */
  d: number;
  /** First published, Unix seconds. */
  f: number;
  /** Popularity position, 1 is the best; absent when not charted. */
  r?: number;
  /** Likes. */
  lk?: number;
  /** Small picture, large picture, audio, lyrics file. */
  i?: string;
  il?: string;
  u: string;
  ly?: string;
  /** Tint, six hexadecimal digits. */
  c?: string;
  /** Hardly heard yet. */
  z?: number | boolean;
};

/** One artist channel. */
export type Site = {
  id: number;
  /** Channel name, artist name, address, picture, description. */
  n: string;
  a: string;
  u: string;
  i?: string;
  d?: string;
  c?: string;
  /** Country, two letters. */
  cc?: string;
  g?: string[];
  f?: number;
  /** Public id. */
  p?: string;
  /** Priority flag. */
  pr?: number | boolean;
  /** Social networks by key, and their addresses. */
  sns?: string[];
  sl?: Record<string, string>;
  ads?: Ad[];
  ad?: Ad;
};

export type Album = {
  id: number;
  s: number;
  t: string;
  a: string;
  /** Track ids in order. */
  tr: number[];
  f: number;
  i?: string;
  c?: string;
  d?: string;
  z?: number | boolean;
  l?: string;
};

/** A member's public playlist. */
export type Playlist = { id: number; t: string; tr: number[]; o?: number; f?: number; i?: string[]; l?: string };

export type Member = { id: number; n: string; h?: string; a?: string; u?: string };

/** Names in one language: genres (`main` in display order, `p` from sub-genre to its main genre) and moods. */
export type Labels = {
  g: Record<string, string>;
  m: Record<string, string>;
  main: string[];
  p: Record<string, string>;
};

/** Places gained (negative: lost), new, or back again. */
export type Movement = number | 'n' | 'r' | null;

export type Charts = {
  global: number[];
  genre: Record<string, number[]>;
  mv?: { global?: Movement[]; genre?: Record<string, Movement[]> };
};

export type Ad = {
  k?: 'img' | 'video' | 'text';
  i?: string;
  v?: string;
  p?: string;
  t?: string;
  u?: string;
  n?: string;
  cc?: string | string[];
  x?: string | string[];
};

export type Installer = {
  v: string;
  url: string;
  url_x64?: string;
  size?: number;
  sha256?: string;
  notes?: string;
  at?: string;
};

export type AppSection = {
  win?: Installer;
  mac?: Installer;
  /** Home tuning. */
  hs?: number;
  rk?: { ml?: number; er?: number; tg?: number };
  house_ads?: Ad[];
  house_order?: (string | number)[];
};
