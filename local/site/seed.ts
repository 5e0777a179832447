// Fills a running site the way an artist's programs do: through its own API.
import { WHOLE } from './front.ts';
import type { Answer, Client, Site } from './index.ts';

/** Bytes that pass as audio where nobody listens. */
export const SOUND = new Uint8Array(2048).fill(0x55);

/** The artist's requests on a site that runs with `TVR_ADMIN_TOKEN`, which stands in for a login. */
export function artistOf(site: Site, token: string): Client {
  return site.client({ headers: { authorization: `Bearer ${token}` } });
}

/** A song with audio. `query` `?defer=1` leaves the commit to the caller. */
export async function addSong(artist: Client, fields: object = {}, audio = SOUND, query = ''): Promise<string> {
  const song = { title: 'Song', genres: ['lofi'], duration: 180, ...fields };
  const { track } = expectOk(await artist.ask('POST', `/api/admin/tracks${query}`, song)).json;
  const type = { 'content-type': 'audio/mpeg' };
  expectOk(await artist.ask('PUT', `/api/admin/tracks/${track.id}/audio${query}`, audio, type));
  return track.id;
}

export async function addAlbum(artist: Client, track_ids: string[], fields: object = {}): Promise<string> {
  const album = { title: 'Album', track_ids, ...fields };
  return expectOk(await artist.ask('POST', '/api/admin/albums', album)).json.album.id;
}

export function expectOk(answer: Answer): Answer {
  if (answer.status >= 300) throw new Error(`${answer.status} ${answer.text}`);
  return answer;
}

/** Makes another site where a deployment hosts several, and gives the artist's requests to it. */
export async function addSite(site: Site, artist: Client, fields: { title?: string; handle?: string } = {}) {
  const wanted = { ...fields, stay: true };
  const made = expectOk(await artist.ask('POST', '/api/admin/multi/new', wanted, { [WHOLE]: '1' }));
  return onSite(site, artist, made.json.site);
}

/** The same artist, at work on another site of the deployment. */
export function onSite(site: Site, artist: Client, name: string, headers?: Record<string, string>): Client {
  const other = site.client({ headers });
  for (const [cookie, value] of artist.cookies) other.cookies.set(cookie, value);
  other.cookies.set('tvr_site', name);
  return other;
}
