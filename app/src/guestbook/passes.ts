// The member's guestbook passes: their own, and one for each artist site as which they have written. The service sends
// them with its answers. Where the system can encrypt they are kept over restarts, elsewhere for the run only.
import { ask, codeIn } from '../base/ask.ts';
import { asRecord } from '../base/files.ts';
import { BASE, hasAccCookie } from '../base/http.ts';
import { keepSecret, readSecret } from '../base/secrets.ts';
import type { Answer } from '../bridge/kinds.ts';
import type { GbArtist, GbIdentity } from './bridge.ts';
import { type ArtistPass, artistsFromMe, cleanArtist, decodePass, type Pass, passFromMe, SITE_RE } from './pass.ts';

const FILE = 'gbpass.bin';
/** Seconds of life that a pass must have left to be used. */
const SPARE = 30;
/** An artist's pass is renewed when it has fewer seconds left. */
const GB_RENEW = 7 * 86_400;
const ASK_MS = 15_000;

type Passes = {
  /** The member's e-mail address. Nobody ever writes with the pass of another member. */
  who: string;
  own?: Pass;
  artists: Map<string, ArtistPass>;
};

let held: Passes | undefined;

/** The member's own pass, while it is good. */
export function gbPass(): string | undefined {
  const { own } = passes();
  return own && lasts(own, SPARE) ? own.pass : undefined;
}

/** As whom the member writes, without the passes. */
export function gbIdentity(verified: boolean): GbIdentity {
  const { own, artists } = passes();
  const known = {
    verified,
    artists: [...artists.values()].filter((artist) => lasts(artist, SPARE)).map(withoutPass),
  };
  const writer = decodePass(own?.pass);
  if (!own || !writer) return { has: false, ...known };
  const { n, a, c } = writer;
  return { has: true, expired: !lasts(own, SPARE), exp: own.exp, n, a, c, ...known };
}

/** Takes over what the service's answer to "who am I" says about passes. */
export function gbPassFromMe(answer: Record<string, unknown>): void {
  if (!answer['member']) {
    gbPassClear();
    return;
  }
  const { email, verified } = asRecord(answer['member']);
  const who = String(email ?? '').toLowerCase();
  const before = passes().who === who ? passes() : nobody();
  const isVerified = verified !== false;
  const artists = new Map(isVerified ? before.artists : []);
  if (isVerified) for (const artist of artistsFromMe(answer)) artists.set(artist.site_id, artist);
  for (const [id, artist] of artists) if (!lasts(artist)) artists.delete(id);
  gbPassSave({ who, own: passFromMe(answer) ?? (isVerified ? before.own : undefined), artists });
}

export function gbPassClear(): void {
  gbPassSave(nobody());
}

/** The pass with which the member writes as one of their artists. It never leaves this process. */
export async function gbArtistPass(id: string): Promise<Answer<ArtistPass>> {
  if (!SITE_RE.test(id)) return { ok: false, error: 'err.not_found' };
  const { who, artists } = passes();
  const known = artists.get(id);
  if (known && lasts(known, GB_RENEW)) return { ok: true, ...known };
  if (!(await hasAccCookie())) return { ok: false, error: 'login' };
  const url = `${BASE}/api/v1/gb-pass?artist=${encodeURIComponent(id)}`;
  const answer = await ask(url, { account: true, cache: 'no-store', timeout: ASK_MS }).catch(() => undefined);
  // Meanwhile somebody else may have signed in.
  if (passes().who !== who) return { ok: false, error: 'login' };

  const json = answer?.json ?? {};
  if (answer?.status === 200 && json['ok'] === true) {
    const artist = cleanArtist({ ...json, site_id: id });
    if (!artist) return { ok: false, error: 'bad' };
    keepArtist(id, artist);
    return { ok: true, ...artist };
  }
  if (answer?.status === 404) keepArtist(id);
  const isDown = !answer || answer.status >= 500;
  if (isDown && known && lasts(known, SPARE)) return { ok: true, ...known };
  return { ok: false, error: answer ? refusalOf(answer.status, json) : 'net' };
}

export function withoutPass({ site_id, name, avatar, url }: ArtistPass): GbArtist {
  return { site_id, name, avatar, url };
}

function refusalOf(status: number, json: Record<string, unknown>): string {
  if (status === 404) return 'err.not_found';
  if (status === 401) return 'login';
  return codeIn({ json }) || `http ${status}`;
}

/** Without a pass the artist is taken away. */
function keepArtist(id: string, artist?: ArtistPass): void {
  const artists = new Map(passes().artists);
  if (artist) artists.set(id, artist);
  else artists.delete(id);
  gbPassSave({ ...passes(), artists });
}

function lasts({ exp }: Pass, seconds = 0): boolean {
  return exp > Date.now() / 1000 + seconds;
}

// ---- kept over restarts

const nobody = (): Passes => ({ who: '', artists: new Map() });

function passes(): Passes {
  held ??= read();
  return held;
}

function read(): Passes {
  try {
    const { who, own, artists } = JSON.parse(readSecret(FILE));
    return { who, own, artists: new Map(artists) };
  } catch {
    return nobody();
  }
}

function gbPassSave(next: Passes): void {
  held = next;
  const isEmpty = !next.own && next.artists.size === 0;
  keepSecret(FILE, isEmpty ? '' : JSON.stringify({ ...next, artists: [...next.artists] }));
}
