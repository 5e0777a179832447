// The AI tools that songs are made with. A song keeps only a tool's id; the names come from a list of the service, from
// the last good copy of it, or from the one that this program carries.
import builtIn from '../../public/_app/ai-tools.json';
import { invalid } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { isObject, parseJson, textUpTo } from '../common/json.ts';

const LIST = 'meta/ai-tools.json';
const SCHEMA = 'ai-tools-1';
const ID = /^[a-z0-9-]{1,24}$/;
const MAX_TOOLS = 500;
const MAX_BYTES = 64 * 1024;
const NAME_MAX = 40;
const KIND_MAX = 16;
const TIMEOUT_MS = 3000;

/** Tools by id. A hidden one keeps its name, but can't be chosen any more. */
export type AiToolIndex = Record<string, { name: string; kind: string; hidden: boolean }>;

const BUILT_IN = aiToolIndex(builtIn)!;

/** The tool's id out of a request. It need not be in any list: the service may name the tool later, or no longer. */
export function vAiTool(value: unknown): string | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  return isToolId(value) ? value : invalid('ai_tool');
}

export function aiToolForCatalog(stored: unknown): string | undefined {
  return isToolId(stored) ? stored : undefined;
}

export async function loadAiTools(env: Env): Promise<AiToolIndex> {
  const given = await askService(env);
  const index = aiToolIndex(given);
  if (index) {
    await keep(env, JSON.stringify(given)).catch(() => {});
    return index;
  }
  const stored = await readStored(env).catch(() => '');
  return aiToolIndex(parseJson(stored)) ?? BUILT_IN;
}

/** The names by id, for the page that shows the tools. */
export function pickAiToolNames(index: AiToolIndex | undefined, ids: readonly unknown[]): Record<string, string> {
  const nameOf = (id: string) => [index, BUILT_IN].find((tools) => tools && Object.hasOwn(tools, id))?.[id]?.name ?? id;
  return Object.fromEntries(ids.filter(isToolId).map((id) => [id, nameOf(id)]));
}

/** The tools of a list; nothing when it is none, or names none. */
export function aiToolIndex(list: unknown): AiToolIndex | undefined {
  if (!isObject(list) || list['schema'] !== SCHEMA || !Array.isArray(list['tools'])) return undefined;
  const tools = new Map<string, AiToolIndex[string]>();
  for (const tool of list['tools'].slice(0, MAX_TOOLS)) {
    const { id, name, kind, hidden } = isObject(tool) ? tool : {};
    if (!isToolId(id) || tools.has(id)) continue;
    tools.set(id, {
      name: textOf(name).trim().slice(0, NAME_MAX) || id,
      kind: textOf(kind).slice(0, KIND_MAX),
      hidden: hidden === true,
    });
  }
  return tools.size > 0 ? Object.fromEntries(tools) : undefined;
}

/** Only a site that is set to a service asks one. */
async function askService(env: Env): Promise<unknown> {
  const base = (env.TVR_API_BASE ?? '').replace(/\/+$/, '');
  if (!base.startsWith('https://')) return undefined;
  try {
    const answer = await fetch(`${base}/ai-tools.json`, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    return answer.ok ? parseJson((await textUpTo(answer, MAX_BYTES, { fatal: true })) ?? '') : undefined;
  } catch {
    return undefined;
  }
}

async function keep(env: Env, text: string): Promise<void> {
  if ((await readStored(env)) === text) return;
  await env.BUCKET.put(LIST, text, { httpMetadata: { contentType: 'application/json' } });
}

async function readStored(env: Env): Promise<string> {
  return (await (await env.BUCKET.get(LIST))?.text()) ?? '';
}

function isToolId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value);
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
