// `npm run pictures`: takes the README's pictures from the running programs, each with a song playing.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { startPlayer } from '../../shell/driver.ts';
import { launchBrowser } from '../browser.ts';
import { demoHome, openRoad, renderMusic } from '../demo/road.ts';

const PORT = 27_190;
const [WIDTH, HEIGHT] = [1440, 900];
/** What the listener has played before, the newest last. */
const HEARD = [
  'Harvest, Slowly',
  'Praça ao meio-dia',
  'Quicksilver',
  'La siesta larga',
  '終電まで',
  'Umbrella Weather',
];
const PLAYING = '밤의 수족관';

const { TVR_DIST: dist = 'dist' } = process.env;
const into = process.argv[2] ?? 'docs';
const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
/**
 * Lies outside `folder`, so the clean-up at the end leaves the songs in place.
 */
const music = join(demoHome(), 'music');
await renderMusic(
  join(dist, 'local/demo/music.mjs'),
  music,
  () => {},
  () => {},
);
const { service, site, stop } = await openRoad(folder, PORT, music, () => {});
try {
  await save('player', await playerPicture());
  await save('site', await sitePicture());
} finally {
  // Ends the programs that work in `folder` before it is deleted.
  await stop();
  rmSync(folder, { recursive: true, force: true });
}

async function playerPicture(): Promise<Uint8Array> {
  // The data folder is new in each run, so the player starts without an earlier history.
  const player = await startPlayer({
    dataDir: join(folder, 'player'),
    env: { TVR_BASE: service.url },
    displays: [{ x: 0, y: 0, width: 1920, height: 1040 }],
  });
  const { page } = player;
  try {
    await page.resize(WIDTH, HEIGHT);
    await page.waitFor('#center h1');
    // `PLAYING` comes last so that it is the song that is on when the picture is taken, with
    // `HEARD` played before it.
    for (const title of [...HEARD, PLAYING]) {
      // The field may still hold the title of the round before; emptied, it searches for one title
      // alone.
      await page.evaluate(() => {
        (document.getElementById('q') as HTMLInputElement).value = '';
      });
      await page.type('#q', title);
      await page.click('#center .trow[data-id] .pic');
      await page.waitFor(`#np-title`);
      // From the second round on, `#np-title` may be there already from the song before and the
      // wait above ends at once, so this pause gives each song its moment.
      await pause(700);
    }
    await page.click('#np-like');
    await page.click('#btn-home');
    await pause(4000);
    // Without `await`, the `finally` block would kill the player while the picture is still being
    // taken.
    return await page.screenshot();
  } finally {
    await player.kill();
  }
}

async function sitePicture(): Promise<Uint8Array> {
  const browser = await launchBrowser();
  try {
    const page = await browser.newPage({ viewport: { width: WIDTH, height: HEIGHT } });
    await page.goto(site.url, { waitUntil: 'networkidle' });
    await page.click('.tvr-track:nth-of-type(2) .tvr-track-title');
    await pause(4000);
    return await page.screenshot();
  } finally {
    await browser.close();
  }
}

async function save(name: string, picture: Uint8Array): Promise<void> {
  const file = join(into, `${name}.webp`);
  // sharp doesn't create folders, so `into` must exist before the run.
  await sharp(picture).webp({ quality: 86 }).toFile(file);
  console.log(file);
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
