// The main process's requests. They go through the shell's network stack, so that the system's proxy and certificate
// settings apply.
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { net, session } from 'electron';
import { tvrVersion } from '../../../package.json';
import { SERVICE_ORIGIN } from '../../common/service.ts';

/** The program's version as the listener sees it: 1.13 follows 1.12, and 1.2 is newer than both. */
export const APP_VER: string = tvrVersion;
export const USER_AGENT = `TavrinPlayer/${APP_VER}`;

export const BASE = (process.env.TVR_BASE || SERVICE_ORIGIN).replace(/\/+$/, '');
/** A service on this computer: plain addresses on the loopback are then good enough for its files and sites too. */
export const LOCAL_BASE = isLoopback(BASE);

/** The cookie store that holds the member's login, shared with the sign-in window. */
export const ACCOUNT_PARTITION = 'persist:tvr-account';

/** More than any answer has, and less than would harm the program. */
const MOST_BYTES = 64 * 2 ** 20;

export type RequestOptions = {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** For the whole exchange, in milliseconds. */
  timeout?: number;
  /** The longest answer that is taken, in bytes. */
  most?: number;
  /** Sends and keeps the member's cookies. */
  account?: boolean;
  cache?: 'default' | 'no-store' | 'reload' | 'no-cache';
};
/** Every status is an answer. Header names are in lower case. */
export type HttpAnswer = { status: number; headers: Record<string, string | string[]>; body: Buffer };

/** Fails only when no answer comes: with the network's error, with "timeout", or with "too long". */
export function request(url: string, options: RequestOptions = {}): Promise<HttpAnswer> {
  const { method = 'GET', headers = {}, body, timeout = 30_000, most = MOST_BYTES, account = false, cache } = options;
  return new Promise((resolve, reject) => {
    const call = net.request({
      method,
      url,
      redirect: 'follow',
      ...(account ? { partition: ACCOUNT_PARTITION, credentials: 'include' } : { credentials: 'omit' }),
      ...(cache && { cache }),
    });
    const fail = (error: Error) => {
      clearTimeout(timer);
      reject(error);
    };
    const stop = (why: string) => {
      fail(new Error(why));
      call.abort();
    };
    const timer = setTimeout(() => stop('timeout'), timeout);
    for (const [name, value] of Object.entries(headers)) call.setHeader(name, value);
    call.on('error', fail);
    call.on('response', (answer) => {
      const chunks: Buffer[] = [];
      let length = 0;
      answer.on('data', (chunk) => {
        chunks.push(chunk);
        length += chunk.length;
        if (length > most) stop('too long');
      });
      answer.on('error', fail);
      answer.on('aborted', () => fail(new Error('aborted')));
      answer.on('end', () => {
        clearTimeout(timer);
        resolve({ status: answer.statusCode, headers: answer.headers, body: Buffer.concat(chunks) });
      });
    });
    if (body !== undefined) call.write(typeof body === 'string' ? body : Buffer.from(body));
    call.end();
  });
}

export function hdr(headers: HttpAnswer['headers'], name: string): string | undefined {
  const value = headers[name] ?? headers[name.toLowerCase()];
  return Array.isArray(value) ? value[0] : value;
}

/** The bytes of a file that may have been packed for the way. Fails when it is broken, or longer than `most`. */
export async function unzip(file: Buffer, most = MOST_BYTES): Promise<Buffer> {
  const zipped = file[0] === 0x1f && file[1] === 0x8b;
  return zipped ? promisify(gunzip)(file, { maxOutputLength: most }) : file;
}

/** The body as JSON, or null. */
export function jsonOf(answer: HttpAnswer): unknown {
  try {
    return JSON.parse(answer.body.toString('utf8'));
  } catch {
    return null;
  }
}

/** Whether the member's login cookie is there. It may have ended at the service all the same. */
export async function hasAccCookie(): Promise<boolean> {
  const cookies = await session.fromPartition(ACCOUNT_PARTITION).cookies.get({ url: BASE, name: 'tvr_sess' });
  return cookies.length > 0;
}

export function isLoopback(address: string): boolean {
  return /^http:\/\/127\.0\.0\.1(:\d+)?(\/|$)/.test(address);
}

/** An address that can go into a request as it stands: plain http only on this computer, with a local service. */
export function isSafeAddress(address: unknown, longest = 300): address is string {
  if (typeof address !== 'string' || address.length >= longest || /[\s"'<>]/.test(address)) return false;
  return /^https:\/\/./.test(address) || (LOCAL_BASE && isLoopback(address));
}
