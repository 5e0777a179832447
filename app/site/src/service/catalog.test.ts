/*
 * Follows songs and albums from the artist's requests through the commit into the public catalog,
 * and on to the service that gathers it. The first test takes the whole way over HTTP and ends in
 * a browser's player. The group on the catalog instead writes the database straight into the
 * bucket, commits, and then looks at the answer, the catalog and the markers for work still owed.
 * Where a commit has to be overtaken or cut off, the tests call its functions directly with a
 * bucket that interferes. They share one site, so the group empties the database and removes the
 * catalog before each test.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { tone } from '../../../../local/mp3.ts';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { readySite } from '../../../../local/site/ready.ts';
import { addAlbum, addSong, expectOk } from '../../../../local/site/seed.ts';
import { openTab } from '../../../../local/tabs.ts';
import type { Env } from '../common/env.ts';
import { type Album, type Database, loadDb, releaseTracks, type Track } from '../store/db.ts';
import { workContext } from '../testing/context.ts';
import { commitNow, finish } from './commit.ts';
import { defaultImageCount } from './images.ts';

const SECONDS = 40;

let service: Service;
let site: Site;
let artist: Client;

let close: () => Promise<unknown>;

beforeAll(async () => {
  ({ service, site, artist, close } = await readySite());
});
// When the start failed there is nothing to close, and the hook must not hide that error with its
// own.
afterAll(() => close?.());

/**
 * Read as a visitor without a session, at the public address.
 */
const catalog = async () => (await site.client().get('/.well-known/tavrin/catalog.json')).json;

/** A tone that rises once a second, so that no two places of the file are alike. */
const rising = () => tone(SECONDS, (time) => 0.25 * Math.sin(2 * Math.PI * (200 + 20 * Math.floor(time)) * time));

test('an album of ten songs reaches the players, and its songs play from any place', async () => {
  const audio = rising();
  const ids: string[] = [];
  for (let i = 1; i <= 10; i++) {
    // Each upload is deferred, as more follows; the album at the end brings the commit that
    // publishes them together.
    ids.push(await addSong(artist, { title: `Tide ${i}`, duration: SECONDS }, audio, '?defer=1'));
  }
  // Counted after the uploads and before the album, so that the wait below is for a ping that came
  // later.
  const pings = service.calls('POST /api/v1/ping').length;
  await addAlbum(artist, ids, { title: 'Low Tide' });
  await service.until('POST /api/v1/ping', pings + 1);
  await service.gathered();
  expect(service.refused).toEqual([]);
  const snapshot = service.snapshot();
  // The album lists its songs by the service's own numbers, which have to be looked up among the
  // tracks before titles and order can be compared.
  const album = snapshot.albums.find(({ t }) => t === 'Low Tide');
  const songs = album?.tr.map((number) => snapshot.tracks.find((track) => track.id === number));
  expect(songs?.map((song) => [song?.t, song?.u])).toEqual(
    ids.map((id, i) => [`Tide ${i + 1}`, `${site.url}/a/${id}`]),
  );

  // The eighth song, from second 35 of 40, so the player has to go on from a place near the end of
  // the file.
  const heard = await listen(songs![7]!.u, SECONDS - 5);
  // With a precision of 0 the length may be off by less than half a second.
  expect(heard.duration).toBeCloseTo(SECONDS, 0);
  expect(heard.at).toBeGreaterThan(SECONDS - 5);
});

/** As much of a browser's audio element as the test uses. */
type Player = EventTarget & { currentTime: number; duration: number; play(): Promise<void> };

/** Opens a song in the browser, jumps to a place and lets it play on from there. */
async function listen(address: string, place: number): Promise<{ duration: number; at: number }> {
  const page = await openTab();
  // The tab first goes to an address of the site, so that the page whose content is then replaced
  // has the same origin as the audio.
  await page.goto(`${site.url}/api/version`);
  await page.setContent(`<audio src="${address}"></audio>`);
  // This function runs inside the browser and sees no variables of the test, so the place is
  // handed over as an argument.
  return await page.locator('audio').evaluate(async (audio: Player, place) => {
    const event = (name: string) => new Promise((resolve) => audio.addEventListener(name, resolve, { once: true }));
    // Once playing has begun the length is known and the jump has something to act on.
    await audio.play();
    audio.currentTime = place;
    await event('seeked');
    // One event is not enough, since it may still report the place jumped to. Only a later time
    // proves that the song plays on.
    while (audio.currentTime <= place) await event('timeupdate');
    return { duration: audio.duration, at: audio.currentTime };
  }, place);
}

describe('the catalog', () => {
  const OLD = '2026-01-01T00:00:00Z';
  // Public and with audio unless a case says otherwise; the given fields come last and win.
  const song = (id: string, fields: Partial<Track> = {}): Track => ({
    id,
    title: `Song ${id}`,
    artist: null,
    genres: ['lofi'],
    duration: 180,
    tvr: true,
    has_audio: true,
    created_at: OLD,
    ...fields,
  });
  const album = (id: string, track_ids: string[], fields: Partial<Album> = {}): Album => ({
    id,
    title: `Album ${id}`,
    artist: null,
    tvr: true,
    has_cover: false,
    track_ids,
    created_at: OLD,
    ...fields,
  });
  const database = async (): Promise<Database> => (await site.bucket.get('meta/db.json'))!.json();
  // Goes past the routes, so nothing is committed: the catalog stays as it was until a test asks
  // for it. The result carries the etag of the stored database, which the size cases compare with.
  const store = (tracks: Track[], albums: Album[] = []) => {
    const byId = <T extends { id: string }>(items: T[]) => Object.fromEntries(items.map((item) => [item.id, item]));
    const about = { name: 'Mia', artist_name: 'Mia', default_lang: 'en', description: '', artists: [] };
    const db: Database = { v: 2, vis2: 1, site: about, tracks: byId(tracks), albums: byId(albums) };
    return site.bucket.put('meta/db.json', JSON.stringify(db));
  };
  const commit = () => artist.ask('POST', '/api/admin/commit');

  // With no catalog stored, the first commit of a test always has something new to say.
  beforeEach(async () => {
    await store([]);
    await site.bucket.delete('meta/catalog.json');
  });

  test('lists what is public, newest first, and keeps the time at which each song came out', async () => {
    const later = '2026-02-01T00:00:00Z';
    // Four songs are to come out: `t_new`, `t_a`, `t_b` and `t_inside`, which is private itself
    // but belongs to a public album. `t_private` is in no album, and `t_silent` has no audio. The
    // songs are stored out of order, so the catalog has to sort them.
    await store(
      [
        song('t_b', { published_at: OLD, img: 7 }),
        song('t_a', { published_at: OLD, img_v: '0123abcd', img_lg_v: 'abcd0123', img: 7, artist: 'Tom' }),
        song('t_new', { published_at: later, lyrics_v: '01234567', langs: ['en', 'zxx'] }),
        song('t_private', { tvr: false, hide: true, published_at: OLD }),
        song('t_silent', { has_audio: false }),
        song('t_inside', { tvr: false, hide: true, published_at: OLD }),
      ],
      [album('a_1', ['t_inside', 't_silent', 't_gone'], { has_cover: true, cover_v: '1', lang: 'tlh' })],
    );
    expect((await commit()).json).toMatchObject({ changed: true, public_tracks: 4, public_albums: 1 });
    const { tracks, albums, generated_at } = await catalog();
    expect(tracks.map((track: Track) => track.id)).toEqual(['t_new', 't_a', 't_b', 't_inside']);
    const common = { genres: ['lofi'], duration: 180 };
    const [fresh, own, standard] = tracks;
    // The comparison covers the whole entry: a song without a picture has no `thumb_url`, the
    // languages are not carried over, and the artist falls back to the name of the site.
    expect(fresh).toEqual({
      ...{ id: 't_new', title: 'Song t_new', artist: 'Mia', ...common, audio_url: `${site.url}/a/t_new` },
      ...{ published_at: later, lyrics_url: `${site.url}/l/t_new` },
    });
    // A picture of its own goes before the standard one, although `img` is set as well.
    expect([own.artist, own.thumb_url, own.thumb_lg_url]).toEqual([
      'Tom',
      `${site.url}/i/t_a`,
      `${site.url}/i/t_a?s=l&v=abcd0123`,
    ]);
    expect(standard.thumb_url).toBe(`${service.url}/img/default/00007.webp`);
    // Of the album's three songs one is silent and one does not exist, so a single one remains.
    // The album had no time of publication and gets that of this catalog.
    expect(albums).toEqual([
      {
        ...{ id: 'a_1', title: 'Album a_1', artist: 'Mia', cover_url: `${site.url}/c/a_1` },
        ...{ track_ids: ['t_inside'], published_at: generated_at },
      },
    ]);
    // The time of publication is kept only for songs that are out.
    expect((await database()).tracks['t_private']).not.toHaveProperty('published_at');
  });

  test('is stored anew, and the service told, only when it says something new', async () => {
    await store([song('t_1'), song('t_2', { tvr: false, hide: true })]);
    expect((await commit()).json).toMatchObject({ changed: true, ping: 'sending' });
    const { etag } = (await site.bucket.head('meta/catalog.json'))!;
    // The title of a hidden song changes the database but not a word of the catalog, so the stored
    // one stays and no ping goes out.
    const hidden = await artist.ask('PATCH', '/api/admin/tracks/t_2', { title: 'Nobody knows' });
    expect(hidden.json).toMatchObject({ changed: false, ping: 'unchanged', public_tracks: 1 });
    expect((await site.bucket.head('meta/catalog.json'))!.etag).toBe(etag);
    const shown = await artist.ask('PATCH', '/api/admin/tracks/t_1', { title: 'Everybody knows' });
    expect(shown.json).toMatchObject({ changed: true, ping: 'sending' });
  });

  // The columns are the song at first, what the slow commit makes of it, the request that
  // overtakes it, and the titles left in the catalog. In the second row the slow commit publishes
  // a private song and the later request hides it again, so the catalog must end up empty.
  test.each<[what: string, before: Partial<Track>, slow: Partial<Track>, later: object, left: string[]]>([
    ['that says something else', {}, {}, { title: 'Later' }, ['Later']],
    ['that takes it back', { tvr: false, hide: true }, { tvr: true, hide: undefined }, { vis: 'private' }, []],
  ])('of a slow commit never replaces that of a later one %s', async (_what, before, slow, later, left) => {
    await store([song('t_1', before)]);
    expectOk(await commit());
    let overtaken = false;
    // Writes go through unchanged, but right after the first one of the database a complete
    // request of the artist runs before the slow commit hears of its success. From then on that
    // commit holds an outdated database. The flag keeps this to a single time.
    const put = async (...args: Parameters<Site['bucket']['put']>) => {
      const done = await site.bucket.put(...args);
      if (args[0] === 'meta/db.json' && !overtaken) {
        overtaken = true;
        expectOk(await artist.ask('PATCH', '/api/admin/tracks/t_1', later));
      }
      return done;
    };
    const bucket = new Proxy(site.bucket, { get: (all, name) => (name === 'put' ? put : Reflect.get(all, name)) });
    const env = { BUCKET: bucket, TVR_API_BASE: service.api } as unknown as Env;
    // Read before anything is overtaken, so database and etag belong together and the slow
    // commit's own write succeeds.
    const { db, etag } = await loadDb(env);
    Object.assign(db.tracks['t_1']!, slow);
    const { ctx, done } = workContext();
    await finish(env, ctx, db, etag, site.url);
    // Work that was handed to the context has to be over before the catalog is judged.
    await done();
    // Without this a commit that never wrote the database through the wrapped bucket could pass
    // unnoticed.
    expect(overtaken).toBe(true);
    expect((await catalog()).tracks.map(({ title }: Track) => title)).toEqual(left);
  });

  test('that could not be stored is owed, and the change stands', async () => {
    await store([song('t_1')]);
    expectOk(await commit());
    await site.refuseWrites(1, 1);
    // The database takes the new title while the catalog does not, so the artist gets a success
    // marked as deferred instead of an error.
    const answer = await artist.ask('PATCH', '/api/admin/tracks/t_1', { title: 'New' });
    await site.refuseWrites();
    expect([answer.status, answer.json.deferred, answer.json.track.title]).toEqual([200, true, 'New']);
    expect(await site.bucket.head('meta/todo_commit')).not.toBeNull();
    // The next commit finds the catalog behind the database, makes up for it and clears the
    // marker.
    expect((await commit()).json.changed).toBe(true);
    expect((await catalog()).tracks[0].title).toBe('New');
    expect(await site.bucket.head('meta/todo_commit')).toBeNull();
  });

  test('is owed, too, when the bucket takes nothing for a moment', async () => {
    await store([song('t_1')]);
    expectOk(await commit());
    await site.refuseWrites(1);
    expectOk(await artist.ask('PATCH', '/api/admin/tracks/t_1', { title: 'New' }));
    await site.refuseWrites();
    // Polled, because the marker may be written only after the answer has gone out.
    await expect.poll(() => site.bucket.head('meta/todo_commit')).not.toBeNull();
  });

  test('stays owed when the platform ends the commit halfway', async () => {
    await store([song('t_1')]);
    // Set by hand, as if an earlier commit were owed.
    await site.bucket.put('meta/todo_commit', '');
    // It gets as far as the database, and no further.
    await new Promise<void>((reached) => {
      // Reading the database gives a promise that never settles, so the commit hangs there for
      // good. The same read resolves the outer promise, which tells the test that this point is
      // reached.
      const get = (key: string) => (key === 'meta/db.json' ? new Promise(() => reached()) : site.bucket.get(key));
      const bucket = new Proxy(site.bucket, { get: (all, name) => (name === 'get' ? get : Reflect.get(all, name)) });
      // Not awaited, since it can't come to an end.
      commitNow({ BUCKET: bucket } as unknown as Env, workContext().ctx, site.url);
    });
    // The marker may go only after the work is done; removed at the start, it would be lost with
    // the commit.
    expect(await site.bucket.head('meta/todo_commit')).not.toBeNull();
    expectOk(await commit());
    expect(await site.bucket.head('meta/todo_commit')).toBeNull();
  });

  test('a deletion that was cut off is finished by the next one', async () => {
    await store([]);
    // Audio without a song in the database, as a deletion leaves it when it ends after the first
    // half.
    await site.bucket.put('audio/t_cut', 'left behind');
    expect(expectOk(await artist.ask('DELETE', '/api/admin/tracks/t_cut')).json).toMatchObject({ deleted: 't_cut' });
    expect(await site.bucket.head('audio/t_cut')).toBeNull();
    // Now there is neither a song nor a file, and only then is the key unknown.
    expect((await artist.ask('DELETE', '/api/admin/tracks/t_cut')).json.error.code).toBe('err.not_found');
  });

  test('is made for the answer while none is stored', async () => {
    await store([song('t_1')]);
    const answer = await site.client().get('/.well-known/tavrin/catalog.json');
    expect(answer.headers.get('cache-control')).toBe('no-cache');
    expect(answer.json).toMatchObject({ schema: '1.3', site: { url: site.url }, tracks: [{ id: 't_1' }] });
    // Reading alone stores nothing; that is left to a commit.
    expect(await site.bucket.head('meta/catalog.json')).toBeNull();
  });

  const many = (count: number, fields?: Partial<Track>) =>
    Array.from({ length: count }, (_, i) => song(`t_${i}`, fields));
  // Each of these characters takes three bytes in UTF-8, so title and artist come to 480 bytes a
  // song and 479,520 for 999 songs. The other fields carry that past 524,288, while the number of
  // songs stays below its own limit.
  const long = { title: 'あ'.repeat(100), artist: 'い'.repeat(60) };
  // Rows without an error are expected to succeed. The limits are met from both sides: 1000 songs
  // pass and 1001 do not, and 36 songs are too many for an album only if it is public.
  test.each<[what: string, Track[], Album[], status: number, error?: object]>([
    ['1000 songs', many(1000), [], 200],
    ['1001 songs', many(1001), [], 413, { code: 'err.catalog.too_large', params: { max_tracks: 1000 } }],
    ['too much text', many(999, long), [], 413, { code: 'err.catalog.too_large', params: { max_bytes: 524_288 } }],
    [
      'a public album of 36 songs',
      many(36),
      [
        album(
          'a_1',
          many(36).map(({ id }) => id),
        ),
      ],
      422,
      { code: 'err.album.track_count', params: { album_id: 'a_1', count: 36, min: 1, max: 35 } },
    ],
    [
      'a private album of 36 songs',
      many(36),
      [
        album(
          'a_1',
          many(36).map(({ id }) => id),
          { tvr: false, hide: true },
        ),
      ],
      200,
    ],
  ])('%s', async (_what, tracks, albums, status, error) => {
    const { etag } = (await store(tracks, albums))!;
    const answer = await commit();
    expect([answer.status, answer.json.error]).toEqual([status, error]);
    const stored = [await site.bucket.head('meta/db.json'), await site.bucket.head('meta/catalog.json')];
    // A success rewrites the database and stores a catalog; a refusal must do neither, so the etag
    // is still that of the test's own write.
    expect([stored[0]?.etag !== etag, stored[1] !== null]).toEqual([!error, !error]);
  });

  test('leaves a waiting album out, and its marker says when it is due', async () => {
    const [soon, late] = ['2999-01-01T00:00:00Z', '2999-02-01T00:00:00Z'];
    // The album that is due later comes first, so the marker has to carry the earliest time and
    // not the first it meets.
    const waiting = [album('a_1', ['t_1'], { pub_at: late }), album('a_2', ['t_2'], { pub_at: soon })];
    await store([song('t_1', { pub_at: late }), song('t_2', { pub_at: soon }), song('t_3', { pub_at: OLD })], waiting);
    expect((await commit()).json).toMatchObject({ public_tracks: 1, public_albums: 0 });
    expect((await site.bucket.head('meta/todo_albumpub'))?.customMetadata).toEqual({ at: soon });
    // The time of `t_3` has passed: the song is out, and the plan is struck from the database.
    expect((await database()).tracks['t_3']).not.toHaveProperty('pub_at');
    await store([song('t_1')]);
    await commit();
    // Once no album waits, the marker has to go too.
    expect(await site.bucket.head('meta/todo_albumpub')).toBeNull();
  });

  const [at, other, past] = ['2999-01-01T00:00:00Z', '2999-02-01T00:00:00Z', '2020-01-01T00:00:00Z'];
  // `oldAt` is the time the album waited for, `held` the one its song carries. Only where the two
  // agree did the song wait because of this album and may be released. So with `oldAt` in January
  // and `held` in February the song keeps February.
  test.each<[what: string, oldAt: string | undefined, held: string, others: Album[], after: string | undefined]>([
    ['goes free', at, at, [], undefined],
    ['is taken over by another waiting album', at, at, [album('a_2', ['t_1'], { pub_at: other })], other],
    ['is not taken over by an album that is out', at, at, [album('a_2', ['t_1'], { pub_at: past })], undefined],
    ['is not taken over by an album without it', at, at, [album('a_2', ['t_9'], { pub_at: other })], undefined],
    ['stays when something else holds it', at, other, [], other],
    ['stays when the album never waited', undefined, at, [], at],
  ])('a song that leaves a waiting album %s', (_what, oldAt, held, others, after) => {
    const tracks = { t_1: song('t_1', { pub_at: held }) };
    // The second song is missing from the database and has to be passed over.
    const left = album('a_1', ['t_1', 't_gone'], { pub_at: at });
    const albums = Object.fromEntries(others.map((one) => [one.id, one]));
    // The last argument is the present of this test: an album due in 2020 is out by then, those of
    // 2999 still wait.
    releaseTracks({ tracks, albums } as Partial<Database> as Database, left, oldAt, '2026-01-01T00:00:00Z');
    expect(tracks.t_1.pub_at).toBe(after);
  });
});

test('a strange number of default pictures isn’t believed', async () => {
  // Only the date is faked, so that the real request and its timeout keep running.
  vi.useFakeTimers({ toFake: ['Date'] });
  const count = async (said: unknown) => {
    const takeBack = service.answer('/api/v1/default-images.json', { json: { count: said } });
    const known = await defaultImageCount({ TVR_API_BASE: service.api } as Env);
    takeBack();
    return known;
  };
  const hour = 3_600_000;
  const counts: number[] = [];
  // Each round is half an hour after the last. 42 is remembered, so 43 is never asked for; after
  // an hour 0 is refused and the guess 9963 steps in. The guess is forgotten by the next round,
  // which learns 44 and keeps it past 100,000. Then `many` leads to the guess again, and 45 is
  // believed.
  for (const said of [42, 43, 0, 44, 100_000, 'many', 45]) {
    counts.push(await count(said));
    // Long enough to forget a guess, too short to forget what the service said.
    vi.advanceTimersByTime(hour / 2);
  }
  vi.useRealTimers();
  expect(counts).toEqual([42, 42, 9963, 44, 44, 9963, 45]);
});
