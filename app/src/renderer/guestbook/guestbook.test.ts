/// <reference types="node" />
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Member } from '../../account/bridge.ts';
import type { Answer } from '../../bridge/kinds.ts';
import type { Bridge } from '../../bridge/table.ts';
import type { GbIdentity, GbList, GbPost } from '../../guestbook/bridge.ts';
import { small } from '../testing/catalog.ts';
import { type OpenPage, openPage } from '../testing/harness.ts';
import type { Program } from '../testing/programpage.ts';

/**
 * These two names exist in the page, not in the test process. They work inside functions given to
 * `page.evaluate`, which are sent to the page as source text and so can't reach variables of this
 * file.
 */
declare const program: Program;
declare const tvr: Bridge;

/**
 * The page is opened at this time and `ago` counts back from it, so the age of a message doesn't
 * depend on when the tests run.
 */
const NOW = '2026-12-31T21:04:00Z';
const ago = (seconds: number) => new Date(Date.parse(NOW) - seconds * 1000).toISOString();
/**
 * The second site has a capital in its host, so that the test of names can spell the address
 * otherwise and must still find it.
 */
const catalog = small({ sites: [{ id: 1 }, { id: 2, u: 'https://Boat.example/s/a' }], tracks: [{ id: 1 }] });

/**
 * `fields` is spread last and wins over each default.
 */
const post = (id: string, fields: Partial<GbPost> = {}): GbPost => ({
  ...{ id, at: NOW, secret: false, text: `Text ${id}`, n: 'Ann', mv: true, a: '', c: '', ar: false, mine: false },
  ...{ edited_at: '', ...fields },
});
const LIST: GbList = { page: 1, pages: 1, total: 3, pass_ok: true, gb_edit: true, mode: 'open', posts: [post('a')] };
/**
 * A member with a valid pass, for whom the form is drawn. Tests spoil single fields of this to get
 * the notes.
 */
const ANN: GbIdentity = { has: true, expired: false, exp: 1, n: 'Ann', a: '', c: '', verified: true, artists: [] };
/**
 * Out of order on purpose: a plain comparison of character codes would put `abe` and `Émile` after
 * `Zoë`. The index also ties a name to its `s_0` to `s_6`.
 */
const names = ['Wind', 'Émile', 'abe', 'Zoë', 'Boat', 'Rain', 'Salt'];
const artists = names.map((artist, i) => ({
  ...{ id: 10 + i, title: `Room ${i}`, artist, url: '', admin: '', status: 'active', public_id: `s_${i}` },
}));
/**
 * The double cast lets the object leave out what `Member` asks for beyond these fields.
 */
const member = (fields: object = {}) =>
  ({ name: 'Ann', likes: [], verified: true, channels: { artists: [] }, ...fields }) as unknown as Member;

/**
 * One page serves all tests, so books, drafts and the chosen author live on from one test to the
 * next.
 */
let stage: OpenPage;
/**
 * The bridge reads this and the next three variables at each call. A test changes an answer by
 * assigning before it acts.
 */
let me: GbIdentity;
let pages: (page: number) => Answer<GbList> | Promise<Answer<GbList>>;
/**
 * `beforeEach` doesn't set this one, so a test that clicks `verify` has to.
 */
let mail: Answer<{ sent: boolean; verified: boolean }>;
let refusal: Answer<{ post?: GbPost }>;

beforeAll(async () => {
  stage = await openPage({
    snapshot: catalog,
    now: NOW,
    // Nothing has to be scrolled, which would close a menu.
    size: [1200, 1000],
    entry: new URL('../testing/programpage.ts', import.meta.url),
    bridge: {
      'gb.me': () => me,
      'gb.list': (_site, page) => pages(page),
      'gb.post': () => refusal,
      'gb.edit': () => refusal,
      'gb.artist': (id) => ({ ok: true, site_id: id, name: '', avatar: '', url: '' }),
      'gb.verifyEmail': () => mail,
      'account.me': () => ({ member: member() }),
    },
  });
});
// When opening failed there is no page to close, and the first error should stay the one that is
// reported.
afterAll(() => stage?.close());

// Puts back the answers of the bridge, not what the page has already stored.
beforeEach(async () => {
  me = ANN;
  pages = () => ({ ok: true, ...LIST });
  refusal = { ok: false, error: 'net' };
});

const text = (selector: string) => stage.page.locator(selector).first().textContent();
const texts = (selector: string) => stage.page.locator(selector).allTextContents();
/**
 * The id goes in as an argument, because the inner function runs in the page and can't see `id`.
 */
const go = (id = 1) => stage.page.evaluate((site) => program.go({ name: 'artistGb', id: site }), id);

/** Somebody signs in or out, and looks at the guestbook. */
async function as(who: Member | null) {
  // Signing out first makes the next member a new one, even if the test before had the same, and
  // so the messages are asked for again.
  await stage.push('account.onChange', null);
  await go();
  if (who) await stage.push('account.onChange', who);
  // Needs a list with at least one message; with an empty one this would wait until it times out.
  await stage.page.waitForSelector('.gb-post');
}

// Each row has a title, who is signed in, what differs in the identity and in the list, and the
// notes expected. Without notes the form is expected: a pass outweighs an unconfirmed address.
test.each<[string, Member | null, Partial<GbIdentity>, Partial<GbList>, string[]]>([
  ['a guest', null, {}, { pass_ok: false }, ['Log in to leave a message in the guestbook.']],
  ['an old site', member(), {}, { pass_ok: false }, ['You can leave a message once this channel is updated.']],
  ['an unverified member', member({ verified: false }), { has: false }, {}, ['Verify your email to write here.']],
  ['an unverified member with a pass', member({ verified: false }), {}, {}, []],
  ['no pass', member(), { has: false }, {}, ['Your member check has expired. Log in again to leave a message.']],
  ['an old pass', member(), { expired: true }, {}, ['Your member check has expired. Log in again to leave a message.']],
  ['members only', member(), {}, { mode: 'members' }, ['Only members can write here.']],
])('what %s finds in place of the form, or above it', async (_who, who, identity, list, notes) => {
  me = { ...ANN, ...identity } as GbIdentity;
  pages = () => ({ ok: true, ...LIST, ...list });
  await as(who);
  // The note for members only stands above the form, while the others take its place.
  const isFree = notes.length === 0 || list.mode === 'members';
  await expect.poll(() => texts('.gb-note p')).toEqual(notes);
  await expect.poll(() => stage.page.locator('#gb-draft').count()).toBe(isFree ? 1 : 0);
});

test('whoever has followed the link in the e-mail can write', async () => {
  const { page } = stage;
  // Without a pass and unconfirmed, which is the state that offers the e-mail.
  me = { has: false, verified: false, artists: [] };
  await as(member({ verified: false }));
  mail = { ok: false, error: 'err.rate_limited' };
  await page.click('[data-gb=verify]');
  // The text of note and button runs together here, which also shows that the button is still
  // there for another try.
  await expect.poll(() => text('.gb-note')).toBe('Too many tries. Please try again in an hour.Send email');
  mail = { ok: true, sent: true, verified: false };
  await page.click('[data-gb=verify]');
  // The pattern ends with the sentence, so a button after it would fail the test.
  await expect.poll(() => text('.gb-note')).toMatch(/^We sent you an email.*again\.$/);
  me = ANN;
  await page.click('#btn-home');
  // Coming back from another view runs `isVerified`, which gets a verified member from
  // `account.me`. The form then needs a new answer of `gb.me`, which now has the pass.
  await page.click('#btn-back');
  await page.waitForSelector('#gb-draft');
});

test('what is being written survives other views, a new catalog and every refusal', async () => {
  const { page } = stage;
  pages = () => ({ ok: true, ...LIST, posts: [post('a', { mine: true })] });
  await as(member());
  // Gives the text of each field, then the caret of the one that has the keyboard, or undefined if
  // none has.
  const typing = () =>
    page.evaluate(() => {
      const fields = [...document.querySelectorAll('textarea')];
      return [...fields.map(({ value }) => value), fields.find((one) => one === document.activeElement)?.selectionEnd];
    });
  // The line break at the start would be lost on a redraw if the markup of the field didn't begin
  // with one of its own.
  await page.fill('#gb-draft', '\nHello');
  await page.click('[data-gb=menu]');
  await page.click('[data-gb=edit]');
  await page.keyboard.type('!');
  // `Text a!` has 7 characters and the caret stood at its end, so one step left makes it 6.
  await page.keyboard.press('ArrowLeft');
  // Another hash stands for a new catalog. Texts and caret have to come through it.
  await stage.push('onSnapshot', { ...catalog, hash: 'b' });
  expect(await typing()).toEqual(['\nHello', 'Text a!', 6]);
  await page.click('#btn-home');
  await page.click('#btn-back');
  expect(await typing()).toEqual(['\nHello', 'Text a!', undefined]);

  // The limit of 7 has to replace the default of 50. `constructor` is inherited by every plain
  // object, so a careless lookup in the table of errors would find it instead of giving the
  // general text.
  for (const [error, params, said] of [
    ['err.gb.daily_limit', { max: 7 }, "You've reached today's limit (7 messages). Please try again tomorrow."],
    ['constructor', {}, "Couldn't post your message. Please try again."],
  ] as const) {
    refusal = { ok: false, error, params };
    await page.click('[data-gb=send]');
    await expect.poll(() => texts('.gb-form .err')).toEqual([said]);
    await page.click('[data-gb=save]');
    await expect.poll(() => texts('.gb-edit .err')).toEqual([said]);
  }
  // The draft began with a line break, but it is sent trimmed. The last value is undefined because
  // the member writes as themselves.
  expect(stage.calls('gb.post').at(-1)).toEqual(['https://site1.example/', 'Hello', false, undefined]);
  refusal = { ok: false, error: 'err.gb.pass_exp' };
  await page.click('[data-gb=send]');
  // The refused pass takes away the upper form, yet the edit further down stays open with its
  // text.
  await expect.poll(() => text('.gb-note')).toContain('Log in again');
  expect(await typing()).toContain('Text a!');
  // The book outlives this test, and an edit left open would turn up in the next one.
  await page.click('[data-gb=cancel]');
});

test('a message can be changed for a quarter of an hour, unless it has a reply', async () => {
  const { page } = stage;
  // The limit is 895 seconds. The first message is 600 old and can be changed; the second, at 14 *
  // 60 + 56 = 896, can't, though a quarter of an hour isn't over.
  pages = () => ({
    ok: true,
    ...LIST,
    posts: [
      post('a', { mine: true, at: ago(600) }),
      post('b', { mine: true, at: ago(14 * 60 + 56) }),
      post('c', { mine: true, reply: { text: 'Hi', at: NOW } }),
      post('d'),
    ],
  });
  await as(member());
  const offers: string[] = [];
  // Four messages give three menus, since `d` isn't the member's own.
  for (const button of await page.locator('[data-gb=menu]').all()) {
    await button.click();
    offers.push((await text('.pop')) ?? '');
    await page.keyboard.press('Escape');
  }
  expect(offers).toEqual([
    'EditDelete',
    'DeleteYou can edit a message only within 15 minutes of posting.',
    "DeleteYou can't edit this message because the artist has replied.",
  ]);
});

test('the next page repeats nothing, and a late answer for somebody else is left out', async () => {
  const { page } = stage;
  // The second page begins with `a` again, as happens when a newer message moves the rest down.
  pages = (n) => ({
    ok: true,
    ...LIST,
    page: n,
    pages: 2,
    posts: n === 1 ? [post('b'), post('a')] : [post('a'), post('0')],
  });
  await as(member());
  await page.click('[data-gb=more]');
  await expect.poll(() => texts('.gb-text')).toEqual(['Text b', 'Text a', 'Text 0']);
  expect(await page.locator('[data-gb=more]').count()).toBe(0);

  // Does nothing until the list is asked for; then it is the function that answers that request.
  let arrive = (_list: Answer<GbList>) => {};
  const asked = stage.calls('gb.list').length;
  pages = () => new Promise((resolve) => (arrive = resolve));
  await stage.push('account.onChange', null);
  // The guest's request has to be out before `pages` changes below, or it would get the new answer
  // instead of the held one.
  await expect.poll(() => stage.calls('gb.list').length).toBe(asked + 1);
  pages = () => ({ ok: true, ...LIST, posts: [post('new')] });
  await stage.push('account.onChange', member({ name: 'Ben' }));
  await expect.poll(() => texts('.gb-text')).toEqual(['Text new']);
  // Answers the guest's request after Ben's. Its turn has passed, so `load` drops it.
  arrive({ ok: true, ...LIST, posts: [post('late')] });
  // What is asked later is answered later.
  await page.evaluate(() => tvr.gb.me());
  expect(await texts('.gb-text')).toEqual(['Text new']);
});

test('the member chooses among their artists', async () => {
  const { page } = stage;
  // The eighth artist is closed and must not appear, so the count stays at 7.
  await as(member({ channels: { artists: [...artists, { ...artists[0], public_id: 'x', status: 'closed' }] } }));
  const open = () => page.click('[data-gbauthor]');
  const lines = () => texts('.gb-authors :is(b, .pop-h, .pop-n)');
  await open();
  expect(await lines()).toEqual(['Ann', 'All artists · 7', 'abe', 'Boat', 'Émile', 'Rain', 'Salt', 'Wind', 'Zoë']);
  // The search also goes by title and ignores case: `Room 3` belongs to Zoë.
  await page.keyboard.type('room 3');
  expect(await lines()).toEqual(['Zoë']);
  await page.keyboard.type('x');
  expect(await lines()).toEqual(['No matching artists']);
  await page.keyboard.press('Escape');
  // Six artists are chosen, then the second again. Five are remembered, newest first: 1, 5, 4, 3,
  // 2. The first one drops out, and the repeated one moves up without showing twice.
  for (const i of [0, 1, 2, 3, 4, 5, 1]) {
    await open();
    await page.click(`[data-gbas=s_${i}]`);
    await expect.poll(() => text('.gb-as b')).toBe(names[i]);
  }
  await open();
  expect((await lines()).slice(1, 8)).toEqual(['Recent', 'Émile', 'Rain', 'Boat', 'Zoë', 'abe', 'All artists · 7']);
  await page.keyboard.press('Escape');

  refusal = { ok: false, error: 'err.gb.not_my_artist' };
  await page.fill('#gb-draft', 'Hi');
  await page.click('[data-gb=send]');
  await expect.poll(() => text('.gb-form .err')).toBe('This artist channel is no longer yours.');
  // After the refusal the member writes as themselves again, while the request below still carried
  // the artist chosen last.
  expect(await text('.gb-as b')).toBe('Ann');
  expect(stage.calls('gb.post').at(-1)).toEqual(['https://site1.example/', 'Hi', false, 's_1']);
});

test('a name leads to its page, in the player where the catalog has it', async () => {
  const { page } = stage;
  // The first address differs from the catalog's in capitals and a final slash, the second isn't
  // in it, and the third message has none and so gets no link.
  const posts = [post('a', { c: 'https://boat.example/s/A/' }), post('b', { c: 'https://else.example/' }), post('c')];
  pages = () => ({ ok: true, ...LIST, posts });
  await as(null);
  expect(await page.locator('.gb-by a').count()).toBe(2);
  // The outside link goes first, because the other one leaves the guestbook.
  await page.click('.gb-by a >> nth=1');
  expect(stage.calls('open')).toEqual([['https://else.example/']]);
  await page.click('.gb-by a >> nth=0');
  expect(await text('#center h1')).toBe('Site 2');
});

test('a guestbook that can’t be read can be asked for again', async () => {
  const { page } = stage;
  pages = () => ({ ok: false, error: 'net' });
  // No test before has loaded the second site's book, so the messages are asked for at once. The
  // first site's could still count as fresh.
  await go(2);
  await expect.poll(() => text('.gb')).toContain("Couldn't load the guestbook.");
  // A private guestbook has its own text and no button to retry, which the exact comparison
  // confirms.
  pages = () => ({ ok: false, error: 'err.gb.off' });
  await page.click('[data-gb=retry]');
  await expect.poll(() => text('.gb')).toBe('This artist has made their guestbook private.');
});
