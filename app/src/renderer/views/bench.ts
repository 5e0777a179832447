// How long a keystroke in the search box takes in the real page, from the end of the pause in typing to the finished
// layout of the best results. What stands below them follows with the next picture on the screen.
import type { Page } from 'playwright-core';
import { demoCatalog, openPage } from '../frame/harness.ts';
import type { Measured } from '../intro/bench.ts';

/** What listeners type: words letter by letter, common and rare ones, two words, other scripts, nothing that exists. */
const TYPED = ['h', 'ha', 'han', 'hana', 'the', 'the sea', 'rain', 'rain li', 'バス', '밤', 'qzx', 'the qzx'];
const ROUNDS = 15;
const PAUSE = 120;
const PIECE = 8_000_000;

/** Milliseconds of a usual keystroke and of the slowest one. */
export async function measureSearch(tracks: number): Promise<Measured[]> {
  const player = await openPage({ snapshot: demoCatalog(100, Date.now()) });
  try {
    await giveCatalog(player.page, JSON.stringify(demoCatalog(tracks, Date.now())));
    await player.page.click('#q');
    const spent = await player.page.evaluate(timeKeys, { typed: TYPED, rounds: ROUNDS, pause: PAUSE });
    const sorted = spent.map(middle).sort((a, b) => a - b);
    const limit = tracks > 20_000 ? 16 : 5;
    const row = (what: string, ms: number) => ({ what, value: Math.round(ms * 10) / 10, limit, unit: 'ms' });
    return [
      row(`search, a usual keystroke with ${tracks} tracks`, middle(sorted)),
      row(`search, the slowest keystroke with ${tracks} tracks`, sorted.at(-1)!),
    ];
  } finally {
    await player.close();
  }
}

/** Tells the page of a newer catalog. A large one reaches it only as text, and in pieces. */
async function giveCatalog(page: Page, text: string): Promise<void> {
  for (let at = 0; at < text.length; at += PIECE) {
    await page.evaluate(
      (piece) => {
        const received = globalThis as unknown as { catalogText?: string };
        received.catalogText = (received.catalogText ?? '') + piece;
      },
      text.slice(at, at + PIECE),
    );
  }
  await page.evaluate(() => {
    const { catalogText, harnessPush } = globalThis as unknown as Receiving;
    harnessPush('onSnapshot', JSON.parse(catalogText));
  });
}
type Receiving = { catalogText: string; harnessPush(name: string, value: unknown): void };

/** Runs in the page: the times of every text, round by round. */
function timeKeys({ typed, rounds, pause }: { typed: string[]; rounds: number; pause: number }): number[][] {
  const box = document.getElementById('q') as HTMLInputElement;
  const later = globalThis.setTimeout;
  // The pause itself is no work: what follows it is done at once.
  globalThis.setTimeout = ((step: () => void, ms?: number) => {
    if (ms !== pause) return later(step, ms);
    step();
    return 0;
  }) as typeof globalThis.setTimeout;
  const spent = typed.map((): number[] => []);
  for (let round = 0; round < rounds; round++) {
    typed.forEach((text, i) => {
      box.value = text;
      const start = performance.now();
      box.dispatchEvent(new Event('input', { bubbles: true }));
      document.getElementById('center')!.getBoundingClientRect();
      spent[i]!.push(performance.now() - start);
    });
  }
  globalThis.setTimeout = later;
  return spent;
}

function middle(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
