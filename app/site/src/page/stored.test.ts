// When a stored page counts, and that nothing half-read is kept.
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WHOLE } from '../../../../local/site/front.ts';
import { distFolder, startSite } from '../../../../local/site/index.ts';
import { loneSite, type ReadySite } from '../../../../local/site/ready.ts';
import type { Env } from '../common/env.ts';
import { TROUBLE } from '../testing/trouble.ts';
import { dropPage, storePage } from './stored.ts';

/**
 * The tests up to the last one share this site, and what they change in it stays for the next.
 */
let ready: ReadySite;
const titleOf = (page: string) => /<title>(.*?)<\/title>/.exec(page)?.[1];

beforeAll(async () => {
  ready = await loneSite({ front: TROUBLE, songs: [{ title: 'Tide' }] });
});
// If the start failed there is nothing to close, and the first error stays the one to read.
afterAll(() => ready?.close());

test('what one request could not read is read by the next', async () => {
  const { site, songs } = ready;
  const ask = (trouble = '') => site.client().get(`/song/${songs[0]}`, trouble ? { 'x-trouble': trouble } : {});
  const given = new AbortController();
  const lost = fetch(`${site.url}/song/${songs[0]}`, {
    headers: { 'x-trouble': 'hang /_app/lang-seo/' },
    signal: given.signal,
  });
  // The abort below rejects this promise, and a rejection that nobody handles would fail the run.
  lost.catch(() => {});
  // The page is stored before its texts are read.
  await expect.poll(async () => (await site.bucket.head('meta/page.html'))?.customMetadata?.['stamp']).toBeTruthy();
  // The stamp has shown up by now, so the request ends after its page was stored and while its
  // texts still hang.
  given.abort();

  // Where a text could not be read, its key stands in the page.
  expect((await ask('fail /_app/lang-seo/')).text).toContain('nav.home');
  // Had the instance kept the hanging or the failed read, this request would wait as well or show
  // the key again.
  const { status, text } = await ask();
  expect([status, titleOf(text)]).toEqual([200, expect.stringContaining('Tide')]);
  expect(text).not.toContain('nav.home');
});

test.each(['/_skins/dark', 'meta/tvr.json'])('a page that was drawn without %s is not stored', async (what) => {
  const { site, artist } = ready;
  const page = () => site.bucket.head('meta/page.html');
  // No page of this instance has needed this skin before.
  await artist.ask('PUT', '/api/admin/skin', { name: 'dark' });
  // `what` makes the text differ from row to row, so each row really changes the site.
  await artist.ask('PUT', '/api/admin/site', { description: `Without ${what}` });
  const before = (await page())?.etag;
  const { status, text } = await site.client().get('/songs', { [WHOLE]: '1', 'x-trouble': `fail ${what}` });
  // The visitor still gets a page: for a skin that cannot be read, loadSkin falls back to a
  // minimal one.
  expect([status, text.includes('tvr-data')]).toEqual([200, true]);
  expect((await page())?.etag).toBe(before);
  // Another change ends what the instance remembers.
  await artist.ask('PUT', '/api/admin/site', { description: `With ${what}` });
  await site.client().get('/songs', { [WHOLE]: '1' });
  // The same request without trouble does store a page, so it was the failed read that prevented
  // it above.
  expect((await page())?.etag).not.toBe(before);
});

test.each([true, false])(
  'a page that was being stored when it went out of date is gone (one before it: %s)',
  async (had) => {
    const { bucket } = ready.site;
    const env = { BUCKET: bucket } as unknown as Env;
    if (had) await bucket.put('meta/page.html', 'earlier');
    else await bucket.delete('meta/page.html');
    // Taken before the drop, as by a request that began to draw earlier; storePage can tell from
    // it that the page has changed since. It is null when there was none.
    const before = (await bucket.head('meta/page.html')) as R2Object | null;
    await dropPage(env);
    await storePage(env, 'late', { stamp: 'old' }, before);
    // Holds whether nothing is left or something without a stamp; only the late page would bring
    // one.
    expect((await bucket.head('meta/page.html'))?.customMetadata?.['stamp']).toBeUndefined();
  },
);

test('another build draws the stored pages anew, the same one does not', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'build-'));
  const [data, build] = [join(folder, 'data'), join(folder, 'site')];
  // Each call is a fresh start on the same data, so only what was stored carries over. An equal
  // upload time means that the page was not stored again.
  const seen = async () => {
    const site = await startSite({ data, build });
    try {
      const { text } = await site.client().get('/songs', { [WHOLE]: '1' });
      const page = (await site.bucket.head('meta/page.html'))!;
      expect(page.customMetadata?.['stamp']).toBeTruthy();
      return { text, at: page.uploaded.getTime() };
    } finally {
      // Also stops the site when an expectation fails, before the folder is removed.
      await site.stop();
    }
  };
  try {
    // Works on a copy, since the skin in it is changed below.
    cpSync(join(distFolder(), 'site'), build, { recursive: true, filter: (path) => !path.endsWith('/fonts') });
    const first = await seen();
    expect((await seen()).at).toBe(first.at);

    const skin = join(build, 'public/_skins/light.html');
    writeFileSync(skin, `${readFileSync(skin, 'utf8')}<p>A new line</p>`);
    const { worker } = await import(new URL('../../../../scripts/build/site.mjs', import.meta.url).href);
    // A built-in skin's text is not part of the stamp. Only the new build's own mark in it tells
    // that the stored page is out of date.
    await worker(join(import.meta.dirname, '../..'), build, join(build, 'public/_skins'));
    expect(first.text).not.toContain('A new line');
    expect((await seen()).text).toContain('A new line');
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});
