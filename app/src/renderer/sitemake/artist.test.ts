/// <reference types="node" />
// An artist's way in the running player: from no site to one with an address, to a second one, to a new version of both, and
// into their content and their admin screen.
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Cloudflare, startCloudflare } from '../../../../local/cloudflare/index.ts';
import { tone } from '../../../../local/mp3.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Loopback, listen } from '../../../../local/service/loopback.ts';
import { type Client, distFolder } from '../../../../local/site/index.ts';
import { addSong, expectOk, onSite } from '../../../../local/site/seed.ts';
import { type Player, startPlayer } from '../../../../shell/driver.ts';
import type { Bridge } from '../../bridge/table.ts';
import { ACCOUNT, newFolder, packed } from '../../sitemake/fixture.ts';

declare const tvr: Bridge;

vi.setConfig({ testTimeout: 300_000, hookTimeout: 120_000 });

const TOKEN = 'k'.repeat(40);
const ANN = { email: 'ann@example.com', password: 'secret1' };
const [OLD, NEW, LEAST] = ['3.68.0', '3.70.0', '3.69.0'];
const SCRIPT = `PUT /client/v4/accounts/${ACCOUNT}/workers/scripts/tvr-sites`;

const folder = newFolder();
const dataDir = join(folder, 'data');
let service: Service;
let cloudflare: Cloudflare;
let host: Loopback;
let player: Player;
let env: Record<string, string>;

beforeAll(async () => {
  service = await startService();
  cloudflare = await startCloudflare({ env: { TVR_API_BASE: service.api } });
  service.addMember({ ...ANN, handle: 'ann', name: 'Ann' });
  cpSync(join(distFolder(), 'src'), join(folder, 'src'), { recursive: true });
  siteOf(OLD, join(folder, 'site'));
  host = await listen(0, () => ({ body: archive }));
  env = {
    TVR_BASE: service.url,
    TVR_CF_API: cloudflare.api,
    TVR_CF_SITE_URL: cloudflare.deployed.url,
    TVR_CF_FAST: '1',
    TVR_SITE_PKG_PUB: release(NEW, 'public/new.txt', 'new'),
    TVR_SITE_PKG_PREFIX: `${host.url}/tvr-site-`,
  };
  await open();
});
afterAll(async () => {
  await player?.kill();
  await Promise.all([cloudflare?.close(), service?.close(), host?.close()]);
});

let archive: Buffer;
let announce: () => void;

/** Packs a version in which one file is another one, to be announced later, and answers the key that proves it. */
function release(version: string, file: string, content: string): string {
  const next = siteOf(version, join(folder, version));
  writeFileSync(join(next, file), content);
  const made = packed(next, newFolder(), 'http://127.0.0.1:1');
  archive = made.archive;
  const site_pkg = { ...made.pkg, url: `${host.url}/tvr-site-${version}.zip`, min: LEAST };
  announce = () => service.publish({ site_pkg });
  return made.pub;
}

/** The built site under another version. */
function siteOf(version: string, into: string): string {
  cpSync(join(distFolder(), 'site'), into, { recursive: true });
  const { version: own } = JSON.parse(readFileSync(join(into, 'site.json'), 'utf8'));
  for (const name of ['site.json', 'worker.js']) {
    const text = readFileSync(join(into, name), 'utf8');
    writeFileSync(join(into, name), text.replaceAll(`"${own}"`, `"${version}"`));
  }
  return into;
}

async function open() {
  player = await startPlayer({
    dataDir,
    env,
    doubles: { service: service.url },
    main: join(folder, 'src/main.shell.cjs'),
  });
  await player.page.waitFor('#menu [data-open=studio]');
}

async function restart() {
  await player.closeAsUser();
  await player.exited;
  await open();
}

const { page } = new Proxy({} as { page: Player['page'] }, {
  get: () => new Proxy({}, { get: (_, name) => player.page[name as keyof Player['page']] }),
});
const text = (selector: string) =>
  page.evaluate((selector) => document.querySelector<HTMLElement>(selector)?.textContent ?? '', selector);
const says = (selector: string, wanted: string | RegExp) =>
  vi.waitFor(async () => expect(await text(selector)).toMatch(wanted), { timeout: 150_000, interval: 30 });
async function write(selector: string, value: string) {
  await page.waitFor(selector);
  await page.evaluate((selector) => document.querySelector<HTMLInputElement>(selector)!.select(), selector);
  await page.type(selector, value);
}
const windowAt = (part: string) =>
  vi.waitFor(
    async () => {
      const found = (await player.windows()).find(({ url }) => url.includes(part));
      expect(found).toBeDefined();
      return found!;
    },
    { timeout: 30_000, interval: 50 },
  );

async function signIn() {
  await page.click('[data-act=acct-login]');
  const login = player.pageOf((await windowAt('/login')).id);
  await login.type('[name=email]', ANN.email);
  await login.type('[name=password]', ANN.password);
  await login.click('button');
  await page.waitFor('[data-act=acct-menu]', { timeout: 60_000 });
}

/** Whatever the player has written, in files and to its output, and what its page holds. */
async function written(): Promise<string> {
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
  const own = files.filter(({ parentPath }) => !parentPath.includes('sitepkg'));
  const texts = own.map((one) => readFileSync(join(one.parentPath, one.name), 'latin1'));
  const document = await page.evaluate(() => window.document.documentElement.outerHTML);
  return [...texts, ...player.output, ...player.console, document].join('\n');
}

const refresh = () =>
  page.evaluate(async () => {
    await tvr.refresh();
  });

test('the first site', async () => {
  await signIn();
  await page.click('#menu [data-open=studio]');
  await page.click('#center [data-open=sitemake]');
  await says('#center h1', 'Make my artist site');
  await write('#sm-token', TOKEN);
  await write('#sm-name', 'Wind Song');
  await says('#sm-h-st', '✓ wind-song.tavrin.com is free to use.');
  expect(service.calls('GET /api/v1/me/handle')).toHaveLength(1);
  await write('#sm-h', 'ann');
  await says('#sm-h-st', "This is already your personal channel's address. Please choose another one.");
  expect(await page.evaluate(() => document.querySelector<HTMLInputElement>('#sm-email')!.value)).toBe(ANN.email);
  await write('#sm-pw', ANN.password);
  await page.click('#sm-age');
  await page.click('[data-sm=make]');
  await says('#toast', 'Please choose an address you can use.');
  await write('#sm-h', 'wind-song');
  await page.click('[data-sm=make]');

  await page.waitFor('.making');
  expect(await page.evaluate(() => document.querySelectorAll('.making li').length)).toBe(9);
  await says('.made h2', 'Your site is ready!');
  expect(await text('.made .own-addr')).toMatch(/^wind-song\.tavrin\.comYour channel is open at this address\.$/);
  const { buckets, scripts } = cloudflare.space();
  const { versions, crons } = scripts.get('tvr-sites')!;
  expect([buckets, versions[0]!.vars, crons.length]).toMatchObject([
    ['tvr-sites'],
    { TVR_MULTI: '1', TVR_INSTALL: 'pc' },
    1,
  ]);
  const version = await fetch(`${cloudflare.deployed.url}/api/version`);
  expect(await version.json()).toEqual({ version: OLD, multi: true, via: 'pc' });
  const all = await written();
  for (const secret of [TOKEN, ANN.password, 'tvr_s=']) expect(all.includes(secret), secret).toBe(false);
  await page.click('#menu [data-open=studio]');
  await says('#center', 'Wind Song');
});

test('a second channel, for which a name and an address are enough', async () => {
  const asked = cloudflare.requests.length;
  await page.click('#center [data-open=sitemake]');
  await says('#center h1', 'New artist channel');
  await write('#smq-name', 'Café Blue');
  await says('#smq-h-st', '✓ cafe-blue.tavrin.com is free to use.');
  await write('#smq-h', 'a--b');
  await says('#smq-h-st', 'Use 3–30 lowercase letters');
  await write('#smq-h', 'wind-song');
  await says('#smq-h-st', 'Someone is already using this address. Please choose another one.');
  await write('#smq-h', 'cafe-blue');
  await page.click('#sm-age');
  await page.click('[data-sm=quick]');
  await says('.made h2', 'Your new channel is ready!');
  await page.click('#menu [data-open=studio]');
  await says('#center', /Café Blue[\s\S]*Wind Song/);
  expect(cloudflare.requests).toHaveLength(asked);
});

test('a channel shows and plays what its site has', async () => {
  const artist = await admin('wind-song');
  const sound = tone(240, (time) => 0.2 * Math.sin(440 * Math.PI * time));
  for (const title of ['First', 'Second']) await addSong(artist, { title, duration: 240 }, sound);
  await vi.waitFor(() => expect(service.snapshot().tracks).toHaveLength(2), { timeout: 30_000 });
  service.answer('POST /api/v1/ping', { status: 503 });
  await addSong(artist, { title: 'Third', duration: 240 }, sound);
  await restart();
  await page.click('#menu [data-open=studio]');
  await page.click('#center .set:last-child [data-open=chan]');
  await says('#center h1', 'Wind Song');
  await says('#center .meta', '3 songs · 0 albums');
  const rows = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('section:last-child .trow[data-id]')].map((row) => [
        row.querySelector('b')!.textContent,
        !!row.querySelector('[data-like]'),
      ]),
    );
  // The new catalog comes to the page a little later than to the program.
  await vi.waitFor(async () => {
    expect((await rows()).sort()).toEqual([
      ['First', true],
      ['Second', true],
      ['Third', false],
    ]);
  }, 20_000);

  const hear = async (title: string) => {
    await page.evaluate((title) => {
      const rows = [...document.querySelectorAll<HTMLElement>('section:last-child .trow[data-id]')];
      const audio = document.querySelector('audio')!;
      audio.defaultPlaybackRate = 4;
      rows
        .find((row) => row.querySelector('b')!.textContent === title)!
        .querySelector<HTMLElement>('.pic')!
        .click();
    }, title);
    await page.waitFor(() => document.querySelector('audio')!.currentTime > 40, { timeout: 120_000 });
  };
  await hear('Third');
  await hear('First');
  const box = () => JSON.parse(readFileSync(join(dataDir, 'outbox.json'), 'utf8')).plays;
  const first = service.snapshot().tracks.find(({ t }) => t === 'First')!;
  await vi.waitFor(() => expect(box()).toMatchObject([{ track_id: first.id, source: 'other' }]), { timeout: 60_000 });
  await page.click('#b-play');
});

test('the admin screen opens without a password, each channel in a window of its own', async () => {
  for (const name of ['Café Blue', 'Wind Song']) {
    await page.click('#menu [data-open=studio]');
    await page.evaluate((name) => {
      const row = [...document.querySelectorAll<HTMLElement>('.chan-row')].find((row) =>
        row.textContent.includes(name),
      );
      row!.querySelector<HTMLElement>('[data-chadmin]')!.click();
    }, name);
    await page.click('dialog [data-dlg=yes]');
    await vi.waitFor(async () => expect((await player.windows()).map(({ title }) => title)).toContain(name), {
      timeout: 30_000,
    });
  }
  const windows = (await player.windows()).slice(1);
  const names = () =>
    Promise.all(
      windows.map(({ id }) =>
        player.pageOf(id).evaluate(async () => {
          const answer = await fetch('/api/admin/state');
          return ((await answer.json()) as { site?: { name: string } }).site?.name;
        }),
      ),
    );
  await vi.waitFor(async () => expect(await names()).toEqual(['Café Blue', 'Wind Song']), { timeout: 30_000 });
  for (const { id } of windows) await player.closeAsUser(id);
});

test('a new version for both', async () => {
  const script = cloudflare.space().scripts.get('tvr-sites')!;
  script.versions[0]!.secrets['MINE'] = 'kept';
  announce();
  await restart();
  await says('dialog', `Now ${OLD} → new ${NEW}`);
  await says('dialog', 'Please update — this version is important.');
  await page.click('dialog [data-dlg=no]');

  // Asked once for each version; the list of channels still offers it.
  await restart();
  await page.click('#menu [data-open=studio]');
  await page.waitFor('.su-card [data-su=run]');
  await new Promise((resolve) => setTimeout(resolve, 2500));
  expect(await page.evaluate(() => document.querySelectorAll('dialog').length)).toBe(0);
  await page.evaluate(() => {
    const shown: string[] = [];
    Object.assign(window, { shown });
    new MutationObserver(() => {
      const step = document.querySelector('.su-step')?.textContent;
      if (step && step !== shown.at(-1)) shown.push(step);
    }).observe(document.body, { childList: true, subtree: true });
  });
  const before = cloudflare.requests.length;
  const uploaded = cloudflare.until(SCRIPT, cloudflare.calls(SCRIPT).length + 1);
  await page.click('.su-card [data-su=run]');
  await uploaded;
  cloudflare.troubles.opening = { status: 522, times: 2 };
  await says('dialog', `Your channel is now on ${NEW}.`);
  expect(await page.evaluate(() => (window as unknown as { shown: string[] }).shown.slice(0, -1))).toEqual([
    'Downloading the new version',
    'Checking the files',
    'Noting the current version',
    'Uploading site files',
    'Uploading the program',
    'Checking the new version',
    'Done',
  ]);
  const sent = cloudflare.requests.slice(before).filter(({ path }) => path.endsWith('/workers/assets/upload'));
  expect(sent.map(({ body }) => body.match(/; filename="/g)?.length)).toEqual([1]);
  const live = script.versions.find(({ id }) => id === script.deployments[0]!.versions[0]!.version_id)!;
  expect(live.secrets).toMatchObject({ MINE: 'kept' });
  const { json } = await (await admin('wind-song')).get('/api/admin/state');
  expect(json.tracks).toHaveLength(3);
  await page.click('dialog button');
  await says('.su-card', 'Up to date');
});

test('a version that does not answer is taken back, and said so only when it was', async () => {
  release('3.71.0', 'worker.js', 'export default { fetch: () => new Response("", { status: 500 }) };');
  announce();
  await refresh();
  for (const [refused, said] of [
    [true, "Can't reach your channel right now."],
    [false, 'we put the previous version back. Your channel works as before.'],
  ] as const) {
    cloudflare.troubles.rollbackRefused = refused;
    await page.evaluate((account) => {
      const button = Object.assign(document.createElement('button'), { id: 'again' });
      Object.assign(button.dataset, { su: 'run', acc: account });
      document.body.append(button);
      button.click();
      button.remove();
    }, ACCOUNT);
    await says('dialog', said);
    await page.click('dialog button');
  }
});

/** The artist at work on one of the channels. */
async function admin(name: string): Promise<Client> {
  const site = await cloudflare.deployed.site();
  const artist = site.client();
  expectOk(await artist.ask('POST', '/api/auth/login', ANN));
  const { sites } = expectOk(await artist.ask('GET', '/api/admin/multi')).json;
  const wanted = (sites as { name: string; url: string }[]).find(({ url }) => url.includes(name))!;
  return onSite(site, artist, wanted.name);
}
