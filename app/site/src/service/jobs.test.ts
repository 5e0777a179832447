// What a site owes is done by the clock, with nobody touching the site: alone on its deployment, and as one of several.
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { addAlbum, addSong } from '../../../../local/site/seed.ts';
import type { Album, Database, Track } from '../store/db.ts';
import { groupLoose } from './jobs.ts';

const MINUTE = 60_000;

// Both kinds run the same tests, each on a site of its own. Within a kind the tests share the
// site, its clock and its songs, so their order counts: the last one closes and deletes the site,
// and its number of audio files includes songs from the tests before.
describe.each(['one site', 'several'])('a deployment with %s', (kind) => {
  let ready: ReadySite;
  let site: Site;
  let service: Service;
  let artist: Client;
  /** How far the site's clock is ahead. */
  let ahead = 0;

  beforeAll(async () => {
    const made = await readySite({ env: { TVR_MULTI: kind === 'several' ? '1' : '0', TVR_SLOT_SEED: 'site_42' } });
    ready = made;
    ({ site, service, artist } = made);
    // What every instance looks after once in a while is done with.
    await site.scheduled();
  });
  afterAll(() => ready?.close());

  const catalog = async () => (await artist.get('/.well-known/tavrin/catalog.json')).json;
  const titles = async () => (await catalog()).tracks.map(({ title }: Track) => title);
  // The site's clock as seen from here: later moves this value and the site together. The job is
  // handed its time separately, so a test can run it for one minute while the clock stands at
  // another.
  const now = () => Date.now() + ahead;
  const later = async (minutes: number) => {
    ahead += minutes * MINUTE;
    await site.later(minutes * MINUTE);
  };

  test('a new games server shows on the page, though nobody changed the site', async () => {
    const games = 'https://games.test/games/';
    const isShown = async () => (await artist.get('/')).text.includes(`"games":"${games}"`);
    expect(await isShown()).toBe(false);
    // Just the service's document changes. No request commits anything on the site, so the run of
    // the job has to bring the address in.
    service.documents.versions = { games: { u: games } };
    const today = new Date(now());
    // The minute of this deployment.
    await site.scheduled(Date.UTC(today.getUTCFullYear(), today.getUTCMonth(), today.getUTCDate(), 15, 1));
    expect(await isShown()).toBe(true);
  });

  test('uploads whose last one never came are committed after two minutes', async () => {
    // A deferred upload stores the database and a marker but makes no catalog. The first run finds
    // the marker too fresh; two minutes later the commit is made up for.
    await addSong(artist, { title: 'Left behind' }, undefined, '?defer=1');
    await site.scheduled(now());
    expect(await titles()).not.toContain('Left behind');
    await later(2);
    await site.scheduled(now());
    expect(await titles()).toContain('Left behind');
  });

  test('a scheduled album comes out in its minute', async () => {
    // The second full minute from now, more than one and at most two minutes away: at 12:00:20 it
    // is 12:02:00. Being a whole minute, its text ends in .000, which is cut off below.
    const at = (Math.floor(now() / MINUTE) + 2) * MINUTE;
    // Private by itself, so the title can reach the catalog only through the album's release.
    const song = await addSong(artist, { title: 'At last', vis: 'private' });
    await addAlbum(artist, [song], { vis: 'all', pub_at: new Date(at).toISOString().replace('.000', '') });
    await site.scheduled(now());
    // Half a minute before the release, 12:01:30 in the example; the 0.6 minutes further down lead
    // to 12:02:06.
    await later((at - now()) / MINUTE - 0.5);
    await site.scheduled(at - MINUTE);
    expect(await titles()).not.toContain('At last');
    await later(0.6);
    const pings = service.calls('POST /api/v1/ping').length;
    await site.scheduled(at);
    expect(await titles()).toContain('At last');
    await service.until('POST /api/v1/ping', pings + 1);
    // The run of the next minute must not announce the release again, so the number of pings
    // stays.
    await site.scheduled(at + MINUTE);
    expect(service.calls('POST /api/v1/ping')).toHaveLength(pings + 1);
  });

  test('a ping that failed is sent again, and a lost registration made anew', async () => {
    service.answer('POST /api/v1/ping', { status: 404, json: { ok: false }, times: 1 });
    const registered = service.calls('POST /api/v1/sites/auto').length;
    await addSong(artist, { title: 'Unheard of' });
    const refuse = service.answer('POST /api/v1/sites/auto', { status: 503, times: 1 });
    // How many runs it takes isn't fixed. Each round moves the clock by a minute and runs the job,
    // until the 404 has led to a try at registering, which gets the 503.
    await expect
      .poll(async () => {
        await later(1);
        await site.scheduled(now());
        return service.calls('POST /api/v1/sites/auto').length;
      })
      .toBe(registered + 1);
    refuse();
    // After the refusal nine minutes are too short for another try; eleven are enough.
    await later(9);
    await site.scheduled(now());
    expect(service.calls('POST /api/v1/sites/auto')).toHaveLength(registered + 1);
    await later(2);
    await site.scheduled(now());
    expect(service.calls('POST /api/v1/sites/auto')).toHaveLength(registered + 2);
    expect((await artist.get('/api/admin/state')).json.tvr).toMatchObject({ state: 'ok' });
    // Takes back the eleven minutes and one round of the poll; further rounds stay on the clock.
    await later(-12);
  });

  test('a closed site does nothing, and a deleted one only goes on losing its files', async () => {
    const [known] = service.sites;
    await addSong(artist, { title: 'Too late' }, undefined, '?defer=1');
    // A deletion that was refused has no part in what follows.
    await site.refuseWrites(1);
    expect((await service.command(known!.id, 'delete')).status).toBe(500);
    await site.refuseWrites();
    expect((await service.command(known!.id, 'close')).status).toBe(200);
    // Longer than the two minutes after which a deferred upload is committed, so the silence that
    // follows is due to the closing.
    await later(3);
    const before = service.requests.length;
    // Markers are left out of the comparison, so a run may clear them.
    const kept = Object.keys(await site.contents()).filter((key) => !key.startsWith('_todo/'));
    await site.scheduled(now());
    expect(service.requests.slice(before)).toEqual([]);
    expect(Object.keys(await site.contents())).toEqual(expect.arrayContaining(kept));

    await site.refuseWrites(3);
    expect((await service.command(known!.id, 'delete')).status).toBe(200);
    await site.refuseWrites();
    await site.scheduled(now() + MINUTE);
    // With several sites the keys of this one begin with its id; the empty prefix matches the
    // whole bucket.
    const prefix = kind === 'several' ? `s/${artist.cookies.get('tvr_site')}/` : '';
    const left = Object.keys(await site.contents()).filter((key) => key.startsWith(prefix));
    const names = left.map((key) => key.slice(prefix.length).replace(/^audio\/t_.*/, 'audio/…'));
    const shared = ['meta/admin.json', 'meta/fields_check'];
    // Four audio files for the four songs added since the start. The database is gone by now,
    // while the list of titles and the link remain.
    expect(names.filter((key) => !shared.includes(key))).toEqual([
      'audio/_list.json',
      ...Array(4).fill('audio/…'),
      'meta/tvr.json',
    ]);
    const list = await (await site.bucket.get(`${prefix}audio/_list.json`))!.json<{ tracks: Track[] }>();
    expect(list.tracks.map(({ title }) => title)).toContain('Too late');
    expect((await service.command(known!.id, 'delete')).status).toBe(200);
    await site.scheduled(now() + 2 * MINUTE);
    // The repeated deletion finds no database any more, so a list made anew would lose the titles.
    expect(await (await site.bucket.get(`${prefix}audio/_list.json`))!.json()).toEqual(list);
    expect((await artist.get('/', { accept: 'text/html' })).status).toBe(410);
  });
});

describe('songs without an album', () => {
  const NOW = Date.parse('2026-05-02T12:00:00Z');
  // At NOW this song is 36 hours old and gets its album; the one created at 13:00 the day before
  // is 23 hours old and still waits.
  const song = (id: string, fields: Partial<Track> = {}): Partial<Track> => ({
    ...{ id, title: `Song ${id}`, artist: null, tvr: true, created_at: '2026-05-01T00:00:00Z' },
    ...fields,
  });
  const group = (tracks: Partial<Track>[], albums: Partial<Album>[] = [], name = 'Mia') => {
    // Copies, so that what groupLoose changes doesn't reach the objects that a test compares with
    // afterwards.
    const byId = (list: { id?: string }[]) => Object.fromEntries(list.map((one) => [one.id, structuredClone(one)]));
    const db = { site: { name }, tracks: byId(tracks), albums: byId(albums) } as unknown as Database;
    // One call has to settle everything: the second, on the same database, must report that
    // nothing changed.
    expect([groupLoose(db, NOW), groupLoose(db, NOW)]).toEqual([true, false]);
    return Object.values(db.albums);
  };

  // An undefined album means that none is made. Where creation times are equal the id decides: t_3
  // is the oldest, then t_1 comes before t_2 although it was given later.
  test.each<[what: string, tracks: Partial<Track>[], album: Partial<Album> | undefined]>([
    ['one song gives its title', [song('t_1')], { title: 'Song t_1', track_ids: ['t_1'], tvr: true }],
    [
      'several take the name of the site, the oldest first',
      [song('t_2'), song('t_1'), song('t_3', { created_at: '2026-04-01T00:00:00Z' })],
      { title: 'Mia', track_ids: ['t_3', 't_1', 't_2'], created_at: '2026-04-01T00:00:00Z' },
    ],
    [
      'one private song makes it private',
      [song('t_1'), song('t_2', { tvr: false, hide: true })],
      { tvr: false, hide: true },
    ],
    ['a common artist stays', [song('t_1', { artist: 'Tom' }), song('t_2', { artist: 'Tom' })], { artist: 'Tom' }],
    ['different artists don’t', [song('t_1', { artist: 'Tom' }), song('t_2')], { artist: null }],
    [
      'it came out with its first song',
      [song('t_1', { published_at: '2026-05-01T09:00:00Z' })],
      { published_at: '2026-05-01T09:00:00Z' },
    ],
    ['a song of this morning waits', [song('t_1', { created_at: '2026-05-01T13:00:00Z' })], undefined],
  ])('%s', (_what, tracks, album) => {
    const made = group(tracks);
    expect(made).toHaveLength(album ? 1 : 0);
    if (album) expect(made[0]).toMatchObject(album);
  });

  test('songs in an album stay there, and an empty album goes', () => {
    const albums = [
      { id: 'a_1', track_ids: ['t_1'] },
      { id: 'a_2', track_ids: [] },
    ];
    // The change that group expects of the first call is the removal of a_2, as t_1 already has
    // its album.
    expect(group([song('t_1')], albums)).toEqual([albums[0]]);
  });
});
