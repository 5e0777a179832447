// What the genres are called that a visitor page speaks of: as the service names them now, else as the list that comes
// with the site does.

import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { assetText } from './assets.ts';
import type { Names, PageMenu, PageTrack } from './pagedata-types.ts';

const TIMEOUT_MS = 3000;
const SAMPLE = '/_app/genres-sample.json';

export type GenreIndex = Map<string, { names: JsonObject; main: string; is_main: boolean }>;

/** Every genre of a song or a menu, in the order of their appearance. */
export function usedGenreKeys(tracks: readonly Pick<PageTrack, 'genres'>[], menus: readonly PageMenu[]): string[] {
  const ofMenus = menus.flatMap(({ main, sub }) => [main, sub]);
  return [...new Set([...tracks.flatMap(({ genres }) => genres), ...ofMenus])].filter(Boolean);
}

export async function loadGenreNames(env: Env, request: Request, keys: string[]): Promise<Record<string, Names>> {
  const index = (await askService(env)) ?? genreIndex(parseJson((await assetText(env, request, SAMPLE)) ?? ''));
  return pickGenreNames(index, keys);
}

/** Every language that names the genre. A genre that nobody names goes by its key. */
export function pickGenreNames(index: GenreIndex | undefined, keys: string[]): Record<string, Names> {
  const nameOf = (key: string): Names => {
    const names = Object.entries(index?.get(key)?.names ?? {});
    const given = names.filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '');
    return { en: key, ...Object.fromEntries(given) };
  };
  return Object.fromEntries(keys.map((key) => [key, nameOf(key)]));
}

/** The genres of a list by their keys, or nothing when it holds none. */
export function genreIndex(list: unknown): GenreIndex | undefined {
  const index: GenreIndex = new Map();
  for (const main of entriesOf(isObject(list) ? list['genres'] : undefined)) {
    index.set(main.key, { names: main.names, main: main.key, is_main: true });
    for (const { key, names } of entriesOf(main.subs)) {
      if (!index.has(key)) index.set(key, { names, main: main.key, is_main: false });
    }
  }
  return index.size > 0 ? index : undefined;
}

function entriesOf(list: unknown): { key: string; names: JsonObject; subs: unknown }[] {
  return (Array.isArray(list) ? list : []).flatMap((entry: unknown) => {
    if (!isObject(entry) || typeof entry['key'] !== 'string' || !RECORD_KEY.test(entry['key'])) return [];
    return { key: entry['key'], names: isObject(entry['names']) ? entry['names'] : {}, subs: entry['subs'] };
  });
}

/** Only a service that the site was really set up with is asked. */
async function askService(env: Env): Promise<GenreIndex | undefined> {
  const base = (env.TVR_API_BASE ?? '').replace(/\/+$/, '');
  if (!base.startsWith('https://')) return undefined;
  try {
    const answer = await fetch(`${base}/genres.json`, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (answer.ok) return genreIndex(await answer.json());
    await answer.body?.cancel();
  } catch {
    // The list that comes with the site is good enough for today.
  }
  return undefined;
}
