// One request to an artist site as its admin.
import { asRecord } from '../base/files.ts';
import { type HttpAnswer, jsonOf, request, USER_AGENT } from '../base/http.ts';

const CALL_MS = 30_000;

/** The headers that open a site's admin routes: its cookies, or its session. */
export type Credentials = { cookie: string } | { 'X-Tvr-Session': string } | Record<string, never>;
export type SiteAnswer = { status: number; json: Record<string, unknown>; headers: HttpAnswer['headers'] };

export async function askSite(
  url: string,
  method: string,
  auth: Credentials,
  body?: object,
  timeout = CALL_MS,
): Promise<SiteAnswer> {
  const headers = {
    ...auth,
    accept: 'application/json',
    'User-Agent': USER_AGENT,
    'X-Tvr-Client': 'pc',
    ...(body && { 'content-type': 'application/json' }),
  };
  const answer = await request(url, { method, headers, timeout, ...(body && { body: JSON.stringify(body) }) });
  return { status: answer.status, json: asRecord(jsonOf(answer)), headers: answer.headers };
}

/** The code of a refusal, or an empty text. */
export function codeIn({ json }: { json: Record<string, unknown> }): string {
  const { error } = json;
  const code = asRecord(error)['code'] ?? error;
  return typeof code === 'string' ? code : '';
}
