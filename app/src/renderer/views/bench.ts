// How long a keystroke in the search box takes in the real page, from the pause in typing to the finished layout.
import { demoCatalog, openPage } from '../frame/harness.ts';
import type { Measured } from '../intro/bench.ts';

/** What listeners type, letter by letter: common and rare words, two words, another script, nothing that exists. */
const TYPED = ['h', 'ha', 'han', 'hana', 'the', 'the sea', 'rain', 'rain li', 'バス', '밤', 'qzx', 'the qzx'];
const TIMES = 5;
const PAUSE = 120;

/** Milliseconds of a usual keystroke and of the slowest one. */
export async function measureSearch(tracks: number): Promise<Measured[]> {
  const player = await openPage({ snapshot: demoCatalog(tracks, Date.now()) });
  try {
    await player.page.click('#q');
    const spent = await player.page.evaluate(
      ([typed, times, pause]) => {
        const box = document.getElementById('q') as HTMLInputElement;
        const later = globalThis.setTimeout;
        // The pause itself is no work: what follows it is done at once.
        const atOnce = (step: () => void, ms?: number) => (ms === pause ? (step(), 0) : later(step, ms));
        globalThis.setTimeout = atOnce as typeof globalThis.setTimeout;
        const press = (text: string) => {
          box.value = text;
          const start = performance.now();
          box.dispatchEvent(new Event('input', { bubbles: true }));
          document.getElementById('center')!.getBoundingClientRect();
          return performance.now() - start;
        };
        const rounds = Array.from({ length: times }, () => typed.map(press));
        return typed.map((_, i) => rounds.map((round) => round[i]!).sort((a, b) => a - b)[Math.floor(times / 2)]!);
      },
      [TYPED, TIMES, PAUSE] as const,
    );
    const sorted = [...spent].sort((a, b) => a - b);
    const limit = tracks > 20_000 ? 16 : 5;
    const row = (what: string, value: number): Measured => ({
      what,
      value: Math.round(value * 10) / 10,
      limit,
      unit: 'ms',
    });
    if (process.env.DETAIL) console.log(TYPED.map((w, i) => `${w}: ${spent[i]!.toFixed(1)}`).join('  '));
    return [
      row(`search, a usual keystroke with ${tracks} tracks`, sorted[Math.floor(sorted.length / 2)]!),
      row(`search, the slowest keystroke with ${tracks} tracks`, sorted.at(-1)!),
    ];
  } finally {
    await player.close();
  }
}
