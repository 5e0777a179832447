// Times as the site stores them.

/** A time as the site stores it: to the second, so that two of them compare as texts. */
export function isoTime(time: number | Date): string {
  return `${new Date(time).toISOString().slice(0, 19)}Z`;
}

export function nowIso(): string {
  return isoTime(Date.now());
}

export function nowSeconds(): number {
  return Math.floor(Date.now() / 1000);
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
