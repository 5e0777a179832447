// The rules by which a name is recognised as a famous one, however it is written: without regard to case, accents,
// width, punctuation and spaces. The build packs the list of names with them, and the site looks names up with them.

/** Texts by their length, each length joined into one text, which takes no more memory than its letters. */
export type Bucket = Record<string, string>;

export interface NameTable {
  /** The most words, and the most characters, that a name inside another one can have. */
  m: number;
  cm: number;
  /** Names that count as a whole, as words, and anywhere. */
  x: Bucket;
  w: Bucket;
  c: Bucket;
}

/** Letters with a stroke or a ligature, which don't fall apart into a plain letter and an accent. */
const PLAIN: Record<string, string> = {
  ß: 'ss',
  ẞ: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  đ: 'd',
  ð: 'd',
  ł: 'l',
  þ: 'th',
  ı: 'i',
  ħ: 'h',
  ŧ: 't',
  ŋ: 'n',
  ĸ: 'k',
  ς: 'σ',
  $: 's',
};
const PLAIN_LETTERS = new RegExp(`[${Object.keys(PLAIN).join('')}]`, 'gu');
const ACCENTS = /[\u0300-\u036f]/g;
const HIRAGANA = /[\u3041-\u3096]/g;
const APOSTROPHES = /['’‘`ʼ´ʻ]/g;
const NO_LETTERS = /[^\p{L}\p{N}\p{M}]+/gu;
/** Where a word of Latin letters and digits touches one of another script. */
const SCRIPT_BORDER =
  /(?<=[\p{Script=Latin}\p{N}])(?=[^\p{Script=Latin}\p{N}\p{M}])|(?<=[^\p{Script=Latin}\p{N}])(?=[\p{Script=Latin}\p{N}])/u;
const WITHOUT_SPACES =
  /[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;
const THREE_SYLLABLES = /^\p{Script=Hangul}{3}$/u;
const LEAST_CHARS = 3;

/** The words of a name in their plain form. */
export function tokens(name: string): string[] {
  return name
    .replace(/[\x00-\x1f\x7f]/g, ' ')
    .normalize('NFKC')
    .toLowerCase()
    .replace(PLAIN_LETTERS, (letter) => PLAIN[letter]!)
    .normalize('NFD')
    .replace(ACCENTS, '')
    .normalize('NFC')
    .replace(HIRAGANA, (kana) => String.fromCharCode(kana.charCodeAt(0) + 0x60))
    .replace(APOSTROPHES, '')
    .replace(NO_LETTERS, ' ')
    .split(' ')
    .flatMap((word) => word.split(SCRIPT_BORDER))
    .filter(Boolean);
}

/** The famous name that a name is or contains, in its plain form. */
export function check(name: string, { m, cm, x, w, c }: NameTable): string | undefined {
  const words = tokens(name);
  const whole = words.join('');
  if (whole === '') return undefined;
  if (has(x, whole)) return whole;
  for (let from = 0; from < words.length; from++) {
    let run = '';
    for (const word of words.slice(from, from + m)) {
      run += word;
      if (has(w, run)) return run;
    }
  }
  if (!WITHOUT_SPACES.test(whole)) return undefined;
  const chars = [...whole];
  for (let from = 0; from < chars.length; from++) {
    for (let to = from + LEAST_CHARS; to <= Math.min(from + cm, chars.length); to++) {
      const run = chars.slice(from, to).join('');
      if (has(c, run)) return run;
    }
  }
  return undefined;
}

function has(bucket: Bucket, key: string): boolean {
  const size = key.length;
  const all = bucket[size] ?? '';
  let low = 0;
  let high = all.length / size - 1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    const entry = all.slice(middle * size, middle * size + size);
    if (entry === key) return true;
    if (entry < key) low = middle + 1;
    else high = middle - 1;
  }
  return false;
}

/** Packs the source list. */
export function pack(list: string): NameTable {
  const sets = { x: new Set<string>(), w: new Set<string>(), c: new Set<string>() };
  let m = 1;
  let cm = LEAST_CHARS;
  const names = list.split('\n').filter((line) => !line.startsWith('#'));
  for (const spelling of names.flatMap((line) => line.split(' | '))) {
    const words = tokens(spelling);
    const whole = words.join('');
    if (whole === '') continue;
    const set = setOf(spelling, whole);
    sets[set].add(whole);
    if (set === 'w') m = Math.max(m, words.length);
    if (set === 'c') cm = Math.max(cm, [...whole].length);
  }
  return { m, cm, x: bucketOf(sets.x), w: bucketOf(sets.w), c: bucketOf(sets.c) };
}

function setOf(spelling: string, whole: string): 'x' | 'w' | 'c' {
  if (spelling.trim().startsWith('=') || [...whole].length < LEAST_CHARS) return 'x';
  const isWord = spelling.trim().startsWith('~') || THREE_SYLLABLES.test(whole) || !WITHOUT_SPACES.test(whole);
  return isWord ? 'w' : 'c';
}

function bucketOf(entries: Set<string>): Bucket {
  const bucket: Bucket = {};
  // Sorted by code units, as texts compare in the look-up.
  for (const entry of [...entries].sort()) bucket[entry.length] = (bucket[entry.length] ?? '') + entry;
  return bucket;
}
