/*
 * Runs the player as a process of its own against a local service, with a new data folder for each
 * test. What a test checks is what crosses the borders: answers in the page, requests at the
 * service, and files in the folder. The folder outlives a restart within a test, which is how the
 * catalog test gets from a first download to an unchanged one.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { logOf, newFolder, startSender, stored } from '../testing/program.ts';

/**
 * Exists in the page, where the `evaluate` callbacks run; here it only gives them types.
 */
declare const tvr: Bridge;

const PATIENT = 60_000;

let service: Service;
let dataDir: string;
let player: Player;

/**
 * Takes the current `dataDir`, so a second call in one test finds what the first run left.
 */
const start = async () => {
  player = await startPlayer({ dataDir, env: { TVR_BASE: service.url } });
};
const snapshots = () => service.calls('/snap/catalog-v1.json.gz');

beforeEach(async () => {
  service = await startService();
  dataDir = newFolder();
});
afterEach(async () => {
  await player.kill();
  await service.close();
  rmSync(dataDir, { recursive: true, force: true });
});

test('a first start without a service, then with one, then an unchanged and a changed catalog', async () => {
  // Breaks off the catalog download until `mend` is called.
  const mend = service.answer('/snap/*', { cut: true });
  await start();
  expect(await player.page.evaluate(() => tvr.snapshot())).toEqual({ data: null, error: expect.any(String) });
  mend();
  const { data, ...answer } = await player.page.evaluate(() => tvr.snapshot());
  expect([answer, JSON.parse(Buffer.from(data!).toString())]).toEqual([{ fresh: true }, service.snapshot()]);
  expect(stored(dataDir, 'catalog-v1.json')).toEqual(service.snapshot());
  expect(stored(dataDir, 'catalog-meta.json')).toMatchObject({
    etag: expect.any(String),
    from: `${service.url}/snap/catalog-v1.json.gz`,
  });
  await player.closeAsUser();
  // The next start uses the same folder, so the first program has to be gone.
  await player.exited;

  // Taken before the restart, so that the slice below holds the new run's requests alone.
  const before = snapshots().length;
  await start();
  await vi.waitFor(
    () =>
      expect(
        snapshots()
          .slice(before)
          .map((call) => call.status),
      ).toEqual([304]),
    PATIENT,
  );
  // The 304 already settled it: the page gets the stored file, and the count shows that asking
  // caused no second request.
  expect(await player.page.evaluate(() => tvr.snapshot())).toMatchObject({ fresh: false });
  expect(snapshots()).toHaveLength(before + 1);

  service.publish({ poll: { snap: 30 } });
  // The page that asks for the refresh learns of the change from the answer, so `onSnapshot` stays
  // silent and `told` is empty. The new interval can be read right after it.
  const news = await player.page.evaluate(async () => {
    const told: string[] = [];
    tvr.onSnapshot((file) => told.push(new TextDecoder().decode(file)));
    const answer = await tvr.refresh();
    return { changed: answer.ok && answer.changed, pollSnap: tvr.settingsSync().pollSnap, told };
  });
  expect(news).toEqual({ changed: true, pollSnap: 30, told: [] });
});

test('a backlog without a ticket goes out in four batches', async () => {
  const hour = 3_600_000;
  const play = (age: number, n: number) => ({
    track_id: n + 1,
    played_seconds: 40,
    ended_at: Date.now() - age,
    source: 'album',
  });
  // The first play is 8 days old, past the 7 days that the outbox keeps, so 130 of the 131 remain.
  // With the two likes that makes the 132 in the log.
  const plays = [play(8 * 24 * hour, 999), ...[...Array(130).keys()].map((n) => play(hour, n))];
  writeFileSync(join(dataDir, 'outbox.json'), JSON.stringify({ plays, likes: { 5: true, 9: false } }));
  await start();
  await startSender(player);
  await vi.waitFor(() => expect(logOf(dataDir)).toContain('outbox sent 132 counted 130'), PATIENT);
  const batches = service
    .calls('/api/v1/plays/batch')
    .map(({ json }) => json as { session?: string; plays: { ago: number }[]; likes: [] });
  // Without a ticket the first batch carries just the likes. Its answer brings the ticket, and the
  // 130 plays follow as 60, 60 and 10.
  expect(batches.slice(0, 4).map((batch) => [batch.plays.length, batch.likes.length, 'session' in batch])).toEqual([
    [0, 2, false],
    [60, 0, true],
    [60, 0, true],
    [10, 0, true],
  ]);
  const ages = batches.flatMap((batch) => batch.plays.map(({ ago }) => ago));
  // An hour is 3600 seconds, and the upper limit leaves 100 for the start. The dropped play would
  // show up here with 691200.
  expect(Math.min(...ages)).toBeGreaterThanOrEqual(3600);
  expect(Math.max(...ages)).toBeLessThan(3700);
});
