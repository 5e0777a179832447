/*
 * Drives the update dialog in a real page whose bridge answers from the test. A pushed snapshot
 * makes the page plan a look for a version, moving the clock makes that look fall due, and the
 * dialog's texts and the recorded bridge calls show what came of it. The tests share `stage`:
 * `open` fills it and `afterEach` closes it, so each test has to call `open` first.
 */
import { afterEach, expect, test } from 'vitest';
import type { UpdateInfo, UpdateStart } from '../../update/bridge.ts';
import { demoCatalog, type OpenPage, openPage, type PageOptions } from '../testing/harness.ts';

const MIB = 1_048_576;
const latest = { v: '1.13', url: '', size: 8.5 * MIB, sha256: '', notes: 'Faster.\nNicer.', at: null };
const news: UpdateInfo = { cur: '1.12', latest, newer: true, busy: false, work: '', store: false, mac: false };

let stage: OpenPage;
afterEach(() => stage.close());

const catalog = demoCatalog(200);
/**
 * `info` is a function, so a test can reassign its own variable and the next look gets the new
 * answer.
 */
async function open(info: () => UpdateInfo | null, bridge: PageOptions['bridge'] = {}, platform = 'win32') {
  stage = await openPage({
    snapshot: catalog,
    now: '2026-03-14T21:04:00',
    platform,
    bridge: { 'update.info': info, ...bridge },
  });
}
const pass = (ms: number) => stage.page.clock.runFor(ms);
const dialogs = () => stage.page.locator('.upd').count();
const says = () => stage.page.locator('.upd :is(h2, .ver, .notes, .upd-run p, .btn, .check)').allInnerTexts();
const opens = () => stage.page.waitForSelector('.upd');

test('a new version is offered once, when nothing else asks for attention', async () => {
  let info: UpdateInfo | null = null;
  const looked = () => stage.calls('update.info').length;
  await open(() => info);
  const { page } = stage;
  // This brings up another dialog, which makes `check` put off the offer by 4000 ms.
  await stage.push('account.onBrowser', true);
  info = news;
  const before = looked();
  await stage.push('onSnapshot', { ...catalog, hash: 'a2' });
  await pass(1200);
  await expect.poll(looked).toBeGreaterThan(before);
  // The second look still finds that dialog open. The version is not yet in `UPD.asked`, so the
  // offer is delayed and not lost.
  await pass(4000);
  await expect.poll(looked).toBeGreaterThan(before + 1);
  expect(await dialogs()).toBe(0);
  await page.click('.dlg-back .primary');
  await pass(4000);
  await opens();
  expect(await says()).toEqual([
    'Update available',
    '1.12\n1.13',
    "What's new\n\nFaster.\nNicer.",
    'Put a shortcut on the desktop',
    '',
    'Later',
    'Update · 8.5 MB',
  ]);
  // Its text can be selected up to beyond the edge.
  await page.hover('.upd .notes p');
  // The press begins inside the dialog and only its release falls outside, which must not count as
  // a press beside it.
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  expect(await dialogs()).toBe(1);
  await page.click('.upd .plain');

  const after = looked();
  await stage.push('onSnapshot', { ...catalog, hash: 'b' });
  await pass(1200);
  // Waiting for the look comes first: without it, zero dialogs could just mean that `check` had
  // not run yet.
  await expect.poll(looked).toBeGreaterThan(after);
  expect(await dialogs()).toBe(0);

  await page.click('#menu [data-open=settings]');
  const version = page.locator('.set:has(#ver-new)');
  expect(await version.innerText()).toContain('Current version 1.12\n\nLatest 1.13 — a new version is available');
  // `check` paints the settings before it stops at `newer`, so the line changes with no dialog.
  // From 100 MiB on, `mb` drops the decimals: 150 MB, but 8.5 MB.
  info = { ...news, latest: { ...latest, v: '1.12', size: 150 * MIB }, newer: false };
  await stage.push('onSnapshot', { ...catalog, hash: 'c' });
  await pass(1200);
  await expect.poll(() => version.innerText()).toContain("Latest 1.12 — you're up to date");
  await page.click('#b-upd');
  await opens();
  expect(await says()).toEqual(expect.arrayContaining(["You're up to date", '1.12', 'Install again · 150 MB']));
  await page.keyboard.press('Escape');
  await expect.poll(dialogs).toBe(0);

  info = { ...news, latest: null, newer: false, store: true };
  await stage.push('onSnapshot', { ...catalog, hash: 'd' });
  await pass(1200);
  await expect.poll(() => page.locator('#b-upd').isVisible()).toBe(false);
});

test('a download shows how far it is, can be cancelled and tried again, and ends with the installer', async () => {
  let end = (_answer: UpdateStart) => {};
  let info: UpdateInfo = { ...news, work: 'publish' };
  await open(() => info, {
    'update.start': () =>
      new Promise((resolve) => {
        // The download hangs until the test calls `end`, which belongs to the latest start.
        end = resolve;
      }),
    'update.cancel': () => end({ ok: false, err: 'cancel' }),
  });
  const { page } = stage;
  const [go, later, line] = ['.upd .primary', '.upd .plain', '.upd-run p'].map((one) => page.locator(one));
  await pass(1800);
  await opens();
  await go!.click();
  await expect.poll(() => page.locator('#toast').textContent()).toContain('Songs are still uploading');
  expect(stage.calls('update.start')).toEqual([]);

  // `run` asks again at each press, so the dialog already open gets past the upload check.
  info = news;
  await page.locator('.upd .box').uncheck();
  await go!.click();
  await expect.poll(() => line!.innerText()).toBe('Downloading the new version… 0%');
  // 5.3 / 8.5 is 62.35 percent, rounded down to 62.
  await stage.push('update.onProgress', { phase: 'down', got: 5.3 * MIB, total: 8.5 * MIB });
  expect(await line!.innerText()).toBe('Downloading the new version… 62% · 5.3 / 8.5 MB');
  // There is one way out of it.
  await page.keyboard.press('Escape');
  // Chromium can close a dialog on a repeated Escape even if its cancel event was prevented;
  // `updOpen` stops the keydown itself.
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  expect([await go!.isDisabled(), await later!.innerText()]).toEqual([true, 'Cancel']);
  await later!.click();
  await expect.poll(() => later!.innerText()).toBe('Later');
  expect(await line!.isVisible()).toBe(false);

  await go!.click();
  // `run` awaits `info` before it starts, so without this wait `end` would still settle the
  // cancelled download.
  await expect.poll(() => stage.calls('update.start')).toHaveLength(2);
  await stage.push('update.onProgress', { phase: 'run' });
  expect(await later!.isDisabled()).toBe(true);
  // A failure after the installer phase must free Later again, which `installing` had disabled.
  end({ ok: false, err: 'down' });
  await expect.poll(() => line!.innerText()).toContain("Couldn't download the new version.");
  expect([await go!.isEnabled(), await later!.isEnabled()]).toEqual([true, true]);

  await go!.click();
  await expect.poll(() => stage.calls('update.start')).toHaveLength(3);
  end({ ok: true });
  await expect.poll(() => line!.innerText()).toContain('Starting the installer');
  // The unticked box has outlived a cancel and a failure, as `run` only disables and enables it.
  expect(stage.calls('update.start').at(-1)).toEqual([{ shortcuts: false, lang: 'en' }]);
});

test('on macOS the browser downloads it', async () => {
  await open(() => ({ ...news, mac: true }), { 'update.start': () => ({ ok: true, opened: true }) }, 'darwin');
  await pass(1800);
  await opens();
  // Without the checkbox `run` finds no `.box` and sends `shortcuts` as true.
  expect(await stage.page.locator('.upd .check').count()).toBe(0);
  await stage.page.click('.upd .primary');
  await stage.page.waitForSelector('h2:text("Your download is on its way")');
  expect(await dialogs()).toBe(0);
});
