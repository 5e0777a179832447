// Requests to the site. What it refuses, and what never reaches it, comes back as an error that `errText` can put into
// words.
import type { TextParams } from '../../../../common/texts.ts';
import { ownPath } from './samehost.ts';
import type { SiteError } from './tvr.ts';

export class Refusal extends Error implements SiteError {
  constructor(
    /** The answer's; 0 when there was none. */
    readonly status: number,
    readonly code: string,
    readonly params?: TextParams,
  ) {
    super(code);
  }
}

export interface Asking extends RequestInit {
  /** Sent as the body. */
  json?: unknown;
}

/** The site's answer. An empty one is an empty record. */
export async function ask<T extends object>(path: string, { json, ...options }: Asking = {}): Promise<Partial<T>> {
  const headers = new Headers({ accept: 'application/json', ...(options.headers as Record<string, string>) });
  if (json !== undefined) {
    headers.set('content-type', 'application/json');
    options.body = JSON.stringify(json);
  }
  const { status, text } = await send(path, { credentials: 'same-origin', ...options, headers });
  return readAnswer<T>(status, text);
}

/** What the site said, or what it refused. */
export function readAnswer<T extends object>(status: number, text: string): Partial<T> {
  const said = readRecord(text);
  if (isGood(status) && said['ok'] !== false) return said as Partial<T>;
  const { code, params } = (said['error'] ?? {}) as SiteError;
  throw new Refusal(status, code ?? (status === 404 ? 'err.not_found' : 'err.server'), params ?? {});
}

export function isGood(status: number): boolean {
  return status >= 200 && status < 300;
}

async function send(path: string, options: RequestInit): Promise<{ status: number; text: string }> {
  try {
    const answer = await fetch(ownPath(path), options);
    return { status: answer.status, text: await answer.text() };
  } catch {
    throw new Refusal(0, 'err.network');
  }
}

function readRecord(text: string): Record<string, unknown> {
  try {
    const said = JSON.parse(text) as unknown;
    return typeof said === 'object' && said !== null ? (said as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
