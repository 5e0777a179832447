// The drawn page as it lies in the bucket. An instance that is slow may come to store a page when another one has
// already found it out of date, so a page is stored only in place of the object that was there when it was drawn.
import { randomHex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { bumpPageGen } from '../common/memory.ts';
import { KEY } from '../store/objects.ts';

const HTML = 'text/html; charset=utf-8';

/** A page that could not be stored is drawn again by the next who needs it. */
export async function storePage(
  env: Env,
  html: string,
  customMetadata: Record<string, string>,
  before: R2Object | null,
): Promise<void> {
  const onlyIf = before ? { etagMatches: before.etag } : { etagDoesNotMatch: '*' };
  await env.BUCKET.put(KEY.page, html, { httpMetadata: { contentType: HTML }, customMetadata, onlyIf }).catch(() => {});
}

/** The page is out of date though neither the database nor the look document changed. */
export async function dropPage(env: Env): Promise<void> {
  try {
    // Not deleted: whoever drew the old page when none was stored would take the gap for the one he knew.
    await env.BUCKET.put(KEY.page, randomHex(8));
  } finally {
    bumpPageGen();
  }
}

/** The same after something that has succeeded anyway. */
export async function renewPage(env: Env): Promise<void> {
  await dropPage(env).catch((error) => console.error('The old page is still there', error));
}
