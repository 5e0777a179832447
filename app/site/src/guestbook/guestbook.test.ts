/*
 * Drives the guestbook's routes over HTTP as guests, members and the artist, against one local
 * site and service that the tests share. Posting and reading go through `write`, `add` and `list`,
 * while `keep` and `stored` go round the routes to the bucket's `gb/` objects, to set up months of
 * history or to check the counts. Those objects are cleared before each test. The clock moved by
 * `site.later` and the site's settings are not, so a test that changes them has to set them back
 * at its end.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import type { Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { expectOk } from '../../../../local/site/seed.ts';
import { MESSAGES } from '../../../common/testing/messages.ts';
import type { Post } from './post-types.ts';
import type { PostList } from './store.ts';

const DAY = 86_400_000;

let ready: ReadySite;
let service: Service;
let site: Site;
let artist: Client;
let visitor: Client;
let mia: string;
let ben: string;

beforeAll(async () => {
  const made = await readySite();
  ready = made;
  ({ service, site, artist } = made);
  visitor = site.client();
  [mia, ben] = (await Promise.all(['Mia', 'Ben'].map(passFor))) as [string, string];
});
// `ready` is still undefined when the set-up fails, and `?.` keeps a second error from joining the
// first.
afterAll(() => ready?.close());
beforeEach(async () => {
  // This removes `gb/meta.json` along with the message files, so the daily counts start afresh as
  // well.
  const { objects } = await site.bucket.list({ prefix: 'gb/' });
  await site.bucket.delete(objects.map(({ key }) => key));
});

/** As the player gets it. */
async function passFor(name: string): Promise<string> {
  const email = `${name}@example.com`;
  service.addMember({ email, name, verified: true });
  const { cookie } = service.signIn(email);
  const answer = await fetch(`${service.api}/me`, { headers: { cookie } });
  return ((await answer.json()) as { gb_pass: string }).gb_pass;
}

/**
 * The default name stays in the body even when `fields` brings a pass. `addPost` then takes the
 * name from the pass, so Mia's messages are not signed Ann.
 */
const write = (fields: object, from = visitor) =>
  from.ask('POST', '/api/gb', { name: 'Ann', text: 'Hello', ...fields });
const add = async (fields: object = {}) => expectOk(await write(fields)).json.post as Post;
/**
 * Without a pass the header is left out altogether, which is how a guest reads.
 */
const list = async (query = '', pass = '', from = visitor) =>
  expectOk(await from.get(`/api/gb${query}`, pass ? { 'x-tvr-pass': pass } : {})).json;
const texts = ({ posts }: { posts: Post[] }) => posts.map(({ text }) => text);
/**
 * The `!` holds only after something has written the list, by a message or by `keep`; `beforeEach`
 * leaves none.
 */
const stored = async () => (await site.bucket.get('gb/meta.json'))!.json<PostList>();
/**
 * Cuts off the six digits of the month so that expectations hold in any month: `202603_2` with one
 * message becomes `_2:1`, and the month's first file `:1`.
 */
const filesOf = async () => (await stored()).files.map(({ k, n }) => `${k.slice(6)}:${n}`);
/**
 * Pairs status and error so that one `toEqual` checks both, parameters included.
 */
const said = ({ status, json }: { status: number; json: { error?: object } }) => [status, json.error];
/**
 * The UTC month as file keys have it: `2026-03-09T…` gives `202603`, the same form that `count`
 * passes to `openFile`.
 */
const month = (time = Date.now()) => new Date(time).toISOString().slice(0, 7).replace('-', '');

/** What is stored after months of use. */
async function keep(...files: [k: string, n: number][]): Promise<void> {
  // The messages get ids such as `202601-000004`, which fit the pattern that the routes demand, so
  // they can be deleted through them too. A later call replaces the list but leaves the files of
  // an earlier call in the bucket.
  const at = '2026-01-01T00:00:00Z';
  const entries = files.map(([k, n]) => ({ k, n }));
  for (const { k, n } of entries) {
    const posts = Array.from({ length: n }, (_, i) => ({
      id: `${k}-${String(i).padStart(6, '0')}`,
      text: `${k} ${i}`,
      at,
    }));
    await site.bucket.put(`gb/${k}.json`, JSON.stringify(posts));
  }
  const total = entries.reduce((sum, { n }) => sum + n, 0);
  await site.bucket.put('gb/meta.json', JSON.stringify({ v: 1, salt: 'a', files: entries, total }));
}

test.each(MESSAGES)('$what: $code', async ({ text, name, code }) => {
  const { status, json } = await visitor.ask('POST', '/api/gb', {
    text,
    ...(name === undefined ? { pass: mia } : { name }),
  });
  // A case without a code must be accepted with 201. Link faults answer 422 and the others 400, as
  // `refuse` has it.
  expect([status, json.error?.code]).toEqual([code ? (code === 'err.gb.link' ? 422 : 400) : 201, code]);
});

test('the newest messages come first, twenty a page', async () => {
  for (let i = 1; i <= 21; i++) await add({ text: `No ${i}` });
  // Page numbers outside the range are brought back into it: 0 answers as page 1, and 99 as page
  // 2, the last one for 21 messages.
  const first = await list('?page=0');
  expect(first).toMatchObject({ page: 1, pages: 2, total: 21, pass_ok: true, gb_edit: true, mode: 'open' });
  expect(texts(first)).toEqual(Array.from({ length: 20 }, (_, i) => `No ${21 - i}`));
  const last = await list('?page=99');
  expect([last.page, texts(last)]).toEqual([2, ['No 1']]);
});

test('pages go on over the ends of files', async () => {
  // 38 messages in reading order: five from `202603_2`, then 15 of the 30 in `202603` (29 down to
  // 15) fill the first page. The second gets the other 15 and the three of `202601`; the empty
  // `202602` adds nothing and must not stop the reading.
  await keep(['202601', 3], ['202602', 0], ['202603', 30], ['202603_2', 5]);
  expect(texts(await list()).at(4)).toBe('202603_2 0');
  expect(texts(await list()).at(-1)).toBe('202603 15');
  expect(texts(await list('?page=2'))).toEqual([
    ...Array.from({ length: 15 }, (_, i) => `202603 ${14 - i}`),
    ...[2, 1, 0].map((i) => `202601 ${i}`),
  ]);
});

test('a full file and a new month open the next one, under a name that nobody has had', async () => {
  // 200 messages make a file full, so the next one opens `_2` beside it.
  await keep(['202601', 7], [month(), 200]);
  const second = await add();
  expect(second.id).toMatch(new RegExp(`^${month()}_2-[0-9a-f]{6}$`));
  expect(await filesOf()).toEqual([':7', ':200', '_2:1']);
  // With the first file gone the month holds fewer files than its highest number.
  await keep([`${month()}_2`, 200], [`${month()}_3`, 200]);
  // Two files are listed and the highest number is 3. Going by the number of files would give `_3`
  // again and mix new messages into an existing file.
  expect((await add()).id).toContain('_4-');
});

test('an emptied file goes, unless it is the last one', async () => {
  await keep(['202601', 1], [month(), 1]);
  const remove = async (id: string) => expectOk(await artist.ask('DELETE', `/api/admin/gb/${id}`)).json;
  // The file's only message goes, and with it the file and its entry in the list. One message is
  // left in the other file.
  expect(await remove('202601-000000')).toEqual({ ok: true, deleted: '202601-000000', total: 1 });
  expect(await site.bucket.head('gb/202601.json')).toBeNull();
  expect(await remove(`${month()}-000000`)).toMatchObject({ total: 0 });
  // The last file stays listed with a count of 0.
  expect(await filesOf()).toEqual([':0']);
  expect(said(await artist.ask('DELETE', '/api/admin/gb/202601-000000'))).toEqual([404, { code: 'err.not_found' }]);
});

test('a person writes fifty messages a day, and a member no more from elsewhere', async () => {
  const limit = [429, { code: 'err.gb.daily_limit', params: { max: 50 } }];
  const at = (ip: string) => site.client({ ip });
  await add({ pass: mia });
  const list = await stored();
  // A member's message is counted twice, under the hashed address and under the member number.
  // Both are set to 49, so exactly one more fits.
  for (const who of Object.keys(list.ips)) list.ips[who] = 49;
  await site.bucket.put('gb/meta.json', JSON.stringify(list));
  expect((await write({ pass: mia })).status).toBe(201);
  // The address alone is now at 50, which stops a guest there. The next line shows the member's
  // own count stopping Mia at a new address, where a guest can still write.
  expect(said(await write({}))).toEqual(limit);
  expect(said(await write({ pass: mia }, at('10.0.0.1')))).toEqual(limit);
  expect((await write({}, at('10.0.0.1'))).status).toBe(201);
  expect(JSON.stringify(await stored())).not.toContain('10.0.0.1');

  // The site's own limit is tested from an unused address, because the limit for a person is
  // checked first and would hide it.
  await site.bucket.put('gb/meta.json', JSON.stringify({ ...(await stored()), day_total: 2000 }));
  expect(said(await write({}, at('10.0.0.2')))).toEqual([429, { code: 'err.gb.busy' }]);
  // The first message of a new day resets both kinds of count.
  await site.later(DAY);
  expect((await write({})).status).toBe(201);
  await site.later(-DAY);
});

test('a secret message is for its writer and the artist', async () => {
  const { id, at } = await add({ pass: mia, text: 'Psst', secret: true });
  // A guest's wish for secrecy is ignored: `addPost` keeps `secret` for members only, so this text
  // stays readable.
  await add({ text: 'Loud', secret: true });
  expect((await list()).posts).toEqual([expect.objectContaining({ text: 'Loud' }), { id, at, secret: true }]);
  expect((await list('', ben)).posts[1]).toEqual({ id, at, secret: true });
  // When reading, a damaged pass counts as none instead of being refused.
  expect((await list('', `${mia}x`)).posts[1]).toEqual({ id, at, secret: true });
  expect((await list('', mia)).posts[1]).toMatchObject({ text: 'Psst', mine: true, secret: true });
  expect((await artist.get('/api/admin/gb')).json.posts[1]).toMatchObject({ text: 'Psst', name: 'Mia' });
});

test('members change their own messages for a while, and delete them at any time', async () => {
  const { id } = await add({ pass: mia, text: 'Helo' });
  const guest = await add();
  const edit = (pass: string, text = 'Hello', which = id) => visitor.ask('PATCH', `/api/gb/${which}`, { pass, text });
  const remove = (pass: string, which = id) =>
    visitor.ask('DELETE', `/api/gb/${which}`, undefined, { 'x-tvr-pass': pass });

  expect((await edit(mia)).json.post).toMatchObject({ text: 'Hello', edited_at: expect.any(String), mine: true });
  // Neither another member nor a member facing a guest's message gets through, since a message
  // without a member belongs to nobody who can show a pass.
  for (const refusal of [
    await edit(ben),
    await remove(ben),
    await edit(mia, 'Mine', guest.id),
    await remove(mia, guest.id),
  ]) {
    expect(said(refusal)).toEqual([403, { code: 'err.gb.not_mine' }]);
  }
  expect(said(await edit(mia, 'see example.com'))).toEqual([422, { code: 'err.gb.link' }]);
  // One second more than the 900 during which a message can be changed.
  await site.later(901_000);
  expect(said(await edit(mia))).toEqual([409, { code: 'err.gb.edit_late' }]);
  await site.later(-901_000);

  // With the clock set back, the refusal below comes from the reply and not from the time.
  const reply = (text: string) => artist.ask('PUT', `/api/admin/gb/${id}/reply`, { text });
  expect((await reply(' Thanks\r\n')).json.post.reply).toEqual({ text: 'Thanks', at: expect.any(String) });
  expect((await list()).posts[1].reply.text).toBe('Thanks');
  expect(said(await edit(mia))).toEqual([409, { code: 'err.gb.replied' }]);
  expect(said(await reply('www.tide'))).toEqual([422, { code: 'err.gb.link' }]);
  // An empty text takes the reply away. It is then given again to show that a reply stops changes
  // but not deletion.
  expect((await reply('')).json.post.reply).toBeUndefined();
  await reply('Thanks');
  expect((await remove(mia)).json).toEqual({ ok: true, deleted: id, total: 1 });
  expect(said(await remove(mia))).toEqual([404, { code: 'err.not_found' }]);
});

// The text of 8200 characters alone is longer than the 8192 allowed for the whole body, so it is
// refused for its size before its content is looked at.
test.each<[what: string, fields: object, headers: Record<string, string>, refusal: unknown[]]>([
  ['a robot', { website: 'x' }, {}, [422, { code: 'err.gb.rejected' }]],
  ['another site’s page', {}, { origin: 'https://evil.test' }, [403, { code: 'err.auth.origin' }]],
  ['no song', { track: '../db' }, {}, [400, { code: 'err.request.invalid', params: { field: 'track' } }]],
  ['too much', { text: 'a'.repeat(8200) }, {}, [413, { code: 'err.request.too_large' }]],
])('refused: %s', async (_what, fields, headers, refusal) => {
  expect(said(await visitor.ask('POST', '/api/gb', { name: 'Ann', text: 'Hi', ...fields }, headers))).toEqual(refusal);
});

test('the artist and the service decide who may write', async () => {
  const settings = async (body: object) => expectOk(await artist.ask('PUT', '/api/admin/site', body));
  await settings({ gb_mode: 'members' });
  expect((await list()).mode).toBe('members');
  expect(said(await write({}))).toEqual([403, { code: 'err.gb.members' }]);
  await add({ pass: mia });
  await settings({ guestbook: false });
  const off = [404, { code: 'err.gb.off' }];
  // Switched off, the guestbook is gone for visitors and members alike, while the artist still
  // reads the message below.
  expect([said(await visitor.get('/api/gb')), said(await write({ pass: mia }))]).toEqual([off, off]);
  expect((await artist.get('/api/admin/gb')).json.total).toBe(1);
  // Back to an open guestbook, both for the service's list below and for the tests that follow.
  await settings({ guestbook: true, gb_mode: 'open' });
  expect(said(await visitor.ask('PUT', '/api/gb'))).toEqual([405, { code: 'err.method_not_allowed' }]);

  service.documents.closed = { s: [service.sites[0]!.id] };
  // The site asks for this list once an hour, and its clock has been a day ahead already.
  await site.later(2 * DAY);
  expect(said(await visitor.get('/api/gb'))).toEqual(off);
  expect((await artist.get('/api/admin/state')).json.gb_remote).toBe(true);
  service.documents.closed = { s: [] };
  // The site keeps the list it fetched until its time is up, so an opened guestbook shows only
  // after another jump.
  await site.later(2 * DAY);
  expect((await list()).ok).toBe(true);
  await site.later(-4 * DAY);
});

test('of many who write at once while the bucket fails now and then, whoever is thanked is listed once', async () => {
  const writers = Array.from({ length: 40 }, (_, i) => site.client({ ip: `10.1.0.${i}` }));
  const taken: string[] = [];
  let refused = 0;
  for (let round = 0; round < 4; round++) {
    // The first writes of a message go to the list and later ones to its file: both get their share.
    await site.refuseWrites(3 + round * 5, 12);
    const answers = await Promise.all(
      writers.slice(round * 10, round * 10 + 10).map((writer, i) => write({ text: `No ${round * 10 + i}` }, writer)),
    );
    for (const { status, json } of answers) {
      if (status === 201) taken.push(json.post.text);
      else refused++;
    }
  }
  // From now on every file fails, for good.
  await site.refuseWrites(1, 5);
  // The message is counted before its file is written. The sums at the end hold only if that count
  // was taken back.
  expect((await write({ text: 'Lost' })).status).toBe(500);
  await site.refuseWrites();

  expect(taken.length + refused).toBe(40);
  expect(taken.length).toBeGreaterThan(0);
  const { total, pages } = await list();
  const listed: string[] = [];
  for (let page = 1; page <= pages; page++) listed.push(...texts(await list(`?page=${page}`)));
  expect(listed.sort()).toEqual(taken.sort());
  expect(total).toBe(taken.length);
  // Guests are counted under their address only, so the counts of all writers add up to the day's
  // total. With members the sum would be higher.
  const { day_total, ips } = await stored();
  expect([day_total, Object.values(ips).reduce((sum, n) => sum + n, 0)]).toEqual([total, total]);
});

test('messages written and deleted at once leave the right count', async () => {
  // At most ten messages remain after three deletions and three additions, so a single page shows
  // them all and `total` can be compared with its length.
  await keep(['202601', 5], [month(), 5]);
  const old = [0, 1, 2, 3, 4].map((i) => `202601-00000${i}`);
  const answers = await Promise.all([
    ...[1, 2, 3].map((i) => write({ text: `New ${i}` }, site.client({ ip: `10.2.0.${i}` }))),
    ...old.slice(0, 3).map((id) => artist.ask('DELETE', `/api/admin/gb/${id}`)),
  ]);
  // A write may be refused in the crush, so only those answered with 201 are expected in the list.
  const written = answers.slice(0, 3).filter(({ status }) => status === 201).length;
  const { total, posts } = await list();
  expect(total).toBe(posts.length);
  expect(texts({ posts }).filter((text) => text.startsWith('New'))).toHaveLength(written);
});

test('a count that went wrong is put right when nobody writes', async () => {
  await keep(['202601', 2], [month(), 3]);
  const wrong = await stored();
  // The list claims four messages where the file holds two, which makes the total 7 instead of 5.
  wrong.files[0]!.n = 4;
  await site.bucket.put('gb/meta.json', JSON.stringify({ ...wrong, total: 7 }));
  expect((await list()).total).toBe(7);
  await site.later(121_000);
  // This request sets the correction going, and the one after it shows the result.
  await visitor.get('/api/gb', { 'x-whole': '1' });
  expect((await list()).total).toBe(5);
  await site.later(-121_000);
});
