// Prompts as the artist writes them and as the service reads them.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readySite } from '../../../../local/site/ready.ts';
import { expectOk } from '../../../../local/site/seed.ts';

const SONGS = ['t_aaaa0001', 't_bbbb0002'] as const;
const [FIRST, SECOND] = SONGS;

/**
 * One site serves all tests here, which run in order and build on what earlier ones stored; moving
 * or dropping one changes what the next finds.
 */
let ready: Awaited<ReturnType<typeof readySite>>;

beforeAll(async () => {
  ready = await readySite();
  const created_at = '2026-01-01T00:00:00Z';
  const song = { artist: null, genres: ['lofi'], duration: 60, has_audio: true, tvr: true, created_at };
  const tracks = Object.fromEntries([...SONGS, 't_held'].map((id) => [id, { ...song, id, title: id }]));
  // A release date far in the future keeps this song from being public, while the artist can still
  // edit it.
  Object.assign(tracks['t_held']!, { pub_at: '2999-01-01T00:00:00Z' });
  const site = { name: 'Mia', artist_name: 'Mia', default_lang: 'en', description: '', artists: [] };
  // Writing the database straight into the bucket gives the songs fixed ids, which the expected
  // hashes and answers rely on.
  await ready.site.bucket.put('meta/db.json', JSON.stringify({ v: 2, vis2: 1, loose_v: 1, site, tracks, albums: {} }));
});
afterAll(() => ready?.close());

const ask = (method: string, path: string, body?: object) => ready.artist.ask(method, `/api/admin/${path}`, body);
const batch = async (items: object[], more = {}) => (await ask('POST', 'prompts', { items, ...more })).json;
const one = async (id: string) => (await ask('GET', `tracks/${id}/prompt`)).json;
/** What the service reads with its signed request. */
const read = async (t?: string[]) => {
  // Without a list the command carries no `t` at all, which asks for the index instead of texts. A
  // refusal comes back as status and body, so tests can compare both.
  const { status, json } = await ready.service.command(ready.service.sites[0]!.id, 'prompts', t && { t });
  return status === 200 ? json : [status, json];
};

test('the service sees the public prompts, and the catalog tells it when they change', async () => {
  // The first text carries a byte-order mark, a control character and a line end, which must all
  // be gone before it is hashed and stored. The second uses the other accepted field name,
  // `prompt`.
  const items = [
    { id: FIRST, text: '\ufeff lofi, rainy night\u0007\r\n' },
    { id: SECOND, prompt: '신스팝 120bpm' },
    { id: 't_held', text: 'Not yet' },
    { id: 't_gone', text: 'Nobody has it' },
  ];
  // An unknown song is reported as missing and doesn't stop the rest. The unreleased one is set
  // like the others, but stays out of the index below.
  expect(await batch(items)).toMatchObject({ set: [...SONGS, 't_held'], missing: ['t_gone'], changed: true });
  // The versions are the first eight hex digits of the SHA-256 of the cleaned texts.
  const index = { [FIRST]: '360ff4a0', [SECOND]: '9eec6121' };
  expect(await read()).toEqual({ ok: true, v: 'f5775c02', index });
  const catalog = async () => (await ready.artist.get('/.well-known/tavrin/catalog.json')).json;
  expect((await catalog()).site.prompts_v).toBe('f5775c02');
  // The song asked for twice comes back once, and the unreleased one is left out without an error.
  expect(await read([SECOND, 't_held', SECOND])).toEqual({
    ok: true,
    v: 'f5775c02',
    items: { [SECOND]: '신스팝 120bpm' },
  });
  // One more than the 50 a call may ask for. Repeating a single id doesn't help, as the limit is
  // applied to the list as sent.
  expect(await read(Array(51).fill(FIRST))).toEqual([
    400,
    { ok: false, error: { code: 'err.request.invalid', params: { field: 't' } } },
  ]);

  // The text is the same, so its own version stays 9eec6121; the overall version still changes,
  // because the index loses an entry.
  const hidden = await ask('PUT', `tracks/${SECOND}/prompt`, { text: '신스팝 120bpm', public: false });
  expect(hidden.json.track).toEqual({ id: SECOND, prompt_v: '9eec6121', prompt_public: false });
  expect(await read()).toEqual({ ok: true, v: '431dc593', index: { [FIRST]: '360ff4a0' } });
  expect(await read([SECOND])).toEqual({ ok: true, v: expect.any(String), items: {} });
  expect(await one(SECOND)).toMatchObject({ text: '신스팝 120bpm', public: false, prompt_v: '9eec6121' });
  // The artist's alone: no address of the site leads to it.
  expect((await ready.site.client().get(`/prompts/${FIRST}`)).status).toBe(404);
});

// Relies on the prompts that the test before left on both songs.
test('an empty text takes the prompt away; what is there stays when the request says so', async () => {
  const kept = await batch(
    [
      { id: FIRST, text: 'new' },
      { id: SECOND, text: ' \u0001 ' },
    ],
    { skip_existing: true },
  );
  // The second text is empty once cleaned, so it clears the prompt even though existing ones are
  // to be skipped.
  expect(kept).toMatchObject({ set: [], skipped: [FIRST], cleared: [SECOND] });
  expect([(await one(FIRST)).text, (await one(SECOND)).text]).toEqual(['lofi, rainy night', '']);
  expect(await ready.site.bucket.head(`prompts/${SECOND}`)).toBeNull();
  expectOk(await ask('DELETE', `tracks/${FIRST}/prompt`));
  expect(await one(FIRST)).toEqual({ ok: true, id: FIRST, text: '', public: true, prompt_v: '' });
});

// In the batch row both entries are fine on their own; only the repeated id makes the request
// invalid.
test.each<[what: string, method: string, path: string, body: object, status: number, error: object]>([
  [
    'too long',
    'PUT',
    `tracks/${FIRST}/prompt`,
    { text: '🎵'.repeat(3001) },
    422,
    { code: 'err.prompt.too_long', params: { max: 3000 } },
  ],
  ['no text', 'PUT', `tracks/${FIRST}/prompt`, {}, 400, { code: 'err.request.invalid', params: { field: 'prompt' } }],
  [
    'no such song',
    'PUT',
    'tracks/t_gone/prompt',
    { text: 'x' },
    404,
    { code: 'err.not_found', params: { track_id: 't_gone' } },
  ],
  [
    'one song twice',
    'POST',
    'prompts',
    {
      items: [
        { id: FIRST, text: 'x' },
        { id: FIRST, text: 'y' },
      ],
    },
    400,
    { code: 'err.request.invalid', params: { field: 'items' } },
  ],
])('a prompt is refused and nothing kept: %s', async (_what, method, path, body, status, error) => {
  // Comparing the whole bucket also catches a text that was stored before the refusal.
  const before = await ready.site.contents();
  const answer = await ask(method, path, body);
  expect([answer.status, answer.json.error]).toEqual([status, error]);
  expect(await ready.site.contents()).toEqual(before);
});

test('a new song can bring its prompt', async () => {
  const song = { title: 'New', genres: ['lofi'], duration: 60, prompt: 'slow', prompt_public: false };
  const { track } = expectOk(await ask('POST', 'tracks', song)).json;
  // The stored record marks only private prompts, with `prompt_priv`; a public one has no such
  // field.
  expect(track).toMatchObject({ prompt_v: expect.stringMatching(/^[0-9a-f]{8}$/), prompt_priv: true });
  expect((await one(track.id)).text).toBe('slow');
});

test('a text that is to be private stays so when its change is refused', async () => {
  expectOk(await ask('PUT', `tracks/${FIRST}/prompt`, { text: 'for everybody' }));
  // The new text gets written before the database change fails. The database then still calls the
  // song public, with the hash of the old text.
  await ready.site.refuseWrites(1);
  expect((await ask('PUT', `tracks/${FIRST}/prompt`, { text: 'for me', public: false })).status).toBe(500);
  await ready.site.refuseWrites();
  // The stored text no longer matches the noted hash, so the service gets nothing rather than the
  // private words.
  expect(await read([FIRST])).toEqual({ ok: true, v: expect.any(String), items: {} });
});
