// The sections with which the artist runs the site, in a real browser on a real site.
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { expectOk } from '../../../../../../local/site/seed.ts';
import { soon } from '../../testing/testsite.ts';
import { type AdminSite, notice, noticesOf, openAdminSite } from '../testing/adminsite.ts';
import { faultsOf } from '../testing/looks.ts';

let admin: AdminSite;
/** The site's own port under another name. */
let ownDomain: string;

beforeAll(async () => {
  const port = await freePort();
  ownDomain = `localhost:${port}`;
  const songs = [{ title: 'Rain', genres: ['rock'] }, { title: 'Snow' }];
  admin = await openAdminSite({ port, songs, env: { TVR_DEV_OLD_HOST: `127.0.0.1:${port}` } });
});
afterEach(() => admin.rest());
// The question mark matters when the site failed to open: `admin` is still unset then, and a
// second error here would only cover the first.
afterAll(() => admin?.close());

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    // Port 0 lets the system pick one that is free. The probe is closed before the number is
    // handed out, or the site couldn't listen on it.
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address() as AddressInfo;
      probe.close(() => resolve(port));
    });
  });
}

/**
 * Asks the site anew at each call, so that a test compares what is stored and not what a page
 * happens to show.
 */
const site = async () => (await admin.artist.get('/api/admin/state')).json.site;
const put = async (settings: object) => expectOk(await admin.artist.ask('PUT', '/api/admin/site', settings));
/**
 * Takes the first match, since Playwright refuses to read a text when a selector fits several
 * elements. The caller adds the matcher and awaits it.
 */
const text = (page: Page, selector: string) => soon(() => page.locator(selector).first().textContent());

describe('two windows', () => {
  const CONFLICT = 'Changed somewhere else. Reloaded the latest data.';

  test('add menus, and both stay', async () => {
    // Both windows are loaded before either changes anything. The second therefore still has the
    // old state when it saves, which is what brings up the conflict notice.
    const [one, two] = await Promise.all([admin.open('#menus'), admin.open('#menus')]);
    const add = async (page: Page, genre: string, name = '') => {
      await page.selectOption('#m-main', genre);
      await page.fill('#m-label', name);
      await page.click('#m-submit');
    };
    const names = (page: Page) => soon(() => page.locator('#card-menus li b').allTextContents());
    // The name is typed before the genre is chosen. Once the count has appeared, the form has
    // reacted to the choice, and the typed name must still be there.
    await one.fill('#m-label', 'Loud');
    await one.selectOption('#m-main', 'rock');
    await text(one, '#m-count').toBe('1 song');
    expect(await one.inputValue('#m-label')).toBe('Loud');
    await one.click('#m-submit');
    await names(one).toEqual(['Loud']);
    // The form is ready for the next one, also for somebody without a mouse.
    expect(await one.locator('#m-label').inputValue()).toBe('');
    // After the save the form is empty and the focus is on its button, so the keyboard needn't
    // start again from the top of the page.
    expect(await one.locator('#m-submit:focus').count()).toBe(1);

    // No name is given here, and the menu is called after its genre, "Jazz". Window two learns of
    // "Loud" through the conflict and adds its own behind it.
    await add(two, 'jazz');
    await names(two).toEqual(['Loud', 'Jazz']);
    await noticesOf(two).toEqual([CONFLICT, 'Menu saved. Visitors see it within 30 seconds.']);
    // Counting starts after the earlier saves. The second jazz menu is refused by the page itself,
    // so the count has to stay at 0.
    let asked = 0;
    two.on('request', () => asked++);
    await add(two, 'jazz', 'Again');
    await text(two, '#m-msg').toBe('A menu for this genre already exists.');
    expect(asked).toBe(0);

    await two.click('[data-act=menu-edit] >> nth=0');
    // The form must hold the old name before the new one is typed, otherwise filling it for the
    // edit could overwrite "Louder".
    await soon(() => two.inputValue('#m-label')).toBe('Loud');
    await two.fill('#m-label', 'Louder');
    await two.click('#m-submit');
    await names(two).toEqual(['Louder', 'Jazz']);
    await two.click('[data-act=menu-down] >> nth=0');
    await names(two).toEqual(['Jazz', 'Louder']);
  });

  test('change the skin', async () => {
    // Window one doesn't know that two has already applied a skin. It reports the conflict and
    // applies its own all the same, without a second press.
    const [one, two] = await Promise.all([admin.open('#skins'), admin.open('#skins')]);
    await two.click('[data-act=skin-use]');
    await notice(two, 'Skin applied. Visitors see it within 30 seconds.');
    await one.click('[data-act=skin-use]');
    await noticesOf(one).toEqual([CONFLICT, 'Skin applied. Visitors see it within 30 seconds.']);
    await one.click('[data-act=skin-revert]');
    await notice(one, 'Your site wears "Light" again.');
  });

  test('add links and names that go out as whole lists', async () => {
    // All tests of this file share one site, so the lists are emptied first and the expected ones
    // don't depend on what ran before.
    await put({ socials: [], artists: [] });
    const [one, two] = await Promise.all([admin.open('#site'), admin.open('#site')]);
    // The next field is pressed at once, though leaving this one saves it and draws all of them anew.
    const link = async (page: Page, network: string, address: string) => {
      // The click leaves the former field, which saves it and redraws the card. The text is
      // inserted wherever the focus is, so it ends up in the right field only if the redraw keeps
      // the focus.
      await page.click(`#snsb-${network}`);
      await page.keyboard.insertText(address);
    };
    await link(one, 'youtube', 'https://youtube.com/@mia');
    await link(one, 'x', ' https://X.com/mia ');
    // The last field has no following click to leave it, so Tab sets off its change.
    await one.keyboard.press('Tab');
    await notice(one, 'Links saved. Visitors see them within 30 seconds.');
    // Both links of window one have to be stored before window two saves. Its own list is then out
    // of date, and sending that list as it is would drop them.
    await soon(async () => (await site()).socials.length).toBe(2);
    await link(two, 'tiktok', 'https://www.tiktok.com/@mia');
    await two.keyboard.press('Tab');
    // TikTok was saved last but comes second, so the order of these networks isn't the order of
    // saving.
    await soon(async () =>
      (await site()).socials.map(({ key, url }: { key: string; url: string }) => `${key} ${url}`),
    ).toEqual(['youtube https://youtube.com/@mia', 'tiktok https://www.tiktok.com/@mia', 'x https://x.com/mia']);
    // Window two never had this link typed into it. It shows it because it took over the site's
    // list along with its own change.
    await soon(() => two.inputValue('#snsb-x')).toBe('https://x.com/mia');

    for (const [page, name] of [[one, 'Low Tide'] as const, [two, 'High Tide'] as const]) {
      await page.fill('#ar-name', name);
      await page.press('#ar-name', 'Enter');
      // Each name is awaited in the stored list before the other window adds one. The second save
      // thus meets a list that its window hasn't seen.
      await soon(async () => (await site()).artists).toContain(name);
      await soon(() => page.inputValue('#ar-name')).toBe('');
    }
    expect((await site()).artists).toEqual(['Low Tide', 'High Tide']);
  });

  test('save the site info, each its own field', async () => {
    const [one, two] = await Promise.all([admin.open('#site'), admin.open('#site')]);
    // Window two was opened before this description was saved and doesn't touch the field. Its
    // later save of name and country must leave the description as it is.
    await one.fill('#si-desc', 'Songs from the coast');
    await one.click('#site-form .btn');
    await notice(one, 'Saved.');
    await two.selectOption('#si-country', 'PT');
    await two.fill('#si-name', 'Mia at Sea');
    await two.click('#site-form .btn');
    await soon(site).toMatchObject({ name: 'Mia at Sea', description: 'Songs from the coast', country: 'PT' });
  });
});

test('an own skin: the guide’s example is uploaded, worn and deleted', async () => {
  // The upload is the first `html` block of the README, so an edit there changes this test too.
  // The block has to go on setting `--tvr-ground: #f2ebdd`, which is looked for below.
  const guide = readFileSync(new URL('../../../../README.md', import.meta.url), 'utf8');
  const [, example] = /```html\n([\s\S]*?)```/.exec(guide)!;
  const page = await admin.open('#skins');
  // Playwright dismisses dialogs when nobody listens, and a question asked before an action would
  // then be answered with no.
  page.on('dialog', (dialog) => dialog.accept());
  await page.fill('#s-name', 'paper');
  await page.setInputFiles('#s-file', { name: 'x.html', mimeType: 'text/html', buffer: Buffer.from(example!) });
  await page.click('#s-submit');
  await page.click('[data-act=skin-use][data-name=paper]');
  await text(page, 'li.on b').toBe('paper');
  // A fresh client fetches the start page as a visitor does. The skin's colour in it shows that
  // the site wears the skin and not just that the admin page says so.
  await soon(async () => (await admin.site.client().get('/')).text).toContain('--tvr-ground: #f2ebdd');
  await page.click('[data-act=skin-del]');
  // Deleting the skin that is worn puts the site back to "Light", and the two other skins remain
  // in the list.
  await text(page, 'li.on b').toBe('Light');
  expect(await page.locator('#card-skins li').count()).toBe(2);
});

test('switches pressed one right after the other are all saved', async () => {
  const page = await admin.open('#site');
  // Both clicks happen within one call in the page, so the second comes before the site can have
  // answered the first. Two separate Playwright clicks would leave time for an answer in between.
  await page.evaluate(() => {
    for (const id of ['likes', 'seo']) document.querySelector<HTMLElement>(`[data-switch=${id}]`)!.click();
  });
  await noticesOf(page).toEqual(['The like button is now hidden.', 'Search sites are asked not to show your site.']);
  // The stored flags say what is off: switching the like button and the listing off turns both to
  // true.
  expect(await site()).toMatchObject({ likes_off: true, search_off: true });
  await text(page, '#gsc-guide .err').toContain('Search is off for your site.');

  // The whole tag is pasted, as the guide asks, but the code in its `content` is what gets stored.
  await page.fill('#gsv-in', '<meta name="google-site-verification" content="abcdef-123456_XYZ">');
  await page.press('#gsv-in', 'Enter');
  await text(page, '#gsv-msg').toBe('✓ Saved. Now press [Verify] in Search Console.');
  expect((await site()).gsv).toBe('abcdef-123456_XYZ');
});

test('links: a wrong address stays in its row, and the saved one counts', async () => {
  await put({
    socials: [
      { key: 'soundcloud', url: 'https://soundcloud.com/mia' },
      { key: 'bandcamp', url: 'https://mia.bandcamp.com/' },
    ],
  });
  const page = await admin.open('#site');
  const keys = () => soon(async () => (await site()).socials.map(({ key }: { key: string }) => key));
  // The saved address begins with `https`, and this one with `http` is refused. The row shows the
  // error while the site keeps the saved address.
  await page.fill('#snsm-bandcamp', 'http://mia.bandcamp.com/');
  await page.press('#snsm-bandcamp', 'Tab');
  await text(page, '#snsm-bandcamp-e').toBe('Bandcamp: enter your Bandcamp address, such as https://bandcamp.com/…');
  // Moving another row while the faulty one is open sends the saved links, not the typed text. The
  // checks below find the old address on the site and the typed one still in the field.
  await page.click('[data-act=sns-down][data-name=soundcloud]');
  await keys().toEqual(['bandcamp', 'soundcloud']);
  expect((await site()).socials[0].url).toBe('https://mia.bandcamp.com/');
  expect(await page.inputValue('#snsm-bandcamp')).toBe('http://mia.bandcamp.com/');

  await page.click('[data-act=sns-add]');
  // A new row is named `new` and a number, hence the search by the beginning of the name. The
  // network is chosen first because the address field is disabled until then.
  await page.locator('[data-sns-key^=new]').selectOption('spotify');
  await page.locator('[data-sns-more^=new]').fill('https://open.spotify.com/artist/1');
  await page.keyboard.press('Tab');
  await keys().toEqual(['bandcamp', 'soundcloud', 'spotify']);
  await page.click('[data-act=sns-del][data-name=soundcloud]');
  await keys().toEqual(['bandcamp', 'spotify']);

  // Emptying the address deletes the saved link. The row stays as a new one with Spotify still
  // chosen, ready for another address.
  await page.fill('#snsm-spotify', '');
  await page.keyboard.press('Tab');
  await keys().toEqual(['bandcamp']);
  expect(await page.locator('[data-sns-key^=new]').inputValue()).toBe('spotify');
});

describe('pictures', () => {
  const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
  afterAll(() => rmSync(folder, { recursive: true }));

  /** `size` makes the file longer than its content. */
  const choose = async (page: Page, which: string, name: string, content: Uint8Array, size = content.length) => {
    const file = join(folder, name);
    writeFileSync(file, content);
    // Lengthening a file this way fills it with zero bytes. With the default size nothing changes.
    truncateSync(file, size);
    // Waiting begins before the click, since the event could otherwise pass before anybody
    // listens.
    const chooser = page.waitForEvent('filechooser');
    await page.click(`[data-act=site-img][data-kind=${which}]`);
    await (await chooser).setFiles(file);
  };
  const plain = (width: number, height: number, background: sharp.Color) =>
    sharp({ create: { width, height, channels: 4, background } });

  test('a banner from a wide photo', async () => {
    const page = await admin.open('#site');
    await choose(page, 'banner', 'wide.jpg', await plain(2000, 500, '#336699').jpeg().toBuffer());
    await page.click('#imged-save');
    await soon(() => page.locator('#img-editor').count()).toBe(0);
    // The photo of 2000 by 500 is scaled by 0.8 to 1600 by 400, so its shape of 4 to 1 is kept and
    // nothing is cut off.
    expect((await site()).banner).toMatchObject({ w: 1600, h: 400 });
    const stored = await admin.site.client().get('/b');
    expect(stored.bytes.length).toBeLessThan(300 * 1024);
    expect(await sharp(stored.bytes).metadata()).toMatchObject({ format: 'webp', width: 1600, height: 400 });
  });

  test('a transparent portrait lies on white, and the circle shows what is stored', async () => {
    const page = await admin.open('#site', { phone: true });
    // Red on the left, nothing on the right.
    const red = await plain(200, 400, '#ff0000').png().toBuffer();
    const half = await plain(400, 400, { r: 0, g: 0, b: 0, alpha: 0 })
      .composite([{ input: red, left: 0, top: 0 }])
      .png()
      .toBuffer();
    await choose(page, 'profile', 'half.png', half);
    await page.focus('#crop-stage');
    // Pressed against its edge a photo at rest doesn't move; zoomed in it does.
    await page.keyboard.press('Shift+ArrowRight');
    await page.click('#crop-in');
    // A quarter turn brings the red left half to the top and the empty right half to the bottom.
    // The pixels read below are therefore taken from above and below the middle.
    await page.click('#crop-rotate');
    await page.click('#imged-save');
    await soon(() => page.locator('#img-editor').count()).toBe(0);
    const { data, info } = await sharp((await admin.site.client().get('/p')).bytes)
      .removeAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true });
    // Without alpha each pixel takes three bytes, row after row. For x 400 and y 100 in a width of
    // 800 they begin at (100 × 800 + 400) × 3 = 241200.
    const at = (x: number, y: number) => [...data.subarray((y * info.width + x) * 3, (y * info.width + x) * 3 + 3)];
    expect([info.width, info.height]).toEqual([800, 800]);
    // Lossy compression shifts colours a little, so they are compared in steps of 16: 248 to 255
    // give 16, and 0 to 7 give 0.
    expect(at(400, 100).map((value) => Math.round(value / 16))).toEqual([16, 0, 0]);
    expect(at(400, 700).map((value) => Math.round(value / 16))).toEqual([16, 16, 16]);
    // Half red and half white average to this colour: green and blue are 255 in one half and 0 in
    // the other, which makes 127.5, rounded to 128, or 80 in hex.
    expect((await site()).profile_color).toBe('#ff8080');
    const small = await sharp((await admin.site.client().get('/p?s=s')).bytes).metadata();
    expect([small.width, small.height]).toEqual([400, 400]);
  });

  test('what is no picture, or too large, is refused before anything is sent', async () => {
    const page = await admin.open('#site');
    // The limit is 10485760 bytes. One byte more is refused, while exactly this size opens the
    // editor at the end of the test.
    const most = 10 * 1024 * 1024;
    const picture = await plain(1600, 400, '#336699').png().toBuffer();
    await choose(page, 'banner', 'large.png', picture, most + 1);
    await notice(page, 'Choose an image of 10 MB or less.');
    // The name ends in `.png`, but the content is plain text. A refusal here means that the ending
    // alone isn't believed.
    await choose(page, 'banner', 'words.png', Buffer.from('No picture.'));
    await notice(page, 'Choose an image file (JPG, PNG, WebP, GIF).');
    await choose(page, 'banner', 'most.png', picture, most);
    await page.locator('#imged-save').waitFor();
  });
});

test('the address of the service: checked while typing, asked for once', async () => {
  const page = await admin.open('#domain');
  await text(page, '#card-handle p').toBe("You'll get your address after your site joins Tavrin.");
  expectOk(await admin.artist.ask('POST', '/api/admin/handle', { handle: 'mia' }));
  // This address belongs to somebody else, so the field has one that is taken to ask about, beside
  // the free one.
  admin.service.addMember({ email: 'ann@example.com', handle: 'my-song' });
  await page.reload();
  const asked: string[] = [];
  page.on('request', (request) => request.url().includes('?h=') && asked.push(new URL(request.url()).search));
  const field = page.locator('#hd-input');
  // However slow this machine is, the letters follow one another quickly.
  await field.evaluate((input: HTMLInputElement) => {
    // Five input events arrive within one call, without a pause. One question is expected for
    // them, with the last value, `my-band`.
    for (const typed of ['m', 'my', 'my-', 'my-ba', 'my-band']) {
      input.value = typed;
      input.dispatchEvent(new InputEvent('input', { bubbles: true }));
    }
  });
  await text(page, '#hd-msg').toBe('my-band.tavrin.com is free to use.');
  expect(asked).toEqual(['?h=my-band']);
  await field.fill('my-song');
  await text(page, '#hd-msg').toBe('Someone already uses this address. Please pick another.');
  // Capitals are typed, and the address comes out in small letters.
  await field.fill('MY-BAND');
  page.on('dialog', (dialog) => dialog.accept());
  await page.click('#hd-submit');
  await text(page, '#hd-msg').toBe('Done! Your address is now my-band.tavrin.com.');
  await text(page, '.bigurl').toBe('my-band.tavrin.com');
  // The address can be changed once, so the field is locked after the change.
  await soon(() => field.isDisabled()).toBe(true);
});

test('an own domain is taken over when it leads here', async () => {
  const page = await admin.open('#domain');
  const connect = async (domain: string) => {
    await page.fill('#dm-input', domain);
    await page.click('#dm-submit');
  };
  // With this answer the service's own address behaves like a domain at which some other site
  // lives. Calling `back` ends that before the real domain is tried.
  const back = admin.service.answer('/.well-known/tavrin/verify', { json: { proof: '0'.repeat(64) } });
  await connect(admin.service.url);
  await text(page, '#domain-form [data-error]').toContain('opens a different site.');
  back();
  // The attribute is an empty string when present and null when absent, so this says that the
  // guide is open after the failed attempt.
  expect(await page.locator('#card-domain .guide').getAttribute('open')).not.toBeNull();
  await connect(`http://${ownDomain}`);
  await text(page, '#dm-msg').toBe(`Connected. Tavrin now uses ${ownDomain} too.`);
  await text(page, '#card-domain .msg.ok').toBe(`✓ Connected: ${ownDomain}`);
});

test('extra fields are drawn from their definitions, and a cleared one is forgotten', async () => {
  const label = (en: string) => ({ en });
  const options = ['sea', 'city', 'road'].map((key) => ({ key, label: label(key) }));
  // The last field has a type that the site doesn't know. It must not break the others: they are
  // drawn as usual, and in its place stands a hint to update.
  admin.service.documents.fields = {
    schema: 'fields-1',
    version: 3,
    updated_at: '2026-01-01T00:00:00Z',
    fields: [
      { key: 'places', scope: 'site', type: 'multiselect', label: label('Places'), max_select: 2, options },
      { key: 'since', scope: 'site', type: 'number', label: label('Since'), integer: true, min: 1900, max: 2100 },
      { key: 'live', scope: 'site', type: 'bool', label: label('Plays live') },
      { key: 'scent', scope: 'site', type: 'smell', label: label('Scent') },
    ],
  };
  await admin.site.later(60_000);
  const page = await admin.open('#site');
  await page.click('[data-act=fields-update]');
  await text(page, '#fields-msg').toBe('Updated to version 3.');
  await text(page, '.ext > p:last-child').toBe('ⓘ Scent: update your site to use this field.');
  await page.check('[value=sea]');
  await page.check('[value=road]');
  // `max_select` is 2, so with two places ticked the third can't be chosen any more.
  await soon(() => page.locator('[value=city]').isDisabled()).toBe(true);
  await page.fill('#se-x-since', '2019');
  await page.selectOption('#se-x-live', '0');
  await page.click('#site-form .btn');
  await notice(page, 'Saved.');
  // The values are stored by type: the typed "2019" as a number, and the option "0" as false
  // rather than as no answer.
  expect((await site()).ext).toEqual({ places: ['sea', 'road'], since: 2019, live: false });
  // An emptied number disappears from the stored fields instead of staying as null or 0, and the
  // others remain.
  await page.fill('#se-x-since', '');
  await page.click('#site-form .btn');
  await soon(async () => (await site()).ext).toEqual({ places: ['sea', 'road'], live: false });
});

test('the account: what can be checked here isn’t sent, and the artist stays in', async () => {
  const page = await admin.open('#site');
  const asked: string[] = [];
  page.on('request', (request) => request.method() === 'POST' && asked.push(request.url()));
  const change = async (password: string, again: string) => {
    await page.fill('#ac-pw', password);
    await page.fill('#ac-pw2', again);
    await page.fill('#ac-cur', 'abc123');
    await page.click('#account-form .btn');
  };
  // Five characters are one too few. The next pair is long enough but differs, and the empty pair
  // leaves nothing to change, so no POST may have gone out by then.
  await change('12345', '12345');
  await text(page, '#ac-msg').toBe('The password must be at least 6 characters.');
  await change('123456', '123457');
  await text(page, '#ac-msg').toBe('The two passwords are different.');
  await change('', '');
  expect(asked).toEqual([]);
  await page.fill('#ac-email', 'new@example.com');
  await change('abc123', 'abc123');
  await text(page, '#acct-email').toBe('new@example.com');
  // The current password doesn't stay in the form after the save. The reload that follows shows
  // that this window is still logged in.
  expect(await page.inputValue('#ac-cur')).toBe('');
  await page.reload();
  await text(page, '#acct-email').toBe('new@example.com');
  // All other sessions ended with the old password.
  expectOk(await admin.artist.ask('POST', '/api/auth/login', { email: 'new@example.com', password: 'abc123' }));
});

test('usage: past the free amount storage costs, and requests come to their end', async () => {
  const [used] = admin.cloudflare.accounts;
  // Cloudflare gives 10 GB of R2 storage for free. Of these 20 GB, 10 are paid at $0.015 each,
  // which makes the $0.15 expected below.
  used!.r2StorageAdaptiveGroups = [{ bucketName: 'site', payloadSize: 20e9, metadataSize: 0 }];
  // The free plan of Workers allows 100,000 requests a day, so 95,000 are 95%.
  used!.workersInvocationsAdaptive = [{ requests: 95_000 }];
  const page = await admin.open('#token');
  // The address of an older link opens the card of the key.
  await soon(() => page.evaluate(() => location.hash)).toBe('#site');
  await page.click('[data-act=tok-change]');
  await page.fill('#tk-in', 'cf_token_of_mia_9876543210');
  await page.click('#token-form .btn');
  await text(page, '#card-token .msg.ok').toContain('Key saved:');
  await page.click('#tabs [href="#usage"]');
  await text(page, '.use.open .r').toBe('Past free · about $0.15 / month');
  await text(page, '.use.danger .r').toBe('95%');
  await text(page, '#card-usage .note b').toBe("You've used 95% of the free amount.");
});

test('everything can be read and has a name, also on a phone', async () => {
  const page = await admin.open('#site', { phone: true });
  for (const tab of ['site', 'menus', 'skins', 'domain', 'usage']) {
    await page.evaluate((id) => {
      location.hash = id;
    }, tab);
    // The panel has to show the new tab before anything is measured, or the former tab would be
    // judged under this one's name.
    await page.locator(`#panel[data-tab=${tab}]`).waitFor();
    // A document wider than the phone's 390 pixels would scroll sideways. The tab is passed along
    // so that a failure says where it happened.
    expect(await page.evaluate(() => document.documentElement.scrollWidth), tab).toBe(390);
    expect(await faultsOf(page), tab).toEqual([]);
  }
});
