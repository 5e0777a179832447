/*
 * Checks `tagRead` against a small made-up site and the real table of title codes. Each name is
 * read into one line of text, which keeps the long table of cases easy to compare. The cases cover
 * the title code, brackets that are no tag, and the older tag in words. The last test holds the
 * shared table against the lists of genres and languages.
 */
import { expect, it } from 'vitest';
import codes from '../../../../../../common/title-codes.json' with { type: 'json' };
import { type TagContext, tagRead } from './titletag.ts';

const GENRES: TagContext['genres'] = {};
/**
 * Adds a main genre and its detailed ones to the shared `GENRES`. All lie in one flat map, and
 * `main` leads from a detailed genre to its main one; a main genre names itself.
 */
const genre = (main: string, name: string, subs: Record<string, string> = {}) => {
  GENRES[main] = { names: { en: name }, main, is_main: true };
  for (const [key, en] of Object.entries(subs)) GENRES[key] = { names: { en }, main, is_main: false };
};
genre('pop', 'Pop', { dreampop: 'Dream pop', kpop: 'K-pop' });
genre('rock', 'Rock');
genre('ballad', 'Ballad');
genre('rnb', 'R&B', { soul: 'Soul', neosoul: 'Neo soul', contemporaryrnb: 'Contemporary R&B' });
genre('electronic', 'Electronic', { synthwave: 'Synthwave', dnb: 'Drum & Bass' });
genre('lofi', 'Lo-fi Hip-hop');
genre('jazz', 'Jazz');
// A second language, to show that a genre is found by any of its names.
GENRES['pop']!.names['ko'] = '팝';

const mood = (key: string, en: string, ko?: string) => ({ key, label: { en, ko } });
const CONTEXT: TagContext = {
  genres: GENRES,
  moods: [mood('calm', 'Calm'), mood('sad', 'Sad', '슬픈'), mood('romantic', 'Romantic'), mood('lonely', 'Lonely')],
  moodMax: 2,
  langs: ['en', 'ko', 'ja', 'pt', 'fil', 'zxx'],
  codes,
};

/** The title, the genres, the moods, the languages: `Title | pop soul | sad | en`. */
function read(name: string, context: Partial<TagContext> = {}): string {
  const { title, genres, moods, langs } = tagRead(name, { ...CONTEXT, ...context });
  // Empty groups in the middle keep their place, as in `Song | pop |  | en`, while those at the
  // end are cut off. A bare `Song` therefore means that no genre, mood or language was read.
  return [title, genres.join(' '), moods.join(' '), langs.join(' ')].join(' | ').replace(/[ |]+$/, '');
}

it.each([
  // The title code
  ['Midnight Rain(rb ns,ro lo,en).wav', 'Midnight Rain | rnb neosoul | romantic lonely | en'],
  ['Night Bus Stop(ba,sd,ko).mp3', 'Night Bus Stop | ballad | sad | ko'],
  ['Rain Room(lh,ca,zx).wav', 'Rain Room | lofi | calm | zxx'],
  ['Song(ns,,en).wav', 'Song | rnb neosoul |  | en'],
  ['Song （ po ro　, , en ）.mp3', 'Song | pop rock |  | en'],
  ['Song（po , , en）2 [x7k2m9].mp3', 'Song | pop |  | en'],
  ['Song(po,,en)3.mp3', 'Song(po,,en)3'],
  ['Song(po,,en)[abc].mp3', 'Song(po,,en)[abc]'],
  ['Song(po ro ba lh,,en).mp3', 'Song | pop rock ballad |  | en'],
  ['Song(po ro ba lh rb so el,,en).mp3', 'Song'],
  ['Song(po xq,zz sd sd ca lo,en qq ko ja).mp3', 'Song | pop | sad calm | en ko'],
  ['Song(po,,en zx).mp3', 'Song | pop |  | zxx'],
  ['Song(xq,sd,en).mp3', 'Song'],
  ['01 Song(po,,en).mp3', 'Song | pop |  | en'],
  ['7 Rings(po,,en).mp3', 'Rings | pop |  | en'],
  ['Song(PO,,EN).mp3', 'Song'],
  // No tag
  ['7 Rings.wav', '7 Rings'],
  ['Song (Live).mp3', 'Song (Live)'],
  ['Song (feat. Mia, Jo).mp3', 'Song (feat. Mia, Jo)'],
  ['Song (Synthwave).mp3', 'Song (Synthwave)'],
  ['Song (Sad, en).mp3', 'Song'],
  ['Song (Xyz; Abc).mp3', 'Song'],
  ['Song (2).mp3', 'Song'],
  ['Track.final.mp3', 'Track.final'],
  // The older tag
  ['Song (Pop).mp3', 'Song | pop'],
  ['01 Rain (R_B, Soul; Sad, en).mp3', 'Rain | rnb soul | sad | en'],
  ['Song (Pop; Calm, en) (1).mp3', 'Song | pop | calm | en'],
  ['Song (Pop; Calm, en)1.mp3', 'Song | pop | calm | en'],
  ['Song (3) [2] (Pop; en).mp3', 'Song | pop |  | en'],
  ['03 - Song （Synthwave，Rock；슬픈，ko）.mp3', 'Song | electronic synthwave rock | sad | ko'],
  ['Song (Xyz; Calm, en).mp3', 'Song |  | calm | en'],
  ['Song (Xyz, Pop; en).mp3', 'Song |  |  | en'],
  ['Song (Soul_Sad).mp3', 'Song | rnb soul | sad'],
  ['Song (Pop _ Sad).mp3', 'Song | pop | sad'],
  ['Song (Pop, Rock, Jazz, Soul; en).mp3', 'Song | pop rock jazz |  | en'],
  ['Song (drum and bass, Contemporary R_B).mp3', 'Song | electronic dnb contemporaryrnb'],
  ['Song (lo fi hip hop; instrumental, en).mp3', 'Song | lofi |  | zxx'],
  ['Song (Pop; pt-BR, FIL, ja).mp3', 'Song | pop |  | pt fil'],
  ['Song (Pop; Sad, Calm, Lonely; ko).mp3', 'Song | pop | sad calm | ko'],
  ['Song (; en).mp3', 'Song |  |  | en'],
  ['(Pop; en).mp3', '(Pop; en) | pop |  | en'],
])('reads %s', (name, expected) => {
  // Some cases turn on small differences. "(Synthwave)" stays in the title, because a lone
  // detailed genre without a separator is no tag, while "(Pop)" is one. Seven genre codes are more
  // than the title code allows, so the bracket is tried as the older tag; "en" is understood there
  // and the commas show that a tag was meant, so the bracket goes but yields nothing.
  expect(read(name)).toBe(expected);
});

it('reads the older tag alone while the table of codes is missing, and no moods where the site has none', () => {
  // Without the table the bracket is read as words. "rb ns" is no genre, but "en" is a language
  // and there are commas, so the bracket is dropped from the title and nothing is taken from it.
  expect(read('Midnight Rain(rb ns,ro lo,en).wav', { codes: null })).toBe('Midnight Rain');
  // A mood that the site doesn't have is dropped by itself; the genres and the language of the
  // same bracket remain.
  expect(read('Midnight Rain(rb ns,ro lo,en).wav', { moods: [] })).toBe('Midnight Rain | rnb neosoul |  | en');
  expect(read('Song (Pop; Sad, en).mp3', { moods: [] })).toBe('Song | pop |  | en');
});

it('knows a genre, a mood and a language for every code, and every language of songs', async () => {
  const { default: sample } = await import('../../../genres-sample.json', { with: { type: 'json' } });
  const { default: spoken } = await import('../../../../../../common/songlangs.json', { with: { type: 'json' } });
  // Each genre key with the key of its main genre; a main genre is listed with itself.
  const mains = new Map(sample.genres.flatMap((main) => [main, ...main.subs].map(({ key }) => [key, main.key])));
  // Equal maps mean that no genre lacks a code, no code leads to an unlisted genre, and each has
  // the right main genre. A new genre in the sample therefore needs a code as well.
  expect(new Map(Object.values(codes.genres).map(({ key, main }) => [key, main]))).toEqual(mains);
  // Compared as sets, so the order of the two lists doesn't matter.
  expect(new Set(Object.values(codes.langs))).toEqual(new Set(spoken.langs.map(({ code }) => code)));
});
