// Whatever the site can refuse here has its words, and they stand where the artist is looking.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { expectOk } from '../../../../../../local/site/seed.ts';
import { type AdminSite, openAdminSite } from '../testing/adminsite.ts';

/**
 * One site and one page serve all tests here, so what a test leaves on the page is there for the
 * next.
 */
let admin: AdminSite;
let page: Page;

beforeAll(async () => {
  admin = await openAdminSite();
  expectOk(await admin.artist.ask('POST', '/api/admin/handle', { handle: 'mia' }));
  page = await admin.open('#site');
  // Playwright dismisses a page's dialogs when nobody listens, and a question before sending would
  // then be answered with no.
  page.on('dialog', (dialog) => dialog.accept());
});
// If the site failed to open, there is nothing to close, and the first error stays the one that is
// reported.
afterAll(() => admin?.close());

/**
 * From an error's code to the values that its text needs. A value left out here would show up as
 * an unfilled placeholder and fail the test.
 */
type Codes = Record<string, object>;

/** Any request can meet these. */
const ALWAYS: Codes = {
  'err.server': {},
  'err.auth.origin': {},
  'err.request.invalid': { field: 'body' },
  'err.request.too_large': {},
};
const EXT = { key: 'city', max: 20 };
const FAMOUS = { 'err.name.famous': { field: 'name' } };
const SERVICE: Codes = { 'err.tvr.unreachable': {}, 'err.tvr.http': { status: 500 }, 'err.site.suspended': {} };
const CLOUDFLARE: Codes = {
  'err.cf.no_account': {},
  'err.cf.token_format': {},
  'err.cf.account_id_format': {},
  'err.cf.account_id_wrong': {},
  'err.cf.choose_account': {},
  'err.cf.token_invalid': {},
  'err.cf.permission': {},
  'err.cf.query_failed': { message: 'busy' },
  'err.cf.unreachable': {},
};

/**
 * One place on the page where something is sent and refused. All three selectors are looked up in
 * the whole document.
 */
interface Place {
  /** What is filled in before the form is sent. */
  fill: Record<string, string>;
  /** The form, or the button that is pressed. */
  send: string;
  /** Where the answer stands. */
  told: string;
  /**
   * Only the codes special to this place; the test adds those of ALWAYS.
   */
  codes: Codes;
}

/**
 * The outer keys are the tabs' names and go into their links' selector. The inner keys only tell
 * the reader what is meant. Places of one tab run in this order, without a reload between them.
 */
const PLACES: Record<string, Record<string, Place>> = {
  site: {
    'the site info': {
      fill: { '#si-desc': 'New' },
      send: '#site-form',
      told: '#si-msg',
      codes: {
        ...FAMOUS,
        'err.fields.none': {},
        'err.ext.unknown_field': EXT,
        'err.ext.unsupported': EXT,
        'err.ext.deprecated': EXT,
        'err.ext.value': EXT,
        'err.ext.too_long': EXT,
        'err.ext.too_large': { max_kb: 2 },
      },
    },
    'another artist': {
      fill: { '#ar-name': 'Low Tide' },
      send: '#artist-form',
      told: '#ar-msg',
      codes: { ...FAMOUS, 'err.artist.too_many': { max: 20 } },
    },
    'the code of a search engine': {
      fill: { '#gsv-in': 'x' },
      send: '#gsv-form',
      told: '#gsv-form [data-error]',
      codes: { 'err.site.gsv': {} },
    },
    'the account': {
      fill: { '#ac-email': 'ann@example.com' },
      send: '#account-form',
      told: '#ac-msg',
      codes: {
        'err.auth.wrong_password': { left: 3 },
        'err.auth.locked': { minutes: 15 },
        'err.auth.no_admin': {},
        'err.setup.email_invalid': {},
        'err.setup.password_short': { min: 6 },
        'err.setup.password_mismatch': {},
        'err.setup.done': {},
      },
    },
    'the list of fields': {
      fill: {},
      send: '[data-act=fields-update]',
      told: '#fields-msg',
      codes: { 'err.fields.too_soon': { wait: 12 } },
    },
    'the usage key': {
      fill: { '#tk-in': 'cf_token_of_mia_0123456789' },
      send: '#token-form',
      told: '#tk-msg',
      codes: CLOUDFLARE,
    },
  },
  menus: {
    'a menu': {
      fill: { '#m-main': 'rock' },
      send: '#menu-form',
      told: '#m-msg',
      codes: { 'err.menu.invalid': {}, 'err.menu.too_many': { max: 30 } },
    },
  },
  skins: {
    'an own skin': {
      fill: { '#s-name': 'mine' },
      send: '#skin-form',
      told: '#s-msg',
      codes: {
        'err.skin.name_invalid': {},
        'err.skin.builtin': {},
        'err.skin.too_large': { max_kb: 100 },
        'err.skin.empty': {},
        'err.skin.placeholder': { name: '{{menu}}' },
        'err.skin.forbidden': { what: 'script' },
        'err.skin.too_many': { max: 20 },
      },
    },
  },
  domain: {
    'the address of the service': {
      fill: { '#hd-input': 'my-band' },
      send: '#handle-form',
      told: '#handle-form [data-error]',
      codes: {
        ...SERVICE,
        'handle.err.format': {},
        'handle.err.reserved': {},
        'handle.err.taken': {},
        'handle.err.daily': {},
        'handle.err.famous': {},
        'err.rate_limited': { retry_after: 9 },
      },
    },
    'an own domain': {
      fill: { '#dm-input': 'music.example.com' },
      send: '#domain-form',
      told: '#domain-form [data-error]',
      codes: {
        ...SERVICE,
        'err.domain.env': {},
        'err.domain.invalid': {},
        'err.domain.not_reached': { domain: 'music.example.com' },
        'err.domain.other_site': { domain: 'music.example.com', worker: 'low-tide' },
        'err.site.url_taken': {},
        'err.site.url_invalid': {},
        'err.tvr.not_ready': {},
      },
    },
  },
};

/** Sends once for each code that the site refuses it with: the code, what its place said then, and what it should say. */
async function sendRefused([{ send, told }, codes]: readonly [Place, Codes]): Promise<[string, string, string][]> {
  // This function is sent to the browser as text and runs there. It can use its arguments and the
  // page's globals, such as TVR, but no constant or import of this module.
  const shown: [string, string, string][] = [];
  const { fetch } = window;
  for (const [code, params] of Object.entries(codes)) {
    const error = { code, params };
    // Reading goes through to the site, so the page can still load what it needs. Whatever would
    // change something gets the refusal at once and never reaches the site, which is why one form
    // can meet all its codes in turn.
    window.fetch = async (path, options) =>
      (options?.method ?? 'GET') === 'GET'
        ? fetch(path, options)
        : Response.json({ ok: false, error }, { status: 422 });
    // Looked up each time, so that a form or button which the page has drawn anew is found.
    const sender = () => document.querySelector<HTMLElement>(send)!;
    // Unlike `submit`, requestSubmit checks the fields and fires the event that the page's own
    // code listens for.
    if (sender() instanceof HTMLFormElement) (sender() as HTMLFormElement).requestSubmit();
    else sender().click();
    // Counts on the sender being marked busy as soon as it is sent; the loop ends when the mark is
    // gone. Each timeout gives the page a turn to handle the answer.
    while (sender().ariaBusy) await new Promise((resolve) => setTimeout(resolve));
    // A missing place counts as an empty text, so the comparison below fails under the code's name
    // instead of an error breaking off the run.
    shown.push([code, document.querySelector(told)?.textContent ?? '', TVR.errText(error as never)]);
  }
  window.fetch = fetch;
  return shown;
}

// One test for each tab, named after it.
test.each(Object.entries(PLACES))('%s', async (tab, places) => {
  await page.click(`#tabs [href="#${tab}"]`);
  if (tab === 'site') await page.click('[data-act=tok-change]');
  for (const place of Object.values(places)) {
    for (const [field, value] of Object.entries(place.fill)) {
      // A list of choices can't be filled like a text field in Playwright.
      if (field === '#m-main') await page.selectOption(field, value);
      else await page.fill(field, value);
    }
    if (place.send === '#skin-form') {
      // Files can't be given through `fill`, so the skin's comes separately, from memory.
      await page.setInputFiles('#s-file', { name: 'mine.html', mimeType: 'text/html', buffer: Buffer.from('<p>') });
    }
    // The search engine's form, with one code of its own, is thus sent five times.
    const codes = { ...place.codes, ...ALWAYS };
    for (const [code, shown, right] of await page.evaluate(sendRefused, [place, codes] as const)) {
      expect(shown, code).toBe(right);
      // Equal texts aren't enough, as both sides come from errText. This rejects the general
      // excuse, a bare code, and a placeholder left open such as {max}. The look ahead lets
      // {{menu}} pass, which is a skin's own placeholder and belongs in the text.
      expect(shown, code).not.toMatch(/^Something went wrong|\{\w+\}(?!\})|err\./);
    }
  }
});

test('a link that is refused, a picture that is refused, and a reading that failed', async () => {
  await page.click('#tabs [href="#site"]');
  // Works on the network, not on the page's `fetch`, and refuses reading as well. It lasts until
  // unrouteAll.
  const refuse = (code: string, params: object) =>
    page.route('**/api/admin/site**', (route) =>
      route.fulfill({ status: 422, json: { ok: false, error: { code, params } } }),
    );
  const links: Codes = {
    'err.social.url': { key: 'youtube', name: 'YouTube', example: 'https://youtube.com/…' },
    'err.social.too_long': { key: 'youtube', name: 'YouTube', max: 200 },
    'err.social.duplicate': { key: 'youtube', name: 'YouTube' },
    'err.social.unknown': { key: 'youtube' },
    'err.social.too_many': { max: 5 },
  };
  // The number makes every address a new one, so that leaving the field counts as a change for
  // each code.
  for (const [i, [code, params]] of Object.entries(links).entries()) {
    await refuse(code, params);
    await page.fill('#snsb-youtube', `https://youtube.com/@mia${i}`);
    await page.press('#snsb-youtube', 'Tab');
    const expected = await page.evaluate((error) => TVR.errText(error), { code, params } as never);
    // Nothing here tells when the answer has been shown, so the text is read until it fits.
    await expect.poll(() => page.locator('#snsb-youtube-e').textContent()).toBe(expected);
    // A refused link stays in its field, to be corrected instead of typed again.
    expect(await page.inputValue('#snsb-youtube')).toBe(`https://youtube.com/@mia${i}`);
    await page.unrouteAll();
  }

  // One dialog serves all four: a save that fails throws before the dialog's `close` is reached,
  // so the button can be pressed again.
  const pictures: Codes = {
    'err.upload.type_invalid': { allowed: 'webp' },
    'err.upload.too_large': { max_kb: 300 },
    'err.upload.length_required': {},
    'err.image.size': { max_w: 1600, max_h: 400, w: 1700, h: 400 },
  };
  // The wait starts before the click, or the event could be over before anyone listens.
  const chooser = page.waitForEvent('filechooser');
  await page.click('[data-act=site-img][data-kind=banner]');
  await (await chooser).setFiles('local/demo/art/site/banner.webp');
  for (const [code, params] of Object.entries(pictures)) {
    await refuse(code, params);
    await page.click('#imged-save');
    const expected = await page.evaluate((error) => TVR.errText(error), { code, params } as never);
    await expect.poll(() => page.locator('#imged-msg').textContent()).toBe(expected);
    await page.unrouteAll();
  }
  // No save went through, so the editor is still open and has to be closed before the next tab is
  // clicked.
  await page.keyboard.press('Escape');

  // 85,120 of 100,000 is 85.12 percent, shown below as 85%.
  const items = { workers_requests: { used: 85_120, limit: 100_000 } };
  const error = { code: 'err.cf.unreachable' };
  // Set up before the tab is opened, as that sends the request. The answer carries an error along
  // with the last figures, and the page should show both.
  await page.route('**/api/admin/usage*', (route) =>
    route.fulfill({ json: { ok: false, error, last: { at: '2026-12-31T12:00:00Z', items } } }),
  );
  await page.click('#tabs [href="#usage"]');
  const told = page.locator('#card-usage .msg.err');
  await expect
    .poll(() => told.textContent())
    .toBe("Couldn't read the usage: Could not reach Cloudflare. Try again in a moment.");
  expect(await page.locator('.use.warn .r').textContent()).toBe('85%');
});
