// The page's own small facts: history, likes, playlists, choices of a view. They live in the page's local storage as
// JSON, every key behind the prefix.

const PREFIX = 'tvr.';

export type Store = typeof store;

export const store = {
  /** The stored value, or `otherwise` when there is none or it can't be read. */
  get<T>(key: string, otherwise: T): T {
    try {
      const text = localStorage.getItem(PREFIX + key);
      return text === null ? otherwise : ((JSON.parse(text) as T) ?? otherwise);
    } catch {
      return otherwise;
    }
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
