// The songs tab in a real browser, on the built site.
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { addAlbum, addSong, expectOk, SOUND } from '../../../../../../../local/site/seed.ts';
import { soon } from '../../../testing/testsite.ts';
import { type AdminSite, notice, noticesOf, type OpenOptions, openAdminSite } from '../../testing/adminsite.ts';
import { faultsOf } from '../../testing/looks.ts';

/**
 * The parts of the field definition that no test looks at. They are spread into the mood field
 * below.
 */
const LABEL = { scope: 'track', status: 'active', help: {}, display: {}, known: true };
/**
 * Six, one more than a song can have, so that a test can press them all and see the last one
 * refused.
 */
const MOODS = ['Sad', 'Calm', 'Bright', 'Dreamy', 'Lonely', 'Fierce'];
/**
 * The key is the label in small letters: `Sad` is pressed on the screen, and `sad` is what the
 * site stores.
 */
const options = MOODS.map((en) => ({ key: en.toLowerCase(), label: { en } }));
const FIELDS = {
  schema: 'fields-1',
  version: 1,
  fields: [{ ...LABEL, key: 'mood', type: 'multiselect', label: { en: 'Mood' }, options }],
};

/**
 * One site serves all tests, which is why each of them starts by emptying its songs and albums.
 */
let admin: AdminSite;
/** The song of each test, by its title. */
let id = '';

// The mood field is put straight into the bucket, before the first page is opened. Without it the
// list has no mood cell to press.
beforeAll(async () => {
  admin = await openAdminSite();
  await admin.site.bucket.put('meta/fields.json', JSON.stringify(FIELDS));
  await admin.site.later(60_000);
});
// If the site didn't open, `admin` is still undefined, and closing it would add a second error to
// the real one.
afterAll(() => admin?.close());

// Emptying comes first, then the one song that every test begins with. Its genre and its two
// languages are what later expectations count on, such as the `was` of the first test.
beforeEach(async () => {
  await changeDb((db) => Object.assign(db, { tracks: {}, albums: {} }));
  id = await song('Rain', { genres: ['pop'], langs: ['en', 'ko'] });
});
afterEach(() => admin.rest());

/**
 * Adds a song through the artist's session and gives its id. `fields` come last, so they win over
 * the title.
 */
const song = (title: string, fields: object = {}, sound = SOUND) => addSong(admin.artist, { title, ...fields }, sound);

type Db = { tracks: Record<string, object>; albums: Record<string, object> };

/** For what the site itself doesn't let happen, or not so fast. */
async function changeDb(change: (db: Db) => unknown): Promise<void> {
  const { bucket } = admin.site;
  // The whole object is read, changed and written back, and nothing holds off the site in between.
  // Call it only while no page is saving, or one of the two changes is lost.
  const db = await (await bucket.get('meta/db.json'))!.json<Db>();
  change(db);
  await bucket.put('meta/db.json', JSON.stringify(db));
}

/** Songs like the one of the test, `Song 0` and so on, each older than the one before. Gives their ids. */
async function addCopies(count: number): Promise<string[]> {
  // The number is padded to eight digits, so copy 500 is `t_00000500`. A test finds its row by
  // that id.
  const ids = Array.from({ length: count }, (_, i) => `t_${String(i).padStart(8, '0')}`);
  await changeDb(({ tracks }) => {
    for (const [i, key] of ids.entries()) {
      // Each copy is 1e6 ms, nearly 17 minutes, older than the one before, which gives the list a
      // fixed order.
      const created_at = new Date(1e12 - i * 1e6).toISOString();
      // Only the record is copied, with all that it says about sound and genres. No file is stored
      // under the new id.
      tracks[key] = { ...tracks[id], id: key, title: `Song ${i}`, created_at };
    }
  });
  return ids;
}

/**
 * Asks the site and not the page, so it tells what was really saved. It gives undefined for a song
 * that isn't there.
 */
async function stored(which = id): Promise<Record<string, unknown>> {
  const { tracks } = (await admin.artist.get('/api/admin/state')).json;
  return tracks.find((track: { id: string }) => track.id === which);
}

/** The tab, with the requests that change something. */
async function open(options?: OpenOptions) {
  // The listener is added when the tab is already open, so `sent` starts with what the test itself
  // does.
  const page = await admin.open('#songs', options);
  const sent: string[] = [];
  page.on('request', (request) => {
    if (request.method() === 'GET') return;
    // `/api/admin/tracks/x` becomes `tracks/x`. The query is dropped too, so the two sizes of a
    // picture look the same here.
    const path = new URL(request.url()).pathname.split('/').slice(3).join('/');
    // Only a JSON body is written out. Any other request, also one without a body, ends in a
    // space, which the expectations have to repeat.
    sent.push(
      `${request.method()} ${path} ${request.headers()['content-type']?.includes('json') ? request.postData() : ''}`,
    );
  });
  return { page, sent };
}

/**
 * A title is matched by part of its text and without regard to case. A row that isn't filled yet
 * has no title and can't be found this way.
 */
const rowOf = (page: Page, title: string) =>
  page.locator('.stu-trk', { has: page.locator('.stu-title', { hasText: title }) });
/**
 * The labels of the chosen chips in the open box, in the order in which they stand there and not
 * in that of the presses.
 */
const lit = (page: Page) => page.locator('.stu-pop .chip.on').allTextContents();
/**
 * Gives an expectation that is tried again for a while, because the focus may move only after a
 * redraw.
 */
const focused = (page: Page) => soon(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset['act']));

test('languages are saved when the box is left, and only when they are others', async () => {
  const { page, sent } = await open();
  await page.click('.cell.lang');
  await page.click('.stu-pop >> text=日本語');
  // The song already has two languages, so the third is refused and the first two stay lit.
  await notice(page, 'Up to 2.');
  expect(await lit(page)).toEqual(['English', '한국어']);
  await page.keyboard.type('instr');
  // The search also knows the language code, and neither capitals nor spaces around it matter.
  await page.locator('#lq').fill(' ZXX ');
  expect(await page.locator('.stu-pop .chip:visible').allTextContents()).toEqual(['Instrumental (no lyrics)']);
  await page.click('.stu-pop .chip:visible');
  // Instrumental can't stand beside a language, so it takes the place of both. Nothing has been
  // sent, as the box is still open.
  expect([await lit(page), sent]).toEqual([['Instrumental (no lyrics)'], []]);
  await page.keyboard.press('Escape');
  await notice(page, 'Saved');
  // `was` tells the site which list the choice was made on, so that it can notice a change from
  // another window.
  expect(sent).toEqual([`PATCH tracks/${id} {"langs":["zxx"],"was":{"langs":["en","ko"]}}`]);
  await soon(() => page.locator('.cell.lang').textContent()).toBe('Instrumental');

  // A second press on its control closes the box, and one beside it does.
  await page.click('.cell.lang');
  await page.click('.cell.lang');
  expect(await page.locator('.stu-pop').count()).toBe(0);
  await page.click('.cell.lang');
  await page.click('.stu-note');
  await soon(() => page.locator('.stu-pop').count()).toBe(0);
  // The box was opened and closed twice more without another choice, which must not cause a
  // request.
  expect(sent).toHaveLength(1);

  await page.click('.cell.lang');
  await page.click('.stu-pop .chip.on');
  // This press is outside the language box and on another control: it saves the one and opens the
  // other, so one box is left at the end.
  await page.click('[data-act=alb-filter]');
  // Without any language the list is sent as null, not as an empty one. Songs with no `langs` are
  // the ones that `lang-fix` ticks.
  await soon(() => sent.at(-1)).toBe(`PATCH tracks/${id} {"langs":null,"was":{"langs":["zxx"]}}`);
  expect(await page.locator('.stu-pop').count()).toBe(1);

  // The notice about missing languages ticks the songs without one.
  await page.click('[data-act=lang-fix]');
  await soon(() => page.locator('.stu-bulk b').textContent()).toBe('1 selected');
  await focused(page).toBe('bulk');
});

test('what was chosen when the session had ended is saved after the login', async () => {
  const { page } = await open();
  await page.click('.cell.mood');
  await page.click('.stu-pop >> text=Calm');
  // The session ends between the choice and the save, so it is the save that meets the missing
  // login.
  await page.context().clearCookies();
  await page.keyboard.press('Escape');
  await page.locator('#login[open]').waitFor();
  await page.fill('#login-pw', 'abc123');
  await page.click('#login-submit');
  // The mood appears without being chosen again: the save was kept while the login was open and
  // went through afterwards.
  await soon(() => page.locator('.cell.mood').textContent()).toBe('Calm');
  expect((await stored())['ext']).toEqual({ mood: ['calm'] });
});

test('a title is changed where it stands, with one request', async () => {
  const { page, sent } = await open();
  const field = page.locator('.stu-title-in');
  // The title is left as it was, so neither key may send anything. `sent` is checked a few lines
  // further down.
  for (const key of ['Escape', 'Enter']) {
    await page.click('.stu-name');
    await page.keyboard.press(key);
    expect(await field.count()).toBe(0);
  }
  await page.click('.stu-name');
  // A title of spaces is trimmed to nothing, which `finish` doesn't save. The old one comes back.
  await field.fill(' ');
  await page.click('.stu-note');
  expect([await page.locator('.stu-name').textContent(), sent]).toEqual(['Rain', []]);

  // Now by keyboard alone. Enter on the title opens the field with its text selected, so typing
  // replaces `Rain`.
  await page.keyboard.press('Tab');
  await page.locator('.stu-name').focus();
  await page.keyboard.press('Enter');
  await page.keyboard.type(' Snow ');
  // Another save draws the list anew while the field is open.
  await page.evaluate(() => TVR.admin.render());
  // The sign lands behind what was typed before the redraw: ` Snow ` and `!` make `Snow !` once
  // trimmed. So text and caret have both survived.
  await page.keyboard.type('!');
  await page.keyboard.press('Enter');
  await soon(() => page.locator('.stu-name').textContent()).toBe('Snow !');
  await focused(page).toBe('title');
  // Enter saves, and the field loses the focus when it goes. The two together must still make one
  // request.
  expect(sent).toEqual([`PATCH tracks/${id} {"title":"Snow !"}`]);

  await page.route('**/api/admin/tracks/*', (route) => route.abort());
  await page.click('.stu-name');
  await field.fill('Hail');
  await page.keyboard.press('Enter');
  await notice(page, 'Network error. Check your connection and try again.');
  // `finish` returns before it closes the field when the save has failed, so the typed title can
  // be sent again.
  expect(await field.inputValue()).toBe('Hail');
});

test('whoever goes from one title straight to the next has saved both', async () => {
  await song('Snow');
  const { page } = await open();
  // Each save takes at least 300 ms, so the second field is opened while the first title is still
  // on its way.
  await page.route('**/api/admin/tracks/*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    await route.continue();
  });
  const titles = () => page.locator('.stu-name').allTextContents();
  const [first, second] = await titles();
  await page.click(`.stu-name >> text=${first}`);
  await page.keyboard.type('Hail');
  await page.click(`.stu-name >> text=${second}`);
  await page.keyboard.type('Sleet');
  await page.keyboard.press('Enter');
  // An open field has no `.stu-name`, so both titles appear here only when both fields are closed.
  await soon(titles).toEqual(['Hail', 'Sleet']);
});

test('genres: a main one and two of its details', async () => {
  const { page, sent } = await open();
  await page.click('.cell.genre');
  // With `Pop` there is room for two details. The third one would make four genres and is refused.
  for (const name of ['City pop', 'Dream pop', 'Indie pop']) await page.click(`.stu-pop >> text="${name}"`);
  await notice(page, 'Up to 3 genres.');
  expect(await lit(page)).toEqual(['Pop', 'City pop', 'Dream pop']);
  // Another main genre starts anew: `Pop` and its details go, since they don't belong to `Rock`.
  await page.click('.stu-pop >> text="Rock"');
  expect(await lit(page)).toEqual(['Rock']);
  await page.click('.stu-pop >> text="Pop"');
  await page.click('.stu-pop >> text="City pop"');
  await page.keyboard.press('Escape');
  await notice(page, 'Saved');
  await soon(() => page.locator('.cell.genre').textContent()).toBe('Pop · City pop');

  // A detail alone gets its main genre with the first look at it.
  const [, detail] = (await stored())['genres'] as string[];
  // This goes past the page, so it isn't in `sent`. The reload below makes the page know of it.
  await admin.artist.ask('PATCH', `/api/admin/tracks/${id}`, { genres: [detail] });
  await page.reload();
  // Nothing is pressed in the box. Opening it adds `pop` to the lone detail, and leaving it saves
  // that as a change.
  await page.click('.cell.genre');
  await page.keyboard.press('Escape');
  await notice(page, 'Saved');
  expect((await stored())['genres']).toEqual(['pop', detail]);
  expect(sent).toHaveLength(2);
});

test('two windows that change one song keep what the other did', async () => {
  // Both windows are open before anything is changed, so the second knows nothing of what the
  // first saves.
  const [one, two] = [await open(), await open()];
  // A press on a mood that is already lit takes it away. The helper adds or removes, depending on
  // what the window shows.
  const addMood = async ({ page }: typeof one, name: string) => {
    await page.click('.cell.mood');
    await page.click(`.stu-pop >> text="${name}"`);
    await page.keyboard.press('Escape');
    await notice(page, 'Saved');
  };
  await addMood(one, 'Sad');
  // The second window still believes that there are no moods. The site refuses its `was`, and the
  // repeated request adds `calm` to `sad`.
  await addMood(two, 'Calm');
  await one.page.click('.stu-name');
  await one.page.keyboard.type('Hail');
  // The answer to the new title brings the whole song, and with it the mood that the other window
  // has added.
  await one.page.keyboard.press('Enter');
  await soon(() => one.page.locator('.cell.mood').textContent()).toBe('Sad · Calm');
  // `Sad` is lit in this window by now, so this press removes it and `calm` is left.
  await addMood(two, 'Sad');
  await soon(stored).toMatchObject({ title: 'Hail', ext: { mood: ['calm'] }, langs: ['en', 'ko'] });

  // The other one is faster by less than the time that a request takes.
  await one.page.route(
    '**/api/admin/tracks/*',
    async (route) => {
      // The artist's change slips in after the page has made its body, so that body is out of date
      // on arrival. This happens to one request only; the repeated one goes straight through.
      expectOk(await admin.artist.ask('PATCH', `/api/admin/tracks/${id}`, { ext: { mood: ['calm', 'bright'] } }));
      await route.continue();
    },
    { times: 1 },
  );
  await addMood(one, 'Lonely');
  // This window knew `sad` and `calm` and added `lonely`. The site now has `calm` and `bright`.
  // Both of those stay and `lonely` is added, but `sad`, removed elsewhere, doesn't come back.
  await soon(stored).toMatchObject({ ext: { mood: ['calm', 'bright', 'lonely'] } });

  // Each adds a language to the same one. Together they are too many, so the second hears of it and sees what there is.
  expectOk(await admin.artist.ask('PATCH', `/api/admin/tracks/${id}`, { langs: ['en'] }));
  // Both windows now start from English alone.
  for (const { page } of [one, two]) await page.evaluate(() => TVR.admin.reload());
  // The first save makes English and French. German on top of that would be a third language, so
  // the second window gets the site's refusal and then shows the two that are stored.
  for (const [{ page }, name, said] of [
    [one, 'Français', 'Saved'],
    [two, 'Deutsch', 'Choose up to 2 different song languages.'],
  ] as const) {
    await page.click('.cell.lang');
    await page.click(`.stu-pop >> text="${name}"`);
    await page.keyboard.press('Escape');
    await notice(page, said);
    await soon(() => page.locator('.cell.lang').textContent()).toBe('English · French');
  }
});

test('quick changes take turns, and nobody else is said to have been faster', async () => {
  for (const title of ['Snow', 'Hail', 'Fog']) await song(title);
  const { page, sent } = await open();
  const buttons = page.locator('.stu-trk .stu-vis');
  // All buttons are pressed in one go inside the page. Separate clicks from here would leave time
  // for each request to finish.
  await buttons.evaluateAll((all) => {
    for (const one of all) (one as HTMLElement).click();
  });
  await soon(() => buttons.allTextContents()).toEqual(Array(4).fill('Private'));
  expect(sent).toHaveLength(4);
  // Not even a notice about a conflict: each request waited for the one before it and was made
  // from the newest state.
  await noticesOf(page).toEqual([]);
});

test('ticked songs are changed together, also those out of sight', async () => {
  const [snow, hail] = [await song('Snow', { genres: ['jazz'] }), await song('Hail', { genres: ['rock'] })];
  // `Hail` is private beforehand, so making all three private later needs two requests and not
  // three.
  expectOk(await admin.artist.ask('PATCH', `/api/admin/tracks/${hail}`, { vis: 'private' }));
  const { page, sent } = await open();
  // The order of the ticks is also the order in which the songs are changed.
  for (const title of ['Rain', 'Snow', 'Hail']) await rowOf(page, title).locator('input').check();
  await page.locator('#song-q').fill(' SNOW ');
  expect(await page.locator('.stu-trk:visible .stu-name').allTextContents()).toEqual(['Snow']);
  expect(await page.locator('.stu-bulk b').textContent()).toBe('3 selected');
  // No ticked song is in sight from here on, yet the bar still acts on all three.
  await page.locator('#song-q').fill('nothing like it');
  expect(await page.locator('.stu-none').isVisible()).toBe(true);

  await page.click('[data-op=mood]');
  for (const name of MOODS) await page.click(`.stu-pop >> text="${name}"`);
  // The sixth mood is refused and the five before it stay.
  expect(await lit(page)).toEqual(MOODS.slice(0, 5));
  await page.keyboard.press('Escape');
  await notice(page, 'Saved');
  for (const one of [id, snow, hail]) expect((await stored(one))['ext']).toMatchObject({ mood: { length: 5 } });

  await page.click('[data-op=genre]');
  await page.click('.stu-pop >> text="Ballad"');
  await page.keyboard.press('Escape');
  await notice(page, 'Saved');
  expect((await stored(hail))['genres']).toEqual(['ballad']);
  // The array is emptied and not replaced, because the listener in `open` goes on adding to this
  // very one.
  sent.length = 0;
  const steps: string[] = [];
  await page.route('**/api/admin/tracks/*', async (route) => {
    // The progress is read while its request is held back, so each step is seen for certain,
    // however fast the site is.
    steps.push((await page.locator('#stu-together').textContent())!);
    await route.continue();
  });
  await page.click('[data-op=private]');
  await soon(async () => (await stored(snow))['hide']).toBe(true);
  await soon(() => page.locator('#stu-together').count()).toBe(0);
  expect(steps).toEqual(['Applying… 1/2', 'Applying… 2/2']);
  await soon(() => sent).toEqual([id, snow].map((one) => `PATCH tracks/${one} {"vis":"private"}`));

  let asked = '';
  // Without a listener Playwright dismisses the question, and nothing would be deleted.
  page.on('dialog', (dialog) => {
    asked = dialog.message();
    void dialog.accept();
  });
  await page.click('[data-op=del]');
  await soon(() => page.locator('.stu-trk').count()).toBe(0);
  expect(asked).toBe('Delete 3 songs?\nTheir audio, pictures and lyrics are deleted from your site and Tavrin.');
  // The deleted songs lose their ticks when the state is loaded, and the bar goes with the last of
  // them.
  await soon(() => page.locator('.stu-bulk').count()).toBe(0);
});

test('songs go into an album, up to 35', async () => {
  // 34 songs leave one place in the album. Two more would make 36, one alone fits.
  const others = await addCopies(34);
  const album = await addAlbum(admin.artist, others, { title: 'Night', vis: 'private' });
  const snow = await song('Snow');
  await song('Hail');
  const { page, sent } = await open();
  for (const title of ['Snow', 'Hail']) await rowOf(page, title).locator('input').check();
  await page.click('[data-op=album]');
  await page.click('.stu-pop >> text=Night');
  await notice(page, 'An album holds up to 35 songs.');
  // Too many are refused before anything is sent, so the album doesn't get just one of them.
  expect(sent).toEqual([]);

  await rowOf(page, 'Snow').locator('.talb').click();
  await page.click('.stu-pop >> text=Night');
  await notice(page, 'Saved');
  // The album is private, and the song that joins it becomes private too.
  expect(await stored(snow)).toMatchObject({ hide: true });
  await page.click('[data-op=clear]');
  await page.click('[data-act=alb-filter]');
  await page.click('.stu-pop >> text=Night');
  expect(await page.locator('.stu-bar > .muted').textContent()).toBe('35/35 songs');
  expect(await page.locator('.stu-trk').count()).toBe(35);

  // A new album takes them from the other one.
  for (const title of ['Snow', 'Song 0']) await rowOf(page, title).locator('input').check();
  await page.click('[data-op=album]');
  await page.click('.stu-pop >> text=New album');
  await page.keyboard.type('Day');
  await page.keyboard.press('Enter');
  // The list is still filtered by `Night`, which has given up two of its 35 songs.
  await soon(() => page.locator('.stu-trk').count()).toBe(33);
  const { albums } = (await admin.artist.get('/api/admin/state')).json;
  // The new album comes first and holds its songs in the order of the ticks.
  expect(albums.map((one: Record<string, unknown>) => [one['title'], one['track_ids']])).toEqual([
    ['Day', [snow, others[0]]],
    ['Night', others.slice(1)],
  ]);
  // The album that the list is filtered by is deleted elsewhere.
  expectOk(await admin.artist.ask('DELETE', `/api/admin/albums/${album}`));
  await page.evaluate(() => TVR.admin.reload());
  // A filter by an album that no longer exists would leave an empty list, so it falls back to all
  // songs.
  expect(await page.locator('[data-act=alb-filter]').textContent()).toBe('Album: All ▾');
});

test('songs that are in several albums keep one', async () => {
  const [old, late] = [
    await addAlbum(admin.artist, [id], { title: 'Old' }),
    await addAlbum(admin.artist, [], { title: 'Late' }),
  ];
  // A song put into one album leaves the other, so being in two can only be written straight into
  // the stored data. The far date makes `Late` the newer album.
  await changeDb(({ albums }) => Object.assign(albums[late]!, { track_ids: [id], created_at: '2100-01-01T00:00:00Z' }));
  const { page } = await open();
  // The cell names the first album and counts the rest: two albums give `+1`.
  expect(await page.locator('.talb').textContent()).toBe('Late +1');
  expect(await page.locator('.stu-multi span').textContent()).toBe('1 songs are in more than one album');
  await page.click('[data-act=multi]');
  expect(await page.locator('.stu-multibox option').allTextContents()).toEqual(['Old', 'Late']);
  // Confirmed without choosing, so the first option, `Old`, is the one that is kept.
  await page.click('.stu-multibox .primary');
  await notice(page, 'Saved');
  expect([await page.locator('.talb').textContent(), await page.locator('.stu-multi').count(), old]).toEqual([
    'Old',
    0,
    old,
  ]);
});

test('a picture is framed and saved in two sizes', async () => {
  const { page, sent } = await open();
  // Wider than it is high, so there is something to frame.
  const buffer = await sharp({ create: { width: 1000, height: 700, channels: 3, background: '#7a5' } })
    .png()
    .toBuffer();
  // Only plain data can be handed to the page, so the bytes travel as base64 and the file is put
  // together there.
  const drop = (name: string, type: string, bytes = '') =>
    page.locator('.stu-pic').evaluate(
      (tile, given) => {
        const dataTransfer = new DataTransfer();
        const content = Uint8Array.from(atob(given.bytes), (sign) => sign.charCodeAt(0));
        dataTransfer.items.add(new File([content], given.name, { type: given.type }));
        // As in a real drag, `dragover` comes before `drop`. Both bubble, so a listener further up
        // gets them as well.
        for (const kind of ['dragover', 'drop']) {
          tile.dispatchEvent(new DragEvent(kind, { bubbles: true, cancelable: true, dataTransfer }));
        }
      },
      { name, type, bytes },
    );
  await drop('notes.txt', 'text/plain');
  await notice(page, 'Choose an image file (JPG, PNG, WebP, GIF).');
  await drop('rain.png', 'image/png', buffer.toString('base64'));
  await page.click('#imged-save');
  await notice(page, 'Saved');
  // Two requests for the two sizes. They look alike because `open` leaves out the query that tells
  // them apart.
  expect(sent).toEqual([`PUT tracks/${id}/image `, `PUT tracks/${id}/image `]);
  const { img_v, img_lg_v } = await stored();
  expect(img_lg_v).toMatch(/^[0-9a-f]{8}$/);
  expect(await page.locator('.stu-pic img').getAttribute('src')).toBe(`/i/${id}?v=${img_v}`);
  await soon(() => page.locator('#img-editor').count()).toBe(0);

  // Without its large half the small picture counts alone.
  await page.route('**/image?s=l', (route) => route.abort());
  // The wait begins before the click, or the event could be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('.cam').click();
  await (await chooser).setFiles({ name: 'b.png', mimeType: 'image/png', buffer });
  await page.click('#imged-save');
  // The large picture from before must not stay beside a new small one, as they would show
  // different things. So its version is gone.
  await soon(async () => (await stored())['img_lg_v']).toBe(undefined);
});

test('lyrics are typed or come from a file, and are kept with times', async () => {
  const { page, sent } = await open();
  const error = page.locator('#lyrics-form [data-error]');
  const text = page.locator('#lyrics-form textarea');
  // Reads the lyrics from the address where the song's listeners get them, not from the admin's
  // data.
  const read = async () => (await admin.artist.get(`/l/${id}`)).text;
  await page.click('[data-act=lyrics]');
  await text.fill(' \n ');
  await page.click('#lyrics-form .primary');
  await soon(() => error.textContent()).toBe('Lyrics are empty.');
  await text.fill('[00:01.00]Hello\n[00:03.50]World');
  // Neither a press on the dialog's margin closes it nor a selection that ends beside it.
  const { x, y } = (await page.locator('.stu-lybox').boundingBox())!;
  // Five pixels inside the corner is still the dialog. The drag after it starts in the text and
  // ends outside. The next press on the save button works only if the dialog is still open.
  await page.mouse.click(x + 5, y + 5);
  await text.hover();
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  await page.click('#lyrics-form .primary');
  await notice(page, 'Saved');
  // Times in square brackets are turned into SRT. A line ends 50 ms before the next begins, so
  // 3.500 gives 3.450, and the last one lasts until three minutes.
  const srt = '1\n00:00:01,000 --> 00:00:03,450\nHello\n\n2\n00:00:03,500 --> 00:03:00,000\nWorld\n';
  expect(await read()).toBe(srt);

  await page.click('[data-act=lyrics]');
  await soon(() => text.inputValue()).toBe(srt);
  await page.click('#lyrics-form .primary');
  await soon(() => page.locator('#lyrics-form').count()).toBe(0);
  // Saving what was loaded, unchanged, closes the dialog without a request.
  expect(sent).toHaveLength(1);

  await page.click('[data-act=lyrics]');
  const choose = async (name: string, content: string) => {
    const chooser = page.waitForEvent('filechooser');
    await page.click('[data-act=ly-pick]');
    // The file has no type, so only the ending of its name can decide.
    await (await chooser).setFiles({ name, mimeType: '', buffer: Buffer.from(content) });
  };
  await choose('rain.doc', 'Hello');
  await notice(page, 'Only .srt, .lrc and .txt files (up to 200KB).');
  // The ending counts in capitals too, so this file gets past that check and is refused for its
  // size.
  await choose('rain.SRT', `1\n00:00:01,000 --> 00:00:03,450\n${'x'.repeat(110 * 1024)}`);
  await notice(page, 'The file is too large.');
  await choose('rain.txt', 'One\nTwo');
  // Lines without times share the three minutes evenly: two lines get 90 seconds each, less the 50
  // ms before the next. Choosing the file was enough to save it.
  await soon(read).toBe('1\n00:00:00,000 --> 00:01:29,950\nOne\n\n2\n00:01:30,000 --> 00:02:59,950\nTwo\n');

  await soon(() => page.locator('#lyrics-form').count()).toBe(0);
  await page.click('[data-act=lyrics]');
  const download = page.waitForEvent('download');
  await page.click('#lyrics-form a');
  expect((await download).suggestedFilename()).toBe('Rain.srt');
  page.on('dialog', (dialog) => dialog.accept());
  await page.click('[data-act=ly-del]');
  // The button for the lyrics is dim when the song has none.
  await soon(() => page.locator('.icon.dim').count()).toBe(1);
});

test('a prompt is saved with whether it is public, and never without having been seen', async () => {
  const { page, sent } = await open();
  const text = page.locator('#prompt-form textarea');
  const openPrompt = async () => {
    await page.click('[data-act=more]');
    await page.click('[data-act=prm]');
  };
  await openPrompt();
  // The spaces around the text are there to be trimmed, as the body below shows.
  await text.fill(' slow rain ');
  await page.locator('[name=public]').uncheck();
  await page.click('#prompt-form .primary');
  await notice(page, 'Saved');
  expect(sent).toEqual([`PUT tracks/${id}/prompt {"text":"slow rain","public":false}`]);
  // The title is checked as well: saving a prompt must leave the rest of the song alone.
  expect(await stored()).toMatchObject({ title: 'Rain', prompt_priv: true });

  // The stored prompt can't be read now. With the field enabled, an empty text would look like the
  // stored one, and saving it would delete the prompt.
  await page.route('**/prompt', (route) => route.abort());
  await openPrompt();
  await soon(() => page.locator('#prompt-form [data-error]').textContent()).toBe(
    'Network error. Check your connection and try again.',
  );
  expect([await text.isDisabled(), await page.locator('#prompt-form .primary').isDisabled()]).toEqual([true, true]);
  await page.click('#prompt-form [data-close]');

  await page.unroute('**/prompt');
  await openPrompt();
  await soon(() => text.inputValue()).toBe('slow rain');
  // The box starts ticked, so this shows that the stored choice was read and applied.
  expect(await page.locator('[name=public]').isChecked()).toBe(false);
  await text.fill('');
  await page.click('#prompt-form .primary');
  // An empty text is sent as a deletion and not as an empty prompt.
  await soon(() => sent.at(-1)).toBe(`DELETE tracks/${id}/prompt `);
  await soon(async () => (await stored())['prompt_v']).toBe(undefined);
});

test('one song at a time can be heard', async () => {
  await song('Snow');
  // Made without any sound, for the last step of the list below.
  expectOk(await admin.artist.ask('POST', '/api/admin/tracks', { title: 'Silence', genres: ['pop'], duration: 60 }));
  const { page } = await open();
  await page.evaluate(() => {
    // These songs are no real sound.
    window.Audio = class extends EventTarget {
      pause() {}
      async play() {}
    } as unknown as typeof Audio;
  });
  const playing = () => page.locator('.stu-trk.playing .stu-name').allTextContents();
  // Another song takes over, the same one pressed again stops, and a song without sound still
  // stops the one before it, since `stopPlay` runs before `start` looks for sound.
  for (const [title, expected] of [
    ['Rain', ['Rain']],
    ['Snow', ['Snow']],
    ['Snow', []],
    ['Rain', ['Rain']],
    ['Silence', []],
  ] as const) {
    await rowOf(page, title).locator('.play').click();
    expect(await playing()).toEqual(expected);
  }
  await notice(page, 'no audio yet');
});

test('what the site refuses is said, and the screen shows what is there', async () => {
  const { page } = await open();
  // The route reads this variable anew for each request, so one route serves all the cases.
  let error: object = {};
  await page.route('**/api/admin/tracks/*', (route) => route.fulfill({ status: 409, json: { ok: false, error } }));
  for (const [code, params, text] of [
    ['err.track.in_public_album', {}, "This song is in an album. Change the album's sharing first."],
    ['err.album.track_count', {}, 'An album can have 1 to 35 songs, and every song needs audio.'],
    ['err.not_found', {}, 'Not found.'],
    ['err.request.invalid', { field: 'vis' }, 'Some input is not valid. (vis)'],
    ['err.conflict', {}, 'Changed somewhere else. Reloaded the latest data.'],
  ] as const) {
    error = { code, params };
    // The button is busy while its request runs. Waiting for that to end keeps the next press from
    // being lost.
    await page.click('.stu-vis:not([aria-busy])');
    await notice(page, text);
    // The label comes from the known song and not from the press, so a refused change leaves it as
    // it was.
    expect(await page.locator('.stu-vis').textContent()).toBe('Public');
  }
});

test('a thousand songs are one list, of which only the part in sight is drawn', async () => {
  await addCopies(1000);
  const { page } = await open();
  // A row gets its checkbox only when it is filled, so this counts the filled rows and not the
  // empty ones.
  const drawn = () => page.locator('.stu-trk > input').count();
  expect(await page.locator('.stu-trk').count()).toBe(1001);
  expect(await drawn()).toBeLessThan(100);
  // Far below the first 30 rows, so this one is filled only because it has come near the window.
  await page.locator('[data-tid=t_00000500]').scrollIntoViewIfNeeded();
  await page.locator('[data-tid=t_00000500] .stu-name').click();
  await page.keyboard.type('Here');
  // The redraw has to fill this row at once. If it waited for the observer, the field would be
  // gone for a moment, along with the focus and the typed text.
  await page.evaluate(() => TVR.admin.render());
  expect(await page.locator('.stu-title-in:focus').inputValue()).toBe('Here');
  expect(await drawn()).toBeLessThan(150);
  await page.keyboard.press('Escape');
  await page.locator('#song-q').fill('song 77');
  // `song 77` is in 77 and in 770 to 779, which makes 11. Rows that the search brings up are
  // filled without scrolling.
  expect(await page.locator('.stu-trk:visible .stu-name').count()).toBe(11);
});

test.each([false, true])('everything has a name and can be read; phone: %s', async (phone) => {
  const { page } = await open({ phone });
  // The tick brings up the bar, which the last two controls of the list below belong to.
  await rowOf(page, 'Rain').locator('input').check();
  expect(await faultsOf(page)).toEqual([]);
  for (const control of ['.cell.genre', '.cell.talb', '[data-act=more]', '[data-op=mood]', '[data-op=lang]']) {
    await page.locator(control).focus();
    // Each box is opened and left by keyboard, and the focus must then be back on the control that
    // opened it.
    await page.keyboard.press('Enter');
    await page.locator('.stu-pop').waitFor();
    expect(await faultsOf(page)).toEqual([]);
    await page.keyboard.press('Escape');
    await soon(() => page.locator(`${control}:focus`).count()).toBe(1);
  }
  const edges = await page
    .locator('#panel > *')
    .evaluateAll((all) => all.map((one) => one.getBoundingClientRect().right));
  // Nothing in the panel reaches beyond the right edge of the window, which would make the page
  // scroll sideways.
  expect(Math.max(...edges)).toBeLessThanOrEqual(phone ? 390 : 1440);
});
