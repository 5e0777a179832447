/*
 * Runs the real player against a local service and a small web server that plays the games server.
 * Each round publishes another games address, loads several frames in the page and reads from the
 * web server's own log which requests got through. A cancelled request never reaches that log, so
 * the list of paths is the proof.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startService } from '../../../local/service/index.ts';
import { listen } from '../../../local/service/loopback.ts';
import { startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { newFolder } from '../testing/program.ts';

/**
 * The bridge exists in the player's page, where the callback of `evaluate` runs; here it is just a
 * type.
 */
declare const tvr: Bridge;

test('a frame shows a game of the catalog’s games server and nothing else', async () => {
  const dataDir = newFolder();
  const [service, web] = await Promise.all([startService(), listen(0, () => ({ body: 'here' }))]);
  // TVR_GAMES_TEST lets a loopback address count as the games server. Without it, `gamesU` would
  // refuse the web server and every frame would be cancelled.
  const player = await startPlayer({ dataDir, env: { TVR_BASE: service.url, TVR_GAMES_TEST: '1' } });
  /** Shows each address in a frame, and gives the paths that were asked for. */
  const shown = async (u: string) => {
    service.publish({ games: { u } });
    // Emptied in place, so that each round sees its own requests alone.
    web.requests.length = 0;
    // The browser resolves the `..` before it asks, so the third path goes out as `/games/admin`.
    const paths = ['/games/play/tetra-1/', '/games/admin', '/games/play/../admin', '/play/tetra-1/'];
    await player.page.evaluate(
      async (addresses) => {
        // The guard reads the cached catalog at each request, so the new address has to arrive
        // before the first frame.
        await tvr.refresh();
        for (const src of addresses) {
          const frame = Object.assign(document.createElement('iframe'), { src });
          // Listens before the frame is attached, so the event can't be missed.
          const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
          document.body.append(frame);
          await loaded;
          frame.remove();
        }
      },
      paths.map((path) => web.url + path),
    );
    return web.requests.map(({ path }) => path).filter((path) => path !== '/favicon.ico');
  };
  try {
    expect(await shown(`${web.url}/games/`)).toEqual(['/games/play/tetra-1/']);
    // Without the closing slash the address is refused as a whole, and even the game's own path is
    // blocked.
    expect(await shown(`${web.url}/games`)).toEqual([]);
    expect(await shown('https://games.tavrin.com.example/')).toEqual([]);
  } finally {
    await player.kill();
    await Promise.all([service.close(), web.close()]);
    rmSync(dataDir, { recursive: true, force: true });
  }
});
