// How every route answers: JSON, and the one error with its one form.

type Params = Record<string, unknown>;

export class ApiError extends Error {
  readonly status: number;
  readonly code: string;
  readonly params: Params | undefined;

  constructor(status: number, code: string, params?: Params) {
    super(code);
    this.status = status;
    this.code = code;
    this.params = params;
  }
}

export function fail(status: number, code: string, params?: Params): never {
  throw new ApiError(status, code, params);
}

/** The refusal of a value that has not the form it should have. */
export function invalid(field: string): never {
  fail(400, 'err.request.invalid', { field });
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
