// Finished plays and likes wait here, in `outbox.json`, and go to the service in batches. The service answers each batch
// with a ticket; plays count only when the next batch carries it.

import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';
import { BASE, jsonOf, request, USER_AGENT } from '../base/http.ts';
import { messageOf, trace } from '../base/log.ts';
import type { OutboxState, SendResult } from '../bridge/records.ts';
import { handle, push } from '../bridge/serve.ts';
import { onPollChanged, POLL } from '../catalog/snapshot.ts';
import { onSettings, settings } from '../program/settings.ts';

const SEND_AT_PLAYS = 30;
const PER_REQ = 60;
const LIKES_PER_REQ = 200;
const KEEP_MS = 7 * 24 * 3600 * 1000;
const MINUTE = 60_000;
/** How long a quit or a change of listener waits for what is pending. */
const FLUSH_MS = 5000;

type QueuedPlay = { track_id: number; played_seconds: number; ended_at: number; source: string };

export type Outbox = {
  device: string | null;
  /** The ticket of the last batch. */
  session: string | null;
  plays: QueuedPlay[];
  /** Track id to liked or no longer liked. */
  likes: Record<string, boolean>;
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

/** The mini-games say here which lines go with the first request of a send. */
export function scoresFrom(lines: typeof scoreLines) {
  scoreLines = lines;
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

export const pending = () => loadBox().plays.length + Object.keys(loadBox().likes).length;

/** Whether a last send is worth waiting for. Without a ticket the plays wouldn't count. */
export const hasUnsent = () => !!box?.session && pending() > 0;

/** Sends what is pending, for at most 5 seconds. */
export async function flushBox() {
  if (pending() === 0) return;
  await Promise.race([sendBox(), new Promise((done) => setTimeout(done, FLUSH_MS))]);
}

/** The listener signed in or out: the ticket was the other one's. */
export function switchListener() {
  loadBox().session = null;
  listener++;
  saveBox();
  sendBox();
}

/** One send at a time: whoever asks while one runs gets its result. */
export function sendBox(): Promise<SendResult> {
  running ??= send();
  return running;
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
  box.plays = box.plays.filter((play) => Date.now() - play.ended_at < KEEP_MS);
  let sent = 0;
  let counted = 0;
  let scores = scoreLines(box, Date.now());
  do {
    const now = Date.now();
    const plays = box.session ? box.plays.slice(0, PER_REQ) : [];
    const likes = Object.entries(box.likes)
      .sort(([a], [b]) => Number(a) - Number(b))
      .slice(0, LIKES_PER_REQ);
    const answer = await api('/api/v1/plays/batch', {
      device_id: box.device,
      ...(box.session && { session: box.session }),
      plays: plays.map(({ track_id, played_seconds, ended_at, source }) => ({
        track_id,
        played_seconds,
        ago: Math.max(0, Math.floor((now - ended_at) / 1000)),
        source,
      })),
      likes: likes.map(([id, liked]) => ({ track_id: Number(id), liked })),
      ...(scores?.body.length && { games: scores.body }),
    });
    const json = asRecord(answer.json);
    if (answer.status !== 200 || json.ok !== true) throw new Error(`batch ${answer.status}`);

    scores?.answered(json.games);
    scores = null;
    box.plays.splice(0, plays.length);
    for (const [id, liked] of likes) if (box.likes[id] === liked) delete box.likes[id];
    sent += plays.length + likes.length;
    if (plays.length && Array.isArray(json.plays)) counted += json.plays.filter((p) => asRecord(p).counted).length;
    if (sender !== listener) break;
    if (typeof json.session === 'string' && json.session) box.session = json.session;
    saveBox();
  } while (box.session && pending() > 0);
  if (sender === listener) box.sent_at = Date.now();
  saveBox();
  trace(`outbox sent ${sent} counted ${counted}`);
  return { ok: true, sent, counted };
}

/** A call to the service in the member's name. */
export async function api(path: string, body: object): Promise<{ status: number; json: unknown }> {
  const answer = await request(BASE + path, {
    method: 'POST',
    headers: { 'User-Agent': USER_AGENT, 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify(body),
    account: true,
    timeout: 15_000,
  });
  return { status: answer.status, json: jsonOf(answer) };
}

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
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  return {
    ...raw,
    device: text(raw.device),
    session: text(raw.session),
    plays: Array.isArray(raw.plays) ? raw.plays.flatMap((play) => playOf(play, Number(asRecord(play).ended_at))) : [],
    likes: Object.fromEntries(
      Object.entries(asRecord(raw.likes)).flatMap(([id, liked]) => (isId(Number(id)) ? [[id, !!liked]] : [])),
    ),
    sent_at: Number(raw.sent_at) || 0,
  };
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
  changed();
});

handle('sendNow', sendBox);

onSettings((patch) => {
  if ('sendEvery' in patch && timer) startTimer();
});
onPollChanged(() => {
  if (timer) startTimer();
});
