// How every route answers: JSON, and the one error with its one form.

import type { JsonObject } from './json.ts';

export class ApiError extends Error {
  readonly status: number;
  readonly code: string;
  readonly params: JsonObject | undefined;

  constructor(status: number, code: string, params?: JsonObject) {
    super(code);
    this.status = status;
    this.code = code;
    this.params = params;
  }
}

export function fail(status: number, code: string, params?: JsonObject): never {
  throw new ApiError(status, code, params);
}

export function json(data: unknown, status = 200, headers: HeadersInit = {}): Response {
  const all = new Headers({ 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' });
  for (const [name, value] of new Headers(headers)) all.set(name, value);
  return new Response(JSON.stringify(data), { status, headers: all });
}

export function errorResponse(error: ApiError, headers: HeadersInit = {}): Response {
  const { status, code, params } = error;
  return json({ ok: false, error: params ? { code, params } : { code } }, status, headers);
}
