// The player bar in the real page: what it shows, how it is steered without a mouse, and what it says.
import { expect, test } from 'vitest';
import { openPlayer, type Playing } from '../testing/player.ts';
import type { Player } from '../testing/playpage.ts';

/**
 * Only declared here: the value lives in the page, so it can be used inside page.evaluate
 * callbacks and nowhere else in these tests.
 */
declare const player: Player;

/** What screen readers are told, without the parts that only lay things out. */
async function spoken({ page }: Playing): Promise<string[]> {
  // The first line of the snapshot stands for the bar itself and is dropped; the rest are its
  // parts in document order.
  const [, ...lines] = (await page.locator('#player').ariaSnapshot()).split('\n');
  // The values are read in document order over the whole page, and each slider line below takes
  // the next one. A slider ahead of the bar's own would shift them all.
  const values = await page.locator('[role=slider]').evaluateAll((all) => all.map((bar) => bar.ariaValueText));
  return lines.map((line) =>
    line
      .trim()
      .replace(/^- /, '')
      .replace(/^slider.*/, (bar) => `${bar}: ${values.shift()}`),
  );
}

test('the bar says what it does', async () => {
  const stage = await openPlayer(['song', 'song']);
  const { page } = stage;
  // Nothing has been played: with an empty queue the previous and next buttons are disabled, and
  // play is too, as there is no current song and none heard last.
  expect(await spoken(stage)).toEqual([
    'button "Lyrics"',
    'button "Previous song" [disabled]',
    'button "Play" [disabled]',
    'button "Next song" [disabled]',
    'button "Up next"',
    'button "Repeat"',
    'button "Shuffle"',
    'text: 0:00',
    'slider "Position in the song": 0:00 / 0:00',
    'text: 0:00',
    'button "Mute"',
    'slider "Volume": 80 %',
  ]);
  expect(await page.title()).toBe('Tavrin Player');

  await stage.play(1);
  await stage.heard(1);
  expect(await page.locator('#said').textContent()).toBe('Song 1 · Mina Room');
  await page.click('[data-act="np-like"]');
  // Two presses take repeat from off to "one". The toggle pauses the song, so that the time set
  // next stays at 10 seconds.
  for (const name of ['repeat', 'repeat', 'shuffle', 'mute', 'toggle', 'queue'])
    await page.click(`[data-act="${name}"]`);
  await stage.audio({ currentTime: 10 });
  await expect.poll(() => page.locator('#t-cur').textContent()).toBe('0:10');
  // Muting shows as a volume of 0 %, since paintVol counts a muted element as level 0 whatever its
  // volume is.
  expect(await spoken(stage)).toEqual([
    'link "Song 1"',
    'text: Song 1',
    'button "Mina Room"',
    'button "Like" [pressed]',
    'button "Add to playlist"',
    'button "Lyrics"',
    'button "Previous song"',
    'button "Play"',
    'button "Next song"',
    'button "Up next" [pressed]',
    'button "Repeat one — this song plays again": "1"',
    'button "Shuffle" [pressed]',
    'text: 0:10',
    'slider "Position in the song": 0:10 / 0:40',
    'text: 0:40',
    'button "Mute" [pressed]',
    'slider "Volume": 0 %',
  ]);
  await stage.close();
});

test('position and volume follow the keyboard and the pointer', async () => {
  const stage = await openPlayer(['song']);
  const { page } = stage;
  // Reads the volume twice, from the element and from the store, so that each check below covers
  // both what is heard and what is kept.
  const volume = () =>
    page.evaluate(() => [document.querySelector('audio')!.volume, JSON.parse(localStorage.getItem('tvr.vol') ?? '0')]);
  await stage.play(1);
  await stage.heard(1);
  // Paused first, so that only the keys move the position and exact seconds can be compared.
  await page.keyboard.press('Space');
  await expect.poll(stage.bar).toEqual(['Song 1', 'Play']);

  await stage.audio({ currentTime: 10 });
  await page.focus('#seek');
  // The three presses together must add 20 seconds: from 10 to 30.
  for (const key of ['ArrowRight', 'PageUp', 'ArrowLeft']) await page.keyboard.press(key);
  expect(await stage.at()).toBe(30);
  await page.keyboard.press('Home');
  expect(await stage.at()).toBe(0);
  // The seek bar still has the focus here, and Space must play and pause all the same.
  await page.keyboard.press('Space');
  await expect.poll(stage.bar).toEqual(['Song 1', 'Pause']);
  await page.keyboard.press('Space');
  await page.focus('#vol');
  await page.keyboard.press('ArrowUp');
  // One step up from the 80 % at the start is 0.85.
  expect(await volume()).toEqual([0.85, 0.85]);

  // While the bar is held, only the display follows.
  const bar = (await page.locator('#seek').boundingBox())!;
  await page.mouse.move(bar.x + 10, bar.y + 8);
  await page.mouse.down();
  // Ends 200 pixels below the bar, so the drag must go on when the pointer has left it. Half the
  // width of a song of 40 seconds shows as 0:20, while the element is still near the beginning.
  await page.mouse.move(bar.x + bar.width / 2, bar.y + 200);
  expect([await page.locator('#t-cur').textContent(), (await stage.at()) < 10]).toEqual(['0:20', true]);
  await page.mouse.up();
  // Only now does the element move. The pointer works in pixels, so anything within half a second
  // of 20 will do.
  expect(await stage.at()).toBeCloseTo(20, 0);
  const vol = (await page.locator('#vol').boundingBox())!;
  await page.mouse.click(vol.x + vol.width / 4, vol.y + 8);
  expect(await volume()).toEqual([0.25, 0.25]);
  await stage.close();
});

test('a like shows everywhere and is kept', async () => {
  const stage = await openPlayer(['song', 'song']);
  const { page } = stage;
  // Collects the icons of the row's heart and the bar's heart. They are painted by different
  // functions, paintHearts and paintNow, and both must agree.
  const hearts = () =>
    page.locator('[data-like="1"] use, #np-like use').evaluateAll((all) => all.map((use) => use.getAttribute('href')));
  await stage.play(1);
  await page.click('.trow [data-like="1"]');
  expect([await hearts(), await page.locator('#toast').textContent()]).toEqual([
    ['#i-heart-f', '#i-heart-f'],
    'Added to Liked Songs',
  ]);
  // Nobody is signed in, so the like goes under "likes" and not under the member's "likesM".
  expect(await page.evaluate(() => [localStorage.getItem('tvr.likes'), player.S.likeAt[1]! > 0])).toEqual([
    '[1]',
    true,
  ]);
  // The bar's heart has an action of its own that likes S.cur, and it ends in the same toggleLike
  // as the row's.
  await page.click('#np-like');
  expect(await hearts()).toEqual(['#i-heart', '#i-heart']);
  // Both changes are queued for the service in the order they were made, and taking the like back
  // also deletes its time, which leaves an empty object.
  expect([stage.calls('queueLike'), await page.evaluate(() => localStorage.getItem('tvr.likeAt'))]).toEqual([
    [
      [1, true],
      [1, false],
    ],
    '{}',
  ]);
  await stage.close();
});

test('songs from elsewhere lead to where they are', async () => {
  const stage = await openPlayer(['song']);
  const { page } = stage;
  // Joins the first two values of the newest view, its name and its id, as in "chan 4". This
  // relies on the order in which the view's keys were written.
  const view = () => page.evaluate(() => Object.values(player.S.nav.at(-1)!).slice(0, 2).join(' '));
  const load = (song: object) =>
    page.evaluate((extra) => {
      // Copies song 1 afresh each time, so nothing carries over from an earlier X. The id and s
      // come after the extras and can't be overridden by them.
      player.S.tr.set('X', { ...player.S.tr.get(1)!, ...extra, id: 'X', s: undefined } as never);
      player.go({ name: 'songs', ids: ['X'], ctx: '' });
    }, song);
  const buttons = () =>
    page.locator('#np-like, #np-add').evaluateAll((all) => all.map((e) => getComputedStyle(e).visibility));

  await load({ loc: 1 });
  await page.click('.trow .pic');
  // A song with loc has no like or add button, but its picture carries one badge.
  expect([await buttons(), await page.locator('#np-art .pc').count()]).toEqual([['hidden', 'hidden'], 1]);
  expect(await page.locator('#np-artist').isDisabled()).toBe(true);
  await page.click('#np-art');
  expect(await view()).toContain('mymusic');
  await load({ ch: 4, loc: undefined });
  // Must come after load, which copies its fields from song 1.
  await page.evaluate(() => player.S.tr.delete(1));
  await page.click('#b-next');
  // The click waits until the artist button is enabled, which it wasn't for the song with loc.
  await page.click('#np-artist');
  expect(await view()).toBe('chan 4');
  // For a song with ch the picture leads to the channel too, not to the song's own page.
  await page.click('#np-art');
  expect(await view()).toBe('chan 4');
  await stage.close();
});

test('a table without pictures shows the bars in place of the number', async () => {
  // Motion is left on because the test tells a playing row from a paused one by the state of its
  // animation.
  const stage = await openPlayer(['song', 'song'], { reducedMotion: false });
  const { page } = stage;
  await page.evaluate(() => player.go({ name: 'songs', ids: [1, 2], ctx: '', noArt: true }));
  const cells = () =>
    page.locator('.trow[data-id]').evaluateAll((rows) =>
      rows.map((row) => {
        // Gives the animation state where a row has bars and the text of its number where it has
        // none, so one list shows both kinds.
        const bars = row.querySelector('.no .eq i');
        return bars ? getComputedStyle(bars).animationPlayState : row.querySelector('.no')!.textContent;
      }),
    );
  await page.locator('.trow[data-id="1"] .n').click();
  await expect.poll(cells).toEqual(['running', '2']);
  // A second click on the same song pauses it: the bars stay in place and only stand still.
  await page.locator('.trow[data-id="1"] .n').click();
  await expect.poll(cells).toEqual(['paused', '2']);
  await page.click('#b-next');
  // The number has to be put back when the song moves on. Without a data-rk it is data-row plus
  // one, so row 0 reads "1" again.
  await expect.poll(cells).toEqual(['1', 'running']);
  await stage.close();
});
