// From the new site to the admin screen, as the artist sees it.
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { account, type Cloudflare, startCloudflare } from '../../../../../local/cloudflare/index.ts';
import { adminPass } from '../../../../../local/service/tokens.ts';
import { type Site, startSite } from '../../../../../local/site/index.ts';
import { leaveTab } from '../../../../../local/tabs.ts';
import english from '../lang/en.json';
import adminEnglish from '../lang-admin/en.json';
import { soon } from '../testing/testsite.ts';
import type {} from './exports.ts';
import { type AdminSite, openAdminSite } from './testing/adminsite.ts';
import { faultsOf } from './testing/looks.ts';

const MAIN = 'a'.repeat(32);
const TEST = 'b'.repeat(32);
const TOKENS = {
  token_that_sees_two_accounts: { accounts: [MAIN, TEST] },
  token_that_cannot_list_any: { accounts: [MAIN], lists: false },
};
const texts: Record<string, string> = { ...english, ...adminEnglish };

let admin: AdminSite;
let cloudflare: Cloudflare;
let fresh: Site;

beforeAll(async () => {
  const accounts = [account({ id: MAIN, name: 'Main' }), account({ id: TEST, name: 'Test' })];
  [admin, cloudflare] = await Promise.all([openAdminSite(), startCloudflare({ accounts, tokens: TOKENS })]);
  fresh = await startSite({ env: { TVR_CF_API_BASE: cloudflare.api, TVR_API_BASE: admin.service.api } });
});

afterEach(() => admin.rest());
afterAll(() => Promise.all([admin.close(), fresh.stop(), cloudflare.close()]));

test('a new site is set up at its front door, and opens without a login', async () => {
  const page = await admin.open('', { loggedOut: true, at: fresh.url });
  const says = (id: string) => soon(() => page.locator(`#${id}`).textContent());
  const send = () => page.click('#su-submit');
  await page.locator('#setup').waitFor();
  expect(await faultsOf(page)).toEqual([]);
  await send();
  await says('su-msg').toBe('Enter a valid email address.');
  await page.fill('#su-email', 'ann@example.com');
  await page.fill('#su-pw', '12345');
  await send();
  await says('su-msg').toBe('The password must be at least 6 characters.');
  await page.fill('#su-pw', '123456');
  await page.fill('#su-pw2', '123457');
  await send();
  await says('su-msg').toBe('The two passwords are different.');
  await page.fill('#su-pw2', '123456');
  await send();
  await says('su-msg').toBe('Enter the Cloudflare usage token.');

  await page.fill('#su-token', 'token_that_cannot_list_any');
  await says('su-token-state').toBe(`✗ ${texts['err.cf.no_account']}`);
  await page.fill('#su-accid', MAIN.slice(1));
  await says('su-token-state').toBe('The Account ID is 32 characters (0–9, a–f).');
  await page.fill('#su-accid', MAIN.toUpperCase());
  await says('su-token-state').toMatch(/^✓/);

  await page.fill('#su-accid', '');
  await page.fill('#su-token', 'token_that_sees_two_accounts');
  await says('su-token-state').toBe('This token can see several accounts. Choose the one this site is in.');
  expect(await page.locator('#su-acc option').allTextContents()).toEqual(['— choose —', 'Main', 'Test']);
  await page.selectOption('#su-acc', { label: 'Main' });
  await says('su-token-state').toBe('✓ Token OK (account: Main)');

  await send();
  await says('su-msg').toBe(texts['err.setup.age']!);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('su-age');
  await page.keyboard.press('Space');
  await send();
  await page.waitForURL(`${fresh.url}/admin/`);
  await soon(() => page.locator('#acct-email').textContent()).toBe('ann@example.com');
  expect(await page.locator('#terms-note').isVisible()).toBe(false);
  await page.goto(fresh.url);
  expect(await page.locator('#tvr-content').count()).toBe(1);
});

test('wrong passwords are counted, and the text stays whole', async () => {
  const page = await admin.open('', { loggedOut: true });
  expect(await faultsOf(page)).toEqual([]);
  await page.fill('#login-email', 'mia@example.com');
  await page.keyboard.press('Tab');
  await page.keyboard.type('wrong1');
  await page.keyboard.press('Enter');
  const message = soon(() => page.locator('#login-msg').textContent());
  await message.toBe('Wrong email or password. (4 tries left before a 15-minute lock)');
  expect(await page.inputValue('#login-pw')).toBe('wrong1');
  // The next try takes its place.
  await page.keyboard.type('wrong2');
  expect(await page.inputValue('#login-pw')).toBe('wrong2');
  for (let left = 3; left >= 0; left--) {
    await page.click('#login-submit');
    await soon(() => page.locator('#login-msg').textContent()).toMatch(
      left > 0 ? `(${left} tries left` : 'Too many wrong tries. Try again in 15 minutes.',
    );
  }
});

test('a pass in the address opens the screen once and is gone at once', async () => {
  const pass = adminPass(admin.service.sites[0]!, false);
  const page = await admin.open(`#pass=${pass}`, { loggedOut: true });
  await page.locator('#app').waitFor();
  expect(page.url()).not.toContain('pass');
  const other = await admin.open(`#pass=${pass}`, { loggedOut: true });
  await soon(() => other.locator('#login-msg').textContent()).toBe(texts['err.auth.pass_used']!);
  expect(await other.locator('#login-form').isVisible()).toBe(true);
});

// Whatever these routes can refuse, as their sources have it.
const SOURCES = ['admin/auth', 'admin/password', 'admin/account', 'admin/guard', 'service/signed', 'common/json'];
const codesIn = (files: string[]) =>
  files.flatMap((name) => {
    const source = readFileSync(new URL(`../../../src/${name}.ts`, import.meta.url), 'utf8');
    return [...source.matchAll(/'(err\.[a-z_.]+)'/g)].map(([, code]) => code!);
  });
const CODES = [...new Set(codesIn(SOURCES)), 'err.server'];
const PARAMS = { min: 6, minutes: 15, left: 3, field: 'email', message: 'no' };

test('every refusal has its text where the artist looks', async () => {
  expect(CODES).toContain('err.auth.locked');
  const [login, setUp, account] = await Promise.all([
    admin.open('', { loggedOut: true }),
    admin.open('', { loggedOut: true, prepare: (page) => answer(page, 'auth/status', {}) }),
    admin.open('#site'),
  ]);
  await login.fill('#login-email', 'mia@example.com');
  await login.fill('#login-pw', 'abc123');
  await setUp.fill('#su-email', 'mia@example.com');
  for (const id of ['su-pw', 'su-pw2']) await setUp.fill(`#${id}`, 'abc123');
  await setUp.check('#su-age');
  await answer(setUp, 'setup/token-check', { account: { id: MAIN, name: 'Main' } });
  await setUp.fill('#su-token', 'token_token_token_token');
  await soon(() => setUp.locator('#su-token-state').textContent()).toMatch(/^✓/);

  await account.fill('#ac-email', 'new@example.com');
  await account.fill('#ac-cur', 'abc123');

  const codes = [...CODES, ...codesIn(['admin/usage']).filter((code) => code.startsWith('err.cf.'))];
  const right = codes.map((code) => texts[code]?.replace(/\{(\w+)\}/g, (_, name: 'min') => String(PARAMS[name])));
  for (const [page, form, line] of [
    [login, 'login-form', 'login-msg'],
    [setUp, 'setup-form', 'su-msg'],
    [account, 'account-form', 'ac-msg'],
  ] as const) {
    const shown = await page.evaluate(sendRefused, [form, line, codes, PARAMS] as const);
    // The login adds how many tries are left.
    expect(shown.map((text) => text.replace(/ \(3 tries left.*/, '').trim())).toEqual(right);
  }
  await answer(setUp, 'setup/token-check', { ok: false, error: { code: 'err.cf.token_invalid' } }, 400);
  await setUp.fill('#su-token', 'another_token_another_token');
  await soon(() => setUp.locator('#su-token-state').textContent()).toBe(`✗ ${texts['err.cf.token_invalid']}`);
});

test('nobody is said to be logged out before the site has answered', async () => {
  const page = await admin.open('', { prepare: (one) => one.route('**/api/auth/status', (route) => route.abort()) });
  await soon(() => page.locator('#trouble').innerText()).toContain(texts['err.network']);
  expect(await page.locator('#login').isVisible()).toBe(false);
  await page.unroute('**/api/auth/status');
  await page.click('#trouble-again');
  await page.locator('#app').waitFor();

  await answer(page, 'auth/status', { ok: false, error: { code: 'err.site.closed' } }, 410);
  await page.reload();
  await soon(() => page.locator('#trouble').innerText()).toBe(texts['err.site.closed']!);
});

test('what fails after a login is said in place of the loading line', async () => {
  const page = await admin.open('', { prepare: (one) => answer(one, 'admin/state', {}, 500) });
  await soon(() => page.locator('#panel').innerText()).toContain(texts['err.server']);
  await page.unroute('**/api/admin/state');
  await page.click('#panel button');
  await soon(() => page.locator('#acct-email').textContent()).toBe('mia@example.com');
});

test('a service that is silent holds nobody up', async () => {
  const answers = admin.service.answer('/api/v1/genres.json', { hang: true });
  const page = await admin.open('', { prepare: (one) => one.addInitScript(waitShorter) });
  expect(await page.evaluate(() => TVR.admin.gName(TVR.admin.S.mains[0]!))).toBe('Pop');
  await page.locator('#genre-note').waitFor();
  answers();
  await leaveTab(page);
});

/** What the page asks for is given up in a quarter of the time, which is still longer than the screen waits for it. */
function waitShorter(): void {
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  AbortSignal.timeout = (ms) => timeout(ms / 4);
}

/** Sends the form once for each code that the site refuses it with, and gives what its line says then. */
async function sendRefused([form, line, codes, params]: readonly [string, string, readonly string[], object]) {
  const shown: string[] = [];
  const { fetch } = window;
  for (const code of codes) {
    window.fetch = async () => Response.json({ ok: false, error: { code, params } }, { status: 400 });
    (document.getElementById(form) as HTMLFormElement).requestSubmit();
    while (document.getElementById(form)!.ariaBusy) await new Promise((resolve) => setTimeout(resolve));
    shown.push(document.getElementById(line)!.textContent ?? '');
  }
  window.fetch = fetch;
  return shown;
}

async function answer(page: Page, route: string, json: object, status = 200): Promise<void> {
  await page.unroute(`**/api/${route}`);
  await page.route(`**/api/${route}`, (one) => one.fulfill({ status, json }));
}
