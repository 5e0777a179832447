// The double against the real artist site in its own runtime: what one of them takes for granted, the other must do.
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Cloudflare, startCloudflare } from '../cloudflare/index.ts';
import { doubles } from '../doubles.ts';
import { type Client, type Site, startSite } from '../site/index.ts';
import { type Service, startService } from './index.ts';

let service: Service;
let cloudflare: Cloudflare;
let site: Site;
let artist: Client;

// The order matters: the site is started with the addresses of the other two, so both must be
// running first.
beforeAll(async () => {
  service = await startService();
  cloudflare = await startCloudflare();
  site = await startSite({ lead: doubles({ service: service.url, cloudflare: cloudflare.url }).lead });
  artist = site.client();
});
afterAll(() => Promise.all([site.stop(), service.close(), cloudflare.close()]));

// The later tests build on this one: it sets up the account they log in with and brings the site
// that they find as the service's first.
it('brings a song from the artist to the listeners', async () => {
  const account = { email: 'mia@example.com', password: 'abc123', cf_token: 'x'.repeat(40) };
  expect((await artist.ask('POST', '/api/setup', account)).status).toBe(201);
  await service.until('POST /api/v1/ping');

  const song = { title: 'Neon Rain', genres: ['lofi'], duration: 60 };
  const made = await artist.ask('POST', '/api/admin/tracks', song);
  expect(made.status).toBe(201);
  const key = made.json.track.id;
  // The service's own demo tone serves as the upload, so the test needs no audio file beside it.
  const audio = new Uint8Array(await (await fetch(`${service.url}/demo/tone/a/x`)).arrayBuffer());
  const stored = await artist.ask('PUT', `/api/admin/tracks/${key}/audio`, audio, { 'content-type': 'audio/mpeg' });
  expect(stored.status).toBe(200);
  await service.until('POST /api/v1/ping', 2);
  await service.gathered();

  // Checked before the snapshot, so that a refusal shows up with its reason and not just as a
  // missing track.
  expect(service.refused).toEqual([]);
  const track = service.snapshot().tracks[0]!;
  // The address of the audio leads to the artist site, not to the service.
  expect(track).toMatchObject({ t: 'Neon Rain', u: `${site.url}/a/${key}`, c: expect.stringMatching(/^[0-9a-f]{6}$/) });
  expect((await fetch(track.i!)).status).toBe(200);
  expect((await fetch(track.u)).headers.get('content-type')).toBe('audio/mpeg');
});

it('lets the artist in through a handle, and nobody from elsewhere', async () => {
  // Written straight into the site's record; the path below names the same handle.
  service.sites[0]!.handle = 'mina';
  const enter = async (origin: string) => {
    const answer = await fetch(`${service.url}/sub/mina/api/auth/login`, {
      method: 'POST',
      headers: { origin, 'content-type': 'application/json' },
      body: JSON.stringify({ email: 'mia@example.com', password: 'abc123' }),
    });
    // Status and session cookie are looked at together: a refused login must not leave a cookie
    // behind either.
    return [answer.status, answer.headers.getSetCookie().some((cookie) => cookie.startsWith('tvr_s='))];
  };
  expect(await enter('https://mina.tavrin.com')).toEqual([200, true]);
  // This origin begins with the permitted one, so a check of the beginning alone would let it in.
  expect(await enter('https://mina.tavrin.com.example')).toEqual([403, false]);
});

it('opens the admin screen with a pass, once', async () => {
  // The pass stands behind the # of the address, a part that isn't sent with a request, so it is
  // cut out and posted in the body.
  const token = service.adminUrl(service.sites[0]!.id).split('#pass=')[1];
  // Each entry asks for a client anew, with the same token both times; the second refusal is
  // therefore about the pass itself.
  const enter = () => site.client().ask('POST', '/api/auth/pass', { token }, { 'x-tvr-client': 'pc' });
  expect(await enter()).toMatchObject({ status: 200, json: { session: expect.any(String) } });
  expect((await enter()).json.error.code).toBe('err.auth.pass_used');
});
