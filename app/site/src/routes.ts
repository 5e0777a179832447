// What the request router hands on, and what it expects back.
import type { AdminRecord } from './admin/auth.ts';
import type { Env } from './common.ts';

export interface Call {
  request: Request;
  env: Env;
  ctx: ExecutionContext;
  url: URL;
}

/** Nothing means that the next route is tried. `match` holds what the groups of the route's path caught. */
export type Handler = (call: Call, ...match: string[]) => Promise<Response | null> | Response | null;

/** A request of the signed-in artist below `/api/admin/`. */
export interface AdminCall extends Call {
  admin: Partial<AdminRecord>;
  /** The site's own address, which the public catalog is built with. */
  origin: string;
  /** The second and third piece of the path behind `/api/admin/`, or empty texts. */
  id: string;
  sub: string;
  /** The caller sends more and commits at the end. */
  defer: boolean;
}

export type AdminHandler = (call: AdminCall) => Promise<Response> | Response;

/** What a commit tells its caller, who merges it into the answer. */
export interface CommitResult {
  deferred?: true;
  changed?: boolean;
  ping?: 'unchanged' | 'skipped' | 'sending';
  public_tracks?: number;
  public_albums?: number;
}
