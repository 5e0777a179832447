// The artist site's two entry points, and the order in which a request looks for its route.
import { accountRoutes, loginRoutes } from './admin/auth.ts';
import { artist, ownPages } from './admin/guard.ts';
import { lookRoutes } from './admin/lookroutes.ts';
import { promptCommands } from './admin/prompts.ts';
import * as adminRoutes from './admin/routes.ts';
import { installedVia } from './admin/versions.ts';
import { ApiError, errorResponse, fail, json } from './common/answers.ts';
import { APP_VERSION, type Env, isMulti } from './common/env.ts';
import { corsFor } from './files/cors.ts';
import { fileRoutes } from './files/files.ts';
import { guestbookRoutes } from './guestbook/posts.ts';
import { whileOpen } from './guestbook/state.ts';
import { multiFetch, type SingleSite } from './multi/multi.ts';
import { multiScheduled } from './multi/scheduled.ts';
import { lyricsRoutes } from './page/lyidx.ts';
import { lostPage, pageRoutes } from './page/page.ts';
import { type Call, callOf, everybody, follow, type Road, type Route, road } from './routes.ts';
import { closedGate, closeRoutes } from './service/close.ts';
import { commandRoutes } from './service/commands.ts';
import { visitorRedirects } from './service/domain.ts';
import { httpsHeader, httpsRoutes } from './service/https.ts';
import { scheduled } from './service/jobs.ts';
import { verifyRoutes } from './service/register.ts';
import { likeRoutes } from './service/stats.ts';
import { patient } from './store/bucket.ts';

const versionRoutes: Route[] = [['GET HEAD', '/api/version', ({ env }) => versionResponse(env)]];

/** Stands last behind the artist's login, so that nobody learns without one which routes there are. */
const nothingElse: Route[] = [['*', '/api/admin/{name}', notFound]];

/** What is left when no road took the request. */
const rest: Route[] = [
  ['GET HEAD', '/{name}', lostPage],
  ['GET HEAD', '/{name}', notFound],
  ['*', '/{name}', () => fail(405, 'err.method_not_allowed')],
];

const ROADS: Road[] = [
  road(everybody, httpsRoutes, versionRoutes, closeRoutes, [['*', '/{name}', closedGate]]),
  road(everybody, commandRoutes, promptCommands, accountRoutes, visitorRedirects, pageRoutes),
  road(ownPages, loginRoutes),
  withParams(road(artist, lookRoutes)),
  road(artist, ...Object.values(adminRoutes), nothingElse),
  road(everybody, lyricsRoutes),
  road(whileOpen, guestbookRoutes),
  road(ownPages, likeRoutes),
  road(everybody, [
    ['*', '/api/like', () => fail(405, 'err.method_not_allowed')],
    ['*', '/api/{name}', notFound],
    ['OPTIONS', '/{name}', preflight],
  ]),
  road(everybody, verifyRoutes, fileRoutes, rest),
];

/** One site. Where a deployment hosts several, each is served by this over its own part of the bucket. */
export const SITE: SingleSite = {
  async fetch(request: Request, env: Env, ctx: ExecutionContext): Promise<Response> {
    const call = callOf(request, env, ctx);
    return withHeaders(await answer(call), await httpsHeader(call).catch(() => ({})));
  },

  scheduled,

  version: versionResponse,
};

export default {
  async fetch(request, env, ctx) {
    const response = await (isMulti(env) ? multiFetch : SITE.fetch)(request, withPatience(env), ctx, SITE);
    return withHeaders(response, { 'x-content-type-options': 'nosniff' });
  },
  scheduled: (event, env, ctx) => (isMulti(env) ? multiScheduled : SITE.scheduled)(event, withPatience(env), ctx),
} satisfies ExportedHandler<Env>;

async function answer(call: Call): Promise<Response> {
  try {
    return (await follow(ROADS, call)) ?? notFound();
  } catch (error) {
    const { pathname } = call.url;
    const cors = pathname.startsWith('/api/') ? {} : await corsFor(call.request, call.env, pathname).catch(() => ({}));
    return errorResponse(refusalOf(error, call), cors);
  }
}

function withHeaders(response: Response, headers: Record<string, string>): Response {
  const missing = Object.entries(headers).filter(([name]) => !response.headers.has(name));
  if (missing.length === 0) return response;
  // The headers of an answer that came from elsewhere can't be changed.
  const copy = new Response(response.body, response);
  for (const [name, value] of missing) copy.headers.set(name, value);
  return copy;
}

function withPatience(env: Env): Env {
  return { ...env, BUCKET: patient(env.BUCKET) };
}

export function versionResponse(env: Env): Response {
  const headers = { 'cache-control': 'public, max-age=60', 'access-control-allow-origin': '*' };
  return json({ version: APP_VERSION, multi: isMulti(env), via: installedVia(env) }, 200, headers);
}

function notFound(): never {
  return fail(404, 'err.not_found');
}

async function preflight({ request, env, url }: Call): Promise<Response> {
  return new Response(null, { status: 204, headers: await corsFor(request, env, url.pathname) });
}

/** The programs that change the look read the parameters of an error without asking whether there are any. */
function withParams(taken: Road): Road {
  return (call) =>
    taken(call).catch((error) => {
      const { status, code, params = {} } = refusalOf(error, call);
      return fail(status, code, params);
    });
}

/** An error as the caller may see it. The console gets those that nobody raised on purpose. */
function refusalOf(error: unknown, { request, url }: Call): ApiError {
  if (error instanceof ApiError) return error;
  console.error(request.method, url.pathname, error);
  return new ApiError(500, 'err.server');
}
