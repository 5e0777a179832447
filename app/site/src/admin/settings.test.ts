/*
 * Sends settings and pictures to a locally run site as the artist, and compares each answer with
 * what the site's bucket then holds. One site and one client are started before the tests and
 * shared by them, so the order of the tests and of the rows in the first table matters: later ones
 * build on the state that earlier ones left. Refused changes are checked by comparing the whole
 * stored database before and after. The last tests send two changes at once and follow the
 * pictures from upload to deletion.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Client, Site } from '../../../../local/site/index.ts';
import { loneSite } from '../../../../local/site/ready.ts';
import type { Site as Settings } from '../store/db-types.ts';

/**
 * Fourteen characters with each kind that the pattern for search codes allows: capitals, small
 * letters, digits, underscore and hyphen.
 */
const GSV = 'abc_DEF-123456';

let site: Site;
let artist: Client;

beforeAll(async () => {
  // The API address is a port of the own machine, so the tests do not depend on a real service.
  ({ site, artist } = await loneSite({ env: { TVR_API_BASE: 'http://127.0.0.1:9/api/v1' } }));
});
// `site` is still unset when the start itself failed, hence the `?.`.
afterAll(() => site?.stop());

const put = (body: object) => artist.ask('PUT', '/api/admin/site', body);
/**
 * Reads the database file itself and not an answer, so the tests see what was really kept.
 */
const stored = async () => (await site.bucket.get('meta/db.json'))!.json<{ site: Settings }>();

// Has to stay the first test: it expects the name of a fresh site, which the table below changes,
// and a catalog that was not published before.
test('an empty change still answers the site and publishes it', async () => {
  const answer = await put({});
  expect(answer.status).toBe(200);
  expect(answer.json).toMatchObject({ ok: true, changed: true, public_tracks: 0, site: { name: 'My Music' } });
  // A field that the settings do not list is skipped and not refused. Nothing changes, so there is
  // nothing to publish.
  expect((await put({ unknown: 1 })).json).toMatchObject({ changed: false, ping: 'unchanged' });
});

// The rows run in order on the same site. The first sets both names to "Mia", because they were
// equal until then. In the third they already differ, so "Songs" leaves the artist at "Mia". The
// fourth then loses "Songs", now the site's own name, and the second "Duo". "No country" likewise
// needs the "DE" of the row before it, and the guestbook for all is still on from the members'
// row.
test.each<[what: string, sent: object, kept: Partial<Record<keyof Settings, unknown>>]>([
  ['a name that the artist shares', { name: ' Mia ' }, { name: 'Mia', artist_name: 'Mia' }],
  ['both names', { name: 'Mia Songs', artist_name: 'Mia' }, { name: 'Mia Songs', artist_name: 'Mia' }],
  ['a name that the artist does not share', { name: 'Songs' }, { name: 'Songs', artist_name: 'Mia' }],
  ['further artists', { artists: ['Songs', 'Duo', 'Duo', 'Trio'] }, { artists: ['Duo', 'Trio'] }],
  ['a language', { default_lang: 'pt-BR' }, { default_lang: 'pt-BR' }],
  ['a country', { country: 'DE' }, { country: 'DE' }],
  ['no country', { country: null }, { country: undefined }],
  ['a footer of several lines', { footer: ' a\n\t\u0001b\u00a0 c\u007f' }, { footer: 'a b c' }],
  ['no footer', { footer: null }, { footer: '' }],
  ['a guestbook for members', { guestbook: true, gb_mode: 'members' }, { guestbook: true, gb_mode: 'members' }],
  ['a guestbook for all', { gb_mode: 'open' }, { guestbook: true, gb_mode: undefined }],
  ['a colour', { profile_color: ' #A0B1C2 ' }, { profile_color: '#a0b1c2' }],
  ['what is off', { likes: false, plays_pub: true }, { likes_off: true, plays_pub: true }],
  ['what is on', { likes: true, plays_pub: false }, { likes_off: undefined, plays_pub: undefined }],
  ['the terms', { terms_ack: 20260101 }, { terms_ack: '20260101' }],
  ['a search code', { gsv: ` ${GSV} ` }, { gsv: GSV }],
  ['a search code in its tag', { gsv: `<meta name="x" CONTENT = '${GSV}x' />` }, { gsv: `${GSV}x` }],
  ['no search code', { gsv: '' }, { gsv: undefined }],
])('settings: %s', async (_what, sent, kept) => {
  const answer = await put(sent);
  expect(answer.status).toBe(200);
  const { site: now } = await stored();
  // An `undefined` in the table means that the stored record must not have a value there, not that
  // the field goes unchecked.
  for (const [field, value] of Object.entries(kept)) expect(now[field as keyof Settings]).toEqual(value);
  expect(answer.json.site).toEqual(now);
});

// Most rows miss a rule narrowly: 41 letters where 40 fit, 201 signs where 200 fit, nine
// characters where a code needs ten. The 21 artists are all the same "x", so the limit of 20
// counts what was sent, before duplicates go. The name in full-width letters must be recognized
// like the plain one.
test.each<[sent: object, status: number, code: string, params?: object]>([
  [{ name: '  ' }, 400, 'err.request.invalid', { field: 'name', min: 1, max: 40 }],
  [{ artist_name: 'a'.repeat(41) }, 400, 'err.request.invalid', { field: 'artist_name', min: 1, max: 40 }],
  [{ default_lang: 'EN' }, 400, 'err.request.invalid', { field: 'default_lang' }],
  [{ description: '🎵'.repeat(201) }, 400, 'err.request.invalid', { field: 'description', min: 0, max: 200 }],
  [{ country: 'de' }, 400, 'err.request.invalid', { field: 'country' }],
  [{ artists: Array(21).fill('x') }, 422, 'err.artist.too_many', { max: 20 }],
  [{ guestbook: 'true' }, 400, 'err.request.invalid', { field: 'guestbook' }],
  [{ gb_mode: 'closed' }, 400, 'err.request.invalid', { field: 'gb_mode' }],
  [{ likes: 'false' }, 400, 'err.request.invalid', { field: 'likes' }],
  [{ profile_color: 'red' }, 400, 'err.request.invalid', { field: 'profile_color' }],
  [{ socials: [{ key: 'nowhere', url: '' }] }, 422, 'err.social.unknown', { key: 'nowhere' }],
  [{ gsv: 'ninechars' }, 400, 'err.site.gsv'],
  [{ name: 'ＢＥＹＯＮＣÉ' }, 422, 'err.name.famous', { field: 'name' }],
  [{ artist_name: 'Queen' }, 422, 'err.name.famous', { field: 'artist_name' }],
  [{ artists: ['Duo', 'The Beatles Tribute'] }, 422, 'err.name.famous', { field: 'artists' }],
])('the setting %o is refused, and nothing else of the request is kept', async (sent, status, code, params) => {
  const before = await stored();
  // The description is valid and is applied before several of the bad values, so it would show up
  // in the database if a refused request were kept in part. A row with its own description
  // replaces it.
  const answer = await put({ description: 'new', ...sent });
  expect([answer.status, answer.json]).toEqual([status, { ok: false, error: params ? { code, params } : { code } }]);
  expect(await stored()).toEqual(before);
});

test('of two changes at once none is lost without a word', async () => {
  const [one, two] = await Promise.all([put({ description: 'one' }), put({ footer: 'two' })]);
  const { description, footer } = (await stored()).site;
  // Both requests may succeed or one may lose; the test allows either. What it demands is that
  // status 200 and the stored value go together, which works because neither "one" nor "two" was
  // stored before.
  expect([one!.status === 200, two!.status === 200]).toEqual([description === 'one', footer === 'two']);
  for (const { status, json } of [one!, two!]) if (status !== 200) expect(json.error.code).toBe('err.conflict');
});

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#446688' } })
    .webp()
    .toBuffer();
const upload = (which: string, bytes: Uint8Array, headers = {}) =>
  artist.ask('PUT', `/api/admin/site/${which}`, bytes, { 'content-type': 'image/webp', ...headers });

test('the pictures of the site', async () => {
  const banner = await upload('banner', await picture(1600, 400));
  const { v } = banner.json.site.banner;
  expect(banner.json.site.banner).toEqual({ v: expect.stringMatching(/^[0-9a-f]{8}$/), w: 1600, h: 400 });
  const served = await site.client().get(`/b?v=${v}`);
  expect([served.status, served.headers.get('content-type')]).toEqual([200, 'image/webp']);

  const face = await picture(300, 300);
  const profile = await upload('profile', face, { 'x-tvr-color': '#A0B1C2' });
  expect(profile.json.site).toMatchObject({ profile_v: expect.any(String), profile_color: '#a0b1c2' });
  // In an upload a bad colour is no error, unlike in the settings: the picture is taken and the
  // former colour goes.
  expect((await upload('profile', face, { 'x-tvr-color': 'red' })).json.site).not.toHaveProperty('profile_color');

  // One row of pixels more than the banner accepted above. The refusal must leave that banner in
  // place.
  const tooHigh = await upload('banner', await picture(1600, 401));
  expect([tooHigh.status, tooHigh.json.error.code]).toEqual([422, 'err.image.size']);
  expect((await stored()).site.banner!.v).toBe(v);

  // Visitors get the small portrait, and the large one as long as no small one belongs to it.
  const seen = async () => (await sharp((await site.client().get('/p?s=s')).bytes).metadata()).width;
  expect(await seen()).toBe(300);
  expect((await upload('profile/small', await picture(200, 200))).status).toBe(200);
  expect(await seen()).toBe(200);
  // A new large portrait drops the small one, even though the bytes are the same as before, so
  // visitors get 300 pixels again.
  await upload('profile', face);
  expect(await seen()).toBe(300);
  // Puts the small portrait back, so that the deletion below has both to remove.
  await upload('profile/small', await picture(200, 200));

  for (const which of ['banner', 'profile']) {
    expect((await artist.ask('DELETE', `/api/admin/site/${which}`)).status).toBe(200);
    expect(await site.bucket.head(`site/${which}`)).toBeNull();
  }
  // The loop looked only for the large file. A small one left behind would still be served here.
  expect((await site.client().get('/p?s=s')).status).toBe(404);
  const { site: left } = await stored();
  expect([left.banner, left.profile_v]).toEqual([undefined, undefined]);
});
