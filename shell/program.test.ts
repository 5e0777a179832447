// How the program begins and ends: the order of its notices, its one instance, and what is left for the next run.
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Player } from './driver.ts';
import { fixture, inMain, lines } from './fixture/world.ts';

/**
 * Milliseconds, given to vi.waitFor in place of its default of one second.
 */
const PATIENT = 60_000;

let world: Awaited<ReturnType<typeof fixture>>;
/**
 * Looks up world at each call, because it is assigned only in beforeAll; taking world.start
 * directly here would fail while the module loads.
 */
const start: typeof world.start = (options) => world.start(options);

beforeAll(async () => {
  world = await fixture();
});
afterAll(async () => {
  await world.end();
});

test.concurrent('quitting: the notice first, then the windows, each of which may refuse, then the end', async () => {
  const player = await start();
  const quit = () => inMain(player, ({ app }) => app.quit());
  await inMain(player, ({ app, BrowserWindow }) => {
    let asked = 0;
    // The two counters outlive this call, so each refusal happens once. The first quit stops at
    // before-quit and no window is asked, the second gets as far as close, and the third passes
    // both.
    app.on('before-quit', (event) => {
      if (++asked === 1) event.preventDefault();
    });
    let tried = 0;
    BrowserWindow.getAllWindows()[0]!.on('close', (event) => {
      if (++tried === 1) event.preventDefault();
    });
  });
  // Empties the array in place, so that the notices from starting up don't count in the exact
  // comparisons below.
  player.output.length = 0;
  await quit();
  // What the program writes comes another way than its answers.
  await vi.waitFor(() => expect(lines(player)).toEqual(['before-quit']), PATIENT);
  await quit();
  await vi.waitFor(() => expect(lines(player)).toEqual(['before-quit', 'before-quit', 'close']), PATIENT);
  player.output.length = 0;
  // The process ends during this call, so its answer may never come; a rejection is swallowed and
  // the exit code decides.
  quit().catch(() => {});
  expect(await player.exited).toEqual({ code: 0, signal: null });
  expect(lines(player)).toEqual(['before-quit', 'close', 'closed', 'will-quit', 'quit']);
});

test.concurrent('a program that can show nothing says why and ends with an error', async () => {
  const player = await start({ env: { FIXTURE: join(import.meta.dirname, 'fixture'), CHROMIUM: '/nowhere/chromium' } });
  expect(await player.exited).toEqual({ code: 1, signal: null });
  expect(lines(player)).toContain("Chromium doesn't start: spawn /nowhere/chromium ENOENT");
});

test.concurrent('closing the last window tells the program, which may go on without one', async () => {
  const player = await start();
  await inMain(player, ({ app }) => {
    // With a listener the program doesn't quit by itself.
    app.on('window-all-closed', () => setTimeout(() => app.exit(3), 200));
  });
  player.output.length = 0;
  player.closeAsUser().catch(() => {});
  expect(await player.exited).toEqual({ code: 3, signal: null });
  // app.exit skips before-quit and will-quit, so only quit follows here. Code 3 tells this end
  // from an ordinary quit, which gives 0.
  expect(lines(player)).toEqual(['close', 'closed', 'window-all-closed', 'quit']);
});

test.concurrent('one folder through its runs: one instance at a time, and what pages stored is there again', async () => {
  const dataDir = world.newFolder();
  const player = await start({ dataDir });
  const second = await start({ dataDir, args: ['--again'] });
  expect(await second.exited).toEqual({ code: 0, signal: null });
  expect(lines(second)[0]).toBe('locked');
  await vi.waitFor(() => expect(lines(player)).toContain('second --again'), PATIENT);

  // Reads both kinds of storage: localStorage of the first window and the cookies of a persistent
  // partition. After storing '1' it gives ['1', 'a=1'].
  const stored = (player: Player) =>
    inMain(player, async ({ BrowserWindow, session }) => {
      const cookies = await session.fromPartition('persist:account').cookies.get({});
      const text = await BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript('localStorage.getItem("a")');
      return [text, ...cookies.map(({ name, value }) => `${name}=${value}`)];
    });
  const store = (player: Player, value: string) =>
    inMain(
      player,
      async ({ BrowserWindow, session }, value) => {
        // In seconds, not milliseconds. A cookie without an expiry date lasts only for the session
        // and wouldn't be there in the next run.
        const expirationDate = Date.now() / 1000 + 1000;
        const { cookies } = session.fromPartition('persist:account');
        await cookies.set({ url: 'http://127.0.0.1/', name: 'a', value, expirationDate });
        await BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(`localStorage.setItem('a', '${value}')`);
      },
      value,
    );
  // Started anew by itself: another process, which the driver goes on with.
  await store(player, '1');
  // Must be read before the relaunch, since player then stands for the new process.
  const before = player.pid;
  inMain(player, ({ app }) => {
    app.relaunch();
    app.exit(0);
  }).catch(() => {});
  await player.restarted();
  expect(player.pid).not.toBe(before);
  expect(await stored(player)).toEqual(['1', 'a=1']);

  // A Chromium that hardly gets on, on a busy computer, may finish its writing all the same.
  await store(player, '2');
  // A negative number makes process.kill signal the whole process group, so all of the newest
  // Chromium's processes in it freeze together. SIGTERM reaches the program while they are
  // stopped, and they go on after five seconds.
  const screen = -player.screens.at(-1)!;
  process.kill(screen, 'SIGSTOP');
  setTimeout(() => process.kill(screen, 'SIGCONT'), 5000);
  process.kill(player.pid, 'SIGTERM');
  // The folder allows one instance at a time, so the next start has to wait for this end.
  await player.exited;
  const next = await start({ dataDir });
  expect(await stored(next)).toEqual(['2', 'a=2']);

  // Killed: neither a lock nor Chromium stays behind.
  await store(next, '3');
  await next.kill();
  expect(await stored(await start({ dataDir }))).toEqual(['3', 'a=3']);
});
