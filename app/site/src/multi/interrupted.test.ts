// The platform may end a request or refuse a write at any moment. Here every single write of a creation and of a deletion
// fails once, alone or with all that follow, and the next attempt or the clock has to bring about the same end.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Service } from '../../../../local/service/index.ts';
import { WHOLE } from '../../../../local/site/front.ts';
import type { Answer, Client, Site } from '../../../../local/site/index.ts';
import { type ReadySite, readySite } from '../../../../local/site/ready.ts';
import { expectOk, onSite } from '../../../../local/site/seed.ts';
import type { Database } from '../store/db.ts';
import type { Registry } from './registry.ts';

const MINUTE = 60_000;
const REGISTRY = '_sites/index.json';
/** How many writes fail: one, or all from there on. */
const CUTS = [1, 0];

let ready: ReadySite;
let service: Service;
let site: Site;
let artist: Client;

beforeAll(async () => {
  const made = await readySite({ env: { TVR_MULTI: '1' } });
  ({ site, service } = made);
  ready = made;
  artist = onSite(site, made.artist, 'home', { [WHOLE]: '1' });
});
afterAll(() => ready?.close());

/**
 * Every attempt gets a site of its own, so nothing that an earlier one left behind can help or
 * disturb it.
 */
let names = 0;
const newName = () => `number-${++names}`;
const read = async <T>(key: string) => (await site.bucket.get(key))?.json<T>();
const keysOf = async (...prefixes: string[]) =>
  Object.keys(await site.contents()).filter((key) => prefixes.some((prefix) => key.startsWith(prefix)));

/** Asks until it is done, as a person would, and lets the clock go on for a quarter of an hour. */
async function run(ask: () => Promise<Answer>, from?: number, count?: number): Promise<number> {
  // Sets which write is the first to fail, counted from 0, and how many do. The call without
  // arguments further down lets writes through again and returns how many there were.
  await site.refuseWrites(from, count);
  const { status } = await ask();
  const writes = await site.refuseWrites();
  // The second attempt runs with writes working again and has to succeed. An answer below 500 is
  // not asked again: what is still missing then is left to the scheduled runs.
  if (status >= 500) expectOk(await ask());
  // The first minute is enough for `cronCreations` to regard an unfinished creation as cut off.
  // The steps add up to 14 minutes, with one scheduled run after each.
  for (const minutes of [1, 1, 11, 1]) {
    await site.later(minutes * MINUTE);
    await site.scheduled();
  }
  return writes;
}

/** Does it once undisturbed and then with each write failing; `end` tells what is there in the end. */
async function interrupt(
  count: number,
  act: (name: string) => Promise<() => Promise<Answer>>,
  end: (name: string) => Promise<object>,
) {
  const name = newName();
  // `act` prepares the site before `run` starts to count, so the writes of the preparation neither
  // count nor fail.
  const writes = await run(await act(name));
  // With no writes the loop below would not run and the test would pass without having tried
  // anything.
  expect(writes).toBeGreaterThan(2);
  const undisturbed = await end(name);
  // With 5 writes undisturbed, `from` goes from 0 to 4, so each of them is once the first to fail.
  for (let from = 0; from < writes; from++) {
    const name = newName();
    await run(await act(name), from, count);
    // `from` is in both objects so that a failure tells at which write the end came out
    // differently.
    expect({ from, ...(await end(name)) }).toEqual({ from, ...undisturbed });
  }
  return undisturbed;
}

const create = async (name: string) => () =>
  artist.ask('POST', '/api/admin/multi/new', { title: `Harp ${name}`, handle: name, stay: true });

test.each(CUTS)('a creation that can’t make a write ends as any other (%i)', async (count) => {
  const end = async (name: string) => {
    // The times differ from run to run and are left out. The rest is compared as text with the
    // name replaced, so `{"title":"Harp number-3"}` becomes `{"title":"Harp …"}`, and a `setup`
    // that was never cleared would show.
    const { t, sub_at, pv_at, ...entry } = (await read<Registry>(REGISTRY))!.sites[name]!;
    const link = await read<Record<string, unknown>>(`s/${name}/meta/tvr.json`);
    return {
      entry: JSON.stringify(entry).replace(name, '…'),
      name: (await read<Database>(`s/${name}/meta/db.json`))?.site.name.replace(name, '…'),
      status: link?.['status'],
      wish: link?.['want_handle'],
      handle: service.sites.find(({ url }) => url.endsWith(`/s/${name}`))?.handle === name,
      owed: await keysOf(`s/${name}/meta/todo`, `_todo/${name}`),
    };
  };
  expect(await interrupt(count, create, end)).toEqual({
    entry: '{"title":"Harp …"}',
    name: 'Harp …',
    status: 'ok',
    wish: undefined,
    handle: true,
    owed: [],
  });
});

/** A site with a song, alone in its deployment or not. */
const remove = (isLast: boolean) => async (name: string) => {
  expectOk(await artist.ask('POST', '/api/admin/multi/new', { name, stay: true }));
  const song = {
    id: 't_1',
    title: 'Ebb',
    artist: null,
    genres: ['lofi'],
    duration: 60,
    has_audio: true,
    created_at: '',
  };
  const about = { name, artist_name: name, default_lang: 'en', description: '', artists: [] };
  const albums = { a_1: { id: 'a_1', title: 'Tides', track_ids: ['t_1'] } };
  await site.bucket.put(
    `s/${name}/meta/db.json`,
    JSON.stringify({ v: 2, vis2: 1, site: about, tracks: { t_1: song }, albums }),
  );
  await site.bucket.put(`s/${name}/audio/t_1`, 'sound');
  if (isLast) {
    // `deleteChannel` keeps the files if no other site is listed, so the list is cut down to this
    // one. The spread keeps the rest of the registry, with the deletions recorded so far.
    const registry = (await read<Registry>(REGISTRY))!;
    const sites = { [name]: registry.sites[name] };
    await site.bucket.put(REGISTRY, JSON.stringify({ ...registry, sites }));
    await site.later(MINUTE);
  }
  return () => artist.ask('POST', '/api/admin/multi/delete', { site: name, confirm: name });
};

test.each(CUTS)('a deletion that can’t make a write ends as any other (%i)', async (count) => {
  const end = async (name: string) => {
    const registry = (await read<Registry>(REGISTRY))!;
    const { files, close, purged } = registry.gone![name]!;
    const isKnown = service.sites.some(({ url }) => url.endsWith(`/s/${name}`));
    const left = await keysOf(`s/${name}/`, `_todo/${name}`);
    return { isListed: name in registry.sites, isKnown, left, files, close, isDone: Boolean(purged) };
  };
  // `left` can only be empty once `close` is no longer pending, because `purge` spares the link
  // until the service has been told.
  const gone = { isListed: false, isKnown: false, left: [], files: 'purge', close: 'done', isDone: true };
  expect(await interrupt(count, remove(false), end)).toEqual(gone);
});

test.each(CUTS)('the last site keeps its files, whichever write fails (%i)', async (count) => {
  const end = async (name: string) => {
    const { files, close, purged } = (await read<Registry>(REGISTRY))!.gone![name]!;
    const list = await read<{ tracks: object[] }>(`s/${name}/audio/_list.json`);
    const link = await read<{ closed?: object }>(`s/${name}/meta/tvr.json`);
    const sound = await (await site.bucket.get(`s/${name}/audio/t_1`))?.text();
    return { files, close, isDone: Boolean(purged), tracks: list?.tracks, isClosed: Boolean(link?.closed), sound };
  };
  // The list is made from the database: an artist of null becomes an empty text, the album is
  // found through its `track_ids`, and the image is named although none was stored.
  const tracks = [{ id: 't_1', file: 'audio/t_1', image: 'images/t_1', title: 'Ebb', artist: '', album: 'Tides' }];
  // `closed` in the link is written after the song list, so a cut between the two has to be made
  // good by a later `keepFiles`.
  const kept = { files: 'keep', close: 'done', isDone: true, tracks, isClosed: true, sound: 'sound' };
  expect(await interrupt(count, remove(true), end)).toEqual(kept);
});
