import { once } from 'node:events';
import { createServer } from 'node:http';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import type { Env } from '../common/env.ts';
import { normalizeDomain } from './domain.ts';

let ready: ReadySite;
let site: Site;
let service: Service;
let artist: Client;
/** The same port under another name: the artist's own domain. */
let own: string;

beforeAll(async () => {
  // Chosen before the start, because the settings and the own address both contain the port.
  const port = await freePort();
  own = `http://localhost:${port}`;
  const made = await readySite({ port, env: { TVR_DEV_OLD_HOST: `127.0.0.1:${port}` }, songs: [{ title: 'Ebb' }] });
  ready = made;
  ({ site, service, artist } = made);
});
afterAll(() => ready?.close());

/** One below those that computers give to whoever asks for any, so that nobody gets it before the site does. */
async function freePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 10_000);
  const probe = createServer().listen(port, '127.0.0.1');
  // A taken port makes once reject, which becomes undefined; success gives an empty array, which
  // counts as true.
  const isFree = await once(probe, 'listening').catch(() => undefined);
  if (!isFree) return freePort();
  probe.close();
  await once(probe, 'close');
  return port;
}

const move = (domain: string) => artist.ask('POST', '/api/admin/domain', { domain });
/**
 * Compared as raw text, so that even a rewritten timestamp would show.
 */
const link = async () => (await site.bucket.get('meta/tvr.json'))!.text();

test('a domain that is taken, or leads somewhere else, changes nothing', async () => {
  const before = await link();
  const refused = async (domain: string) => {
    const { status, json } = await move(domain);
    return [status, json.error.code];
  };
  expect(await refused(`${own}/music`)).toEqual([400, 'err.domain.invalid']);
  const verify = '/.well-known/tavrin/verify';
  // The proof is a string but not the HMAC of the challenge, so another site answers there.
  let back = service.answer(verify, { json: { site_id: null, proof: '0'.repeat(64) } });
  expect(await refused(service.url)).toEqual([422, 'err.domain.other_site']);
  back();
  // Followed, this redirect would lead to the real site and a valid proof; reachCheck fetches with
  // manual redirects and sees just the 302.
  back = service.answer(verify, { status: 302, headers: { location: `${site.url}${verify}` } });
  expect(await refused(service.url)).toEqual([422, 'err.domain.not_reached']);
  back();
  const taken = { status: 409, json: { ok: false, error: { code: 'err.site.url_taken' } } };
  // Here the address proves itself and the service refuses; adminDomain answers 409 for this code,
  // where others become 502.
  back = service.answer(`POST /api/v1/sites/${service.sites[0]!.id}/url`, taken);
  expect(await refused(own)).toEqual([409, 'err.site.url_taken']);
  back();
  expect(await link()).toBe(before);
});

test('an own domain takes over, and visitors of the old address are sent on', async () => {
  const { status, json } = await move(`${own}/`);
  // The commit reports a change because the audio addresses in the catalog carry the origin.
  expect([status, json]).toEqual([
    200,
    expect.objectContaining({ ok: true, tavrin: 'changed', commit: expect.objectContaining({ changed: true }) }),
  ]);
  expect(json.domain).toMatchObject({ origin: own, domain: own });
  expect(service.sites[0]!.url).toBe(own);
  const [song] = (await artist.get('/.well-known/tavrin/catalog.json')).json.tracks;
  expect(song.audio_url).toBe(`${own}/a/${ready.songs[0]}`);

  const visitor = site.client();
  const sent = await visitor.get('/songs?x=1');
  expect([sent.status, sent.headers.get('location')]).toEqual([301, `${own}/songs?x=1`]);
  // Audio is not among the paths that sendOn redirects, so old links to a file still play.
  expect((await visitor.get(`/a/${ready.songs[0]}`)).status).toBe(200);
  expect((await site.client({ origin: own }).get('/songs?x=1')).status).toBe(200);
  expect((await move(own)).json).toMatchObject({ ok: true, unchanged: true });
});

test('handles go through to the service, and its refusals come back', async () => {
  const path = '/api/admin/handle';
  const free = await artist.get(`${path}?h=mia`);
  expect(free.json).toMatchObject({ ok: true, check: { handle: 'mia', free: true } });
  // An empty h is still passed on, as adminHandle tests for null; the verdict is the service's.
  expect((await artist.get(`${path}?h=`)).json).toMatchObject({ check: { free: false } });
  const refused = await artist.ask('POST', path, { handle: 'a--b' });
  expect([refused.status, refused.json.error.code]).toEqual([400, 'handle.err.format']);
  expect((await artist.ask('POST', path, { handle: 'mia' })).json).toMatchObject({ handle: 'mia', live: true });
  // A 200 without JSON leaves no data to hand on, which counts as unreachable.
  const back = service.answer(`GET /api/v1/sites/${service.sites[0]!.id}/handle`, { status: 200, body: 'busy' });
  const unread = await artist.get(path);
  expect([unread.status, unread.json.error.code]).toEqual([502, 'err.tvr.unreachable']);
  back();
});

describe('an address as the artist writes it', () => {
  test.each([
    ['Mia.Example.COM', 'https://mia.example.com'],
    [' https://mia.example.com/ ', 'https://mia.example.com'],
    ['bücher.example', 'https://xn--bcher-kva.example'],
    ['mia.xn--p1ai', 'https://mia.xn--p1ai'],
    ['', undefined],
    ['http://mia.example.com', undefined],
    ['mia.example.com:8443', undefined],
    ['mia.example.com/music', undefined],
    ['mia.example.com?', undefined],
    ['https://me@mia.example.com', undefined],
    ['localhost', undefined],
    ['127.0.0.1', undefined],
    ['ftp://mia.example.com', undefined],
  ])('%s becomes %s', (input, origin) => {
    const env = { TVR_API_BASE: 'https://tavrin.test/api/v1' } as Env;
    if (origin) expect(normalizeDomain(input, env)).toBe(origin);
    else expect(() => normalizeDomain(input, env)).toThrow('err.domain.invalid');
  });
});
