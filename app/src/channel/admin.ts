// The page's way to the admin API of the member's channels. The session that opens it stays in this process.
import { chSession } from '../account/channels.ts';
import { asRecord } from '../base/files.ts';
import { jsonOf, request, USER_AGENT } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import { handle } from '../bridge/serve.ts';
import type { AdminAnswer } from './bridge.ts';

/**
 * Compared exactly, so `get` in small letters is refused.
 */
const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
/** Nothing but the admin API can be asked, so no part of the path leads upwards. */
const PATH = /^api\/admin\/(?!(?:[^?]*\/)?\.\.?(?:[/?]|$))[\w./-]+(\?[\w=&.-]*)?$/;
/**
 * For one request; a call that renews the session may take two of them.
 */
const CALL_MS = 30_000;

// Asks with the session at hand and, after a 401, once more with a renewed one; the second answer
// stands, even if it is another 401. A thrown error, such as a failed login, becomes a failure
// with at most 80 characters.
handle('chAdmin', async (channel, method, path, body): Promise<AdminAnswer> => {
  if (!METHODS.includes(method) || !PATH.test(path)) return { ok: false, error: 'bad' };
  try {
    const first = await ask(Number(channel), method, path, body, false);
    return (first.status === 401 ? await ask(Number(channel), method, path, body, true) : first).answer;
  } catch (error) {
    return { ok: false, error: messageOf(error).slice(0, 80) };
  }
});

async function ask(
  channel: number,
  method: string,
  path: string,
  body: unknown,
  renew: boolean,
): Promise<{ status: number; answer: AdminAnswer }> {
  const { base, session } = await chSession(channel, renew);
  // `base` has to end with a slash, since PATH lets no path begin with one.
  const reply = await request(base + path, {
    method,
    headers: {
      'X-Tvr-Session': session,
      'User-Agent': USER_AGENT,
      Accept: 'application/json',
      ...(body ? { 'Content-Type': 'application/json' } : {}),
    },
    ...(body ? { body: JSON.stringify(body) } : {}),
    timeout: CALL_MS,
  });
  const { status } = reply;
  const json = jsonOf(reply);
  const said = asRecord(json);
  // A 2xx alone isn't enough: the body must be a JSON record, and `ok` may be missing but not
  // false.
  if (status >= 200 && status < 300 && json === said && said['ok'] !== false)
    return { status, answer: { ...said, ok: true, _base: base } };
  const { error, last } = said;
  const { code, params } = asRecord(error);
  // `{ code: 'err.conflict' }` gives its code, the text 'busy' gives itself, and a page of HTML
  // with status 200 gives 'http 200'.
  const why = [code, error].find((one) => typeof one === 'string' && one) ?? `http ${status}`;
  return {
    status,
    answer: {
      ok: false,
      error: String(why),
      ...(params ? { params: asRecord(params) } : {}),
      ...(last !== undefined && { last }),
    },
  };
}
