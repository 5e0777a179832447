// Lyrics that follow the music, lyrics of any other song, and prompts, in the real page.
import { expect, test } from 'vitest';
import { openPlayer, type Playing } from '../testing/player.ts';
import type { Player } from '../testing/playpage.ts';

declare const player: Player;

/**
 * Reads every line in the panel, lit or not.
 */
const lines = ({ page }: Playing) => page.locator('.lyr p').allTextContents();

test('the lines light up as they are sung', async () => {
  const stage = await openPlayer(['song', 'plain', 'song']);
  const { page } = stage;
  const litAt = (position: number) =>
    page.evaluate(async (to) => {
      const audio = document.querySelector('audio')!;
      // Listens before the position is set, or the event could be missed. The element sends
      // timeupdate ahead of seeked, so syncLyrics has run by the time the lit lines are read.
      const there = new Promise((done) => audio.addEventListener('seeked', done, { once: true }));
      audio.currentTime = to;
      await there;
      return [...document.querySelectorAll('.lyr .on')].map((line) => line.textContent);
    }, position);
  await stage.play(1);
  await stage.heard(1);
  // Paused, so that the lit line depends on the position set by litAt alone.
  await page.keyboard.press('Space');
  await page.click('#b-lyrics');
  await expect.poll(() => lines(stage)).toEqual(['First', 'Second']);
  // Lines light up 0.25 seconds early: 11.5 counts as 11.75 and is too soon for the first line,
  // 11.8 counts as 12.05 and reaches it, and 15.3 counts as 15.55 and reaches the second.
  expect([await litAt(11.5), await litAt(11.8), await litAt(15.3)]).toEqual([[], ['First'], ['Second']]);
  // Still so after the panel has been drawn again.
  await stage.push('onSnapshot', { ...stage.catalog, hash: 'b' });
  // The song is paused and sends no timeupdate that would light the line again, so loadLiveLyrics
  // has to do it itself after filling the panel.
  await expect.poll(() => page.locator('.lyr .on').allTextContents()).toEqual(['Second']);

  // Song 2 gets the sound of song 1, so that the position can be moved to 39 seconds in it.
  await page.evaluate(() => Object.assign(player.S.tr.get(2)!, { u: player.S.tr.get(1)!.u }));
  await stage.play(2);
  await stage.heard(2);
  await expect.poll(() => lines(stage)).toEqual(['One', 'Two']);
  // Lines without times never light up, however far the song has come.
  expect(await litAt(39)).toEqual([]);
  // Without ly the song counts as one without lyrics, and no file is asked for.
  await page.evaluate(() => Object.assign(player.S.tr.get(3)!, { ly: undefined }));
  await stage.play(3);
  expect(await page.locator('#side').innerText()).toContain('No lyrics for this song yet.');
  await page.click('#side [data-act="side-artist"]');
  // The focus must land on the bar's lyrics button when the panel changes from lyrics to the
  // artist.
  expect(await page.evaluate(() => [player.S.rightMode, document.activeElement?.id])).toEqual(['artist', 'b-lyrics']);
  await stage.close();
});

test('the line that is sung stands in the middle', async () => {
  const text = Array.from({ length: 40 }, (_, i) => `[00:${String(i).padStart(2, '0')}.00]Line ${i}`).join('\n');
  const stage = await openPlayer(['song'], { bridge: { lyrics: () => text }, reducedMotion: true });
  const { page } = stage;
  await stage.play(1);
  await stage.heard(1);
  await page.keyboard.press('Space');
  await stage.audio({ currentTime: 25 });
  await page.click('#b-lyrics');
  const off = () =>
    page.evaluate(() => {
      // A missing element counts as 0, so the poll can go on while the panel is still being
      // filled.
      const middle = (element: Element | null) => {
        const { top, bottom } = element?.getBoundingClientRect() ?? { top: 0, bottom: 0 };
        return (top + bottom) / 2;
      };
      return [
        document.querySelector('.lyr .on')?.textContent,
        Math.round(middle(document.querySelector('.lyr .on')) - middle(document.querySelector('.lyrbox'))),
      ];
    });
  await expect.poll(off).toEqual(['Line 25', 0]);
  await stage.audio({ currentTime: 20.8 });
  await expect.poll(off).toEqual(['Line 21', 0]);
  await stage.close();
});

test('the lyrics of another song open in a dialog while the music plays on', async () => {
  const stage = await openPlayer(['song', 'plain']);
  const { page } = stage;
  await stage.play(1);
  await stage.heard(1);
  await page.click('.trow [data-cc="2"]');
  // The dialog shows the title and then the plain lines; its close button has only an icon and
  // adds no text.
  await expect.poll(() => page.locator('dialog').innerText()).toBe('Song 2\nOne\nTwo');
  await page.keyboard.press('Escape');
  expect([await page.locator('dialog').count(), await stage.bar()]).toEqual([0, ['Song 1', 'Pause']]);
  await page.click('.trow [data-cc="2"]');
  await page.getByRole('button', { name: 'Close' }).click();
  // Two openings but one request, because lyrCache keeps the lines of song 2.
  expect([await page.locator('dialog').count(), stage.calls('lyrics').length]).toEqual([0, 1]);
  await stage.close();
});

test('a prompt shows what the service allows', async () => {
  const long = 'Late-night city pop, 92 bpm. '.repeat(12).trim();
  // The bridge below reads this at each request, so changing it changes the next answer.
  let member = false;
  const answers: Record<number, object> = {
    1: { state: 'public', text: long },
    2: { state: 'private' },
    3: { state: 'off' },
  };
  const stage = await openPlayer(['song', 'song', 'song'], {
    bridge: { prompt: (id) => (member ? answers[id] : { state: 'login' }) },
  });
  const { page } = stage;
  const slot = page.locator('.prm');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write', 'local-network-access']);
  await stage.play(1);
  await page.click('#b-lyrics');
  await expect.poll(() => slot.innerText()).toContain('Log in to see the prompt.');

  // Set before the change of account is pushed, since that makes the panel ask for the prompt
  // again.
  member = true;
  const channels = { artists: [{ id: 7, public_id: 'mina_01', title: 'Mina Room' }] };
  await stage.push('account.onChange', { name: 'Mina', likes: [], channels } as never);
  await expect.poll(() => slot.innerText()).toContain('Late-night city pop');
  await page.getByRole('button', { name: 'Copy' }).click();
  await expect.poll(() => page.locator('#toast').textContent()).toBe('Prompt copied.');
  // Copied while the panel still shows it shortened, and yet the whole text must arrive.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(long);
  const height = (await slot.boundingBox())!.height;
  await page.getByRole('button', { name: 'Show more' }).click();
  expect((await slot.boundingBox())!.height).toBeGreaterThan(height + 40);
  // This button is there only while the prompt is open in full, so the click also checks that
  // state.
  await page.getByRole('button', { name: 'Show less' }).click();

  await page.click('#b-next');
  await expect.poll(() => slot.innerText()).toContain('This is your song.');
  await page.click('#b-next');
  // Waits until the prompt of song 3 has been asked for, because isVisible reads the page at once
  // and doesn't wait.
  await expect.poll(() => stage.calls('prompt').at(-1)).toEqual([3]);
  expect(await slot.isVisible()).toBe(false);
  await stage.close();
});
