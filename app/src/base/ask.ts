// Requests whose answer is JSON: those to the service and to artist sites.
import { asRecord } from './files.ts';
import { type HttpAnswer, jsonOf, type RequestOptions, request, USER_AGENT } from './http.ts';

export type AskOptions = Omit<RequestOptions, 'body'> & {
  /** Goes along as JSON. */
  send?: object;
};
/** `json` is empty when the answer holds no object. */
export type JsonAnswer = { status: number; json: Record<string, unknown>; headers: HttpAnswer['headers'] };

/** Fails only when no answer comes. */
export async function ask(url: string, { send, headers, ...options }: AskOptions = {}): Promise<JsonAnswer> {
  const answer = await request(url, {
    ...options,
    headers: {
      'User-Agent': USER_AGENT,
      Accept: 'application/json',
      ...(send && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    ...(send && { body: JSON.stringify(send) }),
  });
  return { status: answer.status, json: asRecord(jsonOf(answer)), headers: answer.headers };
}

/** The code of a refusal, or an empty text. */
export function codeIn({ json }: Pick<JsonAnswer, 'json'>): string {
  const { error } = json;
  const code = asRecord(error).code ?? error;
  return typeof code === 'string' ? code : '';
}
