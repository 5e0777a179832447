/*
 * Starts real player processes and checks what each way of ending or hiding them does to running
 * work and queued plays. The build under test holds a job that a signal starts and ends and that
 * reports through `job.json`. Tests run side by side: each has its own data folder, and those that
 * change how the service behaves start one of their own. Once a program has ended, its files and
 * last records are what is left to check.
 */
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, type PlayerOptions, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { buildWithJob, lastRecords, logOf, newFolder, startSender, stored } from '../testing/program.ts';

declare const tvr: Bridge;

const PATIENT = 60_000;
const BATCH = '/api/v1/plays/batch';

let main: string;
let service: Service;
const folders: string[] = [];

beforeAll(async () => {
  service = await startService();
  main = await buildWithJob('quit');
});
afterAll(async () => {
  await service.close();
  for (const path of [...folders, main]) rmSync(path, { recursive: true, force: true });
});

/**
 * `options` can replace the platform, the build and the environment. Passing the `dataDir` of an
 * earlier player starts a second program on the same data; the folder is then listed twice, which
 * the forced removal tolerates.
 */
const start = ({ dataDir = newFolder(), ...options }: PlayerOptions = {}, { url } = service) => {
  folders.push(dataDir);
  return startPlayer({ platform: 'win32', main, env: { TVR_BASE: url }, ...options, dataDir });
};

const outbox = (player: Player) => stored(player.dataDir, 'outbox.json');
/**
 * The same signal begins and ends the job, so calls have to alternate; `step` only says which
 * state to wait for. Waiting matters, because the signal returns before the program has acted on
 * it.
 */
const work = (player: Player, step: 'begin' | 'end') => {
  process.kill(player.pid, 'SIGUSR2');
  return vi.waitFor((): { encoder: number } => {
    const job = stored(player.dataDir, 'job.json');
    expect(job.busy).toBe(step === 'begin');
    return job;
  }, PATIENT);
};
const play = (player: Player, id: number) =>
  player.page.evaluate((track_id) => tvr.queuePlay({ track_id, played_seconds: 31, source: 'album' }), id);
/**
 * A first send carries no plays and fetches the ticket. Plays go out only with one, so tests that
 * expect a last send need this first.
 */
const withTicket = async (player: Player) => {
  await startSender(player);
  await vi.waitFor(() => expect(outbox(player).session).toBeTruthy(), PATIENT);
  // A send that is still under way would take along what is played next.
  await player.page.evaluate(() => tvr.sendNow());
};
/**
 * Signal 0 delivers nothing and throws when there is no such process.
 */
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test.concurrent('a window closed during an upload stays in the tray until the upload ends', async () => {
  const player = await start();
  const shown = async () => (await player.windows()).map((window) => window.visible);
  const told = async (kind: string) => (await player.records()).filter((entry) => entry.kind === kind);

  await work(player, 'begin');
  await player.closeAsUser();
  // One window that isn't visible: hidden, not closed.
  expect(await shown()).toEqual([false]);
  expect((await told('tooltip')).at(-1)).toMatchObject({ text: 'Uploading songs… (4/12)' });
  expect((await player.trayItems()).at(-1)).toBe('Quit now (stops the current work)');
  expect(await told('balloon')).toMatchObject([
    { title: 'Tavrin Player', content: expect.stringMatching(/^Tavrin keeps working here/) },
  ]);

  // Started again before the end: the listener wants it back, so it stays.
  await (await start({ dataDir: player.dataDir })).exited;
  await vi.waitFor(async () => expect(await shown()).toEqual([true]), PATIENT);
  await work(player, 'end');
  // An answer from the page shows that the program is still running after the job has ended.
  await player.page.evaluate(() => tvr.info());
  expect((await player.trayItems()).at(-1)).toBe('Quit Tavrin Player');

  // Minimised when it was closed, and again after it came back: nobody may take its music away.
  await work(player, 'begin');
  await player.minimize();
  await player.closeAsUser();
  await player.clickTray();
  await player.minimize();
  await work(player, 'end');
  await player.page.evaluate(() => tvr.info());
  // The notice of closing is shown when the end of the work ends the program, so none may have
  // come yet.
  expect(await told('notification')).toEqual([]);
  await player.clickTray();

  // Sent to the tray by the listener: it stays as well, and explains itself only the first time.
  for (const _ of [1, 2]) {
    await work(player, 'begin');
    expect(await player.page.evaluate(() => tvr.toTray())).toBe(true);
    await work(player, 'end');
    await player.page.evaluate(() => tvr.info());
    await player.clickTray();
    expect(await shown()).toEqual([true]);
  }
  // Two closes during work made one balloon each, and the two trips to the tray by `toTray` made
  // one together.
  expect(await told('balloon')).toHaveLength(3);
  expect(await told('notification')).toEqual([]);

  // This time nobody brings the window back, so the end of the work ends the program.
  await work(player, 'begin');
  await player.closeAsUser();
  await work(player, 'end');
  expect(await player.exited).toMatchObject({ code: 0 });
  // The program is gone, so its records are read from the data folder.
  expect(lastRecords(player.dataDir).filter(({ kind }) => kind === 'notification')).toMatchObject([
    { title: 'Tavrin Player', body: 'Finished. Tavrin is closing.', silent: true },
  ]);
});

// A play is queued and a child process ignores everything: each way out sends the one and ends the other.
test.concurrent.each<[string, PlayerOptions, (player: Player) => Promise<unknown>]>([
  ['the last menu item', {}, (player) => player.clickTray('Quit Tavrin Player')],
  ['no tray icon to hide behind', { tray: false }, (player) => player.closeAsUser()],
  ['the system', { platform: 'linux' }, async (player) => process.kill(player.pid, 'SIGTERM')],
])('ended by %s', async (_name, options, quit) => {
  const player = await start(options);
  await withTicket(player);
  // One play is below the 30 that start a send, so queueing it sends nothing by itself.
  await play(player, 7);
  const { encoder } = await work(player, 'begin');
  await quit(player);
  expect(await player.exited).toMatchObject({ code: 0 });
  expect(isRunning(encoder)).toBe(false);
  // Plays leave the queue after the service has answered, so an empty list means that the last
  // batch got through.
  expect(outbox(player)).toMatchObject({ plays: [] });
});

test.concurrent('a service that hangs costs 5 seconds, and the plays go out with the next start', async () => {
  // A service of its own, since the hanging answer would hold up the tests that run alongside.
  const service = await startService();
  const player = await start({}, service);
  await withTicket(player);
  for (const id of [1, 2, 3]) await play(player, id);
  const mend = service.answer(BATCH, { hang: true });
  const began = performance.now();
  await player.clickTray('Quit Tavrin Player');
  // The window doesn't wait: it is gone while the program still runs.
  await vi.waitFor(async () => expect(await player.windows()).toEqual([]), PATIENT);
  expect(await player.exited).toMatchObject({ code: 0 });
  // Shows that the program did wait for the 5 seconds of the last send; the 100 ms below that are
  // tolerance.
  expect(performance.now() - began).toBeGreaterThan(4900);
  // Without an answer the plays stay in the file, where the next start finds them.
  expect(outbox(player).plays).toHaveLength(3);
  mend();

  const next = await start({ dataDir: player.dataDir }, service);
  await startSender(next);
  await vi.waitFor(() => expect(logOf(next.dataDir)).toContain('outbox sent 3 counted 3'), PATIENT);
  await next.kill();
  await service.close();
});

test.concurrent('on macOS a click in the dock brings the hidden window back', async () => {
  const player = await start({ platform: 'darwin' });
  await player.page.evaluate(() => tvr.toTray());
  await player.clickDock();
  expect(await player.windows()).toMatchObject([{ visible: true, focused: true }]);
  await player.kill();
});

test.concurrent('without a ticket the plays would not count, so nobody waits for them', async () => {
  const service = await startService();
  service.tickets = false;
  const player = await start({}, service);
  await startSender(player);
  // The first batch must have arrived before the count below is taken, or it could be mistaken for
  // one sent on closing.
  await service.until(BATCH);
  await play(player, 4);
  const before = service.calls(BATCH).length;
  await player.closeAsUser();
  expect(await player.exited).toMatchObject({ code: 0 });
  // The same number as before closing: no last send was tried, and the play stays in the file.
  expect(service.calls(BATCH)).toHaveLength(before);
  expect(outbox(player).plays).toHaveLength(1);
  await service.close();
});

test.concurrent('a restart waits for the work, and the new program finds the settings', async () => {
  const player = await start();
  const first = player.pid;
  await work(player, 'begin');
  // `relaunch` answers only once the work has ended, so waiting for it here would block the test
  // before it can end the job.
  await player.page.evaluate(async () => {
    await tvr.setSettings({ lang: 'ja' });
    tvr.relaunch();
  });
  await player.page.evaluate(() => tvr.info());
  // Still the first process, although the restart has been asked for: the job is running.
  expect(player.pid).toBe(first);
  // The program may be gone before it has answered.
  work(player, 'end').catch(() => {});
  await vi.waitFor(() => expect(player.pid).not.toBe(first), PATIENT);
  // The Japanese menu shows that the new process has read the language saved before the restart.
  await vi.waitFor(async () => expect((await player.trayItems())[0]).toBe('Tavrin Player を開く'), PATIENT);
  await player.kill();
});
