// How long the home view takes to appear in the real page, for a listener with a full history.
import { demoCatalog, type OpenPage, openPage } from '../frame/harness.ts';

const OPENINGS = 10;
const WARM_UP = 2000;
const PLAYS = 500;
/** Characters. */
const PART = 16_000_000;

export type Measured = { what: string; value: number; limit: number; unit: string };

/** Milliseconds from the click to the finished layout: on the first opening with a new catalog, and on later ones. */
export async function measureHome(tracks: number): Promise<Measured[]> {
  const snapshot = demoCatalog(tracks, Date.now());
  const store = listening(snapshot.tracks.map((track) => track.id));
  const player = await openPage({ snapshot: demoCatalog(WARM_UP, Date.now()), store });
  try {
    // Fonts and compiled code are there before anything is measured; what the page prepares for a catalog isn't.
    await openHome(player.page);
    await player.page.click('[data-open="playlists"]');
    await takeCatalog(player.page, JSON.stringify(snapshot));
    await player.page.requestGC();
    const [first, ...later] = await openHome(player.page);
    const usual = later.sort((a, b) => a - b)[Math.floor(later.length / 2)]!;
    const limit = tracks > 20_000 ? 500 : 100;
    return [
      { what: `home, first opening with ${tracks} tracks`, value: Math.round(first!), limit, unit: 'ms' },
      { what: `home, ${tracks} tracks`, value: Math.round(usual), limit, unit: 'ms' },
    ];
  } finally {
    await player.close();
  }
}

function openHome(page: OpenPage['page']): Promise<number[]> {
  return page.evaluate((times) => {
    const button = document.getElementById('btn-home')!;
    return Array.from({ length: times }, () => {
      const start = performance.now();
      button.click();
      document.getElementById('center')!.getBoundingClientRect();
      return performance.now() - start;
    });
  }, OPENINGS);
}

/** The way into the page carries a text faster than a record, and only so much of it at once. */
async function takeCatalog(page: OpenPage['page'], text: string): Promise<void> {
  for (let at = 0; at < text.length; at += PART) {
    await page.evaluate((more) => void (window.name += more), text.slice(at, at + PART));
  }
  await page.evaluate(() => {
    const { harnessPush } = globalThis as unknown as { harnessPush(name: string, value: unknown): void };
    harnessPush('onSnapshot', JSON.parse(window.name));
    window.name = '';
  });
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
