// The member who is signed in. The login itself is only the service's cookie in a store of its own; the record that
// belongs to it comes from the service, and its form token never leaves this process.
import { createHash } from 'node:crypto';
import { session } from 'electron';
import { ask, codeIn } from '../base/ask.ts';
import { ACC_COOKIE, ACCOUNT_PARTITION, accLogin, BASE, request, USER_AGENT } from '../base/http.ts';
import { messageOf, trace } from '../base/log.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle, push } from '../bridge/serve.ts';
import { gbPassFromMe } from '../guestbook/passes.ts';
import { promptMemo } from '../play/lyrics.ts';
import { flushBox, identifiedBy, listenerIs, loadBox, onLike } from '../play/outbox.ts';
import type { Member, MemberAnswer } from './bridge.ts';
import { type Account, accountOf } from './record.ts';

let acc: Account | null = null;
/** The login that `acc` was found with, "" for none; undefined until the service has been heard. */
let settled: string | undefined;
/** The sign-in page is open. It may keep a cookie before anybody has signed in. */
let signingIn = false;
let leaving: Promise<void> | undefined;
/** The latest question to the service, while it is under way. */
let asking: Promise<MemberAnswer> | undefined;
/** Counts the sign-outs: what was asked before one says nothing about the time after it. */
let signOuts = 0;
const goodbyes = new Set<() => Promise<unknown>>();

/** Runs when a member has signed out, the service has ended the login, or another member has taken their place: what
 * belongs to the one before has to go. */
export function onSignedOut(goodbye: () => Promise<unknown>) {
  goodbyes.add(goodbye);
}

export function holdSignIn(open: boolean) {
  signingIn = open;
}

/** What the page may know of the member. */
export function pubMember(): Member | null {
  if (!acc) return null;
  const { csrf: _, ...known } = acc;
  return known;
}

/** Tells the members apart in files, without telling who they are. Empty when nobody is signed in. */
export const memberKey = () => keyOf(acc);

/** Asks the service who is signed in. Without an answer the last known member stays. */
export function accMe(): Promise<MemberAnswer> {
  const answer = askWho().finally(() => {
    if (asking === answer) asking = undefined;
  });
  asking = answer;
  return answer;
}

async function askWho(): Promise<MemberAnswer> {
  await leaving;
  const before = signOuts;
  const waiting = { ...loadBox().likes };
  const login = await accLogin();
  if (!login) {
    settle(null, login);
    return { member: null };
  }
  const url = `${BASE}/api/v1/me?gb=artists`;
  const answer = await ask(url, { account: true, timeout: 15_000 }).catch(() => undefined);
  if (before !== signOuts) return askWho();
  const said = answer?.status === 200 ? answer.json : {};
  if (said.member === undefined) return { member: pubMember(), offline: true };
  const found = said.member === null ? null : accountOf(said.member);
  // Meanwhile a new login may have come, of which this answer says nothing.
  if (!found && !signingIn && (await accLogin()) === login) {
    await session.fromPartition(ACCOUNT_PARTITION).cookies.remove(BASE, ACC_COOKIE);
  }
  settle(found, login, waiting);
  gbPassFromMe(said);
  return { member: pubMember() };
}

/** A call to the service in the member's name. Only the network makes it fail. */
export async function accApi(method: string, path: string, body?: object): Promise<Answer<Record<string, unknown>>> {
  if (!acc) await accMe();
  if (!acc?.csrf) return { ok: false, error: 'login' };
  const { csrf } = acc;
  const { status, json } = await ask(BASE + path, {
    method,
    headers: { 'Content-Type': 'application/json', 'X-CSRF-Token': csrf },
    send: body,
    account: true,
    timeout: 20_000,
  });
  if (status === 401) {
    // It may have been the login of somebody who has signed out by now.
    if (acc?.csrf === csrf) forget();
    return { ok: false, error: 'login' };
  }
  if (json.ok === true) return json as Answer<Record<string, unknown>>;
  return { ok: false, error: codeIn({ json }) || `http ${status}` };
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
  settle(null, '');
}

/** Installs what the service has said of a login. `waiting` are the likes that it may not have known yet. */
function settle(member: Account | null, login: string, waiting: Record<string, boolean> = {}) {
  const before = keyOf(acc);
  const isNew = settled === undefined || keyOf(member) !== before;
  acc = member;
  settled = login;
  listenerIs(keyOf(member));
  for (const [id, liked] of Object.entries({ ...waiting, ...loadBox().likes })) keepLike(Number(id), liked);
  if (isNew) tell(!member || before !== '');
}

/** The service has refused the login. Whose it was and is shows when it is asked again. */
function forget() {
  acc = null;
  settled = undefined;
  tell(true);
}

function tell(hasGone: boolean) {
  promptMemo.clear();
  if (hasGone) for (const goodbye of goodbyes) goodbye().catch((error) => trace(`sign-out ${messageOf(error)}`));
  push('account.onChange', pubMember());
}

/** Names a member in files without telling who it is. */
function keyOf(member: Account | null): string {
  return member ? createHash('sha256').update(member.email.toLowerCase()).digest('hex').slice(0, 32) : '';
}

function keepLike(id: number, liked: boolean) {
  if (!acc) return;
  const others = acc.likes.filter((one) => one !== id);
  acc.likes = liked ? [...others, id] : others;
}

identifiedBy(async (loginRefused) => {
  await leaving;
  if (!loginRefused) await asking;
  if (!loginRefused && settled === (await accLogin())) return;
  const { offline } = await accMe();
  if (offline) throw new Error('offline');
});
onLike(keepLike);

handle('account.me', () => asking ?? accMe());
handle('account.logout', logout);
