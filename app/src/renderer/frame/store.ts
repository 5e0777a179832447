// The page's own small facts: history, likes, playlists, choices of a view. They live in the page's local storage as
// JSON, every key behind the prefix.

const PREFIX = 'tvr.';

export type Store = typeof store;

export const store = {
  /** The stored value; `otherwise` when there is none, or something of another kind. */
  get<T>(key: string, otherwise: T): T {
    try {
      const value = JSON.parse(localStorage.getItem(PREFIX + key) ?? 'null');
      return kindOf(value) === kindOf(otherwise) ? value : otherwise;
    } catch {
      return otherwise;
    }
  },

  /** A stored list, without the entries that are damaged. */
  list<T>(key: string, isWhole: (entry: Partial<T>) => boolean): T[] {
    return this.get<T[]>(key, []).filter((entry) => entry !== null && isWhole(entry));
  },

  /** Keeps a value. Where the storage is full or closed the page goes on with what it has in memory. */
  set(key: string, value: unknown): void {
    try {
      localStorage.setItem(PREFIX + key, JSON.stringify(value));
    } catch {
      // Nothing to do: see above.
    }
  },
};

export const isNumber = (value: unknown): boolean => typeof value === 'number';

function kindOf(value: unknown): string {
  return Array.isArray(value) ? 'list' : value === null ? 'nothing' : typeof value;
}
