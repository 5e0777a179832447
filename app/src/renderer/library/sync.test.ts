/// <reference types="node" />
// A listener's playlists in the running player: made on one computer, public on the service, changed on another one and
// on the web, over a line that fails now and then.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { generateSnapshot } from '../../../../local/demo/catalog.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../../shell/driver.ts';
import type { MyPlaylist } from './state.ts';

// One sync may be waited for up to a minute and the second test makes over ten of them, so the
// limits lie far above the usual few seconds.
vi.setConfig({ testTimeout: 300_000, hookTimeout: 120_000 });

const MIA = { email: 'mia@example.com', password: 'secret1', name: 'Mia' };
const BEN = { email: 'ben@example.com', password: 'secret2', name: 'Ben' };
const PATIENT = { timeout: 60_000, interval: 30 };
const LISTS = '/api/v1/me/playlists';

let service: Service;
/**
 * Neither the players nor the service start afresh between tests: the second test needs the
 * playlist and the login that the first one leaves on computer 0, so the order of the tests
 * matters.
 */
let computers: Player[];
let songs: number[];

beforeAll(async () => {
  service = await startService({
    catalog: (home) =>
      generateSnapshot({
        tracks: 200,
        now: Date.now(),
        base: home,
        picture: () => '',
        audio: (key) => `${home}/a/${key}`,
        lyrics: () => '',
        home: (handle) => `https://${handle}.example/`,
      }),
  });
  songs = service.snapshot().tracks.map(({ id }) => id);
  for (const member of [MIA, BEN]) service.addMember(member);
  computers = await Promise.all([1, 2].map(() => startPlayer({ env: { TVR_BASE: service.url } })));
  // The tab chips are drawn even before there are songs, so this proves that the panel stands, not
  // that the catalog has come.
  for (const { page } of computers) await page.waitFor('#library [data-filter]');
});
afterAll(async () => {
  // This hook runs even when the start failed, and then `computers` and `service` may never have
  // been set.
  await Promise.all((computers ?? []).map((player) => player.kill()));
  await service?.close();
});

/**
 * The selector goes along as an argument because the function runs in the page and can't see
 * variables from here. A missing element gives an empty text, so a waiting caller just looks
 * again.
 */
const text = ({ page }: Player, selector: string) =>
  page.evaluate((selector) => document.querySelector(selector)?.textContent ?? '', selector);
const says = (player: Player, selector: string, wanted: string) =>
  vi.waitFor(async () => expect(await text(player, selector)).toContain(wanted), PATIENT);
const toasts = (player: Player, wanted: string) => says(player, '#toast', wanted);
const stored = ({ page }: Player) => page.evaluate<MyPlaylist[]>(`JSON.parse(localStorage.getItem('tvr.mypl'))`);
/** The calls for playlists since the last look. */
function calls(): string[] {
  // Taking everything out of the log makes each look start where the last one ended. Requests for
  // other paths are dropped with it.
  const made = service.requests.splice(0).filter(({ path }) => path.startsWith(LISTS));
  // A call to the bare path leaves "GET " and is trimmed to "GET"; one to number 7 becomes "POST
  // /7/set".
  return made.map(({ method, path }) => `${method} ${path.slice(LISTS.length)}`.trim());
}

async function signIn(player: Player, { email, password } = MIA) {
  const login = await vi.waitFor(async () => {
    const found = (await player.windows()).find(({ url }) => url.includes('/login'));
    expect(found).toBeDefined();
    return player.pageOf(found!.id);
  }, PATIENT);
  await login.type('[name=email]', email);
  await login.type('[name=password]', password);
  await login.click('button');
}

/** Presses the sync in the library and waits for its last word. */
async function sync(player: Player): Promise<string> {
  await player.page.click('.lib-sync [data-plsync]');
  return vi.waitFor(async () => {
    const said = await text(player, '#toast');
    // A failed sync is a last word too, so it is returned for the caller to compare. Toasts such
    // as "Added to" don't match and the wait goes on.
    expect(said).toMatch(/^(Synced|Everything|Couldn't)/);
    return said;
  }, PATIENT);
}

test('the tenth song', async () => {
  const player = computers[0]!;
  const { page } = player;
  // Nine songs of the catalog are one short of the ten at which the suggestion is expected; the
  // two text ids stand for songs of this computer. Without `sid` the first sync has to create the
  // playlist.
  const road = { id: 1, t: 'Road', tr: [...songs.slice(0, 9), 'L:a', 'L:b'], at: 1 };
  await page.evaluate((list) => {
    localStorage.setItem('tvr.mypl', JSON.stringify([list]));
    localStorage.setItem('tvr.libTab', '"playlist"');
    // The stored playlists and the tab are read once, when the state module loads, so the page
    // must start again to see them.
    location.reload();
  }, road);
  await says(player, '.item', 'Road');
  await page.click('[data-act=acct-login]');
  await signIn(player);
  await page.waitFor('[data-act=acct-menu]');

  await page.type('#q', String(service.snapshot().tracks[9]!.t));
  await page.click(`[data-add="${songs[9]}"]`);
  await page.click('[data-addto="1"]');
  await toasts(player, 'Added to "Road".');
  // The list now holds 12 entries, but the suggestion counts the known songs of the catalog: 9 + 1
  // = 10.
  await says(player, '.dlg', '“Road” has 10 songs.');
  await page.click('.dlg [data-dlg=yes]');
  // The first yes doesn't publish yet: two entries are not of the catalog, so `publishMy` asks
  // again, with 10 + 2 = 12. It counts those two from the list itself, whether the page knows them
  // or not.
  await says(
    player,
    '.dlg',
    'This playlist has 12 songs. The 10 TAVRIN songs will be public; the 2 songs from this PC stay on this PC.',
  );
  await page.click('.dlg [data-dlg=yes]');
  await toasts(player, '"Road" will go public when you sync with your personal channel.');
  // Publishing has so far only marked the playlist. This look also empties the log for the exact
  // list of calls after the sync.
  expect(calls()).toEqual([]);

  await page.click('.item[data-open=mypl]');
  await says(player, '#center', 'Saved on this PC');
  expect(await sync(player)).toBe('Synced — 1 sent, 0 received.');
  const [list] = service.members[0]!.playlists;
  expect(calls()).toEqual(['GET', 'POST', `POST /${list!.id}/set`, `POST /${list!.id}`]);
  expect(list).toMatchObject({ title: 'Road', track_ids: songs.slice(0, 10), is_public: true });
  await page.click('[data-act=pl-view]');
  expect((await player.records()).at(-1)).toMatchObject({ url: `${service.url}/playlist/${list!.id}` });

  expect(await sync(player)).toBe('Everything is up to date.');
  // The log was emptied after the first sync, so these two requests are all that a sync without
  // changes may cost.
  expect(service.requests.map(({ path }) => path)).toEqual([LISTS, '/api/v1/me']);
});

test('two computers and the web in turns, and every call is cut once', async () => {
  const [home, office] = computers as [Player, Player];
  await office.page.click('[data-filter=playlist]');
  await office.page.click('.lib-sync [data-plsync]');
  await signIn(office);
  // The sync was pressed before anyone had signed in; it must go on by itself after the login,
  // without a second press.
  await toasts(office, 'Synced — 0 sent, 1 received.');

  const web = () => service.members[0]!.playlists.find(({ title }) => title === 'Road')!;
  const tracks = new Map(service.snapshot().tracks.map((track) => [track.id, track.t]));
  const open = async ({ page }: Player) => {
    await page.waitFor(() => document.querySelector('.item[data-open=mypl]'));
    await page.evaluate(() => {
      const items = [...document.querySelectorAll<HTMLElement>('.item[data-open=mypl]')];
      // The playlist is found by its title, because each computer gives its own local numbers and
      // may hold other playlists besides.
      items.find((item) => item.textContent!.startsWith('Road'))!.click();
    });
  };
  const add = async (player: Player, song: number) => {
    const { page } = player;
    // Selecting the old words lets the typing replace them instead of adding to them.
    await page.evaluate(() => document.querySelector<HTMLInputElement>('#q')!.select());
    await page.type('#q', tracks.get(song)!);
    await page.click(`[data-add="${song}"]`);
    await page.evaluate(() => {
      const lists = [...document.querySelectorAll<HTMLElement>('[data-addto]')];
      lists.find((list) => list.textContent!.startsWith('Road'))!.click();
    });
    await toasts(player, 'Added to "Road".');
  };
  const remove = async (player: Player, song: number) => {
    await open(player);
    await player.page.click(`[data-rm="${song}"]`);
    await toasts(player, 'Removed from "Road".');
  };
  const { id } = web();
  // With `times: 1` just the next call to that route fails, so a later sync can get through.
  const cut = (route: string, how: object) => service.answer(route, { ...how, times: 1 });
  const failed = "Couldn't match right now. Please try again in a moment.";
  const [first, second, third, ...others] = songs as [number, number, number, ...number[]];
  // `others` begins at the fourth song, so these four are `songs[23]` to `songs[26]`, none of them
  // among the ten in the playlist.
  const [a, b, c, d] = others.slice(20) as [number, number, number, number];

  await add(home, a);
  cut(`POST ${LISTS}/${id}/set`, { lose: true });
  expect(await sync(home)).toBe(failed);

  // The office receives the song although the other computer was told of a failure: with `lose`
  // the change arrives and its answer doesn't.
  expect(await sync(office)).toBe('Synced — 0 sent, 1 received.');
  await remove(office, a);
  await add(office, b);
  cut(`POST ${LISTS}/${id}/set`, { cut: true });
  expect(await sync(office)).toBe(failed);

  // This is the change on the web, made straight in the service: one song put in front and the
  // first one taken out.
  web().track_ids = [c, ...web().track_ids.filter((id) => id !== first)];
  await remove(home, second);
  cut(`GET ${LISTS}`, { lose: true });
  expect(await sync(home)).toBe(failed);
  await remove(office, third);
  await add(home, d);

  // Home comes twice because the office sends its own changes after home's first turn.
  for (const player of [home, office, home]) await sync(player);
  // Of the ten songs the first three were removed in three different places, which leaves seven;
  // `c`, `d` and `b` were added. `a` was added and removed again, so it must not come back.
  const wanted = [c, ...songs.slice(3, 10), d, b];
  expect(web().track_ids.toSorted()).toEqual(wanted.toSorted());
  for (const [player, files] of [
    [home, ['L:a', 'L:b']],
    [office, []],
  ] as const) {
    const road = (await stored(player)).find(({ t }) => t === 'Road')!;
    // Here the order counts: the service's songs as they stand there, then the files. Those of the
    // home computer never travelled, so the office has none.
    expect(road).toMatchObject({ tr: [...web().track_ids, ...files], dirty: 0, pub: true });
  }

  // The playlist is deleted at the office; the word of it is lost twice.
  await open(office);
  await office.page.waitFor('[data-delmy]');
  // Both presses at once: the question stands for three seconds, and the computer may be slow.
  await office.page.evaluate(() => {
    // The first click marks the button as armed at once, so the second one in the same run already
    // deletes.
    for (let press = 0; press < 2; press++) document.querySelector<HTMLElement>('[data-delmy]')!.click();
  });
  for (const how of [{ cut: true }, { lose: true }]) {
    cut(`POST ${LISTS}/${id}/delete`, how);
    expect(await sync(office)).toBe(failed);
  }
  await sync(office);
  await sync(home);
  expect(service.members[0]!.playlists).toEqual([]);
  // The last playlist was deleted, or only the default one was left; either way `saveMy` never
  // keeps an empty list.
  expect((await stored(office)).map(({ t }) => t)).toEqual(['My playlist']);
  // Home must not lose its copy when the playlist is deleted elsewhere: it stays as a private one,
  // with 0 for its number on the service.
  expect(await stored(home)).toMatchObject([{ t: 'Road', pub: false, sid: 0 }]);
});

test('who signs in on the same computer gets none of the playlists of the other, and takes none away', async () => {
  const player = computers[1]!;
  const { page } = player;
  const titles = () => service.members.map(({ playlists }) => playlists.map(({ title }) => title));
  await page.evaluate(
    (tr) => {
      localStorage.setItem('tvr.mypl', JSON.stringify([{ id: 1, t: 'Road', tr, at: 1 }]));
      location.reload();
    },
    songs.slice(0, 3),
  );
  await says(player, '.item', 'Road');
  expect(await sync(player)).toBe('Synced — 1 sent, 0 received.');

  await page.click('[data-act=acct-menu]');
  await page.click('[data-act=acct-logout]');
  await page.click('[data-act=acct-login]');
  await signIn(player, BEN);
  await toasts(player, 'Ben');
  // The playlist carries a number from the first member's account. It must neither be sent to the
  // second account nor count as deleted because that account lacks it.
  expect(await sync(player)).toBe('Everything is up to date.');
  expect([titles(), (await stored(player)).map(({ t }) => t)]).toEqual([[['Road'], []], ['Road']]);
});
