// The outside world of the demo: the Tavrin service with a catalog, two artist sites with songs on them, and a Cloudflare
// account for new ones. The service and the two sites lie in one folder, so that the next start finds them as they were left.
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { account, type Cloudflare, startCloudflare } from '../cloudflare/index.ts';
import { doubles } from '../doubles.ts';
import { demoCatalog } from '../service/demo.ts';
import { type Service, startService } from '../service/index.ts';
import { type Site, startSite } from '../site/index.ts';
import { addSite, expectOk } from '../site/seed.ts';
import { fillSite } from './fill.ts';
import { juno } from './juno.ts';
import { solenne } from './solenne.ts';

const TRACKS = 900;
const ARTISTS = [solenne, juno];

export type Road = {
  service: Service;
  cloudflare: Cloudflare;
  site: Site;
  /** The two artists' sites. */
  sites: { name: string; url: string }[];
  keys: Keys;
  stop(): Promise<void>;
};
/** What opens the doors of the demo: the login of its artists and member, and a key to the Cloudflare account. */
export type Keys = { email: string; password: string; cloudflare: string };
/** Hears what is being done and how far it is. */
export type Progress = (what: string, done: number, all: number) => void;

/** Where the demo keeps its things unless TVR_DEMO names another folder. */
export function demoHome(): string {
  const { TVR_DEMO, XDG_CACHE_HOME, LOCALAPPDATA } = process.env;
  if (TVR_DEMO) return TVR_DEMO;
  const mac = process.platform === 'darwin' ? join(homedir(), 'Library/Caches') : undefined;
  const windows = process.platform === 'win32' ? LOCALAPPDATA : undefined;
  return join(windows || mac || XDG_CACHE_HOME || join(homedir(), '.cache'), 'tavrin-demo');
}

/** The service takes the port, the site the one behind it. Both remember addresses: another port, another folder. */
export async function openRoad(folder: string, port: number, music: string, progress: Progress): Promise<Road> {
  const stops: (() => Promise<void>)[] = [];
  const stop = async () => {
    for (const end of stops.splice(0).reverse()) await end();
  };
  try {
    const keys = keysOf(folder);
    const catalog = (url: string) => demoCatalog(url, TRACKS, music);
    const service = await startService({ port, data: join(folder, 'service'), audioDir: music, catalog });
    stops.push(service.close);
    const isMember = service.members.some(({ email }) => email === keys.email);
    if (!isMember) service.addMember({ ...keys, name: solenne.name });
    const env = { TVR_BASE: service.url, TVR_API_BASE: service.api, TVR_GB_BASE: `${service.url}/guestbook` };
    const { lead } = doubles({ service: service.url }, () => {});
    const one = account();
    const cloudflare = await startCloudflare({
      accounts: [one],
      tokens: { [keys.cloudflare]: { accounts: [one.id] } },
      env,
      lead,
      everyMinute: true,
    });
    stops.push(cloudflare.close);

    const filled = join(folder, 'filled.json');
    const isFilled = existsSync(filled);
    if (!isFilled) rmSync(join(folder, 'site'), { recursive: true, force: true });
    const site = await startSite({
      port: port + 1,
      data: join(folder, 'site'),
      env: { ...env, TVR_MULTI: '1', TVR_CF_API_BASE: cloudflare.api },
      lead,
      everyMinute: true,
    });
    stops.push(site.stop);
    if (!isFilled) {
      const sites = await makeSites(site, keys, music, progress);
      await service.gathered();
      writeFileSync(filled, JSON.stringify(sites));
    }
    forgetLost(service, site.url);
    const sites = JSON.parse(readFileSync(filled, 'utf8'));
    return { service, cloudflare, site, sites, keys, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

async function makeSites(site: Site, keys: Keys, music: string, progress: Progress): Promise<Road['sites']> {
  const artist = site.client();
  const { email, password, cloudflare: cf_token } = keys;
  expectOk(await artist.ask('POST', '/api/setup', { email, password, cf_token }));
  // The one that the set-up makes has a name by chance.
  const first = expectOk(await artist.ask('GET', '/api/admin/multi')).json.current;
  const all = ARTISTS.reduce((sum, { songs }) => sum + songs.length, 0);
  let done = 0;
  const sites: Road['sites'] = [];
  for (const one of ARTISTS) {
    const client = await addSite(site, artist, { title: one.name });
    const name = client.cookies.get('tvr_site')!;
    await fillSite(site, client, `s/${name}/`, one, music, () =>
      progress('Publishing the songs of the artist sites', ++done, all),
    );
    sites.push({ name: one.name, url: `${site.url}/s/${name}` });
  }
  expectOk(await artist.ask('POST', '/api/admin/multi/delete', { site: first, confirm: first }));
  return sites;
}

/** Sites that were made in the player were running on the Cloudflare account of that time, and ended with it. */
function forgetLost(service: Service, kept: string) {
  const isThere = ({ url }: { url: string }) => url.startsWith(`${kept}/`);
  const there = service.sites.filter(isThere);
  service.sites.splice(0, Number.POSITIVE_INFINITY, ...there);
  service.publish();
}

/** Renders and encodes what is missing, on all cores. `started` gets the process, to end it early. */
export function renderMusic(
  program: string,
  folder: string,
  progress: Progress,
  started: (child: ChildProcess) => void,
) {
  const child = spawn(process.execPath, [program, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  started(child);
  child.stdout.setEncoding('utf8').on('data', (lines: string) => {
    const [, done, all] = /(\d+)\/(\d+)\s*$/.exec(lines) ?? [];
    if (done) progress('Playing in the demo music, only this once', Number(done), Number(all));
  });
  return new Promise<void>((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error('The demo music could not be made; the lines above say why.'));
    });
  });
}

/** Made up at the first start and kept beside the sites. */
function keysOf(folder: string): Keys {
  const file = join(folder, 'keys.json');
  mkdirSync(folder, { recursive: true });
  // The service and the sites keep them, too.
  chmodSync(folder, 0o700);
  if (existsSync(file)) return JSON.parse(readFileSync(file, 'utf8'));
  const text = (bytes: number) => randomBytes(bytes).toString('hex');
  const keys = { email: 'solenne@example.com', password: text(4), cloudflare: text(20) };
  writeFileSync(file, JSON.stringify(keys), { mode: 0o600 });
  return keys;
}
