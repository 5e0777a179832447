// Which new releases the home view has shown lately. What was often shown and never opened steps back; opening a release
// forgets its count. Ids are those of the new-releases row: an album's, or `T` and the id of a single song.
import { store } from '../frame/store.ts';
import { N } from './index.ts';

const KEY = 'newSeen';
const SEEN_MS = N.SEEN_DAYS * 86_400_000;

type Times = Record<string, number[]>;

/** How often each release was shown within the last days. */
export function seenMap(): Map<string, number> {
  return new Map(Object.entries(recent()).map(([id, times]) => [id, times.length]));
}

export function seenAdd(ids: readonly (number | string)[]): void {
  const seen = recent();
  for (const id of ids) seen[id] = [...(seen[id] ?? []), Date.now()];
  store.set(KEY, seen);
}

export function seenClear(id: number | string): void {
  const seen = store.get<Times>(KEY, {});
  if (!Object.hasOwn(seen, id)) return;
  delete seen[id];
  store.set(KEY, seen);
}

function recent(): Times {
  const since = Date.now() - SEEN_MS;
  const lists = Object.entries(store.get<Times>(KEY, {})).map(
    ([id, times]) => [id, Array.isArray(times) ? times.filter((at) => at > since) : []] as const,
  );
  return Object.fromEntries(lists.filter(([, times]) => times.length > 0));
}
