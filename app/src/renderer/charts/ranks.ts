// Lists in the order of a chart, whatever they were made from.
import type { RankEntry } from '../views/cards.ts';

/** Numbers what is left of a chart from 1 on, and says how the songs moved among themselves. */
export function chRenumber(list: readonly RankEntry[]): RankEntry[] {
  const before = list.flatMap((entry) => (typeof entry.m === 'number' ? [{ entry, at: entry.r + entry.m }] : []));
  before.sort((a, b) => a.at - b.at);
  const places = new Map(before.map(({ entry }, i) => [entry, i + 1]));
  return list.map((entry, i) => {
    const place = places.get(entry);
    return { id: entry.id, r: i + 1, m: place === undefined ? entry.m : place - (i + 1) };
  });
}

/** The keys by how often they occur, the most frequent first; of equally frequent ones the one that came first. */
export function byCount(keys: Iterable<string>): string[] {
  const counts = new Map<string, number>();
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1);
  return [...counts].sort((a, b) => b[1] - a[1]).map(([key]) => key);
}
