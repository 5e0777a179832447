// One request to an artist site as its admin.
import { ask, type JsonAnswer } from '../base/ask.ts';

const CALL_MS = 30_000;

/** The headers that open a site's admin routes: its cookies, or its session. */
export type Credentials = { cookie: string } | { 'X-Tvr-Session': string } | Record<string, never>;

export function askSite(
  url: string,
  method: string,
  auth: Credentials,
  send?: object,
  timeout = CALL_MS,
): Promise<JsonAnswer> {
  return ask(url, { method, headers: { ...auth, 'X-Tvr-Client': 'pc' }, send, timeout });
}
