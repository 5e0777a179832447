// What one running instance remembers. Only ever a cache: it may vanish at any time.
import type { Env } from './env.ts';

const MAX_BOXES = 2000;
const boxes = new Map<string, Map<string, unknown>>();

/** What is remembered of the current site under `name`. */
export function siteBox<T extends object>(env: Env, name: string, init: () => T): T {
  const site = env.BUCKET.site ?? '';
  let box = boxes.get(site);
  if (!box) {
    box = new Map();
    boxes.set(site, box);
    const [oldest] = boxes.keys();
    if (boxes.size > MAX_BOXES && oldest !== undefined) boxes.delete(oldest);
  }
  if (!box.has(name)) box.set(name, init());
  return box.get(name) as T;
}

/** Counts the changes that show on visitor pages; a page made under another count is out of date. */
export let PAGE_GEN = 0;

export function bumpPageGen(): void {
  PAGE_GEN++;
}
