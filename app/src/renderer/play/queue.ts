// The order in which songs are played. Plain lists and numbers: nothing here knows the page.
import type { TrackId } from '../frame/state.ts';

/** Songs in playing order and the place of one of them. */
export type Order = { ids: TrackId[]; at: number };

type Random = () => number;
type Known = (id: TrackId) => boolean;

/** The songs that are known. The place stays on the song that it named, or moves to the next one that is known. */
export function onlyKnown(ids: readonly TrackId[], start: number, known: Known): Order {
  const at = Math.max(0, start);
  const kept = ids.filter(known);
  const before = ids.slice(0, at).filter(known).length;
  return { ids: kept, at: Math.min(before, Math.max(0, kept.length - 1)) };
}

/** The song at that place first, all others behind it in any order. */
export function shuffled({ ids, at }: Order, random: Random = Math.random): Order {
  const first = ids.slice(at, at + 1);
  const rest = [...ids.slice(0, at), ...ids.slice(at + first.length)];
  for (let i = rest.length - 1; i > 0; i--) {
    const other = Math.floor(random() * (i + 1));
    [rest[i], rest[other]] = [rest[other]!, rest[i]!];
  }
  return { ids: [...first, ...rest], at: 0 };
}

/** The next place that holds a known song; with `wrap` the list begins again at its end. Nothing when there is none. */
export function after({ ids, at }: Order, known: Known, wrap: boolean): number | undefined {
  for (let step = 1; step <= ids.length; step++) {
    const place = at + step;
    if (place >= ids.length && !wrap) return undefined;
    if (known(ids[place % ids.length]!)) return place % ids.length;
  }
  return undefined;
}

/** The place before that holds a known song. */
export function before({ ids, at }: Order, known: Known): number | undefined {
  for (let place = at - 1; place >= 0; place--) if (known(ids[place]!)) return place;
  return undefined;
}
