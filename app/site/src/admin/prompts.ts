// What the artist told the AI tool to make a song. The text lies beside the song and no public address leads to it: the
// artist reads and writes it, and the service reads those that are not private, with a signed request.

import { fail, invalid, json } from '../common/answers.ts';
import { sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, readJson } from '../common/json.ts';
import { charLen, LIMITS, RECORD_KEY } from '../common/limits.ts';
import type { AdminCall, Call, Route } from '../routes.ts';
import { promptsVer, publicPrompts } from '../service/catalog.ts';
import { mutate } from '../service/commit.ts';
import { tvrSigned } from '../service/signed.ts';
import { getTrack, liveTrackIds, loadDb, type Track, trackOf } from '../store/db.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import { vBool, vKeys } from './lists.ts';

/**
 * Passed to `readJson` for the batch route only; a single prompt is read with that function's
 * default.
 */
const BATCH_MAX_BYTES = 1024 * 1024;
/**
 * How many texts the service may ask for in one call, since each costs a read from the bucket.
 */
const SERVICE_BATCH = 50;
const TEXT = { httpMetadata: { contentType: 'text/plain; charset=utf-8' } };

/** A prompt as a request gives it. An empty text means that the song has none. */
interface Prompt {
  text: string;
  isPublic: boolean;
}

/**
 * Both routes write in the same order: text into the bucket, then the record in the database, and
 * dropped texts last.
 */
export const promptRoutes: Route<AdminCall>[] = [
  ['POST', '/api/admin/prompts', bulkPrompts],
  ['GET PUT DELETE', '/api/admin/tracks/{id}/prompt', trackPrompt],
];

/**
 * Kept apart from the artist's routes because the handler checks a signature itself.
 */
export const promptCommands: Route[] = [['POST', '/api/tvr/prompts', tvrPrompts]];

/** GET, PUT and DELETE of one song's prompt. */
export async function trackPrompt(call: AdminCall): Promise<Response> {
  const { request, env, id } = call;
  if (request.method === 'GET') {
    const track = getTrack((await loadDb(env)).db, id);
    // The bucket is asked only when the record names a prompt. If the text is gone all the same,
    // `prompt_v` is answered as empty too, so the two agree.
    const text = track.prompt_v ? await promptRead(env, id) : '';
    const answer = { ok: true, id, text, public: !track.prompt_priv, prompt_v: text && track.prompt_v };
    return json(answer, 200, { 'cache-control': 'private, no-store' });
  }
  // DELETE is treated as a PUT of an empty text, so both take the same path below.
  const prompt = request.method === 'PUT' ? vPromptOf(await readJson(request)) : { text: '', isPublic: true };
  const version = prompt.text && (await promptHash(prompt.text));
  if (prompt.text) {
    // Looks the song up before writing, so that an unknown id fails without leaving a text in the
    // bucket.
    getTrack((await loadDb(env)).db, id);
    await env.BUCKET.put(KEY.prompt(id), prompt.text, TEXT);
  }
  // The song is looked up again inside the change, as it may have been deleted since the first
  // look.
  const { value: track, commit } = await mutate(call, (db) => {
    const track = getTrack(db, id);
    notePrompt(track, version, prompt.isPublic);
    return { id, prompt_v: track.prompt_v ?? '', prompt_public: !track.prompt_priv };
  });
  // Dropped only after the database has stopped naming it; if the change fails, the text is still
  // there.
  if (!prompt.text) await dropFiles(env, [KEY.prompt(id)]);
  return json({ ok: true, track, ...commit });
}

/** POST `/api/admin/prompts`: many songs at once. One bad entry refuses them all. */
export async function bulkPrompts({ request, env, ctx, origin }: AdminCall): Promise<Response> {
  const body = await readJson(request, BATCH_MAX_BYTES);
  // Checks and hashes the whole batch before anything is written, which is what lets one bad entry
  // refuse them all.
  const given = await vItems(body['items']);
  const { db } = await loadDb(env);
  // An empty text is never skipped: with `skip_existing`, 'new' leaves an existing prompt alone,
  // but '' still clears it.
  const keeps = ({ id, text }: Item) => body['skip_existing'] === true && text !== '' && trackOf(db, id)?.prompt_v;
  const known = given.filter(({ id }) => trackOf(db, id));
  const todo = known.filter((item) => !keeps(item));
  const [set, cleared] = [todo.filter(({ text }) => text), todo.filter(({ text }) => !text)];
  const idsOf = (items: Item[]) => items.map(({ id }) => id);
  const answer = {
    ok: true,
    set: idsOf(set),
    cleared: idsOf(cleared),
    skipped: idsOf(known.filter(keeps)),
    missing: idsOf(given.filter((item) => !known.includes(item))),
  };
  // With nothing to set or clear there is no commit, and the answer has no commit fields.
  if (todo.length === 0) return json(answer);

  await Promise.all(set.map(({ id, text }) => env.BUCKET.put(KEY.prompt(id), text, TEXT)));
  const { commit } = await mutate({ env, ctx, origin }, (db) => {
    for (const { id, version, isPublic } of todo) {
      const track = trackOf(db, id);
      // A song deleted since the first look is passed over here, where `getTrack` would fail the
      // whole batch.
      if (track) notePrompt(track, version, isPublic);
    }
  });
  await dropFiles(
    env,
    cleared.map(({ id }) => KEY.prompt(id)),
  );
  return json({ ...answer, ...commit });
}

/** POST `/api/tvr/prompts`: the service reads which public prompts there are, or the texts of some. */
export async function tvrPrompts({ request, env }: Pick<Call, 'request' | 'env'>): Promise<Response> {
  // The signature is checked before the database is loaded, and the request's data is taken from
  // what that check returns.
  const { t } = await tvrSigned(request, env, 'prompts');
  const { db } = await loadDb(env);
  const live = liveTrackIds(db);
  // Maps the id of a public prompt to its version. It serves as the index, as the filter for
  // requested ids and as the hash to compare texts with.
  const shown = new Map(publicPrompts(db, live));
  const v = promptsVer(db, live);
  if (t === undefined) return json({ ok: true, v, index: Object.fromEntries(shown) });
  // Repeated ids collapse into one. Ids that are unknown, private or not live are dropped
  // silently, so the answer doesn't tell them apart.
  const ids = [...new Set(vKeys(t, 't', SERVICE_BATCH))].filter((id) => shown.has(id));
  const texts = await Promise.all(ids.map(async (id) => [id, await promptRead(env, id)] as const));
  // A new text lies there before the database says whether it is public.
  const isNoted = await Promise.all(texts.map(async ([id, text]) => (await promptHash(text)) === shown.get(id)));
  // `isNoted` has the order of `texts`, so positions match. A text whose hash differs from the
  // noted version is held back, for instance one just made private whose database change is still
  // to come.
  return json({ ok: true, v, items: Object.fromEntries(texts.filter((_, i) => isNoted[i])) });
}

/** The text without what no screen shows. */
export function vPrompt(value: unknown): string {
  if (typeof value !== 'string') invalid('prompt');
  // Line ends are unified before control characters go, so a lone carriage return becomes a line
  // break instead of vanishing. Tabs and line breaks stay. Trimming last lets a text of nothing
  // but control characters and spaces end up empty.
  const text = value
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n')
    .replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '')
    .trim();
  // Measured after cleaning, so removed characters don't count towards the limit.
  if (charLen(text) > LIMITS.promptMax) fail(422, 'err.prompt.too_long', { max: LIMITS.promptMax });
  return text;
}

export async function promptHash(text: string): Promise<string> {
  // Must be given the cleaned text as stored, since `tvrPrompts` hashes what it reads back and
  // compares.
  return (await sha256Hex(text)).slice(0, 8);
}

export async function promptRead(env: Env, id: string): Promise<string> {
  // A text that isn't there reads as empty, the same as having no prompt.
  return (await (await env.BUCKET.get(KEY.prompt(id)))?.text()) ?? '';
}

/** A new song may come with its prompt. */
export async function givePrompt(env: Env, track: Track, { prompt, prompt_public }: JsonObject): Promise<void> {
  // Missing or null means no prompt; any other value that isn't a string is refused.
  const text = prompt === undefined || prompt === null ? '' : vPrompt(prompt);
  if (!text) return;
  const isPublic = prompt_public === undefined || vBool(prompt_public, 'prompt_public');
  // Changes only the record it is handed and doesn't commit; saving that record is left to the
  // caller.
  notePrompt(track, await promptHash(text), isPublic);
  await env.BUCKET.put(KEY.prompt(track.id), text, TEXT);
}

function notePrompt(track: Track, version: string, isPublic: boolean): void {
  // Both fields are cleared first, so an old private mark can't outlive its prompt or a change to
  // public. `prompt_priv` therefore exists only together with `prompt_v`.
  delete track.prompt_v;
  delete track.prompt_priv;
  if (!version) return;
  track.prompt_v = version;
  if (!isPublic) track.prompt_priv = true;
}

function vPromptOf(given: JsonObject): Prompt {
  // `text` wins when both names are given, even if it is empty.
  const text = vPrompt(given['text'] === undefined ? given['prompt'] : given['text']);
  const field = ['public', 'prompt_public'].find((name) => given[name] !== undefined);
  // A prompt is public unless the request says otherwise, so leaving the field out of a PUT makes
  // a private one public.
  return { text, isPublic: !field || vBool(given[field], field) };
}

interface Item extends Prompt {
  id: string;
  version: string;
}

async function vItems(value: unknown): Promise<Item[]> {
  const fits = Array.isArray(value) && value.length >= 1 && value.length <= LIMITS.promptBatch;
  if (!fits || !value.every((item) => isObject(item) && isKey(item['id']))) invalid('items');
  // Two entries for one song would write the same object at the same time, with no telling which
  // text stays.
  if (new Set(value.map(({ id }) => id)).size !== value.length) invalid('items');
  const prompts = value.map((item) => ({ id: item.id as string, ...vPromptOf(item) }));
  // An empty text keeps an empty version, which `notePrompt` takes as having no prompt.
  return Promise.all(prompts.map(async (item) => ({ ...item, version: item.text && (await promptHash(item.text)) })));
}

function isKey(value: unknown): value is string {
  return typeof value === 'string' && RECORD_KEY.test(value);
}
