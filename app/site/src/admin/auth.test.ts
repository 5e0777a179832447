/*
 * Runs the built site against a local service and a local Cloudflare, and checks setup, login,
 * sessions, passes, signed commands and account changes through HTTP requests. The servers start
 * once and the tests share one bucket, so their order matters. Refused setups come first, while
 * the bucket is still empty; the next test makes the account and registers the site, which the
 * later ones rely on. The last two tests replace the password and the session key, so tests that
 * use the first login must stand before them. Wrong logins are counted by network address, which
 * is why tests that guess take addresses of their own.
 */
import { createHmac } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { account, type Cloudflare, startCloudflare } from '../../../../local/cloudflare/index.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';

const TOKEN = 'cf_token_of_mia_0123456789';
const TWO_ACCOUNTS = 'cf_token_of_two_0123456789';
/**
 * The blanks and capitals in the address are deliberate: the site answers with it trimmed but with
 * its capitals, and later accepts it in capitals alone. The password has exactly the six
 * characters that are the minimum.
 */
const MIA = { email: ' Mia@Example.com ', password: 'abc123', cf_token: TOKEN };
/**
 * In seconds, 2592000, the same number the long-lived cookies carry as Max-Age.
 */
const MONTH = 30 * 24 * 3600;

/** The built site, with routes to what other parts of it call: signed commands, and the step to another site. */
const withMore = (site: string) => `
  import site from ${JSON.stringify(site)};
  import { hopCookies, hopToken } from './hop.ts';
  import { errorResponse, json } from '../common/answers.ts';
  import { tvrSigned } from '../service/signed.ts';
  const more = {
    '/command': (request, env) => tvrSigned(request, env, 'langs'),
    '/hop': (request, env) => hopToken(request, env, 'two'),
    '/land': async (request, env) => hopCookies(env, 'two', await request.text()),
  };
  export default {
    ...site,
    fetch(request, env, ctx) {
      const route = more[new URL(request.url).pathname];
      return route ? route(request, env).then(json, errorResponse) : site.fetch(request, env, ctx);
    },
  };`;

let folder: string;
let service: Service;
let cloudflare: Cloudflare;
let site: Site;

beforeAll(async () => {
  // The second id is 32 hex digits in lower case; the account test later names it in capitals.
  const accounts = [account(), account({ id: 'ab'.repeat(16), name: 'Second' })];
  // Says which accounts a token reaches. The one that reaches two forces the caller to choose,
  // which the setup and account tests use.
  const tokens = {
    [TOKEN]: { accounts: [accounts[0]!.id] },
    [TWO_ACCOUNTS]: { accounts: accounts.map((one) => one.id) },
  };
  // Both must be up before the site starts, because their addresses go into its environment.
  [service, cloudflare] = await Promise.all([startService(), startCloudflare({ accounts, tokens })]);
  folder = await mkdtemp(join(tmpdir(), 'site-'));
  // The entry module exists only as text, so esbuild needs this folder to find './hop.ts' and its
  // other relative imports.
  const resolveDir = fileURLToPath(new URL('.', import.meta.url));
  // With || an empty TVR_DIST falls back to the dist folder too, which ?? would not do.
  const dist = process.env['TVR_DIST'] || join(resolveDir, '../../../../dist');
  // Bundles the built worker and the extra routes into one worker.js, in the temporary folder the
  // site is started from.
  await build({
    stdin: { contents: withMore(join(dist, 'site/worker.js')), resolveDir },
    outfile: join(folder, 'worker.js'),
    bundle: true,
    format: 'esm',
    platform: 'neutral',
  });
  site = await startSite({ build: folder, env: { TVR_API_BASE: service.api, TVR_CF_API_BASE: cloudflare.api } });
});
afterAll(async () => {
  // If beforeAll failed half way, some of these were never assigned; the ?. lets the others still
  // be closed.
  await Promise.all([site?.stop(), service?.close(), cloudflare?.close()]);
  await rm(folder, { recursive: true, force: true });
});

/**
 * Whole seconds, the unit of the expiry times in sessions and tokens, whereas Date.now() gives
 * milliseconds.
 */
const now = () => Math.floor(Date.now() / 1000);
const hmac = (key: string, text: string) => createHmac('sha256', key).update(text).digest('hex');
/** An object as signed tokens carry it, and its signature for a purpose. */
const token = (said: object | string, key: string, prefix: string) => {
  // A string is signed as it stands, so that a test can send a correctly signed text that is not
  // JSON.
  const text = Buffer.from(typeof said === 'string' ? said : JSON.stringify(said)).toString('base64url');
  // The purpose goes into the signature but not into the text. The same content signed for 'close'
  // therefore fails where 'adminpass' is expected.
  return `${text}.${hmac(key, `${prefix}:${text}`)}`;
};
/**
 * Reads the bucket directly, past the site; gives undefined when nothing is stored under the key.
 */
const stored = async (key: string) => (await site.bucket.get(key))?.json<Record<string, string>>();
/**
 * A client with a fixed address, for tests in which failed logins are counted.
 */
const from = (ip: string, headers = {}) => site.client({ ip, headers });
/**
 * The given fields replace the defaults, so a test names only what differs from a correct login.
 */
const login = (client: Client, fields: object = {}) =>
  client.ask('POST', '/api/auth/login', { email: MIA.email, password: MIA.password, ...fields });
const refused = (code: string, params?: object) => ({ ok: false, error: params ? { code, params } : { code } });

// Each case spoils the valid setup in one field. Three emoji have a length of 6 in JavaScript but
// are 3 characters, so the minimum has to count characters. A password of 201 letters is refused
// as an invalid field, not as a short one.
test.each<[what: string, fields: object, status: number, code: string, params?: object]>([
  ['a short password', { password: 'abc12' }, 400, 'err.setup.password_short', { min: 6 }],
  ['a password of emoji that are too few', { password: '🎵🎵🎵' }, 400, 'err.setup.password_short', { min: 6 }],
  ['an endless password', { password: 'a'.repeat(201) }, 400, 'err.request.invalid', { field: 'password' }],
  ['a password that is no text', { password: 123456 }, 400, 'err.setup.password_short', { min: 6 }],
  ['two passwords', { password2: 'abc124' }, 400, 'err.setup.password_mismatch'],
  ['an address without a domain', { email: 'mia@example' }, 400, 'err.setup.email_invalid'],
  ['an address with markup', { email: '<mia>@example.com' }, 400, 'err.setup.email_invalid'],
  ['no address', { email: { a: 1 } }, 400, 'err.setup.email_invalid'],
  ['a token that is none', { cf_token: 'short' }, 400, 'err.cf.token_format'],
  ['an unknown token', { cf_token: 'cf_token_of_nobody_012345' }, 400, 'err.cf.token_invalid'],
  ['a token for two accounts', { cf_token: TWO_ACCOUNTS }, 400, 'err.cf.choose_account'],
])('setup with %s is refused and leaves nothing behind', async (_what, fields, status, code, params) => {
  const answer = await site.client().ask('POST', '/api/setup', { ...MIA, ...fields });
  expect([answer.status, answer.json]).toEqual([status, refused(code, params)]);
  // Holds only while no account exists, so these cases have to run before the first successful
  // setup.
  expect((await site.bucket.list()).objects).toEqual([]);
});

test('the first run makes the account once, and the site joins the service', async () => {
  const visitor = site.client();
  const status = { ok: true, admin_exists: false, logged_in: false, legacy_token_required: false };
  expect((await visitor.get('/api/auth/status')).json).toEqual(status);
  expect((await login(visitor)).json).toEqual(refused('err.auth.no_admin'));
  expect((await visitor.get('/api/admin/state')).json).toEqual(refused('err.auth.no_admin'));
  // A request from a foreign origin is refused with 403 even before there is an account, and it
  // must not create one: the setups below still find the site free.
  const foreign = await visitor.ask('POST', '/api/setup', MIA, { origin: 'https://elsewhere.example' });
  expect([foreign.status, foreign.json]).toEqual([403, refused('err.auth.origin')]);

  // Two setups race for the same account. Either may win, so the answers are sorted by status: 201
  // comes before 409.
  const both = await Promise.all([1, 2].map(() => site.client().ask('POST', '/api/setup', MIA)));
  const [made, late] = both.sort((a, b) => a.status - b.status);
  expect([made!.status, made!.json]).toEqual([201, { ok: true, email: 'Mia@Example.com' }]);
  expect([late!.status, late!.json]).toEqual([409, refused('err.setup.done')]);
  // The session value is its expiry in seconds, a dot and 64 hex digits. It is HttpOnly; the
  // second cookie is not, so scripts in the page can read it, but it carries no signature.
  expect(made!.cookies).toEqual([
    expect.stringMatching(/^tvr_s=\d{10}\.[0-9a-f]{64}; Path=\/; HttpOnly; Secure; SameSite=Strict; Max-Age=2592000$/),
    'tvr_li=1; Path=/; Secure; SameSite=Lax; Max-Age=2592000',
  ]);

  // The calls to the service may still be under way when setup has answered; without this wait the
  // checks below could look too early.
  await service.until('POST /api/v1/ping');
  await service.gathered();
  // The rest has to be empty: two setups at once still lead to a single registration.
  const [registration, ...more] = service.calls('/api/v1/sites/auto');
  expect(more).toEqual([]);
  expect(registration).toMatchObject({ status: 200, json: { url: site.url, contact_email: 'Mia@Example.com' } });
  expect(service.calls('/api/v1/ping')).toHaveLength(1);
  expect(service.refused).toEqual([]);
  const catalog = await visitor.get('/.well-known/tavrin/catalog.json');
  expect(catalog.json.site.site_id).toBe(service.sites[0]!.id);

  const account = JSON.stringify(await stored('meta/admin.json'));
  // Searches the whole record as text, so the plain password would be found in any field.
  expect(account).not.toContain(MIA.password);
  expect((await visitor.ask('POST', '/api/setup', MIA)).json).toEqual(refused('err.setup.done'));
  expect((await visitor.ask('POST', '/api/setup/token-check', { token: TOKEN })).json).toEqual(
    refused('err.auth.required'),
  );
});

// The first four wrong tries count down from 4 to 1. The fifth is answered with the lock itself,
// never with "0 left".
test('five wrong passwords lock an address out, and only that one', async () => {
  const guesser = from('198.51.100.1');
  for (const left of [4, 3, 2, 1]) {
    const answer = await login(guesser, { password: 'abc124' });
    expect([answer.status, answer.json]).toEqual([401, refused('err.auth.wrong_login', { left })]);
  }
  const locked = refused('err.auth.locked', { minutes: 15 });
  // Here the password is right and the address wrong, which counts as a failure just the same.
  const fifth = await login(guesser, { email: 'max@example.com' });
  expect([fifth.status, fifth.json]).toEqual([429, locked]);
  // While the lock lasts even the correct login gets 429, so the answer does not tell whether a
  // guess was right.
  const right = await login(guesser);
  expect([right.status, right.json]).toEqual([429, locked]);

  // The lock belongs to the network address, not to the account. With this client header the
  // answer also holds the session as text, for use in a header instead of a cookie.
  const elsewhere = await login(from('198.51.100.2', { 'x-tvr-client': 'pc' }), { email: 'MIA@EXAMPLE.COM' });
  expect(elsewhere.status).toBe(200);
  expect(elsewhere.json).toEqual({ ok: true, email: 'Mia@Example.com', session: expect.any(String) });
  const session = { 'x-tvr-session': elsewhere.json.session };
  expect((await site.client().get('/api/admin/state', session)).status).toBe(200);
  // The header still holds a valid session, but a tvr_s cookie goes before it: with a bad cookie
  // the request is refused and the header does not help.
  const stale = await site.client().get('/api/admin/state', { ...session, cookie: 'x=1; tvr_s=1700000000.00' });
  expect([stale.status, stale.json]).toEqual([401, refused('err.auth.required')]);
});

test('of many guesses sent together no more than five are looked at', async () => {
  const guesses = Array.from({ length: 12 }, (_, i) => login(from('198.51.100.9'), { password: `guess${i}` }));
  const codes = (await Promise.all(guesses)).map(({ status }) => status).sort();
  // Four guesses get 401, the fifth brings the lock and its 429, and the other seven find the lock
  // in place. More than four 401 would mean that parallel requests read the same count before it
  // was raised.
  expect(codes).toEqual([...Array(4).fill(401), ...Array(8).fill(429)]);
  expect((await login(from('198.51.100.9'))).status).toBe(429);
});

test('a lock ends with its time, a success ends the counting', async () => {
  const client = from('198.51.100.3');
  await login(client, { password: 'wrong1' });
  // Earlier tests left locks under the same prefix. A record with an end time, like the one
  // written next, takes 46 bytes, so the limit of 15 passes over those and finds the short record
  // of this client.
  const [mark] = (await site.bucket.list({ prefix: 'meta/login_fail/' })).objects.filter(({ size }) => size < 15);
  // Puts the end of the lock one second into the past instead of waiting for it. The next wrong
  // guess must then start again at 4 left.
  await site.bucket.put(mark!.key, JSON.stringify({ fails: 0, until: new Date(Date.now() - 1000).toISOString() }));
  expect((await login(client, { password: 'wrong2' })).json.error.params).toEqual({ left: 4 });
  expect((await login(client)).json).toEqual({ ok: true, email: 'Mia@Example.com' });
  // Also 4, not 3: the successful login before it has wiped the earlier failure.
  expect((await login(client, { password: 'wrong3' })).json.error.params).toEqual({ left: 4 });
});

// The first two addresses share their first four groups, 2001:db8:0:0, though written differently,
// so the second guess leaves 3. The third has 1 as its fourth group, another network, and starts
// at 4.
test('of IPv6 the network is counted, not the address', async () => {
  const left = async (ip: string) => (await login(from(ip), { password: 'wrong1' })).json.error.params.left;
  expect(await left('2001:db8::1')).toBe(4);
  expect(await left('2001:DB8:0:0:ffff::2')).toBe(3);
  expect(await left('2001:db8:0:1::1')).toBe(4);
});

// The values are functions because the key is known only after setup, and because signed is a
// const declared further down: it is set by the time the tests run, not when this table is built.
// The case made longer by hand changes the expiry but keeps the signature, which covers that
// expiry.
test.each<[what: string, value: (key: string) => string, status: number]>([
  ['a good one', (key) => signed(key, now() + 60), 200],
  ['one that has ended', (key) => signed(key, now() - 2), 401],
  ['one of another key', () => signed('0'.repeat(64), now() + 60), 401],
  ['one made longer by hand', (key) => signed(key, now() + 60).replace(/^\d+/, String(now() + MONTH)), 401],
  ['one without a signature', () => `${now() + 60}.`, 401],
])('a session: %s', async (_what, value, status) => {
  const { session_key } = (await stored('meta/admin.json'))!;
  // The other cookie stands first, so the site has to find tvr_s by name and not by position.
  const cookie = `tvr_li=1; tvr_s=${value(session_key!)}`;
  expect((await site.client().get('/api/admin/state', { cookie })).status).toBe(status);
  // The status route answers in all cases but must agree with the guarded route on whether the
  // session counts.
  expect((await site.client().get('/api/auth/status', { cookie })).json.logged_in).toBe(status === 200);
});

test('of several sessions in one request the valid one counts', async () => {
  const { session_key } = (await stored('meta/admin.json'))!;
  // The valid session stands last, behind an empty one and one signed with another key, so a site
  // that looked only at the first tvr_s would refuse the request.
  const cookie = `tvr_s=; tvr_s=${signed('0'.repeat(64), now() + 60)}; tvr_s=${signed(session_key!, now() + 60)}`;
  expect((await site.client().get('/api/admin/state', { cookie })).status).toBe(200);
});

/**
 * Builds a session as the site does: the expiry, a dot, and the HMAC of 'sess:' and the expiry
 * under the account's session key.
 */
const signed = (key: string, expiry: number) => `${expiry}.${hmac(key, `sess:${expiry}`)}`;

test('a page of another site cannot act in the artist’s name', async () => {
  const artist = site.client();
  await login(artist);
  const ask = (method: string, path: string, origin: string) => artist.ask(method, path, undefined, { origin });
  expect((await ask('POST', '/api/admin/commit', 'https://elsewhere.example')).json).toEqual(
    refused('err.auth.origin'),
  );
  expect((await ask('POST', '/api/admin/commit', site.url)).status).toBe(200);
  // A GET passes with a foreign origin while the same origin was refused for a POST: the check is
  // for requests that change something.
  expect((await ask('GET', '/api/admin/state', 'https://elsewhere.example')).status).toBe(200);
});

test('a short login ends with the browser, and logging out clears both cookies', async () => {
  const client = site.client();
  const short = await login(client, { keep: false });
  // Without Max-Age a browser drops the cookies when it closes. The session also has an end of its
  // own, inside the signed value.
  expect(short.cookies).toEqual([
    expect.stringMatching(/^tvr_s=[0-9a-f.]+; Path=\/; HttpOnly; Secure; SameSite=Strict$/),
    'tvr_li=1; Path=/; Secure; SameSite=Lax',
  ]);
  // The first digits in the cookie are the expiry. It should lie 12 hours ahead, 43200 seconds,
  // with a minute allowed for the time the test takes.
  const end = Number(/\d+/.exec(short.cookies[0]!)![0]);
  expect(Math.abs(end - now() - 12 * 3600)).toBeLessThan(60);
  expect((await client.ask('POST', '/api/auth/logout')).cookies).toEqual([
    'tvr_s=; Path=/; HttpOnly; Secure; SameSite=Strict; Max-Age=0',
    'tvr_li=; Path=/; Secure; SameSite=Lax; Max-Age=0',
  ]);
  expect((await client.get('/api/auth/status')).json.logged_in).toBe(false);
});

/**
 * In this table e is an offset in seconds, added to the current time when the case runs.
 */
type Pass = { s?: string; n?: unknown; e?: number; k?: boolean };
test.each<[what: string, change: Pass, prefix: string, status: number, code?: string]>([
  ['a good one', {}, 'adminpass', 200],
  ['one for a short login', { k: false }, 'adminpass', 200],
  ['one signed for something else', {}, 'close', 401, 'err.auth.pass_invalid'],
  ['one for another site', { s: 's_other' }, 'adminpass', 401, 'err.auth.pass_invalid'],
  ['one without a proper nonce', { n: 'XYZ' }, 'adminpass', 401, 'err.auth.pass_invalid'],
  ['an old one', { e: -1 }, 'adminpass', 401, 'err.auth.pass_expired'],
  ['one that would last too long', { e: 660 }, 'adminpass', 401, 'err.auth.pass_expired'],
])('a pass of the service: %s', async (_what, change, prefix, status, code) => {
  const { id, secret } = service.sites[0]!;
  // Derived from the case's name, so every case has its own nonce and a pass used up in one cannot
  // disturb another.
  const nonce = hmac('', _what).slice(0, 32);
  // e is written after the spread on purpose, or the bare offset would stand in the pass. Without
  // a change it lies 500 seconds ahead; 660 is already too far.
  const said = { s: id, n: nonce, k: true, ...change, e: now() + (change.e ?? 500) };
  const use = (key: string) => site.client().ask('POST', '/api/auth/pass', { token: token(said, key, prefix) });

  // The same content under another key is tried first. That the good pass still works afterwards
  // shows that a forged one does not use up the nonce.
  const forged = await use('0'.repeat(64));
  expect([forged.status, forged.json]).toEqual([401, refused('err.auth.pass_invalid')]);
  const answer = await use(secret);
  expect(answer.status).toBe(status);
  if (code) {
    expect(answer.json).toEqual(refused(code));
    expect(answer.cookies).toEqual([]);
    // A refused pass must leave no mark of use behind.
    expect(await site.bucket.head(`meta/pass/${nonce}`)).toBeNull();
  } else {
    expect(answer.json).toEqual({ ok: true, email: 'Mia@Example.com', keep: said.k });
    // k decides between a lasting login, with Max-Age, and one that ends with the browser.
    expect(answer.cookies[0]!.includes('Max-Age')).toBe(said.k);
    const again = await use(secret);
    expect([again.status, again.json, again.cookies]).toEqual([401, refused('err.auth.pass_used'), []]);
  }
});

test('a pass that is no pass is a bad request', async () => {
  // A token without the right shape gets 400, while a well-formed one with a wrong signature gets
  // 401 in the test above.
  for (const token of ['', 'abc.def', 7, null, ['x'], `${'a'.repeat(801)}.${'0'.repeat(64)}`]) {
    const answer = await site.client().ask('POST', '/api/auth/pass', { token });
    expect([answer.status, answer.json]).toEqual([400, refused('err.auth.pass_invalid')]);
  }
  // An empty text, broken JSON, an array and null all fail as a body, before any token is looked
  // for.
  for (const body of ['', '[]', 'null', '{"token":']) {
    const answer = await site.client().ask('POST', '/api/auth/pass', body);
    expect([answer.status, answer.json]).toEqual([400, refused('err.request.invalid', { field: 'body' })]);
  }
});

type Command = { s?: string; a?: string; e?: number | string };
// Unlike in the table of passes, e is an absolute time, and now() runs when the file is loaded.
// The case with e: now() is thus over when it is sent, and the 4200 seconds shrink a little while
// the earlier tests run.
test.each<[what: string, change: Command | string, status: number, code?: string, key?: string, prefix?: string]>([
  ['a good one', {}, 200],
  ['one with its time as a text', { e: `${now() + 600}` }, 200],
  ['one whose time is up', { e: now() }, 401, 'err.langs.expired'],
  ['one that would last too long', { e: now() + 4200 }, 401, 'err.langs.expired'],
  ['one without an end', { e: undefined }, 401, 'err.langs.expired'],
  ['one for another site', { s: 's_other' }, 401, 'err.langs.invalid'],
  ['one that names another action', { a: 'tdel' }, 401, 'err.langs.invalid'],
  ['one that cannot be read', 'no JSON, but long enough', 401, 'err.langs.invalid'],
  ['one of another secret', {}, 401, 'err.langs.invalid', '0'.repeat(64)],
  ['one signed for another action', {}, 401, 'err.langs.invalid', undefined, 'tdel'],
])('a command of the service: %s', async (_what, change, status, code, key, prefix = 'langs') => {
  const { id, secret } = service.sites[0]!;
  const good = { s: id, a: 'langs' };
  // The change comes last and wins. With e: undefined, JSON.stringify leaves the field out, which
  // gives a command without an end.
  const said = typeof change === 'string' ? change : { ...good, e: now() + 600, ...change };
  const answer = await site.client().ask('POST', '/command', { token: token(said, key ?? secret, prefix) });
  expect(answer.status).toBe(status);
  expect(answer.json).toMatchObject(code ? refused(code) : good);
});

test('a command that is no command is a bad request', async () => {
  const { secret } = service.sites[0]!;
  const good = token({ a: 'langs' }, secret, 'langs');
  // Each value breaks the shape in one way: no signature, capitals, a digit too many, a line break
  // at the end, a number, nothing. They get 400, not the 401 of a bad signature.
  for (const token of [good.split('.')[0], good.toUpperCase(), `${good}0`, `${good}\n`, 7, undefined]) {
    const answer = await site.client().ask('POST', '/command', { token });
    expect([answer.status, answer.json]).toEqual([400, refused('err.langs.invalid')]);
  }
});

test('a session goes along to another site of the deployment, once', async () => {
  const artist = from('198.51.100.7');
  // Lands with a fresh client, so the new session can come only from the hop token and not from a
  // cookie already held.
  const land = (hop: string) => site.client().ask('POST', '/land', hop);
  expect((await site.client().get('/hop')).json).toEqual(refused('err.auth.required'));
  await login(artist);
  const end = Number(/\d+/.exec(artist.cookies.get('tvr_s')!)![0]);
  const hop: string = (await artist.get('/hop')).json;
  const [session, hint] = (await land(hop)).json;
  // The session keeps the end it had on the first site instead of starting anew. Max-Age is what
  // is left of 2592000, perhaps 2591999, so only its first digits are compared.
  expect(session).toMatch(
    new RegExp(`^tvr_s=${end}\\.[0-9a-f]{64}; Path=/; HttpOnly; Secure; SameSite=Strict; Max-Age=25`),
  );
  expect(hint).toBe(`tvr_li=1; Path=/; Secure; SameSite=Lax; Max-Age=${MONTH}`);
  expect((await site.client().get('/api/admin/state', { cookie: session.split(';')[0] })).status).toBe(200);
  expect((await land(hop)).json).toEqual(refused('err.auth.pass_used'));

  const { session_key } = (await stored('meta/admin.json'))!;
  // Hand-made tokens, signed with the session key for 'hop'. By default the session ends in ten
  // hours, the token in 30 seconds, and the nonce has 24 hex digits.
  const made = (change: object, key = session_key!) =>
    land(token({ s: 'two', x: now() + 36_000, e: now() + 30, n: '0a'.repeat(12), ...change }, key, 'hop'));
  for (const [change, code] of [
    [{ s: 'three' }, 'err.auth.pass_invalid'],
    [{ n: '0a' }, 'err.auth.pass_invalid'],
    [{ e: now() - 1 }, 'err.auth.pass_expired'],
    [{ e: now() + 90 }, 'err.auth.pass_expired'],
    [{ x: now() }, 'err.auth.pass_expired'],
  ] as const) {
    const answer = await made(change);
    expect([answer.status, answer.json]).toEqual([401, refused(code)]);
  }
  expect((await made({}, '0'.repeat(64))).json).toEqual(refused('err.auth.pass_invalid'));
  // All these tokens but one share a nonce, and it still works here, so the refused ones did not
  // use it up. With ten hours left the cookie has no Max-Age and ends with the browser.
  expect((await made({})).json[0]).toMatch(/SameSite=Strict$/);
});

test('the account changes only with the password, and a new password ends all sessions', async () => {
  const [artist, other] = [from('198.51.100.4'), from('198.51.100.5')];
  await Promise.all([login(artist), login(other)]);
  const change = (body: object) => artist.ask('POST', '/api/admin/account', body);

  const before = await stored('meta/admin.json');
  // A change without the password counts as a wrong guess, even when nothing is to be changed. In
  // the next request the token does not excuse the missing password, because the email is to
  // change too.
  expect((await change({})).json).toEqual(refused('err.auth.wrong_password', { left: 4 }));
  expect((await change({ cf_token: TOKEN, email: 'max@example.com' })).json).toEqual(
    refused('err.auth.wrong_password', { left: 3 }),
  );
  const right = { current_password: MIA.password };
  for (const [body, code] of [
    [{ ...right, new_password: 'short' }, 'err.setup.password_short'],
    [{ ...right, new_password: 'xyz789', new_password2: 'xyz788' }, 'err.setup.password_mismatch'],
    [{ ...right, email: 'nobody' }, 'err.setup.email_invalid'],
    [{ cf_token: 'short' }, 'err.cf.token_format'],
    [{ cf_token: TWO_ACCOUNTS }, 'err.cf.choose_account'],
  ] as const) {
    const answer = await change(body);
    expect([answer.status, answer.json.error.code]).toEqual([400, code]);
  }
  // Compares the whole record, so none of the refused changes may have been saved in part.
  expect(await stored('meta/admin.json')).toEqual(before);

  // The account id is in capitals here, while it was set up in lower case, and has to match all
  // the same.
  const second = { cf_token: TWO_ACCOUNTS, account_id: 'AB'.repeat(16), email: '' };
  expect((await change(second)).status).toBe(200);
  const { account } = (await artist.get('/api/admin/state')).json;
  expect(account).toMatchObject({ cf_account: 'Second', cf_set: true, cf_hint: 'cf_••••••••456789' });

  const changed = await change({ ...right, new_password: 'xyz789', new_password2: 'xyz789', email: 'max@example.com' });
  expect([changed.status, changed.json]).toEqual([200, { ok: true, email: 'max@example.com' }]);
  // Only one cookie comes back. The artist's client takes it and stays logged in, while the other
  // client holds a session from before the change and is logged out.
  expect(changed.cookies).toHaveLength(1);
  expect((await artist.get('/api/admin/state')).status).toBe(200);
  expect((await other.get('/api/admin/state')).status).toBe(401);
  expect((await login(from('198.51.100.6'))).status).toBe(401);
  expect((await login(from('198.51.100.6'), { email: 'max@example.com', password: 'xyz789' })).status).toBe(200);
});

test('an account made by another instance counts at once', async () => {
  const record = (await stored('meta/admin.json'))!;
  const session_key = 'f'.repeat(64);
  // Writes the record into the bucket behind the site's back. The session signed with the new key
  // is accepted only if the site reads the account afresh instead of relying on what it had
  // loaded.
  await site.bucket.put('meta/admin.json', JSON.stringify({ ...record, session_key }));
  const session = { 'x-tvr-session': signed(session_key, now() + 60) };
  expect((await site.client().get('/api/admin/state', session)).status).toBe(200);
});
