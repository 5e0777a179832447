// Long work in small pieces, so that the page answers its listener in between. Such work is a generator that yields
// wherever it may be interrupted.

export type Work<T> = Generator<void, T, void>;

/** So long the work goes on before the page has its turn, in ms. */
const PIECE = 8;

/** What follows the work has a piece of its own, too. */
export async function inPieces<T>(work: Work<T>): Promise<T> {
  for (;;) {
    const until = performance.now() + PIECE;
    let next: IteratorResult<void, T>;
    do next = work.next();
    while (!next.done && performance.now() < until);
    await scheduler.yield();
    if (next.done) return next.value;
  }
}

/** For whoever can't wait. */
export function atOnce<T>(work: Work<T>): T {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}

/** Goes through a list, with a chance to interrupt after every thousand items. */
export function* each<T>(list: Iterable<T>, step: (item: T, i: number) => void): Work<void> {
  let i = 0;
  for (const item of list) {
    step(item, i++);
    if (i % 1000 === 0) yield;
  }
}

/** Highest first; equal ones keep their order. Sorting the bare numbers is what makes this quick for a large catalog. */
export function* highestFirst<T>(list: readonly T[], score: (item: T) => number): Work<T[]> {
  const below = new Float64Array(list.length);
  yield* each(list, (item, i) => {
    below[i] = -score(item);
  });
  const sorted = below.slice().sort();
  yield;
  const equals = new Uint32Array(list.length);
  const out: T[] = new Array(list.length);
  yield* each(list, (item, i) => {
    const place = firstAt(sorted, below[i]!);
    out[place + equals[place]!++] = item;
  });
  return out;
}

/** Where the value stands for the first time in the sorted numbers. */
function firstAt(sorted: Float64Array, value: number): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (sorted[middle]! < value) low = middle + 1;
    else high = middle;
  }
  return low;
}
