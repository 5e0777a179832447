// The document that the visitor page searches for words of lyrics.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Site, startSite } from '../../../../local/site/index.ts';

const TIME = '00:00:01,000 --> 00:00:02,000';
const created_at = '2026-01-01T00:00:00Z';
/**
 * Defaults for each song; store() spreads a song's own fields last, so they can override these.
 */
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
  // With no songs the fingerprint is the hash of an empty join, hence a constant.
  expect(none.json).toEqual({ v: 1, fp: 'e3b0c44298fc1c14', l: {} });
  expect(none.headers.get('cache-control')).toBe('public, max-age=300');

  // 'lost' gets no lyrics file. makePiece gives it an empty piece, which counts towards the
  // fingerprint but adds no entry to l, so the index still passes for complete.
  const shown = { sung: { lyrics_v: '11111111' }, long: { lyrics_v: '22222222' }, lost: { lyrics_v: '33333333' } };
  const unheard = {
    hidden: { lyrics_v: '44444444', tvr: false, hide: true },
    silent: { lyrics_v: '44444444', has_audio: false },
    held: { lyrics_v: '44444444', pub_at: '2999-01-01T00:00:00Z' },
  };
  await store({ ...shown, ...unheard, wordless: {} });
  for (const id of Object.keys(unheard)) await write(id, `${TIME}\nNobody knows`);
  // "Over" comes twice. The number, time and blank lines between are dropped, so the second equals
  // the last kept line and is skipped.
  await write('sung', `\ufeff1\r\n${TIME}\r\n<i>Over</i>\r\n\r\n2\r\n${TIME}\r\nOver\r\n{\\an8}the harbour\r\n`);
  await write('long', `1\n${TIME}\n${'a'.repeat(20_000)}`);
  const first = await ask('?v=abc');
  expect(first.json.l).toEqual({ sung: 'Over\nthe harbour', long: 'a'.repeat(12_000) });

  // The file changes but its version doesn't, so the fingerprint stays and the stored bytes are
  // sent.
  await write('sung', `1\n${TIME}\nUnder the hills`);
  await store(shown);
  expect((await ask()).text).toBe(first.text);
  await store({ ...shown, sung: { lyrics_v: '55555555' } });
  expect((await ask()).json.l.sung).toBe('Under the hills');
  expect(await site.client().ask('HEAD', '/api/lyrics')).toMatchObject({ status: 200, text: '' });
});

test('new words join the old ones; of very many at once some come with the next request', async () => {
  const ids = Array.from({ length: 205 }, (_, i) => `t_${String(i).padStart(3, '0')}`);
  // The quotes, the dash and the Hangul take several bytes each. Pieces are cut by sizes in bytes,
  // so counting characters instead would tear the entries apart.
  await Promise.all(ids.map((id) => write(id, `1\n${TIME}\n“${id}” – 바다`)));
  await store(Object.fromEntries(ids.map((id) => [id, { lyrics_v: '66666666' }])));
  // Of 205 missing files one request reads 200. The fingerprint of those held differs from the
  // wanted one, hence no-store; the next request reads the other 5.
  const some = await ask();
  expect([Object.keys(some.json.l).length, some.headers.get('cache-control')]).toEqual([200, 'no-store']);
  const all = await ask();
  expect(all.json.l).toEqual(Object.fromEntries(ids.map((id) => [id, `“${id}” – 바다`])));
  expect(all.headers.get('cache-control')).toBe('public, max-age=300');

  // The version stays, so the old piece is used. Only t_007 names a new version and is read.
  await write(ids[0]!, 'Not read again');
  await write(ids[7]!, `1\n${TIME}\nNew`);
  await store(
    Object.fromEntries(ids.slice(0, 9).map((id, i) => [id, { lyrics_v: i === 7 ? '77777777' : '66666666' }])),
  );
  const { l } = (await ask()).json;
  expect([Object.keys(l).length, l[ids[0]!], l[ids[7]!]]).toEqual([9, `“${ids[0]}” – 바다`, 'New']);
});
