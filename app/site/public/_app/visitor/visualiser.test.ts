/*
 * Reads back the vertical scale drawn on each bar in a browser page, and checks the split of
 * frequencies into bars as plain arithmetic. One test site with a high and a low tone serves the
 * page tests; each opens its own page, starts a song by a click and waits for the heights that fit
 * analysed sound, an iPhone or reduced motion. The last test looks at no bars, but at which audio
 * element each song is played on.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { leaveTab } from '../../../../../local/tabs.ts';
import { openTestSite, soon, type TestSite } from '../testing/testsite.ts';
import { bandsOf } from './visualiser.ts';

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 Version/18.0 Mobile/15E148';

// At 48 kHz each of the 128 values is 24000 / 128 = 187.5 Hz wide. The third bar spans about 266
// to 560 Hz, which gives 1–3 with the end left out. Value 0 is never used.
test.each([
  [48_000, '1–2 1–2 1–3 2–7 6–14 13–28 27–59'],
  [44_100, '1–2 1–2 1–4 3–7 6–15 14–31 30–64'],
])('the bars share what is heard at %i Hz', (rate, bands) => {
  expect(
    bandsOf(128, rate)
      .map((band) => band.join('–'))
      .join(' '),
  ).toBe(bands);
});

let site: TestSite;
beforeAll(async () => {
  site = await openTestSite([
    { title: 'High', hz: 3000 },
    { title: 'Low', hz: 150 },
  ]);
});
afterAll(() => site?.close());

const play = (page: Page, title: string) => page.locator('.tvr-track', { hasText: title }).click();
/** The heights of the bars behind the song that plays. */
const bars = (page: Page) =>
  page
    .locator('.tvr-track.is-playing > .tvr-viz .tvr-viz-bar')
    .evaluateAll((all) => all.map((bar) => new DOMMatrix(getComputedStyle(bar).transform).d));
/**
 * Bars at rest stand at 0.12, so without a height above 0.13 there is no peak, and a flat row
 * isn't mistaken for bar 0.
 */
const highest = async (page: Page) => {
  const heights = await bars(page);
  return Math.max(...heights) > 0.13 ? heights.indexOf(Math.max(...heights)) : undefined;
};

test('the bars follow what is really heard, and rest with it', async () => {
  const page = await site.open('/songs');
  await play(page, 'High');
  // 3000 Hz / 187.5 Hz is value 16, inside 13–28, the sixth bar. 150 Hz falls to value 1, which
  // the first three bars share.
  await soon(() => highest(page)).toBe(5);
  await play(page, 'Low');
  await soon(() => highest(page)).toBeLessThan(3);
  await play(page, 'Low');
  await soon(() => bars(page)).toEqual(new Array(7).fill(0.12));
  await leaveTab(page);
});

test('on an iPhone they move by themselves', async () => {
  const page = await site.open('/songs', { userAgent: IPHONE });
  await play(page, 'High');
  // A bar that moves by itself aims at 0.2 or more, drawn as 0.12 + 0.88 × 0.2 = 0.296, so even
  // the lowest one passes 0.2.
  await soon(async () => Math.min(...(await bars(page)))).toBeGreaterThan(0.2);
  await leaveTab(page);
});

test('for visitors who want no motion they stand still', async () => {
  const page = await site.open('/songs', { reducedMotion: 'reduce' });
  await play(page, 'High');
  await soon(() => bars(page)).toEqual([0.3, 0.5, 0.38, 0.6, 0.44, 0.52, 0.34]);
  await leaveTab(page);
});

test('a song that begins while the page is hidden isn’t analysed', async () => {
  const page = await site.open('/songs', {
    async prepare(opened) {
      await opened.addInitScript(() => {
        // Numbers the audio elements in the order of their first use. The wrapper has to be there
        // before the page's own scripts play anything.
        const played: number[] = [];
        const sounds: HTMLAudioElement[] = [];
        const start = Audio.prototype.play;
        Audio.prototype.play = function () {
          if (!sounds.includes(this as HTMLAudioElement)) sounds.push(this as HTMLAudioElement);
          played.push(sounds.indexOf(this as HTMLAudioElement));
          return start.call(this);
        };
        Object.assign(window, { played });
      });
    },
  });
  // Only the property changes, no event is sent. It must stay configurable to be set a second
  // time.
  const hide = (hidden: boolean) =>
    page.evaluate(
      (value) => Object.defineProperty(document, 'hidden', { value, configurable: true }) && undefined,
      hidden,
    );
  const next = () => page.locator('#tvr-player .tvr-next').dispatchEvent('click');
  await page.locator('.tvr-track').first().click();
  await hide(true);
  await next();
  await hide(false);
  await page.locator('.tvr-track').first().click();
  // The song begun while hidden gets a second element; the next visible one returns to the first.
  expect(await page.evaluate(() => (window as unknown as { played: number[] }).played)).toEqual([0, 1, 0]);
  await leaveTab(page);
});
