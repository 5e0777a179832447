// The artist's way into the own sites. The service gives a pass that works once; the site takes it for an admin session,
// which serves every call until its last hour. Nobody is asked for the site's password.
import { ask, codeIn } from '../base/ask.ts';
import { asRecord } from '../base/files.ts';
import { okSiteUrl } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import { keepSecret, readSecret } from '../base/secrets.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle } from '../bridge/serve.ts';
import { openInBrowser } from '../window/outside.ts';
import { workEnded } from '../window/tray.ts';
import { accApi, memberKey, onSignedOut } from './member.ts';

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

let sessions: Map<string, ChannelSession> | undefined;
/** Counts how often all sessions were ended. One that was asked for before comes too late. */
let ends = 0;

/**
 * The admin session of one of the member's channels. Fails with "login", "pass", "site_old", a code of the site or the
 * network's message. After a 401 of the site, `force` gets a new one.
 */
export async function chSession(id: number | string, force = false): Promise<ChannelSession> {
  const before = ends;
  const known = store().get(String(id));
  if (!force && known && known.exp > Date.now() / 1000 + SPARE) return known;
  const answer = await channelPass(id, true);
  if (!answer.ok) throw new Error(answer.error === 'login' ? 'login' : 'pass');
  const pass = passOf(answer.url);
  if (!pass) throw new Error('pass');
  const made = await enter(pass);
  if (before !== ends) throw new Error('login');
  store().set(String(id), made);
  keepSecret(FILE, JSON.stringify({ who: memberKey(), sessions: Object.fromEntries(store()) }));
  return made;
}

const channelPass = (id: number | string, keep: boolean) =>
  accApi('POST', `/api/v1/me/channels/${encodeURIComponent(id)}/pass`, { keep });

/** The site's address and the token in the address of its admin page. */
function passOf(url: unknown): { base: string; token: string } | undefined {
  if (!okSiteUrl(url)) return undefined;
  const { origin, pathname, hash } = new URL(url);
  const [, token] = /^#pass=([\w.-]+)$/.exec(hash) ?? [];
  return token ? { base: origin + pathname.replace(/admin\/?$/, ''), token } : undefined;
}

async function enter({ base, token }: { base: string; token: string }): Promise<ChannelSession> {
  const answer = await ask(`${base}api/auth/pass`, {
    method: 'POST',
    headers: { 'X-Tvr-Client': 'pc' },
    send: { token },
    timeout: 20_000,
  });
  const { session } = answer.json;
  if (answer.status !== 200 || typeof session !== 'string' || !session) throw new Error(codeIn(answer) || 'site_old');
  return { base, session, exp: Number.parseInt(session, 10) || 0 };
}

/** The sessions of the member who is signed in. Those that somebody else left on the disk are not theirs to use. */
function store(): Map<string, ChannelSession> {
  sessions ??= new Map(Object.entries(stored()));
  return sessions;
}

function stored(): Record<string, ChannelSession> {
  try {
    const { who, sessions } = JSON.parse(readSecret(FILE));
    return who === memberKey() ? (asRecord(sessions) as Record<string, ChannelSession>) : {};
  } catch {
    return {};
  }
}

/** Ends them all. An upload that runs needs its own until it is through. */
onSignedOut(async () => {
  await workEnded();
  ends++;
  sessions = new Map();
  keepSecret(FILE, '');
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
