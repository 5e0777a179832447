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
export const ACC_COOKIE = 'tvr_sess';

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

/** Follows redirects. Fails only when no answer comes: with the network's error, "timeout", "too long",
 * "redirect", or "header" and the name of one that can't be sent. */
export function request(url: string, options: RequestOptions = {}): Promise<HttpAnswer> {
  const { method = 'GET', headers = {}, body, timeout = 30_000, most = MOST_BYTES, account = false, cache } = options;
  return new Promise((resolve, reject) => {
    const call = net.request({
      method,
      url,
      redirect: 'manual',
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
    for (const [name, value] of Object.entries(headers)) {
      try {
        call.setHeader(name, value);
      } catch {
        // The shell's own error quotes the value, and that may be a secret.
        return stop(`header ${name}`);
      }
    }
    call.on('error', fail);
    call.on('redirect', (_status, _method, next) => {
      // Whoever answers must not send it on in the clear, be it to a device in the listener's own network.
      if (url.startsWith('https:') && !okSiteUrl(next)) stop('redirect');
      else call.followRedirect();
    });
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

/** The member's login, or an empty text. It may have ended at the service all the same. */
export async function accLogin(): Promise<string> {
  const [cookie] = await session.fromPartition(ACCOUNT_PARTITION).cookies.get({ url: BASE, name: ACC_COOKIE });
  return cookie?.value ?? '';
}

export const hasAccCookie = async () => (await accLogin()) !== '';

export function isLoopback(address: string): boolean {
  return /^http:\/\/127\.0\.0\.1(:\d+)?(\/|$)/.test(address);
}

/** Whether a site or a file may be asked for at this address: plain http only on this computer, with a local service. */
export function okSiteUrl(address: unknown): address is string {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  return new URL(address).protocol === 'https:' || (LOCAL_BASE && isLoopback(address));
}
