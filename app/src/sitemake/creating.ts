// The page's requests for a new artist site: makes it, sets and checks its address, and waits until it can be seen.
import { setTimeout as pause } from 'node:timers/promises';
import type { ArtistChannel } from '../account/bridge.ts';
import { chSession } from '../account/channels.ts';
import { accApi, accMe, pubMember } from '../account/member.ts';
import { asRecord } from '../base/files.ts';
import { messageOf } from '../base/log.ts';
import { handle, push } from '../bridge/serve.ts';
import { openInBrowser } from '../window/outside.ts';
import { holdsWindow, workDone } from '../window/tray.ts';
import { noteBegun } from './begun.ts';
import type { HandleAnswer, HandleCheck, MakeOptions } from './bridge.ts';
import { siteDir } from './bundle.ts';
import { addrLive, FORMAT, okHandle, setHandle } from './handle.ts';
import { type Made, make, quick, withSlash } from './make.ts';
import { isMultiBase } from './rules.ts';
import { askSite } from './siteapi.ts';
import { suRemember } from './sites.ts';
import { codeOf } from './update.ts';
import { suNewerBundle } from './updating.ts';

const DASHBOARD = 'https://dash.cloudflare.com';
/**
 * Goes as JSON into `TOKEN_URL`, so the page can prefill just the rights listed here; a job that
 * calls for another right needs its entry added.
 */
const PERMISSIONS = [
  { key: 'workers_scripts', type: 'edit' },
  { key: 'workers_r2', type: 'edit' },
  { key: 'account_settings', type: 'read' },
  { key: 'account_analytics', type: 'read' },
];
/** The page that makes a token, with everything filled in that a site needs. */
export const TOKEN_URL = `${DASHBOARD}/profile/api-tokens?permissionGroupKeys=${encodeURIComponent(JSON.stringify(PERMISSIONS))}&accountId=%2A&zoneId=all&name=Tavrin%20site`;
const PAGES = {
  signup: `${DASHBOARD}/sign-up`,
  r2: `${DASHBOARD}/?to=/:account/r2/overview`,
  token: TOKEN_URL,
};
/**
 * Eighteen looks with 5 seconds before each make 90 seconds of pauses, plus the time that the
 * requests take.
 */
const LIST_TRIES = 18;
const LIST_PAUSE_MS = 5000;
const CHECK_MS = 15_000;

/** The newest channel that was made in this run. `viaId`: the channel whose session opens it, too. */
let lastMade: { base: string; viaId?: number } | undefined;
/**
 * Shared by the two jobs that make a site. Both clear it in a `finally`, so a failed job doesn't
 * hold the window either.
 */
let smBusy = false;

// Passed as a function, so the flag is read when asked and not once at the start.
holdsWindow('sitemake', () => smBusy);

// `hasOwn` keeps inherited names such as `toString` from counting as a page; an unknown name opens
// nothing.
handle('sitemake.open', (which) => {
  if (Object.hasOwn(PAGES, which)) openInBrowser(PAGES[which]);
});

// True as soon as one of the places has a `site.json`; what it says is not read here.
handle('sitemake.ready', () => ({ bundle: siteDir() !== undefined }));

// An address that fails doesn't fail the job: the answer stays `ok: true` with `live: false`, and
// the page can come back through `sitemake.retryHandle`. `lastMade` has no `viaId` here, so that
// retry finds the channel by its base.
handle('sitemake.make', async (options) => {
  try {
    const { url, addr } = await makeAndKeep({ ...options, handle: tidy(options.handle) });
    const live = await waitFor(addr, 'live');
    lastMade = { base: withSlash(url) };
    push('sitemake.onStep', { step: 'connect' });
    await refreshMember();
    return { ok: true, url, ...(addr && { addr }), live };
  } catch (error) {
    // A `CfError` brings a `detail` besides its code; for errors without one the field is left out
    // of the answer.
    const { detail } = error as { detail?: unknown };
    return { ok: false, error: codeOf(error), ...(detail ? { detail: String(detail).slice(0, 200) } : {}) };
  }
});

/** Makes the first site on an account. At the end of the job proper it is stored, and the window may go. */
async function makeAndKeep(options: MakeOptions): Promise<Made> {
  // Covers the search for a newer bundle too. The wait for the address comes after this method,
  // when the window is free again.
  smBusy = true;
  try {
    const dir = (await suNewerBundle()) ?? undefined;
    const made = await make({ ...options, dir }, (step) => push('sitemake.onStep', step));
    const { account, script, bucket, worker, url } = made;
    const site = { account_id: account.id, account_name: account.name, script, bucket, worker, url };
    // `accounts` trims the token only for its own calls, so it is trimmed again before it is
    // stored.
    suRemember(site, options.token.trim());
    noteBegun(account.id, script);
    return made;
  } finally {
    smBusy = false;
    workDone();
  }
}

handle('sitemake.quick', async ({ title, handle: wish, via }) => {
  const usable = multiVia();
  // The page's choice counts only if it is among the usable channels: with 3 and 5 usable, a `via`
  // of 7 falls back to 3.
  const channel = usable.find(({ id }) => id === via) ?? usable[0];
  if (!channel) return { ok: false, error: 'no_multi' };
  smBusy = true;
  try {
    const { url, addr } = await withSession(channel.id, (session) =>
      quick(session, title, tidy(wish), (step) => push('sitemake.onStep', { step: `q_${step}` })),
    );
    // Set before the two waits, so a retry of the address has its channel while they still run.
    // `viaId` spares that retry from looking for the new channel in the member's list, where it
    // may not be yet.
    lastMade = { base: withSlash(url), viaId: channel.id };
    const live = await waitFor(addr, 'q_live');
    const listed = await waitUntilListed(lastMade.base);
    push('account.onChange', pubMember());
    return { ok: true, url, listed, via: channel.title || channel.artist, ...(addr && { addr }), live };
  } catch (error) {
    return { ok: false, error: codeOf(error).slice(0, 80) };
  } finally {
    smBusy = false;
    workDone();
  }
});

// The format is checked first, which saves a request and also lets `wish` go into the query
// unescaped: only a-z, 0-9 and hyphens pass. For a quick site the Worker's word is final if it
// gives one; otherwise the service is asked.
handle('sitemake.checkHandle', async (given, how): Promise<HandleCheck> => {
  const wish = tidy(given);
  if (!okHandle(wish)) return { ok: true, free: false, code: FORMAT };
  const said = how === 'quick' ? await multiCheck(wish) : undefined;
  if (said) return said;
  const answer = await accApi('GET', `/api/v1/me/handle?h=${wish}`);
  if (!answer.ok) return { ok: false, code: answer.error === 'login' ? 'login' : 'check' };
  // The service counts the member's own page as theirs to use, but a site can't have its address.
  if (answer['mine']) return { ok: true, free: false, code: 'handle.err.mine' };
  return checked(answer);
});

// `lastMade` lives in memory, so after a restart the answer is `none`. A refusal from `setHandle`
// goes back as it is, without the wait for the address.
handle('sitemake.retryHandle', async (given): Promise<HandleAnswer> => {
  if (!lastMade) return { ok: false, code: 'none' };
  try {
    const { base } = lastMade;
    const id = lastMade.viaId ?? (await channelAt(base))?.id;
    if (!id) return { ok: false, code: 'login' };
    const { session } = await chSession(id);
    const addr = await setHandle(base, { 'X-Tvr-Session': session }, tidy(given));
    if (!addr.ok) return addr;
    const live = await addrLive(addr.url);
    await refreshMember();
    return { ...addr, live };
  } catch (error) {
    return { ok: false, code: messageOf(error).slice(0, 60) };
  }
});

/**
 * Null and undefined become an empty text, which `okHandle` refuses; " Ann-B " becomes "ann-b".
 */
const tidy = (wish: unknown) =>
  String(wish ?? '')
    .trim()
    .toLowerCase();

/** The member's channels on Workers that can hold more of them. */
function multiVia(): ArtistChannel[] {
  const channels = pubMember()?.channels?.artists ?? [];
  return channels.filter(({ status, admin }) => status === 'active' && isMultiBase(admin));
}

/** Runs with the channel's admin session, and once more with a new one when the site refuses the old. */
async function withSession<T>(id: number, run: (session: { base: string; session: string }) => Promise<T>): Promise<T> {
  try {
    // The `await` matters: without it a rejected `run` would pass by this `catch`. Since `run` may
    // be called twice, it must fail with `login` before it has changed anything.
    return await run(await chSession(id));
  } catch (error) {
    if (codeOf(error) !== 'login') throw error;
    return run(await chSession(id, true));
  }
}

/** What the Worker that will hold the new channel says of the address; nothing when it can't be asked. */
async function multiCheck(wish: string): Promise<HandleCheck | undefined> {
  const [channel] = multiVia();
  if (!channel) return undefined;
  try {
    return await withSession(channel.id, async ({ base, session }) => {
      const url = `${base}api/admin/multi/check?h=${wish}`;
      const answer = await askSite(url, 'GET', { 'X-Tvr-Session': session }, undefined, CHECK_MS);
      // Turned into the error that `withSession` looks for, so an outdated session gets its second
      // attempt.
      if (answer.status === 401) throw new Error('login');
      const { check } = answer.json;
      return answer.status === 200 && check ? checked(asRecord(check)) : undefined;
    });
  } catch {
    // Any failure, a second refused session included, means "no word from the Worker", and
    // `sitemake.checkHandle` goes on to the service.
    return undefined;
  }
}

/**
 * Only a literal `true` counts as free; a missing or odd value reads as taken.
 */
function checked({ free, code }: Record<string, unknown>): HandleCheck {
  return { ok: true, free: free === true, ...(typeof code === 'string' && code && { code }) };
}

/**
 * Can take over six minutes: `addrLive` makes up to 15 probes of at most 15 seconds, each failed
 * one followed by a pause of 10. A missing or refused address is never probed.
 */
async function waitFor(addr: HandleAnswer | undefined, step: 'live' | 'q_live'): Promise<boolean> {
  if (!addr?.ok) return false;
  push('sitemake.onStep', { step });
  return addrLive(addr.url);
}

async function waitUntilListed(base: string): Promise<boolean> {
  const once = !!process.env.TVR_QUICK_WAIT;
  for (let left = once ? 1 : LIST_TRIES; left > 0; left--) {
    // The pause comes before the look, so even the first look is delayed.
    await pause(once ? 10 : process.env.TVR_CF_FAST ? 500 : LIST_PAUSE_MS);
    if (await channelAt(base)) return true;
  }
  return false;
}

/**
 * `base` needs its closing slash: without it, a site at `/ann` would also match the admin address
 * of `/anna/`.
 */
async function channelAt(base: string): Promise<ArtistChannel | undefined> {
  const { member } = await accMe();
  return member?.channels?.artists.find(({ admin }) => admin.startsWith(base));
}

async function refreshMember() {
  await accMe();
  push('account.onChange', pubMember());
}
