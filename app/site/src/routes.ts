// The road of every request. A subject lists its routes in a table of one form: methods, path, and what answers.
// `index.ts` puts the tables into their order and names the guard that each stands behind.
import type { AdminRecord } from './admin/account.ts';
import type { Env } from './common/env.ts';

/** The places that a path may have, and what fits into them. */
const PLACES = {
  /** The key of a song, an album or a menu. */
  id: '[a-z0-9_-]{1,64}',
  /** Any text, slashes included. The handler gets it decoded and judges it. */
  name: '.*',
};

/** What a handler gets. */
export interface Call extends Record<keyof typeof PLACES, string> {
  request: Request;
  env: Env;
  ctx: ExecutionContext;
  url: URL;
}

/** A request of the signed-in artist. */
export interface AdminCall extends Call {
  admin: Partial<AdminRecord>;
  /** The site's own address, which the public catalog is built with. */
  origin: string;
  /** The caller sends more and commits at the end. */
  defer: boolean;
}

type Answer = Response | null;

/** Methods (`*` for all), the path with its places in braces, and what answers. Nothing lets the request go on. */
export type Route<C extends Call = Call> = [
  methods: string,
  path: string,
  answer: (call: C) => Answer | Promise<Answer>,
];

/** Lets a request pass, with what it found out about who asks, or refuses it. */
export type Guard<C extends Call = Call> = (call: Call) => C | Promise<C>;

/** Answers the requests that it has a route for, and lets all others go on. */
export type Road = (call: Call) => Promise<Answer>;

export function callOf(request: Request, env: Env, ctx: ExecutionContext): Call {
  return { request, env, ctx, url: new URL(request.url), id: '', name: '' };
}

/** The first route that fits answers, once the guard has let the request pass. */
export function road<C extends Call>(guard: Guard<C>, ...tables: Route<C>[][]): Road {
  const routes = tables
    .flat()
    .map(([methods, path, answer]) => ({ methods: methods.split(' '), ...read(path), answer }));
  return async (call) => {
    const { method } = call.request;
    const { pathname } = call.url;
    for (const { methods, start, form, answer } of routes) {
      if (!pathname.startsWith(start) || !(methods.includes(method) || methods[0] === '*')) continue;
      const match = form.exec(pathname);
      if (!match) continue;
      const { id = '', name = '' } = match.groups ?? {};
      const response = await answer(await guard({ ...call, id, name: decoded(name) }));
      if (response) return response;
    }
    return null;
  };
}

/** What the first road answers that has an answer. */
export async function follow(roads: readonly Road[], call: Call): Promise<Answer> {
  for (const one of roads) {
    const response = await one(call);
    if (response) return response;
  }
  return null;
}

export const everybody: Guard = (call) => call;

function read(path: string): { start: string; form: RegExp } {
  const [start = ''] = path.split('{');
  const form = path
    .replaceAll('.', '\\.')
    .replace(/\{(id|name)\}/g, (_, place: keyof typeof PLACES) => `(?<${place}>${PLACES[place]})`);
  return { start, form: new RegExp(`^(?:${form})$`) };
}

/** What can't be decoded stays as it is. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
