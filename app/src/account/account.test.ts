/*
 * Runs the player against a local service and follows plays, likes and logins from the page to the
 * requests that arrive there. Both tests share one service, one player and one data folder, so
 * their order counts: the first ends signed out, where the second begins, and its member stays in
 * the service's list. Code given to `evaluate` runs in the page and leaves results in
 * `window.told` and `window.answer`, while requests, windows and stored files are watched from
 * outside.
 */
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { newFolder, startSender, stored } from '../testing/program.ts';

declare const tvr: Bridge;
declare const window: { told: unknown[]; answer: unknown };

const PATIENT = { timeout: 60_000, interval: 50 };
const BATCH = 'POST /api/v1/plays/batch';

let service: Service;
let dataDir: string;
let player: Player;

beforeAll(async () => {
  service = await startService();
  dataDir = newFolder();
  player = await startPlayer({ dataDir, env: { TVR_BASE: service.url } });
  await startSender(player);
  await service.until(BATCH);
});
afterAll(async () => {
  await player?.kill();
  await service?.close();
  rmSync(dataDir, { recursive: true, force: true });
});

const opened = async () =>
  (await player.records()).flatMap((entry) => (entry.kind === 'open-external' ? [entry.url] : []));
/** Begins to sign in and gives the id of the window that opens for it. */
async function openSignIn() {
  await player.page.evaluate(() => {
    // Cleared first, or `answer` would return at once with the member of the sign-in before. The
    // login isn't awaited, because its promise stays open while the window waits for input.
    window.answer = undefined;
    void tvr.account.login('en').then((answer) => {
      window.answer = answer;
    });
  });
  return signInWindow();
}
const signInWindow = () =>
  vi.waitFor(async () => {
    const signIn = (await player.windows()).find((one) => one.url.includes('/login'));
    expect(signIn).toBeDefined();
    return signIn!.id;
  }, PATIENT);
const answer = () =>
  player.page.waitFor(() => window.answer) as Promise<{ member: { email: string; likes: number[] } }>;

test('signing in by browser', async () => {
  await player.page.evaluate(() => {
    window.told = [];
    tvr.account.onBrowser((on) => window.told.push(on));
    tvr.account.onChange((member) => window.told.push(member));
    return tvr.queuePlay({ track_id: 7, played_seconds: 31, source: 'album' });
  });
  const before = service.calls(BATCH).length;
  const { page } = player;
  await page.click('[data-act=acct-login]');
  const signIn = await signInWindow();
  // `before` is the index of the first batch after the count: with one earlier call it is `[1]`.
  // So the play queued while signed out has arrived before anybody is signed in.
  expect(service.calls(BATCH)[before]!.json).toMatchObject({ plays: [{ track_id: 7 }] });
  await player.pageOf(signIn).click('a[href^="/auth/google"]');
  const [address] = await vi.waitFor(async () => {
    expect(await opened()).toHaveLength(1);
    return opened();
  }, PATIENT);
  expect(address).toMatch(new RegExp(`^${service.url}/pc-link/[0-9a-f]{64}$`));
  expect(await player.windows()).toHaveLength(1);
  await page.waitFor('dialog');
  expect(await page.evaluate(() => document.querySelector('dialog')!.textContent)).toContain(
    'Continue in your browser',
  );
  service.addMember({ email: 'ann@example.com', name: 'Ann' });
  service.confirmLink(address!.split('/').at(-1)!, 'ann@example.com');
  await page.waitFor('[data-act=acct-menu][title=Ann]');
  await page.waitFor(() => !document.querySelector('dialog'));

  const batch = await vi.waitFor(() => {
    // Batches from before the login lack this cookie and are passed over. One that has it must not
    // name a session in its body as well.
    const last = service.calls(BATCH).findLast((call) => call.headers['cookie']?.includes('tvr_sess='));
    expect(last).toBeDefined();
    return last!;
  }, PATIENT);
  expect(batch.json).not.toHaveProperty('session');
  const told = JSON.stringify(await page.evaluate(async () => [window.told, await tvr.account.me()]));
  expect(told).toContain('Ann');
  expect(told).not.toMatch(/csrf|gb_pass/);

  // The service has ended the login: the next call in the member's name signs the page out.
  service.signOut('ann@example.com');
  await player.page.evaluate((url) => tvr.account.openWeb(url), `${service.url}/account`);
  expect(await page.evaluate(() => window.told.at(-1))).toBeNull();
  await page.waitFor('[data-act=acct-login]');
  expect((await opened()).at(-1)).toBe(`${service.url}/account`);
  expect(await player.page.evaluate(() => tvr.account.me())).toEqual({ member: null });
});

/** Signs in on the service's own page, where a new address makes a new member, and leaves the window to the program. */
async function signIn(email: string) {
  const { page, window } = await openSignIn().then((id) => ({ page: player.pageOf(id), window: id }));
  await page.type('[name=email]', email);
  await page.type('[name=password]', 'abc123');
  await page.click('button');
  return window;
}
const hear = (track_id: number) =>
  player.page.evaluate(async (track_id) => {
    await tvr.queuePlay({ track_id, played_seconds: 31, source: 'album' });
    await tvr.queueLike(track_id, true);
    return tvr.sendNow();
  }, track_id);
const signOut = () => player.page.evaluate(() => tvr.account.logout());
/**
 * Reads the outbox from the disk, so it ends only when the program has also stored that no plays
 * are left.
 */
const isSent = () =>
  vi.waitFor(() => expect(stored(dataDir, 'outbox.json')).toMatchObject({ plays: [], likes: {} }), PATIENT);

test('two members in turns; one never reaches the service, the other never hears its answers', async () => {
  const secrets = new Set<string>();
  const turns = [
    { email: 'mia@example.com', first: 11, second: 12, trouble: { cut: true } },
    { email: 'ben@example.com', first: 21, second: 22, trouble: { lose: true } },
  ];
  // Nobody is signed in here, so song 1 must be missing from both members' lists at the end, as
  // must 13 and 23, heard after each sign-out.
  expect(await hear(1)).toMatchObject({ ok: true, counted: 1 });
  for (const { email, first, second, trouble } of turns) {
    const asked = service.calls('GET /api/v1/me').length;
    service.answer('GET /api/v1/me', { ...trouble, times: 1 });
    const window = await signIn(email);
    // The window is closed only after the program has asked who signed in, so that the single
    // trouble falls on that question and the login has to get over it.
    await vi.waitFor(() => expect(service.calls('GET /api/v1/me').length).toBeGreaterThan(asked), PATIENT);
    await player.closeAsUser(window);
    expect(await answer()).toMatchObject({ member: { email } });
    expect(await hear(first)).toMatchObject({ ok: true, counted: 1 });
    const mend = [service.answer('/api/*', trouble), service.answer('/logout', trouble)];
    expect(await hear(second)).toMatchObject({ ok: false });
    // With the service in trouble, the likes must come from what the program keeps itself: in the
    // first turn 11 was sent and 12 was not, yet both are shown.
    expect(await player.page.evaluate(() => tvr.account.me())).toMatchObject({
      offline: true,
      member: { likes: [first, second] },
    });
    // Signs out while the second song is still unconfirmed. That song must later reach the member
    // who heard it, and the one heard next must not.
    await signOut();
    await hear(second + 1);
    for (const undo of mend) undo();
    await player.page.evaluate(() => tvr.sendNow());
    await isSent();
  }
  for (const { email, first, second } of turns) {
    await signIn(email);
    expect(await answer()).toMatchObject({ member: { likes: [first, second] } });
    await isSent();
    await signOut();
  }
  // Arrays are compared whole, so a foreign or doubled song fails: 22 is sent again after its
  // answer was lost and must still be there once. The slice skips the member of the first test.
  expect(service.members.slice(-2)).toMatchObject([
    { likes: [11, 12], heard: [11, 12] },
    { likes: [21, 22], heard: [21, 22] },
  ]);

  for (const call of service.requests) {
    const { session } = (call.json ?? {}) as { session?: string };
    const login = /tvr_sess=([^;]+)/.exec(call.headers['cookie'] ?? '')?.[1];
    const form = call.headers['x-csrf-token'] ?? new URLSearchParams(call.body).get('csrf');
    for (const secret of [session, login, form]) if (secret) secrets.add(secret);
  }
  // Keeps the search below from passing merely because hardly anything was collected.
  expect(secrets.size).toBeGreaterThan(5);
  // Takes logs whatever their mode, and other files if group or others have any right to them:
  // 0o644 & 0o077 leaves 0o044 and is searched, 0o600 leaves 0 and is not. A vanished file counts
  // as 0.
  const readable = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    // A file that is just being written may have its other name by now.
    .filter((path) => path.endsWith('.log') || (statSync(path, { throwIfNoEntry: false })?.mode ?? 0) & 0o077);
  // Latin-1 turns each byte into one character, so binary files can be searched for ASCII text
  // too.
  const texts = [...readable.map((path) => readFileSync(path, 'latin1')), ...player.output, ...player.console].join();
  expect([...secrets].filter((secret) => texts.includes(secret))).toEqual([]);
});
