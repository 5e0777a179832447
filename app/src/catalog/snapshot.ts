// The catalog snapshot: the one file with the whole catalog. It is downloaded, checked, stored, kept in memory, and
// every changed copy goes to the page.
import { readFileSync } from 'node:fs';
import { pollOf } from '../../common/poll.ts';
import type { Snapshot } from '../../common/snapshot.ts';
import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';
import { BASE, hdr, okSiteUrl, request, USER_AGENT, unzip } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import { isRecent } from '../base/memo.ts';
import { handle, push } from '../bridge/serve.ts';
import { onSettings, SNAP_MIN, settings } from '../program/settings.ts';
import { dropBroken } from './records.ts';

const SNAP_URL = process.env.TVR_SNAP || `${BASE}/snap/catalog-v1.json.gz`;
const COPY = 'catalog-v1.json';
const STATE = 'catalog-meta.json';
const HEAD = 'catalog-head.json';
/** Room for some hundred thousand tracks, packed or not. */
const MOST_BYTES = 256 * 2 ** 20;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/** Lets the timer's own tick through although it may come a moment early. */
const SLACK = 5000;

/** What is known about the stored copy. Its tag only means something to the address that it came from. */
type State = {
  etag: string | null;
  from: string | null;
  checked: number;
  hash: string | null;
  mirror: string | null;
  /** When the mirror last failed, or 0. */
  mirrorBad: number;
};

/** Only the page needs them. */
const LISTS = ['tracks', 'sites', 'albums', 'playlists', 'members'] as const;
type Head = Omit<Snapshot, (typeof LISTS)[number]>;
type Copy = { head: Head; file: Buffer };

/** What the program itself reads of the last good snapshot. */
export let snapCache: Head | null = null;
/** The whole, as it is stored and sent to the page. */
let snapFile: Buffer;

let readOnce = false;
/** The stored copy went to the page unread. */
let unread = false;
let askedBefore = false;
let timer: ReturnType<typeof setInterval> | undefined;
let applied = JSON.stringify(pollOf(null));
const afterCheck = new Set<() => void>();
const afterPoll = new Set<() => void>();

/** Calls the listener after every check that reached the service. */
export const onSnapshotChecked = (listener: () => void) => afterCheck.add(listener);
/** Calls the listener when the service's least intervals have changed. */
export const onPollChanged = (listener: () => void) => afterPoll.add(listener);

export const POLL = () => pollOf(snapCache);

export function startSnapTimer() {
  clearInterval(timer);
  timer = setInterval(() => checkAndTell(false), interval());
}

/** Asks for a newer snapshot and answers whether the catalog changed. Fails when no address gave a usable answer. */
export async function refreshSnapshot(force: boolean): Promise<boolean> {
  loadStored();
  const state = readState();
  if (!force && snapCache && isRecent(state.checked, interval() - SLACK)) return false;
  let failure = new Error('snapshot');
  for (const url of addresses(state)) {
    try {
      return await download(url, state);
    } catch (error) {
      failure = error as Error;
      if (url !== SNAP_URL) state.mirrorBad = Date.now();
    }
  }
  throw failure;
}

async function download(url: string, state: State): Promise<boolean> {
  const headers: Record<string, string> = { 'User-Agent': USER_AGENT };
  if (snapCache && state.etag && state.from === url) headers['If-None-Match'] = state.etag;
  const answer = await request(url, { headers, timeout: MINUTE, most: MOST_BYTES, cache: 'no-store' });
  const fromMirror = url === state.mirror;
  if (answer.status === 304 && snapCache) {
    writeState({ ...state, checked: Date.now(), mirrorBad: fromMirror ? 0 : state.mirrorBad });
    return false;
  }
  if (answer.status !== 200) throw new Error(`snapshot http ${answer.status}`);
  const got = read(await unzip(answer.body, MOST_BYTES).catch(() => Buffer.alloc(0)));
  if (!got) throw new Error('snapshot format');
  const { head: fresh, file } = got;
  if (url !== SNAP_URL && snapCache && timeOf(fresh) < timeOf(snapCache) - HOUR) throw new Error('snapshot old');

  const mirror = okMirror(fresh.mirror) ? fresh.mirror : null;
  writeAtomic(dataFile(COPY), file);
  writeAtomic(dataFile(HEAD), JSON.stringify({ size: file.length, head: fresh }));
  writeState({
    etag: hdr(answer.headers, 'etag') ?? null,
    from: url,
    checked: Date.now(),
    hash: fresh.hash ?? null,
    mirror,
    mirrorBad: fromMirror || mirror !== state.mirror ? 0 : state.mirrorBad,
  });
  const changed = !snapCache || snapCache.hash !== fresh.hash;
  unread = false;
  take(got);
  return changed;
}

/** The mirror first, unless it failed within the last hour; the service itself is never skipped. */
function addresses({ mirror, mirrorBad }: State): string[] {
  return mirror && !isRecent(mirrorBad, HOUR) && !process.env.TVR_SNAP_ONLY ? [mirror, SNAP_URL] : [SNAP_URL];
}

/** What the file says, if it is a whole catalog, and the file without the records that the page can't use. */
function read(file: Buffer): Copy | null {
  try {
    const value: unknown = JSON.parse(file.toString('utf8'));
    const { v, tracks } = asRecord(value);
    if (v !== 1 || !Array.isArray(tracks)) return null;
    const snapshot = value as Snapshot;
    const sound = dropBroken(snapshot) ? Buffer.from(JSON.stringify(snapshot)) : file;
    const head: Head & Partial<Snapshot> = snapshot;
    for (const name of LISTS) delete head[name];
    return { head, file: sound };
  } catch {
    return null;
  }
}

/** When the service made it; NaN, which compares as neither older nor newer, when it doesn't say. */
const timeOf = ({ at }: Head) => new Date(at ?? Number.NaN).getTime();

/** Takes up the copy of the last run, once. Reading all of it would hold up the start. */
export function loadStored() {
  if (readOnce || snapCache) return;
  readOnce = true;
  let file: Buffer;
  try {
    file = readFileSync(dataFile(COPY));
  } catch {
    return;
  }
  const { size, head } = asRecord(readJson(dataFile(HEAD)));
  unread = size === file.length && asRecord(head).v === 1;
  const stored = unread ? { head: head as Head, file } : read(file);
  if (stored) take(stored);
}

/** The page asks again for a copy that it couldn't use. */
function readStored() {
  unread = false;
  const stored = read(snapFile);
  if (stored) take(stored);
  else snapCache = null;
}

function take({ head, file }: Copy) {
  snapCache = head;
  snapFile = file;
  const poll = JSON.stringify(POLL());
  if (poll === applied) return;
  applied = poll;
  if (timer) startSnapTimer();
  for (const listener of afterPoll) listener();
}

function readState(): State {
  const raw = asRecord(readJson(dataFile(STATE)));
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  return {
    etag: text(raw.etag),
    from: text(raw.from),
    checked: Number(raw.checked) || 0,
    hash: text(raw.hash),
    mirror: okMirror(raw.mirror) ? raw.mirror : null,
    mirrorBad: Number(raw.mirrorBad) || 0,
  };
}

const okMirror = (address: unknown): address is string =>
  okSiteUrl(address) && address.length < 300 && !/[\s"'<>]/.test(address);

const writeState = (state: State) => writeAtomic(dataFile(STATE), JSON.stringify(state));

const interval = () => Math.max(SNAP_MIN, settings().snapEvery, POLL().snap ?? 0) * MINUTE;

/** A check that nobody waits for; a failed one leaves everything to the next. */
async function checkAndTell(force: boolean) {
  try {
    const changed = await refreshSnapshot(force);
    for (const listener of afterCheck) listener();
    if (changed) push('onSnapshot', snapFile);
  } catch {
    // The copy in memory still serves.
  }
}

handle('snapshot', async () => {
  const first = !askedBefore;
  askedBefore = true;
  loadStored();
  if (!first && unread) readStored();
  if (snapCache) {
    checkAndTell(first);
    return { data: snapFile, fresh: false };
  }
  const answer = await refreshNow();
  return answer.ok ? { data: answer.data, fresh: true } : { data: null, error: answer.error };
});

handle('refresh', refreshNow);

async function refreshNow() {
  try {
    const changed = await refreshSnapshot(true);
    for (const listener of afterCheck) listener();
    return { ok: true as const, changed, data: snapFile };
  } catch (error) {
    return { ok: false as const, error: messageOf(error) };
  }
}

onSettings((_patch, before) => {
  if (settings().snapEvery !== before.snapEvery) startSnapTimer();
});
