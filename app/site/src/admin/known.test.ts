// Two programs that change one list at the same time: the slower one hears of it, in place of undoing what the other did.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { loneSite, type ReadySite } from '../../../../local/site/ready.ts';
import { addAlbum, expectOk } from '../../../../local/site/seed.ts';

let ready: ReadySite;
let album: string;

beforeAll(async () => {
  ready = await loneSite({ songs: [{ title: 'Rain', genres: ['pop'] }, { title: 'Snow' }] });
  album = await addAlbum(ready.artist, ready.songs, { title: 'Night' });
});
afterAll(() => ready.close());

test('a list is changed only if it is still the one that was known', async () => {
  const { artist, songs } = ready;
  const [rain, snow] = songs;
  const changes: [method: string, path: string, was: object, stale: object, next: object][] = [
    ['PATCH', `tracks/${rain}`, { genres: ['pop'] }, { genres: ['rock'] }, { genres: ['pop', 'ballad'] }],
    ['PATCH', `tracks/${rain}`, { langs: null }, { langs: ['en'] }, { langs: ['fr'] }],
    ['PATCH', `tracks/${rain}`, { ext: { mood: null } }, { ext: { mood: ['sad'] } }, { title: 'Hail' }],
    ['PATCH', `albums/${album}`, { track_ids: songs }, { track_ids: [rain] }, { order: [snow, rain] }],
    ['PUT', 'site', { artists: [] }, { artists: ['Mia'] }, { artists: ['Juno'] }],
  ];
  for (const [method, path, was, stale, next] of changes) {
    const send = (known?: object) => artist.ask(method, `/api/admin/${path}`, { ...next, was: known });
    expect((await send(stale)).json, path).toMatchObject({ ok: false, error: { code: 'err.conflict' } });
    expectOk(await send(was));
    // Older programs say nothing about what they knew.
    expectOk(await send());
  }
});
