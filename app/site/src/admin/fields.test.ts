// The extra fields of the service, from its list to the artist's songs, the public catalog and the visitor page.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { expectOk } from '../../../../local/site/seed.ts';
import type { Field } from './field-types.ts';
import { checkValue, extForCatalog, pageExt, vLocal } from './fields.ts';
import { parseFieldsDoc } from './fieldsdoc.ts';
import { announced, cmpVersion, gamesOf } from './versions.ts';

const label = (en: string) => ({ en, ko: `${en} ko` });
const option = (key: string) => ({ key, label: label(key) });
const row = { display: { track_row: true, order: 3 } };
const FIELDS = {
  schema: 'fields-1',
  version: 7,
  updated_at: '2026-01-01T00:00:00Z',
  fields: [
    {
      key: 'mood',
      scope: 'track',
      type: 'multiselect',
      label: label('Mood'),
      ...row,
      max_select: 2,
      options: ['calm', 'dark'].map(option),
    },
    { key: 'bpm', scope: 'track', type: 'number', label: label('Tempo'), integer: true, min: 40, max: 240 },
    { key: 'old', scope: 'track', type: 'text', label: label('Old'), status: 'deprecated' },
    { key: 'vr', scope: 'track', type: 'hologram', label: label('Room') },
    { key: 'nameless', scope: 'track', type: 'text', label: { ko: 'x' } },
    { key: 'city', scope: 'site', type: 'text', label: label('City') },
  ],
};

let ready: Awaited<ReturnType<typeof readySite>>;
let artist: ReadySite['artist'];
let song: string;

beforeAll(async () => {
  ready = await readySite({ songs: [{ title: 'Tide' }], env: { TVR_SLOT_SEED: 'site_42' } });
  artist = ready.artist;
  song = ready.songs[0]!;
});
afterAll(() => ready?.close());

const state = async () => expectOk(await artist.get('/api/admin/state')).json;
const refresh = () => artist.ask('POST', '/api/admin/fields');
const change = (fields: object) => artist.ask('PATCH', `/api/admin/tracks/${song}`, fields);
const catalog = async () => (await artist.get('/.well-known/tavrin/catalog.json')).json;
const pageData = async () => {
  const { text } = await ready.site.client().get('/');
  return JSON.parse(text.split('id="tvr-data">')[1]!.split('</script>')[0]!);
};

test('values follow the service’s list, and reach the catalog and the page', async () => {
  const { service, site } = ready;
  expect((await change({ ext: { mood: ['calm'] } })).json.error).toEqual({ code: 'err.fields.none' });
  // The set-up has asked for the list a moment ago.
  const soon = await refresh();
  expect([soon.status, soon.json.error.code]).toEqual([429, 'err.fields.too_soon']);
  expect((await state()).fields).toMatchObject({ doc: null, checked: true, error: { code: 'err.fields.none' } });

  service.documents.fields = FIELDS;
  service.documents.versions = {
    games: { u: 'https://games.test/games/', r: 'https://games.test/games-rank/', rt: '2026-01-01T00:00:00Z' },
    personal_site: { latest: '3.100.0', update_url: 'https://github.com/tavrin/site', min_supported: '3.69.0' },
  };
  await site.later(60_000);
  expect(expectOk(await refresh()).json.result).toEqual({ changed: true, version: 7, error: null });
  const { fields, app, games } = await state();
  expect(fields.doc.fields.map(({ key, known }: Field) => [key, known])).toEqual([
    ['mood', true],
    ['bpm', true],
    ['old', true],
    ['vr', false],
    ['city', true],
  ]);
  expect(app).toMatchObject({ latest: '3.100.0', newer: true, required: false, url: 'https://github.com/tavrin/site' });
  expect(games).toBe('https://games.test/games/');

  expectOk(await change({ ext: { mood: ['calm'], bpm: 120 }, local: { take: 3, note: '' } }));
  const refusals: [ext: object, code: string, params: object][] = [
    [{ bpm: 39 }, 'err.ext.value', { key: 'bpm', max: '' }],
    [{ mood: ['calm', 'calm'] }, 'err.ext.value', { key: 'mood', max: 2 }],
    [{ vr: 1 }, 'err.ext.unsupported', { key: 'vr' }],
    [{ old: 'x' }, 'err.ext.deprecated', { key: 'old' }],
    [{ city: 'Busan' }, 'err.ext.unknown_field', { key: 'city' }],
  ];
  for (const [ext, code, params] of refusals) {
    const refused = await change({ title: 'No', ext });
    expect([refused.status, refused.json.error]).toEqual([422, { code, params }]);
  }
  expectOk(await artist.ask('PUT', '/api/admin/site', { ext: { city: ' Busan ' } }));
  expect((await catalog()).tracks[0]).toMatchObject({ title: 'Tide', ext: { mood: ['calm'], bpm: 120 } });
  expect((await catalog()).site.ext).toEqual({ city: 'Busan' });
  expect((await catalog()).tracks[0]).not.toHaveProperty('local');

  const data = await pageData();
  expect([data.games, data.gr?.r, data.tracks[0].ext]).toEqual([
    games,
    'https://games.test/games-rank/',
    { mood: ['calm'] },
  ]);
  expect(data.fields).toEqual({
    mood: { type: 'multiselect', label: label('Mood'), order: 3, opts: { calm: label('calm') } },
  });
  expect((await change({ ext: { mood: [] }, local: null })).json.track).toMatchObject({ ext: { bpm: 120 } });
});

test('the last good list stays, whatever the service answers', async () => {
  const { service, site } = ready;
  const path = '/api/v1/fields.json';
  const answers: [set: () => void, error: object][] = [
    [
      () => (service.documents.fields = { ...FIELDS, version: 6 }),
      { code: 'err.fields.stale', params: { version: 6, have: 7 } },
    ],
    [() => service.answer(path, { status: 500, times: 1 }), { code: 'err.fields.http', params: { status: 500 } }],
    [() => service.answer(path, { cut: true, times: 1 }), { code: 'err.fields.unreachable', params: {} }],
    [
      () => (service.documents.fields = { schema: 'fields-2' }),
      { code: 'err.fields.schema', params: { schema: 'fields-2' } },
    ],
  ];
  for (const [set, error] of answers) {
    set();
    await site.later(60_000);
    expect((await refresh()).json.result).toEqual({ changed: false, version: 7, error });
  }
  const { fields } = await state();
  expect([fields.doc.version, fields.error]).toEqual([
    7,
    { code: 'err.fields.schema', params: { schema: 'fields-2' } },
  ]);
});

test('the list is asked for at the site’s minute of the day, and each hour once it is older than a day', async () => {
  const { service, site } = ready;
  const asked = async (day: number, hour: number, minute: number) => {
    const before = service.calls('GET /api/v1/fields.json').length;
    const now = new Date();
    await site.scheduled(Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + day, hour, minute));
    return service.calls('GET /api/v1/fields.json').length > before;
  };
  service.documents.fields = FIELDS;
  expect([await asked(1, 15, 1), await asked(1, 15, 2), await asked(0, 16, 1)]).toEqual([true, false, false]);
  expect([await asked(3, 7, 1), await asked(3, 7, 2)]).toEqual([true, false]);
});

test('a list from outside is cleaned, or not taken at all', () => {
  const read = (doc: unknown) => parseFieldsDoc(typeof doc === 'string' ? doc : JSON.stringify(doc));
  const fieldsOf = (...fields: object[]) => {
    const parsed = read({ schema: 'fields-1', version: 1, fields });
    return 'doc' in parsed ? parsed.doc.fields : parsed.error;
  };
  const base = { scope: 'track', label: { en: '  A\n\tlabel ', KO: 'x', english: 'no', de: ' ' } };
  expect(fieldsOf({ ...base, key: 'a1', type: 'text', max_length: 500, display: { detail: 'yes' } })).toEqual([
    {
      ...{ key: 'a1', scope: 'track', type: 'text', status: 'active', label: { en: 'A label', ko: 'x' }, help: {} },
      ...{ display: { track_row: false, detail: false, filter: false, order: 0 }, known: true, max_length: 200 },
    },
  ]);
  expect(
    fieldsOf(
      { ...base, key: 'a1', type: 'select', options: [{ key: 'BAD' }] },
      { ...base, key: 'A', type: 'text' },
      3 as never,
    ),
  ).toEqual([]);
  expect(fieldsOf({ ...base, key: 'a1', type: 'number', min: 5, max: 1 })).not.toHaveProperty('0.min');
  expect(fieldsOf({ ...base, key: 'a1', type: 'select', options: [{ key: 'one' }, { key: 'one' }] })).toMatchObject([
    { options: [{ key: 'one', label: { en: 'one' } }] },
  ]);
  let deep: object = {};
  for (let level = 0; level < 8; level++) deep = { deep };
  for (const [doc, code] of [
    ['', 'invalid'],
    ['[]', 'invalid'],
    [{ schema: 'fields-1', version: 1.5, fields: [] }, 'invalid'],
    [{ schema: 'fields-1', version: 1, fields: [], deep }, 'invalid'],
    ['x'.repeat(65_537), 'too_large'],
  ] as const) {
    expect(read(doc)).toEqual({ error: { code: `err.fields.${code}` } });
  }
});

test.each<[type: Partial<Field>, value: unknown, result: object]>([
  [{ type: 'text' }, 'a'.repeat(201), { error: 'err.ext.too_long' }],
  [{ type: 'text' }, ' \u0001\t ', {}],
  [{ type: 'text', max_length: 3 }, ' 🎵🎵🎵 ', { value: '🎵🎵🎵' }],
  [{ type: 'number', integer: true }, 1.5, { error: 'err.ext.value' }],
  [{ type: 'number', min: 1, max: 2 }, 2, { value: 2 }],
  [{ type: 'bool' }, false, { value: false }],
  [{ type: 'bool' }, 'false', { error: 'err.ext.value' }],
  [{ type: 'select', options: [option('one')] }, 'two', { error: 'err.ext.value' }],
  [{ type: 'constructor' }, 'x', { error: 'err.ext.value' }],
])('of a field %o the value %o is %o', (type, value, result) => {
  expect(checkValue(type as Field, value)).toEqual(result);
});

test('what is stored goes out only as far as it still holds', () => {
  const parsed = parseFieldsDoc(
    JSON.stringify({
      ...FIELDS,
      fields: [...FIELDS.fields, { key: 'live', scope: 'track', type: 'bool', label: label('Live'), ...row }],
    }),
  );
  if (!('doc' in parsed)) throw new Error('The list was not read.');
  const stored = { mood: ['gone'], bpm: 90, live: false, city: 'x', constructor: 1 };
  expect(extForCatalog(stored, parsed.doc, 'track')).toEqual({ bpm: 90, live: false });
  expect(extForCatalog({ bpm: 90, BAD: 1, none: null }, null, 'track')).toEqual({ bpm: 90 });
  expect(extForCatalog({ text: 'x'.repeat(1024) }, null, 'track')).toBeUndefined();
  const page = pageExt(parsed.doc);
  expect([page.valuesOf(stored), page.labels()]).toEqual([undefined, {}]);
});

test('the artist’s own notes are small and plain', () => {
  expect(vLocal({ take: 2, done: false, note: 'x'.repeat(1001), none: null })).toEqual({
    take: 2,
    done: false,
    note: 'x'.repeat(1000),
  });
  expect(vLocal({ none: '' })).toBeUndefined();
  const large = Object.fromEntries(['aa', 'bb', 'cc', 'dd', 'ee'].map((key) => [key, 'x'.repeat(1000)]));
  for (const [value, code] of [
    [{ Key: 1 }, 'err.request.invalid'],
    [{ key: [] }, 'err.request.invalid'],
    [[], 'err.request.invalid'],
    [large, 'err.ext.too_large'],
  ] as const) {
    expect(() => vLocal(value)).toThrow(code);
  }
});

test('an announcement is believed only where it leads to known places', () => {
  const env = { TVR_API_BASE: 'https://tavrin.test/api/v1' } as Parameters<typeof announced>[0];
  const games = (u: string) =>
    announced(env, { games: { u, r: 'https://g.test/a/games-rank/', rt: '2026-01-01T00:00:00.5Z' } }, 'now');
  expect(games('https://g.test:8443/a/games/')).toEqual({
    games_u: 'https://g.test:8443/a/games/',
    games_r: 'https://g.test/a/games-rank/',
    games_rt: '',
  });
  for (const bad of [
    'https://g.test/games',
    'http://g.test/games/',
    'https://localhost/games/',
    'https://1.2.3.4/games/',
    'https://G.test/games/',
    'https://u@g.test/games/',
  ]) {
    expect(games(bad)).toEqual({ games_u: '', games_r: '', games_rt: '' });
  }
  expect(gamesOf({ ...env, TVR_GAMES_URL: 'http://127.0.0.1:8080/games/' }, {}).url).toBe(
    'http://127.0.0.1:8080/games/',
  );
  const url = (update_url: string) => announced(env, { personal_site: { latest: '1.2.3', update_url } }, 'now').v_url;
  expect(['https://tavrin.test/x', 'https://github.com/x'].map(url)).toEqual([
    'https://tavrin.test/x',
    'https://github.com/x',
  ]);
  expect(
    ['https://elsewhere.test/', 'javascript:alert(1)', 'https://a:b@github.com/', 'https://github.com/"x'].map(url),
  ).toEqual(['', '', '', '']);
  expect([cmpVersion('3.69.0', '3.100.0'), cmpVersion('3.69.0', '3.69'), cmpVersion('4.0.0', '3.9.9')]).toEqual([
    -1, 0, 1,
  ]);
});
