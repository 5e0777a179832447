// The document that the visitor page searches for words of lyrics.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Site, startSite } from '../../../../local/site/index.ts';

const TIME = '00:00:01,000 --> 00:00:02,000';
const created_at = '2026-01-01T00:00:00Z';
const song = { title: 'Song', artist: null, genres: ['lofi'], duration: 60, has_audio: true, tvr: true, created_at };

let site: Site;
beforeAll(async () => {
  site = await startSite();
});
afterAll(() => site?.stop());

/** Stores a site with these songs; each has lyrics of the version that it names. */
const store = (songs: Record<string, object>) => {
  const tracks = Object.fromEntries(Object.entries(songs).map(([id, fields]) => [id, { id, ...song, ...fields }]));
  const about = { name: 'Tide', artist_name: 'Tide', default_lang: 'en', description: '', artists: [] };
  return site.bucket.put('meta/db.json', JSON.stringify({ v: 2, vis2: 1, site: about, tracks, albums: {} }));
};
const write = (id: string, lyrics: string) => site.bucket.put(`lyrics/${id}`, lyrics);
const ask = (query = '') => site.client().get(`/api/lyrics${query}`);

test('it holds the words of all songs that can be heard, and is made anew only when they change', async () => {
  const none = await ask();
  expect(none.json).toEqual({ v: 1, fp: 'e3b0c44298fc1c14', l: {} });
  expect(none.headers.get('cache-control')).toBe('public, max-age=300');

  const shown = { sung: { lyrics_v: '11111111' }, long: { lyrics_v: '22222222' }, lost: { lyrics_v: '33333333' } };
  const unheard = {
    hidden: { lyrics_v: '44444444', tvr: false, hide: true },
    silent: { lyrics_v: '44444444', has_audio: false },
    held: { lyrics_v: '44444444', pub_at: '2999-01-01T00:00:00Z' },
  };
  await store({ ...shown, ...unheard, wordless: {} });
  for (const id of Object.keys(unheard)) await write(id, `${TIME}\nNobody knows`);
  await write('sung', `\ufeff1\r\n${TIME}\r\n<i>Over</i>\r\n\r\n2\r\n${TIME}\r\nOver\r\n{\\an8}the harbour\r\n`);
  await write('long', `1\n${TIME}\n${'a'.repeat(20_000)}`);
  const first = await ask('?v=abc');
  expect(first.json.l).toEqual({ sung: 'Over\nthe harbour', long: 'a'.repeat(12_000) });

  await write('sung', `1\n${TIME}\nUnder the hills`);
  await store(shown);
  expect((await ask()).text).toBe(first.text);
  await store({ ...shown, sung: { lyrics_v: '55555555' } });
  expect((await ask()).json.l.sung).toBe('Under the hills');
  expect(await site.client().ask('HEAD', '/api/lyrics')).toMatchObject({ status: 200, text: '' });
});
