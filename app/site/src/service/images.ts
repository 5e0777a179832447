// The pictures that the service offers to songs without one of their own.

import { apiBase, type Env } from '../common/env.ts';
import { DEFAULT_IMAGES } from '../common/limits.ts';

/** How long their number is believed: as the service said it, and as a guess. */
const IMAGES_KNOWN_MS = 60 * 60_000;
const IMAGES_GUESSED_MS = 10 * 60_000;

let images = { count: 0, until: 0 };

/** How many there are. */
export async function defaultImageCount(env: Env): Promise<number> {
  if (Date.now() < images.until) return images.count;
  const count = await askImageCount(env);
  images = { count: count ?? DEFAULT_IMAGES, until: Date.now() + (count ? IMAGES_KNOWN_MS : IMAGES_GUESSED_MS) };
  return images.count;
}

async function askImageCount(env: Env): Promise<number | undefined> {
  try {
    const answer = await fetch(`${apiBase(env)}/default-images.json`, { signal: AbortSignal.timeout(3000) });
    const { count } = (await answer.json()) as { count?: unknown };
    if (answer.status === 200 && Number.isInteger(count) && Number(count) > 0 && Number(count) < 100_000) {
      return Number(count);
    }
  } catch {
    // Any number of pictures that surely exist will do.
  }
  return undefined;
}

export async function randomImage(env: Env): Promise<number> {
  const [random] = crypto.getRandomValues(new Uint32Array(1));
  return 1 + (random! % (await defaultImageCount(env)));
}
