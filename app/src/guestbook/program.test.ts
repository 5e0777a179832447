// Two members of one computer write into an artist's guestbook, in the real program and on a real site.
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { readySite } from '../../../local/site/ready.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { newFolder } from '../testing/program.ts';

declare const tvr: Bridge;

vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });

/** How the text of every pass begins: {"v":1 */
const PASS = 'eyJ2Ijox';
/**
 * Both tests share this folder and the one running player: the second starts with the first one's
 * member signed in and their message on the site.
 */
const dataDir = newFolder();
let world: Awaited<ReturnType<typeof readySite>>;
let player: Player;

beforeAll(async () => {
  world = await readySite({ songs: [{ title: 'Rain' }] });
  // The service must be up first, because its address goes into the player's environment.
  player = await startPlayer({ dataDir, env: { TVR_BASE: world.service.url } });
  await player.page.waitFor('#center h1');
});
afterAll(async () => {
  // If the start failed, either may be undefined. The player is ended before its data folder is
  // removed.
  await player?.kill();
  await world?.close();
  rmSync(dataDir, { recursive: true, force: true });
});

/**
 * The function runs inside the page and can't see variables from here, so the selector is passed
 * as an argument.
 */
const text = (selector: string) =>
  player.page.evaluate((query) => document.querySelector(query)?.textContent ?? '', selector);
const soon = (selector: string) => expect.poll(() => text(selector), { timeout: 60_000 });
/**
 * Asks the site as the artist, so it tells what was stored and not what the page shows. The newest
 * message comes first.
 */
const messages = async () => (await world.artist.get('/api/admin/gb')).json.posts;

async function signIn(email: string) {
  await player.page.click('#acct [data-act=acct-login]');
  // The login has a window of its own, which may take a while to appear; until then find gives
  // undefined and the wait goes on.
  const { id } = await vi.waitUntil(async () => (await player.windows()).find(({ url }) => url.includes('/login')), {
    timeout: 60_000,
  });
  const page = player.pageOf(id);
  await page.type('[name=email]', email);
  await page.type('[name=password]', 'abc123');
  await page.click('button');
  await player.page.waitFor('#acct .ava');
}

async function signOut() {
  await player.page.click('#acct .ava');
  await player.page.click('[data-act=acct-logout]');
  await player.page.waitFor('#acct [data-act=acct-login]');
}

async function write(message: string) {
  await player.page.type('#gb-draft', message);
  await player.page.click('[data-gb=send]');
  // The selector takes the first message in the list, so this also checks that the new one stands
  // on top.
  await soon('.gb-post .gb-text').toBe(message);
}

/** What the button at the newest message offers. */
async function menu(): Promise<string> {
  await player.page.click('.gb-post [data-gb=menu]');
  return text('.pop');
}

test('a message is written, changed, answered and deleted', async () => {
  const { page } = player;
  await page.click('.tile, .card');
  await page.evaluate(() => document.querySelector<HTMLElement>('#center [data-open=artist]')?.click());
  await page.click('[data-open=artistGb]');
  await soon('.gb').toContain('Log in to leave a message');
  await signIn('ben@example.com');

  // Each of these emoji is two UTF-16 units, so the string's length is 600. The counter must still
  // say 300, as characters are counted.
  const emoji = '🎧'.repeat(300);
  await page.type('#gb-draft', emoji);
  expect(await text('.gb-foot .num')).toBe('300 / 500');
  // 300 and 201 make 501, one more than allowed. The Backspace further down brings the draft to
  // exactly 500, which may be sent.
  await page.type(undefined, 'x'.repeat(201));
  expect(await page.evaluate(() => document.querySelector<HTMLButtonElement>('[data-gb=send]')!.disabled)).toBe(true);
  const site = world.site.url;
  // Calls the bridge directly, past the disabled button: post has to refuse the text itself, and
  // nothing may reach the site.
  const long = await page.evaluate((url, message) => tvr.gb.post(url, message, false), site, 'x'.repeat(501));
  expect([long, await messages()]).toEqual([{ ok: false, error: 'err.gb.text' }, []]);
  await page.press('Backspace');
  await page.click('[data-gb=send]');
  await soon('.gb-total').toBe('1 message');

  await page.click('#gb-secret');
  await write('hello');
  await soon('.gb-post .gb-by').toContain('Secret');
  expect(await menu()).toBe('EditDelete');
  await page.click('.pop [data-gb=edit]');
  await page.type(undefined, ' you');
  await page.click('[data-gb=save]');
  await soon('.gb-post .gb-by').toContain('Edited');
  const [first, second] = await messages();
  expect([first, second]).toMatchObject([
    { text: 'hello you', secret: true, name: 'ben' },
    { text: `${emoji}${'x'.repeat(200)}`, name: 'ben' },
  ]);

  // The artist replies without the page knowing, so its menu still offers Edit. Saving then has to
  // bring the reply into view, and the next menu has Delete alone, with the reason.
  await world.artist.ask('PUT', `/api/admin/gb/${first.id}/reply`, { text: 'Hi' });
  await menu();
  await page.click('.pop [data-gb=edit]');
  await page.type(undefined, '!');
  await page.click('[data-gb=save]');
  await soon('.gb-reply .gb-text').toBe('Hi');
  expect(await menu()).toBe("DeleteYou can't edit this message because the artist has replied.");
  await page.press('Escape');

  // The message is gone from the site before the member deletes it. To them that is still a
  // success: remove turns a 404 with err.not_found into one.
  await world.artist.ask('DELETE', `/api/admin/gb/${second.id}`);
  await page.click('.gb-post:last-child [data-gb=menu]');
  await page.click('.pop [data-gb=delete]');
  await page.click('[data-answer=yes]');
  await soon('#toast').toBe('Message deleted.');
  expect(await text('.gb ul')).not.toContain('🎧');
});

test('the next member writes in their own name, and nothing shows a pass', async () => {
  const { page } = player;
  await signOut();
  await soon('.gb-post.hidden').toContain('This is a secret message');
  // Signing out clears the passes, and with none left the file must go as well.
  expect(readdirSync(dataDir)).not.toContain('gbpass.bin');
  // The site's owner.
  await signIn('mia@example.com');
  await write('Thank you all');
  await page.click('[data-gbauthor]');
  await page.click('[data-gbas]:not([data-gbas=""])');
  await soon('.gb-as').toContain('Artist');
  await write('New songs soon');
  // Writing as the artist changes only the ar mark; the number stays that of the member who signed
  // in. The earlier member has one message left, as the other was deleted.
  expect((await messages()).map(({ m, ar }: { m: number; ar?: string }) => [m, !!ar])).toEqual([
    [memberNumber('mia'), true],
    [memberNumber('mia'), false],
    [memberNumber('ben'), false],
  ]);

  // The mask keeps the rights of group and others; 0 means that only the owner has access.
  expect(statSync(join(dataDir, 'gbpass.bin')).mode & 0o077).toBe(0);
  const site = world.site.url;
  const heard = await page.evaluate(
    async (url) => [
      document.documentElement.outerHTML,
      { ...localStorage },
      await Promise.all([tvr.gb.me(), tvr.gb.list(url, 1, true), tvr.gb.post(url, 'a.com', false), tvr.account.me()]),
      await Promise.all(((await tvr.gb.me()).artists ?? []).map((artist) => tvr.gb.artist(artist.site_id))),
    ],
    site,
  );
  // Proves that the page really answered with content. Otherwise the search below could pass on
  // empty results.
  expect(JSON.stringify(heard)).toContain('New songs soon');
  // Folders are listed too and can't be read as files, hence the filter. Read as latin1, each byte
  // is one character, so plain text is found even within binary files.
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'));
  const shown = [JSON.stringify(heard), ...files, ...player.output, ...player.console];
  expect(shown.filter((one) => one.includes(PASS))).toEqual([]);
});

const memberNumber = (name: string) => world.service.members.find((member) => member.name === name)?.id;
