/*
 * Drives the update from the player's page, against a local service that announces version 9.1 and
 * serves its installer. The service lives for the whole file, while each test has its own temp
 * folder and must call `start`, because the cleanup kills the player and removes that folder. The
 * first test sets TVR_UPD_TEST, so the checked installer is only reported. The second lets the
 * player really spawn a shell script in the installer's place.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { logOf, newFolder } from '../testing/program.ts';
import type { UpdateProgress } from './bridge.ts';

declare const tvr: Bridge;

let service: Service;
let temp: string;
let player: Player;

beforeAll(async () => {
  service = await startService();
});
afterAll(() => service.close());
beforeEach(() => {
  temp = newFolder();
});
afterEach(async () => {
  await player.kill();
  rmSync(temp, { recursive: true });
});

const digest = (content: string | Buffer) => createHash('sha256').update(content).digest('hex');
/**
 * Must match the path that `installerOf` builds from the temp folder and the version, here 9.1.
 */
const installer = () => join(temp, 'Tavrin-update/Tavrin-Setup-9.1.exe');

async function start(win: { url: string; size?: number; sha256: string }, env: Record<string, string> = {}) {
  service.publish({ app: { win: { v: '9.1', ...win } } });
  player = await startPlayer({
    platform: 'win32',
    folders: { temp },
    dataDir: join(temp, 'data'),
    env: { TVR_BASE: service.url, ...env },
  });
  // The update takes the newest version from the cached catalog, so the snapshot is asked for
  // before a test uses `tvr.update`.
  await player.page.evaluate(() => tvr.snapshot());
}
const update = () => player.page.evaluate(() => tvr.update.start({ shortcuts: false, lang: 'de' }));

test('a download is checked before anything is started, and can be stopped', async () => {
  const content = Buffer.alloc(300_000, 'setup');
  await start(
    { url: `${service.url}/files/setup.exe`, size: content.length, sha256: digest(content) },
    { TVR_UPD_TEST: '1' },
  );
  expect(await player.page.evaluate(() => tvr.update.info())).toMatchObject({ newer: true, busy: false, store: false });

  // The hanging answer keeps the first start busy, so that the second one meets it and the cancel
  // has something to stop.
  let mend = service.answer('/files/setup.exe', { hang: true });
  const stopped = player.page.evaluate(async () => {
    const first = tvr.update.start({});
    const second = await tvr.update.start({});
    const { busy } = await tvr.update.info();
    await tvr.update.cancel();
    return [second, busy, await first];
  });
  expect(await stopped).toEqual([{ ok: false, err: 'running' }, true, { ok: false, err: 'cancel' }]);
  // Also before the download has begun.
  const early = player.page.evaluate(async () => (await Promise.all([tvr.update.start({}), tvr.update.cancel()]))[0]);
  // The cancel can come while the player still looks for an earlier installer. There is no
  // download to end then, and the flag that is checked after that look stops the update.
  expect(await early).toEqual({ ok: false, err: 'cancel' });
  mend();
  expect(existsSync(`${installer()}.part`)).toBe(false);

  // The first body has the right size but another digest, the second goes one byte over the
  // announced 300,000 and is cut off on the way, and the third ends too early.
  for (const body of [Buffer.alloc(300_000, 'other'), Buffer.alloc(300_001, 'setup'), 'short']) {
    mend = service.answer('/files/setup.exe', { body });
    expect(await update()).toEqual({ ok: false, err: 'down' });
    mend();
  }
  expect(existsSync(installer())).toBe(false);

  service.answer('/files/setup.exe', { body: content });
  const told = await player.page.evaluate(async () => {
    const told: UpdateProgress[] = [];
    tvr.update.onProgress((progress) => told.push(progress));
    return { answer: await tvr.update.start({ shortcuts: false, lang: 'de' }), told };
  });
  expect(told.answer).toEqual({
    ok: true,
    test: true,
    file: installer(),
    args: ['/UPDATE', '/SHORTCUTS=0', '/LANG=en'],
  });
  // Progress is told at most every 120 ms, so the number of earlier messages varies. The last
  // `down` is sent at the end of the answer regardless of that pause.
  expect(told.told.slice(-2)).toEqual([
    { phase: 'down', got: content.length, total: content.length },
    { phase: 'run' },
  ]);
  expect(readFileSync(installer())).toEqual(content);
});

test('the program quits for an installer that runs, and stays when the system refuses to run it', async () => {
  const script = `#!/bin/sh\necho "$@" > ${join(temp, 'started')}\n`;
  mkdirSync(join(temp, 'Tavrin-update'));
  // The digest matches, but without the execute bit the spawn fails with EACCES.
  writeFileSync(installer(), script, { mode: 0o600 });
  // It is there from an earlier try, so nobody is asked for it.
  await start({ url: 'https://tavrin.example/setup.exe', sha256: digest(script) });
  expect(await update()).toEqual({ ok: false, err: 'down' });
  expect(logOf(player.dataDir)).toContainEqual(expect.stringMatching(/^update fail .*EACCES/));
  expect(await player.page.evaluate(() => tvr.update.info())).toMatchObject({ busy: false });

  // Removed first, because `mode` only counts when the file is created; overwriting would keep
  // 0o600.
  rmSync(installer());
  writeFileSync(installer(), script, { mode: 0o700 });
  expect(await update()).toEqual({ ok: true });
  expect(await player.exited).toMatchObject({ code: 0 });
  // The installer runs detached and may write its file after the player has gone, hence the
  // polling.
  await expect.poll(() => readFileSync(join(temp, 'started'), 'utf8')).toBe('/UPDATE /SHORTCUTS=0 /LANG=en\n');
});
