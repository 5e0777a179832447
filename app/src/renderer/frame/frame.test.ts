// The frame in a real page: start-up, moving between views, clicks, keys, passing surfaces and layout.
import { expect, test } from 'vitest';
import type { Markup } from '../../../common/html.ts';
import type { Snapshot } from '../../../common/snapshot.ts';
import type { Frame } from '../testing/framepage.ts';
import { demoCatalog, type OpenPage, openPage, type PageOptions } from '../testing/harness.ts';

/**
 * Exists only in the browser page. It may be used only inside functions handed to page.evaluate,
 * which run there; read on the test's side it would throw a ReferenceError.
 */
declare const frame: Frame;

/**
 * Shared by tests that run at the same time, so no test changes it: whoever needs another catalog
 * spreads it into a new object.
 */
const catalog = demoCatalog(200);
const album = catalog.albums[0]!;
/**
 * The options are spread last, so a test can put its own snapshot in place of the demo catalog, as
 * the one with hostile names does.
 */
const open = (options: PageOptions = {}) =>
  openPage({ snapshot: catalog, entry: new URL('../testing/framepage.ts', import.meta.url), ...options });
/**
 * Empties the page's log while reading it. Each call therefore tells only what has happened since
 * the call before, and an expected empty list means that nothing new was logged.
 */
const did = ({ page }: OpenPage) => page.evaluate(() => frame.did.splice(0));
const heading = ({ page }: OpenPage) => page.locator('#center h1').textContent();

test.concurrent('a first start without the service can be tried again', async () => {
  let data: Snapshot | null = null;
  // The bridge reads the variable anew at each call. Setting it later is enough to make the retry
  // succeed.
  const player = await open({ bridge: { snapshot: () => ({ data, fresh: false }) } });
  const { page } = player;
  expect(await page.locator('#center').innerText()).toContain("Can't reach Tavrin. Check your connection.");
  data = catalog;
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.waitForSelector('#center .quick');
  // One entry in the history: the failed start and the retry together count as a single step, so
  // there is nothing to go back to.
  expect(await page.evaluate(() => [frame.S.nav.length, document.title])).toEqual([1, 'Tavrin Player']);
  expect(await page.locator('#sync').textContent()).toBe('Updated 21:00');
  await player.close();
});

test.concurrent('a newer catalog that overtakes the first one stays', async ({ expect }) => {
  let data: Snapshot | null = null;
  // Differs from the demo catalog in its time, so the text at #sync tells which of the two is
  // shown.
  const older = { ...catalog, at: '2026-03-14T20:00:00Z' };
  // The type is written out because the bridge below refers to player within its own initializer,
  // where it can't be inferred.
  const player: OpenPage = await open({
    bridge: {
      async snapshot() {
        // The check keeps a call made during start-up away from player, which has no value until
        // open is done. On the retry the newer catalog is pushed and awaited first, so the older
        // answer is sure to arrive after it.
        if (data) await player.push('onSnapshot', { ...catalog, hash: 'b' });
        return { data, fresh: false };
      },
    },
  });
  data = older;
  await player.page.getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => player.page.locator('#sync').textContent()).toBe('Updated 21:00');
  expect(await did(player)).toEqual(['snapshot first', 'snapshot next']);
  await player.close();
});

test.concurrent('a new catalog redraws the view that is open and keeps what plays', async () => {
  const player = await open();
  const { page } = player;
  await page.evaluate((id) => {
    frame.go({ name: 'album', id });
    const song = { id: 'C:4:t_1', t: 'Demo tape', a: 'Me', d: 60, u: 'https://songs.test/a/t_1', ch: 4 };
    const local = { id: 'L:1', t: 'Not playing', a: 'Me', d: 60, u: 'tvrfile://song/1.audio' };
    for (const one of [song, local]) frame.S.tr.set(one.id, one);
    // The playing song is the first track, the very one that the next catalog lacks. Of the two
    // songs from outside the catalog only one is put into the queue.
    const playing = frame.S.snap!.tracks[0]!.id;
    Object.assign(frame.S, { cur: playing, queue: [playing, 'C:4:t_1'] });
  }, album.id);
  const newer = { ...catalog, hash: 'b', tracks: catalog.tracks.slice(1), albums: [{ ...album, t: 'Second edition' }] };
  await player.push('onSnapshot', newer);
  expect(await heading(player)).toBe('Second edition');
  // The queued song and the playing one are still known, though the new catalog has neither. The
  // other added song is in no queue and is dropped.
  expect(await page.evaluate(() => ['C:4:t_1', 'L:1', frame.S.cur!].map((id) => frame.S.tr.get(id)?.t))).toEqual([
    'Demo tape',
    undefined,
    catalog.tracks[0]!.t,
  ]);
  expect(await did(player)).toEqual(['snapshot first', 'snapshot next']);
  // The hash is still 'b', so a pushed catalog is drawn even when its hash equals the last one.
  // The open album is gone from it, which leaves a dash in its place.
  await player.push('onSnapshot', { ...newer, albums: [] });
  expect(await page.locator('#center .empty').innerText()).toBe('–');
  await player.close();
});

test.concurrent('a new catalog takes nothing away that is just being pressed', async ({ expect }) => {
  const player = await open();
  const { page } = player;
  await page.hover('#center .card[data-open=album]');
  await page.mouse.down();
  // Not awaited yet: the button is still down, and the redraw may have to wait for its release.
  const drawn = player.push('onSnapshot', { ...catalog, hash: 'b' });
  // Reads the log without emptying it, since poll asks again and again. With did() a first look
  // could take 'snapshot first' away, and the joined text would never match.
  await expect.poll(() => page.evaluate(() => frame.did.join())).toBe('snapshot first,snapshot next');
  await page.mouse.up();
  await drawn;
  // A click needs press and release on the same element. Had the card been replaced in between,
  // the album would not have been opened.
  expect(await page.evaluate(() => frame.S.nav.map(({ name }) => name))).toEqual(['home', 'album']);
  await player.close();
});

test.concurrent('back and forward walk the views; tabs and filters leave no steps', async () => {
  const player = await open();
  const { page } = player;
  const menu = (name: string) => page.locator('#menu').getByRole('button', { name, exact: true }).click();
  expect(await page.locator('#menu button').allInnerTexts()).toEqual(['Home', 'Charts', 'Artists', 'Settings']);
  await menu('Settings');
  await page.getByRole('button', { name: 'Guide' }).click();
  expect(await page.locator('#center .chip.on').innerText()).toBe('Guide');
  await menu('Artists');
  // Choosing the view that is already open adds no step: a single step back leads from here to
  // Settings, which still has its Guide tab.
  await menu('Artists');
  await page.keyboard.press('Alt+ArrowLeft');
  expect(await page.locator('#center .chip.on').innerText()).toBe('Guide');
  await page.click('#btn-back');
  // The steps were Home, Settings, Artists. Had the Guide tab made one of its own, this second
  // step back would have ended in Settings.
  expect(await heading(player)).toBe('Home');
  expect(await page.locator('#btn-back').isDisabled()).toBe(true);
  await page.click('#btn-fwd');
  await menu('Charts');
  // Forward had led to Settings with Artists still ahead. Going to Charts from there cuts off what
  // was ahead.
  expect(await page.locator('#btn-fwd').isDisabled()).toBe(true);
  await page.evaluate(() => frame.go({ name: 'charts', pd: 'weekly', g: '' }));
  await page.locator('.crow .chip').first().click();
  expect(await heading(player)).toBe('Charts pop weekly');
  // The chip sets the genre only; the weekly period chosen before is kept.
  expect(await page.evaluate(() => frame.current())).toEqual({ name: 'charts', g: 'pop', pd: 'weekly' });
  // A view without an entry of its own belongs to another one's.
  await page.evaluate(() => frame.go({ name: 'grank' }));
  expect(await page.locator('#menu [aria-current]').innerText()).toBe('Artists');
  await player.close();
});

test.concurrent('a click goes to the innermost element that wants it', async () => {
  const player = await open();
  const { page } = player;
  await page.hover('.card');
  // Forced, so that Playwright skips its checks of whether the button can be clicked. The button
  // lies in a card that opens the album, yet only playing is logged and the view stays Home.
  await page.locator('.card .fab').first().click({ force: true });
  expect([await heading(player), await did(player)]).toEqual(['Home', ['snapshot first', 'play album']]);

  await page.evaluate((id) => frame.go({ name: 'album', id }), album.id);
  const row = page.locator('.trow').nth(1);
  await row.locator('button').click();
  expect(await did(player)).toEqual([`like ${album.tr[1]}`]);
  // The like button keeps the click to itself: the row around it is not selected.
  expect(await page.locator('.trow.sel').count()).toBe(0);
  await row.locator('.pic').dblclick();
  expect(await did(player)).toEqual(['row 1']);
  await row.locator('b').click();
  await page.locator('.trow').first().locator('b').click();
  // Single clicks only move the selection. getAttribute fails when several elements match, so this
  // also shows that the second row has lost its mark.
  expect([await page.locator('.trow.sel').getAttribute('data-row'), await did(player)]).toEqual(['0', []]);
  await row.locator('b').dblclick();
  expect(await did(player)).toEqual(['row 1']);

  await page.evaluate(() => {
    const button = document.querySelector<HTMLElement>('.trow button')!;
    frame.openPop(frame.missing(), button);
    // Added to a button that likes a song otherwise. Only 'own x' is logged, and the pop-up stays
    // open, because the button it was opened from was clicked.
    button.dataset['own'] = 'x';
    button.click();
  });
  expect([await did(player), await page.locator('.pop').count()]).toEqual([['own x'], 1]);
  await page.click('#sync');
  expect(await page.locator('.pop').count()).toBe(0);
  for (const leave of [() => page.keyboard.press('Control+k'), () => page.evaluate(() => frame.go({ name: 'home' }))]) {
    // void drops the element that openPop returns, which is of no use outside the page.
    await page.evaluate(() => void frame.openPop(frame.missing(), document.getElementById('sync')!));
    await leave();
    expect(await page.locator('.pop').count()).toBe(0);
  }
  await player.close();
});

test.concurrent('everything can be done with the keyboard', async () => {
  const player = await open();
  const { page } = player;
  await did(player);
  await page.keyboard.press('Space');
  await page.keyboard.press('Control+k');
  await page.keyboard.type('a b');
  // The space between the letters went into the search box. The one 'toggle' is from the space bar
  // pressed before the box had the focus.
  expect([await page.inputValue('#q'), await did(player)]).toEqual(['a b', ['toggle']]);
  await page.evaluate(() => frame.dialog({ h: 'In the way', b: '', yes: 'OK' }));
  await player.push('onTray', 'toggle');
  // Keys for the player are ignored while a dialog is open, but a command from the tray still gets
  // through.
  expect(await did(player)).toEqual(['toggle']);
  await page.keyboard.press('Escape');

  // A control that the keyboard has led to is meant by the space bar; one that was clicked before is not.
  await page.focus('#menu button >> nth=3');
  // Away and back again: the focus has to arrive right after a key that moves it, or keys.ts
  // doesn't take it as led by the keyboard. page.focus alone would not do.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Space');
  expect([await heading(player), await did(player)]).toEqual(['Settings', []]);
  // So is the first entry of a menu that a key has opened.
  await page.evaluate(() =>
    frame.openPop({ text: '<button data-like="9"></button>' } as Markup, document.activeElement as HTMLElement),
  );
  // No pointer was pressed since the Tab keys, so the focus still counts as led by the keyboard,
  // and the space bar presses the entry instead of toggling.
  await page.keyboard.press('Space');
  expect(await did(player)).toEqual(['like 9']);
  await page.locator('#menu button').nth(2).click();
  await page.keyboard.press('Space');
  // The click left the focus on the menu button, but the pointer has ended the keyboard's lead, so
  // the space bar goes to the player.
  expect([await heading(player), await did(player)]).toEqual(['Artists ', ['toggle']]);

  // A keyboard without Latin letters, and keys that belong to a word in the making.
  const key = (init: { key: string; code?: string; ctrlKey?: boolean; isComposing?: boolean }) =>
    page.evaluate((event) => {
      // Made by hand because a real key press can't be marked as composing. It has to bubble, as
      // the listeners sit on the document.
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { ...event, bubbles: true }));
      return document.activeElement!.id;
    }, init);
  // The letter is not within a to z, so the place of the key decides: KeyK with Ctrl leads to the
  // search box.
  expect(await key({ key: 'л', code: 'KeyK', ctrlKey: true })).toBe('q');
  await page.evaluate((id) => frame.go({ name: 'album', id }), album.id);
  expect(await key({ key: 'ArrowDown', isComposing: true })).toBe('q');
  // An empty id means that the focus has left the box for a row of the table, which has none. The
  // composing key before it was ignored.
  expect(await key({ key: 'ArrowDown' })).toBe('');
  await page.focus('.trow[tabindex="0"]');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // One row down from the table's only Tab stop, then Enter, which counts as a double click on a
  // row.
  expect(await did(player)).toEqual(['row 1']);
  await page.evaluate(() => frame.render());
  // Drawing anew replaces the rows; the focus must return to the counterpart of the row that had
  // it.
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset['row'])).toBe('1');
  await page.evaluate(() => frame.go({ name: 'artists' }));
  expect(await page.evaluate(() => [document.activeElement?.id, document.activeElement?.ariaLabel])).toEqual([
    'center',
    'Artists',
  ]);
  await player.close();
});

test.concurrent('dialogs tell how they were closed', async () => {
  const player = await open();
  const { page } = player;
  const show = (more: object = {}) =>
    page.evaluate((options) => {
      // Clears the log, so that what follows belongs to this dialog alone.
      frame.did.length = 0;
      frame.dialog({
        h: 'Share it?',
        b: 'One.\n\nTwo <b>.',
        yes: 'Yes',
        // The callbacks are written here, inside the page, because evaluate can't carry functions
        // over.
        onYes: (checked) => frame.did.push(`yes ${checked}`),
        onClose: (ok, checked) => frame.did.push(`close ${ok} ${checked}`),
        ...options,
      });
    }, more);
  const focused = () => page.evaluate(() => document.activeElement?.textContent);

  await show({ no: 'No', check: 'Never again' });
  // A blank line in the text starts a new paragraph, and the tag in it is shown as plain
  // characters.
  expect([await focused(), await page.locator('.dlg p').allInnerTexts()]).toEqual(['Yes', ['One.', 'Two <b>.']]);
  await page.check('.dlg input');
  await page.mouse.click(5, 5);
  // The tick is reported even when the dialog is turned down by a click beside it.
  expect(await did(player)).toEqual(['close false true']);
  // Selected text that is let go beside the box.
  await show({ no: 'No' });
  await page.hover('.dlg p');
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  // Pressed inside the box and released outside: that is no click beside it, so the dialog stays.
  expect([await did(player), await page.locator('dialog').count()]).toEqual([[], 1]);
  await page.keyboard.press('Escape');
  expect([await did(player), await page.locator('dialog').count()]).toEqual([[], 0]);
  await show();
  await page.keyboard.press('Enter');
  // onClose runs before onYes. Without a check box the second value is false.
  expect(await did(player)).toEqual(['close true false', 'yes false']);

  // Not awaited: the promise settles only with the answer, which is given further down.
  const answer = page.evaluate(() => frame.ask('Delete it?', 'It is gone then.', 'Delete', 'Keep', true));
  await page.keyboard.press('Escape');
  // Pressed twice on purpose, since Chromium may close a dialog at a second Escape even if the
  // page has held the first one back.
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  expect(await page.locator('.mm-modal .btn.danger').isVisible()).toBe(true);
  await page.getByRole('button', { name: 'Keep' }).click();
  expect(await answer).toBe(false);
  await player.close();
});

test.concurrent('pop-ups stay inside the window, a toast lasts from its own start', async () => {
  const player = await open({ now: '2026-03-14T21:04:00Z', size: [1000, 680] });
  const { page } = player;
  const place = (x: number, y: number) =>
    page.evaluate(
      ([left, top]) => {
        const button = document.createElement('button');
        Object.assign(button.style, {
          position: 'fixed',
          left: `${left}px`,
          top: `${top}px`,
          width: '30px',
          height: '30px',
        });
        document.body.append(button);
        const pop = frame.openPop(frame.missing(), button);
        // Without its entrance, which moves it.
        pop.style.animation = 'none';
        // Copied into a plain object because the values of a DOMRect are getters of its prototype
        // and would not survive the way out of the page.
        const { left: l, right, top: t, bottom } = pop.getBoundingClientRect();
        return { left: l, right, top: t, bottom };
      },
      [x, y] as const,
    );
  // The window is 1000 wide and keeps a margin of 10, hence 990 at the right and 10 at the left.
  // Below a button the top is 100 + 30 + a gap of 6 = 136. Near the lower edge the pop-up goes
  // above: 640 - 6 = 634.
  expect((await place(980, 100)).right).toBe(990);
  expect(await place(0, 100)).toMatchObject({ left: 10, top: 136 });
  expect((await place(500, 640)).bottom).toBe(634);

  const toast = page.locator('#toast.on');
  await page.clock.pauseAt('2026-03-14T21:30:00Z');
  await page.evaluate(() => frame.toast('First'));
  await page.clock.runFor(1000);
  await page.evaluate(() => frame.toast('Second'));
  await page.clock.runFor(1700);
  // 2700 ms after the first toast, 1700 after the second. A timer left over from the first would
  // have hidden the second by now; 200 ms later its own one does.
  expect(await toast.textContent()).toBe('Second');
  await page.clock.runFor(200);
  expect(await toast.count()).toBe(0);
  await player.close();
});

test.concurrent('tiles fill whole rows, shelves one line, chip rows show their choice', async () => {
  const player = await open();
  const { page } = player;
  const tiles = (width: number) =>
    page.evaluate((w) => {
      document.querySelector<HTMLElement>('.quick')!.style.width = `${w}px`;
      window.dispatchEvent(new Event('resize'));
      // Waits 200 ms, longer than the 120 ms that layout.ts lets pass after a resize before it
      // fits the tiles.
      return new Promise<number[]>((resolve) =>
        setTimeout(() => {
          const shown = [...document.querySelectorAll<HTMLElement>('.tile')].filter((tile) => !tile.hidden);
          // Tiles with the same top as the first one form the first row, so their number is that
          // of the columns.
          const columns = shown.filter((tile) => tile.offsetTop === shown[0]!.offsetTop).length;
          resolve([columns, shown.length]);
        }, 200),
      );
    }, width);
  // A column takes 260 and a gap of 10. Width 600 gives 610 / 270, so 2 columns in 4 rows; 1000
  // gives 3 columns and 3 rows, so 9 tiles; 1100 gives 4 columns, where two rows are enough.
  expect([await tiles(600), await tiles(1000), await tiles(1100)]).toEqual([
    [2, 8],
    [3, 9],
    [4, 8],
  ]);
  const tops = await page
    .locator('.card:visible')
    .evaluateAll((cards) => cards.map((card) => (card as HTMLElement).offsetTop));
  // One common top means one line. The count guards against a shelf so short that it could not
  // have wrapped.
  expect([new Set(tops).size, tops.length > 2]).toEqual([1, true]);
  await page.evaluate(() => frame.go({ name: 'charts', g: '' }));
  await page.waitForSelector('.crow.can-l.can-r .chip.on');
  expect(await page.locator('.chip.on').evaluate((chip) => chip.getBoundingClientRect().right < innerWidth - 320)).toBe(
    true,
  );
  await player.close();
});

test.concurrent('a start in a wider window than the last one fills it', async () => {
  // A remembered width of 300 has room for one card: (300 + 20) / 180, rounded down. The first
  // measurement has to correct that.
  const player = await open({ store: { room: 300 } });
  const { shown, columns, stored } = await player.page.evaluate(() => {
    const shelf = document.querySelector('.shelf')!;
    // The computed style lists the real width of each column, so counting the parts gives the
    // columns of the grid.
    return {
      shown: [...shelf.children].filter((card) => !(card as HTMLElement).hidden).length,
      columns: getComputedStyle(shelf).gridTemplateColumns.split(' ').length,
      stored: localStorage.getItem('tvr.room'),
    };
  });
  expect(shown).toBe(columns);
  expect(Number(stored)).toBeGreaterThan(300);
  await player.close();
});

test.concurrent('a right click takes a song out of the recommendations', async () => {
  const player = await open({ store: { tasteEx: Array.from({ length: 2000 }, (_, i) => i + 10_000) } });
  const { page } = player;
  const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem('tvr.tasteEx')!).slice(-2));
  await page.locator('.tile').first().click({ button: 'right' });
  await page.getByRole('button', { name: "Don't use for my recommendations" }).click();
  // A song newly left out is put at the end of the list, so the last two entries tell enough.
  expect(await stored()).toEqual([11_999, catalog.tracks[0]!.id]);
  await page.locator('.tile').first().click({ button: 'right' });
  await page.getByRole('button', { name: 'Use for my recommendations again' }).click();
  expect(await stored()).toEqual([11_998, 11_999]);
  await page.evaluate(() => document.querySelector<HTMLElement>('.tile')!.setAttribute('data-qid', 'L:1'));
  await page.locator('.tile').first().click({ button: 'right' });
  // An id of this kind, from outside the catalog, gets no menu on a right click.
  expect(await page.locator('.pop').count()).toBe(0);
  await player.close();
});

test.concurrent('hostile names are text', async () => {
  // Each name tries another way to be more than text: markup, placeholders and the $ patterns of
  // String.replace, marks that turn the writing direction, a word too long for any line, and a
  // quote that would end an attribute.
  const names = [
    '<img src=x onerror="document.title=1">',
    '{{t}} {t} $& $1 %s',
    '\u202Eright to left\u202C שלום عالم',
    'Ω'.repeat(10_000),
    '"><script>document.title=1</script>',
  ];
  // The colour would end a style rule if it were put into one unchecked.
  const albums = names.map((t, i) => ({ ...album, id: i + 1, t, c: 'red;}' }));
  const player = await open({
    snapshot: { ...catalog, albums, tracks: catalog.tracks.map((s) => ({ ...s, t: names[0]! })) },
  });
  const { page } = player;
  for (const { id, t } of albums) {
    await page.evaluate((one) => frame.go({ name: 'album', id: one }), id);
    expect(await heading(player)).toBe(t);
    expect(await page.locator('#center').evaluate((center) => center.scrollWidth <= center.clientWidth)).toBe(true);
  }
  // The title would be 1 if a script or an error handler had run, and an image would show that a
  // name was parsed as markup.
  expect(await page.evaluate(() => [document.title, document.querySelectorAll('#center img').length])).toEqual([
    'Tavrin Player',
    0,
  ]);
  await player.close();
});

test.concurrent('signing in and out changes the likes and the control at the top', async () => {
  const member = {
    name: 'Mina Okafor',
    email: 'mina@soravale.example',
    likes: [3, 4],
    hue: 200,
    page_url: 'https://tavrin.test/@mina',
  };
  // The program has started without a network, which comes back.
  let isAway = true;
  const player = await open({
    store: { likes: [1] },
    settings: { adminNoAsk: { 7: true } },
    bridge: {
      'account.me': () => (isAway ? { member: null, offline: true } : { member }),
      'account.login': () => ({ member }),
    },
  });
  const { page } = player;
  const likes = () => page.evaluate(() => [...frame.S.likes]);
  // Makes sure the offline answer has been dealt with before the network returns.
  await page.getByRole('button', { name: 'Log in' }).waitFor();
  isAway = false;
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await page.getByRole('button', { name: 'Mina Okafor' }).click();
  expect([await likes(), await page.locator('.pop').innerText()]).toEqual([[3, 4], expect.stringContaining('mina@')]);
  await player.push('account.onChange', { ...member, game_rank: true } as never);
  expect(await page.evaluate(() => frame.S.me?.game_rank)).toBe(true);
  await page.getByRole('button', { name: 'Log out' }).click();
  await page.getByRole('button', { name: 'Log in' }).waitFor();
  // The likes kept on this device are back in place of the member's. Logging out has also written
  // the settings once, with the remembered "don't ask" answers emptied.
  expect([await likes(), player.calls('setSettings')]).toEqual([[1], [[{ adminNoAsk: {} }]]]);
  await page.getByRole('button', { name: 'Log in' }).click();
  await page.getByRole('button', { name: 'Mina Okafor' }).waitFor();
  await player.close();
});
