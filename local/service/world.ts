// What the parts of the service share, and the small words that they answer with.
import { createHash } from 'node:crypto';
import type { ServiceOptions } from './index.ts';
import type { Call, Reply } from './loopback.ts';
import type { Published } from './published.ts';
import type { MemberRecord, SiteRecord, State, Store } from './state.ts';

/** What everybody may read, and a test may change. */
export type Documents = {
  /** Extra fields of songs and albums; without any the answer is 404. */
  fields?: object;
  versions: object;
  /** Members who may not write into guestbooks, and those whose passes count only from a time (Unix seconds) on. */
  blocked: { m: number[]; before: Record<string, number> };
  /** Sites whose guestbook is closed. */
  closed: { s: string[] };
};

export type World = {
  options: ServiceOptions;
  store: Store;
  state: State;
  /** The address of this service, without a slash at the end. */
  home: string;
  published: Published;
  documents: Documents;
  /** Whether a plays batch is answered with a ticket. */
  tickets: boolean;
  refused: { site: string; reason: string }[];
  /** Fetches a site's catalog, now or after the fetch that is running. */
  gather(site: SiteRecord): Promise<void>;
};

export type Handler = (call: Call, ...parts: string[]) => Reply | Promise<Reply>;
/** By method and path; a `*` stands for one part of the path, which the handler gets decoded. */
export type Routes = Record<string, Handler>;

export function find(routes: Routes, call: Call): (() => Reply | Promise<Reply>) | undefined {
  const method = call.method === 'HEAD' ? 'GET' : call.method;
  const parts = call.path.split('/');
  for (const [route, handler] of Object.entries(routes)) {
    const [verb, path] = route.split(' ') as [string, string];
    if (verb !== method) continue;
    const wanted = path.split('/');
    if (wanted.length !== parts.length || !wanted.every((part, i) => part === '*' || part === parts[i])) continue;
    const free = parts.filter((_, i) => wanted[i] === '*');
    if (free.includes('')) continue;
    return () => handler(call, ...free.map(decode));
  }
  return undefined;
}

export function ok(fields: object = {}): Reply {
  return { json: { ok: true, ...fields } };
}

export function fail(status: number, code: string, params: object = {}): Reply {
  return { status, json: { ok: false, error: { code, params } } };
}

export function invalid(field: string): Reply {
  return fail(400, 'err.request.invalid', { field });
}

/** A document with its tag, or word that the caller has it already; without one there is none. */
export function tagged(call: Call, document: object | undefined): Reply {
  if (!document) return { status: 404 };
  const tag = `"${createHash('sha256').update(JSON.stringify(document)).digest('hex').slice(0, 16)}"`;
  if (call.headers['if-none-match'] === tag) return { status: 304, headers: { etag: tag } };
  return { json: document, headers: { etag: tag, 'access-control-allow-origin': '*' } };
}

/** The body as an object; nothing when it isn't one or isn't announced as JSON. */
export function jsonBody(call: Call): Record<string, unknown> | undefined {
  if (!call.headers['content-type']?.startsWith('application/json')) return undefined;
  const body = call.json;
  return body && typeof body === 'object' && !Array.isArray(body) ? (body as Record<string, unknown>) : undefined;
}

/** The sites whose contact address is the member's. */
export function sitesOf(state: State, member: MemberRecord): SiteRecord[] {
  return state.sites.filter((site) => site.email.toLowerCase() === member.email);
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
