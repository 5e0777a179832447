// How long the home view takes to appear in the real page, for a listener with a full history.
import { demoCatalog, openPage } from '../frame/harness.ts';

const OPENINGS = 5;
const PLAYS = 500;

export type Measured = { what: string; value: number; limit: number; unit: string };

/** Milliseconds from the click to the finished layout: just after a new catalog, and on later openings. */
export async function measureHome(tracks: number): Promise<Measured[]> {
  const snapshot = demoCatalog(tracks, Date.now());
  const player = await openPage({ snapshot, store: listening(snapshot.tracks.map((track) => track.id)) });
  try {
    // Another view takes the new catalog, so that nothing of home is ready yet.
    await player.page.click('[data-open="playlists"]');
    await player.push('onSnapshot', { ...snapshot, hash: 'newer' });
    const [first, ...later] = await player.page.evaluate((times) => {
      const button = document.getElementById('btn-home')!;
      return Array.from({ length: times }, () => {
        const start = performance.now();
        button.click();
        document.getElementById('center')!.getBoundingClientRect();
        return performance.now() - start;
      });
    }, OPENINGS + 1);
    const usual = later.sort((a, b) => a - b)[Math.floor(later.length / 2)]!;
    const limit = tracks > 20_000 ? 500 : 100;
    return [
      { what: `home, first time with ${tracks} tracks`, value: Math.round(first!), limit, unit: 'ms' },
      { what: `home, ${tracks} tracks`, value: Math.round(usual), limit, unit: 'ms' },
    ];
  } finally {
    await player.close();
  }
}

/** Every seventh song of the catalog, one an hour. */
function listening(ids: readonly number[]) {
  const heard = ids.filter((_, i) => i % 7 === 0).slice(0, PLAYS);
  const now = Date.now();
  return {
    history: heard.map((id, i) => ({ id, at: now - i * 3_600_000, ctx: 'album', sec: 31 })),
    likes: heard.filter((_, i) => i % 5 === 0),
  };
}
