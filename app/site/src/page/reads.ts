// Reads that a page can do without. Whoever draws the page learns that one has failed, and doesn't keep it.

export interface Reads {
  failed: boolean;
  /** What was read, or `instead`. */
  or<T, U>(read: Promise<T>, instead: U): Promise<T | U>;
}

export function tolerantReads(): Reads {
  const reads: Reads = {
    failed: false,
    or: (read, instead) =>
      read.catch((error) => {
        console.error('A page is drawn without something', error);
        reads.failed = true;
        return instead;
      }),
  };
  return reads;
}
