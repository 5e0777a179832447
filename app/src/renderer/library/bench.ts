// What a listener pays for a large library: 5,000 liked songs and 300 playlists.
import { least, type Row, several, stopwatch } from '../../../../local/bench/measure.ts';
import { demoCatalog, openPage } from '../testing/harness.ts';
import { measureSearch } from '../views/bench.ts';

const LIKES = 5000;
const PLAYLISTS = 300;
const SONGS = 100;
const TIMES = 7;

export async function measureLibrary(tracks: number): Promise<Row[]> {
  const snapshot = demoCatalog(tracks, Date.now());
  const ids = snapshot.tracks.map(({ id }) => id);
  const likes = ids.slice(0, LIKES);
  // 7919 shares no factor with 5,000, so the likes get different times in a scattered order: 0,
  // 2919, 838 and so on. Sorting by time then has real work to do. Each playlist starts one song
  // after the one before, so neighbours overlap in 99 songs.
  const store = {
    likes,
    likeAt: Object.fromEntries(likes.map((id, i) => [id, (i * 7919) % LIKES])),
    mypl: Array.from({ length: PLAYLISTS }, (_, i) => ({
      id: i + 1,
      t: `List ${i}`,
      tr: ids.slice(i, i + SONGS),
      at: i,
    })),
  };
  const { page, close } = await openPage({ snapshot, store });
  try {
    const spent = await stopwatch(page);
    const rows: Row[] = [];
    const press = async (what: string, selector: string, back: string) => {
      // Reading the rectangle forces the browser to finish the layout, so that its cost falls
      // within the measured time.
      const click = (target: string) =>
        `document.querySelector('${target}').click(); document.body.getBoundingClientRect()`;
      const times = await several(TIMES, async () => {
        // Going back is not timed. It makes each measured press start from another view.
        await page.evaluate(click(back));
        return spent(click(selector));
      });
      // Keeps the least of the seven times. The limit is 100 ms, or 500 ms above 20,000 tracks.
      rows.push({
        what: `${what}, ${tracks} tracks`,
        value: least(times),
        limit: tracks > 20_000 ? 500 : 100,
        unit: 'ms',
      });
    };
    await press(`tab of ${LIKES} liked songs`, '[data-filter=liked]', '[data-filter=hist]');
    await press(`page of ${LIKES} liked songs`, '.item[data-open=liked]', '#btn-home');
    await press(`tab of ${PLAYLISTS} playlists`, '[data-filter=playlist]', '[data-filter=hist]');
    await press(`page of ${PLAYLISTS} playlists`, '[data-open=myhub]', '#btn-home');
    return [...rows, ...(await measureSearch(tracks, store, ', large library'))];
  } finally {
    // Runs after a failed measurement too, so no page stays open.
    await close();
  }
}
