// What the player reads from a guestbook pass. The service signs it for a member; the artist's site checks it.
import { asRecord } from '../base/files.ts';
import type { GbArtist } from './bridge.ts';

const FORM = /^([A-Za-z0-9_-]{10,4000})\.[A-Za-z0-9_-]{20,200}$/;
const ADDRESS = /^https:\/\/[^\s"'<>]*$/;
const ADDRESS_MAX = 400;
const NAME_MAX = 40;
const ARTIST_MAX = 60;
const ARTISTS = 100;
/** The id of an artist site, as the catalog has it. */
export const SITE_RE = /^[A-Za-z0-9_-]{2,64}$/;

/** Who writes with the pass, and until when (Unix seconds). */
export type Writer = { m: number; n: string; a: string; c: string; exp: number };
export type Pass = { pass: string; exp: number };
export type ArtistPass = Pass & GbArtist;

export function decodePass(pass: unknown): Writer | undefined {
  const [, payload] = FORM.exec(typeof pass === 'string' ? pass : '') ?? [];
  if (!payload) return undefined;
  try {
    const said = asRecord(JSON.parse(Buffer.from(payload, 'base64url').toString('utf8')));
    if (said['v'] !== 1) return undefined;
    const { m, n, a, c, exp } = said;
    return { m: numberIn(m), n: textIn(n, NAME_MAX), a: addressIn(a), c: addressIn(c), exp: numberIn(exp) };
  } catch {
    return undefined;
  }
}

/** The member's own pass in the service's answer to "who am I". */
export function passFromMe(answer: Record<string, unknown>): Pass | undefined {
  const member = asRecord(answer['member']);
  const pass = answer['gb_pass'] ?? member['gb_pass'];
  const writer = decodePass(pass);
  const exp = numberIn(answer['gb_pass_exp'] ?? member['gb_pass_exp']) || writer?.exp;
  return writer && exp ? { pass: pass as string, exp } : undefined;
}

/** The passes in the same answer with which the member writes as one of their artists. */
export function artistsFromMe(answer: Record<string, unknown>): ArtistPass[] {
  const list = answer['gb_artists'];
  return Array.isArray(list) ? list.slice(0, ARTISTS).flatMap((entry) => cleanArtist(asRecord(entry)) ?? []) : [];
}

export function cleanArtist(entry: Record<string, unknown>): ArtistPass | undefined {
  const { site_id, pass, exp, name, avatar, url } = entry;
  const writer = decodePass(pass);
  if (!writer || typeof site_id !== 'string' || !SITE_RE.test(site_id)) return undefined;
  return {
    site_id,
    pass: pass as string,
    exp: numberIn(exp) || writer.exp,
    name: textIn(name, ARTIST_MAX) || writer.n,
    avatar: addressIn(avatar) || writer.a,
    url: addressIn(url) || writer.c,
  };
}

/** An address that can go into the page, or nothing. */
export function addressIn(value: unknown): string {
  return typeof value === 'string' && value.length <= ADDRESS_MAX && ADDRESS.test(value) ? value : '';
}

/** The beginning of a text, in whole characters. */
export function textIn(value: unknown, most: number): string {
  return typeof value === 'string' ? [...value.slice(0, 2 * most)].slice(0, most).join('') : '';
}

export function numberIn(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
