// What the name of an audio file says about the song. Two forms are read, each at the end of the name:
//
//   Midnight Rain(rb ns,ro lo,en).wav        the title code: genres, moods and languages in letters of a shared table
//   Midnight Rain (R&B, Neo soul; Sad, en).wav   the older tag: the same in words, genres before the semicolon
//
// Only what the site knows comes out of it. A bracket that is no tag, as in "Song (Live)", stays in the title.
import type { TitleCodes } from '../../../../../../common/title-codes.ts';

export interface Tag {
  title: string;
  /** The main genre first, then up to two more. */
  genres: string[];
  moods: string[];
  langs: string[];
}

/** What the site offers, and the table of codes once it is there. */
export interface TagContext {
  genres: Record<string, { names: Record<string, string>; main: string; is_main: boolean }>;
  moods: { key: string; label: Record<string, string | undefined> }[];
  moodMax: number;
  langs: string[];
  codes: TitleCodes | null;
}

const GENRES_MAX = 3;
const LANGS_MAX = 2;
/** A song without words. It has no other language beside it. */
const WORDLESS = 'zxx';

const EXTENSION = /\.[a-z0-9]{2,5}$/i;
const TRACK_NUMBER = /^\d{1,3}(?:\s*[.\-–—]\s*|\s+)(?=\S)/;
/** "Song (2)" is the second version of "Song". */
const VERSION = /\s*(?:\[\s*\d+\s*\]|\(\s*\d+\s*\))\s*$/;
const VERSION_IN_TITLE = /\s*(?:\[\s*\d{1,3}\s*\]|\(\s*\d{1,3}\s*\))$/;
const LAST_BRACKET = /^([\s\S]*?)\(([^()]*)\)$/;

export function tagRead(fileName: string, cx: TagContext): Tag {
  const name = fileName.replace(EXTENSION, '');
  const coded = tcRead(name, cx);
  if (coded) return { ...coded, title: withoutNumber(coded.title) };

  const { title, bracket, whole } = tagSplitTitle(name);
  if (bracket === undefined) return plain(title);
  const found = tagResolve(bracket, cx);
  const rest = title || whole;
  if (tagOk(found, bracket)) return { ...found.tag, title: withoutVersions(withoutNumber(rest)) };
  // It was meant as a tag, though nothing of it is of use.
  const isMeant = /[;；]/.test(bracket) || (found.any && /[,，]/.test(bracket));
  return plain(isMeant ? withoutNumber(rest) : whole);
}

function plain(title: string): Tag {
  return { title, genres: [], moods: [], langs: [] };
}

function withoutNumber(title: string): string {
  return title.replace(TRACK_NUMBER, '');
}

function withoutVersions(title: string): string {
  const shorter = title.replace(VERSION_IN_TITLE, '');
  return shorter && shorter !== title ? withoutVersions(shorter) : title;
}

function asciiBrackets(text: string): string {
  return text.replace(/[（）［］]/g, (sign) => '()[]'['（）［］'.indexOf(sign)]!).trim();
}

function soloOrTwo(langs: string[]): string[] {
  return langs.includes(WORDLESS) ? [WORDLESS] : langs.slice(0, LANGS_MAX);
}

// The title code

const CODES = '[a-z]{2,3}(?: +[a-z]{2,3}){0,5}';
const TITLE_CODE = new RegExp(
  `^([\\s\\S]*?)\\s*\\(\\s*(${CODES})\\s*,\\s*(${CODES})?\\s*,\\s*(${CODES})\\s*\\)\\s*[12]?(?:\\s*\\[[a-zA-Z0-9-]{4,40}\\])?$`,
);

/** Nothing when the name has no title code, or one without a genre that the site knows. */
function tcRead(name: string, cx: TagContext): Tag | undefined {
  const text = name.replace(/[（）]/g, (sign) => (sign === '（' ? '(' : ')')).trim();
  const [, title = '', ...groups] = TITLE_CODE.exec(text) ?? [];
  const { codes } = cx;
  if (!codes || groups.length === 0) return undefined;
  const [genres, moods, langs] = groups.map((group = '') => group.split(/ +/).filter(Boolean));

  const known = genres!.map((code) => codes.genres[code]?.key ?? '').filter((key) => cx.genres[key]);
  const main = cx.genres[known[0] ?? '']?.main;
  if (!main || !cx.genres[main]?.is_main) return undefined;
  const feelings = moods!
    .map((code) => codes.moods[code]?.key)
    .filter((key) => cx.moods.some((one) => one.key === key));
  const spoken = langs!.map((code) => (code === WORDLESS ? code : codes.langs[code]));
  return {
    title: title.trim(),
    genres: unique([main, ...known]).slice(0, GENRES_MAX),
    moods: unique(feelings as string[]).slice(0, cx.moodMax),
    langs: soloOrTwo(unique(spoken.filter((code) => code !== undefined && cx.langs.includes(code)) as string[])),
  };
}

function unique(keys: string[]): string[] {
  return [...new Set(keys)];
}

// The older tag

type Kind = 'genre' | 'mood' | 'lang';
type Word = { text: string; order: readonly Kind[] };
type Found = { kind: Kind; key: string };
type Resolved = {
  tag: Tag;
  /** Some word was understood. */
  any: boolean;
  /** The word that should have been the main genre was not. */
  badMain: boolean;
  /** The first genre was a detailed one; its main genre has been put in front. */
  fixed: boolean;
};

/** What a word is tried as, before the semicolon and after it. */
const GENRE_FIRST = ['genre', 'mood', 'lang'] as const;
const LANG_FIRST = ['lang', 'mood', 'genre'] as const;
const NO_WORDS = new Set(['instrumental', 'inst', 'none', 'nolyrics', 'novocals', WORDLESS]);

function tagSplitTitle(name: string): { title: string; bracket?: string; whole: string } {
  let whole = asciiBrackets(name);
  while (VERSION.test(whole)) whole = whole.replace(VERSION, '');
  whole = whole.replace(/\)\s*[12]$/, ')');
  const [, title = whole, bracket] = LAST_BRACKET.exec(whole) ?? [];
  return { title: title.trim(), bracket, whole };
}

function tagResolve(bracket: string, cx: TagContext): Resolved {
  const find = finder(cx);
  const result: Resolved = { tag: plain(''), any: false, badMain: false, fixed: false };
  const { genres, moods, langs } = result.tag;
  const take = ({ kind, key }: Found) => {
    result.any = true;
    if (kind === 'mood' && moods.length < cx.moodMax) add(moods, key);
    if (kind === 'lang') add(langs, key);
    if (kind !== 'genre' || result.badMain) return;
    if (genres.length === 0) {
      const { main } = cx.genres[key]!;
      result.fixed = main !== key;
      genres.push(main);
    }
    if (genres.length < GENRES_MAX) add(genres, key);
  };
  for (const { text, order } of wordsOf(tagFixAmp(bracket, cx))) {
    const found = find(text, order);
    const parts = text.indexOf('_') > 0 ? text.split('_').filter(Boolean) : [];
    const each = parts.map((part) => find(part, order));
    if (found) take(found);
    else if (each.length > 1 && each.every((one) => one !== undefined)) each.forEach(take);
    else if (order === GENRE_FIRST && genres.length + moods.length + langs.length === 0) result.badMain = true;
  }
  result.tag.langs = soloOrTwo(langs);
  return result;
}

function add(keys: string[], key: string): void {
  if (!keys.includes(key)) keys.push(key);
}

/** Whether a bracket is a tag and no part of the title. */
function tagOk({ tag, any, badMain, fixed }: Resolved, bracket: string): boolean {
  const hasSemicolon = /[;；]/.test(bracket);
  if (!any || badMain || tag.genres.length === 0) return any && hasSemicolon;
  return !fixed || /[;；,，_]/.test(bracket);
}

function wordsOf(bracket: string): Word[] {
  const [before = '', ...after] = bracket.split(/[;；]/);
  return [
    ...tagWords(before).map((text) => ({ text, order: GENRE_FIRST })),
    ...tagWords(after.join(',')).map((text) => ({ text, order: LANG_FIRST })),
  ];
}

function tagWords(text: string): string[] {
  return text
    .split(/[,，、]|\s_+|_+\s/)
    .map((word) => word.trim())
    .filter(Boolean);
}

/** Some tools put "_" into file names where the artist wrote "&". */
function tagFixAmp(text: string, { genres, moods }: TagContext): string {
  const names = [...Object.values(genres).map((one) => one.names['en']), ...moods.map((one) => one.label['en'])]
    .filter((name): name is string => (name?.indexOf('&') ?? -1) > 0)
    .sort((a, b) => b.length - a.length);
  return names.reduce((fixed, name) => {
    const at = name.indexOf('&');
    const [left, right] = [name.slice(0, at), name.slice(at + 1)].map((part) =>
      part
        .trim()
        .split(/[\s-]+/)
        .map(escaped)
        .join('[\\s_-]*'),
    );
    const spelt = new RegExp(`(?<![\\p{L}\\p{N}])${left}\\s*(?:&|_+|and)\\s*${right}(?![\\p{L}\\p{N}])`, 'giu');
    return fixed.replace(spelt, () => name);
  }, text);
}

function escaped(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

function finder(cx: TagContext): (word: string, order: readonly Kind[]) => Found | undefined {
  const genres = Object.entries(cx.genres).map(([key, { names }]) => ({ key, forms: formsOf(key, names) }));
  const moods = cx.moods.map(({ key, label }) => ({ key, forms: formsOf(key, label) }));
  const lookUp: Record<Kind, (word: string) => string | undefined> = {
    genre: (word) => genres.find(({ forms }) => forms.has(word))?.key,
    mood: (word) => moods.find(({ forms }) => forms.has(word))?.key,
    lang: () => undefined,
  };
  return (word, order) => {
    const norm = tagNorm(word);
    if (!norm) return undefined;
    for (const kind of order) {
      const key = kind === 'lang' ? tagLang(word, norm, cx.langs) : lookUp[kind](norm);
      if (key) return { kind, key };
    }
    return undefined;
  };
}

function formsOf(key: string, names: Record<string, string | undefined>): Set<string> {
  return new Set([key, ...Object.values(names)].map((name) => tagNorm(name ?? '')).filter(Boolean));
}

/** A code, also with a region as in "pt-BR", or a word for songs without words. */
function tagLang(word: string, norm: string, langs: string[]): string | undefined {
  const code = NO_WORDS.has(norm) ? WORDLESS : word.trim().toLowerCase().split(/[-_]/)[0]!;
  return langs.includes(code) ? code : undefined;
}

/** One form for all ways to write a name: "R&B", "r and b" and "R_and_B" are the same. */
function tagNorm(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(^|[\s_-])and(?=[\s_-]|$)/g, '$1&')
    .replaceAll('&', 'n')
    .replace(/[\s\-_.·・'’"`*()[\]]+/g, '');
}
