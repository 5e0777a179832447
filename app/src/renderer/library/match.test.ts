// Two sides before, what happens meanwhile, the calls that are made, two sides after.
import { describe, expect, test } from 'vitest';
import type { TrackId } from '../frame/state.ts';
import { type Ask, type Here, matchPlaylists } from './match.ts';
import type { MyPlaylist } from './state.ts';

/**
 * Runs `matchPlaylists` against a service that lives in memory, writes down each call and can fail
 * at a chosen one. Both sides are turned into short lines of text, so a case can state its whole
 * outcome in a few strings. The table of cases runs first, each again with every call cut in turn.
 * After it come lists over the limit, changes made in the middle of a sync, and long random games
 * between two computers and the web.
 */
type There = { id: number; title: string; track_ids: number[]; is_public?: boolean; lang?: string };

const upTo = (n: number, from = 1) => Array.from({ length: n }, (_, i) => i + from);

type Service = {
  lists: There[];
  last: number;
  calls: string[];
  /** The call that fails, counted from now on, and whether it arrives all the same. */
  cut?: { at: number; arrives: boolean } | undefined;
  /** Happens between a call and its answer. */
  meanwhile?: ((call: string) => void) | undefined;
  ask: Ask;
};

function serviceOf(lists: There[]): Service {
  // Each list is copied with the defaults filled in. Numbers given out by `create` start after
  // 100, so the first playlist made in a test is 101 and can't be mistaken for one that was there
  // before.
  const service: Service = {
    lists: lists.map((one) => ({ is_public: false, lang: '', ...one })),
    last: 100,
    calls: [],
    ask: (async (step, { sid, title = '', ids = [], pl_lang } = {}) => {
      // Gives 'set 5' for a call with a number, 'create Road' for one with only a title, and plain
      // 'list' when there is neither.
      const call = [step, sid ?? title].filter(Boolean).join(' ');
      service.calls.push(call);
      // `at` falls by one with every call, and the call that finds it at 0 is cut. With `at` 2 the
      // calls list and create go through and the third fails. After that it is negative, so one
      // cut hits one call only.
      const cut = service.cut && service.cut.at-- === 0 ? service.cut : undefined;
      // Lost on the way there: the call is already written down, but nothing on the service has
      // changed.
      if (cut && !cut.arrives) return { ok: false, error: 'net' };
      const one = service.lists.find(({ id }) => id === sid);
      let playlist: There | undefined;
      if (step === 'create') {
        playlist = { id: ++service.last, title, track_ids: [] };
        service.lists.push({ is_public: false, lang: '', ...playlist });
      } else if (step !== 'list' && !one) return { ok: false, error: 'err.not_found' };
      // Keeps the first 500 songs, the same limit as `MOST` in match.ts. The array is replaced and
      // not changed in place.
      if (step === 'set') Object.assign(one!, { title, track_ids: (ids as number[]).slice(0, 500), lang: pl_lang });
      if (step === 'public' || step === 'private') one!.is_public = step === 'public';
      if (step === 'delete') service.lists = service.lists.filter((list) => list !== one);
      // A deep copy, taken before `meanwhile` runs: the answer shows the service as it was at this
      // call, and the code under test can't change the service through it.
      const answer = structuredClone({ ok: true as const, playlists: service.lists, playlist });
      service.meanwhile?.(call);
      // Lost on the way back: the change above has been made, yet the caller sees the same error
      // as if it had not.
      return cut ? { ok: false, error: 'net' } : answer;
    }) as Ask,
  };
  return service;
}

/**
 * Playlists are numbered from 1 by position, and a case names only the fields that differ from a
 * clean, never synced 'Road'.
 */
const computer = (my: Partial<MyPlaylist>[], myGone: number[] = []): Here => ({
  my: my.map((one, i) => ({ id: i + 1, t: 'Road', tr: [], at: 1, ...one })),
  myGone,
  base: 'https://tavrin.test',
});

/** A playlist in one line: its name, its songs, and what is special about it. */
const ofHere = ({ my }: Here) =>
  my.map(({ t, tr, sid, pub, dirty }) =>
    [t, tr.join(' '), sid || '', pub && 'public', dirty && 'dirty'].filter(Boolean).join(' | '),
  );
/**
 * Writes the same form as `ofHere`, so that one expected line can serve for both sides when all
 * songs are known to the service.
 */
const ofThere = (lists: There[]) =>
  lists.map(({ id, title, track_ids, is_public }) =>
    [title, track_ids.join(' '), id, is_public && 'public'].filter(Boolean).join(' | '),
  );

type Case = {
  here: Partial<MyPlaylist>[];
  gone?: number[];
  there?: There[];
  /**
   * The exact calls in their order. The test also cuts each of them once, so a longer list here
   * means more runs.
   */
  calls: string[];
  mine: string[];
  theirs: string[];
  /** Sent, received, too short to be public. */
  done: [number, number, number];
};

const was = (track_ids: number[], more = {}) => ({ title: 'Road', track_ids, is_public: false, lang: '', ...more });
/**
 * Just as many songs as `PL_MIN` asks for, the shortest list that may be public; the case with
 * nine songs lies right below it.
 */
const ten = upTo(10);

/**
 * Take 'changed on both sides': the memory is 1 2 3, here it is 4 1 3, there 1 2 9. Song 3 was
 * removed there and 2 here, so both go; 4 and 9 are new and stay, which gives 4 1 9. The title
 * changed only there, so it becomes 'Way'. Public was switched on there, but three songs are too
 * few, hence the call 'private 5' and the last 1 in `done`.
 */
const CASES: Record<string, Case> = {
  'nothing new': {
    here: [{ tr: [1, 'L:a', 2], sid: 5 }, { t: 'My playlist' }],
    there: [{ id: 5, title: 'Road', track_ids: [1, 2] }],
    calls: ['list'],
    mine: ['Road | 1 L:a 2 | 5', 'My playlist'],
    theirs: ['Road | 1 2 | 5'],
    done: [0, 0, 0],
  },
  'a new one, public, with songs of this computer': {
    here: [{ tr: [...ten, 'L:a'], dirty: 1, pub: true }],
    calls: ['list', 'create Road', 'set 101', 'public 101'],
    mine: [`Road | ${ten.join(' ')} L:a | 101 | public`],
    theirs: [`Road | ${ten.join(' ')} | 101 | public`],
    done: [1, 0, 0],
  },
  'too short to be public': {
    here: [{ tr: upTo(9), dirty: 1, pub: true, sid: 5 }],
    there: [{ id: 5, title: 'Road', track_ids: upTo(9) }],
    calls: ['list'],
    mine: ['Road | 1 2 3 4 5 6 7 8 9 | 5'],
    theirs: ['Road | 1 2 3 4 5 6 7 8 9 | 5'],
    done: [1, 0, 1],
  },
  'changed on the service': {
    here: [{ tr: ['L:a', 1, 2], sid: 5, pub: true }],
    there: [{ id: 5, title: 'Way', track_ids: [3, 1] }],
    calls: ['list'],
    mine: ['Way | 3 1 L:a | 5'],
    theirs: ['Way | 3 1 | 5'],
    done: [0, 1, 0],
  },
  'changed on both sides': {
    here: [{ tr: [4, 1, 3], sid: 5, dirty: 1, was: was([1, 2, 3]) }],
    there: [{ id: 5, title: 'Way', track_ids: [1, 2, 9], is_public: true }],
    calls: ['list', 'set 5', 'private 5'],
    mine: ['Way | 4 1 9 | 5'],
    theirs: ['Way | 4 1 9 | 5'],
    done: [1, 1, 1],
  },
  'changed by a program that kept no memory: as it is here': {
    here: [{ tr: [4, 1], sid: 5, dirty: 1 }],
    there: [{ id: 5, title: 'Way', track_ids: [1, 2] }],
    calls: ['list', 'set 5'],
    mine: ['Road | 4 1 | 5'],
    theirs: ['Road | 4 1 | 5'],
    done: [1, 0, 0],
  },
  'deleted here': {
    here: [{ t: 'Other' }],
    gone: [5, 6],
    there: [{ id: 5, title: 'Other', track_ids: [1] }],
    calls: ['list', 'delete 5'],
    mine: ['Other'],
    theirs: [],
    done: [1, 0, 0],
  },
  'deleted on the service': {
    here: [
      { t: 'A', tr: [1], sid: 5 },
      { t: 'B', tr: [1, 'L:a'], sid: 6, pub: true },
      { t: 'C', tr: [1, 2], sid: 7, dirty: 1, was: was([1]) },
      { t: 'D', tr: upTo(501), sid: 8 },
    ],
    calls: ['list', 'create C', 'set 101'],
    mine: ['B | 1 L:a', 'C | 1 2 | 101', `D | ${upTo(501).join(' ')}`],
    theirs: ['C | 1 2 | 101'],
    done: [1, 3, 0],
  },
  'one name on both sides': {
    here: [
      { t: ' road', tr: [2, 'L:a', 1] },
      { t: 'Road ', tr: [7], sid: 6 },
    ],
    there: [
      { id: 6, title: 'Road ', track_ids: [7] },
      { id: 7, title: 'Road', track_ids: [1, 3] },
    ],
    calls: ['list', 'delete 6', 'set 7'],
    mine: [' road | 2 1 3 L:a 7 | 7'],
    theirs: [' road | 2 1 3 7 | 7'],
    done: [1, 1, 0],
  },
  'two of one name, each with news on the service': {
    here: [
      { tr: [1], sid: 5 },
      { tr: [2], sid: 6, t: 'ROAD' },
    ],
    there: [
      { id: 5, title: 'Road', track_ids: [1, 11] },
      { id: 6, title: 'ROAD', track_ids: [2, 12] },
    ],
    calls: ['list', 'delete 6', 'set 5'],
    mine: ['Road | 1 11 2 12 | 5'],
    theirs: ['Road | 1 11 2 12 | 5'],
    done: [1, 2, 0],
  },
  'only on the service': {
    here: [{ id: 7, t: 'My playlist' }],
    there: [{ id: 5, title: 'Road', track_ids: ten, is_public: true, lang: 'ko' }],
    calls: ['list'],
    mine: ['My playlist', `Road | ${ten.join(' ')} | 5 | public`],
    theirs: [`Road | ${ten.join(' ')} | 5 | public`],
    done: [0, 1, 0],
  },
};

test.each(Object.entries(CASES))('%s', async (_what, { here, gone, there = [], calls, mine, theirs, done }) => {
  // Cloned because `matchPlaylists` changes the playlists it is given, and the same case is used
  // again for every cut below.
  const side = computer(structuredClone(here), gone);
  const service = serviceOf(structuredClone(there));
  const { up, down, warn } = await matchPlaylists(side, service.ask, () => {});
  expect(service.calls).toEqual(calls);
  expect([ofHere(side), ofThere(service.lists), [up, down, warn]]).toEqual([mine, theirs, done]);
  // Pressing again finds both sides as they should be.
  service.calls = [];
  // A dirty mark or a difference left behind by the first run would show here as a count above 0
  // or as a second call.
  expect(await matchPlaylists(side, service.ask, () => {})).toEqual({ up: 0, down: 0, warn: 0 });
  expect([service.calls, ofHere(side)]).toEqual([['list'], mine]);

  // So does pressing again after any of the calls has failed, on its way there or back.
  for (const [at, call] of calls.entries()) {
    for (const arrives of [false, true]) {
      const side = computer(structuredClone(here), gone);
      const service = serviceOf(structuredClone(there));
      service.cut = { at, arrives };
      await expect(matchPlaylists(side, service.ask, () => {})).rejects.toThrow('net');
      // The hard one is a `create` whose answer was lost: 101 exists there, but the playlist here
      // has no link to it. The second run finds it by its name and fills it, where a new `create`
      // would leave two of them.
      await matchPlaylists(side, service.ask, () => {});
      // The call and `arrives` stand on both sides of the comparison only so that a failure tells
      // which cut caused it. Calls and counts aren't compared, as a second run may need other
      // ones.
      expect([call, arrives, ofHere(side), ofThere(service.lists)]).toEqual([call, arrives, mine, theirs]);
    }
  }
});

test('a list longer than the service takes keeps its end, whatever is removed there', async () => {
  const side = computer([{ tr: upTo(510), sid: 5 }]);
  const service = serviceOf([{ id: 5, title: 'Road', track_ids: upTo(500) }]);
  // Removing 3 leaves 499 songs there, so 501 moves up into the free place and is sent. Removing 4
  // does the same for 502. The songs after them must stay on the computer although the service has
  // never listed them.
  for (const removed of [3, 4]) {
    service.lists[0]!.track_ids = service.lists[0]!.track_ids.filter((id) => id !== removed);
    await matchPlaylists(side, service.ask, () => {});
  }
  expect(side.my[0]!.tr).toEqual(upTo(510).filter((id) => id !== 3 && id !== 4));
  expect(service.lists[0]!.track_ids).toEqual(side.my[0]!.tr.slice(0, 500));
});

describe('what the listener does during a sync', () => {
  const start = () => ({
    side: computer([
      { tr: [1, 2], dirty: 1, sid: 5, was: was([1]) },
      { t: 'New', tr: [3], dirty: 1 },
    ]),
    service: serviceOf([{ id: 5, title: 'Road', track_ids: [1] }]),
  });

  test.each<[string, string, (side: Here) => void, string[]]>([
    ['adds a song', 'set 5', ({ my }) => my[0]!.tr.push(8), ['Road | 1 2 8 | 5', 'New | 3 | 101']],
    [
      'makes a playlist',
      'create New',
      ({ my }) => my.push({ id: 3, t: 'C', tr: [4], at: 1, dirty: 1 }),
      ['Road | 1 2 | 5', 'New | 3 | 101', 'C | 4 | 102'],
    ],
    ['deletes one that is being made', 'create New', (side) => side.my.splice(1, 1), ['Road | 1 2 | 5']],
    ['deletes one that is being sent', 'set 5', (side) => side.myGone.push(side.my.shift()!.sid!), ['New | 3 | 101']],
  ])('%s', async (_what, at, act, after) => {
    const { side, service } = start();
    service.meanwhile = (call) => {
      if (call !== at) return;
      act(side);
      // Acts once only. The second sync may make the same call again, and 'set 5' would then add
      // song 8 twice.
      service.meanwhile = undefined;
    };
    await matchPlaylists(side, service.ask, () => {});
    // The first sync works through a copy of the list and leaves later changes marked or in
    // `myGone`; this one sends them.
    await matchPlaylists(side, service.ask, () => {});
    expect([ofHere(side), ofThere(service.lists)]).toEqual([after, after]);
  });
});

/** Numbers that look thrown, the same in every run. */
function dice(seed: number) {
  let state = seed;
  return (below: number) => {
    // `>>> 0` keeps the state between 0 and 2 ** 32 - 1. A negative state would give negative
    // throws, which are no use as positions.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

test('two computers and the web change a playlist in turns over a bad line: no song is lost, none comes back', async () => {
  for (let seed = 1; seed <= 400; seed++) {
    const throwDice = dice(seed);
    const service = serviceOf([{ id: 5, title: 'Road', track_ids: upTo(3) }]);
    const sides = [computer([{ tr: upTo(3), sid: 5 }]), computer([{ tr: [...upTo(3), 'L:a'], sid: 5 }])];
    const expected = new Set<TrackId>(upTo(3));
    const told: string[] = [];
    for (let turn = 0; turn < 12; turn++) {
      // 0 and 1 are the computers; 2 finds nothing in `sides` and stands for the web.
      const side = sides[throwDice(3)];
      const list = side ? side.my[0]! : undefined;
      const songs: TrackId[] = list ? list.tr : service.lists[0]!.track_ids;
      // Half of the throws take a song that is there, to remove it; the others add 100 + turn, a
      // number not used before in this game. So no removed song is ever added again on purpose,
      // and `expected` stays clear.
      const song = throwDice(2) ? songs[throwDice(songs.length)] : 100 + turn;
      // Skips 'L:a', which must survive, and the undefined that an empty list gives.
      if (typeof song !== 'number') continue;
      const changed = songs.includes(song) ? songs.filter((id) => id !== song) : [...songs, song];
      if (songs.includes(song)) expected.delete(song);
      else expected.add(song);
      told.push(`${side ? sides.indexOf(side) : 'web'} ${songs.includes(song) ? '-' : '+'}${song}`);
      if (!side || !list) {
        service.lists[0]!.track_ids = changed as number[];
        continue;
      }
      // The memory is taken before the change, and only by the first one since the last match. If
      // 2 is removed from 1 2 3 and the sync fails, a new memory of 1 3 would make 2 look like a
      // song added on the service, and it would come back.
      if (!list.dirty) list.was = was(list.tr.filter((id) => typeof id === 'number'));
      Object.assign(list, { tr: changed, dirty: 1 });
      service.cut = { at: throwDice(4), arrives: throwDice(2) === 1 };
      await matchPlaylists(side, service.ask, () => {}).catch(() => told.push('cut'));
      // A sync with fewer calls than `at` never reaches the cut, which would otherwise hit a later
      // one.
      service.cut = undefined;
    }
    // Two rounds, because the first computer can only take in what the second one sends after the
    // first has had its turn.
    for (const side of [...sides, ...sides]) await matchPlaylists(side, service.ask, () => {});
    // Order may differ between the sides after such a game, so only the songs themselves are
    // compared.
    const sorted = (list: readonly TrackId[]) => list.filter((id) => typeof id === 'number').sort((a, b) => a - b);
    const all = [...sides.map(({ my }) => my[0]!.tr), service.lists[0]!.track_ids].map(sorted);
    expect({ seed, told, all }).toEqual({ seed, told, all: all.map(() => sorted([...expected])) });
    expect(sides[1]!.my[0]!.tr).toContain('L:a');
  }
});
