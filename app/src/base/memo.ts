// Answers that are good for a while.

/** Whether it was less than `span` ago. A time that lies ahead comes from a clock that was wrong. */
export function isRecent(at: number, span: number, now = Date.now()): boolean {
  return at <= now && now - at < span;
}

/** Keeps the newest answers, `most` of them, each for `span` milliseconds. */
export function makeMemo<K, V>(span: number, most: number, now = () => Date.now()) {
  const kept = new Map<K, { at: number; value: V }>();
  return {
    get(key: K): V | undefined {
      const known = kept.get(key);
      return known && isRecent(known.at, span, now()) ? known.value : undefined;
    },
    set(key: K, value: V) {
      kept.delete(key);
      kept.set(key, { at: now(), value });
      if (kept.size > most) kept.delete(kept.keys().next().value!);
    },
    forget(which: (key: K) => boolean = () => true) {
      for (const key of kept.keys()) if (which(key)) kept.delete(key);
    },
  };
}
