// The whole page with a catalog, as a listener finds it.
import { expect, test } from 'vitest';
import { demoCatalog, openPage } from './testing/harness.ts';
import type { Program } from './testing/programpage.ts';

/**
 * Only a type for the compiler: the value lives in the browser page, so it can be used just inside
 * functions handed to page.evaluate.
 */
declare const program: Program;

const channel = { id: 8, title: 'Mina', artist: 'Mina', url: 'https://mina.example/', admin: '', status: 'active' };
/**
 * A member with one artist channel, so that the views for signed-in artists are among those walked
 * through.
 */
const member = { name: 'Mina', likes: [], channels: { artists: [{ ...channel, public_id: 'mina_01' }] } };

test.concurrent('nothing that can be pressed leads nowhere', async () => {
  const stage = await openPage({
    snapshot: demoCatalog(600),
    entry: new URL('./testing/programpage.ts', import.meta.url),
    bridge: { 'account.me': () => ({ member: member as never }), prompt: () => ({ state: 'login' }) },
  });
  const { page } = stage;
  await page.waitForSelector('.own-card');

  /** Opens every view that the page offers, and names what has no effect. */
  const dead = () =>
    page.evaluate(() => {
      const { S, go, registered } = program;
      // The first key of each map serves as a real id for the views that need one. A view whose
      // name isn't in `ids` gets the site's id.
      const [song, album, playlist, site, owner] = [S.tr, S.alb, S.pl, S.site, S.mem].map((map) => [...map.keys()][0]);
      const ids: Record<string, unknown> = { track: song, album, playlist, owner };
      const todo = new Map<string, string>([['home', '']]);
      const found = new Set<string>();
      // A Map's iterator also reaches entries that are added during the loop. Each view found
      // below is therefore visited in its turn, and the loop ends when no button names a new one.
      for (const [name, from] of todo) {
        // `from` is the view where the button was first seen, which tells where to look when a
        // name isn't registered.
        if (!registered.views.has(name)) found.add(`${from}: opens ${name}`);
        else go({ name, id: ids[name] ?? site, q: 'a' });
        for (const element of document.querySelectorAll<HTMLElement>('button, [role=button], [role=link], .card')) {
          const { open, act } = element.dataset;
          // Only the first sighting is noted. Setting the name again would not repeat the visit,
          // but it would replace the origin in the report.
          if (open !== undefined && !todo.has(open)) todo.set(open, name);
          // An element counts as alive when it opens a view, names a registered action, carries a
          // routed attribute, matches a selector that some module handles itself, or is plainly
          // switched off.
          const does =
            open !== undefined ||
            registered.actions.has(act ?? '') ||
            [...registered.routes.keys()].some((attribute) => element.hasAttribute(attribute)) ||
            registered.own.some(({ selector }) => element.matches(selector)) ||
            element.matches(':disabled, [aria-disabled], .none');
          if (!does) found.add(`${name}: ${element.outerHTML.slice(0, 120)}`);
        }
      }
      return { found: [...found], views: todo.size };
    });
  expect(await dead()).toEqual({ found: [], views: expect.any(Number) });
  // The second walk starts with a song playing and the queue open, since the bar and the side
  // panel then have buttons that the first walk didn't meet.
  await page.click('#btn-home');
  await page.click('.tile');
  await page.click('#b-queue');
  const { found, views } = await dead();
  expect(found).toEqual([]);
  // Guards against a walk that finds no fault merely because it hardly got anywhere.
  expect(views).toBeGreaterThan(9);
  await stage.close();
});

// Each inner array is the argument list of one run, so the rubbish is the number 5, then an array
// of four unfit things, then an object.
test.concurrent.each([[5], [[null, {}, 'x', [1]]], [{ a: null, 5: 'x' }]])(
  'starts with %j in every place of its storage',
  async (rubbish) => {
    const places =
      'device history homeSeed libTab likeAt likes likesM mypl myplDel newLang newSeen repeat shuffle tasteEx vol'.split(
        ' ',
      );
    const stage = await openPage({
      snapshot: demoCatalog(200),
      store: Object.fromEntries(places.map((place) => [place, rubbish])),
    });
    const { page } = stage;
    await page.click('.tile');
    await page.click('#np-like');
    await page.click('[data-open=newsongs]');
    await page.click('#btn-home');
    const [device, likes, history] = await page.evaluate(() =>
      ['device', 'likes', 'history'].map((key) => JSON.parse(localStorage.getItem(`tvr.${key}`)!)),
    );
    // The stored rubbish must have given way to a fresh id: "pc" and 22 characters.
    expect(device).toMatch(/^pc[0-9a-z]{22}$/);
    // Exactly one number is left, the song liked above. With the array as rubbish, its null, {},
    // "x" and [1] must all be gone.
    expect(likes).toEqual([expect.any(Number)]);
    // Each entry needs a positive id, and a null among them fails because Number(undefined) is
    // NaN.
    expect(history.every((heard: { id: unknown } | null) => Number(heard?.id) > 0)).toBe(true);
    await stage.close();
  },
);

// The rejected account.me makes askWho turn canSignIn off. The lyrics prompt still reports the
// state "login", so this checks that the prompt, too, offers no button.
test.concurrent('offers no login where the program has none', async () => {
  const stage = await openPage({
    snapshot: demoCatalog(200),
    bridge: { 'account.me': () => Promise.reject(new Error('nobody answers')), prompt: () => ({ state: 'login' }) },
  });
  const { page } = stage;
  await page.click('.tile');
  await page.click('#b-lyrics');
  // Being in the document is enough here; the default would wait until the prompt can be seen.
  await page.locator('.prm[data-state="login"]').waitFor({ state: 'attached' });
  expect(await page.getByRole('button', { name: 'Log in' }).count()).toBe(0);
  await stage.close();
});

test.concurrent('a song list that could not be had can be asked for again', async () => {
  const stage = await openPage({
    snapshot: demoCatalog(200),
    bridge: { refresh: () => Promise.reject(new Error('nobody answers')) },
  });
  const { page } = stage;
  await page.click('#menu [data-open=settings]');
  // Playwright's click waits for an enabled button, so the second round would time out if the
  // failed update left it disabled.
  for (const times of [1, 2]) {
    await page.getByRole('button', { name: 'Update now' }).click();
    expect(stage.calls('refresh')).toHaveLength(times);
  }
  await stage.close();
});

test.concurrent('the keyboard alone finds a song, plays it and goes to its artist', async () => {
  const stage = await openPage({ snapshot: demoCatalog(600) });
  const { page } = stage;
  const { keyboard } = page;
  await keyboard.press('Control+k');
  await keyboard.type('the');
  await page.waitForSelector('.best .trow');
  await keyboard.press('ArrowDown');
  // The second press moves from the first row to the second, which is nth(1) below because nth
  // counts from zero.
  await keyboard.press('ArrowDown');
  const row = page.locator('.best .trow').nth(1);
  const [title, artist] = await row.locator('b, .by a').allTextContents();
  await keyboard.press('Enter');
  expect(await page.locator('#np-title').textContent()).toBe(title);
  // From the row in focus, Tab leads to the artist's link, and Enter follows it.
  await keyboard.press('Tab');
  await keyboard.press('Enter');
  expect(await page.locator('h1').textContent()).toBe(artist);
  // After the change of view the focus must sit on the main area, or a keyboard user would be left
  // on an element that is gone.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('center');
  await stage.close();
});
