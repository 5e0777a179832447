// The player's reader of title codes, as in "Night Bus Stop(ba,sd,ko)". The main process and the page use it. It knows the
// table and no artist's site, so the caller keeps of the result what the site offers.
import type { TitleCodes } from '../../common/title-codes.ts';

export interface SongName {
  title: string;
  /** One to three; a detailed genre that stands first has its main genre before it. */
  genres: string[];
  moods: string[];
  langs: string[];
  /** "1" or "2" for one of two versions of the song, or empty. */
  ver: string;
}

const TITLE_CODE = /^(.*?)\s*\(([a-z ]+),([a-z ]*),([a-z ]+)\)([12]?)\s*(?:\[[0-9a-f]{6,12}\])?\s*$/;
const TRACK_NUMBER = /^\d{1,3}(?:\s*[.\-–—]\s*|\s+)(?=\S)/;
const TITLE_MAX = 100;
const GENRES_MAX = 3;
const MOODS_MAX = 2;
const LANGS_MAX = 2;
/** What songs are sung in when the code doesn't say it. */
const USUAL_LANG = 'en';

/** Reads a file's name without its ending. Nothing when that isn't a title code or names no genre of the table. */
export function parse(base: string, table: TitleCodes | null | undefined): SongName | null {
  const text = base.replace(/[（）]/g, (sign) => (sign === '（' ? '(' : ')')).trim();
  const [, title = '', genreCodes, moodCodes, langCodes, ver = ''] = TITLE_CODE.exec(text) ?? [];
  if (!table || !genreCodes) return null;
  const known = entries(table.genres, genreCodes);
  if (!known[0]) return null;
  const langs = first(LANGS_MAX, entries(table.langs, langCodes));
  return {
    title: [...title.replace(TRACK_NUMBER, '').trim()].slice(0, TITLE_MAX).join(''),
    genres: first(GENRES_MAX, [known[0].main, ...known.map(({ key }) => key)]),
    moods: first(
      MOODS_MAX,
      entries(table.moods, moodCodes).map(({ key }) => key),
    ),
    langs: langs.length > 0 ? langs : [USUAL_LANG],
    ver,
  };
}

/** All song languages that the table knows. */
export function songLangs(table: Partial<TitleCodes> | null | undefined): string[] {
  return [...new Set(Object.values(table?.langs ?? {}))];
}

/** What the codes stand for; those that the table doesn't have are skipped. */
function entries<T>(part: Record<string, T>, codes = ''): T[] {
  return codes.split(' ').flatMap((code) => (Object.hasOwn(part, code) ? [part[code] as T] : []));
}

function first(count: number, keys: string[]): string[] {
  return [...new Set(keys)].slice(0, count);
}
