/*
 * Types into the search box and opens searches directly, then checks the best match, the songs
 * beside it and the results below. The first test stops the page's clock and moves it by hand, to
 * pin down the typing pause and the steps in the history. The second runs on real time and waits
 * for the lower results, which are drawn later than the top ones.
 */
import { expect, test } from 'vitest';
import { type CatalogStage, openCatalog, small, songs } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';

declare const catalog: CatalogPage;

/**
 * Has to equal `TYPING_PAUSE` in search.ts: the first test expects nothing after 119 ms and
 * results after 120.
 */
const PAUSE = 120;
/**
 * The names overlap on purpose. Neon is an artist and also a word in a song title, and Umbra is a
 * song while site 4 has it only in `a`, so that artist must not win.
 */
const rain = small({
  sites: [
    { id: 1, n: 'Mina' },
    { id: 2, n: 'Neon' },
    { id: 3, n: 'Kai' },
    { id: 4, n: 'Room', a: 'Umbra' },
  ],
  tracks: [
    { id: 1, t: 'Rain of Neon', s: 1, r: 9 },
    { id: 2, t: 'Rain', s: 2, a: '', r: 2 },
    { id: 3, t: 'Rain', s: 3, a: '' },
    { id: 4, t: 'Umbra', s: 3, a: '' },
  ],
  albums: [{ id: 5, s: 2, t: 'Wet Streets', tr: [2] }],
  playlists: [{ id: 6, t: 'Only a playlist', tr: [1, 2, 3] }],
});

/** Types with the clock standing still, so that only the test lets time pass. */
async function type({ page }: CatalogStage, text: string): Promise<void> {
  // Each key fires its own input event and so starts the pause again, unlike `fill`, which fires
  // one.
  await page.locator('#q').pressSequentially(text);
}
const best = async (stage: CatalogStage) => (await stage.texts('.best-card b, .best-card .sub')).join(' | ');
const found = (stage: CatalogStage) => stage.texts('.best .trow b');

test('results follow the typing and leave one step in the history', async () => {
  const stage = await openCatalog(rain, { now: '2026-03-14T21:04:00Z' });
  const { page } = stage;
  await page.clock.pauseAt('2026-03-14T22:00:00Z');
  await type(stage, 'NEON');
  await page.clock.runFor(PAUSE - 1);
  expect(await best(stage)).toBe('');
  await page.clock.runFor(1);
  expect(await best(stage)).toBe('Neon | Artist');

  await type(stage, ' rain');
  await page.clock.runFor(PAUSE);
  expect(await found(stage)).toEqual(['Rain', 'Rain of Neon']);
  expect(await best(stage)).toBe('Rain | Song · Neon');
  // The search for NEON was already on screen when the text grew, so its step was replaced and not
  // followed by a second one.
  expect(await page.evaluate(() => catalog.S.nav.map((view) => view['q'] ?? view.name))).toEqual(['home', 'NEON rain']);

  await page.click('#btn-back');
  // Going back to home leaves the text in the box. Only a click on a home button empties it.
  expect(await page.inputValue('#q')).toBe('NEON rain');
  await page.fill('#q', 'ráin');
  await page.clock.runFor(PAUSE);
  expect(await stage.texts('.empty')).toEqual(['No results for "ráin"']);
  await page.fill('#q', '   ');
  await page.clock.runFor(PAUSE);
  expect(await page.evaluate(() => catalog.S.nav.at(-1)!.name)).toBe('home');

  // Half a word, and then somebody opens something else: it stays open.
  await type(stage, 'ne');
  await page.locator('#menu').getByRole('button', { name: 'Playlists' }).click();
  await page.clock.runFor(PAUSE);
  expect(await stage.texts('h1')).toEqual(['Playlists']);
  await stage.close();
});

test('what is the best match, and what stands below it', async () => {
  const stage = await openCatalog(
    small({
      ...rain,
      tracks: [...rain.tracks, ...songs(200, 100, { t: 'Zebra', s: 3 }), { id: 900, t: 'Zebra First', s: 3, r: 1 }],
    }),
  );
  const { page } = stage;
  const look = async (q: string) => {
    await stage.go({ name: 'search', q });
    // The lower results come a frame and a task after the first drawing, so reading `#found`
    // straight after `go` could find it empty.
    await page.waitForFunction(() => document.querySelector('#found')?.childElementCount);
  };
  for (const [query, match] of [
    ['neon', 'Neon | Artist'],
    ['umbra', 'Umbra | Song · Kai'],
    ['streets wet', 'Wet Streets | Album · Neon'],
    ['only', ''],
  ] as const) {
    await look(query);
    expect([query, await best(stage)]).toEqual([query, match]);
  }
  // Only a playlist matches, so there is no best card. The Songs heading is drawn regardless,
  // while empty sections below leave theirs out.
  expect(await stage.texts('h2')).toEqual(['Songs', 'Playlists']);

  await look('zebra');
  const lower = await stage.texts('#found .trow b');
  // Of 201 matching songs 50 are shown, 5 beside the best card and 45 below it.
  expect([await found(stage), lower.length]).toEqual([['Zebra First', 'Zebra', 'Zebra', 'Zebra', 'Zebra'], 45]);
  await page.locator('#found .trow b').first().dblclick();
  expect(await page.evaluate(() => [catalog.S.queue.length, catalog.S.ctx])).toEqual([45, { kind: 'search2', id: 0 }]);

  // A new catalog draws the same results again at once, and where they were.
  await page.evaluate(() => document.getElementById('center')!.scrollTo(0, 900));
  await stage.push('onSnapshot', {
    ...rain,
    tracks: songs(60, 100, { t: 'Zebra', a: '', s: 3, d: 1, f: 1, u: '' }) as never,
  });
  // There is no wait here: the rest must come with the redraw itself, or the page would be too
  // short to stay at 900.
  expect(await page.evaluate(() => document.getElementById('center')!.scrollTop)).toBe(900);
  expect(await stage.texts('#found .trow b')).toHaveLength(45);
  await stage.close();
});
