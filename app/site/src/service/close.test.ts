// What the service may do to a site with a signed command.
import { createHmac } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { addSong } from '../../../../local/site/seed.ts';

/**
 * Sends signed commands to one local site with three songs and checks the answers, the artist's
 * view and the stored files. The tests share that site and build on each other, so their order
 * matters: the languages are set while the first song still exists, the next test deletes it, and
 * closing comes last because the site then refuses the other commands. The first test signs its
 * tokens by hand to get each part wrong in turn; the later ones leave the signing to the service.
 */
let ready: ReadySite;
let site: Site;
let service: Service;
let artist: Client;
let id: string;

beforeAll(async () => {
  const made = await readySite({ songs: [{ title: 'Ebb' }, { title: 'Flow' }, { title: 'Slack' }] });
  ready = made;
  ({ site, service, artist } = made);
  id = service.sites[0]!.id;
});
// When the setup fails, ready was never set, and the optional call keeps this hook from adding a
// second error.
afterAll(() => ready?.close());

/**
 * Reduces an answer to its status and error code; the code is undefined when the answer carries no
 * error.
 */
const codeOf = ({ status, json }: { status: number; json: unknown }) => [
  status,
  (json as { error?: { code: string } }).error?.code,
];

test('only a fresh command that is signed for this site counts', async () => {
  const { secret } = service.sites[0]!;
  // What is said replaces the default fields before signing, so those tokens have a matching
  // signature and must be refused for their content. The word and the key change only the
  // signature, which is an HMAC-SHA256 over the word, a colon and the encoded payload.
  const send = async (said: object, { word = 'close', key = secret } = {}) => {
    const now = Math.floor(Date.now() / 1000);
    const payload = Buffer.from(JSON.stringify({ s: id, a: 'close', e: now + 600, ...said })).toString('base64url');
    const token = `${payload}.${createHmac('sha256', key).update(`${word}:${payload}`).digest('hex')}`;
    return codeOf(await site.client().ask('POST', '/api/tvr/close', { token }));
  };
  const now = Math.floor(Date.now() / 1000);
  expect(await send({}, { word: 'delete' })).toEqual([401, 'err.close.invalid']);
  expect(await send({}, { key: '0'.repeat(64) })).toEqual([401, 'err.close.invalid']);
  expect(await send({ s: 's_other' })).toEqual([401, 'err.close.invalid']);
  expect(await send({ a: 'tdel' })).toEqual([401, 'err.close.invalid']);
  // An end 61 minutes ahead is refused just like one that has passed, so a command can't be made
  // valid for as long as one likes; the default of 600 seconds lies within the bounds.
  expect(await send({ e: now + 3660 })).toEqual([401, 'err.close.expired']);
  expect(await send({ e: now - 1 })).toEqual([401, 'err.close.expired']);
  // A token without the two parts is a malformed request, hence 400 and not 401.
  expect(codeOf(await site.client().ask('POST', '/api/tvr/close', { token: 'x' }))).toEqual([400, 'err.close.invalid']);
});

test('songs get their languages, all of them or none', async () => {
  const [ebb, flow] = ready.songs;
  const langs = (fields: object) => service.command(id, 'langs', fields);
  expect(codeOf(await langs({ t: [ebb, ebb], l: ['en'] }))).toEqual([400, 'err.request.invalid']);
  expect(codeOf(await langs({ t: [ebb], l: [] }))).toEqual([400, 'err.request.invalid']);
  expect(codeOf(await langs({ t: [ebb, 't_none'], l: ['ko'] }))).toEqual([404, 'err.not_found']);
  expect(await langs({ t: [ebb, flow], l: ['en', 'ko'] })).toMatchObject({ json: { count: 2, changed: true } });
  const { tracks } = (await artist.get('/api/admin/state')).json;
  // Exactly two, so the third song must not have been given the languages.
  expect(tracks.filter((track: { langs?: string[] }) => track.langs?.join() === 'en,ko')).toHaveLength(2);
});

test('songs are deleted, and those that were not there are named', async () => {
  const [ebb] = ready.songs;
  // One more than the 20 that a command may name. Repeated ids are allowed for deletion, so it is
  // the count that is refused here.
  expect(codeOf(await service.command(id, 'tdel', { t: Array(21).fill('t_1') }))).toEqual([400, 'err.request.invalid']);
  const { status, json } = await service.command(id, 'tdel', { t: ['t_none', ebb] });
  expect([status, json]).toEqual([200, { ok: true, deleted: [ebb], missing: ['t_none'], deleted_albums: [] }]);
  expect(Object.keys(await site.contents()).filter((key) => key.endsWith(ebb!))).toEqual([]);
});

test('songs are deleted all together or not at all, whichever write fails', async () => {
  // Each round refuses a different write. New songs are added every time, since a round that
  // succeeds has removed its own.
  for (let write = 0; write < 8; write++) {
    const songs = [await addSong(artist, {}, undefined, '?defer=1'), await addSong(artist, {}, undefined, '?defer=1')];
    await site.refuseWrites(write, 1);
    const { status } = await service.command(id, 'tdel', { t: songs });
    await site.refuseWrites();
    const { tracks } = (await artist.get('/api/admin/state')).json;
    const left = tracks.filter((track: { id: string }) => songs.includes(track.id));
    // Either outcome is fine as long as it is whole: 200 with no song left, or 500 with both still
    // there. The round's number is compared along so that a failure shows which write it was.
    expect([write, status, left.length]).toEqual([write, ...(status === 200 ? [200, 0] : [500, 2])]);
  }
});

test('a closed site answers nothing but its version and the command to delete it', async () => {
  expect(await service.command(id, 'close')).toEqual({ status: 200, json: { ok: true, mode: 'close' } });
  const visitor = site.client();
  expect((await visitor.get('/api/version')).status).toBe(200);
  expect(codeOf(await service.command(id, 'tdel', { t: ['t_1'] }))).toEqual([410, 'err.site.closed']);
  // Asked as the artist, whose own admin address is closed as well.
  for (const path of ['/', `/a/${ready.songs[1]}`, '/.well-known/tavrin/catalog.json', '/api/admin/state']) {
    expect([path, ...codeOf(await artist.get(path))]).toEqual([path, 410, 'err.site.closed']);
  }
  const page = await visitor.get('/', { accept: 'text/html' });
  expect([page.status, page.headers.get('x-robots-tag')]).toEqual([410, 'noindex']);
  expect(page.text).toContain('<html');

  // The closing time is read before the deletion, to show below that neither later command moves
  // it.
  const { closed } = await (await site.bucket.get('meta/tvr.json'))!.json<{ closed: { at: string } }>();
  expect((await service.command(id, 'delete')).json).toEqual({ ok: true, mode: 'delete' });
  // Closing again doesn't undo a deletion: the answer keeps the stronger mode.
  expect((await service.command(id, 'close')).json).toEqual({ ok: true, mode: 'delete' });
  const after = await (await site.bucket.get('meta/tvr.json'))!.json<{ closed: object }>();
  expect(after.closed).toEqual({ at: closed.at, mode: 'delete' });
  // The music outlives the deletion. The second song is looked up because the first was removed by
  // an earlier test.
  expect(await site.bucket.head(`audio/${ready.songs[1]}`)).not.toBeNull();
});
