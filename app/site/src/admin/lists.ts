// The lists that the artist's input is checked against (song languages, social networks, countries), and the checks of
// single values. A check gives the clean value or refuses the request; what is stored is filtered again before it goes
// out, since a list may have changed meanwhile.

import networks from '../../../common/networks.json';
import { exampleOf, linkOn } from '../../../common/sociallink.ts';
import songLangs from '../../../common/songlangs.json';
import countries from '../../public/_app/countries.json';
import { fail, invalid } from '../common/answers.ts';
import { isObject } from '../common/json.ts';
import { charLen, GENRE_KEY, LIMITS, RECORD_KEY } from '../common/limits.ts';
import { isoTime } from '../common/time.ts';
import type { Site, SocialLink } from '../store/db-types.ts';

/** Accepted where it stands alone: a song without words. */
const NO_WORDS = 'zxx';
const OTHER_LANG = 'mis';
const MAX_LANGS = 2;
const MAX_GENRES = 3;
const DAY_MS = 86_400_000;
/** A time in UTC; seconds and their fractions may follow the minutes. */
const TIME = /^(\d{4}-\d\d-\d\dT\d\d:\d\d)(:\d\d(\.\d{1,3})?)?Z$/;
const COLOR = /^#[0-9a-f]{6}$/;

export interface Network {
  key: string;
  name: string;
  /** Has a place of its own on the artist's screen. */
  big?: boolean;
  icon: string;
  /** Host names; `*.name` stands for every sub-domain of a name. */
  hosts: string[];
}

const langCodes = new Set(songLangs.langs.map(({ code }) => code));
const networkByKey = new Map<string, Network>(networks.socials.map((network) => [network.key, network]));
const bigKeys = networks.socials.filter(({ big }) => big).map(({ key }) => key);
const maxLinks = bigKeys.length + networks.max_more;

export const countryCodes: ReadonlySet<string> = new Set(countries.codes);

export function vStr(value: unknown, field: string, min: number, max: number): string {
  if (typeof value !== 'string') invalid(field);
  const text = value.trim();
  const length = charLen(text);
  return length < min || length > max ? fail(400, 'err.request.invalid', { field, min, max }) : text;
}

/** Keys of songs, at least one. `distinct` refuses repeats, too. */
export function vKeys(value: unknown, field: string, max: number, { distinct = false } = {}): string[] {
  const isKey = (key: unknown) => typeof key === 'string' && RECORD_KEY.test(key);
  const fits = Array.isArray(value) && value.length >= 1 && value.length <= max && value.every(isKey);
  return fits && !(distinct && new Set(value).size < value.length) ? value : invalid(field);
}

export function vGenres(value: unknown): string[] {
  const fits = isListOf(value, (key) => GENRE_KEY.test(key)) && value.length >= 1 && value.length <= MAX_GENRES;
  return fits ? value : fail(422, 'err.track.genre_invalid', { min: 1, max: MAX_GENRES });
}

export function vDuration(value: unknown): number {
  const { durationMin: min, durationMax: max } = LIMITS;
  const fits = typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max;
  return fits ? value : fail(422, 'err.track.duration_invalid', { min, max });
}

/** Null stands for the site's own name. */
export function vArtist(value: unknown, site: Pick<Site, 'name'>): string | null {
  if (isAbsent(value)) return null;
  const artist = vStr(value, 'artist', 1, 60);
  return artist === site.name ? null : artist;
}

export function vArtists(value: unknown, site: Pick<Site, 'name'>): string[] {
  if (!Array.isArray(value) || value.length > LIMITS.maxArtists) {
    fail(422, 'err.artist.too_many', { max: LIMITS.maxArtists });
  }
  const names = value.map((name) => vStr(name, 'artists', 1, 60));
  return [...new Set(names)].filter((name) => name !== site.name);
}

/** Where no artist typed it, a bad colour is no reason to refuse what it comes with. */
export function vColor(value: unknown, lenient = false): string | undefined {
  if (isAbsent(value)) return undefined;
  const color = String(value).trim().toLowerCase();
  if (COLOR.test(color)) return color;
  return lenient ? undefined : invalid('profile_color');
}

export function vBool(value: unknown, field: string): boolean {
  return typeof value === 'boolean' ? value : invalid(field);
}

export function vCountry(value: unknown): string | undefined {
  if (isAbsent(value)) return undefined;
  return typeof value === 'string' && countryCodes.has(value) ? value : invalid('country');
}

export function vLangs(value: unknown): string[] | undefined {
  if (value === undefined || value === null || (Array.isArray(value) && value.length === 0)) return undefined;
  if (!areLangs(value)) fail(422, 'err.track.langs_invalid', { max: MAX_LANGS });
  if (value.length > 1 && value.includes(NO_WORDS)) fail(422, 'err.track.langs_zxx');
  return [...value];
}

export function vAlbumLang(value: unknown): string | undefined {
  if (isAbsent(value)) return undefined;
  return albumLangOk(value) ? value : invalid('lang');
}

export function albumLangOk(value: unknown): value is string {
  return typeof value === 'string' && langCodes.has(value);
}

/** The language that uploads start with. */
export function defaultSongLang(siteLang = ''): string {
  const code = siteLang.split('-')[0]!.toLowerCase();
  return langCodes.has(code) && code !== NO_WORDS && code !== OTHER_LANG ? code : 'en';
}

export function langsForCatalog(stored: unknown): string[] | undefined {
  const fits = areLangs(stored) && stored.length > 0 && (stored.length === 1 || !stored.includes(NO_WORDS));
  return fits ? [...stored] : undefined;
}

export function vDesc(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value !== 'string') invalid('desc');
  const text = value
    .replace(/\r\n?/g, '\n')
    .replace(/[\x00-\x09\x0b-\x1f\x7f]+/g, ' ')
    // From the start of each gap only, or a long one would be read over and over.
    .replace(/(?<! ) +\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  if (charLen(text) > LIMITS.albumDescMax) fail(422, 'err.album.desc_long', { max: LIMITS.albumDescMax });
  return text;
}

/** A release time to the minute, or nothing when it is not to come. */
export function vPubAt(value: unknown, now: string): string | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  const minute = typeof value === 'string' && !Number.isNaN(Date.parse(value)) && TIME.exec(value)?.[1];
  if (!minute) invalid('pub_at');
  const at = `${minute}:00Z`;
  // A day that the calendar doesn't have, or hour 24, would come back as another one.
  if (isoTime(Date.parse(at)) !== at) invalid('pub_at');
  if (at <= now) return undefined;
  const { albumPubAheadDays: days } = LIMITS;
  if (Date.parse(at) - Date.parse(now) > days * DAY_MS) fail(422, 'err.album.pub_at_far', { days });
  return at;
}

/** The big networks come first, in the order of the list, then the others in the artist's order. */
export function vSocials(value: unknown): SocialLink[] {
  if (value === undefined || value === null) return [];
  const tooMany = { max: networks.max_more };
  if (!Array.isArray(value) || value.length > maxLinks) fail(422, 'err.social.too_many', tooMany);
  const links = new Map<string, string>();
  for (const entry of value) {
    const network = isObject(entry) && typeof entry['key'] === 'string' ? socialInfo(entry['key']) : undefined;
    if (!network) fail(422, 'err.social.unknown', { key: String(isObject(entry) ? entry['key'] : entry).slice(0, 20) });
    const { key, name } = network;
    if (links.has(key)) fail(422, 'err.social.duplicate', { key, name });
    links.set(key, vLink(entry['url'], network));
  }
  const given = [...links].filter(([, url]) => url !== '').map(([key, url]) => ({ key, url }));
  const others = given.filter(({ key }) => !bigKeys.includes(key));
  if (others.length > networks.max_more) fail(422, 'err.social.too_many', tooMany);
  return [...bigKeys.flatMap((key) => given.find((link) => link.key === key) ?? []), ...others];
}

/** The network's own address of the artist, or an empty text when none is given. */
function vLink(value: unknown, network: Network): string {
  const { key, name } = network;
  const link = typeof value === 'string' ? value.trim() : '';
  if (link === '') return '';
  if (charLen(link) > networks.max_url) fail(422, 'err.social.too_long', { key, name, max: networks.max_url });
  return linkOn(network, link) ?? fail(422, 'err.social.url', { key, name, example: exampleOf(network) });
}

/** The address in its normal form when it belongs to the network. */
export function socialUrlOk(key: string, address: unknown): string | undefined {
  return typeof address === 'string' ? linkOn(socialInfo(key), address) : undefined;
}

/** The stored links that still hold, for the catalog and the visitor page. */
export function cleanSocials(stored: unknown): SocialLink[] {
  const links = new Map<string, string>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!isObject(entry) || typeof entry['key'] !== 'string' || links.has(entry['key'])) continue;
    const url = socialUrlOk(entry['key'], entry['url']);
    if (url) links.set(entry['key'], url);
  }
  return [...links].slice(0, maxLinks).map(([key, url]) => ({ key, url }));
}

export function socialInfo(key: string): Network | undefined {
  return networkByKey.get(key);
}

function areLangs(value: unknown): value is string[] {
  return isListOf(value, (code) => langCodes.has(code)) && value.length <= MAX_LANGS;
}

/** Whether it is a list of different texts that all pass the test. */
function isListOf(value: unknown, test: (text: string) => boolean): value is string[] {
  if (!Array.isArray(value) || new Set(value).size !== value.length) return false;
  return value.every((entry) => typeof entry === 'string' && test(entry));
}

/** Forms send an empty text where nothing is chosen. */
function isAbsent(value: unknown): boolean {
  return value === undefined || value === null || value === '';
}
