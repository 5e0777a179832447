/*
 * Opens the album, playlist, member and song screens in a staged catalog and compares what they
 * show with fixed texts. The first three tests share one small snapshot, whose ids 404 and site 4
 * lead nowhere on purpose, while the last builds a long album of its own. Each test opens a stage,
 * moves through it with `go` or clicks, reads the page back and closes the stage. Steps within a
 * test build on each other, since history, playback and stored marks carry over.
 */
import { expect, test } from 'vitest';
import { openCatalog, small, songs } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';

declare const catalog: CatalogPage;

/**
 * Id 404 stands for a song or member that the catalog lacks. Album 1 still counts it, giving 3
 * songs, but it adds no seconds: 5 + 5 + 0 = 10, which rounds to 0 minutes and is raised to 1.
 */
const snapshot = small({
  sites: [{ id: 1, n: 'Mina', c: '3a6ea5' }],
  tracks: [
    ...songs(4, 1, { d: 5 }),
    { id: 8, t: 'Alone', g: ['pop', 'city'], d: 125, ly: '/l/8' },
    { id: 9, t: 'Mute', s: 4 },
  ],
  albums: [
    { id: 1, tr: [1, 2, 404] },
    { id: 2, tr: [404], s: 4, a: 'Who' },
  ],
  playlists: [
    { id: 1, t: 'Old', tr: [3, 2], o: 1, f: 5 },
    { id: 2, t: 'New', tr: [3], o: 1, f: 9 },
    { id: 3, t: 'Nobody’s', tr: [4], o: 404 },
  ],
  members: [
    { id: 1, n: 'Ida', h: 'ida', a: '/m/1-64.webp', u: 'https://tavrin.test/@ida' },
    { id: 2, n: '' },
  ],
});

test('albums, playlists and their makers', async () => {
  const stage = await openCatalog(snapshot, {
    store: { newSeen: { 1: [Date.now()], T8: [Date.now()], 7: [Date.now()] } },
  });
  const { page } = stage;
  // Moves the one shared page and then reads it, so the calls have to run one after another. The
  // awaits in the object below see to that.
  const head = async (name: string, id: number) => {
    await stage.go({ name, id });
    return (await stage.texts('.kind, .head h1, .meta, .head .btn, .sec h2, .card b, .empty')).join(' | ');
  };
  expect({
    album: await head('album', 1),
    unknown: await head('album', 2),
    playlist: await head('playlist', 1),
    nobody: await head('playlist', 3),
    owner: await head('owner', 1),
    guest: await head('owner', 2),
    alone: await head('track', 8),
  }).toMatchInlineSnapshot(`
    {
      "album": "Album | Album 1 | Mina· 3 songs, 1 min | Shuffle",
      "alone": "Single | Alone | Mina· Pop · City pop · 2:05 | Shuffle",
      "guest": "Account channel |  | 0 public playlists | Public playlists | No public playlists yet.",
      "nobody": "Playlist made by a member | Nobody’s | Tavrin · 1 song, 1 min | Shuffle",
      "owner": "Account channel | Ida | @ida · 2 public playlists | Open on Tavrin | Public playlists | New | Old",
      "playlist": "Playlist made by a member | Old | byIda· 2 songs, 1 min | Shuffle",
      "unknown": "Album | Album 2 | 1 song, 1 min | Shuffle",
    }
  `);
  const seen = await page.evaluate(() => JSON.parse(localStorage.getItem('tvr.newSeen')!));
  // Opening album 1 clears key 1 and opening song 8 clears T8. Nothing opened here stands for 7,
  // so it has to remain.
  expect(Object.keys(seen)).toEqual(['7']);

  await stage.go({ name: 'playlist', id: 1 });
  expect(await page.locator('.maker img').getAttribute('src')).toBe('https://tavrin.test/m/1.webp');
  await page.click('.maker');
  expect(await stage.texts('h1')).toEqual(['Ida']);
  await page.getByRole('button', { name: 'Open on Tavrin' }).click();
  expect(stage.calls('open')).toEqual([['https://tavrin.test/@ida']]);
  await stage.close();
});

test('a song opens where it belongs', async () => {
  const lyrics = '[ar:Mina]\n[00:12.00]First\n[00:15.50]Second';
  const stage = await openCatalog(snapshot, { bridge: { lyrics: () => lyrics, prompt: () => ({ state: 'private' }) } });
  const { page } = stage;
  // Song 2 is in album 1, so the album is shown. Song 3 is in no album but in playlists 1 and 2,
  // and the first of them, Old, is taken.
  for (const [song, title, row] of [
    [2, 'Album 1', 'Song 2'],
    [3, 'Old', 'Song 3'],
  ] as const) {
    await stage.go({ name: 'track', id: song, hl: song });
    expect(await stage.texts('h1, .trow.hl b')).toEqual([title, row]);
  }
  await stage.go({ name: 'track', id: 8 });
  // The lyrics and the prompt are filled in after the screen is drawn, so the test waits until the
  // prompt slot is no longer hidden.
  await page.waitForSelector('#center .prm:not([hidden])');
  expect((await page.locator('#ly-8').innerText()).split('\n')).toEqual(['First', 'Second']);
  await stage.go({ name: 'track', id: 9 });
  expect(await page.locator('#ly-9').innerText()).toBe('No lyrics for this song yet.');
  await stage.close();
});

test('the big button plays its list, and pauses only that one', async () => {
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  // Silence that never fails stands in for the songs.
  await page.evaluate(() => {
    const audio = document.getElementById('audio') as HTMLAudioElement;
    let paused = true;
    // Own properties on the element hide the built-in ones: `paused` reads the local flag, and
    // setting `src` loads nothing.
    Object.defineProperties(audio, { paused: { get: () => paused }, src: { set: () => {} } });
    // The flag changes before the event goes out, so whoever listens already reads the new
    // `paused`. The promise is there because the real `play` returns one.
    const turn = (to: boolean) => () => {
      paused = to;
      audio.dispatchEvent(new Event(to ? 'pause' : 'play'));
      return Promise.resolve();
    };
    Object.assign(audio, { play: turn(false), pause: turn(true), load: () => {} });
  });
  const big = page.locator('#center .play.big');
  const state = async () => [await big.getAttribute('aria-label'), await page.evaluate(() => catalog.S.ctx)];
  await stage.go({ name: 'album', id: 1 });
  await big.click();
  expect(await state()).toEqual(['Pause', { kind: 'album', id: 1 }]);
  await stage.go({ name: 'playlist', id: 1 });
  // The album is still playing, but the button on screen belongs to the playlist and so offers
  // Play. Going back shows Pause again.
  expect((await state())[0]).toBe('Play');
  await page.click('#btn-back');
  expect((await state())[0]).toBe('Pause');
  await big.click();
  expect(await state()).toEqual(['Play', { kind: 'album', id: 1 }]);
  await page.click('#btn-fwd');
  await big.click();
  // Playing the other list replaces both queue and context, and the queue keeps the playlist's own
  // order, 3 before 2.
  expect(await page.evaluate(() => [catalog.S.queue, catalog.S.ctx])).toEqual([[3, 2], { kind: 'playlist', id: 1 }]);
  await stage.close();
});

test('a new catalog moves nothing and leaves the marked songs marked', async () => {
  // Forty rows and a long description make the page tall enough to be scrolled to 333.
  const album = {
    id: 7,
    tr: songs(40, 1).map(({ id }) => id),
    d: 'Sung to fish that had heard it all before. '.repeat(12),
  };
  const snapshot = small({ sites: [{ id: 1 }], tracks: songs(40, 1), albums: [album] });
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  // Song 12 is in album 7, so the album opens with row 12 highlighted. The click then selects row
  // 14, which gives one mark of each sort.
  await stage.go({ name: 'track', id: 12, hl: 12 });
  await page.locator('.trow[data-id="14"] b').click();
  await page.evaluate(() => {
    document.getElementById('center')!.scrollTop = 333;
  });
  const state = () =>
    page.evaluate(() => [
      document.getElementById('center')!.scrollTop,
      document.querySelector('.trow[data-id="14"]')!.getBoundingClientRect().top,
      ...[...document.querySelectorAll<HTMLElement>('.trow:is(.sel, .hl)')].map((row) => row.dataset['id']),
    ]);
  const before = await state();
  expect(before.slice(2)).toEqual(['12', '14']);
  // The content is the same under another hash, so a shifted row or a lost mark could only come
  // from drawing anew.
  await stage.push('onSnapshot', { ...snapshot, hash: 'b' });
  expect(await state()).toEqual(before);
  await stage.close();
});
