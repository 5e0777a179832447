// Finished plays and likes wait here, in `outbox.json`, and go to the service in batches. The service answers each batch
// with a ticket; plays count only when the next batch carries it. A batch whose answer got lost goes out again word for
// word, so that the service knows it and gives the same answer. Every listener has a queue: what one of them left behind
// waits until that one is back.
import { ask } from '../base/ask.ts';
import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';
import { BASE } from '../base/http.ts';
import { messageOf, trace } from '../base/log.ts';
import { handle, push } from '../bridge/serve.ts';
import { onPollChanged, POLL } from '../catalog/snapshot.ts';
import { onSettings, settings } from '../program/settings.ts';
import type { OutboxState, SendResult } from './bridge.ts';

const SEND_AT_PLAYS = 30;
const PER_REQ = 60;
const LIKES_PER_REQ = 200;
const KEEP_MS = 7 * 24 * 3600 * 1000;
const MINUTE = 60_000;
/** How long a quit or a change of listener waits for what is pending. */
const FLUSH_MS = 5000;

type QueuedPlay = { track_id: number; played_seconds: number; ended_at: number; source: string };

/** A request as the service gets it. */
type Batch = {
  device_id: string | null;
  session?: string;
  plays: { track_id: number; played_seconds: number; ago: number; source: string }[];
  likes: { track_id: number; liked: boolean }[];
  games?: unknown[];
};

type Queue = {
  /** The ticket of the last batch. */
  session: string | null;
  plays: QueuedPlay[];
  /** Track id to liked or no longer liked. */
  likes: Record<string, boolean>;
  /** The batch under way, or the one that had no answer. Its plays and likes are still in the queue. */
  unanswered: Batch | null;
};

export type Outbox = Queue & {
  device: string | null;
  /** Whose queue this is: a member's key, "" without a login, null as long as nobody has looked. */
  member: string | null;
  /** The queues of other listeners, by the same keys. */
  left: Record<string, Queue>;
  sent_at: number;
  /** Kept by the features that own them, such as the score lines of the mini-games. */
  [more: string]: unknown;
};

/** Scores of the mini-games ride along: what is sent of them, and who hears the service's answer to it. */
export type ScoreLines = { body: unknown[]; answered(verdicts: unknown): void };

let box: Outbox | undefined;
let running: Promise<SendResult> | undefined;
let timer: ReturnType<typeof setInterval> | undefined;
/** Counts the changes of listener and device. A ticket belongs to the listener who was there when its batch began. */
let listener = 0;
let scoreLines: (box: Outbox, now: number) => ScoreLines | null = () => null;
let hearLike: (trackId: number, liked: boolean) => void = () => {};
let identify: (loginRefused: boolean) => Promise<unknown> = async () => {};

/** The mini-games say here which lines go with the first request of a send. */
export function scoresFrom(lines: typeof scoreLines) {
  scoreLines = lines;
}

/**
 * Asked before each request, so that none goes out in another one's name: calls `listenerIs` when the login in the
 * cookie store is new, and fails while nobody can tell whose it is.
 */
export function identifiedBy(look: typeof identify) {
  identify = look;
}

/** Hears of every heart that is set or taken back. */
export function onLike(hear: typeof hearLike) {
  hearLike = hear;
}

export function loadBox(): Outbox {
  box ??= read();
  return box;
}

export function saveBox() {
  try {
    writeAtomic(dataFile('outbox.json'), JSON.stringify(loadBox()));
  } catch {
    // What is in memory holds for this run, and the next change writes it again.
  }
}

/** What can go out now: the listener's own, and what was heard and liked here without a login. */
export function pending(): number {
  const { member, left } = loadBox();
  return count(loadBox()) + (member ? count(left['']) : 0);
}

/** Whether a last send is worth waiting for. Without a ticket the plays wouldn't count. */
export const hasUnsent = () => !!box?.session && pending() > 0;

/** Sends what is pending, for at most 5 seconds. */
export async function flushBox() {
  if (pending() === 0) return;
  await Promise.race([sendBox(), new Promise((done) => setTimeout(done, FLUSH_MS))]);
}

/** Says who is signed in. Another one than before gets a queue of their own. */
export function listenerIs(member: string) {
  const box = loadBox();
  if (box.member === member) return;
  if (box.member !== null) return switchListener(member);
  box.member = member;
  saveBox();
}

/** The listener signed in or out: the ticket was the other one's. */
export function switchListener(member = loadBox().member) {
  const box = loadBox();
  listener++;
  box.session = null;
  if (member !== box.member) {
    const { session, plays, likes, unanswered } = box;
    if (count(box)) box.left[box.member ?? ''] = { session, plays, likes, unanswered };
    Object.assign(box, { ...queueFrom({}), ...box.left[member ?? ''], member });
    delete box.left[member ?? ''];
  }
  changed();
  sendBox();
}

/** One send at a time: whoever asks while one runs gets its result. */
export function sendBox(): Promise<SendResult> {
  running ??= send();
  return running;
}

/** A send that is under way may have missed what came last. */
async function sendNow(): Promise<SendResult> {
  const before = await running;
  if (before && (!before.ok || pending() === 0)) return before;
  const rest = await sendBox();
  if (!before || !rest.ok) return rest;
  return { ok: true, sent: before.sent + rest.sent, counted: before.counted + rest.counted };
}

async function send(): Promise<SendResult> {
  const sender = listener;
  const result = await sendAll(sender).catch((error) => ({ ok: false as const, error: messageOf(error) }));
  running = undefined;
  announce();
  if (sender !== listener) sendBox();
  return result;
}

async function sendAll(sender: number): Promise<SendResult> {
  const box = loadBox();
  if (!box.device) return { ok: false, error: 'no device' };
  dropOld(box);
  for (const [member, queue] of Object.entries(box.left)) {
    dropOld(queue);
    if (count(queue) === 0) delete box.left[member];
  }
  const total = { sent: 0, counted: 0 };
  await identify(false);
  if (sender === listener) await sendQueue(box.member, sender, total);
  if (sender === listener && box.member && count(box.left[''])) await sendQueue('', sender, total);
  if (sender === listener) box.sent_at = Date.now();
  saveBox();
  trace(`outbox sent ${total.sent} counted ${total.counted}`);
  return { ok: true, ...total };
}

/** Sends one listener's queue, request by request, until it is empty or somebody else listens. */
async function sendQueue(member: string | null, sender: number, total: { sent: number; counted: number }) {
  const box = loadBox();
  const isOwn = member === box.member;
  // While the answer is under way the queue may be put aside.
  const queue = () => (member === box.member ? box : (box.left[member ?? ''] ??= queueFrom({})));
  let scores = isOwn ? scoreLines(box, Date.now()) : null;
  do {
    await identify(false);
    if (sender !== listener) return;
    const again = queue().unanswered;
    const batch = again ?? nextBatch(queue(), box.device, scores?.body);
    queue().unanswered = batch;
    saveBox();
    const json = await post(batch, isOwn, () => {
      queue().unanswered = null;
    });

    // Who sent the score lines of an old batch is gone; they go along once more, which changes nothing.
    if (!again) {
      scores?.answered(json.games);
      scores = null;
    }
    const { plays, likes } = queue();
    queue().unanswered = null;
    plays.splice(0, batch.plays.length);
    for (const { track_id, liked } of batch.likes) if (likes[track_id] === liked) delete likes[track_id];
    total.sent += batch.plays.length + batch.likes.length;
    if (Array.isArray(json.plays)) total.counted += json.plays.filter((play) => asRecord(play).counted).length;
    if (sender === listener && typeof json.session === 'string' && json.session) queue().session = json.session;
    saveBox();
  } while (sender === listener && (scores?.body.length || (queue().session && count(queue()) > 0)));
}

function nextBatch({ session, plays, likes }: Queue, device_id: string | null, games: unknown[] = []): Batch {
  const now = Date.now();
  return {
    device_id,
    ...(session && { session }),
    plays: (session ? plays.slice(0, PER_REQ) : []).map(({ track_id, played_seconds, ended_at, source }) => ({
      track_id,
      played_seconds,
      ago: Math.max(0, Math.floor((now - ended_at) / 1000)),
      source,
    })),
    likes: Object.entries(likes)
      .map(([id, liked]) => ({ track_id: Number(id), liked }))
      .sort((a, b) => a.track_id - b.track_id)
      .slice(0, LIKES_PER_REQ),
    ...(games.length > 0 && { games }),
  };
}

/** Posts the batch in the listener's name, or in nobody's. `refused` is called when the service has said no to it. */
async function post(batch: Batch, account: boolean, refused: () => void): Promise<Record<string, unknown>> {
  const url = `${BASE}/api/v1/plays/batch`;
  const { status, json } = await ask(url, { method: 'POST', send: batch, account, timeout: 15_000 });
  if (status === 200 && json.ok === true) return json;
  // Anything else than a clear no may come from somewhere on the way, after the service has taken the batch.
  if (json.ok === false && status < 500) refused();
  if (status === 401) await identify(true);
  throw new Error(`batch ${status}`);
}

/** Plays that waited too long are dropped, and with them a batch that holds one. */
function dropOld(queue: Queue) {
  const young = queue.plays.filter((play) => Date.now() - play.ended_at < KEEP_MS);
  const sent = queue.unanswered?.plays.length ?? 0;
  if (queue.plays.slice(0, sent).some((play) => !young.includes(play))) queue.unanswered = null;
  queue.plays = young;
}

const count = (queue: Queue | undefined) => (queue ? queue.plays.length + Object.keys(queue.likes).length : 0);

function startTimer() {
  clearInterval(timer);
  const minutes = Math.max(settings().sendEvery, POLL().send ?? 0);
  timer = setInterval(() => {
    if (pending() > 0 || !loadBox().session) sendBox();
  }, minutes * MINUTE);
}

const state = (): OutboxState => ({ pending: pending(), sent_at: loadBox().sent_at });

const announce = () => push('onOutbox', state());

function changed() {
  saveBox();
  announce();
}

function read(): Outbox {
  const raw = asRecord(readJson(dataFile('outbox.json')));
  return {
    ...raw,
    ...queueFrom(raw),
    device: textOf(raw.device) || null,
    member: textOf(raw.member),
    left: Object.fromEntries(Object.entries(asRecord(raw.left)).map(([key, queue]) => [key, queueFrom(queue)])),
    sent_at: Number(raw.sent_at) || 0,
  };
}

function queueFrom(value: unknown): Queue {
  const raw = asRecord(value);
  const plays = Array.isArray(raw.plays)
    ? raw.plays.flatMap((play) => playOf(play, Number(asRecord(play).ended_at)))
    : [];
  return {
    session: textOf(raw.session) || null,
    plays,
    likes: Object.fromEntries(
      Object.entries(asRecord(raw.likes)).flatMap(([id, liked]) => (isId(Number(id)) ? [[id, !!liked]] : [])),
    ),
    unanswered: batchOf(raw.unanswered, plays),
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : null);

/** The stored batch, when its plays still stand at the front of the queue. */
function batchOf(value: unknown, queued: QueuedPlay[]): Batch | null {
  const { plays, likes } = asRecord(value);
  if (!Array.isArray(plays) || !Array.isArray(likes)) return null;
  const isSame = (play: unknown, at: number) => asRecord(play).track_id === queued[at]?.track_id;
  const isWhole = plays.every(isSame) && likes.every((like) => isId(Number(asRecord(like).track_id)));
  return isWhole ? (value as Batch) : null;
}

/** One play in the form that the service takes, or none: a single wrong one would hold up its whole batch. */
function playOf(value: unknown, ended_at: number): QueuedPlay[] {
  const { track_id, played_seconds, source } = asRecord(value);
  const id = Number(track_id);
  const seconds = Math.trunc(Number(played_seconds));
  if (!isId(id) || !(seconds >= 1) || !(ended_at > 0)) return [];
  const from = typeof source === 'string' && source ? source.slice(0, 16) : 'other';
  return [{ track_id: id, played_seconds: seconds, ended_at, source: from }];
}

const isId = (id: number) => Number.isInteger(id) && id > 0;

handle('outboxStart', (deviceId) => {
  if (typeof deviceId === 'string' && /^[A-Za-z0-9-]{8,40}$/.test(deviceId)) {
    const box = loadBox();
    if (box.device !== deviceId) {
      box.device = deviceId;
      box.session = null;
      for (const queue of [box, ...Object.values(box.left)]) queue.unanswered = null;
      listener++;
      saveBox();
    }
    startTimer();
    sendBox();
  }
  return state();
});

handle('queuePlay', (play) => {
  const queued = playOf(play, Date.now());
  if (queued.length === 0) return;
  loadBox().plays.push(...queued);
  changed();
  if (loadBox().plays.length >= Math.max(SEND_AT_PLAYS, POLL().batch ?? 0)) sendBox();
});

handle('queueLike', (trackId, liked) => {
  if (!isId(Number(trackId))) return;
  loadBox().likes[Number(trackId)] = !!liked;
  hearLike(Number(trackId), !!liked);
  changed();
});

handle('sendNow', sendNow);

onSettings((patch) => {
  if ('sendEvery' in patch && timer) startTimer();
});
onPollChanged(() => {
  if (timer) startTimer();
});
