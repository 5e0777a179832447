// The artist's routes of the site's look, over HTTP.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Client, Site } from '../../../../local/site/index.ts';
import { loneSite } from '../../../../local/site/ready.ts';
import { addSong, expectOk } from '../../../../local/site/seed.ts';
import { normalizeUi } from './ui.ts';

/**
 * Each of the three places stands here once, so a case can spoil the skin by adding a single thing
 * to it.
 */
const SKIN = '<!doctype html><body>{{menu}}{{content}}{{player}}';
/**
 * The skins are plain ASCII, so characters count as bytes: padded to 102400 a skin is still taken,
 * at 102401 it is refused.
 */
const MAX = 100 * 1024;
const HIDING = 'hiding "Powered by tavrin.com"';

/**
 * One site serves all tests of the file, and they build on each other in order: the first needs it
 * untouched, and the one that fills all places for skins needs an empty list.
 */
let site: Site;
let artist: Client;
const put = (path: string, body: object | string, headers = {}) =>
  artist.ask('PUT', `/api/admin/${path}`, body, headers);
/**
 * Reduces a refusal to what the tests compare. An answer without an error makes it throw, so an
 * unexpected success fails the test as well.
 */
const error = ({ status, json }: Awaited<ReturnType<Client['ask']>>) => [status, json.error.code, json.error.params];

beforeAll(async () => {
  // The slash at the end is deliberate: the look has to report the address without it, as the
  // first test expects.
  ({ site, artist } = await loneSite({ env: { TVR_API_BASE: 'https://tavrin.test/api/v1/' } }));
});
afterAll(() => site?.stop());

// The etag is empty because no look document is stored yet, so the whole answer comes from the
// defaults.
test('a new site has the light skin and nothing else', async () => {
  const { json, headers } = await artist.get('/api/admin/ui', { origin: 'https://tavrin.test' });
  expect(json).toEqual({
    ok: true,
    etag: '',
    skin: 'light',
    skins: [],
    builtin_skins: ['light', 'dark'],
    menus: [],
    skins_meta: {},
    prev_skin: '',
    gallery: { index_url: expect.any(String), spec: '1.5' },
    api_base: 'https://tavrin.test/api/v1',
    limits: { skin_kb: 100, menus: 30, menu_label: 30, skins: 20 },
  });
  // A request that names an origin must get no permission for other origins back, since these
  // routes belong to the signed-in artist.
  expect(headers.get('access-control-allow-origin')).toBeNull();
  expect(error(await site.client().get('/api/admin/ui'))).toEqual([401, expect.stringMatching(/^err\.auth\./), {}]);
});

// The order of checks shows in some rows. The 31 empty menus are each invalid, yet the answer is
// that they are too many, so the count comes first. The skin `dark` exists, but the etag
// `outdated` differs from the empty one of a site without a look document, so the change ends in a
// conflict.
test.each<[path: string, status: number, code: string, params: object, body: object | string]>([
  ['skins/a', 422, 'err.skin.placeholder', { name: '{{menu}}' }, `${SKIN}{{ menu }}`],
  ['skins/a', 422, 'err.skin.forbidden', { what: HIDING }, `${SKIN}<style>.tvr-powered{opacity:0!important}`],
  ['skins/a', 413, 'err.skin.too_large', { max_kb: 100 }, SKIN.padEnd(MAX + 1)],
  ['skins/A', 400, 'err.skin.name_invalid', {}, SKIN],
  ['skins/light', 400, 'err.skin.builtin', {}, SKIN],
  ['skin', 404, 'err.skin.not_found', {}, { name: 'nope' }],
  ['skin', 404, 'err.skin.not_found', {}, 'no json'],
  ['skin', 409, 'err.conflict', {}, { name: 'dark', etag: 'outdated' }],
  ['menus', 422, 'err.menu.invalid', {}, 'no json'],
  ['menus', 422, 'err.menu.too_many', { max: 30 }, { menus: Array(31).fill({}) }],
  ['menus', 422, 'err.menu.invalid', {}, { menus: Array(2).fill({ id: 'a', main: 'pop' }) }],
  ['menus', 422, 'err.menu.invalid', {}, { menus: [{ id: 'a', main: 'pop', label: 'x'.repeat(31) }] }],
])('PUT %s refuses with %i %s %j', async (path, status, code, params, body) => {
  // The contents are compared as a whole, so that a refusal which leaves a file behind is noticed
  // too.
  const before = await site.contents();
  expect(error(await put(path, body))).toEqual([status, code, params]);
  expect(await site.contents()).toEqual(before);
});

test('a skin that is too long is refused without a declared length, too', async () => {
  // A stream declares no length, so the size shows only while reading. That way answers 422, where
  // a declared length gives 413.
  const body = new Blob([SKIN.padEnd(MAX + 1)]).stream();
  expect(error(await artist.ask('PUT', '/api/admin/skins/a', body))).toEqual([
    422,
    'err.skin.too_large',
    { max_kb: 100 },
  ]);
});

test('an own skin is stored, chosen, shown, replaced and deleted', async () => {
  const seen = async () => (await site.client().get('/songs')).text;
  // Exactly the largest size that is allowed. Storing a skin only adds it to the list; `light`
  // stays chosen.
  const uploaded = expectOk(await put('skins/own', SKIN.padEnd(MAX))).json;
  expect([uploaded.skin, uploaded.skins]).toEqual(['light', ['own']]);
  const chosen = expectOk(await put('skin', { name: 'own', etag: uploaded.etag })).json;
  expect([chosen.skin, chosen.prev_skin]).toEqual(['own', 'light']);
  // Choosing `own` again must not make `own` its own predecessor, or the way back to `light` would
  // be lost. No etag is sent here, so that check is skipped.
  expect(expectOk(await put('skin', { name: 'own' })).json.prev_skin).toBe('light');
  // This request also has the page drawn with the first text. Without it the later check could not
  // tell a renewed page from one drawn for the first time.
  expect(await seen()).not.toContain('<h2>Second</h2>');

  // The look document stays as it is; the pages must not.
  const again = expectOk(await put('skins/own', `${SKIN}<h2>Second</h2>`)).json;
  expect(again.skins).toEqual(['own']);
  expect(await seen()).toContain('<h2>Second</h2>');

  const deleted = expectOk(await artist.ask('DELETE', '/api/admin/skins/own')).json;
  // The deleted skin was the chosen one, so the look falls back to `light`. That was also the one
  // before, and a skin is never named as its own way back.
  expect([deleted.skin, deleted.skins, deleted.prev_skin]).toEqual(['light', [], '']);
  expect(await site.bucket.get('skins/own.html')).toBeNull();
  expect(await seen()).toContain('class="tvr-kit"');
});

test('of writers at the same time none is told that it was stored when it was not', async () => {
  // Without a look document all writers start from nothing, where a write counts only if there is
  // still no object.
  await site.bucket.delete('meta/ui.json');
  const names = Array.from({ length: 12 }, (_, i) => `r${i}`);
  const answers = await Promise.all(names.map((name) => put(`skins/${name}`, SKIN)));
  // How many succeed is left open, as a late writer may already read what an earlier one stored.
  // What counts is that the list names exactly those who were told 200.
  const stored = names.filter((_, i) => answers[i]!.status === 200);
  expect((await artist.get('/api/admin/ui')).json.skins.toSorted()).toEqual(stored.toSorted());
  const others = answers.filter(({ status }) => status !== 200);
  expect(others.map(error)).toEqual(others.map(() => [409, 'err.conflict', {}]));
  // The next test counts its skins from zero.
  await site.bucket.delete('meta/ui.json');
});

test('the 21st skin finds no room', async () => {
  for (let i = 0; i < 20; i++) expectOk(await put(`skins/s${i}`, SKIN));
  expect(error(await put('skins/one-more', SKIN))).toEqual([422, 'err.skin.too_many', { max: 20 }]);
  expect(await site.bucket.get('skins/one-more.html')).toBeNull();
  // With all 20 places taken, a new text for a known name still has to go through.
  expectOk(await put('skins/s7', `${SKIN}!`));
});

test('menus show their genre, and the sitemap learns of them', async () => {
  // The song fits the menu `j` by genre and sub-genre, while nothing fits `f`.
  await addSong(artist, { genres: ['pop', 'jazz'] });
  const menus = [
    { id: 'j', main: 'pop', sub: 'jazz' },
    { id: 'f', main: 'folk', label: 'Folk' },
  ];
  // The answer holds the menus in full form: a missing label or sub-genre comes back as empty
  // text.
  expect(expectOk(await put('menus', { menus })).json.menus).toEqual([
    { id: 'j', label: '', main: 'pop', sub: 'jazz' },
    { id: 'f', label: 'Folk', main: 'folk', sub: '' },
  ]);
  expect((await site.client().get('/m/j')).text).toContain('tvr-ssr-row');
  expect((await site.client().get('/m/f')).text).not.toContain('tvr-ssr-row');
  const sitemap = async () => (await (await site.bucket.get('meta/sitemap.xml'))?.text()) ?? '';
  // The sitemap may be written after the answer, hence the polling. Only once `/m/j` is in it does
  // the absence of the empty menu `f` prove anything.
  await expect.poll(sitemap).toContain('/m/j</loc>');
  expect(await sitemap()).not.toContain('/m/f</loc>');
});

test('the artist hears private songs', async () => {
  const id = await addSong(artist, { vis: 'private' });
  const { status, headers, bytes } = await artist.get(`/api/admin/tracks/${id}/audio`);
  expect([status, headers.get('content-type'), headers.get('cache-control'), bytes.length]).toEqual([
    200,
    'audio/mpeg',
    'no-store',
    2048,
  ]);
  expect(error(await artist.get('/api/admin/tracks/t_none/audio'))).toEqual([404, 'err.track.no_audio', {}]);
});

test('a stored look of any form reads as a sound one', () => {
  const menu = { id: 'a', main: 'pop' };
  // The name `gone` is neither built in nor stored, so `light` takes its place, and `prev_skin`,
  // now the same, becomes empty. `BAD` fails the pattern and 3 is no text. The first two menus
  // lack what they need, and of the 35 others 30 remain, duplicates included. Of `skins_meta` only
  // the entry of a listed skin stays, with its extra field.
  const stored = {
    skin: 'gone',
    skins: ['own', 'BAD', 3],
    menus: [null, { id: 'a' }, ...Array(35).fill(menu)],
    skins_meta: { own: { version: '1.2', more: 1 }, other: { version: '1' } },
    prev_skin: 'light',
  };
  expect(normalizeUi(stored)).toEqual({
    skin: 'light',
    skins: ['own'],
    menus: Array(30).fill({ id: 'a', label: '', main: 'pop', sub: '' }),
    skins_meta: { own: { version: '1.2', more: 1 } },
    prev_skin: '',
  });
});
