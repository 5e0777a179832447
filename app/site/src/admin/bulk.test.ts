// One change for many songs: all of them, or none.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { loneSite, type ReadySite } from '../../../../local/site/ready.ts';
import { addAlbum, expectOk } from '../../../../local/site/seed.ts';
import type { Track } from '../store/db.ts';

/**
 * The tests share this one site and run in order, so songs and files changed by one test are still
 * there for the next.
 */
let ready: ReadySite;
beforeAll(async () => {
  ready = await loneSite({ songs: [{ title: 'One' }, { title: 'Two' }, { title: 'Three' }] });
});
afterAll(() => ready?.close());

const ask = (path: string, body: object) => ready.artist.ask('POST', `/api/admin/${path}`, body);
/**
 * Reads the stored database straight from the bucket, so the tests see what was really saved and
 * not just what the answer claims.
 */
const tracks = async (): Promise<Record<string, Track>> =>
  (await (await ready.site.bucket.get('meta/db.json'))!.json<{ tracks: Record<string, Track> }>()).tracks;

// The rows come in pairs that set a property and then take it away. A removed property is null in
// the answer but absent from the stored song, so `kept` says undefined. Each `kept` holds a single
// key, because the test compares only the first.
test.each<[path: string, sent: object, said: object, kept: Partial<Record<keyof Track, unknown>>]>([
  ['langs', { langs: ['en', 'ko'] }, { langs: ['en', 'ko'] }, { langs: ['en', 'ko'] }],
  ['langs', { langs: null }, { langs: null }, { langs: undefined }],
  ['plays', { show: false }, { show: false }, { plays_hide: true }],
  ['plays', { show: true }, { show: true }, { plays_hide: undefined }],
  ['aitool', { ai_tool: 'suno' }, { ai_tool: 'suno' }, { ai_tool: 'suno' }],
  ['aitool', { ai_tool: '' }, { ai_tool: null }, { ai_tool: undefined }],
])('%s %o is set on the named songs', async (path, sent, said, kept) => {
  // Only two of the three songs are named. The third must stay undefined in every row, which shows
  // that the change does not spread.
  const track_ids = ready.songs.slice(0, 2);
  expect(expectOk(await ask(path, { track_ids, ...sent })).json).toMatchObject({ ok: true, count: 2, ...said });
  const now = await tracks();
  const field = Object.keys(kept)[0] as keyof Track;
  expect(ready.songs.map((id) => now[id]![field])).toEqual([kept[field], kept[field], undefined]);
});

test('up to 2000 songs are taken, and they must all be there', async () => {
  const before = await ready.site.contents();
  const others = (count: number) => Array.from({ length: count }, (_, i) => `t_${i}`);
  const refused = async (track_ids: string[]) => (await ask('plays', { track_ids, show: false })).json.error.params;
  // Exactly 2000 ids pass the limit, and the real song is found, so the first id to fail is t_0.
  // With 2001 ids the list itself is refused before any song is looked up, so the error names the
  // field instead.
  expect(await refused([ready.songs[0]!, ...others(1999)])).toEqual({ track_id: 't_0' });
  expect(await refused(others(2001))).toEqual({ field: 'track_ids' });
  expect(await ready.site.contents()).toEqual(before);
});

// The `ext` row expects that no list of fields is stored yet, so these cases have to run before
// the test that writes meta/fields.json.
test.each<[path: string, sent: object, status: number, code: string, params?: object]>([
  ['plays', { track_ids: ['t_1', 't_1'], show: true }, 400, 'err.request.invalid', { field: 'track_ids' }],
  ['plays', { track_ids: ['T_1'], show: true }, 400, 'err.request.invalid', { field: 'track_ids' }],
  ['plays', { show: 'yes' }, 400, 'err.request.invalid', { field: 'show' }],
  ['langs', { langs: ['en', 'zxx'] }, 422, 'err.track.langs_zxx'],
  ['aitool', { ai_tool: 'a_b' }, 400, 'err.request.invalid', { field: 'ai_tool' }],
  ['ext', { key: 'mood', value: 1 }, 409, 'err.fields.none'],
])('%s refuses %o for all', async (path, sent, status, code, params) => {
  const before = await ready.site.contents();
  // `sent` is spread last, so the rows with their own track_ids replace the real songs.
  const answer = await ask(path, { track_ids: ready.songs, ...sent });
  expect([answer.status, answer.json.error]).toEqual([status, params ? { code, params } : { code }]);
  expect(await ready.site.contents()).toEqual(before);
});

test('one extra field with a choice is set on many songs', async () => {
  const label = { en: 'x' };
  const field = { scope: 'track', status: 'active', label, help: {}, display: {}, known: true };
  const options = [{ key: 'calm', label }];
  const fields = [
    { ...field, key: 'mood', type: 'select', options },
    { ...field, key: 'note', type: 'text' },
    { ...field, key: 'past', type: 'select', options, status: 'deprecated' },
  ];
  await ready.site.bucket.put('meta/fields.json', JSON.stringify({ schema: 'fields-1', version: 1, fields }));
  await ready.site.later(60_000);
  const set = (key: string, value?: unknown) => ask('ext', { track_ids: ready.songs, key, value });
  expect(expectOk(await set('mood', 'calm')).json).toMatchObject({ count: 3, key: 'mood' });
  expect(Object.values(await tracks()).map(({ ext }) => ext)).toEqual(Array(3).fill({ mood: 'calm' }));
  // None of these can be set: `note` has no choices, `past` is deprecated, and `constructor` is a
  // name that plain objects inherit, which must not pass for a field.
  for (const key of ['note', 'past', 'constructor']) {
    expect((await set(key, 'calm')).json.error).toEqual({ code: 'err.ext.unknown_field', params: { key } });
  }
  expect((await set('mood', 'loud')).json.error.code).toBe('err.ext.value');
  // `value` is undefined here and drops out of the JSON. As mood was the only extra value, the
  // songs lose `ext` altogether.
  expectOk(await set('mood'));
  expect(Object.values(await tracks()).map(({ ext }) => ext)).toEqual(Array(3).fill(undefined));
});

test('an older program shows and hides albums and songs', async () => {
  const [one, two, three] = ready.songs as [string, string, string];
  const album = await addAlbum(ready.artist, [one, two], { vis: 'all' });
  // Song one cannot be hidden while its album is public. The next request hides the album as well,
  // and then the same change is accepted.
  const refused = await ask('publish', { tracks: { [one]: false } });
  expect(refused.json.error).toEqual({ code: 'err.track.in_public_album', params: { track_id: one, album_id: album } });
  const done = await ask('publish', {
    albums: { [album]: false },
    tracks: { [one]: false, [two]: true, [three]: false },
  });
  expect(expectOk(done).json).toMatchObject({ ok: true, public_tracks: 1 });
  const now = await tracks();
  // Hiding the album hides songs one and two, but the request also names song two as public, and
  // the entry for the song wins.
  expect([one, two, three].map((id) => now[id]!.tvr)).toEqual([false, true, false]);
  expect((await ask('publish', { albums: { [album]: 1 } })).json.error.params).toEqual({ field: `albums.${album}` });
});
