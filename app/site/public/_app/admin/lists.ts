// The lists that the artist chooses from. Genres and AI tools are the service's, with the site's own copy behind them;
// languages, social networks and countries are part of the program (`S` has them from the start).
import { html, type Markup } from '../../../../common/html.ts';
import ownTools from '../ai-tools.json';
import ownGenres from '../genres-sample.json';
import { stored } from '../shared/store.ts';
import { labelOf, t } from '../shared/texts.ts';
import { screen } from './api.ts';
import { onLoad } from './registry.ts';
import { AI_TOOL, type AiTool, type Genre, moodField, type Raw, S } from './state.ts';

const GENRE = /^[a-z0-9_-]+$/;
const WEB = /^https?:\/\//;
const TOOL_KEY = 'tvr_ai_tool';
const USUAL_TOOL = 'suno';
const MAX_TOOLS = 500;
const NAME_MAX = 40;
const MOODS_MAX = 5;
const ASK_MS = 5000;
/** The artist waits no longer than this for the service; its lists are taken when they come. */
const PATIENCE_MS = 1000;

let lists: Promise<void> | undefined;

onLoad(() => {
  lists ??= readLists();
  return Promise.race([lists, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
});

async function readLists(): Promise<void> {
  take(genreIndex(ownGenres), aiIndex(ownTools));
  const asked = Date.now();
  const [genres, tools] = await Promise.all([fromService('/genres.json'), fromService('/ai-tools.json')]);
  const index = genreIndex(genres);
  take(index, aiIndex(tools));
  document.getElementById('genre-note')!.hidden = index !== null;
  if (Date.now() - asked >= PATIENCE_MS) screen.draw();
}

function take(genres: ReturnType<typeof genreIndex>, tools: ReturnType<typeof aiIndex>): void {
  if (genres) Object.assign(S, { gIdx: genres.idx, mains: genres.mains });
  if (tools) Object.assign(S, { aiIdx: tools.idx, aiIds: tools.ids });
}

async function fromService(file: string): Promise<unknown> {
  const base = S.ui?.api_base ?? '';
  if (!WEB.test(base)) return null;
  try {
    const answer = await fetch(base + file, { cache: 'no-cache', signal: AbortSignal.timeout(ASK_MS) });
    return answer.ok ? await answer.json() : null;
  } catch {
    return null;
  }
}

/** Null when the list has no genre of use. */
export function genreIndex(document: unknown): { idx: Record<string, Genre>; mains: string[] } | null {
  const idx: Record<string, Genre> = Object.create(null);
  const mains: string[] = [];
  for (const { key, names, subs } of genresOf((document as Raw | null)?.['genres'])) {
    const details = genresOf(subs);
    if (!idx[key]?.is_main) mains.push(key);
    idx[key] = { names, main: key, is_main: true, subs: details.map((sub) => sub.key) };
    // A genre under two main ones belongs to the first.
    for (const sub of details) idx[sub.key] ??= { names: sub.names, main: key, is_main: false };
  }
  return mains.length > 0 ? { idx, mains } : null;
}

function genresOf(list: unknown): { key: string; names: Record<string, string>; subs?: unknown }[] {
  if (!Array.isArray(list)) return [];
  return list
    .filter((one) => typeof one?.key === 'string' && GENRE.test(one.key))
    .map(({ key, names, subs }) => ({ key, names: names ?? {}, subs }));
}

/** Null when the list has no tool of use, or another form. */
export function aiIndex(document: unknown): { idx: Record<string, AiTool>; ids: string[] } | null {
  const { schema, tools } = (document ?? {}) as Raw;
  if (schema !== 'ai-tools-1' || !Array.isArray(tools)) return null;
  const idx: Record<string, AiTool> = Object.create(null);
  for (const tool of tools.slice(0, MAX_TOOLS)) {
    const id = tool?.id;
    if (typeof id !== 'string' || !AI_TOOL.test(id) || idx[id]) continue;
    const name = typeof tool.name === 'string' ? tool.name.trim().slice(0, NAME_MAX) : '';
    idx[id] = { name: name || id, hidden: tool.hidden === true };
  }
  const ids = Object.keys(idx);
  return ids.length > 0 ? { idx, ids } : null;
}

// Names

export function gName(key: string): string {
  return labelOf(S.gIdx?.[key]?.names, key);
}

export function genreOptions(keys: string[], selected = ''): Markup[] {
  return keys.map((key) => html`<option value="${key}" ${key === selected && html`selected`}>${gName(key)}</option>`);
}

/** Options of all main genres, below one that asks to choose. */
export function mainOptions(selected?: string): Markup {
  return html`<option value="">${t('track.field.choose')}</option>${genreOptions(S.mains, selected)}`;
}

export function moodName(key: string): string {
  return labelOf(moodField()?.options?.find((option) => option.key === key)?.label, key);
}

/** Moods that a song can have. */
export function moodMax(): number {
  return moodField()?.max_select ?? MOODS_MAX;
}

/** Whose songs they are where nobody else is named. */
export function artistName(): string {
  return S.state?.site.artist_name || S.state?.site.name || '';
}

/** A song language as its speakers call it. */
export function langName(code: string): string {
  return S.songLangs.find((one) => one.code === code)?.name || t(`songlang.${code}`);
}

/** A song language as the artist calls it. */
export function langLabel(code: string): string {
  if (code === 'zxx' || code === 'mis') return t(`albumlang.${code}`);
  const name = displayName('language', code);
  return name ? name[0]!.toLocaleUpperCase(TVR.lang) + name.slice(1) : langName(code);
}

export function countryName(code: string): string {
  return displayName('region', code) ?? code;
}

function displayName(type: 'language' | 'region', code: string): string | undefined {
  try {
    const name = new Intl.DisplayNames([TVR.lang, 'en'], { type }).of(code);
    return name === code ? undefined : name;
  } catch {
    return undefined;
  }
}

/** The AI tool to propose for new songs: the one chosen last, or the usual one. */
export function aiPick(): string {
  const isOffered = (id: string) => S.aiIdx[id]?.hidden === false;
  return [stored(TOOL_KEY) ?? '', USUAL_TOOL, ...S.aiIds].find(isOffered) ?? '';
}

// The table of title codes is large and only uploads need it.

let codes: Promise<Raw | null> | undefined;

/** The table, or null. After a failure the next call asks again. */
export function titleCodes(): Promise<Raw | null> {
  codes ??= readCodes().then((table) => {
    if (!table) codes = undefined;
    return table;
  });
  return codes;
}

async function readCodes(): Promise<Raw | null> {
  try {
    const answer = await fetch('/_app/title-codes.json', { cache: 'no-cache' });
    const table = answer.ok ? ((await answer.json()) as Raw | null) : null;
    return table?.['genres'] ? table : null;
  } catch {
    return null;
  }
}
