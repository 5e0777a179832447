// The records that cross between the player page and the main process. Plain data only: texts, numbers, booleans,
// lists and objects.
import type { Movement } from '../../common/snapshot.ts';

/** An answer that says itself whether it went well. `error` is a short code or a code of the service or a site. */
export type Answer<T = unknown> = ({ ok: true } & T) | Failure;
export type Failure = { ok: false; error: string; params?: Record<string, unknown>; detail?: string };

/** The whole catalog, a `Snapshot`, as the JSON text in its file. As a record it would take many times longer to cross. */
export type CatalogFile = Uint8Array;

// ---- settings

export type LocalFolder = { path: string; on: boolean; user?: boolean };

/** The content of `settings.json`. */
export type Settings = {
  lang: string;
  /** Minutes. */
  snapEvery: number;
  sendEvery: number;
  local: { show: boolean; folders: LocalFolder[] };
  /** One-time notices that were shown: true, or when. */
  seen: Record<string, boolean | number | string>;
  /** The member's main artist site, 0 when none is chosen. */
  mainCh: number;
  /** Lower case, or nothing. */
  chartCountry: string;
  chartLang: string;
  /** Account key to the time at which its owner's e-mail check passed. */
  verifiedAcc?: Record<string, number>;
  /** Channels for which the listener asked not to be asked again. */
  adminNoAsk?: Record<string, boolean>;
  skin?: string;
};

export type SettingsPatch = { [K in keyof Settings]?: K extends 'local' | 'seen' ? Partial<Settings[K]> : Settings[K] };

/** What a saved change answers. */
export type SavedSettings = Settings & {
  langs: string[];
  /** The shortest snapshot interval, and the service's own minimums where it names any; all in minutes. */
  snapMin: number;
  pollSnap: number | null;
  pollSend: number | null;
};

export type SettingsView = SavedSettings & {
  /** Changes with every new installation or update. */
  install: string;
  /** Two upper-case letters, or nothing. */
  country: string;
  gamesTest: boolean;
};

export type ProgramInfo = { version: string; base: string; locale: string; platform: string; store: boolean };

// ---- plays and likes, charts, prompts

export type PlayReport = { track_id: number; played_seconds: number; source: string };
export type OutboxState = { pending: number; sent_at: number };
export type SendResult = Answer<{ sent: number; counted: number }>;

export type ChartLine = { period: string; kind: string; scope: string; date: string; size: number; made: string };
/** Track id, rank, movement. */
export type ChartRow = [number, number, Movement];

export type PromptAnswer = { state: 'login' | 'private' | 'off' } | { state: 'public'; text: string };

// ---- the program's own update

export type LatestVersion = {
  v: string;
  url: string;
  size: number;
  sha256: string;
  notes: string;
  at: string | number | null;
};
export type UpdateInfo = {
  cur: string;
  latest: LatestVersion | null;
  newer: boolean;
  busy: boolean;
  work: WorkKind | '';
  store: boolean;
  mac: boolean;
};
export type UpdateProgress = { phase: 'down'; got: number; total: number } | { phase: 'run' };
export type UpdateStart =
  | { ok: true; opened?: boolean; test?: boolean; file?: string; args?: string[] }
  | { ok: false; err: 'store' | 'none' | 'busy' | 'running' | 'cancel' | 'down' };

/** Work that keeps the program alive after its window was closed. */
export type WorkKind = 'publish' | 'sitemake';

// ---- the member

export type ArtistChannel = {
  id: number;
  title: string;
  artist: string;
  url: string;
  /** Address of the channel's own admin page. */
  admin: string;
  status: string;
  handle?: string;
  public_id?: string;
};

export type Member = {
  name: string;
  initial: string;
  hue: number;
  email: string;
  avatar: string;
  handle: string;
  page_url: string;
  game_rank: boolean;
  verified: boolean;
  likes: number[];
  playlists: { id: number; title: string; [field: string]: unknown }[];
  channels: { artists: ArtistChannel[] } | null;
};

export type MemberAnswer = { member: Member | null; offline?: boolean; busy?: boolean; cancelled?: boolean };

export type ServicePlaylist = { id: number; title: string; track_ids: number[]; is_public: boolean; lang: string };
export type PlaylistOp = 'list' | 'create' | 'set' | 'public' | 'private' | 'delete';
export type PlaylistArgs = { sid?: number; title?: string; ids?: (number | string)[]; pl_lang?: string };

// ---- artist guestbooks

export type ArtistPass = { site_id: string; name: string; avatar: string; url: string };
export type GuestbookMe = { verified: boolean; artists: ArtistPass[] } & (
  | { has: false }
  | { has: true; expired: boolean; exp: number; n: string; a: string; c: string }
);
export type GuestbookPost = {
  id: string;
  at: string;
  secret: boolean;
  text: string;
  n: string;
  /** Written by a member, as an artist, by the viewer. */
  mv: boolean;
  ar: boolean;
  mine: boolean;
  a: string;
  c: string;
  edited_at?: string;
  reply?: { text: string; at: string };
};
export type GuestbookPage = {
  page: number;
  pages: number;
  total: number;
  pass_ok: boolean;
  gb_edit: boolean;
  mode: 'members' | 'open';
  posts: GuestbookPost[];
};

// ---- the local library

export type LocalSong = {
  id: string;
  title: string;
  artist: string;
  album: string;
  dur: number | null;
  added: number;
  ext: string;
  hasImg: boolean;
  hasLrc: boolean;
  up: boolean;
  folder: string;
  /** Song languages read from the file's name. */
  lg: string[];
};
export type LocalPlaylist = {
  id: string;
  name: string;
  ids: string[];
  at: number;
  desc?: string;
  publish?: 'wait' | 'run' | 'part' | 'done';
  ch?: number;
  album?: string | null;
  genres?: string[];
  mode?: 'master' | 'raw';
  pub_at?: string;
};
export type LocalLibrary = { show: boolean; songs: LocalSong[]; playlists: LocalPlaylist[] };
/** A changed playlist; `site` says whether its album on the artist site took the change. */
export type PlaylistChange = Answer<{ site: 'none' | 'ok' | 'fail'; playlists: LocalPlaylist[] }>;

export type TitleCodes = {
  genres: Record<string, { key: string; main: string }>;
  moods: Record<string, { key: string }>;
  langs: Record<string, string>;
};

/** The file name of a stored picture copy. */
export type PictureAnswer = Answer<{ name: string }>;

export type OwnerCheck = {
  need: boolean;
  why?: string;
  email?: string;
  sent?: boolean;
  skip?: boolean;
  error?: string;
};

export type PublishAnswer = Answer<{
  done: number;
  failed: number;
  errors: string[];
  pub_at?: string;
  prompt_old?: boolean;
  verify?: boolean;
}>;
export type PublishProgress = { step: string; done: number; failed: number; total: number; [detail: string]: unknown };

// ---- creating and updating artist sites

export type SiteStep = { step: string; done?: number; total?: number; url?: string };
/** Whether the wished address on the service's domain was set. */
export type HandleAnswer = { ok: true; url: string; handle: string; live: boolean } | { ok: false; code: string };
export type HandleCheck = { ok: true; free: boolean; code?: string } | { ok: false; code: string };

export type SiteUpdateState = {
  pkg: { v: string; min?: string; notes?: string } | null;
  sites: {
    account_id: string;
    account_name: string;
    worker: string;
    url: string;
    version: string | null;
    reach: boolean;
    hasToken: boolean;
  }[];
  canStore?: boolean;
  anyToken?: boolean;
};
export type SiteVersions = {
  latest: string | null;
  list: {
    origin: string;
    titles: string[];
    version: string | null;
    via: string | null;
    reach: boolean;
    account_id: string;
    canUpdate: boolean;
  }[];
};

// ---- the artist studio

/** A song, album or site record as the artist site answers it. */
export type SiteRecord = Record<string, unknown>;

export type StudioUpload = {
  key: string;
  file: string;
  title: string;
  genres: string[];
  langs: string[];
  ext: Record<string, unknown>;
  mode: 'master' | 'raw';
  dur: number;
};
export type StudioProgress = {
  key?: string;
  step: 'master' | 'prepare' | 'upload' | 'audio' | 'ok' | 'fail' | 'idle';
  track?: SiteRecord;
  error?: string;
};
export type StudioLyrics = { file?: string; text?: string; dur?: number; name?: string } | string;
export type StudioMove = Answer<{ moved: number; how: 'nbl' | 'copy'; failed?: { id: string; error: string }[] }>;

// ---- mini-games

export type Game = {
  id: string;
  api: 1;
  play: string;
  cap: { max: number; perSec: number };
  entry?: string;
  sv?: number;
  music?: boolean;
  name?: Record<string, string>;
  how?: Record<string, string>;
  icon?: string;
  tags?: string[];
  [field: string]: unknown;
};
export type GameResult = { g: string; sv: number; s: number; ms: number; t?: number; valid: boolean };
/** Nickname, score, channel name, channel address. */
export type RankRow = [string, number, string, string];
export type RankIndex = {
  at: string;
  next: string;
  q: string;
  boards: Record<string, { n: number; top: RankRow[] }>;
  past: string[];
};
