/*
 * Checks the spectrum in two ways: the sharing out of frequency bins among bands by plain calls on
 * `Viz`, and the drawing in a real page, where a song is played and then paused. The second test
 * is one sequence, in which each step needs the state that the step before it left.
 */
import { expect, test } from 'vitest';
import { openPlayer } from '../testing/player.ts';
import type { Player } from '../testing/playpage.ts';
import { Viz } from './visualiser.ts';

declare const player: Player;

// Low bands are narrower than one bin, so bands 0 and 3 both read bin 2.
test.each([
  [0, 2, 2],
  [3, 2, 2],
  [13, 9, 10],
  [30, 81, 91],
  [47, 671, 759],
])('band %i hears the bins %i to %i', (band, first, last) => {
  const heard = Array.from({ length: 1024 }, (_, bin) => bin).filter((bin) => {
    Viz.data.fill(0);
    Viz.data[bin] = 255;
    return Viz.band(band, 48) === 1;
  });
  // The count shows that no bin between the first and the last is left out.
  expect([heard[0], heard.at(-1), heard.length]).toEqual([first, last, last - first + 1]);
});

test('the bars rise with the music and sink when it pauses', async () => {
  const stage = await openPlayer(['song'], { reducedMotion: false });
  const { page } = stage;
  const levels = () => page.evaluate(() => player.levels());
  const ink = () =>
    page.evaluate(() => {
      const canvas = document.querySelector<HTMLCanvasElement>('#viz')!;
      return canvas
        .getContext('2d')!
        .getImageData(0, 0, canvas.width, canvas.height)
        .data.some((value) => value > 0);
    });
  expect(await levels()).toEqual([0, 0, 0, 0, 0, 0, 0]);
  await stage.play(1);
  // Slower songs are silent.
  await stage.audio({ playbackRate: 1 });
  await expect.poll(async () => Math.max(...(await levels())), { timeout: 60_000 }).toBeGreaterThan(0.3);
  await expect.poll(ink, { timeout: 60_000 }).toBe(true);
  expect(await page.locator('#player.viz-on').count()).toBe(1);
  await page.click('#b-play');
  await page.locator('#player:not(.viz-on)').waitFor();
  // `raf` returns to 0 only when the last bar has sunk, and the canvas is cleared in that same
  // pass.
  await expect.poll(() => page.evaluate(() => player.Viz.raf), { timeout: 60_000 }).toBe(0);
  expect([Math.max(...(await levels())) <= 0.004, await ink()]).toEqual([true, false]);
  await stage.close();
});
