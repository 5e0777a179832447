// The library panel and the listener's own playlists, as a listener works with them.
import { afterEach, expect, test } from 'vitest';
import { demoCatalog, type OpenPage, openPage, type PageOptions } from '../testing/harness.ts';
import type { LibraryPage } from '../testing/librarypage.ts';

/**
 * Exists only in the opened page, so it can be used only inside the functions given to
 * `page.evaluate`.
 */
declare const library: LibraryPage;

const catalog = demoCatalog(200);
const ids = catalog.tracks.map(({ id }) => id);
const [a, b, c, d] = ids as [number, number, number, number];
const titleOf = (id: number) => catalog.tracks.find((track) => track.id === id)!.t!;
/**
 * An id that the demo catalog doesn't have, for songs that were liked or heard once and are no
 * longer there.
 */
const GONE = 99_999_999;

let opened: OpenPage;
afterEach(() => opened.close());

/**
 * Every test goes through here, because `opened` is what gets closed afterwards. The options are
 * spread last, so a test may bring its own snapshot.
 */
async function open(store: Record<string, unknown>, options: PageOptions = {}) {
  const entry = new URL('../testing/librarypage.ts', import.meta.url);
  opened = await openPage({ snapshot: catalog, entry, store, ...options });
  const { page } = opened;
  return {
    ...opened,
    items: () => page.locator('.item b').allTextContents(),
    rows: () => page.locator('#center .trow[data-id] .title b').allTextContents(),
    toast: () => page.locator('#toast').textContent(),
    playing: () => page.evaluate(() => [library.S.cur, library.S.ctx?.kind, library.S.queue.length]),
    // Reads the storage and not the state in memory, so what is checked has really been saved.
    my: () => page.evaluate(() => JSON.parse(localStorage.getItem('tvr.mypl')!)),
  };
}

const road = (more = {}) => ({ id: 1, t: 'Road', tr: [a, b], at: 1, ...more });

test('likes and history', async () => {
  // Newest first, with `a` heard twice and one song that the catalog lacks.
  const heard = [a, b, a, GONE, c].map((id, i) => ({ id, at: 100 - i, ctx: '' }));
  // `d` has no time and therefore comes last: c, b, a, d. The missing song has the latest time but
  // gets no row.
  const likeAt = { [a]: 1, [b]: 2, [c]: 3, [GONE]: 4 };
  const { page, items, playing, rows } = await open({
    libTab: 'albums',
    likes: [d, a, GONE, b, c],
    likeAt,
    history: heard,
  });
  expect(await items()).toEqual(['Liked Songs', ...[c, b, a, d].map(titleOf)]);
  // The count takes in the missing song, though only four can be shown and played.
  expect(await page.locator('.item .sub').first().textContent()).toBe('5 songs');

  await page.click(`[data-lplay="${b}"]`);
  expect(await playing()).toEqual([b, 'liked', 4]);
  expect(await page.locator('.item.playing b').textContent()).toBe(titleOf(b));
  await page.click('[data-filter=hist]');
  // `b` leads because it was played just now. Each song appears once, however often it was heard.
  expect(await items()).toEqual([b, a, c].map(titleOf));
  await page.click(`[data-lplay="${c}"]`);
  expect(await playing()).toEqual([c, 'recent', 3]);

  await page.click('[data-filter=liked]');
  await page.click('.item[data-open=liked]');
  expect(await rows()).toEqual([c, b, a, d].map(titleOf));
  await page.click(`#center [data-like="${b}"]`);
  // The panel follows a like taken back on the page, without being opened again.
  expect(await items()).toEqual(['Liked Songs', ...[c, a, d].map(titleOf)]);
  await page.click('[data-filter=pc]');
  expect(await page.locator('h1').textContent()).toBe('My Music');
  expect(await page.locator('.item.cur b').textContent()).toBe('Music files on this PC');
});

test('adding songs', async () => {
  // Twelve songs, of which the playlist already has the first three, so adding the whole album
  // brings nine.
  const album = { ...catalog.albums[0]!, tr: ids.slice(0, 12) };
  const { page, toast, my, calls } = await open(
    { mypl: [road({ tr: album.tr.slice(0, 3), sid: 5 }), { id: 4, t: 'Other', tr: [], at: 1 }], libTab: 'playlist' },
    { now: '2026-03-14T21:04:00', settings: { install: 'x-1' }, snapshot: { ...catalog, albums: [album] } },
  );
  const add = async (button: string, list: string) => {
    await page.click(button);
    await page.click(`[data-addto] >> text=${list}`);
  };
  const song = `#center [data-add="${album.tr[0]}"]`;
  await page.evaluate((id) => library.go({ name: 'album', id }), album.id);
  await add('#center [data-addall]', 'Road');
  expect(await toast()).toBe(`Added ${album.tr.length - 3} songs to "Road".`);
  // `was` keeps the songs from before the change, next to the mark that there is something to
  // sync.
  expect((await my())[0]).toMatchObject({ tr: album.tr, dirty: 1, was: { track_ids: album.tr.slice(0, 3) } });
  // The suggestion comes once, and never again where the listener says so.
  await page.clock.runFor(500);
  await page.click('.dlg .box');
  await page.click('.dlg [data-dlg=no]');
  // The refusal is stored under the id of this installation, as given in the settings above.
  expect(calls('setSettings')).toEqual([[{ seen: { plPublic: 'x-1' } }]]);
  // The second playlist gets just as many songs, so only the refusal can keep the dialog away.
  await add('#center [data-addall]', 'Other');
  await page.clock.runFor(500);
  expect(await page.locator('.dlg').count()).toBe(0);

  await add(song, 'Road');
  expect(await toast()).toBe('Already in "Road".');
  await page.click(song);
  await page.click('[data-newlist]');
  expect(await page.locator('#new-list input').inputValue()).toBe('My playlist 3');
  await page.keyboard.type(`  ${'n'.repeat(70)}`);
  await page.keyboard.press('Enter');
  // The field holds 60 characters: two spaces and 58 letters. The spaces are then trimmed. The new
  // id is one above the highest, which is 4.
  expect((await my())[2]).toMatchObject({ id: 5, t: 'n'.repeat(58), tr: [album.tr[0]], dirty: 1 });
});

test('a song of this computer changes nothing on the service; deleting takes two presses and leaves a fresh list', async () => {
  const { page, my, toast } = await open(
    { mypl: [road({ tr: [a, b, 'L:x'], sid: 7 })], libTab: 'playlist' },
    { now: '2026-03-14T21:04:00' },
  );
  // The song is put into the state by hand, since the snapshot has only catalog songs.
  await page.evaluate(() => library.S.tr.set('L:x', { id: 'L:x', t: 'Kitchen', a: 'Mina', loc: 1 } as never));
  await page.click('.item[data-open=mypl]');
  await page.click('[data-rm="L:x"]');
  // An exact comparison: taking out a song of this computer leaves no `dirty` mark behind.
  // Removing a catalog song, just below, does.
  expect(await my()).toEqual([road({ sid: 7 })]);
  await page.click(`[data-rm="${a}"]`);
  expect(await toast()).toBe('Removed from "Road".');
  expect((await my())[0]).toMatchObject({ tr: [b], dirty: 1 });

  // The clock stands still from here, so the presses are apart by exactly the time that the test
  // lets pass.
  await page.clock.pauseAt('2026-03-14T22:00:00');
  await page.click('[data-delmy]');
  // After 3.1 seconds the first press has lapsed. The next one counts as a first press again, and
  // only the one after it deletes.
  await page.clock.runFor(3100);
  await page.click('[data-delmy]');
  expect(await page.locator('[data-delmy]').textContent()).toBe('Press again to delete');
  await page.click('[data-delmy]');
  expect(await my()).toMatchObject([{ id: 1, t: 'My playlist', tr: [] }]);
  // The id on the service outlives the playlist, so that the deletion can be synced. It is the one
  // change counted below.
  expect(await page.evaluate(() => localStorage.getItem('tvr.myplDel'))).toBe('[7]');
  expect(await page.locator('.lib-sync span').textContent()).toBe('1 change to sync');
});

test('another name, written while the catalog changes', async () => {
  const { page, my, push } = await open({ mypl: [road()], libTab: 'playlist' });
  await page.click('.item[data-open=mypl]');
  // Without `key` the field stays open, with the text not yet saved.
  const rename = async (text: string, key?: string) => {
    await page.click('#center .btn[data-rename]');
    await page.keyboard.type(text);
    if (key) await page.keyboard.press(key);
  };
  await rename('Way', 'Escape');
  await rename('   ', 'Enter');
  // Neither Escape nor a name of spaces changes anything, not even the `dirty` mark.
  expect(await my()).toEqual([road()]);
  await rename('Long ');
  // A new catalog arrives in the middle of the word. The text typed before and after it must end
  // up in one name.
  await push('onSnapshot', { ...catalog, hash: 'next' });
  await page.keyboard.type('way');
  // The click that leaves the field does what it is for.
  await page.click('[data-ord]');
  await page.waitForSelector('.ord-bar');
  expect(await my()).toMatchObject([{ t: 'Long way', dirty: 1 }]);
  expect(await page.locator('.item b').textContent()).toBe('Long way');
});

test('another order, with the mouse and the keyboard, in a list of any length', async () => {
  const long = ids.slice(0, 150);
  // The missing song stands first in the stored list but has no row to drag.
  const { page, my, rows } = await open({ mypl: [road({ tr: [GONE, ...long] })], libTab: 'playlist' });
  await page.click('.item[data-open=mypl]');
  await page.click('[data-ord]');
  await page.locator(`[data-oid="${long[0]}"]`).dragTo(page.locator(`[data-oid="${long[3]}"]`), {
    targetPosition: { x: 200, y: 50 },
  });
  // Dropped on the fourth row, the first song takes its place and the three others move up.
  expect((await rows()).slice(0, 4)).toEqual([1, 2, 3, 0].map((i) => titleOf(long[i]!)));
  await page.locator(`[data-oid="${long[1]}"]`).focus();
  // The row is at the top by now, so the first key does nothing. The two others carry it down to
  // third place: 2, 3, 1, 0.
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key);
  const held = () => page.evaluate(() => Number((document.activeElement as HTMLElement).dataset['oid']));
  // The focus has to travel with the moved row, or the next key would move another song.
  expect(await held()).toBe(long[1]);
  await page.click('[data-ordok]');
  const order = [2, 3, 1, 0].map((i) => long[i]);
  // Songs without a row are not lost when the order is saved; they go to the end.
  expect(await my()).toMatchObject([{ tr: [...order, ...long.slice(4), GONE], dirty: 1 }]);

  // The keyboard goes on where the pressed buttons have gone.
  await page.keyboard.press('Enter');
  expect(await held()).toBe(order[0]);
  await page.keyboard.press('Tab');
  await page.click('#btn-home');
  await page.click('#btn-back');
  // Leaving the page ends the ordering; coming back shows the plain list.
  expect(await page.locator('.ord-bar').count()).toBe(0);
});

test('the account channel', async () => {
  const member = { name: 'Mina', handle: 'mina', likes: [], playlists: [], channels: null };
  // The first login is given up and returns no member, the second one succeeds.
  let asked = 0;
  const { page, my, toast, calls } = await open(
    { mypl: [road({ tr: [...ids.slice(0, 7), 'L:x', 'L:y'], sid: 5 })] },
    { bridge: { 'account.login': () => ({ member: asked++ ? (member as never) : null }) } },
  );
  // Signed out, a sync asks for the login first; who gives that up hears nothing more.
  await page.click('.lib-head [data-open=myhub]');
  await page.click('#center [data-plsync]');
  await expect.poll(() => asked).toBe(1);
  expect(await toast()).toBe('Opening the login window…');
  // Without a member, nothing of the playlists may be sent.
  expect(calls('account.pl')).toEqual([]);
  await page.click('#menu [data-open=site]');
  await page.click('#center [data-act=acct-login]');
  await page.waitForSelector('.pl-row');
  expect(await page.locator('.head .meta').textContent()).toBe('@mina · 1 playlist · 0 public');

  await page.selectOption('[data-pllang]', 'ko');
  await page.click('.pl-row [data-name]');
  await page.keyboard.type('Way');
  await page.keyboard.press('Enter');
  await page.click('[data-act=pl-public]');
  // The dialog tells the seven catalog songs from the two of this computer.
  expect(await page.locator('.dlg p').first().textContent()).toMatch(
    /^This playlist has 9 songs. The 7 .* the 2 songs/,
  );
  await page.click('.dlg [data-dlg=yes]');
  expect(await toast()).toBe('"Way" will go public when you sync with your personal channel.');
  expect(await my()).toMatchObject([{ t: 'Way', lang: 'ko', pub: true, dirty: 1 }]);
  // In the order of the page: the badge in the head comes before the row. Three changes to one
  // playlist count as 1.
  expect(await page.locator('.pl-row .wait, .badge').allTextContents()).toEqual(['1', 'not synced']);
  // Name, language and visibility are only noted here; nothing is sent until the listener syncs.
  expect(calls('account.pl')).toEqual([]);
});

// In the second case, the record without an id gets 2 and the second one with id 1 gets 3, while
// the first keeps it. The 7 is dropped, and of the songs only one `b` and `L:x` remain.
test.each<[string, unknown, object[]]>([
  ['nothing', null, [{ id: 1, t: 'My playlist', tr: [] }]],
  [
    'records of other times',
    [{ tr: [a] }, { id: 1, t: 'A', tr: [b, b, null, {}, -1, 'L:x'], sid: 'x', was: 5 }, 7, { id: 1, t: 'B', tr: [] }],
    [
      { id: 2, t: 'My playlist', tr: [a] },
      { id: 1, t: 'A', tr: [b, 'L:x'] },
      { id: 3, t: 'B', tr: [] },
    ],
  ],
])('starts with %s in the storage', async (_what, mypl, found) => {
  const { page } = await open({ mypl, libTab: 'playlist' });
  // Compares only the named fields, but the number and order of the playlists must match exactly.
  expect(await page.evaluate(() => library.S.my)).toMatchObject(found);
  expect(await page.locator('.item').count()).toBe(found.length);
});
