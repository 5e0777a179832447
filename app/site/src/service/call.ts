// The site's calls to the service. None of them lets a visitor's request fail.

import { apiBase, type Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson, textUpTo } from '../common/json.ts';

const ANSWER_MAX = 64 * 1024;

export type ServiceAnswer = {
  status: number;
  /** A success in every respect: the status, a JSON object, and no `ok` false in it. */
  ok: boolean;
  data: JsonObject | null;
};

type ServiceCall = { secret?: string; timeout: number; body?: JsonObject };

/** The service's answer, or nothing when it can't be reached in time. */
export async function callService(
  env: Env,
  method: 'GET' | 'POST',
  path: string,
  { secret, timeout, body }: ServiceCall,
): Promise<ServiceAnswer | null> {
  const headers = new Headers({ accept: 'application/json' });
  if (secret) headers.set('authorization', `Bearer ${secret}`);
  if (body) headers.set('content-type', 'application/json');
  try {
    const response = await fetch(apiBase(env) + path, {
      method,
      headers,
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(timeout),
    });
    const value = parseJson((await textUpTo(response, ANSWER_MAX, { fatal: true })) ?? '');
    const data = isObject(value) ? value : null;
    return { status: response.status, ok: isSuccess(response.status) && data !== null && data.ok !== false, data };
  } catch {
    return null;
  }
}

export const isSuccess = (status: number) => status >= 200 && status < 300;

/** The reason that the service gives for a refusal, as far as it gives one. */
export function refusal({ data }: ServiceAnswer): { code: string; params: JsonObject | null } {
  const error = isObject(data?.error) ? data.error : {};
  return {
    code: typeof error.code === 'string' ? error.code : '',
    params: isObject(error.params) ? error.params : null,
  };
}
