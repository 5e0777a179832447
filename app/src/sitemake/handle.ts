// The address that a site gets on the service's domain. The site sets it, and can do so only once it is registered.
import { setTimeout as pause } from 'node:timers/promises';
import { codeIn } from '../base/ask.ts';
import { request, USER_AGENT } from '../base/http.ts';
import type { HandleAnswer } from './bridge.ts';
import { askSite, type Credentials } from './siteapi.ts';

const TRIES = 24;
const PAUSE_MS = 5000;
/** In this try a site that is still not registered is asked to see to it. */
const REGISTER_AT = 4;
const PROBES = 15;
const PROBE_PAUSE_MS = 10_000;
const PROBE_MS = 15_000;
export const FORMAT = 'handle.err.format';
const NOT_REGISTERED = 'err.handle.not_registered';

export function okHandle(handle: string): boolean {
  return /^[a-z0-9][a-z0-9-]{1,28}[a-z0-9]$/.test(handle) && !handle.includes('--');
}

/** `base` ends with a slash. */
export async function setHandle(base: string, auth: Credentials, handle: string): Promise<HandleAnswer> {
  if (!okHandle(handle)) return { ok: false, code: FORMAT };
  const ask = (method: string, route: string, body?: object) =>
    askSite(`${base}api/admin/${route}`, method, auth, body);
  const read = () => ask('GET', 'handle').catch(() => ({ status: 0, json: {} }));
  const rest = () => pause(process.env.TVR_CF_FAST ? 500 : PAUSE_MS);

  let code = NOT_REGISTERED;
  for (let round = 1; round <= TRIES; round++, await rest()) {
    const before = await read();
    const already = doneBy(before.json, handle);
    if (already) return already;
    if (codeIn(before) === NOT_REGISTERED) {
      code = NOT_REGISTERED;
      if (round === REGISTER_AT) await ask('POST', 'register').catch(() => {});
      continue;
    }
    const answer = await ask('POST', 'handle', { handle }).catch(() => undefined);
    if (!answer) {
      code = 'unreachable';
      continue;
    }
    const done = doneBy(answer.json, handle);
    if (done) return done;
    code = codeIn(answer) || `http_${answer.status}`;
    if (code === NOT_REGISTERED || answer.status >= 500) continue;
    // The site may have set the address by itself meanwhile.
    return doneBy((await read()).json, handle) ?? { ok: false, code: shortened(code) };
  }
  return { ok: false, code: shortened(code) };
}

/** Waits until the address answers. Never to be asked before it is set: a "not found" stays for minutes on the way. */
export async function addrLive(url: string): Promise<boolean> {
  if (process.env.TVR_QUICK_WAIT) return false;
  for (let probe = 0; probe < PROBES; probe++) {
    const headers = { Accept: 'text/html', 'User-Agent': USER_AGENT };
    const answer = await request(url, { headers, timeout: PROBE_MS }).catch(() => undefined);
    if (answer?.status === 200) return true;
    await pause(PROBE_PAUSE_MS);
  }
  return false;
}

function doneBy(json: Record<string, unknown>, wanted: string): HandleAnswer | undefined {
  const { ok, handle, url, live } = json;
  if (ok === false || handle !== wanted || typeof url !== 'string' || !url) return undefined;
  return { ok: true, url, handle: wanted, live: live === true };
}

const shortened = (code: string) => code.replace(/^err\./, '');
