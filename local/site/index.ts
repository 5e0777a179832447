// The built artist site on one computer, in the same runtime as at Cloudflare: its Worker, a bucket and its static
// files. Requests that it sends out go to the doubles of the outside world, or really to this computer.
import { mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import type { Request, Response, WorkerOptions } from 'miniflare';
import { type Bucket, bucketBehind } from './bucket.ts';
import { CLOCK, CONTENTS, FRONT, HUNG_UP, SCHEDULED, WRITES } from './front.ts';
import { type Sent, send } from './send.ts';

/** A package as large as this one is loaded in half the time like this. */
const runtimes: typeof import('miniflare') = createRequire(import.meta.url)('miniflare');

const COMPATIBILITY_DATE = '2026-04-01';
const MINUTE = 60_000;
/** Headers that the runtime takes away again: the address that was asked for, and what the platform knows of the visitor. */
const ADDRESS = 'mf-original-url';
const VISITOR = 'mf-cf-blob';
const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

export type SiteOptions = {
  /** 0 or nothing takes any free port. */
  port?: number;
  /** The folder that keeps the bucket; without one the site forgets everything when it stops. */
  data?: string;
  /** The site's settings (`TVR_…`, `SITE_URL`, `SKIN_INDEX_URL`). */
  env?: Record<string, string | undefined>;
  /** The built site: a folder with `worker.js` and `public`. */
  build?: string;
  /** Where a request to the outside really goes: an address on this computer, or nothing. */
  lead?: (url: URL) => string | undefined;
  /** Source of a module that stands before the site, which it imports from `./index.js`. */
  front?: string;
  /** Gets each line that the site writes to its console. */
  log?: (line: string) => void;
  /** What a deployment asks of the runtime, in place of what the site has here otherwise. */
  runtime?: Pick<WorkerOptions, 'compatibilityDate' | 'compatibilityFlags' | 'r2Buckets' | 'analyticsEngineDatasets'>;
  /** Fires the scheduled entry at the start of every minute, as the platform does. */
  everyMinute?: boolean;
};

export type Site = {
  /** The address without a slash at its end. */
  url: string;
  bucket: Bucket;
  /** The keys of all objects in the bucket with their etags: equal as long as nothing was written. */
  contents(): Promise<Record<string, string>>;
  /** Lines of the site's console, oldest first. */
  lines: string[];
  client(visitor?: Visitor): Client;
  /** Fires the scheduled entry, as the platform does every minute, and waits for all that it does. */
  scheduled(time?: number | Date): Promise<void>;
  /** Puts the site's clock forward. The bucket keeps the computer's own time. */
  later(ms: number): Promise<void>;
  /**
   * Has the bucket refuse writes from the given one on, counted from now: so many, or all that follow. Without a number it
   * takes them again. Answers how many writes there were since the last call.
   */
  refuseWrites(from?: number, count?: number): Promise<number>;
  stop(): Promise<void>;
};

/** Who asks. */
export type Visitor = {
  /** Two letters, as the platform attaches them to the request. */
  country?: string;
  ip?: string;
  agent?: string;
  /** Another address of the same site, for example its own domain. */
  origin?: string;
  /** Sent with every request. */
  headers?: Record<string, string>;
};

export type Ask = {
  method?: string;
  headers?: Record<string, string>;
  /** An object goes as JSON; a stream goes without a length. */
  body?: object | string | Uint8Array | ReadableStream;
};

export type Answer = {
  status: number;
  headers: Headers;
  cookies: string[];
  text: string;
  bytes: Uint8Array;
  // biome-ignore lint/suspicious/noExplicitAny: its members are what a test is about to check
  json: any;
};

/** A browser as far as a test needs one: it keeps its cookies and follows no redirect. */
export type Client = {
  cookies: Map<string, string>;
  ask(method: string, path: string, body?: Ask['body'], headers?: Record<string, string>): Promise<Answer>;
  get(path: string, headers?: Record<string, string>): Promise<Answer>;
};

export async function startSite(options: SiteOptions = {}): Promise<Site> {
  const build = options.build ?? join(distFolder(), 'site');
  const files = join(build, 'public');
  mkdirSync(files, { recursive: true });
  const lines: string[] = [];
  const runtime = new runtimes.Miniflare({
    name: 'site',
    host: '127.0.0.1',
    port: options.port ?? 0,
    log: new runtimes.Log(runtimes.LogLevel.NONE),
    modules: [
      { type: 'ESModule', path: 'front.js', contents: FRONT },
      { type: 'ESModule', path: 'site.js', contents: options.front ?? "export { default } from './index.js';" },
      { type: 'ESModule', path: 'index.js', contents: readFileSync(join(build, 'worker.js'), 'utf8') },
    ],
    compatibilityDate: COMPATIBILITY_DATE,
    bindings: definedOnly(options.env ?? {}),
    r2Buckets: { BUCKET: 'site' },
    r2Persist: options.data ?? false,
    analyticsEngineDatasets: { TVR_STATS: { dataset: 'tvr_site_stats' } },
    assets: { directory: files, binding: 'ASSETS', routerConfig: { has_user_worker: true } },
    ...options.runtime,
    cf: {},
    outboundService: (request: Request) => goOut(request, options.lead),
    handleRuntimeStdio(stdout: Readable, stderr: Readable) {
      for (const stream of [stdout, stderr]) {
        stream.setEncoding('utf8').on('data', (text: string) => {
          for (const line of text.split('\n').filter(Boolean)) {
            lines.push(line);
            options.log?.(line);
          }
        });
      }
    },
  });
  const url = (await runtime.ready).origin;
  const ask = async (path: string, sent?: Sent) => {
    const answer = await send(url + path, sent);
    if (answer.status !== 200) throw new Error(`${path} failed: ${answer.text}`);
    return answer;
  };
  const scheduled = async (time: number | Date = 0) => void (await ask(`${SCHEDULED}?time=${Number(time)}`));
  const stopClock = options.everyMinute
    ? everyMinute((time) => scheduled(time).catch((error) => options.log?.(String(error))))
    : () => {};
  return {
    url,
    bucket: bucketBehind(ask),
    contents: async () => JSON.parse((await ask(CONTENTS)).text),
    lines,
    client: (visitor = {}) => makeClient(url, visitor),
    scheduled,
    later: async (ms) => void (await ask(`${CLOCK}?ms=${ms}`)),
    async refuseWrites(from, count = 0) {
      const plan = from === undefined ? '' : `?from=${from}&count=${count}`;
      return Number((await ask(WRITES + plan)).text);
    },
    stop() {
      stopClock();
      return runtime.dispose();
    },
  };
}

/** Calls at the start of every minute until it is stopped. */
function everyMinute(call: (time: number) => unknown): () => void {
  let timer: NodeJS.Timeout;
  const wait = () => {
    const next = (Math.floor(Date.now() / MINUTE) + 1) * MINUTE;
    timer = setTimeout(() => {
      wait();
      call(next);
    }, next - Date.now());
  };
  wait();
  return () => clearTimeout(timer);
}

/** The folder of the build. */
export function distFolder(): string {
  if (process.env['TVR_DIST']) return process.env['TVR_DIST'];
  return fileURLToPath(new URL('../../dist', import.meta.url));
}

function definedOnly(env: Record<string, string | undefined>): Record<string, string> {
  return Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined));
}

/** Addresses on this computer are meant as they stand; everything else has a double or is out of reach. */
async function goOut(request: Request, lead: SiteOptions['lead']): Promise<Response> {
  const url = new URL(request.url);
  const address = LOOPBACK.test(url.hostname) ? url.href : lead?.(url);
  if (!address) return new runtimes.Response(`Nothing stands for ${url.host} on this computer.`, { status: 502 });
  const headers = Object.fromEntries(request.headers);
  for (const name of ['host', 'accept-encoding']) delete headers[name];
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD';
  const body = hasBody ? new Uint8Array(await request.arrayBuffer()) : undefined;
  const { method, signal } = request;
  const answer = await send(address, { method, headers, body, signal }).catch(() => null);
  if (!answer) return new runtimes.Response(null, { status: 502, headers: { [HUNG_UP]: '1' } });
  for (const name of ['content-length', 'transfer-encoding']) answer.headers.delete(name);
  const bodiless = answer.status === 204 || answer.status === 304;
  return new runtimes.Response(bodiless ? null : answer.bytes, {
    status: answer.status,
    headers: Object.fromEntries(answer.headers),
  });
}

function makeClient(url: string, visitor: Visitor): Client {
  const cookies = new Map<string, string>();
  const standing = {
    ...(visitor.ip && { 'cf-connecting-ip': visitor.ip }),
    ...(visitor.agent && { 'user-agent': visitor.agent }),
    ...(visitor.country && { [VISITOR]: JSON.stringify({ country: visitor.country }) }),
    ...visitor.headers,
  };
  const ask: Client['ask'] = async (method, path, body, headers = {}) => {
    const plain = typeof body === 'object' && !(body instanceof Uint8Array) && !(body instanceof ReadableStream);
    const cookie = [...cookies].map(([name, value]) => `${name}=${value}`).join('; ');
    const answer = await send(url, {
      method,
      headers: {
        ...(cookie && { cookie }),
        ...(plain && { 'content-type': 'application/json' }),
        ...standing,
        ...headers,
        [ADDRESS]: new URL(path, visitor.origin ?? url).href,
      },
      body: plain ? JSON.stringify(body) : body,
    });
    const set = answer.headers.getSetCookie();
    for (const line of set) {
      const [, name = '', value = ''] = /^([^=]*)=([^;]*)/.exec(line) ?? [];
      if (value === '' || /;\s*max-age=0/i.test(line)) cookies.delete(name);
      else cookies.set(name, value);
    }
    const { text } = answer;
    const type = answer.headers.get('content-type') ?? '';
    return {
      ...answer,
      cookies: set,
      json: type.startsWith('application/json') && text ? JSON.parse(text) : undefined,
    };
  };
  return { cookies, ask, get: (path, headers) => ask('GET', path, undefined, headers) };
}
