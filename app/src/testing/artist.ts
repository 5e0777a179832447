// An artist with the player, and the world around them: the service, and a Cloudflare account on which their sites really
// run. The player brings along an old version of the site, and the service announces a newer one when a test says so.
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { startCloudflare } from '../../../local/cloudflare/index.ts';
import { startService } from '../../../local/service/index.ts';
import { listen } from '../../../local/service/loopback.ts';
import { type Client, distFolder } from '../../../local/site/index.ts';
import { expectOk, onSite } from '../../../local/site/seed.ts';
import { type Player, type PlayerOptions, startPlayer } from '../../../shell/driver.ts';
import { packed } from '../sitemake/fixture.ts';
import { newFolder } from './program.ts';

export const ANN = { email: 'ann@example.com', password: 'secret1' };
export const [OLD, NEW, LEAST] = ['3.68.0', '3.70.0', '3.69.0'];

/** Most of a site's weight, which none of these tests looks at. */
const HEAVY = /_app\/(fonts|lang-help)$/;
const PATIENT = { timeout: 60_000, interval: 30 };

export type Artist = Awaited<ReturnType<typeof artistAtWork>>;

export async function artistAtWork() {
  const folder = newFolder();
  const dataDir = join(folder, 'data');
  const service = await startService();
  const cloudflare = await startCloudflare({ env: { TVR_API_BASE: service.api } });
  service.addMember({ ...ANN, handle: 'ann', name: 'Ann' });
  cpSync(join(distFolder(), 'src'), join(folder, 'src'), { recursive: true });
  siteOf(OLD, join(folder, 'site'));

  let archive: Buffer;
  const host = await listen(0, () => ({ body: archive }));
  /** Packs a version in which one file is another one. Answers the key that proves it, and how it is announced. */
  function release(version: string, file: string, content: string) {
    const next = siteOf(version, join(folder, version));
    writeFileSync(join(next, file), content);
    const made = packed(next, newFolder(), 'http://127.0.0.1:1');
    archive = made.archive;
    const site_pkg = { ...made.pkg, url: `${host.url}/tvr-site-${version}.zip`, min: LEAST };
    return { pub: made.pub, announce: () => service.publish({ site_pkg }) };
  }
  const { pub, announce } = release(NEW, 'public/new.txt', 'new');

  let player: Player;
  const artist = {
    service,
    cloudflare,
    dataDir,
    release,
    /** Lets everybody know of the new version. */
    announce,
    get player() {
      return player;
    },
    get page() {
      return player.page;
    },

    async start(options: PlayerOptions = {}) {
      player = await startPlayer({
        dataDir,
        main: join(folder, 'src/main.shell.cjs'),
        doubles: { service: service.url },
        env: {
          TVR_BASE: service.url,
          TVR_CF_API: cloudflare.api,
          TVR_CF_SITE_URL: cloudflare.deployed.url,
          TVR_CF_FAST: '1',
          TVR_SITE_PKG_PUB: pub,
          TVR_SITE_PKG_PREFIX: `${host.url}/tvr-site-`,
        },
        ...options,
      });
      await player.page.waitFor('#menu [data-open=studio]', PATIENT);
    },
    async restart() {
      await player.closeAsUser();
      await player.exited;
      await artist.start();
    },

    async signIn() {
      await player.page.click('[data-act=acct-login]');
      const { id } = await artist.window(({ url }) => url.includes('/login'));
      const login = player.pageOf(id);
      await login.type('[name=email]', ANN.email);
      await login.type('[name=password]', ANN.password);
      await login.click('button');
      await player.page.waitFor('[data-act=acct-menu]', PATIENT);
    },
    /** Waits for a window of the player. */
    window: (isIt: (window: Awaited<ReturnType<Player['windows']>>[number]) => boolean) =>
      vi.waitUntil(async () => (await player.windows()).find(isIt), PATIENT),
    /** Waits until that place of the page says so. */
    says: (selector: string, wanted: string | RegExp) =>
      vi.waitFor(async () => {
        const text = await player.page.evaluate((at) => document.querySelector(at)?.textContent ?? '', selector);
        expect(text).toMatch(wanted);
      }, PATIENT),

    /** The artist at work on one of the channels, in a browser. */
    async admin(name: string): Promise<Client> {
      const site = await cloudflare.deployed.site();
      const client = site.client();
      expectOk(await client.ask('POST', '/api/auth/login', ANN));
      const { sites } = expectOk(await client.ask('GET', '/api/admin/multi')).json;
      const wanted = (sites as { name: string; url: string }[]).find(({ url }) => url.includes(name))!;
      return onSite(site, client, wanted.name);
    },

    /** Whatever the player has written, in files and to its output, and what its page holds. */
    async written(): Promise<string> {
      const files = readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter((one) => one.isFile());
      const own = files.filter(({ parentPath }) => !parentPath.includes('sitepkg'));
      const texts = own.map((one) => readFileSync(join(one.parentPath, one.name), 'latin1'));
      const page = await player.page.evaluate(() => document.documentElement.outerHTML);
      return [...texts, ...player.output, ...player.console, page].join('\n');
    },

    async close() {
      await player?.kill();
      await Promise.all([cloudflare.close(), service.close(), host.close()]);
    },
  };
  return artist;
}

/** The built site under another version. */
function siteOf(version: string, into: string): string {
  cpSync(join(distFolder(), 'site'), into, { recursive: true, filter: (path) => !HEAVY.test(path) });
  const { version: own } = JSON.parse(readFileSync(join(into, 'site.json'), 'utf8'));
  for (const name of ['site.json', 'worker.js']) {
    const text = readFileSync(join(into, name), 'utf8');
    writeFileSync(join(into, name), text.replaceAll(`"${own}"`, `"${version}"`));
  }
  return into;
}
