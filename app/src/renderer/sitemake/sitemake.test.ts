/// <reference types="node" />
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MakeOptions } from '../../sitemake/bridge.ts';
import { demoCatalog, type OpenPage, openPage } from '../testing/harness.ts';

/**
 * Forty letters, so the key passes the 30 to 80 characters that the token field's pattern asks
 * for.
 */
const TOKEN = 'k'.repeat(40);
const URL = 'https://x.workers.dev/s/wind';
const catalog = demoCatalog(200);
/**
 * Must be active and have an admin address that isMultiBase() accepts, or quickVia() passes it
 * over and the last test gets the full form. Its id 5 comes back there as `via`.
 */
const channel = { id: 5, title: 'Wind', artist: '', url: URL, admin: `${URL}/admin/`, status: 'active' };
let stage: OpenPage;
/**
 * The bridge below reads this and `artists` at the moment of a call, so a test sets them before
 * the click that leads to the call.
 */
let answer: object;
let artists: object[] = [];

// One page serves all the tests, and they build on each other: the first fills in the form that
// the next ones send again, and the calls pile up in stage.calls().
beforeAll(async () => {
  stage = await openPage({
    snapshot: catalog,
    bridge: {
      'account.me': () => ({ member: { name: 'Ann', likes: [], channels: { artists } } as never }),
      'sitemake.checkHandle': (handle) => ({ ok: true, free: handle !== 'taken', code: 'handle.err.taken' }),
      'sitemake.make': () => answer,
      'sitemake.quick': () => answer,
      'sitemake.retryHandle': (handle) => ({ ok: true, url: `https://${handle}.tavrin.com`, handle, live: false }),
      'siteUpd.state': () => ({ pkg: null, sites: [] }),
    },
  });
});
afterAll(() => stage?.close());

const toast = () => stage.page.textContent('#toast');
/**
 * Reads the live values, not the markup, in the order token, name, address, email, password. It
 * throws when one of the fields is not on the screen.
 */
const fields = () =>
  stage.page.evaluate(() =>
    ['sm-token', 'sm-name', 'sm-h', 'sm-email', 'sm-pw'].map(
      (id) => (document.getElementById(id) as HTMLInputElement).value,
    ),
  );

test('nothing goes out before the form is whole, and nothing that was typed is lost', async () => {
  const { page } = stage;
  await page.click('#menu [data-open=studio]');
  await page.click('#center [data-open=sitemake]');
  // Each round clicks first and then fills in, so a row holds the message for what is still
  // missing and the value typed after it. A value that is not good enough brings the same message
  // again in the next row: the address 'taken', the email without its ending, the email without a
  // password.
  for (const [missing, field, value] of [
    ['Please paste the key', '#sm-token', TOKEN],
    ['Please enter a channel name', '#sm-name', '바람'],
    ['Please choose an address', '#sm-h', 'taken'],
    ['Please choose an address', '#sm-h', 'Wind'],
    ['Enter an admin email', '#sm-email', 'ann@example'],
    ['Enter an admin email', '#sm-email', 'ann@example.com'],
    ['Enter an admin email', '#sm-pw', 'secret'],
    ['Please check the box', '#sm-age', ''],
  ] as const) {
    await page.click('[data-sm=make]');
    await expect.poll(toast).toContain(missing);
    // The empty value stands for the checkbox, which is checked and not filled.
    if (value) await page.fill(field, value);
    else await page.check(field);
  }
  // 'Wind' was typed, but the field has it in small letters by now.
  const typed = [TOKEN, '바람', 'wind', 'ann@example.com', 'secret'];
  expect(await fields()).toEqual(typed);
  // A new catalogue arrives while the form is open; the fields and the tick must outlast it.
  await stage.push('onSnapshot', { ...catalog, hash: 'b' });
  expect([await fields(), await page.isChecked('#sm-age')]).toEqual([typed, true]);
  expect(await page.innerHTML('#center')).not.toContain(TOKEN);
  // Eight clicks so far, the last of them still without the tick, and not one may have reached the
  // bridge.
  expect(stage.calls('sitemake.make')).toEqual([]);
});

// The third value is the number on the step marked as bad; undefined means that STEP_OF has no
// step for the code. 'err.setup.password_short' is found there as 'setup.password_short', without
// its 'err.', and gives 4.
test.each([
  ['r2_off', 'Turn on R2 in step 2', '2'],
  ['cf_10000', 'The key is missing permissions', '3'],
  ['err.setup.password_short', 'The password needs 6+ characters.', '4'],
  ['err.cf.permission', 'Something went wrong (cf.permission)', undefined],
  ['net::ERR FAILED', 'Something went wrong (net__ERR_FAILED)', undefined],
])('the failure %s is explained and its step marked', async (error, text, step) => {
  const { page } = stage;
  answer = { ok: false, error };
  // Needed for every attempt, as the password is emptied by the one before; the last line of this
  // test expects just that.
  await page.fill('#sm-pw', 'secret');
  await page.click('[data-sm=make]');
  await expect.poll(() => page.textContent('.failed')).toContain(text);
  expect(await page.evaluate(() => document.activeElement?.className)).toBe('failed');
  expect(await page.evaluate(() => document.querySelector('.step.bad i')?.textContent)).toBe(step);
  expect(await fields()).toEqual([TOKEN, '바람', 'wind', 'ann@example.com', '']);
});

test('a site without its address is a success with one open question', async () => {
  const { page } = stage;
  answer = { ok: true, url: URL, live: false, addr: { ok: false, code: 'handle.err.daily' } };
  // From now on the member has a channel, which the next test needs for the quick form.
  artists = [channel];
  await page.fill('#sm-pw', 'secret');
  await page.click('[data-sm=make]');
  await page.waitForSelector('.made');
  expect(stage.calls('sitemake.make').at(-1)![0]).toEqual<MakeOptions>({
    token: TOKEN,
    title: '바람',
    email: 'ann@example.com',
    password: 'secret',
    handle: 'wind',
  });
  expect(await page.textContent('.failed')).toContain('can only be changed once every 30 days');
  await page.fill('#smq-h2', 'breeze');
  await page.click('[data-sm=haddr]');
  await expect.poll(() => page.textContent('.made .own-addr')).toMatch(/^breeze\.tavrin\.com.*within a few minutes/);
});

test('the next one is made on the Worker that the screen names', async () => {
  const { page } = stage;
  answer = { ok: false, error: 'err.name.famous' };
  // The quick form appears only when SM.done is empty again, because isQuick() is false as long as
  // a finished site is kept there.
  await page.click('#menu [data-open=studio]');
  await page.click('#center [data-open=sitemake]');
  await page.fill('#smq-name', 'Élan & Co');
  await page.check('#sm-age');
  await page.click('[data-sm=quick]');
  await expect.poll(() => page.textContent('.failed')).toContain('well-known musician');
  // The address was not typed here but follows from the name. Comparing the whole list also proves
  // that a single call went out.
  expect(stage.calls('sitemake.quick')).toEqual([[{ title: 'Élan & Co', handle: 'e-lan-co', via: 5 }]]);
  await page.click('[data-sm=full]');
  expect(await page.textContent('#center h1')).toBe('Make my artist site');
});
