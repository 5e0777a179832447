// What makes the home view change, and how often: a seed for the day, a sequence of numbers for every opening, and a
// salt for the computer.

const DAY = 86_400_000;
const MODULUS = 2_147_483_647;
const FACTOR = 16_807;
const MOST_STARTS = 9;

/** The local day of the last start, and how many starts it has seen. */
export type SavedSeed = { d: number; n: number };

/** The first start of a day gives one layout, the second another, which then stays for the day. */
export function homeSeed(
  saved: Partial<SavedSeed> | null,
  now: number,
  tzMin: number,
): { seed: number; save: SavedSeed } {
  const d = Math.floor((now - tzMin * 60_000) / DAY);
  const n = saved?.d === d ? Math.min(MOST_STARTS, (Number(saved.n) || 0) + 1) : 1;
  return { seed: 2 * d + (n >= 2 ? 1 : 0), save: { d, n } };
}

/** A seed for one opening of the home view. */
export function newOpening(): number {
  return 1 + Math.floor(Math.random() * 2_147_483_000);
}

/** The sequence of a seed: numbers between 0 and 1, always the same ones. */
export function seedRand(seed: number): () => number {
  let k = (seed >>> 0) % MODULUS || 1;
  return () => {
    k = (k * FACTOR) % MODULUS;
    return k / MODULUS;
  };
}

/** 0 to 996, the same on one computer for good. */
export function saltOf(device: string): number {
  let h = 0;
  for (let i = 0; i < device.length; i++) h = (h * 31 + device.charCodeAt(i)) % 4_294_967_296;
  return h % 997;
}
