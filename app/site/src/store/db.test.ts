// The database under many writers, in its older forms, and with albums that are still to come out.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Client, Site } from '../../../../local/site/index.ts';
import { loneSite } from '../../../../local/site/ready.ts';
import { addAlbum, addSong, expectOk } from '../../../../local/site/seed.ts';
import type { Album, Database, Track } from './db.ts';

const DB = 'meta/db.json';
const HOUR = 3_600_000;
const WRITERS = 20;

/**
 * All tests share this site and run in order. The first one needs a site without a database, and
 * later ones find the songs that earlier ones left.
 */
let site: Site;
let artist: Client;

beforeAll(async () => {
  ({ site, artist } = await loneSite());
});
// When the start-up fails, `site` is still undefined, and the `?.` keeps this hook from adding an
// error of its own.
afterAll(() => site?.stop());

/**
 * Reads the object straight from the bucket, so that a test sees what was really saved and not
 * what an answer claims.
 */
const stored = async () => (await site.bucket.get(DB))!.json<Database>();
const store = (db: object) => site.bucket.put(DB, JSON.stringify(db));
const state = async () => expectOk(await artist.get('/api/admin/state')).json;

test('of twenty writers at once, each is kept or told of the conflict', async () => {
  const song = (title: string) => ({ title, genres: ['lofi'], duration: 180 });
  const titlesOf = (tracks: Record<string, Track>) => Object.values(tracks).map(({ title }) => title);
  // Grows over all rounds, so a song from the first round that a later write wiped out is noticed
  // too.
  const kept: string[] = [];
  // The first round writes the database that doesn't exist yet, the next ones change it.
  for (const round of ['first', 'second', 'third']) {
    const titles = Array.from({ length: WRITERS }, (_, i) => `${round} ${i}`);
    const answers = await Promise.all(titles.map((title) => artist.ask('POST', '/api/admin/tracks', song(title))));
    // `Promise.all` keeps the order of the requests, so answer `i` belongs to title `i`.
    for (const [i, { status, json }] of answers.entries()) {
      if (status === 201) kept.push(titles[i]!);
      else expect([status, json.error.code]).toEqual([409, 'err.conflict']);
    }
    // Works both ways: a song that was answered with 201 must be there, and one that was answered
    // with 409 must not. Sorted, because the writers may finish in any order.
    expect(titlesOf((await stored()).tracks).sort()).toEqual([...kept].sort());
  }
  // Without this the test would also pass if every writer were told of a conflict.
  expect(kept.length).toBeGreaterThanOrEqual(3);
});

test('pictures, settings and songs that change at the same time do not undo each other', async () => {
  const id = await addSong(artist, { title: 'Old' });
  const changes = [
    artist.ask('PATCH', `/api/admin/tracks/${id}`, { title: 'New' }),
    artist.ask('PATCH', `/api/admin/tracks/${id}`, { duration: 200 }),
    artist.ask('PUT', '/api/admin/site', { description: 'Songs at night' }),
    artist.ask('PUT', '/api/admin/site', { footer: 'Thanks' }),
  ];
  // Any of the four may be refused, so the test doesn't ask for four successes. It asks that
  // exactly the accepted changes are stored: if only the second is refused, `done` is [true,
  // false, true, true], and the duration must not be 200.
  const done = (await Promise.all(changes)).map(({ status }) => status === 200);
  const db = await stored();
  const { title, duration } = db.tracks[id]!;
  const { description, footer } = db.site;
  expect([title === 'New', duration === 200, description === 'Songs at night', footer === 'Thanks']).toEqual(done);
});

test('a database that cannot be read is never replaced', async () => {
  const before = await stored();
  // JSON that breaks off in the middle. Reading it gives an empty list, but a write must fail and
  // leave these very characters in place, since saving a new song into an empty database would
  // lose all the others.
  await site.bucket.put(DB, '{"v":2,"tracks":{"t_1":');
  expect((await state()).tracks).toEqual([]);
  const answer = await artist.ask('POST', '/api/admin/tracks', { title: 'x', genres: ['lofi'], duration: 60 });
  expect([answer.status, answer.json.error.code]).toEqual([500, 'err.server']);
  expect(await (await site.bucket.get(DB))!.text()).toBe('{"v":2,"tracks":{"t_1":');
  expect(site.lines.join('\n')).toContain(DB);
  // Puts the readable database back for the tests that follow.
  await store(before);
});

test('a database of the first format is read as today’s, and stored so by the first look at it', async () => {
  const created_at = '2025-01-01T00:00:00Z';
  const tracks = {
    t_1: { id: 't_1', title: 'a', artist: 'Mia', public: true, created_at },
    t_2: { id: 't_2', title: 'b', artist: 'Ann', public: false, created_at },
  };
  // `kept` is a member that the site doesn't know and has to carry over, while `dirty` must be
  // gone afterwards.
  await store({ v: 1, dirty: true, site: { name: 'Mia' }, tracks, kept: 'as it is' });
  // This request is the first look that converts the database, so it has to come before
  // `stored()`. Only t_2 was not public, hence the count of one track.
  const shown = (await state()).site.vis2_moved;
  expect(shown).toMatchObject({ tracks: 1, albums: 0 });
  // The whole object is compared, so a member too many fails as well. The artist who bears the
  // site's name becomes null, and another one stays.
  expect(await stored()).toEqual({
    v: 2,
    vis2: 1,
    migrated_from: 1,
    updated_at: expect.any(String),
    kept: 'as it is',
    site: { name: 'Mia', artists: [], vis2_moved: shown },
    tracks: {
      t_1: { id: 't_1', title: 'a', artist: null, tvr: true, created_at },
      t_2: { id: 't_2', title: 'b', artist: 'Ann', tvr: false, hide: true, created_at },
    },
    albums: {},
  });
});

/**
 * Songs x, y and z start private and unheard, except those of `heard`. Times are hours from now. What comes out is
 * each song's state: "live", "private", or the hour it waits for.
 */
class Shelf {
  /**
   * Rounded up to the full minute, so it lies less than a minute ahead of now. `pass` makes up for
   * that with its extra minute.
   */
  readonly base = Math.ceil(Date.now() / 60_000) * 60_000;
  readonly ids: Record<string, string> = {};
  #passed = 0;

  /**
   * Takes off what `pass` has moved already, so an hour means the same moment of the story before
   * and after it.
   */
  at = (hour: number) => new Date(this.base + hour * HOUR - this.#passed).toISOString();
  songs = (names: string) => [...names].map((name) => this.ids[name]!);

  async heard(names: string) {
    for (const name of names) this.ids[name] = await addSong(artist, { title: name });
  }
  async album(name: string, songs: string, hour?: number, fields: object = {}) {
    // A song that exists is taken as it is. That is how a song from `heard` stays public, and how
    // two albums come to share one song.
    for (const song of songs) this.ids[song] ??= await addSong(artist, { title: song, vis: 'private' });
    const pub_at = hour && this.at(hour);
    // `fields` comes last, so a case can replace `vis` or any other default.
    this.ids[name] = await addAlbum(artist, this.songs(songs), { title: name, vis: 'all', pub_at, ...fields });
  }
  async change(name: string, fields: object) {
    // Albums have capital names and songs small ones, and capitals sort before "a": "B" goes to
    // albums, "x" to tracks.
    const kind = name < 'a' ? 'albums' : 'tracks';
    expectOk(await artist.ask('PATCH', `/api/admin/${kind}/${this.ids[name]}`, fields));
  }
  async drop(name: string) {
    expectOk(await artist.ask('DELETE', `/api/admin/albums/${this.ids[name]}`));
  }
  /** Moves the stored times into the past, which is what the site sees when time goes by. */
  async pass(hours: number) {
    const db = await stored();
    // The extra minute makes an hour surely over. At 12:00:10 the base is 12:01:00 and hour 1 is
    // 13:01:00; moved by 61 minutes it becomes 12:00:00, which is past, while hour 2 becomes
    // 13:00:00 and is still to come.
    this.#passed += hours * HOUR + 60_000;
    for (const id of Object.values(this.ids)) {
      // A dropped album keeps its id here but is in neither list, so it is passed over.
      const item: Album | Track | undefined = db.albums[id] ?? db.tracks[id];
      if (item?.pub_at) {
        item.pub_at = new Date(Date.parse(item.pub_at) - hours * HOUR - 60_000).toISOString().replace('.000', '');
      }
    }
    await store(db);
    // Comes after the store, so that the site works with the moved times.
    expectOk(await artist.ask('POST', '/api/admin/commit'));
  }
  /** As the public catalog has it, and where it hasn't, as the artist sees it. */
  async look() {
    const catalog = (await site.client().get('/.well-known/tavrin/catalog.json')).json;
    const live = new Set(catalog.tracks.map(({ id }: Track) => id));
    const { tracks } = await stored();
    // The catalog decides first, whatever the stored fields say. "public" means marked as public
    // yet missing from the catalog; no case expects it, so it shows up as a failure.
    const stateOf = ({ id, pub_at, tvr }: Track) => {
      if (live.has(id)) return 'live';
      // Adding the moved time back gives the hour as the case wrote it: hour 2 after `pass(1)` is
      // stored 61 minutes earlier, and with those 61 minutes added it reads 2 again.
      return pub_at ? (Date.parse(pub_at) + this.#passed - this.base) / HOUR : tvr ? 'public' : 'private';
    };
    // Names that the case never used are left out, so a result lists just its own songs.
    return Object.fromEntries(
      [...'xyz'].flatMap((name) => (this.ids[name] ? [[name, stateOf(tracks[this.ids[name]!]!)]] : [])),
    );
  }
}

/**
 * The table below is built before the site has started, so a step is only a function that waits
 * for its shelf.
 */
type Step = (shelf: Shelf) => Promise<void>;
const heard =
  (songs: string): Step =>
  (shelf) =>
    shelf.heard(songs);
const album =
  (name: string, songs: string, hour?: number, fields?: object): Step =>
  (shelf) =>
    shelf.album(name, songs, hour, fields);
/**
 * `fields` is a function because ids and times come from the shelf, which doesn't exist until the
 * case runs.
 */
const change =
  (name: string, fields: (shelf: Shelf) => object): Step =>
  (shelf) =>
    shelf.change(name, fields(shelf));
const drop =
  (name: string): Step =>
  (shelf) =>
    shelf.drop(name);
const pass =
  (hours: number): Step =>
  (shelf) =>
    shelf.pass(hours);

// Steps run from left to right, and the result is the state after the last one. In "the first of
// two albums brings the song out", x is on A for hour 1 and on B for hour 2, y only on B; after
// one hour A is due, so x is live and y still waits for 2.
test.each<[what: string, steps: Step[], result: object]>([
  ['an album to come holds its songs back', [album('A', 'xy', 1)], { x: 1, y: 1 }],
  ['and brings them out when its time comes', [album('A', 'xy', 1), pass(1)], { x: 'live', y: 'live' }],
  ['a song that was out already stays out', [heard('x'), album('A', 'xy', 1)], { x: 'live', y: 1 }],
  ['a later time moves the songs too', [album('A', 'x', 1), change('A', (s) => ({ pub_at: s.at(2) }))], { x: 2 }],
  ['an earlier time as well', [album('A', 'x', 2), change('A', (s) => ({ pub_at: s.at(1) }))], { x: 1 }],
  ['no time brings them out', [album('A', 'x', 1), change('A', () => ({ pub_at: '' }))], { x: 'live' }],
  ['a past time too', [album('A', 'x', 1), change('A', (s) => ({ pub_at: s.at(-1) }))], { x: 'live' }],
  [
    'a song taken off the list is let go',
    [album('A', 'xy', 1), change('A', (s) => ({ track_ids: s.songs('y') }))],
    { x: 'live', y: 1 },
  ],
  [
    'a song put on the list is held',
    [
      album('A', 'x', 1),
      album('B', 'y', undefined, { vis: 'private' }),
      change('A', (s) => ({ track_ids: s.songs('xy') })),
    ],
    { x: 1, y: 1 },
  ],
  ['of two albums the last one holds the song', [album('A', 'x', 1), album('B', 'x', 2)], { x: 2 }],
  ['without it the song waits for the other', [album('A', 'x', 1), album('B', 'x', 2), drop('B')], { x: 1 }],
  [
    'also when it is only taken off the list',
    [album('A', 'x', 1), album('B', 'xy', 2), change('B', (s) => ({ track_ids: s.songs('y') }))],
    { x: 1, y: 2 },
  ],
  [
    'the first of two albums brings the song out',
    [album('A', 'x', 1), album('B', 'xy', 2), pass(1)],
    { x: 'live', y: 2 },
  ],
  [
    'a private album brings nothing out',
    [album('B', 'x', 2), album('A', 'x', 1, { vis: 'private' }), change('B', () => ({ tvr: true })), pass(1)],
    { x: 2 },
  ],
  [
    'a private album without a time lets nothing out early',
    [
      album('B', 'x', 2),
      album('A', 'x', 1, { vis: 'private' }),
      change('B', () => ({ tvr: true })),
      change('A', () => ({ pub_at: null })),
    ],
    { x: 2 },
  ],
  [
    'a song moved to another album waits for that',
    [album('A', 'xz', 1), album('B', 'y', 2), change('x', (s) => ({ album_id: s.ids['B'] }))],
    { x: 2, y: 2, z: 1 },
  ],
  [
    'moved out of all albums it is let go',
    [album('A', 'xy', 1), change('x', () => ({ album_id: null }))],
    { x: 'live', y: 1 },
  ],
  ['a live album holds nothing back', [album('A', 'x', 1), album('B', 'x')], { x: 'live' }],
  [
    'a deleted album lets its songs go as they are',
    [album('A', 'x', 1, { vis: 'private' }), drop('A')],
    { x: 'private' },
  ],
  [
    'an album made private hides its songs',
    [album('A', 'x'), change('A', () => ({ vis: 'private' }))],
    { x: 'private' },
  ],
])('%s', async (_what, steps, result) => {
  // A new shelf for each case starts without names. The songs of earlier cases stay in the
  // database, but `look` goes by the ids of this shelf and doesn't see them.
  const shelf = new Shelf();
  // One after the other, since a step uses ids made by earlier ones and the order of the albums
  // decides which of them holds a song.
  for (const step of steps) await step(shelf);
  expect(await shelf.look()).toEqual(result);
});
