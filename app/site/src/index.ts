// The artist site's two entry points, and the order in which a request looks for its route.
import { handleAdmin } from './admin/admin.ts';
import { authFetch } from './admin/auth.ts';
import { APP_VERSION, ApiError, type Env, errorResponse, fail, json, KEY } from './common.ts';
import { corsFor } from './files/cors.ts';
import { serveAdFile, serveAdsTxt, serveCatalog, serveFile, serveSmall } from './files/files.ts';
import { isMulti, multiFetch, multiScheduled, type SingleSite } from './multi/multi.ts';
import { lyricsIndex } from './page/lyidx.ts';
import { uiFetch } from './page/page.ts';
import type { Call, Handler } from './routes.ts';
import { afterSetup } from './service/catalog.ts';
import { likePost } from './service/stats.ts';
import { serveVerify } from './service/tvr.ts';
import { patient } from './store/bucket.ts';

/** Methods (all when there are none), path, and what answers. An answer of nothing lets the request go on. */
type Route = [methods: string, path: RegExp, answer: Handler];

const ROUTES: Route[] = [
  ['GET HEAD', /^\/api\/version$/, ({ env }) => versionResponse(env)],
  ['', /^\/api\//, ({ request, env, ctx, url }) => authFetch(request, env, ctx, url, { afterSetup })],
  ['', /^\//, ({ request, env, ctx }) => uiFetch(request, env, ctx)],
  ['', /^\/api\/admin\//, handleAdmin],
  ['GET HEAD', /^\/api\/lyrics$/, ({ request, env }) => lyricsIndex(request, env)],
  ['', /^\/api\/like$/, ({ request, env, ctx, url }) => likePost(request, env, ctx, url)],
];

/** What GET and HEAD reach when no route above took the request. */
const FILES: Route[] = [
  ['', /^\/\.well-known\/tavrin\/catalog\.json$/, ({ request, env, url }) => serveCatalog(request, env, url)],
  ['', /^\/\.well-known\/tavrin\/verify$/, ({ env, url }) => serveVerify(env, url)],
  ['', /^\/a\/([a-z0-9_-]{1,64})$/, (call, id) => file(call, 'track', id)],
  ['', /^\/c\/([a-z0-9_-]{1,64})$/, (call, id) => file(call, 'album', id)],
  ['', /^\/i\/([a-z0-9_-]{1,64})$/, (call, id) => small(call, (isLarge(call) ? KEY.trackImgL : KEY.trackImg)(id))],
  ['', /^\/l\/([a-z0-9_-]{1,64})$/, (call, id) => small(call, KEY.lyrics(id), 'lyrics')],
  ['', /^\/p$/, (call) => small(call, KEY.profile)],
  ['', /^\/b$/, (call) => small(call, KEY.banner)],
  ['', /^\/x\/([a-z0-9]{6,12}-[ivp]-[0-9a-f]{8})$/, ({ request, env }, name) => serveAdFile(request, env, name)],
  ['', /^\/ads\.txt$/, ({ env }) => serveAdsTxt(env)],
];

/** One site. Where a deployment hosts several, each is served by this over its own part of the bucket. */
export const SITE: SingleSite = {
  async fetch(request: Request, env: Env, ctx: ExecutionContext): Promise<Response> {
    const url = new URL(request.url);
    try {
      return await route({ request, env, ctx, url });
    } catch (error) {
      if (!(error instanceof ApiError)) console.error(request.method, url.pathname, error);
      const cors = url.pathname.startsWith('/api/') ? {} : await corsFor(request, env, url.pathname).catch(() => ({}));
      return errorResponse(error instanceof ApiError ? error : new ApiError(500, 'err.server'), cors);
    }
  },

  async scheduled() {},

  version: versionResponse,
};

export default {
  fetch: (request, env, ctx) => (isMulti(env) ? multiFetch : SITE.fetch)(request, withPatience(env), ctx, SITE),
  scheduled: (event, env, ctx) => (isMulti(env) ? multiScheduled : SITE.scheduled)(event, withPatience(env), ctx, SITE),
} satisfies ExportedHandler<Env>;

function withPatience(env: Env): Env {
  return { ...env, BUCKET: patient(env.BUCKET) };
}

export function versionResponse(env: Env): Response {
  const multi = isMulti(env);
  const via = env.TVR_INSTALL === 'github' || env.TVR_INSTALL === 'pc' ? env.TVR_INSTALL : multi ? 'pc' : 'github';
  const headers = { 'cache-control': 'public, max-age=60', 'access-control-allow-origin': '*' };
  return json({ version: APP_VERSION, multi, via }, 200, headers);
}

async function route(call: Call): Promise<Response> {
  const { request, env, url } = call;
  const answer = await firstAnswer(ROUTES, call);
  if (answer) return answer;
  if (url.pathname.startsWith('/api/')) fail(404, 'err.not_found');
  if (request.method === 'OPTIONS') {
    return new Response(null, { status: 204, headers: await corsFor(request, env, url.pathname) });
  }
  if (request.method !== 'GET' && request.method !== 'HEAD') fail(405, 'err.method_not_allowed');
  return (await firstAnswer(FILES, call)) ?? fail(404, 'err.not_found');
}

async function firstAnswer(routes: Route[], call: Call): Promise<Response | null> {
  for (const [methods, path, answer] of routes) {
    if (methods && !methods.split(' ').includes(call.request.method)) continue;
    const match = path.exec(call.url.pathname);
    const response = match && (await answer(call, ...match.slice(1)));
    if (response) return response;
  }
  return null;
}

function file({ request, env, ctx, url }: Call, kind: 'track' | 'album', id: string): Promise<Response> {
  return serveFile(request, env, kind, id, url, ctx);
}

function small({ request, env, url }: Call, key: string, kind: 'image' | 'lyrics' = 'image'): Promise<Response> {
  return serveSmall(request, env, url, key, kind);
}

function isLarge({ url }: Call): boolean {
  return url.searchParams.get('s') === 'l';
}
