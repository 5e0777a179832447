/*
 * Checks the guestbook client with a doubled request function, a pass and a clock that the tests
 * set themselves. Reading is tested for what is kept and for how long, writing for what is refused
 * before any request and for how the site's answers are translated. The book lives through all
 * tests, so `beforeEach` clears what it has kept, along with the log of calls. Many tests count
 * requests, since an answer from memory shows itself by leaving none.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type Reply, serviceDouble } from '../testing/doubles.ts';
import { cleanPost, make } from './guestbook.ts';

vi.mock('electron', () => ({ app: {}, net: {}, session: {} }));

/**
 * The query and the fragment must be gone from the addresses that are asked, as `BASE` shows.
 */
const SITE = 'https://mia.example/s/wind?x=1#top';
const BASE = 'https://mia.example/s/wind/api/gb';
const ID = '202612-ab12cd';
const LIST = { ok: true, page: 1, pages: 2, total: 21, pass_ok: true, gb_edit: true, mode: 'members', posts: [] };

const site = serviceDouble();
let pass: string | undefined;
let now = 0;
const book = make({
  request: site.request,
  // A function, like `now` below, so that a test can change the member or the time while the book
  // stays the same.
  pass: () => pass,
  okSiteUrl: (address) => String(address).startsWith('https:'),
  agent: 'Player/1',
  now: () => now,
});
const refused = (status: number, code: string, params?: object): Reply => ({
  status,
  body: { error: { code, params } },
});
/**
 * Takes the calls out of the log, so the next look starts from nothing.
 */
const asked = () => site.calls.splice(0).map(({ url, options }) => `${options.method ?? 'GET'} ${url}`);

beforeEach(() => {
  book.clear();
  site.calls.length = 0;
  site.answer = () => ({ body: LIST });
  pass = 'member.pass';
});

describe('reading', () => {
  test.each([
    [Number.NaN, 1],
    [0, 1],
    [2.9, 2],
    [12_000, 9999],
  ])('page %s is page %s of the site', async (wanted, page) => {
    await book.list(SITE, wanted);
    expect(asked()).toEqual([`GET ${BASE}?page=${page}`]);
  });

  test('asks once a minute, for each member, and anew after a change', async () => {
    // One entry for each request that went out: the pass it carried, or 'guest' without one. An
    // empty list means that the kept answer served.
    const requests = async (read: () => Promise<unknown>) => {
      await read();
      return site.calls.splice(0).map(({ options }) => options.headers?.['X-TVR-Pass'] ?? 'guest');
    };
    const list = () => book.list(SITE, 1);
    expect(await requests(list)).toEqual(['member.pass']);
    expect(await requests(list)).toEqual([]);
    expect(await requests(() => book.list(SITE, 1, true))).toEqual(['member.pass']);
    pass = undefined;
    expect(await requests(list)).toEqual(['guest']);
    pass = 'another.pass';
    expect(await requests(list)).toEqual(['another.pass']);
    // A full minute is enough for the kept answer to run out.
    now += 60_000;
    expect(await requests(list)).toEqual(['another.pass']);
    await book.remove(SITE, ID);
    // The removal made a request of its own, which must not count as a reading.
    site.calls.length = 0;
    expect(await requests(list)).toEqual(['another.pass']);
  });

  // The number tells what is remembered: a closed guestbook is asked once for two readings, while
  // the other failures are not kept and cost a request each time.
  test.each<[string, Reply, string, number]>([
    ['a closed guestbook', refused(404, 'err.gb.off'), 'err.gb.off', 1],
    ['no list', { body: { ok: true } }, 'bad', 2],
    ['an error page', { status: 502, body: '<html>' }, 'http 502', 2],
  ])('%s; requests for two readings are counted', async (_what, answer, error, requests) => {
    site.answer = () => answer;
    await book.list(SITE, 1);
    expect(await book.list(SITE, 1)).toMatchObject({ ok: false, error });
    expect(site.calls).toHaveLength(requests);
  });

  test('takes nothing from a site that the page could stumble over', () => {
    // 500 characters as people count them, but 1000 UTF-16 units. A cut by `length` would lose
    // half of them.
    const emoji = '🎧'.repeat(500);
    const post = {
      id: ID,
      text: emoji,
      name: 'Mia',
      a: 'https://a.example/1.webp',
      c: 'javascript:alert(1)',
      reply: {},
    };
    const clean = { id: ID, text: emoji, n: 'Mia', mv: false, a: '', c: '', secret: false, mine: false };
    expect(cleanPost(post)).toMatchObject(clean);
    expect(cleanPost(post)).not.toHaveProperty('reply');
    expect([null, 'x', { text: 'no id' }].map(cleanPost)).toEqual([undefined, undefined, undefined]);
  });
});

describe('writing', () => {
  // The last column is the text that the site gets or, where it starts with 'err.', the error that
  // comes back without a request. The limit of 500 counts an emoji as one.
  test.each([
    ['500 emoji', '🎧'.repeat(500), '🎧'.repeat(500)],
    ['501 letters', 'x'.repeat(501), 'err.gb.text'],
    ['blanks', ' \n ', 'err.gb.text'],
    ['another line end', 'a\r\nb\rc', 'a\nb\nc'],
    ['a link', 'see example.com', 'err.gb.link'],
  ])('%s', async (_what, text, sent) => {
    const answer = await book.post(SITE, text, true);
    const bodies = site.calls.map(({ body }) => body);
    if (sent.startsWith('err.')) expect([answer, bodies]).toEqual([{ ok: false, error: sent }, []]);
    else expect(bodies).toEqual([{ pass, text: sent, secret: true }]);
  });

  test('asks nobody without a pass, at a refused address or for an impossible message', async () => {
    // There is still a pass here, so the address and the id are what these two calls fail on.
    expect(await book.post('http://mia.example/', 'Hi', false)).toMatchObject({ error: 'url' });
    expect(await book.edit(SITE, '../admin/gb', 'Hi')).toMatchObject({ error: 'err.not_found' });
    pass = undefined;
    const answers = await Promise.all([book.post(SITE, 'Hi', false), book.edit(SITE, ID, 'Hi'), book.remove(SITE, ID)]);
    expect(answers.map((answer) => !answer.ok && answer.error)).toEqual(Array(3).fill('err.gb.pass_exp'));
    expect(site.calls).toEqual([]);
  });

  // A status of 200 is not enough for success, the body has to be readable too. A 404 on removing
  // has two meanings: with `err.not_found` the message is gone already, which is what the member
  // wanted, so it counts as done; with `err.gb.off` the guestbook is closed, and that stays an
  // error.
  test.each<[string, () => Promise<unknown>, Reply, object]>([
    [
      'too many',
      () => book.post(SITE, 'Hi', false),
      refused(429, 'err.gb.daily_limit', { max: 7 }),
      { ok: false, error: 'err.gb.daily_limit', params: { max: 7 } },
    ],
    ['an old site', () => book.edit(SITE, ID, 'Hi'), { status: 405 }, { ok: false, error: 'err.gb.no_edit' }],
    [
      'a failure that looks well',
      () => book.edit(SITE, ID, 'Hi'),
      { body: '<html>' },
      { ok: false, error: 'http 200' },
    ],
    ['deleted', () => book.remove(SITE, ID), { body: { ok: true, deleted: ID } }, { ok: true, deleted: ID }],
    [
      'deleted before',
      () => book.remove(SITE, ID),
      refused(404, 'err.not_found'),
      { ok: true, deleted: ID, gone: true },
    ],
    ['closed meanwhile', () => book.remove(SITE, ID), refused(404, 'err.gb.off'), { ok: false, error: 'err.gb.off' }],
  ])('%s', async (_what, act, answer, expected) => {
    site.answer = () => answer;
    expect(await act()).toMatchObject(expected);
  });
});
