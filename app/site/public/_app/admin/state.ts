// What the admin screen knows. There is one state for the whole page, `S`; it is read from the site as a whole and kept
// up to date with the answers to what the artist changes.
import networks from '../../../../common/networks.json';
import songLangs from '../../../../common/songlangs.json';
import type { Field } from '../../../src/admin/field-types.ts';
import type { PageMenu } from '../../../src/page/pagedata-types.ts';
import type { Site, SocialLink } from '../../../src/store/db-types.ts';
import countries from '../countries.json';
import { Refusal } from '../shared/request.ts';
import type { SiteError } from '../shared/tvr.ts';

/** A record as the site or the service sent it. */
export type Raw = Record<string, unknown>;

export interface Song {
  id: string;
  title: string;
  /** Null stands for the site's own name. */
  artist: string | null;
  /** The first is the main genre. */
  genres: string[];
  /** Whole seconds. */
  duration: number;
  has_audio: boolean;
  /** Public: on the site, and listed with the service. */
  tvr: boolean;
  hide: boolean;
  /** Number of the service's default picture; 0 for none. */
  img: number;
  size: number;
  /** Versions of its files; empty when there is none. */
  img_v: string;
  lyrics_v: string;
  prompt_v: string;
  prompt_priv: boolean;
  img_lg_v: string;
  /** One or two codes; null until the artist has said it. */
  langs: string[] | null;
  ai_tool: string;
  ext: Raw;
  created_at: string;
}

export interface Album {
  id: string;
  title: string;
  artist: string | null;
  track_ids: string[];
  has_cover: boolean;
  cover_v: string;
  cover_lg_v: string;
  tvr: boolean;
  hide: boolean;
  desc: string;
  /** The time until which it is held back (UTC), or empty. */
  pub_at: string;
  lang: string;
  created_at: string;
}

/** The site's settings, with nothing missing where the screen shows a list. */
export type SiteSettings = Partial<Site> & { artists: string[]; ads: Raw; socials: SocialLink[]; ext: Raw };

/** How the site stands with the service. */
export interface ServiceLink {
  state?: string;
  source?: string;
  site_id?: string;
  error?: SiteError | null;
  next_try_at?: string | null;
}

export interface AdminState {
  site: SiteSettings;
  /** The newest first. */
  tracks: Song[];
  albums: Album[];
  config: {
    site_url?: string;
    api_base?: string;
    img_base?: string;
    upload_batch?: number;
    max_artists?: number;
    default_song_lang?: string;
    uploaded_bytes?: number;
  };
  tvr: ServiceLink;
  account: { email: string; cf_account: string | null; cf_set: boolean; cf_hint: string | null } | null;
  domain: {
    domain?: string | null;
    domain_at?: string | null;
    public?: string;
    origin?: string;
    from_env?: boolean;
    workers_dev?: boolean;
    worker?: string | null;
  };
  /** The extra fields that the service defines; `doc` is null while the site has none. */
  fields: {
    doc: { version: number; fields: Field[] } | null;
    version: unknown;
    ok_at: unknown;
    tried_at: unknown;
    error: unknown;
  };
  /** The version of this program, and the newest one. */
  app: {
    version?: string;
    latest?: string;
    newer?: boolean;
    required?: boolean;
    min_supported?: string;
    url?: string;
    notes_url?: string;
    via?: string;
  };
  /** Address of the games server, or empty. */
  games: string;
  multi: { site: string; base: string } | null;
  gb_remote: boolean;
}

/** The site's look: skins and menus. `etag` names the version that a change is made on. */
export interface Ui {
  etag: string;
  skin: string;
  skins: string[];
  builtin_skins: string[];
  menus: PageMenu[];
  skins_meta: Record<string, { version: string; source?: string }>;
  prev_skin: string;
  gallery?: { index_url?: string; spec?: string };
  api_base?: string;
  limits?: Record<string, number>;
}

export interface AuthStatus {
  admin_exists?: boolean;
  logged_in?: boolean;
  legacy_token_required?: boolean;
}

export interface Genre {
  names: Record<string, string>;
  /** The main genre it belongs to; a main genre's own key. */
  main: string;
  is_main: boolean;
  /** A main genre's detailed ones. */
  subs?: string[];
}

export interface AiTool {
  name: string;
  /** No longer offered; songs may still name it. */
  hidden: boolean;
}

export interface SocialNetwork {
  key: string;
  name: string;
  big?: boolean;
  icon: string;
  hosts: string[];
}

/** Sections add what they keep here beside their own code: `declare module '../state.ts' { interface Kept { … } }`. */
export interface Kept {
  status: AuthStatus | null;
  /** Null before the first load and after the session ended. */
  state: AdminState | null;
  ui: Ui | null;
  /** The open tab. */
  tab: string;
  // The reference lists; see lists.ts.
  gIdx: Record<string, Genre> | null;
  mains: string[];
  /** Two of them are no languages and have no name of their own. */
  songLangs: { code: string; name: string | null }[];
  socials: SocialNetwork[];
  socialMax: number;
  socialMaxUrl: number;
  countries: string[];
  aiIdx: Record<string, AiTool>;
  aiIds: string[];
}

export const S: Kept = {
  status: null,
  state: null,
  ui: null,
  tab: 'site',
  gIdx: null,
  mains: [],
  songLangs: songLangs.langs,
  socials: networks.socials,
  socialMax: networks.max_more,
  socialMaxUrl: networks.max_url,
  countries: countries.codes,
  aiIdx: {},
  aiIds: [],
};

/** The state, for whoever needs it to go on. */
export function loaded(): AdminState {
  return S.state ?? loggedOut();
}

export function loadedUi(): Ui {
  return S.state && S.ui ? S.ui : loggedOut();
}

function loggedOut(): never {
  throw new Refusal(401, 'err.auth.required');
}

export function trackById(id: string): Song | undefined {
  return S.state?.tracks.find((song) => song.id === id);
}

export function albumById(id: string): Album | undefined {
  return S.state?.albums.find((album) => album.id === id);
}

/** Everybody who holds the record sees its new content. */
export function mergeInto<T extends object>(target: T, source: T): T {
  for (const key of Object.keys(target)) delete (target as Raw)[key];
  return Object.assign(target, source);
}

// What the site sends, with every member in its place.

const PROMPT_VERSION = /^[0-9a-f]{8}$/;
export const AI_TOOL = /^[a-z0-9-]{1,24}$/;

export function normTrack(raw: Raw): Song {
  const langs = list<string>(raw['langs']).slice(0, 2);
  return {
    id: raw['id'] as string,
    title: text(raw['title']),
    artist: (raw['artist'] as string) || null,
    genres: list(raw['genres']),
    duration: Number(raw['duration']) | 0,
    has_audio: Boolean(raw['has_audio']),
    tvr: Boolean(raw['tvr']),
    hide: Boolean(raw['hide']),
    img: Number(raw['img']) || 0,
    size: Number(raw['size']) || 0,
    img_v: text(raw['img_v']),
    lyrics_v: text(raw['lyrics_v']),
    prompt_v: matching(raw['prompt_v'], PROMPT_VERSION),
    prompt_priv: raw['prompt_priv'] === true,
    img_lg_v: text(raw['img_lg_v']),
    langs: langs.length > 0 ? langs : null,
    ai_tool: matching(raw['ai_tool'], AI_TOOL),
    ext: record(raw['ext']),
    created_at: text(raw['created_at']),
  };
}

export function normAlbum(raw: Raw): Album {
  return {
    id: raw['id'] as string,
    title: text(raw['title']),
    artist: (raw['artist'] as string) || null,
    track_ids: list(raw['track_ids']),
    has_cover: Boolean(raw['has_cover']),
    cover_v: text(raw['cover_v']),
    cover_lg_v: text(raw['cover_lg_v']),
    tvr: Boolean(raw['tvr']),
    hide: Boolean(raw['hide']),
    desc: text(raw['desc']),
    pub_at: text(raw['pub_at']),
    lang: text(raw['lang']),
    created_at: text(raw['created_at']),
  };
}

export function normSite(raw: unknown): SiteSettings {
  const site = record(raw);
  return {
    ...site,
    artists: list(site['artists']),
    socials: list(site['socials']),
    ads: record(site['ads']),
    ext: record(site['ext']),
  };
}

export function normalizeState(answer: Raw): AdminState {
  const fields = record(answer['fields']);
  const doc = record(fields['doc']);
  return {
    site: normSite(answer['site']),
    tracks: list<Raw>(answer['tracks']).map(normTrack),
    albums: list<Raw>(answer['albums']).map(normAlbum),
    config: record(answer['config']),
    tvr: record(answer['tvr']),
    account: (answer['account'] as AdminState['account']) ?? null,
    domain: record(answer['domain']),
    fields: {
      doc: Array.isArray(doc['fields']) ? (doc as AdminState['fields']['doc']) : null,
      version: fields['version'] ?? null,
      ok_at: fields['ok_at'] ?? null,
      tried_at: fields['tried_at'] ?? null,
      error: fields['error'] ?? null,
    },
    app: record(answer['app']),
    games: text(answer['games']),
    multi: (answer['multi'] as AdminState['multi']) ?? null,
    gb_remote: answer['gb_remote'] === true,
  };
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function matching(value: unknown, form: RegExp): string {
  return typeof value === 'string' && form.test(value) ? value : '';
}

function list<T>(value: unknown): T[] {
  return Array.isArray(value) ? value : [];
}

function record(value: unknown): Raw {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Raw) : {};
}

// The extra fields.

/** Those of songs or of the site that can be filled in, in their order. */
export function extFields(scope: Field['scope']): Field[] {
  const fields = S.state?.fields.doc?.fields ?? [];
  return fields
    .filter((field) => field.scope === scope && field.status !== 'deprecated')
    .sort((a, b) => a.display.order - b.display.order);
}

/** What a song's mood is chosen from, where the service has moods. */
export function moodField(): Field | undefined {
  return extFields('track').find(({ key, known, type }) => key === 'mood' && known && type === 'multiselect');
}
