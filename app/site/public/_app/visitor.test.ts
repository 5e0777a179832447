// The visitor page in a browser, on the built site.
import type { Page, Route } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { addAlbum, expectOk } from '../../../../local/site/seed.ts';
import { leaveTab } from '../../../../local/tabs.ts';
import { html } from '../../../common/html.ts';
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import type { PageData } from '../../src/page/pagedata-types.ts';
import { type OpenOptions, openTestSite, type TestSite } from './testing/testsite.ts';

/** Each would do harm if it were ever taken for more than a text. */
const TITLES = [
  "$& $' $` $1",
  '{{player}} {title}',
  '</script><script>alert(1)</script>',
  '"><img src=x onerror=alert(1)>',
];
/** The machine may be busy with other things. */
const SOON = { timeout: 30_000 };
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100"/>';
/**
 * `TODAY` has to name the same day as `NOON`: the stopped clock starts from the one, and the data
 * for the likes carries the other.
 */
const NOON = new Date('2026-03-14T12:00:00Z');
const TODAY = '2026-03-14';

type Dated = Record<string, { created_at: string }>;

/**
 * One site serves all tests. A test that needs other data changes it in the page on its way to the
 * browser, with `changeData`, so the tests after it still find the site as it was.
 */
let world: TestSite;
let hostileAlbum: string;

beforeAll(async () => {
  // The order counts, since the last song is the newest: `Song 17` leads the lists, followed by
  // `Song 16`. There are 4 + 4 + 16 + 1 = 25 songs, the number that the test of the growing list
  // ends with.
  const songs = [
    { title: 'Rain', fields: { genres: ['jazz'] } },
    { title: 'Midnight Rain' },
    { title: 'Night Rain', lyrics: srt('Over the harbour', 'Over the <i>hills</i>') },
    { title: 'Untold', lyrics: srt('Nobody knows', 'where the lanterns go') },
    ...TITLES.map((title) => ({ title })),
    ...Array.from({ length: 16 }, (_, i) => ({ title: `Song ${i + 1}`, isSilent: true })),
    { title: 'Song 17' },
  ];
  world = await openTestSite(songs.map((song) => ({ seconds: 1, ...song })));
  const { artist, site } = world;
  const put = async (path: string, body: object) => expectOk(await artist.ask('PUT', `/api/admin/${path}`, body));
  await put('site', { name: 'Tide', artist_name: 'Mia', description: 'By the sea', guestbook: false });
  await put('menus', { menus: [{ id: 'jazz', main: 'jazz', label: 'Jazz & more' }] });
  // Album `i` holds the songs `i` and `i + 5`, so `Album 3` has `Song 3` and `Song 8`. With the
  // one made of the hostile titles there are six albums.
  for (let i = 1; i <= 5; i++) {
    await addAlbum(artist, [idOf(`Song ${i}`), idOf(`Song ${i + 5}`)], { title: `Album ${i}` });
  }
  hostileAlbum = await addAlbum(artist, TITLES.map(idOf), { title: TITLES[2]! });

  // An artist's songs come out one after another, not all in one second.
  const db = await (await site.bucket.get('meta/db.json'))!.json<{ tracks: Dated; albums: Dated }>();
  for (const records of [db.tracks, db.albums]) {
    // The place in the list becomes the minute, which gives every record a time of its own: place
    // 5 becomes 10:05, and the 25 tracks end at 10:24. The two digits hold for up to 60 records.
    for (const [i, record] of Object.values(records).entries()) {
      record.created_at = `2026-01-01T10:${String(i).padStart(2, '0')}:00Z`;
    }
  }
  await site.bucket.put('meta/db.json', JSON.stringify(db));
});
afterAll(() => world?.close());

describe('the first drawing', () => {
  /** What a visitor sees of a view, and where: its title, headings, pictures, menu and first songs. */
  const look = (page: Page) =>
    page.evaluate(() => {
      // Notes text and rounded position of the first ten matches, so that two pages can be
      // compared as plain lists and a difference names the element that moved.
      const place = (selector: string) =>
        Array.from(document.querySelectorAll<HTMLElement>(selector), (element) => {
          // The range measures the content rather than the box around it, so a text counts by
          // where it is seen even if its box has another width. An element without content, such
          // as a picture, is measured itself.
          const content = document.createRange();
          content.selectNodeContents(element);
          const { x, y } = (element.firstChild ? content : element).getBoundingClientRect();
          // biome-ignore lint/performance/useDomNodeTextContent: line breaks count
          return `${element.innerText.trim()} at ${Math.round(x)}, ${Math.round(y)}`;
        }).slice(0, 10);
      return {
        title: document.title,
        sections: Array.from(document.querySelectorAll('main > section'), ({ className }) => className),
        headings: place('main :is(h1, h2, h1 > span:first-child, h2 > span:first-child):not(:has(span))'),
        menu: place('.tvr-menu-item'),
        active: document.querySelector('.tvr-menu [aria-current]')?.textContent,
        pictures: place('.tvr-album-cover, .tvr-song-art'),
        texts: place('.tvr-album-title, .tvr-song-artist, .tvr-song-album, .tvr-song-lyrics-text'),
        songs: place('.tvr-ssr-link, .tvr-track-title'),
        rows: place('.tvr-ssr-thumb, .tvr-play'),
      };
    });

  // Two pages serve all cases: most of what a page costs is its first moment.
  let served: Page;
  let drawn: Page;
  // Both pages write into this one list and it isn't emptied between the cases, so an error in one
  // case also fails those that come after it.
  const errors: string[] = [];
  beforeAll(async () => {
    // One page goes without `visitor.js` and keeps what the server drew; the other runs it.
    // Comparing the two shows whether the script moves or changes anything when it takes over.
    const openWithout = (files: RegExp) =>
      world.open('/', {
        async prepare(page) {
          page.on('pageerror', ({ stack }) => errors.push(String(stack)));
          await answerPictures(page);
          await page.route(files, (route) => route.abort());
        },
      });
    // The font may come at any time, with and without scripts.
    [served, drawn] = await Promise.all([openWithout(/visitor\.js|fonts/), openWithout(/fonts/)]);
  });

  // The addresses are functions because this table is read before `beforeAll` has run, when
  // neither the songs nor the album have an id.
  test.each([
    ['home', () => '/'],
    ['all songs', () => '/songs'],
    ['a menu', () => '/m/jazz'],
    ['albums', () => '/albums'],
    ['an album', () => `/album/${hostileAlbum}`],
    ['a song with lyrics', () => `/song/${idOf('Night Rain')}`],
    ['a song of an album', () => `/song/${idOf('Song 2')}`],
  ])('of %s stands where the server drew it', async (_, path) => {
    await Promise.all([served, drawn].map((page) => page.goto(world.line.url + path())));
    // Waited for on `drawn` alone: on `served` the script that draws the view is held off, so
    // waiting there would end in a timeout.
    await drawn.waitForSelector('body[data-tvr-view]');
    // Both pages are resized without loading again, so the second round also checks that the
    // layout follows a change from a wide window to a narrow one.
    for (const width of [1440, 390]) {
      await Promise.all([served, drawn].map((page) => page.setViewportSize({ width, height: 900 })));
      expect(await look(drawn)).toEqual(await look(served));
    }
    expect(errors).toEqual([]);
  });

  test('waits for the language, and leaves a reader where they are when it never comes', async () => {
    // The request is held until the test calls `answer`, so the test decides when the pack fails.
    // It has to be called at the end, or the route and the opening of the page would stay pending.
    let answer = () => {};
    const held = new Promise<void>((resolve) => {
      answer = resolve;
    });
    // `visit` returns only when the page has loaded, and the held script delays that. So the test
    // takes the page from `prepare` and awaits `opened` last.
    let page!: Page;
    const size = { width: 1440, height: 500 };
    const opened = visit(`/song/${idOf('Night Rain')}`, { locale: 'de-DE', viewport: size }, async (made) => {
      page = made;
      await stopClock(made);
      await made.route('**/lang/de.js*', async (route) => {
        await held;
        await route.abort();
      });
    });
    const place = () => page.evaluate(() => [Math.round(scrollY), document.documentElement.lang]);
    await expect.poll(() => page.locator('script[src*="/lang/de"]').count(), SOON).toBe(1);
    await page.evaluate(() => scrollTo(0, 220));
    // 4900 ms is just short of the limit of 5000 in `strings.ts`, and the server's list still
    // stands. Another 200 ms pass it, and the script draws its own list in English.
    await page.clock.runFor(4900);
    expect(await page.locator('.tvr-ssr-list').count()).toBe(1);
    await page.clock.runFor(200);
    await page.waitForSelector('.tvr-list');
    // The new drawing must not throw the reader back to the top: 220 is where the test scrolled to
    // before the language was given up.
    expect(await place()).toEqual([220, 'en']);
    expect(await page.locator('.tvr-song-lyrics-text').innerText()).toBe('Over the harbour\nOver the hills');
    // The lyrics were on the page without a request of their own; nothing was asked for under
    // `/l/`.
    expect(asked('/l/')).toEqual([]);
    answer();
    await opened;
  });

  test('stays until the picture that it is about has come, or for a moment', async () => {
    let answer = () => {};
    const held = new Promise<void>((resolve) => {
      answer = resolve;
    });
    let page!: Page;
    const opened = visit(`/song/${idOf('Night Rain')}`, {}, async (made) => {
      page = made;
      await stopClock(made);
      // Held like the language pack above: while the picture neither comes nor fails, the page's
      // clock alone can end the wait.
      await made.route(`${SERVICE_ORIGIN}/img/**`, async (route) => {
        await held;
        await route.abort();
      });
    });
    await expect.poll(() => page?.locator('.tvr-song-art').count(), SOON).toBe(1);
    await page.waitForLoadState('domcontentloaded');
    // After 400 ms the script has not drawn yet, after 600 ms it may. The limit lies between the
    // two, and a change of it beyond them has to be made here as well.
    await page.clock.runFor(400);
    expect(await page.locator('.tvr-song-actions').count()).toBe(0);
    await page.clock.runFor(200);
    await page.waitForSelector('.tvr-song-actions');
    answer();
    await opened;
  });
});

test('moving about loads no page and asks the site for nothing', async () => {
  const page = await visit('/', { viewport: { width: 1440, height: 320 } });
  const shown = async () => [new URL(page.url()).pathname + new URL(page.url()).hash, await page.title()];
  await page.waitForSelector('.tvr-list');
  // A mark on `window` is lost with any load of the page. That it is still there at the end proves
  // that all the steps ran in one document.
  await page.evaluate(() => Object.assign(window, { stays: true }));
  const before = world.line.asked.length;

  await page.click('.tvr-menu >> text=Albums');
  expect(await shown()).toEqual(['/albums', 'Albums | Tide']);
  // The window is low enough for the page to scroll, so this checks that the bar is at the top
  // edge after a change of view.
  const bar = await page.locator('.tvr-bar').boundingBox();
  expect([Math.round(bar!.y), await page.locator('[aria-current=page]').innerText()]).toEqual([0, 'Albums']);
  await page.click('text=Album 3');
  expect(await shown()).toEqual([expect.stringMatching(/^\/album\/a_/), 'Album 3 — Tide | Tide']);
  // By keyboard it goes on within the new view.
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.closest('main')?.id)).toBe('tvr-content');
  expect(await titles(page)).toEqual(['Song 3', 'Song 8']);
  await page.goBack();
  // Going back through the history finishes some time after the call, hence the polling here and
  // below.
  await expect.poll(shown, SOON).toEqual(['/albums', 'Albums | Tide']);
  expect(await page.locator('.tvr-album').count()).toBe(6);
  await page.goForward();
  await expect.poll(() => titles(page), SOON).toEqual(['Song 3', 'Song 8']);
  await page.click('.tvr-menu >> text=Jazz & more');
  expect([await shown(), await titles(page)]).toEqual([['/m/jazz', 'Jazz & more | Tide'], ['Rain']]);
  await page.click('.tvr-menu >> text=Home');
  expect([await shown(), await page.evaluate(() => scrollY)]).toEqual([['/', 'Tide — Mia'], 0]);

  // Clicking the link of the view that is already shown adds no step, and a click with Control
  // opens another tab and leaves this one as it is.
  const steps = await page.evaluate(() => history.length);
  await page.click('.tvr-menu >> text=Home');
  const [other] = await Promise.all([
    page.context().waitForEvent('page'),
    page.click('.tvr-menu >> text=Albums', { modifiers: ['Control'] }),
  ]);
  await other.close();
  expect([await shown(), await page.evaluate(() => history.length)]).toEqual([['/', 'Tide — Mia'], steps]);
  expect(await page.evaluate(() => 'stays' in window)).toBe(true);
  // Scripts and packs are left out by their `/_app/` path. The one request that remains is the
  // page of the tab opened with Control.
  const own = world.line.asked.slice(before).filter((line) => !line.includes(' /_app/'));
  expect(own).toEqual(['GET /albums']);
});

test('addresses of former days show the views of today, and stay one step in the history', async () => {
  const page = await visit('/');
  // Old address, the one it turns into, and the title. `/#/links` and the unknown `/#/foo` keep
  // their address, and the latter shows the home view.
  for (const [old, address, title] of [
    ['/#/tracks/top', '/songs?sort=top', 'All tracks | Tide'],
    ['/#/top', '/?sort=top', 'Tide — Mia'],
    ['/#/album/nope', '/album/nope', 'Tide'],
    ['/#/links', '/#/links', 'Links | Tide'],
    ['/#/foo', '/#/foo', 'Tide — Mia'],
  ]) {
    // Going from one `#` address straight to the next would stay within the loaded page, and the
    // script would not start anew.
    await page.goto('about:blank');
    const steps = await page.evaluate(() => history.length);
    await page.goto(world.line.url + old);
    await page.waitForSelector('body[data-tvr-view]');
    const now = [page.url(), await page.title(), await page.evaluate(() => history.length)];
    // One step more than before means that the old address was replaced, so the way back doesn't
    // lead to it and then forward again.
    expect(now).toEqual([world.line.url + address, title, steps + 1]);
  }
});

test('a list grows by tens and changes its order in place', async () => {
  // High enough that nothing has to scroll.
  const page = await visit('/songs', { viewport: { width: 1440, height: 2600 } }, (made) =>
    changeData(made, ({ tracks }) => {
      for (const track of tracks) {
        // The three named songs get the ranks 1 to 3; for the others `indexOf` gives -1 and they
        // stay without a rank. Sorted by popularity they follow the ranked ones, newest first.
        const place = ['Rain', 'Song 17', 'Untold'].indexOf(track.title);
        if (place !== -1) track.po = place + 1;
      }
    }),
  );
  const rows = page.locator('.tvr-track');
  await page.waitForSelector('.tvr-list');
  expect([await rows.count(), (await titles(page))[0]]).toEqual([10, 'Song 17']);
  await page.focus('.tvr-load-more');
  await page.keyboard.press('Enter');
  expect(await rows.count()).toBe(20);
  // Row 1 is `Song 17`, so row 11 is `Song 7`: the focus moves to the first of the new rows, where
  // a keyboard user reads on.
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('Play Song 7');

  await page.click('text=Popular');
  expect(page.url()).toBe(`${world.line.url}/songs?sort=top`);
  // Three ranked songs and seven others make ten again: a new order starts the list from its first
  // ten, although twenty were shown.
  expect(await titles(page)).toEqual([
    'Rain',
    'Song 17',
    'Untold',
    ...[16, 15, 14, 13, 12, 11, 10].map((n) => `Song ${n}`),
  ]);
  expect(await page.evaluate(() => [history.length, document.activeElement?.textContent])).toEqual([2, 'Popular']);

  await page.mouse.move(700, 700);
  await expect
    .poll(async () => {
      // Turned again on every try, because the added rows make the page longer and move its end
      // away from the view.
      await page.mouse.wheel(0, 2000);
      return rows.count();
    }, SOON)
    .toBe(25);
  expect(await page.locator('.tvr-load').count()).toBe(0);
});

test('a row tells what is known of its song', async () => {
  const page = await visit('/songs', {}, (made) =>
    changeData(made, (data) => {
      const [first, second] = ['Song 17', 'Song 16'].map((title) => data.tracks.find((one) => one.title === title)!);
      const names = (en: string, de?: string) => ({ en, ...(de && { de }) });
      // The order numbers differ from the order of writing on purpose: the row has to tell Mood,
      // Tempo and Live, by `order` 1, 2 and 3.
      data.fields = {
        bpm: { type: 'number', label: names('Tempo'), order: 2 },
        mood: {
          type: 'multiselect',
          label: names('Mood'),
          order: 1,
          opts: { calm: names('Calm <3'), odd: names('Odd') },
        },
        live: { type: 'bool', label: names('Live'), order: 3 },
      };
      data.aitools = { suno: 'Suno' };
      // `mood` comes out in the song's order, Odd before Calm, and `gone` is dropped because no
      // field of that name is described. 12,345 plays are shortened to 12.3K.
      Object.assign(first!, { pl: 12_345, at: 'suno', ext: { live: true, bpm: 92, mood: ['odd', 'calm'], gone: 'x' } });
      // The tool `other` is missing from `aitools` and is still named, while a `live` that is
      // false is not mentioned at all.
      Object.assign(second!, { pl: 9_876, at: 'other', ext: { live: false } });
    }),
  );
  await page.waitForSelector('.tvr-list');
  const tell = (row: number) =>
    page.evaluate((at) => {
      const song = document.querySelectorAll('.tvr-track')[at]!;
      const text = (selector: string) => song.querySelector(selector)?.textContent;
      return [text('.tvr-plays'), text('.tvr-genres'), song.querySelector('.tvr-plays')?.getAttribute('title')];
    }, row);
  // `textContent` joins the parts without spaces, which is why the number stands twice in a row.
  // The third song has no plays in its data, so the element for them is missing.
  expect([await tell(0), await tell(1), await tell(2)]).toEqual([
    ['12.3K12.3K plays', 'Made with: ✦ SunoLo-fiOddCalm <3Tempo 92Live', '12.3K plays'],
    ['9,8769,876 plays', 'Made with: ✦ OtherLo-fi', '9,876 plays'],
    [undefined, 'Lo-fi', undefined],
  ]);
});

test('the artist sees every count in their own browser, until the site refuses', async () => {
  const before = asked('/api/').length;
  // The route reads this variable at each request, so setting it to undefined later turns the same
  // address into a refusal. Of the three numbers the second is for the last 7 days and the third
  // for today.
  let counts: object | undefined = { ok: true, on: true, plays: { [idOf('Song 17')]: [40, 7, 2] } };
  const page = await visit('/songs', {}, (made) =>
    made.route('**/api/admin/plays', (route) =>
      counts ? route.fulfill({ json: counts }) : route.fulfill({ status: 403, json: { ok: false } }),
    ),
  );
  await page.waitForSelector('.tvr-list');
  expect([await page.locator('.tvr-plays').count(), asked('/api/').length]).toEqual([0, before]);
  // The mark in the browser's storage is what makes the page ask for the counts, and it takes a
  // reload to be noticed.
  await page.evaluate(() => localStorage.setItem('tvr_adm', '1'));
  await page.reload();
  await page.waitForSelector('.tvr-plays');
  expect(await page.locator('.tvr-plays').evaluateAll((all) => all.map((one) => (one as HTMLElement).title))).toEqual([
    '7 in the last 7 days · 2 today · Only you can see this',
  ]);
  counts = undefined;
  await page.reload();
  // The refusal with 403 also removes the mark, so the page goes back to what every visitor sees.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('tvr_adm')), SOON).toBe(null);
  expect(await page.locator('.tvr-plays').count()).toBe(0);
});

test('a mistyped address shows the site itself, with the way home', async () => {
  // Opened without `visit`, so the test has to leave the tab itself, and errors of the page are
  // not collected.
  const page = await world.open('/sogns');
  await page.waitForSelector('body[data-tvr-view]');
  expect(await page.getByRole('heading', { level: 1 }).last().textContent()).toBe('This page does not exist.');
  await page.getByRole('link', { name: 'Go to home' }).click();
  await page.locator('.tvr-view-home-tracks').waitFor();
  expect(new URL(page.url()).pathname).toBe('/');
  await leaveTab(page);
});

test('titles stay texts in every view', async () => {
  const page = await visit(`/album/${hostileAlbum}`);
  await page.waitForSelector('.tvr-list');
  expect([await titles(page), await page.innerText('.tvr-album-info h1')]).toEqual([TITLES, TITLES[2]]);
  for (const title of TITLES) {
    await page.goto(`${world.line.url}/song/${idOf(title)}`);
    await page.waitForSelector('body[data-tvr-view]');
    // Text and title have to match to the letter. Had a title been read as markup or as a pattern
    // for replacing, some of its characters would be missing or changed.
    expect([await page.innerText('.tvr-song-title'), await page.title()]).toEqual([title, `${title} — Tide | Tide`]);
    expect(await page.innerText('.tvr-song-album a')).toBe(TITLES[2]);
    expect(await page.getAttribute('.tvr-song-actions .tvr-play-all', 'data-song-play')).toBe(idOf(title));
    // Searching sends the title through further places: the address, the heading of the results
    // and the value of the input.
    await search(page, title);
    expect(await titles(page)).toContain(title);
    expect(await page.innerText('.tvr-view-search h1')).toBe(`Results for “${title}”`);
    expect(await page.inputValue('#tvr-search input')).toBe(title);
  }
});

test('the search finds words in any order, and lyrics on request', async () => {
  const page = await visit('/albums');
  await page.waitForSelector('#tvr-search input');
  const found = async (query: string) => {
    await search(page, query);
    return titles(page);
  };
  // Case, order and outer spaces don't matter, and part of a word is enough: `night` also finds
  // Midnight.
  expect(await found('  RAIN night ')).toEqual(['Night Rain', 'Midnight Rain']);
  // The search is kept behind the `#`, so the path of the view it started from stays, and the
  // space is written as `%20`.
  expect(page.url()).toBe(`${world.line.url}/albums#/search/RAIN%20night`);
  expect(await found('midnightrain')).toEqual(['Midnight Rain']);
  // The words may come from different places: `rain` is in the title and `jazz` is the song's
  // genre.
  expect(await found('rain jazz')).toEqual(['Rain']);
  expect(await found('lanterns')).toEqual([]);
  expect(await page.innerText('.tvr-empty')).toContain('Nothing found');

  await page.click('text=Search lyrics too');
  await page.waitForSelector('text=Found in lyrics');
  expect(await titles(page)).toEqual(['Untold']);
  // The line keeps the requests of all tests, so this holds only as long as no earlier test lets a
  // request for the lyrics through to the site.
  expect(asked('/api/lyrics')).toEqual([expect.stringMatching(/^GET \/api\/lyrics\?v=[a-z0-9]+$/)]);
  expect(await page.textContent('.tvr-search-snip')).toBe(' · “where the lanterns go”');
  expect(await page.evaluate(() => document.activeElement?.matches('[data-search-ly]'))).toBe(true);
  // The slash and the `#` would cut the query short if they went into the address as they are. The
  // reload below reads them back whole.
  expect(await found('knows/lanterns #1')).toEqual([]);
  await page.reload();
  await expect.poll(() => page.inputValue('.is-big input'), SOON).toBe('knows/lanterns #1');
  // The page reads the lyrics again.
  await search(page, 'knows');
  await expect.poll(() => titles(page), SOON).toEqual(['Untold']);
  // The browser has kept them.
  expect(asked('/api/lyrics')).toHaveLength(1);
});

test('without an answer the search goes on without lyrics', async () => {
  const page = await visit('/#/search/lanterns', {}, (made) => made.route('**/api/lyrics*', (route) => route.abort()));
  await page.click('text=Search lyrics too');
  await expect.poll(() => page.innerText('.tvr-search-status'), SOON).toContain("Couldn't load lyrics");
  expect(await page.innerText('.tvr-empty')).toContain('Nothing found');
});

test('a game opens on the large picture, also when its script only comes the second time', async () => {
  const game = `TVR_GAMES = { pause() {}, open({ box, base, rank, levels }) {
    document.title = [box.offsetWidth, base, String(rank), levels().length].join(' ');
  } }`;
  const games = 'https://games.test/games/';
  const page = await visit('/', {}, async (made) => {
    await changeData(made, (data) =>
      Object.assign(data, { games, gr: { r: games, rt: '', w: 'https://tavrin.test' } }),
    );
    let asked = 0;
    // The first request finds 0 and is aborted, every later one gets the script. The count lives
    // in this test and hides the helper `asked` here.
    await made.route('**/_app/games.js?v=4', (route) =>
      asked++ ? route.fulfill({ contentType: 'text/javascript', body: game }) : route.abort(),
    );
  });
  await page.click('.tvr-track');
  await page.click('.tvr-player-game');
  await expect.poll(() => page.locator('.tvr-fullplayer').getAttribute('class'), SOON).not.toContain('is-game');
  // After the failed load the second press has to ask for the script again rather than keep to the
  // first result.
  await page.click('.tvr-fp-game');
  await expect.poll(() => page.title(), SOON).toBe(`440 ${games} null 7`);
});

describe('a like', () => {
  // Reads the number at every place that shows this song's likes, so a list of equal numbers means
  // that they change together.
  const likes = (page: Page) => page.locator(`.tvr-like[data-like="${idOf('Untold')}"] .tvr-like-n`).allTextContents();
  const press = (page: Page) => page.click(`.tvr-song-actions [data-like="${idOf('Untold')}"]`);

  async function open(prepare: (page: Page) => Promise<unknown>, lkl = true): Promise<Page> {
    const page = await visit(`/song/${idOf('Untold')}`, {}, async (made) => {
      await stopClock(made);
      await changeData(made, (data) => {
        Object.assign(data, { lkd: TODAY, lkl, lka: { u: `${SERVICE_ORIGIN}/api/v1/likes`, s: 's_tide' } });
        data.site.likes = true;
        Object.assign(data.tracks.find(({ title }) => title === 'Untold')!, { lk: 4, add: 1 });
      });
      // Comes last because Playwright asks the newest route first: what a test answers itself
      // takes precedence over the route of `changeData`.
      await prepare(made);
    });
    await page.waitForSelector('.tvr-song-actions');
    return page;
  }

  test('counts at once, and goes out when it is meant', async () => {
    const sent: object[] = [];
    const page = await open((made) =>
      made.route(/\/likes?$/, (route) => {
        const request = route.request();
        const { 'content-type': type, cookie } = request.headers();
        sent.push({ to: new URL(request.url()).pathname, type, cookie, ...request.postDataJSON() });
        // The service has another origin than the page, so without this header the browser would
        // keep the answer from the script and the 12 would never show.
        const headers = { 'access-control-allow-origin': '*' };
        return route.fulfill({ json: { ok: true, likes: 12 }, headers });
      }),
    );
    await page.click('.tvr-song-play');
    expect(await likes(page)).toEqual(['4', '4', '4']);
    await press(page);
    expect(await likes(page)).toEqual(['5', '5', '5']);
    // 600 ms is too soon for the like to go out. Taken back by then, it leaves nothing to send,
    // even 5 seconds later, while after 800 ms further down it has gone.
    await page.clock.runFor(600);
    await press(page);
    await page.clock.runFor(5000);
    expect([await likes(page), sent]).toEqual([['4', '4', '4'], []]);

    await press(page);
    await page.clock.runFor(800);
    // The number from the service's answer replaces the page's own count, which would be 5.
    await expect.poll(() => likes(page), SOON).toEqual(['12', '12', '12']);
    const id = idOf('Untold');
    const device_id = expect.stringMatching(/^[a-z0-9-]{8,40}$/);
    await expect
      .poll(() => sent, SOON)
      .toEqual([
        { to: '/api/v1/likes', type: 'text/plain', site: 's_tide', key: id, device_id, liked: true },
        { to: '/api/like', type: 'application/json', id, on: true },
      ]);

    await page.reload();
    // The reloaded data says 4 again, and 5 is shown. The like is already sent, so no third
    // request follows.
    await expect.poll(() => likes(page), SOON).toEqual(['5']);
    await page.clock.runFor(5000);
    expect(sent.length).toBe(2);
  });

  test('that got lost is made good by the next change', async () => {
    const sent: boolean[] = [];
    const page = await open(
      (made) =>
        made.route('**/api/v1/likes', (route) => {
          sent.push(route.request().postDataJSON().liked);
          return route.abort();
        }),
      false,
    );
    // The first request fails and is not repeated by itself; the next press sends the new state,
    // so the list grows from `true` to `true, false`.
    for (const all of [[true], [true, false]]) {
      await press(page);
      await page.clock.runFor(800);
      await expect.poll(() => sent, SOON).toEqual(all);
    }
  });
});

test('the preview of a skin works in its frame, where nothing can be stored and no address be set', async () => {
  // Fetched outside the browser, then given the preview script ahead of the page's data, so that
  // it runs before the scripts further down.
  const source = (await (await fetch(`${world.line.url}/`)).text()).replace(
    '<script type="application/json"',
    () => '<script src="/_app/preview.js"></script><script type="application/json"',
  );
  // `allow-scripts` alone gives the frame an origin of its own kind, where reading `localStorage`
  // throws and the history can't take a new address. The page has to work without both.
  const body = html`<iframe sandbox="allow-scripts" width="1200" height="800" srcdoc="${source}"></iframe>`.text;
  const page = await visit('/albums');
  // Under a name, since Chromium lets a page without an address reach nothing on this computer.
  await page.route('https://site.test/**', async (route) => {
    // The made-up host is answered from the real line: everything but `/preview` is fetched there
    // and handed on.
    const url = route.request().url().replace('https://site.test', world.line.url);
    if (url.endsWith('/preview')) await route.fulfill({ contentType: 'text/html', body });
    else await route.fulfill({ response: await route.fetch({ url }) });
  });
  await page.goto('https://site.test/preview');
  const frame = page.frameLocator('iframe');
  const texts = (selector: string) => () => frame.locator(selector).allTextContents();
  await frame.locator('.tvr-menu >> text=Albums').click();
  await expect.poll(texts('.tvr-view-albums .tvr-album-title'), SOON).toContain('Album 1');
  await frame.locator('text=Album 1').click();
  await expect.poll(texts('.tvr-track-title'), SOON).toEqual(['Song 1', 'Song 6']);
  await frame.locator('.tvr-menu >> text=Home').click();
  await frame.locator('text=Popular').click();
  await expect.poll(texts('.tvr-sort .is-on'), SOON).toEqual(['Popular']);
});

// Helpers

function idOf(title: string): string {
  // Works only after `beforeAll`, and a title that isn't among the songs gives undefined in spite
  // of the `!`.
  return world.songs.get(title)!;
}

/** Requests to the site so far whose path begins so. */
function asked(path: string): string[] {
  // A line reads like `GET /api/lyrics?v=1`, so the second part is the path with its query.
  // Requests that a route answers in the browser don't get this far and are not counted.
  return world.line.asked.filter((line) => line.split(' ')[1]!.startsWith(path));
}

function titles(page: Page): Promise<string[]> {
  // This doesn't wait for rows to appear: it gives an empty list if there are none yet. Callers
  // wait for the list first or poll.
  return page.locator('.tvr-track-title').allTextContents();
}

async function search(page: Page, words: string): Promise<void> {
  await page.fill('#tvr-search input', words);
  await page.press('#tvr-search input', 'Enter');
  // The large field belongs to the view of the results, so once it holds the trimmed words the
  // results are drawn and can be read.
  await expect.poll(() => page.locator('.is-big input').inputValue(), SOON).toBe(words.trim());
}

/** Fails the test when the page meets an error. Nobody sees it, so nothing on it has to move. */
async function visit(
  path: string,
  options: OpenOptions = {},
  prepare?: (page: Page) => Promise<unknown>,
): Promise<Page> {
  const errors: string[] = [];
  return world.open(path, {
    reducedMotion: 'reduce',
    ...options,
    // Stands after the spread, so a `prepare` within `options` would be lost; it has to be passed
    // as the third argument.
    async prepare(page) {
      page.on('pageerror', ({ stack }) => errors.push(String(stack)));
      // Runs after a failed test too, so no tab is left open. The errors are looked at last, when
      // the page can add no more.
      onTestFinished(async () => {
        await leaveTab(page);
        expect(errors).toEqual([]);
      });
      await prepare?.(page);
    },
  });
}

/** The service's default pictures. */
async function answerPictures(page: Page): Promise<void> {
  await page.route(`${SERVICE_ORIGIN}/img/**`, (route) =>
    route.fulfill({ contentType: 'image/svg+xml', body: PICTURE }),
  );
}

/** From noon on, time passes only with `clock.runFor`. */
async function stopClock(page: Page): Promise<void> {
  // Time can only be paused at a later moment than the clock shows, so it starts an hour before
  // noon and then jumps there.
  await page.clock.install({ time: NOON.getTime() - 3_600_000 });
  await page.clock.pauseAt(NOON);
}

async function changeData(page: Page, change: (data: PageData) => void): Promise<void> {
  await page.route(world.line.url + '/**', async (route: Route) => {
    // Scripts, pictures and other requests go on to the routes registered before, or to the site
    // if there are none.
    if (route.request().resourceType() !== 'document') return route.fallback();
    const response = await route.fetch();
    // The pattern takes what stands between the opening tag and the next `</script>`, across
    // lines. A function gives the replacement, because in a plain string the `$&` of a title would
    // be filled in.
    const body = (await response.text()).replace(/(?<=id="tvr-data">).*?(?=<\/script>)/s, (json) => {
      const data: PageData = JSON.parse(json);
      change(data);
      // A title with `</script>` would end the data early, so every `<` is written as an escape
      // that `JSON.parse` turns back into the same character.
      return JSON.stringify(data).replaceAll('<', '\\u003c');
    });
    await route.fulfill({ response, body });
  });
}

function srt(...lines: string[]): string {
  // Line `i` is heard from second `i` to `i + 1`, so the second one runs from 00:00:01 to
  // 00:00:02. The seconds have one written digit, which is enough for nine lines.
  return lines.map((line, i) => `${i + 1}\n00:00:0${i},000 --> 00:00:0${i + 1},000\n${line}\n`).join('\n');
}
