// The guestbook from both sides: visitors on the site, and the artist in the admin screen.
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { expectOk } from '../../../../../../local/site/seed.ts';
import { openTab } from '../../../../../../local/tabs.ts';
import { MESSAGES } from '../../../../../common/testing/messages.ts';
import { soon } from '../../testing/testsite.ts';
import { type AdminSite, notice, openAdminSite } from '../testing/adminsite.ts';
import { faultsOf } from '../testing/looks.ts';

/**
 * Each piece would show a different slip: the tag if the text were set as HTML, `{text}` if it
 * were filled in as a template, and `$&` if it were used as a replacement string.
 */
const MARKUP = '<img src=x onerror="alert(1)">{text}$&';

let admin: AdminSite;
/**
 * One page and one site serve all tests in order, and messages add up: the count of 22 in the
 * third test builds on the 21 of the second.
 */
let visitor: Page;

beforeAll(async () => {
  admin = await openAdminSite({ songs: [{ title: 'Rain' }, { title: 'Snow' }] });
  visitor = await openTab({ locale: 'en-US' });
  await visitor.goto(`${admin.site.url}/#/gb`);
});
afterEach(() => admin.rest());
// If the site failed to open, `admin` is still unset, and the first error should not be covered by
// another.
afterAll(() => admin?.close());

const text = (page: Page, selector: string) => soon(() => page.locator(selector).first().textContent());
const write = async (name: string, words: string) => {
  await visitor.fill('#tvr-gb-form [name=name]', name);
  await visitor.fill('#tvr-gb-form [name=text]', words);
  await visitor.click('.tvr-gb-submit');
};
/**
 * Posts straight to the site without a browser, so an open page does not learn of the message
 * until it loads the list again.
 */
const add = async (fields: object) => expectOk(await admin.site.client().ask('POST', '/api/gb', fields)).json.post.id;
/** Another address of the site, without loading the page anew. */
const goTo = (address: string) => visitor.evaluate((to) => void (location.hash = to), address);

test('the visitor’s page refuses what the site would, before it asks', async () => {
  const sent: string[] = [];
  // Every request that gets through is answered with "busy". So nothing is stored, and a message
  // that passes the page's own check is known by the text for `busy`.
  await visitor.route('**/api/gb', (route) => {
    sent.push(route.request().postDataJSON().text);
    return route.fulfill({ status: 429, json: { ok: false, error: { code: 'err.gb.busy' } } });
  });
  const said = {
    'err.gb.name': 'Enter a name of 1–20 characters.',
    'err.gb.text': 'Write a message of 1–500 characters.',
    'err.gb.link': "Links can't be posted in the guestbook.",
    busy: 'The guestbook has too many messages today. Please try tomorrow.',
  };
  for (const { what, text: words, name = 'Mia', code } of MESSAGES) {
    const before = sent.length;
    await write(name, words);
    await expect.poll(() => visitor.textContent('.tvr-gb-msg'), { message: what }).toBe(said[code ?? 'busy']);
    // Two cases in a row can expect the same text, which would then still stand there from the
    // last try. The button shows that this try is over before requests are counted.
    await soon(() => visitor.isEnabled('.tvr-gb-submit')).toBe(true);
    // A case with a code must send nothing, one without a code exactly one request. `what` stands
    // on both sides only to name the case when it fails.
    expect([what, sent.length - before]).toEqual([what, code ? 0 : 1]);
  }
  await visitor.unroute('**/api/gb');
});

test('visitors write, the artist answers, and then only members write', async () => {
  // Twenty waves are 20 characters but 40 UTF-16 units, so the name fits only if whole characters
  // are counted. The dot in "1.2" must not pass for a link.
  await write('🌊'.repeat(20), 'Great, version 1.2');
  await text(visitor, '.tvr-gb-msg').toBe('Thank you! Your message is posted.');
  await text(visitor, '.tvr-gb-count').toBe('0/500 · No links');
  await text(visitor, '#tvr-gb-list .tvr-gb-text').toBe('Great, version 1.2');
  // Twenty more make 21, one more than a page holds, so the second page has a single message: the
  // first one written.
  for (let i = 2; i <= 21; i++) await add({ name: 'Ann', text: `No ${i}` });
  // Leaving and coming back makes the page fetch the list, as these messages were not written
  // through it.
  await goTo('/');
  await goTo('/gb');
  // The labels of the two page buttons, 1 and 2, run together.
  await text(visitor, '#tvr-gb-pager').toBe('12');
  await visitor.click('[data-gb-page="2"]');
  await soon(() => visitor.locator('#tvr-gb-list > li').count()).toBe(1);

  const artist = await admin.open('#guestbook');
  await text(artist, '#gb-head').toBe('Messages (21)');
  await artist.click('[data-act=gb-page]:has-text("Older")');
  const reply = artist.locator('.reply textarea');
  // The first page has many reply fields, and `fill` throws when its locator matches more than
  // one. A count of one means that the older page is there.
  await soon(() => reply.count()).toBe(1);
  await reply.fill('see example.com');
  await artist.click('[data-act=gb-reply]');
  await notice(artist, "Links can't be posted in the guestbook.");
  await reply.fill('Thank you');
  await artist.click('[data-act=gb-reply]');
  await notice(artist, 'Reply saved.');
  await visitor.reload();
  await visitor.click('[data-gb-page="2"]');
  await text(visitor, '.tvr-gb-reply').toContain('Artist reply');

  await artist.check('[value=members]');
  await notice(artist, 'Only members can write now. Visitors see it within 30 seconds.');
  // Just past the 30 seconds that the notice gives for the change to reach visitors.
  await admin.site.later(31_000);
  await visitor.reload();
  await text(visitor, '.tvr-gb-note').toBe('Only tavrin members can write in this guestbook.');
  expect(await visitor.locator('#tvr-gb-form, [data-gb]').count()).toBe(0);

  // The site's refusal puts the choice back.
  await artist.route('**/api/admin/site', (route) => route.fulfill({ status: 500, json: { ok: false } }));
  // `check` would throw when the choice does not stay, which is what is expected here, so this is
  // a plain click.
  await artist.click('[value=off]');
  await soon(() => artist.isChecked('[value=members]')).toBe(true);
  await artist.unroute('**/api/admin/site');
  // Opened again for the next test, which writes as a visitor.
  await artist.check('[value=open]');
  await notice(artist, 'Guestbook opened. Visitors see it within 30 seconds.');
  await admin.site.later(31_000);
});

test('a message is a text, whatever it says, and a draft waits while its song is looked up', async () => {
  const [rain] = admin.songs;
  // No song has the id `gone`, so the list has to name the song as deleted and offer nothing to
  // play.
  await add({ name: '<b>Ben</b>', text: MARKUP, track: 'gone' });
  await visitor.reload();
  await text(visitor, '.tvr-gb-text').toBe(MARKUP);
  await text(visitor, '#tvr-gb-list b').toBe('Deleted song');
  expect(await visitor.locator('#tvr-gb-list li').first().locator('img, button').count()).toBe(0);

  // The draft is typed before the address names a song. Looking the song up changes the form, and
  // the text has to be there afterwards.
  await visitor.fill('#tvr-gb-form [name=text]', 'About');
  await goTo(`/gb/${rain}`);
  await text(visitor, '#tvr-gb-form .tvr-song-card b').toBe('Rain');
  await soon(() => visitor.inputValue('#tvr-gb-form [name=text]')).toBe('About');
  await visitor.fill('#tvr-gb-form [name=name]', 'Ben');
  await visitor.click('.tvr-gb-submit');
  await text(visitor, '#tvr-gb-list b').toBe('Rain');
  await visitor.click('.tvr-gb-unlink');
  await soon(() => visitor.locator('#tvr-gb-form .tvr-song-card').count()).toBe(0);
  await text(visitor, '#tvr-gb-list .tvr-gb-text').toBe('About');
  expect(await faultsOf(visitor)).toEqual([]);

  const artist = await admin.open('#guestbook');
  await text(artist, '.posts .said').toBe('About');
  // The newest message stands first, so the one with the markup is now second.
  expect(await artist.locator('.posts .said').nth(1).textContent()).toBe(MARKUP);
  expect(await faultsOf(artist)).toEqual([]);
  // Playwright dismisses dialogs that nobody listens for, which would answer the question before
  // deleting with no.
  artist.on('dialog', (dialog) => dialog.accept());
  await artist.locator('[data-act=gb-del]').first().click();
  await text(artist, '.posts .said').toBe(MARKUP);
  // 21 from the test before, two written here, one deleted.
  await text(artist, '#gb-head').toBe('Messages (22)');
});

test('the page asked for last is shown, and a picture that is gone gives way to a letter', async () => {
  const late: (() => Promise<void>)[] = [];
  await visitor.route('**/api/gb?page=*', async (route) => {
    const page = Number(new URL(route.request().url()).searchParams.get('page'));
    // Names ending in `.test` are reserved and lead to no real host, so the picture fails to load
    // and the letter has to stand in.
    const member = { mv: true, ar: true, a: 'https://gone.test/a.webp', c: 'https://tide.test/' };
    // `never` is no date, and the list must still be drawn. The name begins with a character of
    // two UTF-16 units, which must not be cut in half for the letter.
    const posts = [{ id: 'x', at: 'never', n: `🌊 ${page}`, text: `Page ${page}`, ...member }];
    const answer = () => route.fulfill({ json: { ok: true, page, pages: 3, posts } });
    // Page 2 is held back until the test lets it go; other pages are answered at once.
    if (page === 2) late.push(answer);
    else await answer();
  });
  await visitor.reload();
  await visitor.click('[data-gb-page="2"]');
  await soon(() => late.length).toBe(1);
  await visitor.click('[data-gb-page="3"]');
  await text(visitor, '.tvr-gb-text').toBe('Page 3');
  // The wait starts before the answer is let go, or the response could pass unseen.
  const answered = visitor.waitForResponse('**/api/gb?page=2');
  await late[0]!();
  await (await answered).finished();
  await text(visitor, 'span.tvr-gb-av').toBe('🌊');
  // The letter in place of the picture, the name "🌊 3" and the artist's mark, read as one text.
  await text(visitor, '.tvr-gb-head').toBe('🌊🌊 3Artist');
  // Page 2 has fully arrived by now, later than page 3, and must not have replaced it.
  await text(visitor, '.tvr-gb-text').toBe('Page 3');
});
