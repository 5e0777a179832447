// The minute of a deployment with many sites: what has to be done is done, nothing is taken for gone that only can't be
// read, and one run never asks more of the platform than it gives.
import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import { distFolder, type Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { feedSlot } from './scheduled.ts';

const MINUTE = 60_000;
const REGISTRY = '_sites/index.json';
const OUTGOING_MAX = 50;
const SKIN = '<!doctype html><html><body>{{menu}}{{content}}{{player}}<!-- new --></body></html>';

let folder: string;
let ready: ReadySite;
let site: Site;
let service: Service;

beforeAll(async () => {
  // The program as it will be when it has a gallery skin.
  folder = await mkdtemp(join(tmpdir(), 'build-'));
  // A copy, so that the added skin doesn't get into the build that other tests use.
  await cp(join(distFolder(), 'site'), folder, { recursive: true });
  await mkdir(join(folder, 'public/_skins/gallery'), { recursive: true });
  await writeFile(join(folder, 'public/_skins/gallery/tide.html'), SKIN);
  const made = await readySite({ build: folder, env: { TVR_MULTI: '1' } });
  ready = made;
  ({ site, service } = made);
});
afterAll(async () => {
  // `ready` is unset when `beforeAll` failed on the way; the folder has to go all the same.
  await ready?.close();
  await rm(folder, { recursive: true, force: true });
});
// `fill` writes the list past the program, which remembers it for 30 seconds. A minute between the
// tests keeps one from running on the list of the one before.
beforeEach(() => site.later(MINUTE));

const put = (key: string, value: object) => site.bucket.put(key, JSON.stringify(value));
/**
 * The marks lie outside the sites' own parts of the bucket, one key for each site that has
 * something left to do.
 */
const marks = async () => Object.keys(await site.contents()).filter((key) => key.startsWith('_todo/'));

/** Writes the list of sites, each known to the service and with what else it has. */
async function fill(names: string[], objects: Record<string, object> = {}) {
  const sites = Object.fromEntries(names.map((name, i) => [name, { t: `2026-01-01T00:00:${i}`, title: name }]));
  await put(REGISTRY, { v: 1, origin: site.url, sites });
  const link = { v: 1, site_secret: '0'.repeat(64), site_id: 's_1234', status: 'ok', origin: site.url };
  // An entry in `objects` with the key `meta/tvr.json` would replace the link to the service, as
  // it is spread last.
  for (const [key, value] of Object.entries({ 'meta/tvr.json': link, ...objects })) {
    await Promise.all(names.map((name) => put(`s/${name}/${key}`, value)));
  }
}

test('a service that was away for long is not asked for everything at once', async () => {
  // Each has two things to tell it.
  const names = Array.from({ length: 30 }, (_, i) => `many-${i}`);
  // 30 sites with two things each make 60, more than the 50 requests that one run may send.
  await fill(names, { 'meta/ping_pending': {}, 'meta/todo_commit': {} });
  await Promise.all(names.map((name) => site.bucket.put(`_todo/${name}`, '1')));
  await site.later(3 * MINUTE);
  const back = service.answer('POST /api/v1/ping', { status: 200, json: { ok: true } });
  let runs = 0;
  // The bound of 20 ends the loop if marks never go away. Within it each run must send something,
  // so none may pass without progress.
  for (; (await marks()).length > 0 && runs < 20; runs++) {
    const before = service.requests.length;
    await site.scheduled();
    const asked = service.requests.length - before;
    expect(asked).toBeGreaterThan(0);
    expect(asked).toBeLessThanOrEqual(OUTGOING_MAX);
  }
  back();
  expect(runs).toBe(5);
  // A mark that is gone doesn't prove that the work was done, so the sites' own notes are looked
  // for as well.
  const owed = Object.keys(await site.contents()).filter((key) => /^s\/many.*\/(ping_pending|todo_)/.test(key));
  expect(owed).toEqual([]);
});

test('the mark of a site that is gone goes, that of the newest site stays', async () => {
  await fill(['old']);
  // Makes the program remember a list with only `old` in it. `new` is then added behind its back,
  // so a run that trusted its memory would take the mark of `new` for one of a site that is gone.
  await site.client().get('/s/old/api/version');
  await fill(['old', 'new'], { 'meta/todo_register': {} });
  // The next try lies far in the future, so the run can't finish this work and the mark has to
  // stay.
  await site.bucket.put('s/new/meta/todo_register', '', { customMetadata: { next: '2999-01-01T00:00:00Z' } });
  for (const name of ['new', 'gone']) await site.bucket.put(`_todo/${name}`, '1');
  await site.scheduled();
  expect(await marks()).toEqual(['_todo/new']);
});

test('a list of sites that can’t be read is none without sites', async () => {
  await site.bucket.put(REGISTRY, '{"v":1,"sites":');
  const before = await site.contents();
  // The mark left by the test before is needed here: a run that took the broken list for an empty
  // one would delete it.
  expect(before).toHaveProperty('_todo/new');
  await site.scheduled();
  // The visit must fail. Making a first site here would write a new list over the broken one.
  expect((await site.client().get('/')).status).toBe(500);
  expect(await site.contents()).toEqual(before);
});

test('a site whose mark got lost is looked after within a day', async () => {
  await fill(['lost'], { 'meta/todo_register': {} });
  // No mark is written, so only the site's own minute of the day, worked out from its name, can
  // find it. One minute earlier the work is still there.
  await site.scheduled(feedSlot('multi:lost') * MINUTE - MINUTE);
  expect(await site.contents()).toHaveProperty('s/lost/meta/todo_register');
  await site.scheduled(feedSlot('multi:lost') * MINUTE);
  expect(await site.contents()).not.toHaveProperty('s/lost/meta/todo_register');
});

test('gallery skins are renewed, five sites in a run, and own skins stay', async () => {
  const names = Array.from({ length: 7 }, (_, i) => `skin-${i}`);
  const look = (source: object) => ({
    skin: 'tide',
    skins: ['tide'],
    skins_meta: { tide: { version: '1.0.0', ...source } },
  });
  await fill(names, { 'meta/ui.json': look({ source: 'gallery' }) });
  // Without a `source` the skin counts as the site's own, although it has the same name as the one
  // in the gallery.
  await put('s/skin-0/meta/ui.json', look({}));
  for (const name of names) await site.bucket.put(`s/${name}/skins/tide.html`, 'old');
  // Removes what earlier runs noted about the skins, so that the renewal starts from the
  // beginning.
  await site.bucket.delete('_skins_gv.json');
  const renewed = async () => {
    const texts = await Promise.all(
      names.map(async (name) => (await site.bucket.get(`s/${name}/skins/tide.html`))!.text()),
    );
    return texts.map((text) => text === SKIN);
  };
  await site.scheduled();
  // The first run looks at `skin-0` to `skin-4`. `skin-0` takes one of the five places though its
  // skin stays, so only four are renewed and two wait for the next run.
  expect(await renewed()).toEqual([false, true, true, true, true, false, false]);
  await site.scheduled();
  expect(await renewed()).toEqual([false, true, true, true, true, true, true]);
  const state = await site.bucket.head('_skins_gv.json');
  await site.scheduled();
  // With all sites done a further run writes nothing, which the unchanged time of the upload
  // shows.
  expect((await site.bucket.head('_skins_gv.json'))!.uploaded).toEqual(state!.uploaded);
});
