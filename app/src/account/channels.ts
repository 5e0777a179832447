// The artist's way into the own sites. The service gives a pass that works once; the site takes it for an admin session,
// which serves every call until its last hour. Nobody is asked for the site's password.
import { rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { safeStorage } from 'electron';
import { asRecord, dataFile, writeAtomic } from '../base/files.ts';
import { jsonOf, LOCAL_BASE, request, USER_AGENT } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle } from '../bridge/serve.ts';
import { workEnded } from '../window/tray.ts';
import { openInBrowser } from '../window/window.ts';
import { accApi, onSignedOut } from './member.ts';

const FILE = 'channels.bin';
/** Seconds of life that a session must have left to be used. */
const SPARE = 3600;

export type ChannelSession = {
  /** Address of the site, with a slash at its end. */
  base: string;
  /** For the header `X-Tvr-Session`. */
  session: string;
  /** Unix seconds. */
  exp: number;
};

let sessions: Promise<Map<string, ChannelSession>> | undefined;
/** Counts how often all sessions were ended. One that was asked for before comes too late. */
let ends = 0;

/**
 * The admin session of one of the member's channels. Fails with "login", "pass", "site_old", a code of the site or the
 * network's message. After a 401 of the site, `force` gets a new one.
 */
export async function chSession(id: number | string, force = false): Promise<ChannelSession> {
  const before = ends;
  const known = (await store()).get(String(id));
  if (!force && known && known.exp > Date.now() / 1000 + SPARE) return known;
  const answer = await channelPass(id, true);
  if (!answer.ok) throw new Error(answer.error === 'login' ? 'login' : 'pass');
  const pass = passOf(answer.url);
  if (!pass) throw new Error('pass');
  const made = await enter(pass);
  if (before !== ends) throw new Error('login');
  const all = await store();
  all.set(String(id), made);
  save(all);
  return made;
}

/** Whether a site may be called at this address: plain http only on this computer, with a local service. */
export function okSiteUrl(address: unknown): boolean {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || (LOCAL_BASE && protocol === 'http:' && hostname === '127.0.0.1');
}

const channelPass = (id: number | string, keep: boolean) =>
  accApi('POST', `/api/v1/me/channels/${encodeURIComponent(id)}/pass`, { keep });

/** The site's address and the token in the address of its admin page. */
function passOf(url: unknown): { base: string; token: string } | undefined {
  if (!okSiteUrl(url)) return undefined;
  const { origin, pathname, hash } = new URL(url as string);
  const [, token] = /^#pass=([\w.-]+)$/.exec(hash) ?? [];
  return token ? { base: origin + pathname.replace(/admin\/?$/, ''), token } : undefined;
}

async function enter({ base, token }: { base: string; token: string }): Promise<ChannelSession> {
  const answer = await request(`${base}api/auth/pass`, {
    method: 'POST',
    headers: {
      'User-Agent': USER_AGENT,
      'Content-Type': 'application/json',
      Accept: 'application/json',
      'X-Tvr-Client': 'pc',
    },
    body: JSON.stringify({ token }),
    timeout: 20_000,
  });
  const { session, error } = asRecord(jsonOf(answer));
  const { code } = asRecord(error);
  if (answer.status !== 200 || typeof session !== 'string' || !session)
    throw new Error(typeof code === 'string' && code ? code : 'site_old');
  return { base, session, exp: Number.parseInt(session, 10) || 0 };
}

// ---- kept over restarts, where the system can encrypt

function store(): Promise<Map<string, ChannelSession>> {
  sessions ??= read();
  return sessions;
}

async function read(): Promise<Map<string, ChannelSession>> {
  try {
    if (!safeStorage.isEncryptionAvailable()) return new Map();
    const stored = JSON.parse(safeStorage.decryptString(await readFile(dataFile(FILE))));
    return new Map(Object.entries(asRecord(stored) as Record<string, ChannelSession>));
  } catch {
    return new Map();
  }
}

function save(all: Map<string, ChannelSession>) {
  try {
    if (!safeStorage.isEncryptionAvailable()) return;
    writeAtomic(dataFile(FILE), safeStorage.encryptString(JSON.stringify(Object.fromEntries(all))));
  } catch {
    // The sessions then last for this run.
  }
}

/** Ends them all. An upload that runs needs its own until it is through. */
onSignedOut(async () => {
  await workEnded();
  ends++;
  sessions = Promise.resolve(new Map());
  rmSync(dataFile(FILE), { force: true });
});

/** Opens a channel's admin screen in the default browser, signed in by a pass. */
handle('account.adminPass', async (siteId, keep): Promise<Answer> => {
  const id = Number(siteId);
  if (!id) return { ok: false, error: 'id' };
  try {
    const answer = await channelPass(id, !!keep);
    if (!answer.ok) return answer;
    if (!passOf(answer.url)) return { ok: false, error: 'url' };
    openInBrowser(answer.url);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
});
