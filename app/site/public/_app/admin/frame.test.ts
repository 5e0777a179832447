// What the frame promises to every section, tried on the section of `testing/probe.ts`.
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { soon } from '../testing/testsite.ts';
import type {} from './exports.ts';
import { type AdminSite, notice, openAdminSite, withProbe } from './testing/adminsite.ts';
import { faultsOf } from './testing/looks.ts';

let admin: AdminSite;

beforeAll(async () => {
  admin = await openAdminSite({ songs: [{ title: 'Rain' }, { title: 'Snow', langs: ['en'] }] });
});

afterEach(() => admin.rest());
afterAll(() => admin.close());

const openProbe = (phone = false) => admin.open('#probe', { phone, prepare: withProbe });
/**
 * Names the focused element by the first of id, name and text that is not empty: the field `about`
 * answers with its name, a tab's link with its label.
 */
const focused = (page: Page) =>
  page.evaluate(() => {
    const { id, name, textContent } = document.activeElement as HTMLInputElement;
    return id || name || textContent;
  });

// The form is sent without a session. `send` then finds `S.state` gone where it was set before, so
// it leaves the telling to the login and writes no error into the form.
test('a session that ends under the artist takes nothing that was typed', async () => {
  const page = await openProbe();
  await page.fill('#probe-name', 'Low Tide');
  await page.fill('[name=about]', 'Songs from the coast');
  await page.fill('#probe-alone', 'half a th');
  // A dialog of some section is open as well, with a text in it.
  await page.evaluate(() => {
    // The dialog hangs on the body, outside the panel, so the frame's `keepTyped` does not cover
    // it. Its text lasts only if the login leaves the dialog itself in place.
    document.body.insertAdjacentHTML('beforeend', '<dialog id="words"><textarea>Verse one</textarea></dialog>');
  });
  // The page still holds its state and learns of the ended session only with its next request.
  await page.context().clearCookies();
  await page.evaluate(() => {
    (document.getElementById('words') as HTMLDialogElement).showModal();
    // The open modal dialog makes the rest of the page inert, so the button cannot be clicked.
    // `requestSubmit` works from script and, unlike `submit`, raises the event that `listen` waits
    // for.
    (document.getElementById('probe-form') as HTMLFormElement).requestSubmit();
  });
  await soon(() => page.locator('#login-msg').textContent()).toBe('Please log in again.');
  expect(await page.evaluate(() => TVR.admin.S.state)).toBeNull();

  expect(await page.inputValue('#login-email')).toBe('mia@example.com');
  // Nothing is clicked first: the keys arrive only if the login has put the focus into its
  // password field, in spite of the modal dialog.
  await page.keyboard.type('abc123');
  await page.keyboard.press('Enter');
  await soon(() => page.locator('#login').isVisible()).toBe(false);
  expect(await page.inputValue('#words textarea')).toBe('Verse one');
  // The dialog is still open after the login and would keep the later click from the form's
  // button.
  await page.keyboard.press('Escape');
  await page.locator('#probe-name').waitFor();
  expect(await page.inputValue('#probe-name')).toBe('Low Tide');
  expect(await page.inputValue('[name=about]')).toBe('Songs from the coast');
  expect(await page.inputValue('#probe-alone')).toBe('half a th');
  await page.click('#probe-form button');
  // The header takes this name from the state and not from the field, so it changes only once the
  // form's work has brought the new name there.
  await soon(() => page.locator('#site-name').textContent()).toBe('Low Tide');
});

test('an answer that takes its time blocks nothing, and its form is sent once', async () => {
  const page = await openProbe();
  let answer = () => {};
  // The executor runs at once, so `answer` is the real resolver before any request can be held.
  // After it is called, later requests pass without waiting.
  const waits = new Promise<void>((resolve) => {
    answer = resolve;
  });
  let sent = 0;
  await page.route('**/api/admin/site', async (route) => {
    sent++;
    await waits;
    await route.continue();
  });
  await page.fill('#probe-name', 'First');
  await page.press('#probe-name', 'Enter');
  // The form's id is still in `working`, so `whileBusy` drops this second submit instead of
  // queueing it. That is why `sent` is 1 below.
  await page.press('#probe-name', 'Enter');
  await soon(() => page.locator('#probe-form button').getAttribute('aria-busy')).toBe('true');
  await page.fill('[name=about]', 'Typed meanwhile');
  answer();
  await soon(() => page.locator('#site-name').textContent()).toBe('First');
  expect(sent).toBe(1);
  // The form was drawn again after the save. Text typed after the sending began was not part of it
  // and must outlive that redraw, as must the focus.
  expect(await page.inputValue('[name=about]')).toBe('Typed meanwhile');
  expect(await focused(page)).toBe('about');
  // The entry in `working` is gone when the first send ends, so the same form can be sent again
  // and the count goes from 1 to 2.
  await page.click('#probe-form button');
  await soon(() => sent).toBe(2);
});

test('without a network a switch goes back, a form keeps its text, and the artist stays in', async () => {
  const page = await openProbe();
  await page.fill('#probe-name', 'Unsent');
  await page.context().setOffline(true);
  await page.click('#probe-likes');
  await notice(page, 'Network error. Check your connection and try again.');
  // The click had switched it off. After the failure the change listener renders from the
  // unchanged state, which has it on.
  expect(await page.isChecked('#probe-likes')).toBe(true);
  await page.click('#probe-form button');
  await soon(() => page.locator('#probe-form [data-error]').textContent()).toContain('Network error.');
  await page.click('#logout');
  // `inTurn` takes the mark off whether the work succeeds or fails, so this waits for the attempt
  // to end before the login is looked for.
  await soon(() => page.locator('#logout').getAttribute('aria-busy')).toBeNull();
  expect(await page.locator('#login').isVisible()).toBe(false);

  await page.context().setOffline(false);
  await page.click('#probe-likes');
  // Asked with a client apart from the page, so this shows what the site has stored and not what
  // the page believes.
  await soon(async () => (await admin.artist.get('/api/admin/state')).json.site.likes_off).toBe(true);
  expect(await page.inputValue('#probe-name')).toBe('Unsent');
  await page.click('#logout');
  await page.locator('#login').waitFor();
  expect(await page.evaluate(() => localStorage.getItem('tvr_adm'))).toBeNull();
});

test('two windows and quick fingers change one list, and nothing is lost', async () => {
  // Both windows load the same data before either changes it, so the second one to save works from
  // an old copy.
  const [one, two] = await Promise.all([openProbe(), openProbe()]);
  const menus = (page: Page) => soon(() => page.locator('#card-probe output').textContent());
  await one.click('[data-id=pop]');
  await menus(one).toBe('pop');
  await two.click('[data-id=rock]');
  await notice(two, 'Changed somewhere else. Reloaded the latest data.');
  // The refused change is not lost: after the reload it is made again on top of the other
  // window's, which gives "pop" and then "rock".
  await menus(two).toBe('pop rock');
  await one.evaluate(() => {
    // Both clicks fall into one task, before any answer can come. The buttons differ in their
    // data, so neither is dropped as busy, and window one has not yet seen "rock" either.
    for (const id of ['pop', 'rock']) document.querySelector<HTMLElement>(`[data-id=${id}]`)!.click();
  });
  await menus(one).toBe('pop rock pop rock');

  // All is drawn anew while the mouse button is down.
  await one.hover('[data-id=pop]');
  await one.mouse.down();
  // A browser gives a button its click only if press and release meet the same element. `render`
  // therefore puts itself off through `afterPress` while the button is down.
  await one.evaluate(() => TVR.admin.render());
  await one.mouse.up();
  await menus(one).toBe('pop rock pop rock pop');
});

test('by keyboard, by address, and by name', async () => {
  const page = await openProbe();
  expect(await faultsOf(page)).toEqual([]);
  await page.focus('#probe-likes');
  await page.keyboard.press('Space');
  await page.evaluate(() => TVR.admin.reload());
  // The reload draws the panel from new markup, so the focused switch is another element with the
  // same id.
  expect(await focused(page)).toBe('probe-likes');

  await page.focus('.subtabs [href="#probe2"]');
  await page.keyboard.press('Enter');
  await page.locator('#panel h2', { hasText: 'Other' }).waitFor();
  // `drawTabs` writes the main row before the row of sub tabs and can mark a link in both, so the
  // last mark is the sub tab's.
  expect(await page.locator('[aria-current]').last().getAttribute('href')).toBe('#probe2');
  expect(await focused(page)).toBe('Menu');
  await page.goBack();
  await page.locator('#probe-name').waitFor();

  const phone = await openProbe(true);
  // A page wider than the phone's 390 pixels would scroll sideways and give a larger number.
  expect(await phone.evaluate(() => document.documentElement.scrollWidth)).toBe(390);
  expect(await faultsOf(phone)).toEqual([]);
});

// What the state says, and the line that the artist reads.
const LINES: [state: object, id: string, text: string | RegExp][] = [
  [
    { app: { newer: true, latest: '1.13.0', version: '1.12.0', via: 'pc' } },
    'ver-note',
    /\(1\.13\.0, you have 1\.12\.0\)/,
  ],
  [{ app: { newer: true, url: 'javascript:alert(1)' } }, 'ver-note', /README\.md/],
  [{ app: {} }, 'ver-note', ''],
  [{ tvr: { state: 'pending' } }, 'tvr-line', '… Connecting to Tavrin…'],
  [
    { tvr: { state: 'fail', error: { code: 'err.site.offline' } } },
    'tvr-line',
    /does not answer.*Automatic retry stopped\./,
  ],
  [{ tvr: {} }, 'tvr-line', /not connected yet Try now$/],
  [{ tracks: [{ langs: null }] }, 'lang-note', /\(1 song\)/],
  [{ tracks: [] }, 'lang-note', ''],
  [{ tracks: [] }, 'profile-note', ''],
  [{ site: { artists: [], vis2_moved: { tracks: 2, albums: 0 } } }, 'vis2-note', /^2 song\(s\)/],
  [{ site: { artists: [], vis2_moved: { tracks: 0, albums: 0 }, terms_ack: '2026-11-27' } }, 'vis2-note', ''],
  [{ site: { artists: [], terms_ack: '2026-11-27' } }, 'terms-note', ''],
];

test('the lines above the tabs say what there is to know', async () => {
  const page = await openProbe();
  for (const [state, id, text] of LINES) {
    const shown = await page.evaluate(
      ([change, line]) => {
        // Each entry replaces whole top-level keys of the live state, and they stay replaced for
        // the entries after it.
        Object.assign(TVR.admin.S.state!, change);
        TVR.admin.render();
        const element = document.getElementById(line)!;
        return element.hidden ? '' : element.textContent;
      },
      [state, id] as const,
    );
    // An empty string is contained in every text and would match anything, so an expected empty
    // line is checked with a pattern. The state is given as the message to tell which entry
    // failed.
    expect(shown, JSON.stringify(state)).toMatch(text === '' ? /^$/ : text);
  }
  // Brings back the site's own state, since the entries above have left a made-up `terms_ack` that
  // hides the note to be closed here.
  await page.evaluate(() => TVR.admin.reload());
  await page.click('[data-act=terms-close]');
  await soon(async () => (await admin.artist.get('/api/admin/state')).json.site.terms_ack).toBe('2026-11-27');
  expect(await page.locator('#terms-note').isVisible()).toBe(false);
});
