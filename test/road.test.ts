// A song's whole way: from the artist's upload to a listener's play, and back to the service as a number.

import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Bridge } from '../app/src/bridge/table.ts';
import { listen, newFolder, stored } from '../app/src/testing/program.ts';
import { tone } from '../local/mp3.ts';
import type { Service } from '../local/service/index.ts';
import type { Client, Site } from '../local/site/index.ts';
import { readySite } from '../local/site/ready.ts';
import { addSong } from '../local/site/seed.ts';
import { openTab } from '../local/tabs.ts';
import { type Player, startPlayer } from '../shell/driver.ts';

/**
 * Takes one song through a local service, an artist's site and the real player, and checks what
 * each of them holds on the way. The player is started twice on the same data folder: before the
 * song exists, and again to find it in the newer catalog. The steps build on each other, so their
 * order is fixed. `tvr` exists in the player's page alone and is used only inside a function
 * evaluated there.
 */
declare const tvr: Bridge;

vi.setConfig({ testTimeout: 240_000, hookTimeout: 120_000 });

const TITLE = 'Paper Boats at Noon';
/**
 * Used for the sound and for the stated duration, so that the two agree. It must stay above the 33
 * that are listened to.
 */
const SECONDS = 40;

const sound = tone(SECONDS, (time) => 0.2 * Math.sin(2 * Math.PI * 220 * time));
const dataDir = newFolder();
let service: Service;
let close: () => Promise<unknown>;
let site: Site;
let artist: Client;
let player: Player | undefined;

beforeAll(async () => {
  ({ service, site, artist, close } = await readySite());
});

afterAll(async () => {
  // Either may be unset if the setup failed, and the folder should be removed even then.
  await player?.kill();
  await close?.();
  rmSync(dataDir, { recursive: true, force: true });
});

test('a new song is published, heard in the player and on the site, and counted once', async () => {
  player = await openPlayer();
  await player.page.waitFor('#center h1');
  await player.page.type('#q', TITLE);
  // Shows that the title is unknown before the upload, so a later hit can only be the new song.
  await player.page.waitFor('#center .empty');

  // Counted before the upload, so that an earlier ping isn't taken for this one: after two, the
  // test waits for the third.
  const pings = service.calls('POST /api/v1/ping').length;
  const id = await addSong(artist, { title: TITLE, duration: SECONDS, genres: ['folk'] }, sound);
  await service.until('POST /api/v1/ping', pings + 1);
  await service.gathered();
  const track = service.snapshot().tracks.find(({ t }) => t === TITLE)!;
  expect(track.u).toBe(`${site.url}/a/${id}`);

  // A start shows the stored catalog and looks for a newer one, which then takes its place.
  await player.closeAsUser();
  // Both starts use the same folder, so the first process must have ended.
  await player.exited;
  player = await openPlayer();
  const { page } = player;
  await page.waitFor('#center h1');
  await page.type('#q', TITLE);
  const row = `#center .trow[data-id="${track.id}"]`;
  await page.waitFor(row, { timeout: 60_000 });

  await page.click(`${row} .pic`);
  await page.waitFor(`#np-like`);
  await page.click('#np-like');
  await listen(page, 33);
  // The play has to be in the stored outbox before `sendNow()` can count it.
  await vi.waitUntil(() => stored(dataDir, 'outbox.json').plays.length > 0, { timeout: 60_000 });
  expect(await page.evaluate(() => tvr.sendNow())).toMatchObject({ ok: true, counted: 1 });
  await player.closeAsUser();
  await player.exited;

  const sent = service
    .calls('POST /api/v1/plays/batch')
    .map(({ json }) => json as { plays: object[]; likes: object[] });
  // The batches are joined first, so a play sent twice in separate calls would show.
  expect(sent.flatMap(({ plays }) => plays)).toEqual([expect.objectContaining({ track_id: track.id })]);
  expect(sent.flatMap(({ likes }) => likes)).toEqual([{ track_id: track.id, liked: true }]);
  service.publish();
  expect(service.snapshot().tracks.find((one) => one.id === track.id)).toMatchObject({ lk: 1 });

  await listenOnSite(id);
});

const openPlayer = () => startPlayer({ dataDir, env: { TVR_BASE: service.url } });

/** A visitor opens the artist's page and presses the song. */
async function listenOnSite(id: string): Promise<void> {
  const page = await openTab();
  // Set up before the click, or a quick answer could be missed.
  const asked = page.waitForResponse((answer) => answer.url().includes(`/a/${id}`) && answer.ok());
  await page.goto(site.url);
  await page.click(`.tvr-track[data-id="${id}"] .tvr-track-title`);
  await asked;
  // A time from 0:02 to 0:09 means that the song really runs and wasn't just loaded.
  await page.waitForFunction(() => /0:0[2-9]/.test(document.getElementById('tvr-player')?.textContent ?? ''));
  expect(await page.textContent('#tvr-player')).toContain(TITLE);
}
