/*
 * Builds the preview of a skin as a sandboxed frame inside another page of the test site, then
 * checks its icons, links and player. The frame gets the HTML of the real start page, with the
 * preview script put in. The tests share this one frame and run in order: the second leaves it at
 * the list of tracks, which the third clicks on.
 */
import type { Frame } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestSite, soon, type TestSite } from './testing/testsite.ts';

const SPRITE = '<svg hidden><symbol id="i-play"></symbol></svg>';

let site: TestSite;
let frame: Frame;
/** The site's page, written from a text into a frame that may only run scripts. */
beforeAll(async () => {
  site = await openTestSite([{ title: 'One' }, { title: 'Two' }]);
  const page = await site.open('/closed');
  await page.evaluate(async (sprite) => {
    const text = await (await fetch('/')).text();
    const made = document.createElement('iframe');
    // Scripts may run, but without `allow-same-origin` the frame counts as a foreign site, which
    // is the condition that the preview script has to cope with.
    made.setAttribute('sandbox', 'allow-scripts');
    made.style.cssText = 'width:1200px;height:800px';
    // Replaces only the first `<script`, so the sprite and the preview script come ahead of the
    // page's own scripts.
    made.srcdoc = text.replace('<script', `${sprite}<script src="/_app/preview.js?v=1"></script><script`);
    document.body.append(made);
  }, SPRITE);
  frame = (await (await page.waitForSelector('iframe')).contentFrame())!;
  await frame.waitForSelector('body[data-tvr-view]');
});
afterAll(() => site?.close());

test('a skin’s preview finds its icons within the page, also later ones', async () => {
  const hrefs = () => frame.locator('use').evaluateAll((all) => all.map((use) => use.getAttribute('href')));
  await frame.evaluate(() => {
    const hrefs = ['/_app/icons.svg?v=3#menu', '/_app/socials.svg#youtube', '/other.svg#menu', '/_app/icons.svg'];
    const made = hrefs.map((href) => `<svg><use href="${href}"></use></svg>`).join('');
    document.body.insertAdjacentHTML('beforeend', made);
  });
  // The addresses are rewritten in an animation frame after the change, hence the poll.
  // `/_app/icons.svg?v=3#menu` becomes `i` and `menu`. The third is no sprite of the site and the
  // last names no symbol, so both stay.
  await expect
    .poll(async () => (await hrefs()).slice(-4))
    .toEqual(['#i-menu', '#s-youtube', '/other.svg#menu', '/_app/icons.svg']);
  expect(await hrefs()).toContain('#i-play');
});

test('a skin’s preview leads nowhere but within itself', async () => {
  await frame.evaluate(() =>
    document.body.insertAdjacentHTML('afterbegin', '<a id="out" href="/songs"><b>Out</b></a>'),
  );
  // The click lands on the `<b>`, so the link has to be found from an element inside it.
  await frame.locator('#out b').click();
  expect(frame.url()).toBe('about:srcdoc');
  await frame.locator('.tvr-track').first().locator('[data-more]').click();
  await frame.getByRole('menuitem', { name: 'Song page' }).click();
  await frame.locator('.tvr-view-song').waitFor();
  await frame.locator('.tvr-menu-item').first().click();
  // An address that starts with `#` is followed by setting the hash, so the frame keeps its
  // document and only the part after `#` changes.
  await soon(() => frame.url()).toBe('about:srcdoc#/');
  await soon(() => frame.locator('.tvr-track').count()).toBe(2);
});

test('a skin’s preview plays nothing', async () => {
  await frame.locator('.tvr-track').first().click();
  await frame.locator('[data-hero="play"]').click();
  expect(await frame.locator('#tvr-player').isVisible()).toBe(false);
  // A hidden player alone would not show that no sound was fetched, so the requests that reached
  // the site are looked at too.
  expect(site.line.asked.filter((one) => one.includes(' /a/'))).toEqual([]);
});
