// Where the names of the AI tools come from.
import { afterEach, expect, test, vi } from 'vitest';
import type { Env } from '../common/env.ts';
import { aiToolIndex, loadAiTools, pickAiToolNames } from './aitools.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * The schema must be the one that `aiToolIndex` accepts, or every list here would count as none.
 */
const list = (...tools: object[]) => ({ schema: 'ai-tools-1', tools });

/** What a page calls the tool when the service answers this and the bucket holds that. */
async function nameOf(
  answer: () => Promise<Response> | Response,
  stored?: object,
  base = 'https://tavrin.test/api/v1/',
) {
  const ask = vi.fn(async () => answer());
  vi.stubGlobal('fetch', ask);
  // Without `stored` the map is built from undefined and starts empty, so `kept` below is null
  // unless a list was written.
  const bucket = new Map(stored && [['meta/ai-tools.json', JSON.stringify(stored)]]);
  const BUCKET = {
    get: async (key: string) => (bucket.has(key) ? { text: async () => bucket.get(key) } : null),
    put: async (key: string, value: string) => bucket.set(key, value),
  };
  const index = await loadAiTools({ BUCKET, TVR_API_BASE: base } as unknown as Env);
  const kept = JSON.parse(bucket.get('meta/ai-tools.json') ?? 'null');
  return { name: pickAiToolNames(index, ['suno'])['suno'], kept, asked: ask.mock.calls.length };
}

test('the service’s list counts first, then the last good copy, then the program’s own', async () => {
  const [fresh, old] = [list({ id: 'suno', name: 'Fresh' }), list({ id: 'suno', name: 'Old' })];
  expect(await nameOf(() => Response.json(fresh), old)).toEqual({ name: 'Fresh', kept: fresh, asked: 1 });
  // A failed request, an error status, a foreign schema and an oversized body. In the last, the
  // note alone fills the 64 KiB allowed and the JSON around it goes over.
  for (const bad of [
    () => Promise.reject(new Error('down')),
    () => new Response('no', { status: 500 }),
    () => Response.json({ ...fresh, schema: 'ai-tools-2' }),
    () => Response.json({ ...fresh, note: 'x'.repeat(65_536) }),
  ]) {
    // `kept` shows that a bad answer never overwrites the good copy.
    expect(await nameOf(bad, old)).toEqual({ name: 'Old', kept: old, asked: 1 });
    expect(await nameOf(bad)).toEqual({ name: 'Suno', kept: null, asked: 1 });
  }
  // An empty base doesn't start with https, so `fetch` isn't called even though it would have
  // answered well.
  expect(await nameOf(() => Response.json(fresh), old, '')).toEqual({ name: 'Old', kept: old, asked: 0 });
});

test('a list is cleaned, and a tool that it does not know keeps a name', () => {
  const index = aiToolIndex(
    list(
      { id: 'a', name: 'x'.repeat(60) },
      { id: 'a', name: 'Second' },
      { id: 'b', name: '  ', hidden: true },
      { id: 'NO' },
    ),
  );
  // Sixty letters are cut to 40, the second `a` loses to the first, a blank name gives way to the
  // id, and capitals make `NO` no id.
  expect(index).toEqual({
    a: { name: 'x'.repeat(40), kind: '', hidden: false },
    b: { name: 'b', kind: '', hidden: true },
  });
  // `constructor` is a valid id that every plain object inherits; without the `Object.hasOwn`
  // check its name would come out as `Object`. `NO` and 3 are dropped.
  const names = pickAiToolNames(index, ['b', 'udio', 'unknown', 'constructor', 'NO', 3]);
  expect(names).toEqual({ b: 'b', udio: 'Udio', unknown: 'unknown', constructor: 'constructor' });
  // A list without one usable tool counts as no list, which lets `loadAiTools` go on to the stored
  // copy.
  expect(aiToolIndex(list({ id: 'NO' }))).toBeUndefined();
});
