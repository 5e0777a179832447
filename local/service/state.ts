// What the service remembers: artist sites, members, their logins, and the numbers that songs and albums keep for
// good. With a data folder it lies in one file there and outlives a restart.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SiteCatalog } from './catalog.ts';

/** An artist site that has registered itself. */
export type SiteRecord = {
  /** Its public id (`s_…`), and its number in the catalog. */
  id: string;
  number: number;
  secret: string;
  /** Its address without a slash at the end. */
  url: string;
  name: string;
  artist: string;
  email: string;
  lang: string;
  since: number;
  suspended?: boolean;
  handle?: string;
  handleAt?: number;
  /** The public catalog as last fetched, and its entity tag. */
  catalog?: SiteCatalog;
  tag?: string;
  /** Catalog numbers by the site's own keys. */
  tracks: Record<string, number>;
  albums: Record<string, number>;
  /** Public song prompts by track key, and the version they belong to. */
  prompts: Record<string, string>;
  promptsVersion?: string;
  /** Tint colours by picture address. */
  tints: Record<string, string>;
};

export type MemberRecord = {
  id: number;
  name: string;
  email: string;
  password: string;
  handle: string;
  verified: boolean;
  /** Agreed to the world ranking of the games. */
  gameRank: boolean;
  since: number;
  likes: number[];
  /** Songs whose plays counted, oldest first. */
  heard: number[];
  playlists: PlaylistRecord[];
};

export type PlaylistRecord = {
  id: number;
  title: string;
  track_ids: number[];
  is_public: boolean;
  lang: string;
  at: number;
};

/** A login: what the cookie stands for. */
export type Login = { member: number; csrf: string; at: number };

export type State = {
  /** The last number given away; songs, albums, sites, members and playlists share the row. */
  last: number;
  sites: SiteRecord[];
  members: MemberRecord[];
  logins: Record<string, Login>;
  /** The newest ticket of each listener (member and device). */
  tickets: Record<string, string>;
  /** Plays by day (YYYY-MM-DD) and track: reported, and counted among them. */
  plays: Record<string, Record<string, [reported: number, counted: number]>>;
  /** Likes of people without a login, by device. */
  deviceLikes: Record<string, number[]>;
  /** The best game score by member and board. */
  scores: Record<string, number>;
  /** The private key that signs guestbook passes. */
  passKey?: string;
};

/** High enough that no number meets one of a given catalog. */
const FIRST_NUMBER = 10_000_000;

export type Store = { state: State; next(): number; save(): void };

export function openStore(folder: string | undefined): Store {
  const file = folder && join(folder, 'service.json');
  if (folder) mkdirSync(folder, { recursive: true });
  const state: State = { ...empty(), ...(file ? read(file) : {}) };
  return {
    state,
    next: () => ++state.last,
    save() {
      if (!file) return;
      // It holds passwords that people may use elsewhere, too.
      writeFileSync(`${file}.tmp`, JSON.stringify(state), { mode: 0o600 });
      renameSync(`${file}.tmp`, file);
    },
  };
}

function empty(): State {
  return {
    last: FIRST_NUMBER,
    sites: [],
    members: [],
    logins: {},
    tickets: {},
    plays: {},
    deviceLikes: {},
    scores: {},
  };
}

function read(file: string): Partial<State> {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    return {};
  }
  return JSON.parse(text) as Partial<State>;
}
