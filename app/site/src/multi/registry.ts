// The list of a deployment's sites: one object outside all of them. Whoever changes it reads it afresh and writes only if
// nobody else wrote in between, so a site never gets lost to another one's creation.
import type { Bucket, Env } from '../common/env.ts';
import { isObject } from '../common/json.ts';
import { nowIso } from '../common/time.ts';
import { getJson, KEY } from '../store/objects.ts';

const REGISTRY = '_sites/index.json';
const MEMO_MS = 30_000;
/** The most of a title that the list keeps. */
export const TITLE_MAX = 100;
const ROUNDS = 4;

const NAME_MAX = 40;
const NAME_RE = /^[a-z0-9](?:[a-z0-9-]{0,38}[a-z0-9])?$/;
/** Without the letters and digits that are taken for one another. */
const ALPHABET = 'abcdefghijkmnpqrstuvwxyz23456789';

export type Registry = {
  v: 1;
  /** The deployment's own address, by which scheduled work knows the sites'. */
  origin?: string;
  sites: Record<string, SiteEntry>;
  /** Deleted sites. Their names are never given again. */
  gone?: Record<string, GoneEntry>;
};

export type SiteEntry = {
  /** When it was made; the first site is the oldest. */
  t: string;
  title: string;
  /** Version of the profile picture, and when it was looked at. */
  pv?: string;
  pv_at?: string;
  /** Host of the live sub-domain at the service, and when it was looked at. */
  sub?: string;
  sub_at?: string;
  /** Present until the new site has its name, the handle that it asked for and its first registration. */
  setup?: { handle: string };
};

export type GoneEntry = {
  at: string;
  title: string;
  files: 'keep' | 'purge';
  /** Whether the service has been told. */
  close: 'pending' | 'done' | 'gave_up';
  tries: number;
  /** Milliseconds since 1970 before which it isn't told again. */
  next: number;
  /** When nothing was left to do with its files. */
  purged?: string;
};

type RegistryMemo = { at: number; etag: string; data: Registry; bucket: Bucket | undefined };

let memo: RegistryMemo = { at: 0, etag: '', data: { v: 1, sites: {} }, bucket: undefined };

export function isSiteName(name: unknown): name is string {
  return typeof name === 'string' && NAME_RE.test(name);
}

/** The registry, from memory when it was read in the last 30 seconds and `fresh` is not asked for. */
export async function loadReg(env: Env, fresh = false): Promise<RegistryMemo> {
  const before = memo;
  if (!fresh && before.bucket === env.BUCKET && Date.now() - before.at < MEMO_MS) return before;
  const read = { at: Date.now(), bucket: env.BUCKET, ...(await readReg(env)) };
  // What was saved while we read is newer than what we read.
  if (memo === before) memo = read;
  return read;
}

/** One that is there and can't be read is no empty one: the next write would lose every site. */
async function readReg(env: Env): Promise<{ data: Registry; etag: string }> {
  const { data, etag } = await getJson<Registry>(env, REGISTRY);
  if (!etag) return { data: { v: 1, sites: {} }, etag: '' };
  if (!data || !isObject(data.sites)) throw new Error(`${REGISTRY} can't be read.`);
  return { data, etag };
}

/** Writes the registry if it is still the one that `etag` was read with; without one, if there is none yet. */
async function saveReg(env: Env, data: Registry, etag: string): Promise<boolean> {
  const stored = await env.BUCKET.put(REGISTRY, JSON.stringify(data), {
    httpMetadata: { contentType: 'application/json' },
    onlyIf: etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' },
  });
  if (stored) memo = { at: Date.now(), etag: stored.etag, data, bucket: env.BUCKET };
  return stored !== null;
}

/** Changes the registry as it is at that moment. A change that answers false leaves it alone. */
export async function editReg(env: Env, change: (data: Registry) => unknown): Promise<Registry> {
  for (let round = 0; round < ROUNDS; round++) {
    const { data, etag } = await readReg(env);
    if (change(data) === false || (await saveReg(env, data, etag))) return data;
  }
  throw new Error('registry busy');
}

export function goneNames(data: Registry): Record<string, GoneEntry> {
  return data.gone ?? {};
}

/** A live site by its name, or nothing. Names come from outside, so what every object inherits doesn't count. */
export function siteOf(data: Registry, name: string): SiteEntry | undefined {
  return Object.hasOwn(data.sites, name) ? data.sites[name] : undefined;
}

/** The names of all sites, the oldest first. */
export function sitesByAge({ sites }: Registry): string[] {
  return Object.keys(sites).sort((a, b) => (sites[a]!.t < sites[b]!.t ? -1 : sites[a]!.t > sites[b]!.t ? 1 : 0));
}

/** Lists a new site. `created` false means that the name was taken meanwhile. */
export async function addSite(
  env: Env,
  name: string,
  title: string,
  origin: string,
  setup?: SiteEntry['setup'],
): Promise<{ created: boolean }> {
  let created = false;
  await editReg(env, (data) => {
    created = !isTaken(data, name);
    if (!created && (data.origin || !origin)) return false;
    if (origin) data.origin ??= origin;
    if (created) data.sites[name] = { t: nowIso(), title: title.slice(0, TITLE_MAX), ...(setup && { setup }) };
    return true;
  });
  return { created };
}

/** The oldest site; a deployment that has none gets one. */
export async function firstSite(env: Env, origin: string): Promise<string> {
  const [known] = sitesByAge((await loadReg(env)).data);
  if (known) return known;
  // An artist who deleted his last site goes on with this one; without an artist the set-up will see to it.
  const setup = (await env.BUCKET.head(KEY.admin)) ? { setup: { handle: '' } } : {};
  const data = await editReg(env, (now) => {
    if (Object.keys(now.sites).length > 0) return false;
    now.origin ??= origin;
    now.sites[freeName(now, '')] = { t: nowIso(), title: '', ...setup };
    return true;
  });
  return sitesByAge(data)[0]!;
}

/** A name that no site has or had: the wanted text as a name where that is free, else a random one. */
export async function newSiteName(env: Env, want: string): Promise<string> {
  return freeName((await loadReg(env, true)).data, want);
}

function freeName(data: Registry, want: string): string {
  let name = slugName(want);
  while (!isSiteName(name) || isTaken(data, name)) name = randName();
  return name;
}

function isTaken(data: Registry, name: string): boolean {
  return Object.hasOwn(data.sites, name) || Object.hasOwn(goneNames(data), name);
}

export function slugName(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, NAME_MAX)
    .replace(/-$/, '');
}

export function randName(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(5));
  return `site-${Array.from(bytes, (byte) => ALPHABET[byte % ALPHABET.length]).join('')}`;
}

/** The cookie by which a browser stays with one site on the deployment's own address; without a name it goes. */
export function SITE_COOKIE(name: string, url: URL): string {
  const life = name ? 'Max-Age=31536000' : 'Max-Age=0';
  return `tvr_site=${name}; Path=/; ${life}; SameSite=Lax${url.protocol === 'https:' ? '; Secure' : ''}`;
}
