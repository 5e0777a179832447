// How the messages are kept: in files, each with up to 200 of one month, and a list that says how many each file holds.
//
// The list and a file are two objects, and many people may write at once. Whoever writes a message first counts it in the
// list, which also chooses its file, and then puts it there. So a file's number is never smaller than what the file holds
// or is about to hold, and at zero nobody needs the file any more, unless it is the last one, which takes new messages.
import { ApiError } from '../common/answers.ts';
import { randomHex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { isObject, parseJson } from '../common/json.ts';
import { sleep } from '../common/time.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import type { Post, PostPage } from './post-types.ts';

const PAGE = 20;
const FILE_MAX = 200;
const TRIES = 5;
/** Those who met over the same object come back at different times. */
const PAUSE_MS = 200;
/** Longer than anybody takes who writes or deletes a message. */
const SETTLED_MS = 120_000;

/** The list of the files, the oldest first, with what was written today. */
export interface PostList {
  v: 1;
  /** Keeps anybody from telling an address by its hash. */
  salt: string;
  files: { k: string; n: number }[];
  total: number;
  /** The UTC day of the numbers below. */
  day: string;
  day_total: number;
  /** By member, or by the hash of an address. */
  ips: Record<string, number>;
}

interface Stored<T> {
  content: T;
  /** Nothing where the object isn't there yet. */
  object: R2Object | null;
}

// The list

/** Changes the list as it is at that moment. Files that nobody needs any more go with it. */
export async function changeList<T>(env: Env, change: (list: PostList) => T | Promise<T>): Promise<T> {
  return persistently(async () => {
    const stored = await readList(env);
    const result = await change(stored.content);
    return (await saveList(env, stored)) && { result };
  });
}

/** The file that takes the next message. Its key is none that the list holds, whatever was deleted meanwhile. */
export function openFile({ files }: PostList, month: string): PostList['files'][number] {
  const last = files.at(-1);
  const lastMonth = last?.k.slice(0, 6) ?? '';
  // Two clocks may disagree about the month; the files never go back.
  if (last && lastMonth >= month && last.n < FILE_MAX) return last;
  const now = lastMonth > month ? lastMonth : month;
  const numbers = files.filter(({ k }) => k.startsWith(now)).map(({ k }) => Number(k.split('_')[1] ?? 1));
  const file = { k: numbers.length > 0 ? `${now}_${Math.max(...numbers) + 1}` : now, n: 0 };
  files.push(file);
  return file;
}

/** A message less in the file: it was deleted, or never got there. */
export function uncount({ files }: PostList, k: string): void {
  const file = files.find((one) => one.k === k);
  if (file && file.n > 0) file.n--;
}

async function readList(env: Env): Promise<Stored<PostList>> {
  const object = await env.BUCKET.get(KEY.gbMeta);
  const value = object && parseJson(await object.text());
  const known = isObject(value) && Array.isArray(value['files']) ? (value as Partial<PostList>) : {};
  const fresh: PostList = { v: 1, salt: randomHex(16), files: [], total: 0, day: '', day_total: 0, ips: {} };
  return { content: { ...fresh, ...known }, object };
}

async function saveList(env: Env, { content: list, object }: Stored<PostList>): Promise<boolean> {
  const empty: PostList['files'] = [];
  for (const file of list.files.slice(0, -1).filter(({ n }) => n <= 0)) {
    // A message is worth more than a number, and so is a file that can't be read.
    const found = await readFile(env, file.k).catch(() => undefined);
    file.n = found?.content.length ?? 0;
    if (found && file.n === 0) empty.push(file);
  }
  list.files = list.files.filter((file) => !empty.includes(file));
  list.total = list.files.reduce((sum, { n }) => sum + n, 0);
  if (!(await save(env, KEY.gbMeta, list, object))) return false;
  await dropFiles(
    env,
    empty.map(({ k }) => KEY.gbFile(k)),
  );
  return true;
}

// The messages

/** One page, the newest first. A page that isn't there is the nearest one that is. */
export async function readPage(env: Env, ctx: ExecutionContext, asked: unknown): Promise<PostPage> {
  const stored = await readList(env);
  const { total, files } = stored.content;
  const pages = Math.max(1, Math.ceil(total / PAGE));
  const page = Math.min(pages, Math.max(1, Math.trunc(Number(asked)) || 1));

  let skip = (page - 1) * PAGE;
  let held = 0;
  const needed: typeof files = [];
  for (const file of files.toReversed()) {
    if (needed.length === 0 && file.n <= skip) skip -= file.n;
    else if (file.n > 0 && held < skip + PAGE) {
      needed.push(file);
      held += file.n;
    }
  }
  const read = await Promise.all(needed.map(({ k }) => readFile(env, k)));
  const posts = read.flatMap(({ content }) => content.toReversed()).slice(skip, skip + PAGE);

  // Somebody was cut off between the two writes of a message or of its deletion.
  const isWrong = needed.some(({ n }, i) => n !== read[i]!.content.length);
  if (isWrong && [stored, ...read].every(isSettled)) {
    for (const [i, file] of needed.entries()) file.n = read[i]!.content.length;
    ctx.waitUntil(saveList(env, stored).catch((error) => console.error('guestbook', error)));
  }
  return { page, pages, total, posts };
}

/** Whoever was at it when it was written last is done by now. */
function isSettled({ object }: Stored<unknown>): boolean {
  return !object || Date.now() - object.uploaded.getTime() > SETTLED_MS;
}

/** Changes a file as it is at that moment. */
export async function changeFile<T>(env: Env, k: string, change: (posts: Post[]) => T): Promise<T> {
  return persistently(async () => {
    const { content, object } = await readFile(env, k);
    const result = change(content);
    return (await save(env, KEY.gbFile(k), content, object)) && { result };
  });
}

async function readFile(env: Env, k: string): Promise<Stored<Post[]>> {
  const object = await env.BUCKET.get(KEY.gbFile(k));
  if (!object) return { content: [], object };
  const content = parseJson(await object.text());
  // The next message would take the place of all that can't be read.
  if (!Array.isArray(content)) throw new Error(`${KEY.gbFile(k)} can't be read.`);
  return { content, object };
}

/** Says whether the object was still the one that was read. */
async function save(env: Env, key: string, content: object, before: R2Object | null): Promise<boolean> {
  const stored = await env.BUCKET.put(key, JSON.stringify(content), {
    onlyIf: before ? { etagMatches: before.etag } : { etagDoesNotMatch: '*' },
    httpMetadata: { contentType: 'application/json' },
  });
  return stored !== null;
}

/** Others may write the same object, and the bucket may fail now and then. A refusal is final. */
async function persistently<T>(attempt: () => Promise<{ result: T } | false>): Promise<T> {
  let reason: unknown;
  for (let left = TRIES; left > 0; left--) {
    try {
      const done = await attempt();
      if (done) return done.result;
      reason = new ApiError(409, 'err.conflict');
    } catch (error) {
      if (error instanceof ApiError) throw error;
      reason = error;
    }
    if (left > 1) await sleep(Math.random() * PAUSE_MS);
  }
  throw reason;
}
