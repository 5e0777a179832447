// The player's calls to the Cloudflare API. They carry the artist's own token, which never gets into an error.
import { asRecord } from '../base/files.ts';
import { type HttpAnswer, jsonOf, request } from '../base/http.ts';

const API = 'https://api.cloudflare.com/client/v4';
/** A slow line may need a while for a batch of files; one that is dead must not hold the job forever. */
const CALL_MS = 10 * 60_000;
const TOKEN = /^[A-Za-z0-9_-]{30,80}$/;

export type CfAccount = { id: string; name: string };

/** A failure of a job on the artist's Cloudflare account. The page has a text for most codes. */
export class CfError extends Error {
  constructor(
    readonly code: string,
    readonly detail?: string,
  ) {
    super(code);
  }
}

/** One call. Answers the `result`; a refusal fails with `cf_` and Cloudflare's code, else the HTTP status. */
export async function cf(token: string, method: string, path: string, body?: unknown): Promise<unknown> {
  const { answer, json, failed } = await send(token, method, path, body);
  if (!failed) return json['result'];
  const { code, message } = firstError(json);
  const detail = String(message ?? '')
    .replaceAll(token, '…')
    .slice(0, 300);
  throw new CfError(`cf_${code ?? answer.status}`, detail || undefined);
}

export async function send(
  token: string,
  method: string,
  path: string,
  body?: unknown,
): Promise<{ answer: HttpAnswer; json: Record<string, unknown>; failed: boolean }> {
  const base = (process.env.TVR_CF_API || API).replace(/\/+$/, '');
  const answer = await request(base + path, { method, timeout: CALL_MS, ...(await packed(token, body)) });
  const json = asRecord(jsonOf(answer));
  return { answer, json, failed: answer.status < 200 || answer.status > 299 || json['success'] === false };
}

/** The accounts that the token opens, in Cloudflare's order; there is at least one. */
export async function accounts(token: string): Promise<[CfAccount, ...CfAccount[]]> {
  const given = token.trim();
  if (!TOKEN.test(given)) throw new CfError('token_format');
  const list = await cf(given, 'GET', '/accounts?per_page=50');
  const [first, ...others] = (Array.isArray(list) ? list : []).map((one) => {
    const { id, name } = asRecord(one);
    return { id: String(id), name: String(name ?? '') };
  });
  if (!first) throw new CfError('no_account');
  return [first, ...others];
}

/** Whether Cloudflare refused the token itself. */
export function isTokenRefused(error: unknown): boolean {
  return error instanceof CfError && ['cf_401', 'cf_403', 'cf_10000'].includes(error.code);
}

/** Whether the answer was that there is no such script. */
export function isMissing(error: unknown): boolean {
  return error instanceof CfError && ['cf_10007', 'cf_404'].includes(error.code);
}

async function packed(token: string, body: unknown) {
  const headers: Record<string, string> = { authorization: `Bearer ${token}` };
  if (body === undefined) return { headers };
  if (!(body instanceof FormData)) {
    return { headers: { ...headers, 'content-type': 'application/json' }, body: JSON.stringify(body) };
  }
  const form = new Response(body);
  headers['content-type'] = form.headers.get('content-type')!;
  return { headers, body: new Uint8Array(await form.arrayBuffer()) };
}

function firstError(json: Record<string, unknown>): Record<string, unknown> {
  return asRecord(Array.isArray(json['errors']) ? json['errors'][0] : undefined);
}
