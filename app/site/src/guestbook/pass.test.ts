/*
 * Checks which passes the site takes, by posting messages with passes signed here with a key of
 * the test's own. The service is made to publish that key and a list of blocked members, and the
 * site fetches both from it. The last test moves the site's clock and does not set it back, so it
 * has to stay last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Service, startService } from '../../../../local/service/index.ts';
import { guestbookPass, newPassKey, publicKey } from '../../../../local/service/tokens.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';

const HOUR = 3_600_000;
const KEY = newPassKey();
const MIA = { member: 7, name: 'Mia' };
/**
 * Taken once at loading, in seconds like the times in a pass. A pass with `exp: now` has therefore
 * ended by the time it is checked.
 */
const now = Math.floor(Date.now() / 1000);

let service: Service;
let site: Site;
let visitor: Client;

beforeAll(async () => {
  service = await startService();
  // The second entry has a good key under a name that doesn't fit, so the site must drop it while
  // keeping `k1`.
  service.answer('/guestbook/keys-v1.json', { json: { v: 1, keys: { k1: publicKey(KEY), 'Bad id': publicKey(KEY) } } });
  // Member 13 is blocked outright. Of member 14 only passes issued before the cut-off are: one
  // from `now - 101` is refused, one issued since is taken.
  service.documents.blocked = { m: [13], before: { 14: now - 100 } };
  site = await startSite({ env: { TVR_API_BASE: service.api } });
  visitor = site.client();
});
afterAll(() => Promise.all([site?.stop(), service?.close()]));

const passOf = (fields: object = {}, key = KEY) => guestbookPass(key, MIA, fields).pass;
const post = (pass: unknown) => visitor.ask('POST', '/api/gb', { pass, text: 'Hello' });

/** The same content in other characters, under the old signature. */
function reencoded(pass: string): string {
  const [payload = '', signature] = pass.split('.');
  // JSON allows a space at the end, so the content reads the same but the characters differ. The
  // signature covers the characters and must fail.
  const spaced = `${Buffer.from(payload, 'base64url').toString()} `;
  return `${Buffer.from(spaced).toString('base64url')}.${signature}`;
}

// The codes also fix the order of the checks: a pass with an unknown key is refused for the key
// although it has expired too. A missing time of issue counts as 0, which lies before the cut-off.
test.each<[what: string, pass: () => unknown, status: number, code: string]>([
  ['no pass at all', () => 'hello', 401, 'err.gb.pass'],
  ['another type', () => ({ m: 7 }), 401, 'err.gb.pass'],
  ['filled up', () => passOf().replace('.', '=.'), 401, 'err.gb.pass'],
  ['written anew', () => reencoded(passOf()), 401, 'err.gb.pass'],
  ['signed by somebody else', () => passOf({}, newPassKey()), 401, 'err.gb.pass'],
  ['another version', () => passOf({ v: 2 }), 401, 'err.gb.pass'],
  ['no member number', () => passOf({ m: '7' }), 401, 'err.gb.pass'],
  ['a key that nobody knows, although expired', () => passOf({ k: 'k9', exp: 1 }), 401, 'err.gb.pass'],
  ['a key with a bad name', () => passOf({ k: 'Bad id' }), 401, 'err.gb.pass'],
  ['a key that every object has', () => passOf({ k: 'constructor' }), 401, 'err.gb.pass'],
  ['ending now', () => passOf({ exp: now }), 401, 'err.gb.pass_exp'],
  ['without an end', () => passOf({ exp: undefined }), 401, 'err.gb.pass_exp'],
  ['a blocked member', () => passOf({ m: 13 }), 403, 'err.gb.blocked'],
  ['issued before the cut-off', () => passOf({ m: 14, iat: now - 101 }), 403, 'err.gb.blocked'],
  ['without a time of issue', () => passOf({ m: 14, iat: undefined }), 403, 'err.gb.blocked'],
])('refused: %s', async (_what, pass, status, code) => {
  const answer = await post(pass());
  expect([answer.status, answer.json.error]).toEqual([status, { code }]);
});

// The long name has 60 characters, three in each of 20 repeats, and is cut to 40 by code points,
// so no emoji is split in half.
test.each<[what: string, fields: object, shown: object]>([
  ['a member', {}, { name: 'Mia', mv: true, mine: true }],
  ['a new pass after the cut-off', { m: 14 }, { name: 'Mia' }],
  ['no name', { n: ' \n ' }, { name: 'Member' }],
  ['a long name', { n: 'ü 🎵'.repeat(20) }, { name: [...'ü 🎵'.repeat(20)].slice(0, 40).join('') }],
  ['an avatar without https', { a: 'http://a.test/a.webp' }, { a: '' }],
  ['an avatar that is markup', { a: 'https://a.test/"onerror=' }, { a: '' }],
  ['an artist', { t: 'a', ar: 's_tide', c: 'https://tide.test/' }, { ar: true, c: 'https://tide.test/' }],
])('taken: %s', async (_what, fields, shown) => {
  const answer = await post(passOf(fields));
  expect(answer.status).toBe(201);
  // An address that doesn't fit is left out of the answer, and the default `a: ''` lets the table
  // say so.
  expect({ a: '', ...answer.json.post }).toMatchObject(shown);
  expect(answer.json.post.m).toBeUndefined();
});

test('lists that can’t be had leave the ones from before in use, and guests can always write', async () => {
  const restore = ['keys', 'blocked', 'closed'].map((name) =>
    service.answer(`/guestbook/${name}-v1.json`, { status: 500 }),
  );
  // Past the six hours of the keys and the one hour of the other lists, so the site asks for them
  // again and gets errors.
  await site.later(7 * HOUR);
  // The pass must outlast the seven hours that the clock has jumped.
  expect((await post(guestbookPass(KEY, MIA, { exp: now + 9 * 3600 }).pass)).status).toBe(201);
  expect((await post(passOf({ m: 13 }))).status).toBe(403);
  for (const again of restore) again();

  // A fresh site has no earlier lists to fall back on. Without keys no pass can be checked, but a
  // guest's message needs none.
  const alone = await startSite({ env: { TVR_GB_BASE: 'http://127.0.0.1:9' } });
  try {
    const guest = await alone.client().ask('POST', '/api/gb', { name: 'Ben', text: 'Hello' });
    const member = await alone.client().ask('POST', '/api/gb', { pass: passOf(), text: 'Hello' });
    expect([guest.status, member.status, member.json.error.code]).toEqual([201, 401, 'err.gb.pass']);
  } finally {
    await alone.stop();
  }
});
