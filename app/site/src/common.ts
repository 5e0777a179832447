// What every part of the site's Worker shares: the keys of the bucket, the one error type and its answer, reading and
// writing JSON, the small cryptographic helpers, and the memory that one running instance keeps.
import { SERVICE_ORIGIN } from '../../common/service.ts';
import { version } from '../package.json';

/** The bucket as the site uses it: the binding itself, or one site's view of it where a deployment hosts several. */
export type Bucket = Pick<
  R2Bucket,
  'head' | 'get' | 'put' | 'delete' | 'list' | 'createMultipartUpload' | 'resumeMultipartUpload'
> & {
  /** The site that a view belongs to; absent on the binding itself. */
  readonly site?: string;
};

/** The platform's bindings and the settings made at deployment. */
export interface Env {
  BUCKET: Bucket;
  ASSETS: Fetcher;
  TVR_STATS?: AnalyticsEngineDataset;
  TVR_STATS_TEE?: string;
  TVR_STAT_HOST?: string;
  TVR_MULTI?: string;
  TVR_INSTALL?: string;
  TVR_API_BASE?: string;
  TVR_CF_API_BASE?: string;
  TVR_ADMIN_TOKEN?: string;
  TVR_SITE_ID?: string;
  TVR_SITE_SECRET?: string;
  TVR_SITE_NAME?: string;
  TVR_SLOT_SEED?: string;
  TVR_CRON_STEP?: string;
  TVR_GAMES_URL?: string;
  TVR_GAMES_RANK?: string;
  TVR_GAMES_RANK_RT?: string;
  TVR_DEV_OLD_HOST?: string;
  TVR_GB_BASE?: string;
  TVR_GB_CLOSED_SEC?: string;
  TVR_GB_EDIT_SEC?: string;
  SITE_URL?: string;
  SKIN_INDEX_URL?: string;
}

export const APP_VERSION = version || '0.0.0';

export const KEY = {
  db: 'meta/db.json',
  catalog: 'meta/catalog.json',
  /** Removing this one object returns the site to its first-run setup and keeps everything else. */
  admin: 'meta/admin.json',
  /** The link to the service. The site never deletes it, not even when its files are deleted. */
  tvr: 'meta/tvr.json',
  usage: 'meta/usage.json',
  ui: 'meta/ui.json',
  page: 'meta/page.html',
  ping: 'meta/ping_pending',
  todoRegister: 'meta/todo_register',
  todoCommit: 'meta/todo_commit',
  todoAlbumPub: 'meta/todo_albumpub',
  loginFail: (ipHash: string) => `meta/login_fail/${ipHash}.json`,
  audio: (id: string) => `audio/${id}`,
  cover: (id: string) => `covers/${id}`,
  coverL: (id: string) => `covers-l/${id}`,
  trackImg: (id: string) => `images/${id}`,
  trackImgL: (id: string) => `images-l/${id}`,
  lyrics: (id: string) => `lyrics/${id}`,
  prompt: (id: string) => `prompts/${id}`,
  banner: 'site/banner',
  profile: 'site/profile',
  gbMeta: 'gb/meta.json',
  gbFile: (k: string) => `gb/${k}.json`,
} as const;

export const LIMITS = {
  audioMaxBytes: 15 * 1024 * 1024,
  lyricsMaxBytes: 100 * 1024,
  promptMax: 3000,
  promptBatch: 200,
  footerMax: 200,
  durationMin: 30,
  durationMax: 900,
  albumMin: 1,
  albumMax: 35,
  /** An album that is switched to public holds at least this many songs; one that is public already stays so. */
  albumPubMin: 10,
  albumDescMax: 200,
  albumPubAheadDays: 366,
  maxPublicTracks: 1000,
  maxPublicAlbums: 1000,
  catalogMaxBytes: 512 * 1024,
  jsonBodyMaxBytes: 64 * 1024,
  maxArtists: 20,
  uploadBatch: 20,
} as const;

/** Accepted content types of audio uploads, and the type that is stored with the file. */
export const AUDIO_TYPES: Readonly<Record<string, string>> = {
  'audio/mpeg': 'audio/mpeg',
  'audio/mp3': 'audio/mpeg',
  'audio/mp4': 'audio/mp4',
  'audio/x-m4a': 'audio/mp4',
  'audio/m4a': 'audio/mp4',
};

/** Keys of tracks, albums and menus. */
export const RECORD_KEY = /^[a-z0-9_-]{1,64}$/;
export const GENRE_KEY = /^[a-z0-9_-]{1,32}$/;
export const SITE_LANG = /^[a-z]{2}(-[A-Za-z]{2,4})?$/;
export const ADSENSE_CLIENT = /^ca-pub-[0-9]{16}$/;
export const ADSENSE_SLOT = /^[0-9]{6,20}$/;
/** How many default pictures the service offers, while it cannot be asked. */
export const DEFAULT_IMAGES = 9963;

const MAX_BOXES = 2000;

export type JsonObject = Record<string, unknown>;

export class ApiError extends Error {
  readonly status: number;
  readonly code: string;
  readonly params: JsonObject | undefined;

  constructor(status: number, code: string, params?: JsonObject) {
    super(code);
    this.status = status;
    this.code = code;
    this.params = params;
  }
}

export function fail(status: number, code: string, params?: JsonObject): never {
  throw new ApiError(status, code, params);
}

export function json(data: unknown, status = 200, headers: HeadersInit = {}): Response {
  const all = new Headers({ 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' });
  for (const [name, value] of new Headers(headers)) all.set(name, value);
  return new Response(JSON.stringify(data), { status, headers: all });
}

export function errorResponse(error: ApiError, headers: HeadersInit = {}): Response {
  const { status, code, params } = error;
  return json({ ok: false, error: params ? { code, params } : { code } }, status, headers);
}

/** The body of a request, which has to be a JSON object. */
export async function readJson(
  request: Request,
  maxBytes: number = LIMITS.jsonBodyMaxBytes,
  optional = false,
): Promise<JsonObject> {
  if (Number(request.headers.get('content-length')) > maxBytes) fail(413, 'err.request.too_large');
  const text = await readText(request, maxBytes);
  if (text === '' && optional) return {};
  const value = parseJson(text, withoutInherited);
  return isObject(value) ? value : fail(400, 'err.request.invalid', { field: 'body' });
}

/** What every object has by itself is no field. An object that brings a `toString` of its own can't be made a text. */
function withoutInherited(name: string, value: unknown): unknown {
  return name in Object.prototype ? undefined : value;
}

/** Reads no further than the limit, so that a body without a declared length cannot fill the memory. */
async function readText(request: Request, maxLength: number): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const chunk of request.body ?? []) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > maxLength) fail(413, 'err.request.too_large');
  }
  return text + decoder.decode();
}

export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The parsed text, or nothing when it is no JSON. */
export function parseJson(text: string, revive?: (name: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(text, revive);
  } catch {
    return undefined;
  }
}

/** A time as the site stores it: to the second, so that two of them compare as texts. */
export function isoTime(time: number | Date): string {
  return `${new Date(time).toISOString().slice(0, 19)}Z`;
}

export function nowIso(): string {
  return isoTime(Date.now());
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

/** The length of a text in characters as its writer counts them. */
export function charLen(text: string): number {
  let length = 0;
  for (const _ of text) length++;
  return length;
}

/** Where the service answers the site's calls. */
export function apiBase(env: Env): string {
  return (env.TVR_API_BASE || `${SERVICE_ORIGIN}/api/v1`).replace(/\/+$/, '');
}

const utf8 = new TextEncoder();

export function hex(bytes: ArrayBuffer | Uint8Array): string {
  let text = '';
  for (const byte of new Uint8Array(bytes)) text += byte.toString(16).padStart(2, '0');
  return text;
}

export async function sha256Hex(data: string | ArrayBuffer | Uint8Array): Promise<string> {
  return hex(await crypto.subtle.digest('SHA-256', typeof data === 'string' ? utf8.encode(data) : data));
}

/** The secret is used as the text it is, also when it consists of hexadecimal digits. */
export async function hmacHex(secret: string, message: string): Promise<string> {
  const key = await crypto.subtle.importKey('raw', utf8.encode(secret), { name: 'HMAC', hash: 'SHA-256' }, false, [
    'sign',
  ]);
  return hex(await crypto.subtle.sign('HMAC', key, utf8.encode(message)));
}

export function randomHex(bytes: number): string {
  return hex(crypto.getRandomValues(new Uint8Array(bytes)));
}

/** Compares two texts of any lengths in a time that does not tell where they differ. */
export async function safeEqual(a: string, b: string): Promise<boolean> {
  const [x, y] = await Promise.all([a, b].map((text) => crypto.subtle.digest('SHA-256', utf8.encode(text))));
  return crypto.subtle.timingSafeEqual(x!, y!);
}

/** A stored JSON object with the etag that a conditional write takes; no data when it is missing or unreadable. */
export async function getJson<T extends object = JsonObject>(
  env: Env,
  key: string,
): Promise<{ data: T | null; etag: string | null }> {
  const object = await env.BUCKET.get(key);
  if (!object) return { data: null, etag: null };
  const value = parseJson(await object.text());
  return { data: isObject(value) ? (value as T) : null, etag: object.etag };
}

const boxes = new Map<string, Map<string, unknown>>();

/** What this instance remembers of the current site under `name`. Only ever a cache: it may vanish at any time. */
export function siteBox<T extends object>(env: Env, name: string, init: () => T): T {
  const site = env.BUCKET.site ?? '';
  let box = boxes.get(site);
  if (!box) {
    box = new Map();
    boxes.set(site, box);
    const [oldest] = boxes.keys();
    if (boxes.size > MAX_BOXES && oldest !== undefined) boxes.delete(oldest);
  }
  if (!box.has(name)) box.set(name, init());
  return box.get(name) as T;
}

/** Counts the changes that show on visitor pages; a page made under another count is out of date. */
export let PAGE_GEN = 0;

export function bumpPageGen(): void {
  PAGE_GEN++;
}
