/*
 * Drives the outbox of plays and likes through starts, sends, failures and changes of listener,
 * against a service double that records the calls. Each test gets its own folder and loads the
 * module anew over a prepared outbox.json, which stands for what an earlier run left. The tests
 * then queue through the handlers that the page uses, send, and compare the calls made with what
 * is still waiting. A test that wants other answers than the counting one replaces
 * `service.answer`, which is set back before the next test.
 */
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Ask, Call, Reply } from '../testing/doubles.ts';

const world = await vi.hoisted(async () => {
  const { serviceDouble, shellDouble } = await import('../testing/doubles.ts');
  const world = { dir: '', service: serviceDouble() };
  // The spread copies `dir` while it is still empty. The folder of the running test is in
  // `world.world.dir`, which the shell double reads through its closure, so set and read that one.
  return { ...world, world, shell: shellDouble(() => world.dir) };
});
vi.mock('electron', () => world.shell);
vi.mock('../base/http.ts', async (original) => ({ ...(await original<object>()), request: world.service.request }));

const { service } = world;
const DEVICE = 'device-0001';
const HOUR = 3_600_000;
const ask = world.shell.ask as unknown as Ask;

const file = () => join(world.world.dir, 'outbox.json');
const onDisk = () => JSON.parse(readFileSync(file(), 'utf8'));
const plays = (count: number, age = HOUR) =>
  [...Array(count).keys()].map((n) => ({
    track_id: n + 1,
    played_seconds: 40,
    ended_at: Date.now() - age,
    source: 'album',
  }));
const batches = () => service.calls.map(({ body }) => [(body.plays as []).length, body.session]);

/** The outbox after a start of the program, with what an earlier run left. */
async function started(left: object = {}) {
  writeFileSync(file(), JSON.stringify(left));
  // Emptying the module registry gives the import fresh state; without it a second start would get
  // the outbox of the test before.
  vi.resetModules();
  return import('./outbox.ts');
}

/** Counts every play and gives a new ticket each time. */
function counting({ body }: Call): Reply {
  const counted = (body.plays as object[]).map(() => ({ counted: true }));
  // The call is already recorded when this runs, so the first ticket is t1.
  return { body: { ok: true, session: `t${service.calls.length}`, plays: counted } };
}

beforeEach(async () => {
  world.world.dir = (await import('../testing/doubles.ts')).dataFolder();
  service.calls.length = 0;
  service.answer = counting;
});
afterEach(() => rmSync(world.world.dir, { recursive: true, force: true }));

test('a backlog without a ticket: likes first, then the plays with the newest ticket each', async () => {
  // The last play ended eight days ago. It is neither sent nor kept, so 132 is 130 plays and two
  // likes.
  const left = [...plays(130), ...plays(1, 8 * 24 * HOUR)];
  const box = await started({ device: DEVICE, plays: left, likes: { 10: false, 5: true } });
  expect(await box.sendBox()).toEqual({ ok: true, sent: 132, counted: 130 });
  // Without a ticket no plays go out: the first call fetches one, and the ticket of each answer
  // goes with the next batch of at most sixty.
  expect(batches()).toEqual([
    [0, undefined],
    [60, 't1'],
    [60, 't2'],
    [10, 't3'],
  ]);
  // Likes come in the order 5, 10 although they were written the other way round, because
  // whole-number keys of an object are listed in rising order.
  expect(service.calls[0]!.body).toEqual({
    device_id: DEVICE,
    plays: [],
    likes: [
      { track_id: 5, liked: true },
      { track_id: 10, liked: false },
    ],
  });
  const [play] = service.calls[1]!.body.plays as { ago: number }[];
  expect(play).toEqual({ track_id: 1, played_seconds: 40, source: 'album', ago: expect.any(Number) });
  expect(play!.ago).toBeGreaterThanOrEqual(3600);
  expect(onDisk()).toMatchObject({ plays: [], likes: {}, session: 't4' });
});

test('what is queued or changed while a batch is under way stays for the next', async () => {
  const box = await started({ device: DEVICE, session: 't', plays: plays(2), likes: { 5: true, 6: true } });
  service.answer = async (call) => {
    if (service.calls.length > 1) return { status: 500 };
    await ask('queuePlay', { track_id: 99, played_seconds: 50.9, source: 'chart' });
    await ask('queueLike', 5, false);
    return counting(call);
  };
  const [first, shared] = await Promise.all([box.sendBox(), ask('sendNow')]);
  expect(first).toEqual({ ok: false, error: 'batch 500' });
  // A second request during a send joins it and gets the very same result object.
  expect(shared).toBe(first);
  expect(onDisk()).toMatchObject({ plays: [{ track_id: 99, played_seconds: 50 }], likes: { 5: false }, session: 't1' });
});

test('whoever wants everything sent gets that, whatever a send under way has left', async () => {
  const nobody = { session: 'n', plays: plays(1) };
  const box = await started({ device: DEVICE, session: 't', member: 'ann', plays: plays(2), left: { '': nobody } });
  let answer: Promise<unknown> | undefined;
  service.answer = async (call) => {
    // Ann's two plays have gone by now. The new play comes too late for her part of this pass, so
    // the second answer waits for another one: 3 sent and then 4.
    if (call.body.session === 'n') {
      await ask('queuePlay', { track_id: 99, played_seconds: 50, source: 'chart' });
      answer = ask('sendNow');
    }
    return counting(call);
  };
  expect(await box.sendBox()).toEqual({ ok: true, sent: 3, counted: 3 });
  expect(await answer).toEqual({ ok: true, sent: 4, counted: 4 });
  expect(box.pending()).toBe(0);
});

test.each([
  ['no answer', () => Promise.reject(new Error('timeout')), 'timeout'],
  ['an error page', () => ({ status: 502, body: '<html>' }), 'batch 502'],
  ['a refusal', () => ({ body: { ok: false } }), 'batch 200'],
  ['no JSON', () => ({ body: 'hello' }), 'batch 200'],
])('%s loses nothing', async (_name, answer, error) => {
  const box = await started({ device: DEVICE, session: 't', plays: plays(3), likes: { 5: true } });
  service.answer = answer;
  expect(await box.sendBox()).toEqual({ ok: false, error });
  expect(box.pending()).toBe(4);
});

test('a batch whose answer got lost goes again word for word, also after a restart; newer plays follow', async () => {
  const box = await started({ device: DEVICE, session: 'old', plays: plays(2), likes: { 5: true } });
  service.answer = () => Promise.reject(new Error('timeout'));
  await box.sendBox();
  await ask('queuePlay', { track_id: 99, played_seconds: 50, source: 'chart' });
  await ask('queueLike', 5, false);
  vi.resetModules();
  const next = await import('./outbox.ts');
  service.answer = counting;
  // Two plays and a like go again, then one play and the changed like: five sent, three of them
  // plays.
  expect(await next.sendBox()).toEqual({ ok: true, sent: 5, counted: 3 });
  const [lost, again, newer] = service.calls.map(({ options }) => options.body);
  expect(again).toBe(lost);
  expect(JSON.parse(String(newer))).toMatchObject({
    session: 't2',
    plays: [{ track_id: 99 }],
    likes: [{ track_id: 5, liked: false }],
  });
  expect(onDisk()).toMatchObject({ plays: [], likes: {}, unanswered: null });
  expect(statSync(file()).mode & 0o077).toBe(0);
});

test('what a listener leaves behind waits for that one; what nobody signed in had goes out without the login', async () => {
  const box = await started({ device: DEVICE, plays: plays(1), likes: { 1: true } });
  // Taking the calls out empties the list, so each use tells only what was sent since the last.
  const sent = () =>
    service.calls
      .splice(0)
      .flatMap(({ body, options }) => (body.likes as { track_id: number }[]).map((l) => [l.track_id, options.account]));
  service.answer = () => ({ status: 503 });
  for (const [track, member] of [
    [2, 'mia'],
    [3, 'ben'],
  ] as const) {
    if (track === 2) box.listenerIs('');
    box.switchListener(member);
    await ask('queueLike', track, true);
    await box.sendBox();
  }
  service.calls.length = 0;
  service.answer = counting;
  await box.sendBox();
  // Ben's like goes first and with the login, then the one from before anybody signed in. Mia's
  // isn't counted as pending while Ben listens.
  expect(sent()).toEqual([
    [3, true],
    [1, false],
  ]);
  expect(box.pending()).toBe(0);
  // The switch alone starts the send, hence the polling.
  box.switchListener('mia');
  await expect.poll(() => box.pending()).toBe(0);
  expect(sent()).toEqual([[2, true]]);
});

test('a ticket given to the listener before is not kept for the one after', async () => {
  const box = await started({ device: DEVICE, session: 'old', plays: plays(70) });
  service.answer = (call) => {
    // The switch falls while the first batch is under way. Its ticket t1 is dropped, so an empty
    // call has to fetch t2 before the last ten plays go.
    if (service.calls.length === 1) box.switchListener();
    return counting(call);
  };
  expect(await box.sendBox()).toMatchObject({ ok: true, sent: 60 });
  await expect.poll(() => box.pending()).toBe(0);
  expect(batches()).toEqual([
    [60, 'old'],
    [0, undefined],
    [10, 't2'],
  ]);
});

test('the same for a new device, also when the old batch failed', async () => {
  const box = await started({ device: DEVICE, session: 'old', plays: plays(1) });
  service.answer = async (call) => {
    if (service.calls.length > 1) return counting(call);
    // Unlike a batch whose answer was lost, this one isn't repeated word for word: the play goes
    // again under the new device and with a new ticket.
    await ask('outboxStart', 'device-0002');
    return { status: 500 };
  };
  await box.sendBox();
  await expect.poll(() => box.pending()).toBe(0);
  expect(service.calls.map(({ body }) => [body.device_id, body.session])).toEqual([
    [DEVICE, 'old'],
    ['device-0002', undefined],
    ['device-0002', 't2'],
  ]);
});

test('the thirtieth play starts a send; plays of nothing are not queued', async () => {
  const box = await started({ device: DEVICE, session: 't' });
  // An id must be a whole number above zero, and less than one full second counts as nothing.
  for (const play of [
    { track_id: 0, played_seconds: 9 },
    { track_id: 1, played_seconds: 0.9 },
    null,
    { track_id: 'L:a', played_seconds: 9 },
    { track_id: 1.5, played_seconds: 9 },
  ]) {
    await ask('queuePlay', play as never);
  }
  for (let n = 1; n < 30; n++) await ask('queuePlay', { track_id: n, played_seconds: 31, source: 'x'.repeat(20) });
  expect([box.pending(), service.calls.length]).toEqual([29, 0]);
  await ask('queuePlay', { track_id: 30, played_seconds: 31, source: 'album' });
  await expect.poll(() => box.pending()).toBe(0);
  expect(service.calls[0]!.body.plays).toContainEqual(expect.objectContaining({ source: 'x'.repeat(16) }));
});

test('score lines ride in the first batch of a send only and hear their answer', async () => {
  // Without a ticket this one play needs two calls, which is what shows that the lines ride only
  // in the first.
  const box = await started({ device: DEVICE, games: [{ g: 'hop' }], plays: plays(1) });
  const answered = vi.fn();
  box.scoresFrom((outbox) => ({ body: outbox.games as unknown[], answered }));
  service.answer = (call) => {
    const reply = counting(call);
    return { body: { ...(reply.body as object), games: [{ kept: true }] } };
  };
  await box.sendBox();
  expect(service.calls.map(({ body }) => body.games)).toEqual([[{ g: 'hop' }], undefined]);
  expect(answered.mock.calls).toEqual([[[{ kept: true }]]]);
});

test.each([
  '',
  '{"plays":',
  'null',
  '[]',
  '{"plays":{},"likes":{"C:1:a":true,"1.5":true},"session":7,"device":[]}',
  '{"plays":[null,{"track_id":3},{"track_id":3,"played_seconds":9}]}',
])('a damaged file is an empty outbox: %s', async (text) => {
  const box = await started();
  // `started` wrote a sound file, so the damaged text goes in after it and before the outbox is
  // first asked.
  writeFileSync(file(), text);
  expect([box.pending(), box.hasUnsent()]).toEqual([0, false]);
  expect(await box.sendBox()).toEqual({ ok: false, error: 'no device' });
  // Queuing a like writes the file again, with the unusable parts replaced by empty ones.
  await ask('queueLike', 3, true);
  expect(onDisk()).toMatchObject({ plays: [], likes: { 3: true }, device: null, session: null, sent_at: 0 });
  expect(existsSync(`${file()}.tmp`)).toBe(false);
});
