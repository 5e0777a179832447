// What the service announces: the newest version of this program with the address to get it from, and where the games
// and their rankings are.
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { apiBase, type Env, isMulti } from '../common/env.ts';
import { isObject, type JsonObject } from '../common/json.ts';

const VERSION = /^\d{1,4}\.\d{1,4}\.\d{1,6}$/;
const RANKING_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/;
const UNSAFE_IN_ADDRESS = /[\s<>"'`\\]/;
const ADDRESS_MAX = 300;
/** A public host, and the computer itself, which only the deployment's settings may name. */
const PUBLIC =
  /^https:\/\/(?=[a-z0-9.-]{1,253}[:/])(?=[a-z0-9-]*\.)(?![\d.]+[:/])[a-z0-9]([a-z0-9.-]*[a-z0-9])?(:\d{2,5})?\//;
const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost)(:\d{1,5})?\//;
const GAMES = /^([A-Za-z0-9._~-]+\/)*games\/$/;
const RANKING = /^([A-Za-z0-9._~-]+\/)*games-rank\/$/;
/** Where an update may come from, besides the service that this site belongs to. */
const UPDATE_HOSTS = [new URL(SERVICE_ORIGIN).host, `www.${new URL(SERVICE_ORIGIN).host}`, 'github.com'];

/** What is kept of the announcement; every member is a text, and one that isn't known is absent. */
export interface Announced {
  games_u?: string;
  games_r?: string;
  games_rt?: string;
  v_latest?: string;
  v_url?: string;
  v_min?: string;
  v_notes?: string;
  v_at?: string;
}

/** The members that an announcement changes. One without a version leaves the last known version standing. */
export function announced(env: Env, given: JsonObject, now: string): Announced {
  const games = isObject(given['games']) ? given['games'] : {};
  const games_u = addressUnder(games['u'], GAMES);
  const games_r = games_u && addressUnder(games['r'], RANKING);
  const time = games['rt'];
  const games_rt = games_r && typeof time === 'string' && RANKING_TIME.test(time) ? time : '';
  const program = isObject(given['personal_site']) ? given['personal_site'] : {};
  const { latest, update_url, url, min_supported, notes_url } = program;
  if (!isVersion(latest)) return { games_u, games_r, games_rt };
  return {
    games_u,
    games_r,
    games_rt,
    v_latest: latest,
    v_url: safeUpdateUrl(env, update_url) || safeUpdateUrl(env, url),
    v_min: isVersion(min_supported) ? min_supported : '',
    v_notes: safeUpdateUrl(env, notes_url),
    v_at: now,
  };
}

/** The games server, and its ranking files. The deployment's settings come first. */
export function gamesOf(
  env: Env,
  { games_u, games_r, games_rt = '' }: Announced,
): { url: string; r: string; rt: string } {
  const url = addressUnder(env.TVR_GAMES_URL, GAMES, true) || addressUnder(games_u, GAMES);
  const set = addressUnder(env.TVR_GAMES_RANK, RANKING, true);
  if (set) return { url, r: set, rt: env.TVR_GAMES_RANK_RT ?? '' };
  const r = addressUnder(games_r, RANKING);
  return { url, r, rt: r && games_rt };
}

function addressUnder(value: unknown, path: RegExp, fromSettings = false): string {
  const address = typeof value === 'string' ? value.trim() : '';
  if (address.length >= ADDRESS_MAX) return '';
  const origin = (PUBLIC.exec(address) ?? (fromSettings ? LOOPBACK.exec(address) : null))?.[0];
  return origin && path.test(address.slice(origin.length)) ? address : '';
}

/** The artist follows this address to a program that he then runs, so only few places count. */
function safeUpdateUrl(env: Env, value: unknown): string {
  if (typeof value !== 'string' || value.length > ADDRESS_MAX || UNSAFE_IN_ADDRESS.test(value)) return '';
  if (!URL.canParse(value)) return '';
  const { protocol, host, origin, username, password } = new URL(value);
  if (username || password) return '';
  const known = protocol === 'https:' && UPDATE_HOSTS.includes(host);
  return known || (URL.canParse(apiBase(env)) && origin === new URL(apiBase(env)).origin) ? value : '';
}

/** How this program came to where it runs: from its public source, or through the player. */
export function installedVia(env: Env): 'github' | 'pc' {
  if (env.TVR_INSTALL === 'github' || env.TVR_INSTALL === 'pc') return env.TVR_INSTALL;
  return isMulti(env) ? 'pc' : 'github';
}

export function isVersion(value: unknown): value is string {
  return typeof value === 'string' && VERSION.test(value);
}

/** -1, 0 or 1; what is no version counts as equal to everything. */
export function cmpVersion(a: unknown, b: unknown): number {
  if (!isVersion(a) || !isVersion(b)) return 0;
  const theirs = b.split('.').map(Number);
  const difference = a.split('.').map((part, i) => Number(part) - theirs[i]!);
  return Math.sign(difference.find((part) => part !== 0) ?? 0);
}
