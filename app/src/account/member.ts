// The member who is signed in. The login itself is only the service's cookie in a store of its own; the record that
// belongs to it comes from the service, and its form token never leaves this process.
import { createHash } from 'node:crypto';
import { session } from 'electron';
import { asRecord } from '../base/files.ts';
import { ACCOUNT_PARTITION, BASE, jsonOf, request, USER_AGENT } from '../base/http.ts';
import { messageOf, trace } from '../base/log.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle, push } from '../bridge/serve.ts';
import { promptMemo } from '../play/lyrics.ts';
import { flushBox, identifiedBy, listenerIs, loadBox, onLike } from '../play/outbox.ts';
import type { Member, MemberAnswer } from './bridge.ts';

const COOKIE = 'tvr_sess';
const JSON_HEADERS = { 'User-Agent': USER_AGENT, Accept: 'application/json', 'Content-Type': 'application/json' };

/** The record as the service sends it. */
type Account = Partial<Member> & { csrf?: string };

let acc: Account | null = null;
/** The login that `acc` was found with, "" for none; undefined until the service has been heard. */
let settled: string | undefined;
/** The sign-in page is open. It may keep a cookie before anybody has signed in. */
let signingIn = false;
let leaving: Promise<void> | undefined;
/** Counts the sign-outs: what was asked before one says nothing about the time after it. */
let signOuts = 0;
const goodbyes = new Set<() => Promise<unknown>>();

/** Runs when a member has signed out or the service has ended the login: what belongs to the member has to go. */
export function onSignedOut(goodbye: () => Promise<unknown>) {
  goodbyes.add(goodbye);
}

export function holdSignIn(open: boolean) {
  signingIn = open;
}

/** What the page may know of the member. */
export function pubMember(): Member | null {
  if (!acc) return null;
  const { name = '', initial = '', hue = 0, email = '', avatar = '', handle = '', page_url = '', channels } = acc;
  return {
    name,
    initial,
    hue,
    email,
    avatar,
    handle,
    page_url: /^\/(?!\/)/.test(page_url) ? BASE + page_url : page_url,
    game_rank: !!acc.game_rank,
    verified: !!acc.verified,
    likes: acc.likes ?? [],
    playlists: Array.isArray(acc.playlists) ? acc.playlists : [],
    channels: channels && typeof channels === 'object' ? channels : null,
  };
}

/** Asks the service who is signed in. Without an answer the last known member stays. */
export async function accMe(): Promise<MemberAnswer> {
  await leaving;
  const before = signOuts;
  const waiting = { ...loadBox().likes };
  if (!(await login())) {
    await settle(null);
    return { member: null };
  }
  const answer = await request(`${BASE}/api/v1/me?gb=artists`, {
    headers: { 'User-Agent': USER_AGENT, Accept: 'application/json' },
    account: true,
    timeout: 15_000,
  }).catch(() => undefined);
  if (before !== signOuts) return accMe();
  const { member } = answer?.status === 200 ? asRecord(jsonOf(answer)) : {};
  if (member === undefined) return { member: pubMember(), offline: true };
  const found = member === null ? null : (asRecord(member) as Account);
  if (!found && !signingIn) await cookies().remove(BASE, COOKIE);
  await settle(found, waiting);
  return { member: pubMember() };
}

/** A call to the service in the member's name. Only the network makes it fail. */
export async function accApi(method: string, path: string, body?: object): Promise<Answer<Record<string, unknown>>> {
  if (!acc) await accMe();
  if (!acc?.csrf) return { ok: false, error: 'login' };
  const answer = await request(BASE + path, {
    method,
    headers: { ...JSON_HEADERS, 'X-CSRF-Token': acc.csrf },
    ...(body && { body: JSON.stringify(body) }),
    account: true,
    timeout: 20_000,
  });
  if (answer.status === 401) {
    forget();
    return { ok: false, error: 'login' };
  }
  const json = asRecord(jsonOf(answer));
  if (json.ok === true) return json as Answer<Record<string, unknown>>;
  const { code } = asRecord(json.error);
  return { ok: false, error: typeof code === 'string' ? code : `http ${answer.status}` };
}

/** Sends what waits in the member's name, ends the login here and at the service, and leaves nothing of it behind. */
export async function logout(): Promise<MemberAnswer> {
  await flushBox();
  leaving ??= leave().finally(() => {
    leaving = undefined;
  });
  await leaving;
  return { member: null };
}

async function leave() {
  delete loadBox().games;
  if (acc?.csrf) {
    await request(`${BASE}/logout`, {
      method: 'POST',
      headers: { 'User-Agent': USER_AGENT, 'Content-Type': 'application/x-www-form-urlencoded' },
      body: `csrf=${encodeURIComponent(acc.csrf)}`,
      account: true,
      timeout: 10_000,
    }).catch(() => {});
  }
  await session
    .fromPartition(ACCOUNT_PARTITION)
    .clearStorageData({ storages: ['cookies', 'localstorage', 'cachestorage'] });
  signOuts++;
  await settle(null);
}

/** Installs what the service has said. `waiting` are the likes that it may not have known yet. */
async function settle(member: Account | null, waiting: Record<string, boolean> = {}) {
  const isNew = settled === undefined || keyOf(member) !== keyOf(acc);
  acc = member;
  settled = await login();
  listenerIs(keyOf(member));
  if (member) {
    member.likes = Array.isArray(member.likes) ? member.likes : [];
    for (const [id, liked] of Object.entries({ ...waiting, ...loadBox().likes })) keepLike(Number(id), liked);
  }
  if (isNew) tell();
}

/** The service has refused the login. Whose it was and is shows when it is asked again. */
function forget() {
  acc = null;
  settled = undefined;
  tell();
}

function tell() {
  promptMemo.clear();
  if (!acc) for (const goodbye of goodbyes) goodbye().catch((error) => trace(`sign-out ${messageOf(error)}`));
  push('account.onChange', pubMember());
}

/** Names a member in files without telling who it is. */
function keyOf(member: Account | null): string {
  return member ? createHash('sha256').update(`${member.email}`.toLowerCase()).digest('hex').slice(0, 32) : '';
}

function keepLike(id: number, liked: boolean) {
  if (!acc) return;
  const others = (acc.likes ?? []).filter((one) => one !== id);
  acc.likes = liked ? [...others, id] : others;
}

const cookies = () => session.fromPartition(ACCOUNT_PARTITION).cookies;

async function login(): Promise<string> {
  const [cookie] = await cookies().get({ url: BASE, name: COOKIE });
  return cookie?.value ?? '';
}

identifiedBy(async (loginRefused) => {
  await leaving;
  if (!loginRefused && settled === (await login())) return;
  const { offline } = await accMe();
  if (offline) throw new Error('offline');
});
onLike(keepLike);

handle('account.me', accMe);
handle('account.logout', logout);
