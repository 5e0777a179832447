// Where one deployment hosts several artist sites, this front maps each request to one of them and lets the single
// site answer it over its own part of the bucket. The front itself is still to come: only its version can be asked.
import { ApiError, type Env, errorResponse } from '../common.ts';

/** What the front uses of the program for one site. */
export interface SingleSite {
  fetch(request: Request, env: Env, ctx: ExecutionContext): Promise<Response>;
  scheduled(event: ScheduledController, env: Env, ctx: ExecutionContext): Promise<void>;
  version(env: Env): Response;
}

export function isMulti(env: Env): boolean {
  return String(env.TVR_MULTI) === '1';
}

export async function multiFetch(
  request: Request,
  env: Env,
  _ctx: ExecutionContext,
  site: SingleSite,
): Promise<Response> {
  const { pathname } = new URL(request.url);
  if (pathname === '/api/version' && ['GET', 'HEAD'].includes(request.method)) return site.version(env);
  return errorResponse(new ApiError(404, 'err.not_found'));
}

export async function multiScheduled(
  _event: ScheduledController,
  _env: Env,
  _ctx: ExecutionContext,
  _site: SingleSite,
): Promise<void> {}
