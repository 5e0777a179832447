// What lies in the bucket, and under which key.
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson } from '../common/json.ts';

export const KEY = {
  db: 'meta/db.json',
  catalog: 'meta/catalog.json',
  /** Removing this one object returns the site to its first-run setup and keeps everything else. */
  admin: 'meta/admin.json',
  /** The link to the service. The site never deletes it, not even when its files are deleted. */
  tvr: 'meta/tvr.json',
  usage: 'meta/usage.json',
  ui: 'meta/ui.json',
  page: 'meta/page.html',
  ping: 'meta/ping_pending',
  todoRegister: 'meta/todo_register',
  todoCommit: 'meta/todo_commit',
  todoAlbumPub: 'meta/todo_albumpub',
  todoDelete: 'meta/todo_delete',
  loginFail: (ipHash: string) => `meta/login_fail/${ipHash}.json`,
  audio: (id: string) => `audio/${id}`,
  cover: (id: string) => `covers/${id}`,
  coverL: (id: string) => `covers-l/${id}`,
  trackImg: (id: string) => `images/${id}`,
  trackImgL: (id: string) => `images-l/${id}`,
  lyrics: (id: string) => `lyrics/${id}`,
  prompt: (id: string) => `prompts/${id}`,
  banner: 'site/banner',
  profile: 'site/profile',
  profileS: 'site/profile-s',
  gbMeta: 'gb/meta.json',
  gbFile: (k: string) => `gb/${k}.json`,
} as const;

/** Removes files that no record names any more. The record is changed already, so a failure is only noted. */
export async function dropFiles(env: Env, keys: string[]): Promise<void> {
  const drop = () => env.BUCKET.delete(keys);
  if (keys.length > 0)
    await drop()
      .catch(drop)
      .catch((error) => console.error('Files were left behind', keys, error));
}

/** A stored JSON object with the etag that a conditional write takes; no data when it is missing or unreadable. */
export async function getJson<T extends object = JsonObject>(
  env: Env,
  key: string,
): Promise<{ data: T | null; etag: string | null }> {
  const object = await env.BUCKET.get(key);
  if (!object) return { data: null, etag: null };
  const value = parseJson(await object.text());
  return { data: isObject(value) ? (value as T) : null, etag: object.etag };
}
