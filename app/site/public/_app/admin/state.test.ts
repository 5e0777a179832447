import { beforeEach, expect, test, vi } from 'vitest';
import { normAlbum, normalizeState, normTrack } from './state.ts';

test.each<[given: object, normal: object]>([
  [{}, { title: '', artist: null, genres: [], duration: 0, langs: null, ext: {}, ai_tool: '', prompt_v: '' }],
  [{ langs: [] }, { langs: null }],
  [{ langs: ['en', 'ko', 'ja'] }, { langs: ['en', 'ko'] }],
  [{ duration: 187.9 }, { duration: 187 }],
  [{ duration: 'long' }, { duration: 0 }],
  [
    { prompt_v: '0A1B2C3D', prompt_priv: 1 },
    { prompt_v: '', prompt_priv: false },
  ],
  [
    { prompt_v: '0a1b2c3d', prompt_priv: true },
    { prompt_v: '0a1b2c3d', prompt_priv: true },
  ],
  [
    { ai_tool: 'a'.repeat(25), ext: ['calm'] },
    { ai_tool: '', ext: {} },
  ],
])('a song of %j', (given, normal) => {
  expect(normTrack({ id: 'x', ...given })).toMatchObject(normal);
});

test('the state has every member, whatever the site left out', () => {
  expect(normAlbum({ id: 'x', pub_at: 5 })).toMatchObject({ track_ids: [], pub_at: '', has_cover: false });
  const { site, fields, games, multi, gb_remote } = normalizeState({ site: { name: 'Mia', ext: [] }, gb_remote: 1 });
  expect(site).toEqual({ name: 'Mia', artists: [], socials: [], ads: {}, ext: {} });
  expect([fields.doc, games, multi, gb_remote]).toEqual([null, '', null, false]);
});

beforeEach(() => {
  vi.resetModules();
  vi.unstubAllGlobals();
  vi.stubGlobal('TVR', { lang: 'en', t: (key: string) => key });
});

test('genres and AI tools: the first of a name wins, and what has no proper key is left out', async () => {
  const { aiIndex, genreIndex } = await import('./lists.ts');
  const genre = (key: string, ...subs: object[]) => ({ key, names: { en: key.toUpperCase() }, subs });
  const found = genreIndex({
    genres: [genre('pop', genre('city'), genre('Bad')), genre('Rock', genre('hard')), genre('jazz', genre('city'))],
  });
  expect(found?.mains).toEqual(['pop', 'jazz']);
  expect(found?.idx['city']).toEqual({ names: { en: 'CITY' }, main: 'pop', is_main: false });
  expect(found?.idx['pop']?.subs).toEqual(['city']);
  expect(found?.idx['hard']).toBeUndefined();
  expect([genreIndex({ genres: [] }), genreIndex(null), genreIndex({ genres: [genre('A')] })]).toEqual([
    null,
    null,
    null,
  ]);

  const tools = Array.from({ length: 501 }, (_, n) => ({ id: `tool-${n}` }));
  expect(aiIndex({ schema: 'ai-tools-1', tools })?.ids).toHaveLength(500);
  expect(aiIndex({ schema: 'ai-tools-2', tools })).toBeNull();
  const named = [
    { id: 'a', name: ` ${'x'.repeat(50)}` },
    { id: 'a', name: 'Second' },
    { id: 'B' },
    { id: 'c', hidden: 1 },
  ];
  expect(aiIndex({ schema: 'ai-tools-1', tools: named })?.idx).toEqual({
    a: { name: 'x'.repeat(40), hidden: false },
    c: { name: 'c', hidden: false },
  });
});

test.each<[kept: string, hidden: string[], picked: string]>([
  ['udio', [], 'udio'],
  ['udio', ['udio'], 'suno'],
  ['gone', ['suno'], 'first'],
  ['', ['first', 'suno', 'udio'], ''],
])('of the AI tools, with %j chosen last and %j hidden, %j is proposed', async (kept, hidden, picked) => {
  vi.stubGlobal('localStorage', { getItem: () => kept });
  const { aiPick } = await import('./lists.ts');
  const { S } = await import('./state.ts');
  S.aiIds = ['first', 'suno', 'udio'];
  S.aiIdx = Object.fromEntries(S.aiIds.map((id) => [id, { name: id, hidden: hidden.includes(id) }]));
  expect(aiPick()).toBe(picked);
});

test('the title codes are asked for once, and again after a failure', async () => {
  const { titleCodes } = await import('./lists.ts');
  const ask = vi.fn().mockResolvedValueOnce(new Response('', { status: 500 }));
  ask.mockResolvedValueOnce(Response.json({ genres: { po: 'pop' } }));
  vi.stubGlobal('fetch', ask);
  expect(await Promise.all([titleCodes(), titleCodes()])).toEqual([null, null]);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(await titleCodes()).toEqual({ genres: { po: 'pop' } });
  await titleCodes();
  expect(ask).toHaveBeenCalledTimes(2);
});
