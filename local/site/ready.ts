// Sites that are ready to be used: with an artist who is logged in, and with songs.
import { type Cloudflare, startCloudflare } from '../cloudflare/index.ts';
import { type Service, startService } from '../service/index.ts';
import { WHOLE } from './front.ts';
import { type Client, type Site, type SiteOptions, startSite } from './index.ts';
import { addSong, artistOf, expectOk } from './seed.ts';

const ACCOUNT = { email: 'mia@example.com', password: 'abc123', cf_token: 'cf_token_of_mia_0123456789' };
const TOKEN = 'token-of-the-deployment-0123456789abcdef';

export type ReadyOptions = SiteOptions & {
  /** What is said about each song, in the order of their making. */
  songs?: object[];
};

export type ReadySite = {
  site: Site;
  artist: Client;
  /** The songs' ids. */
  songs: string[];
  close(): Promise<unknown>;
};

/** Set up as an artist does it, and known to a service that has already gathered its catalog. */
export async function readySite({
  songs = [],
  env,
  ...options
}: ReadyOptions = {}): Promise<ReadySite & { service: Service; cloudflare: Cloudflare }> {
  const [service, cloudflare] = await Promise.all([startService(), startCloudflare()]);
  const addresses = { TVR_API_BASE: service.api, TVR_CF_API_BASE: cloudflare.api };
  const site = await startSite({ ...options, env: { ...addresses, ...env } });
  const artist = site.client();
  expectOk(await artist.ask('POST', '/api/setup', ACCOUNT, { [WHOLE]: '1' }));
  const ids = await addSongs(artist, songs);
  await service.gathered();
  const close = () => Promise.all([site.stop(), service.close(), cloudflare.close()]);
  return { site, artist, songs: ids, service, cloudflare, close };
}

/** Nothing but the site: no service knows it, and the artist has the token of its settings in place of an account. */
export async function loneSite({ songs = [], env, ...options }: ReadyOptions = {}): Promise<ReadySite> {
  const site = await startSite({ ...options, env: { TVR_ADMIN_TOKEN: TOKEN, ...env } });
  const artist = artistOf(site, TOKEN);
  return { site, artist, songs: await addSongs(artist, songs), close: () => site.stop() };
}

async function addSongs(artist: Client, songs: object[]): Promise<string[]> {
  const ids: string[] = [];
  for (const song of songs) ids.push(await addSong(artist, song, undefined, '?defer=1'));
  if (songs.length > 0) expectOk(await artist.ask('POST', '/api/admin/commit', undefined, { [WHOLE]: '1' }));
  return ids;
}
