// Songs and albums through the artist's interface: the whole road of an album, and what single changes do.
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Service, startService } from '../../../../local/service/index.ts';
import { WHOLE } from '../../../../local/site/front.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';
import { addAlbum, addSong, artistOf, expectOk } from '../../../../local/site/seed.ts';
import type { Database } from '../store/db.ts';

const TOKEN = 'token-of-the-deployment-0123456789abcdef';
const DAY = 86_400_000;
/**
 * A valid song that the tables below spread and then spoil in one field. Its length lies within
 * the allowed 30 to 900 seconds, and it has one genre of at most three.
 */
const SONG = { title: 'Song', genres: ['lofi'], duration: 180 };

let service: Service;
let site: Site;
let artist: Client;

// The service comes first, because the site needs its address in the environment. The site and the
// artist's client share one token, which is what lets the client in.
beforeAll(async () => {
  service = await startService();
  site = await startSite({ env: { TVR_API_BASE: service.api, TVR_ADMIN_TOKEN: TOKEN } });
  artist = artistOf(site, TOKEN);
});
afterAll(() => Promise.all([site?.stop(), service?.close()]));

/**
 * For calls that have to succeed. Tests that expect a refusal use `artist.ask` itself, to see the
 * status and the error.
 */
const ask = async (method: string, path: string, body?: object) =>
  expectOk(await artist.ask(method, `/api/admin/${path}`, body)).json;
const state = () => ask('GET', 'state');
/**
 * Asks with a new client that carries no token, so it sees what the public sees.
 */
const catalog = async () => (await site.client().get('/.well-known/tavrin/catalog.json')).json;
/**
 * Adds the songs one after the other, so the ids come in the order of creation. `defer=1` keeps
 * each of them from being published, which leaves that to a later call.
 */
const songs = async (count: number) => {
  const ids: string[] = [];
  while (ids.length < count) ids.push(await addSong(artist, {}, undefined, '?defer=1'));
  return ids;
};
/** Songs that only have to be there, so nobody uploads them. */
const planted = async (count: number) => {
  // Writes straight into the stored database, past the interface and its checks. With 10 songs
  // stored, 9 planted ones are named `t_10_planted` to `t_18_planted`. `tvr` and `has_audio` are
  // set so that they count as public songs although they have no file.
  const db = await (await site.bucket.get('meta/db.json'))!.json<Database>();
  const created_at = '2026-01-01T00:00:00Z';
  const ids = Array.from({ length: count }, (_, i) => `t_${Object.keys(db.tracks).length + i}_planted`);
  for (const id of ids) db.tracks[id] = { id, ...SONG, artist: null, tvr: true, has_audio: true, created_at };
  await site.bucket.put('meta/db.json', JSON.stringify(db));
  return ids;
};
const picture = (size: number) =>
  sharp({ create: { width: size, height: size, channels: 3, background: '#246' } })
    .webp()
    .toBuffer();
/**
 * Which of the given keys are still in the bucket; an empty list means that all are gone.
 */
const left = async (keys: string[]) => Object.keys(await site.contents()).filter((key) => keys.includes(key));

test('an album of ten songs is published with two messages to the service', async () => {
  // The site registers with its first song. Everything that follows is over before the messages are counted.
  const patient = site.client({ headers: { authorization: `Bearer ${TOKEN}`, [WHOLE]: '1' } });
  const first = await addSong(patient, { title: 'First' });
  // Removes the song that was only there to register the site, so the public catalogue starts from
  // 0 songs.
  expectOk(await patient.ask('DELETE', `/api/admin/tracks/${first}`));
  const pings = () => service.calls('POST /api/v1/ping').length;
  const before = pings();

  // Ten deferred songs change neither the catalogue nor the number of messages. Creating the album
  // then publishes songs and album together, which is the first of the two messages.
  const ids = await songs(10);
  expect([(await catalog()).tracks.length, pings()]).toEqual([0, before]);
  const { album, ...commit } = await ask('POST', 'albums', { title: 'Night', track_ids: ids });
  expect(commit).toEqual({ ok: true, changed: true, ping: 'sending', public_tracks: 10, public_albums: 1 });

  const cover = { 'content-type': 'image/webp' };
  const path = `/api/admin/albums/${album.id}/cover`;
  // The large picture goes first, because its answer holds the version that the upload of the
  // small one names in `x-tvr-large`. Only with the second upload does the album show the cover
  // and the version of its large picture.
  const { large } = expectOk(await artist.ask('PUT', `${path}?s=l`, await picture(800), cover)).json;
  expect(large).toEqual({ v: expect.stringMatching(/^[0-9a-f]{8}$/), w: 800, h: 800 });
  const small = await artist.ask('PUT', path, await picture(200), { ...cover, 'x-tvr-large': large.v });
  expect(expectOk(small).json.album).toMatchObject({ has_cover: true, cover_lg_v: large.v });
  // The cover is already published by now, so one more commit finds nothing changed and sends
  // nothing. That is why the count ends at `before + 2`.
  expect(await ask('POST', 'commit')).toMatchObject({ ok: true, changed: false, ping: 'unchanged' });
  await service.until('POST /api/v1/ping', before + 2);
  expect(pings()).toBe(before + 2);

  // A public album may not hold a private song, so the song can't be hidden alone. The refusal
  // names the album that stands in the way.
  const alone = await artist.ask('PATCH', `/api/admin/tracks/${ids[0]}`, { vis: 'private' });
  expect([alone.status, alone.json.error]).toEqual([
    409,
    { code: 'err.track.in_public_album', params: { track_id: ids[0], album_id: album.id, album: 'Night' } },
  ]);

  // Through `vis` a private album of nine can't become public, since that takes at least 10 songs.
  // Through `tvr` the same nine are accepted, and the totals become 10 + 9 = 19 songs in 2 albums.
  const nine = await addAlbum(artist, await planted(9), { vis: 'private' });
  const small9 = await artist.ask('PATCH', `/api/admin/albums/${nine}`, { vis: 'all' });
  expect([small9.status, small9.json.error]).toEqual([
    422,
    { code: 'err.album.track_count', params: { album_id: nine, count: 9, min: 10, max: 35 } },
  ]);
  expect(await ask('PATCH', `albums/${nine}`, { tvr: true })).toMatchObject({ public_tracks: 19, public_albums: 2 });

  // Deleting the album takes both sizes of its cover along but leaves its songs public, so the
  // catalogue still has 19.
  await ask('DELETE', `albums/${album.id}`);
  expect(await left([`covers/${album.id}`, `covers-l/${album.id}`])).toEqual([]);
  expect((await catalog()).tracks.length).toBe(19);
});

// An empty `album` means that the song goes into none; otherwise it joins a new, empty album of
// that visibility. The result is `all` only for a song with `tvr` on and `hide` off, so `vis:
// 'site'` is counted as `private` here.
test.each<[what: string, album: string, fields: object, result: string]>([
  ['a new song is public', '', {}, 'all'],
  ['or private when asked for', '', { tvr: false }, 'private'],
  ['`vis` counts more than `tvr`', '', { tvr: true, vis: 'site' }, 'private'],
  ['it takes the album’s visibility, up', 'all', {}, 'all'],
  ['and down', 'private', {}, 'private'],
  ['a public album makes it public', 'all', { vis: 'private' }, 'all'],
  ['a private album leaves a public song alone', 'private', { vis: 'all' }, 'all'],
])('%s', async (_what, vis, fields, result) => {
  const album_id = vis ? await addAlbum(artist, [], { vis }) : null;
  const song = { title: 'Song', genres: ['lofi'], duration: 180, album_id, ...fields };
  const { track, album } = await ask('POST', 'tracks', song);
  expect(track.tvr && !track.hide ? 'all' : 'private').toBe(result);
  expect(album?.track_ids).toEqual(vis ? [track.id] : undefined);
});

test('a song can bring its album along, which holds it back', async () => {
  const pub_at = new Date(Date.now() + DAY).toISOString();
  // Releases are kept to the minute: `2030-01-02T03:04:56.789Z` is stored as
  // `2030-01-02T03:04:00Z`.
  const minute = `${pub_at.slice(0, 16)}:00Z`;
  const described = { title: ' EP ', artist: 'My Music', desc: 'a\r\nb', lang: 'ko', pub_at, vis: 'all' };
  // The song asks to be private and to come out in two days, its album to be public and to come
  // out in one. The song ends up with both values of the album, but keeps its own artist. The
  // album's artist is the site's own name and is stored as `null`.
  const song = { title: 'One', artist: 'Ann', genres: ['lofi'], duration: 180, vis: 'private', new_album: described };
  const { track, album } = await ask('POST', 'tracks', {
    ...song,
    pub_at: new Date(Date.now() + 2 * DAY).toISOString(),
  });
  expect(album).toEqual({
    id: expect.stringMatching(/^a_[0-9a-z]{8}$/),
    title: 'EP',
    artist: null,
    track_ids: [track.id],
    tvr: true,
    has_cover: false,
    created_at: track.created_at,
    desc: 'a\nb',
    lang: 'ko',
    pub_at: minute,
  });
  expect(track).toMatchObject({ artist: 'Ann', tvr: true, pub_at: minute });
});

test('a deleted song takes its files along, and the album that it leaves empty', async () => {
  const [x, y] = [await addSong(artist), await addSong(artist)];
  // `x` is the only song of `alone` and one of two in `both`. Only an album that loses its last
  // song by the deletion goes with it, so `empty`, which had none before, stays.
  const [alone, both, empty] = [
    await addAlbum(artist, [x]),
    await addAlbum(artist, [x, y]),
    await addAlbum(artist, []),
  ];
  const files = [
    `audio/${x}`,
    `covers/${alone}`,
    `covers-l/${alone}`,
    `images/${x}`,
    `images-l/${x}`,
    `lyrics/${x}`,
    `prompts/${x}`,
  ];
  // Puts a file under each key first, so that an empty result below proves a deletion and not that
  // nothing was ever there.
  for (const key of files) await site.bucket.put(key, 'x');
  expect(await ask('DELETE', `tracks/${x}`)).toMatchObject({ ok: true, deleted: x, deleted_albums: [alone] });
  expect(await left(files)).toEqual([]);
  const albums: { id: string; track_ids: string[] }[] = (await state()).albums;
  // `undefined` means that the album is gone, `[]` that it exists without songs.
  const songsOf = (id: string) => albums.find((album) => album.id === id)?.track_ids;
  expect([songsOf(alone), songsOf(both), songsOf(empty)]).toEqual([undefined, [y], []]);
  expect(await ask('DELETE', `tracks/${y}`)).toMatchObject({ deleted_albums: [both] });
});

// `0`, `1` and `2` stand for the three planted songs. An order drops unknown and repeated entries
// and appends the songs it doesn't mention: 2, nobody, 2, 7, 0 gives 2, 0, then 1. In the
// description five line breaks shrink to two, and the control character with its tab becomes one
// space. A hundred emoji are 200 UTF-16 units, so the title's limit of 100 has to count whole
// characters. `undefined` means that the field is missing from the answer.
test.each<[what: string, given: object, stored: object]>([
  ['a new order keeps every song', { order: ['2', 'nobody', '2', 7, '0'] }, { track_ids: ['2', '0', '1'] }],
  ['a list and its order', { track_ids: ['0', '1'], order: ['1'] }, { track_ids: ['1', '0'] }],
  ['the site’s own name is no artist', { artist: ' My Music ' }, { artist: null }],
  ['a description', { desc: ' a \t\r\n\r\n\n\n\nb\u0007\tc ' }, { desc: 'a\n\nb c' }],
  ['an empty description', { desc: '\n' }, { desc: undefined }],
  ['a language', { lang: 'zxx' }, { lang: 'zxx' }],
  ['no language', { lang: '' }, { lang: undefined }],
  ['a title of a hundred emoji', { title: '🎵'.repeat(100) }, { title: '🎵'.repeat(100) }],
  ['a release that has passed', { pub_at: '2020-02-02T02:02Z' }, { pub_at: undefined }],
])('changes an album: %s', async (_what, given, stored) => {
  const ids = await planted(3);
  // Swaps the digits for real ids at any depth. The number 7 doesn't match and goes out as it is.
  const named = (fields: object) =>
    JSON.parse(JSON.stringify(fields), (_key, value) => (/^[0-2]$/.test(value) ? ids[value] : value));
  // Starts with a description, a language and an artist, so that the rows which clear them have
  // something to remove.
  const id = await addAlbum(artist, ids, { desc: 'old', lang: 'en', artist: 'Ann' });
  const { album } = await ask('PATCH', `albums/${id}`, named(given));
  for (const [field, value] of Object.entries(stored)) expect(album[field]).toEqual(value && named({ value }).value);
});

test('changes a song’s optional fields and takes them away again', async () => {
  const id = await addSong(artist, { artist: 'Ann', langs: ['en', 'ko'] });
  const set = await ask('PATCH', `tracks/${id}`, { plays_hide: true, title: 'New', genres: ['a', 'b'], duration: 900 });
  expect(set.track).toMatchObject({
    plays_hide: true,
    title: 'New',
    genres: ['a', 'b'],
    duration: 900,
    langs: ['en', 'ko'],
  });
  // `false` and an empty list remove their keys from the record, while an empty artist stays as
  // `null`.
  const { track } = await ask('PATCH', `tracks/${id}`, { plays_hide: false, langs: [], artist: '' });
  expect([track.artist, 'plays_hide' in track, 'langs' in track]).toEqual([null, false, false]);
});

/**
 * The status, code and params of a row whose refusal only names the bad field, to be spread at its
 * end.
 */
const invalid = (field: string, more = {}) => [400, 'err.request.invalid', { field, ...more }] as const;
/**
 * One day past the furthest release allowed, 366 days from now.
 */
const far = new Date(Date.now() + 367 * DAY).toISOString();

/**
 * Filled by the first row that runs and shared by the later ones, which works because a refused
 * request leaves both records as they were.
 */
let track = '';
let album = '';

// `$track` and `$album` are placeholders, since the table is built before there is a site. Several
// rows sit just past a limit: 101 characters, 29 seconds, 36 songs. The 36 are numbers and no ids,
// yet the answer is 422, so the count is checked before the songs are looked up. `constructor` and
// `__proto__` exist on every plain object and must still be unknown records. The Blob is sent as a
// stream without a stated length, so its size only shows while it is read.
test.each<[what: string, request: string, body: unknown, status: number, code: string, params?: object]>([
  ['a title that is no text', 'POST tracks', { ...SONG, title: 5 }, ...invalid('title')],
  ['a blank title', 'POST tracks', { ...SONG, title: ' ' }, ...invalid('title', { min: 1, max: 100 })],
  ['a long title', 'POST tracks', { ...SONG, title: 'a'.repeat(101) }, ...invalid('title', { min: 1, max: 100 })],
  ['a list of artists', 'POST tracks', { ...SONG, artist: ['a'] }, ...invalid('artist')],
  ['one genre as text', 'POST tracks', { ...SONG, genres: 'lofi' }, 422, 'err.track.genre_invalid', { min: 1, max: 3 }],
  ['a genre twice', 'POST tracks', { ...SONG, genres: ['a', 'a'] }, 422, 'err.track.genre_invalid', { min: 1, max: 3 }],
  ['a short song', 'POST tracks', { ...SONG, duration: 29 }, 422, 'err.track.duration_invalid', { min: 30, max: 900 }],
  [
    'a length as text',
    'POST tracks',
    { ...SONG, duration: '60' },
    422,
    'err.track.duration_invalid',
    { min: 30, max: 900 },
  ],
  ['a yes as text', 'POST tracks', { ...SONG, tvr: 'true' }, ...invalid('tvr')],
  ['words in a song without', 'POST tracks', { ...SONG, langs: ['en', 'zxx'] }, 422, 'err.track.langs_zxx'],
  [
    'three languages',
    'POST tracks',
    { ...SONG, langs: ['en', 'ko', 'ja'] },
    422,
    'err.track.langs_invalid',
    { max: 2 },
  ],
  ['a release some day', 'POST tracks', { ...SONG, pub_at: 'soon' }, ...invalid('pub_at')],
  ['a release after a year', 'POST tracks', { ...SONG, pub_at: far }, 422, 'err.album.pub_at_far', { days: 366 }],
  ['an old and a new album', 'POST tracks', { ...SONG, album_id: '$album', new_album: {} }, ...invalid('album_id')],
  ['no key of an album', 'POST tracks', { ...SONG, album_id: 'NO' }, ...invalid('album_id')],
  ['an unknown album', 'POST tracks', { ...SONG, album_id: 'a_1' }, 404, 'err.not_found', { album_id: 'a_1' }],
  [
    'an inherited name',
    'POST tracks',
    { ...SONG, album_id: '__proto__' },
    404,
    'err.not_found',
    { album_id: '__proto__' },
  ],
  ['a list as new album', 'POST tracks', { ...SONG, new_album: [] }, ...invalid('new_album')],
  ['a new album without title', 'POST tracks', { ...SONG, new_album: {} }, ...invalid('title')],
  ['a list', 'POST tracks', '[]', ...invalid('body')],
  ['half a body', 'POST tracks', '{"title":', ...invalid('body')],
  ['no body', 'POST tracks', '', ...invalid('body')],
  ['a large body', 'POST tracks', { more: 'x'.repeat(65_536) }, 413, 'err.request.too_large'],
  ['a large body of unknown length', 'POST tracks', new Blob(['x'.repeat(65_537)]), 413, 'err.request.too_large'],
  ['a number as yes', 'PATCH tracks/$track', { plays_hide: 1 }, ...invalid('plays_hide')],
  ['a number as album', 'PATCH tracks/$track', { album_id: 7 }, ...invalid('album_id')],
  ['an unknown song', 'PATCH tracks/t_1', { title: 'x' }, 404, 'err.not_found', { track_id: 't_1' }],
  ['an inherited name', 'PATCH tracks/constructor', {}, 404, 'err.not_found', { track_id: 'constructor' }],
  ['an unknown song', 'DELETE tracks/t_1', undefined, 404, 'err.not_found', { track_id: 't_1' }],
  ['no list of songs', 'POST albums', { title: 'x', track_ids: { length: 1 } }, ...invalid('track_ids')],
  ['a song twice', 'POST albums', { title: 'x', track_ids: ['$track', '$track'] }, ...invalid('track_ids')],
  ['no song', 'POST albums', { title: 'x', track_ids: [null] }, 404, 'err.not_found', { track_id: null }],
  [
    '36 songs',
    'POST albums',
    { title: 'x', track_ids: [...Array(36).keys()] },
    422,
    'err.album.track_count',
    { count: 36, min: 1, max: 35 },
  ],
  ['an order of one', 'PATCH albums/$album', { order: 'x' }, ...invalid('order')],
  ['a number as yes', 'PATCH albums/$album', { tvr: 1 }, ...invalid('tvr')],
  ['an unknown language', 'PATCH albums/$album', { lang: 'xx' }, ...invalid('lang')],
  ['a long description', 'PATCH albums/$album', { desc: 'a'.repeat(201) }, 422, 'err.album.desc_long', { max: 200 }],
  ['a number as description', 'PATCH albums/$album', { desc: 5 }, ...invalid('desc')],
  ['the 30th of February', 'PATCH albums/$album', { pub_at: '2099-02-30T10:00Z' }, ...invalid('pub_at')],
  ['hour 24', 'PATCH albums/$album', { pub_at: '2099-02-03T24:00:00Z' }, ...invalid('pub_at')],
  ['a local time', 'PATCH albums/$album', { pub_at: '2099-02-03T10:00:00+02:00' }, ...invalid('pub_at')],
  ['a day', 'PATCH albums/$album', { pub_at: '2099-02-03' }, ...invalid('pub_at')],
  ['a time as number', 'PATCH albums/$album', { pub_at: 4_000_000_000_000 }, ...invalid('pub_at')],
  ['an unknown album', 'DELETE albums/a_1', undefined, 404, 'err.not_found', { album_id: 'a_1' }],
])('%s: %s is refused and changes nothing', async (_what, request, body, status, code, params) => {
  track ||= await addSong(artist);
  album ||= await addAlbum(artist, [track]);
  const filled = (text: string) => text.replace(/\$track/g, track).replace('$album', album);
  // Objects get their placeholders filled by way of JSON. Text and `undefined` are sent as they
  // are, which is how half a body and an empty one get through.
  const sent = () => (typeof body === 'object' ? JSON.parse(filled(JSON.stringify(body))) : body);
  // Taken after the song and the album are there, otherwise the first row would see their creation
  // as a change.
  const before = await site.contents();
  const [method = '', path] = filled(request).split(' ');
  const answer = await artist.ask(method, `/api/admin/${path}`, body instanceof Blob ? body.stream() : sent());
  // A row without params expects the error to have no `params` key at all.
  expect([answer.status, answer.json]).toEqual([status, { ok: false, error: params ? { code, params } : { code } }]);
  expect(await site.contents()).toEqual(before);
});

// Both ways into a full album are tried, creating a song in it and moving one there. Each reports
// the count it would have led to, 35 + 1 = 36.
test('an album takes no thirty-sixth song', async () => {
  const full = await addAlbum(artist, await planted(35));
  const refusal = { code: 'err.album.track_count', params: { album_id: full, count: 36, min: 1, max: 35 } };
  const created = await artist.ask('POST', '/api/admin/tracks', { ...SONG, album_id: full });
  const moved = await artist.ask('PATCH', `/api/admin/tracks/${await addSong(artist)}`, { album_id: full });
  expect([created.status, created.json.error, moved.status, moved.json.error]).toEqual([422, refusal, 422, refusal]);
});
