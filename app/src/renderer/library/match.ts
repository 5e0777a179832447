// Matches the playlists on this computer with the member's on the service. First the computer takes in what the service
// has, in one go; then it sends its own changes, one call after another. What the listener changes meanwhile stays marked.
import type { Answer } from '../../bridge/kinds.ts';
import type { PlaylistArgs, PlaylistStep } from '../../playlists/bridge.ts';
import { isCat } from '../frame/catalog.ts';
import type { TrackId } from '../frame/state.ts';
import { isNumberOf, type MyPlaylist, type Shared } from './state.ts';

/** A playlist is public from so many songs on. */
export const PL_MIN = 10;
/** The service takes so many songs of a playlist. */
const MOST = 500;

/** The computer's side. `base` is the service's address. */
export type Here = { my: MyPlaylist[]; myGone: number[]; base: string };
export type Ask = (step: PlaylistStep, args?: PlaylistArgs) => Promise<Answer<Record<string, unknown>>>;
/** `warn`: so many stay private because they are too short. */
type Outcome = { up: number; down: number; warn: number };

type There = Map<number, Shared>;

/** Rejects with the code of the first call that fails. `save` is called whenever the computer's side has changed. */
export async function matchPlaylists(here: Here, ask: Ask, save: () => void): Promise<Outcome> {
  const call = async (step: PlaylistStep, args?: PlaylistArgs) => {
    const answer = await ask(step, args);
    if (!answer.ok) throw new Error(answer.error || step);
    return answer;
  };
  const list = async (): Promise<There> => readLists((await call('list')).playlists);

  const there = await list();
  const deleted = new Set(here.myGone);
  const done: Outcome = { up: 0, down: takeIn(here, there), warn: 0 };
  save();

  while (here.myGone.length) {
    const sid = here.myGone[0]!;
    if (there.has(sid)) await call('delete', { sid });
    if (there.delete(sid) && deleted.has(sid)) done.up++;
    here.myGone = here.myGone.filter((one) => one !== sid);
    save();
  }

  for (const p of [...here.my]) {
    const isNew = p.sid === undefined && p.tr.some(isCat);
    if ((p.dirty || isNew) && here.my.includes(p)) await send(p);
  }
  return done;

  async function send(p: MyPlaylist): Promise<void> {
    const wanted = shared(p);
    const short = wanted.is_public && wanted.track_ids.length < PL_MIN;
    const mine = { ...wanted, is_public: wanted.is_public && !short };
    const { title, track_ids: ids, lang, is_public } = mine;
    const sid = there.has(p.sid!) ? p.sid! : await create(p, title);
    const theirs = there.get(sid)!;
    try {
      if (!same({ ...theirs, is_public }, mine)) await call('set', { sid, title, ids, pl_lang: lang });
      if (theirs.is_public !== is_public) await call(is_public ? 'public' : 'private', { sid });
    } catch (error) {
      // Perhaps only the answer was lost. What has arrived counts as sent, or the next change there would be undone.
      const now: Partial<Shared> = (await list().catch(() => undefined))?.get(sid) ?? {};
      const arrived = Object.entries(mine).filter(([key, value]) => same(now[key as keyof Shared], value));
      p.was = { ...theirs, ...Object.fromEntries(arrived) };
      save();
      throw error;
    }
    if (short) done.warn++;
    if (same(shared(p), wanted)) settle(Object.assign(p, { pub: is_public }), here);
    else p.was = mine;
    save();
    done.up++;
  }

  async function create(p: MyPlaylist, title: string): Promise<number> {
    const { playlist } = await call('create', { title });
    const [made] = readLists([playlist]);
    if (!made) throw new Error('create');
    const [sid, theirs] = made;
    there.set(sid, theirs);
    Object.assign(p, { sid, was: theirs, dirty: 1 });
    if (!here.my.includes(p)) here.myGone.push(sid);
    save();
    return sid;
  }
}

/** Another member has signed in. What belongs to the one before stays on this computer and isn't sent for the other one. */
export function unlinkAll(here: Here): void {
  for (const p of here.my) if (p.sid) unlink(p);
  here.myGone = [];
}

function unlink(p: MyPlaylist): void {
  Object.assign(p, { sid: 0, pub: false, url: '', dirty: 0 });
  delete p.was;
}

/** The part of a playlist that the service knows. */
export function shared({ t, tr, pub, lang }: MyPlaylist): Shared {
  return { title: t, track_ids: tr.filter(isCat).slice(0, MOST), is_public: !!pub, lang: lang ?? '' };
}

export const nameOf = (title: string) => title.trim().toLowerCase();

/** The number that the next playlist on this computer gets. */
export function freeId(my: readonly MyPlaylist[]): number {
  return Math.max(0, ...my.map(({ id }) => id)) + 1;
}

/** Brings the computer's playlists up to date and answers how many were. Nothing can happen in between. */
function takeIn(here: Here, there: There): number {
  const linked = new Set(here.my.map(({ sid }) => sid));
  const free = [...there].filter(([sid]) => !linked.has(sid) && !here.myGone.includes(sid));
  for (const p of here.my) {
    if (there.has(p.sid!)) continue;
    const at = free.findIndex(([, { title }]) => nameOf(title) === nameOf(p.t));
    if (at < 0) continue;
    const [[sid, { title }]] = free.splice(at, 1) as [[number, Shared]];
    // As if it had been empty on both sides: so the songs of both come together.
    Object.assign(p, { sid, dirty: 1, was: { title, track_ids: [], is_public: false, lang: '' } });
  }

  let changed = 0;
  for (const p of [...here.my]) {
    const theirs = there.get(p.sid!);
    if (theirs) changed += Number(merge(p, theirs, here));
    else if (p.sid && !p.dirty) {
      changed++;
      // Songs that the service never had live on here.
      if (p.tr.length > shared(p).track_ids.length) unlink(p);
      else here.my = here.my.filter((one) => one !== p);
    }
  }
  joinTwins(here, there);

  for (const [sid, theirs] of free) {
    const p: MyPlaylist = { id: freeId(here.my), t: theirs.title, tr: theirs.track_ids, at: Date.now(), sid };
    here.my.push(Object.assign(p, { pub: theirs.is_public, lang: theirs.lang }));
    settle(p, here);
  }
  return changed + free.length;
}

/**
 * What has changed on one side since the last sync holds; what has changed on both is as it is here, but for the songs:
 * those added and removed on either side are added and removed. Answers whether anything is new here.
 */
function merge(p: MyPlaylist, theirs: Shared, here: Here): boolean {
  const mine = shared(p);
  // Without a memory of it everything here counts as changed.
  const before = p.dirty ? (p.was ?? theirs) : mine;
  const newer = <K extends keyof Shared>(key: K) => (same(mine[key], before[key]) ? theirs[key] : mine[key]);
  if (!same(theirs.track_ids, before.track_ids))
    p.tr = mergeSongs(p.tr, mine.track_ids, before.track_ids, theirs.track_ids);
  Object.assign(p, { t: newer('title'), pub: newer('is_public'), lang: newer('lang') });
  // The service has room for a song that it didn't have before.
  const more = !same(shared(p), theirs);
  if (p.dirty || more) Object.assign(p, { dirty: 1, was: theirs });
  else settle(p, here);
  return !same(shared(p), mine);
}

/** The order is the computer's where that has changed. Songs that the service doesn't list stay behind the others. */
function mergeSongs(all: TrackId[], mine: number[], before: number[], theirs: number[]): TrackId[] {
  const [here, then, there] = [new Set<TrackId>(mine), new Set(before), new Set(theirs)];
  const listed = same(mine, before)
    ? theirs
    : [
        ...mine.filter((id) => there.has(id) || !then.has(id)),
        ...theirs.filter((id) => !then.has(id) && !here.has(id)),
      ];
  return [...new Set([...listed, ...all.filter((id) => !here.has(id))])];
}

/** Playlists of one name become one, with the songs of all of them; what is left over on the service is deleted there. */
function joinTwins(here: Here, there: There): void {
  const first = new Map<string, MyPlaylist>();
  for (const b of here.my) {
    const a = first.get(nameOf(b.t));
    if (!a) {
      first.set(nameOf(b.t), b);
      continue;
    }
    if (there.has(b.sid!)) {
      if (there.has(a.sid!)) here.myGone.push(b.sid!);
      else a.sid = b.sid!;
    }
    a.tr = [...new Set([...a.tr, ...b.tr])];
    Object.assign(a, { pub: a.pub || b.pub, lang: a.lang || b.lang || '', dirty: 1, was: there.get(a.sid!) });
  }
  here.my = here.my.filter((p) => first.get(nameOf(p.t)) === p);
}

/** Both sides are the same now. */
function settle(p: MyPlaylist, { base }: Here): void {
  Object.assign(p, { dirty: 0, url: p.pub ? `${base}/playlist/${p.sid}` : '' });
  delete p.was;
}

function readLists(answer: unknown): There {
  if (!Array.isArray(answer)) throw new Error('list');
  const whole = answer.filter((one) => isNumberOf(one?.id) && typeof one.title === 'string');
  return new Map(
    whole.map(({ id, title, track_ids, is_public, lang }) => {
      const songs = new Set<number>(Array.isArray(track_ids) ? track_ids.filter(isNumberOf) : []);
      return [
        id,
        {
          title,
          track_ids: [...songs].slice(0, MOST),
          is_public: !!is_public,
          lang: typeof lang === 'string' ? lang : '',
        },
      ];
    }),
  );
}

/** Both hold the same in the same order. */
function same(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
