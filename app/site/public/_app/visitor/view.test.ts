// What a visitor sees, and that they stay where they are: on every cover, on small screens, with Back and a slow line.
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addAlbum, expectOk } from '../../../../../local/site/seed.ts';
import { leaveTab } from '../../../../../local/tabs.ts';
import { openTestSite, soon, type TestSite } from '../testing/testsite.ts';

/**
 * White and black are the two ends of luminance; pure green lies between them at about 0.72.
 */
const COVERS = ['#fff', '#000', '#0f0'];
/**
 * In CSS pixels, the least height that a finger has to be able to hit.
 */
const FINGER = 44;
/** Positions may fall between two pixels. */
const HAIR = 0.5;

/**
 * One site for all tests of this file, so what a test changes on it, such as the skin or an album,
 * is there for the later ones.
 */
let site: TestSite;

beforeAll(async () => {
  const lyrics = '1\n00:00:01,000 --> 00:00:02,000\nHello';
  // Together with "Sung" these make 71 songs: enough for a list that has to be extended, and the
  // number that the wait for row 71 below relies on.
  const songs = Array.from({ length: 70 }, (_, i) => ({ title: `Song ${i + 1}`, isSilent: true }));
  site = await openTestSite([...songs, { title: 'Sung', seconds: 30, lyrics }]);
});
// If opening the site failed there is nothing to close, and the question mark keeps a second error
// from hiding the first.
afterAll(() => site?.close());

/**
 * `render` sets this attribute only after it has put a view into the page, so it tells that the
 * script has drawn.
 */
const ready = (page: Page) => page.waitForSelector('body[data-tvr-view]');
/**
 * A function because the site, and with it the id of the song, exists only once `beforeAll` has
 * run.
 */
const songAddress = () => `/song/${site.songs.get('Sung')}`;
const scrollBy = (page: Page, y: number) => page.evaluate((to) => scrollTo(0, to), y);
/** How far down the page is, and the song that stands in the middle of the window. */
const place = (page: Page) =>
  page.evaluate(() => {
    // The title is looked for under both class names, so that rows served with the page and rows
    // drawn by the script can be compared.
    const row = document.elementFromPoint(innerWidth / 3, innerHeight / 2)?.closest('li');
    return [scrollY, row?.querySelector('.tvr-track-title, .tvr-ssr-link')?.textContent];
  });

test('Back and a reload lead to the same place in a long list', async () => {
  const page = await site.open('/songs');
  await ready(page);
  const rows = page.locator('.tvr-track');
  // A dispatched event reaches the button without scrolling to it, which a real click might do.
  // The same goes for the menu item below.
  while ((await rows.count()) < 50) await page.locator('.tvr-load-more').dispatchEvent('click');
  await scrollBy(page, 2600);
  const before = await place(page);
  // Makes sure that the list was long enough to scroll this far and that a song was met; otherwise
  // two empty places could be equal.
  expect(before).toEqual([2600, expect.stringMatching(/^Song \d+$/)]);
  await page.locator('.tvr-menu-item').first().dispatchEvent('click');
  await page.waitForSelector('.tvr-view-home-tracks');
  expect((await place(page))[0]).toBe(0);
  await page.goBack();
  // Asked repeatedly, since the browser tells that it went back before the list stands at its old
  // place again.
  await soon(() => place(page)).toEqual(before);
  await page.reload();
  await page.waitForSelector('.tvr-list');
  await soon(() => place(page)).toEqual(before);
  await leaveTab(page);
});

test('whoever reads before the script has come stays where they are', async () => {
  const page = await site.open('/');
  // Replaced at once by the promise's own `resolve`; calling it later lets the held script
  // through.
  let come = () => {};
  const held = new Promise<void>((resolve) => {
    come = resolve;
  });
  await page.route('**/visitor.js*', async (route) => {
    await held;
    await route.continue();
  });
  // Waiting for the page to load would never end here, as the script is held back until `come` is
  // called.
  await page.goto(`${site.line.url}/songs`, { waitUntil: 'commit' });
  // The last of the 71 rows. Once it is there the page is high enough to be scrolled to 3000.
  await page.waitForSelector('.tvr-ssr-row:nth-child(71)');
  await scrollBy(page, 3000);
  const before = await place(page);
  come();
  await page.waitForSelector('.tvr-list');
  // Compared once and without retries, so a jump that is put right only later fails the test.
  expect(await place(page)).toEqual(before);
  await leaveTab(page);
});

test.each(['dark', 'light'])('texts of a song page read on every cover in the skin %s', async (skin) => {
  expectOk(await site.artist.ask('PUT', '/api/admin/skin', { name: skin }));
  const page = await site.open(songAddress(), { reducedMotion: 'reduce', viewport: { width: 1200, height: 700 } });
  await page.waitForSelector('.tvr-song-actions');
  // Makes texts and icons invisible without moving anything, so that a screenshot shows only what
  // lies behind them.
  await page.addStyleTag({
    content: '.is-bare * { color: transparent !important } .is-bare svg { visibility: hidden }',
  });
  const poor: string[] = [];
  for (const cover of COVERS) {
    // Puts a plain picture of one colour in place of the cover, which saves uploading a cover for
    // each case.
    await page.evaluate((colour) => {
      const canvas = document.createElement('canvas');
      const brush = canvas.getContext('2d')!;
      brush.fillStyle = colour;
      brush.fillRect(0, 0, canvas.width, canvas.height);
      const view = document.querySelector<HTMLElement>('.tvr-view-song')!;
      // One colour needs no softening.
      view.classList.add('is-soft');
      view.style.setProperty('--tvr-art', `url("${canvas.toDataURL()}")`);
    }, cover);
    for (const { name, contrast } of await contrasts(page)) {
      // 4.5 to 1 is the least contrast that WCAG level AA asks for text of normal size. Failures
      // are collected, so that one run names all of them.
      if (contrast < 4.5) poor.push(`${name} on ${cover}: ${contrast.toFixed(2)}`);
    }
  }
  expect(poor).toEqual([]);
  await leaveTab(page);
});

test('on a phone everything is high enough for a finger', async () => {
  const page = await site.open('/', { phone: true });
  for (const path of ['/', songAddress(), '/#/gb', '/#/search/song']) {
    // Going from one hash to another on the same page loads nothing anew. The blank page in
    // between gives each path a fresh start.
    await page.goto('about:blank');
    await page.goto(site.line.url + path);
    await ready(page);
    const low = await page.evaluate((least) => {
      const controls = document.querySelectorAll<HTMLElement>('.tvr-bar :is(a, button, select), main :is(a, button)');
      return Array.from(controls).flatMap((control) => {
        if (!control.checkVisibility() || control.closest('.tvr-hp')) return [];
        control.scrollIntoView({ block: 'center', inline: 'center' });
        const { x, y, width, height } = control.getBoundingClientRect();
        // Asks what a touch would really hit, so padding counts and a part covered by something
        // else doesn't. A point outside the window hits nothing and counts as a miss.
        const reaches = (by: number) => control.contains(document.elementFromPoint(x + width / 2, y + height / 2 + by));
        // With 44 the points lie 21 pixels above and below the middle, and both have to belong to
        // the control.
        return reaches(1 - least / 2) && reaches(least / 2 - 1) ? [] : [control.outerHTML];
      });
    }, FINGER);
    expect(low).toEqual([]);
  }
  await page.tap('#tvr-search label');
  expect(await page.locator('#tvr-search input').evaluate((input) => document.activeElement === input)).toBe(true);
  await leaveTab(page);
});

test('a cover is loaded once, though the page is drawn twice', async () => {
  const album = await addAlbum(site.artist, [site.songs.get('Sung')!]);
  const cover = await sharp({ create: { width: 200, height: 200, channels: 3, background: '#468' } })
    .webp()
    .toBuffer();
  expectOk(await site.artist.ask('PUT', `/api/admin/albums/${album}/cover`, cover, { 'content-type': 'image/webp' }));
  const page = await site.open(`/album/${album}`);
  await ready(page);
  // Waits until the picture has arrived and can be shown; counting requests earlier could miss
  // one.
  await page.locator('.tvr-album-cover').evaluate((picture: HTMLImageElement) => picture.decode());
  expect(site.line.asked.filter((line) => line.includes(` /c/${album}`))).toHaveLength(1);
  await leaveTab(page);
});

test('the player in full has its buttons in sight on low screens', async () => {
  const page = await site.open(songAddress(), { phone: true, reducedMotion: 'reduce' });
  await page.click('.tvr-song-play');
  await page.click('.tvr-player-art');
  await page.waitForSelector('.tvr-fullplayer.is-open');
  // Two upright phones and two lying ones, the lowest only 320 pixels high.
  for (const [width, height] of [
    [390, 844],
    [320, 568],
    [667, 375],
    [568, 320],
  ] as const) {
    await page.setViewportSize({ width, height });
    const places = await page.locator('.tvr-fullplayer').evaluate((full) =>
      Array.from(full.querySelectorAll('button:not([hidden]), img:not([hidden])'), (part) => {
        const { left, top, right, bottom } = part.getBoundingClientRect();
        // The distance of each side from the same side of the window; a negative one means that
        // the part sticks out there.
        return { left, top, right: innerWidth - right, bottom: innerHeight - bottom };
      }),
    );
    // Without any parts the smallest distance would be Infinity and the check below would pass for
    // nothing.
    expect(places.length).toBeGreaterThan(4);
    expect(Math.min(...places.flatMap((sides) => Object.values(sides)))).toBeGreaterThanOrEqual(-HAIR);
  }
  await leaveTab(page);
});

test('the parts of a page stand as the skin wrote them, and the footer at the foot of the window', async () => {
  const page = await site.open('/#/links');
  await ready(page);
  await page.addStyleTag({ content: '.tvr-hero { order: 2 } .tvr-page { display: none }' });
  const edges = await page
    .locator('.tvr-hero, .tvr-bar, .tvr-footer')
    .evaluateAll((parts) => parts.map((part) => Math.round(part.getBoundingClientRect().bottom)));
  // The parts come in the order of the document, so rising edges mean that they also stand below
  // one another in that order.
  expect(edges).toEqual(edges.toSorted((a, b) => a - b));
  expect(edges.at(-1)).toBe(900);
  await leaveTab(page);
});

/** Of each text in the window to the lightest or darkest point behind it. */
async function contrasts(page: Page): Promise<{ name: string; contrast: number }[]> {
  // Colours and places are collected first, while the texts still have their colour; under
  // `is-bare` they would all read as transparent.
  const texts = await page.evaluate(() => {
    // Painting a single pixel turns a computed colour, in whatever notation, into plain numbers
    // from 0 to 255.
    const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
    return Array.from(document.querySelectorAll('.tvr-bar *, .tvr-view-song *')).flatMap((element) => {
      // Only elements with text directly inside them count, so a wrapper isn't measured in place
      // of its children.
      const isText = Array.from(element.childNodes).some((node) => node instanceof Text && node.data.trim());
      const { x, y, width, height } = element.getBoundingClientRect();
      if (!isText || width < 4 || y < 0 || y + height > innerHeight || element.closest('.tvr-play-all')) return [];
      canvas.fillStyle = getComputedStyle(element).color;
      canvas.fillRect(0, 0, 1, 1);
      const colour = Array.from(canvas.getImageData(0, 0, 1, 1).data);
      return [{ name: element.className || element.tagName, colour, x, y, width, height }];
    });
  });
  await page.evaluate(() => document.body.classList.add('is-bare'));
  const shot = sharp(await page.screenshot()).removeAlpha();
  await page.evaluate(() => document.body.classList.remove('is-bare'));
  const { data, info } = await shot.raw().toBuffer({ resolveWithObject: true });
  return texts.map(({ name, colour, x, y, width, height }) => {
    const text = luminance(colour);
    // Three samples on the middle line of the element, near both ends and in the centre, to catch
    // a ground that changes from left to right.
    const behind = [0.1, 0.5, 0.9].map((part) => {
      // Pixels lie row by row. Row 25, column 125 in a shot 1200 wide with 3 channels starts at
      // (25 * 1200 + 125) * 3 = 90375. This takes one pixel of the shot for one CSS pixel.
      const at = (Math.floor(y + height / 2) * info.width + Math.floor(x + width * part)) * info.channels;
      return luminance(Array.from(data.subarray(at, at + 3)));
    });
    // The lighter one goes on top, whichever it is: white on black gives 1.05 / 0.05 = 21, equal
    // colours give 1.
    const ratios = behind.map((ground) => (Math.max(text, ground) + 0.05) / (Math.min(text, ground) + 0.05));
    return { name, contrast: Math.min(...ratios) };
  });
}

/**
 * Relative luminance from 0 for black to 1 for white. Each channel is made linear first; a fourth
 * value, the opacity from the canvas, is ignored.
 */
function luminance(colour: number[]): number {
  const [red, green, blue] = colour.map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}
