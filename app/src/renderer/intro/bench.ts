// How long the home view takes to appear in the real page, for a listener with a full history.
import { least, type Row, several, stopwatch } from '../../../../local/bench/measure.ts';
import { demoCatalog, openPage } from '../testing/harness.ts';

const CATALOGS = 3;
const OPENINGS = 5;
const PLAYS = 500;

/** From the click to the finished layout: on the first opening after a new catalog has come, and on later ones. */
export async function measureHome(tracks: number): Promise<Row[]> {
  const snapshot = demoCatalog(tracks, Date.now());
  const player = await openPage({ snapshot, store: listening(snapshot.tracks.map((track) => track.id)) });
  const { page, push, close } = player;
  try {
    const spent = await stopwatch(page);
    const opening = () => spent(`(${openHome})()`);
    const first: number[] = [];
    const later: number[] = [];
    for (let i = 0; i < CATALOGS; i++) {
      await page.click('[data-open="playlists"]');
      await push('onSnapshot', snapshot);
      // Nobody is as quick as a script: what the page prepares between two clicks is done before the next one.
      await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
      await page.requestGC();
      first.push(await opening());
      later.push(...(await several(OPENINGS, opening)));
    }
    const row = (what: string, times: number[]) => ({
      what: `home, ${what} with ${tracks} tracks`,
      value: least(times),
      limit: tracks > 20_000 ? 500 : 100,
      unit: 'ms',
    });
    return [row('first opening', first), row('later openings', later)];
  } finally {
    await close();
  }
}

/** Runs in the page. */
function openHome(): void {
  document.getElementById('btn-home')!.click();
  document.getElementById('center')!.getBoundingClientRect();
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
