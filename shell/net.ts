// The main process's own requests: redirects followed, compression undone, the system's proxy used, and the cookies of
// the partition that the caller names.
import { EventEmitter } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import { isIP } from 'node:net';
import type { Readable } from 'node:stream';
import { connect as secure } from 'node:tls';
import zlib from 'node:zlib';
import { routeOf } from './computer.ts';
import { type Headers, type Session, session } from './session.ts';

/**
 * Carries a request from its options to its events, in the manner of Electron's net module.
 * Headers and body are gathered in memory until end() starts go(), which adds cookies and lets
 * send() choose between a double, a proxy and a direct connection. take() receives the answer and
 * either changes the request and calls go() again for a redirect, or passes the unpacked body on
 * through an Answer. The flag over is shared by them: the first ending, be it abort, error or end,
 * sets it and silences later ones.
 */
const MOST_REDIRECTS = 20;

/** What Node calls a failure, and what the program would hear from Electron. */
const ERRORS: Record<string, string> = {
  ECONNREFUSED: 'CONNECTION_REFUSED',
  ECONNRESET: 'CONNECTION_RESET',
  ENOTFOUND: 'NAME_NOT_RESOLVED',
  EAI_AGAIN: 'NAME_NOT_RESOLVED',
  ETIMEDOUT: 'CONNECTION_TIMED_OUT',
  EHOSTUNREACH: 'ADDRESS_UNREACHABLE',
  ENETUNREACH: 'INTERNET_DISCONNECTED',
  CERT_HAS_EXPIRED: 'CERT_DATE_INVALID',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'CERT_AUTHORITY_INVALID',
};

export type ClientRequestOptions = {
  method?: string;
  url?: string;
  headers?: Record<string, string | string[]>;
  session?: Session;
  partition?: string;
  credentials?: 'include' | 'omit' | 'same-origin';
  useSessionCookies?: boolean;
  redirect?: 'follow' | 'error' | 'manual';
  /** Nothing is cached here, so every mode asks the server. */
  cache?: string;
};

/**
 * Chunks are passed on as they come and not kept, so a program should attach its listeners while
 * 'response' is being emitted.
 */
class Answer extends EventEmitter<{ data: [Buffer]; end: []; error: [Error]; aborted: [] }> {
  constructor(
    readonly statusCode: number,
    readonly statusMessage: string,
    readonly headers: Headers,
    readonly httpVersion: string,
  ) {
    super();
  }
}

/**
 * 'finish' comes again for each redirect that is followed, while 'close' comes once, after the
 * end, the error or the abort.
 */
type RequestEvents = {
  response: [Answer];
  redirect: [statusCode: number, method: string, url: string, headers: Headers];
  error: [Error];
  abort: [];
  finish: [];
  close: [];
};

class ClientRequest extends EventEmitter<RequestEvents> {
  /**
   * Keyed by the name in lower case, so that setting 'x-own' replaces 'X-Own'; the spelling given
   * last goes out.
   */
  private headers = new Map<string, { name: string; value: string }>();
  private body: Buffer[] = [];
  private running: http.ClientRequest | undefined;
  private answer: Answer | undefined;
  private over = false;
  private follows = false;
  private cookies: Session['cookies'] | undefined;
  private method: string;
  private url: string;

  constructor(private options: ClientRequestOptions) {
    super();
    this.method = (options.method ?? 'GET').toUpperCase();
    // A missing or relative address throws here, in the constructor, and not as an 'error' event.
    this.url = new URL(options.url ?? '').href;
    if (!/^https?:/.test(this.url)) throw new Error('ClientRequest only supports http: and https: protocols');
    for (const [name, value] of Object.entries(options.headers ?? {})) this.setHeader(name, String(value));
    const own = options.session ?? session.fromPartition(options.partition ?? '');
    // credentials decides where it is given; useSessionCookies counts just in its absence.
    if (options.credentials === 'include' || (!options.credentials && options.useSessionCookies))
      this.cookies = own.cookies;
  }

  setHeader(name: string, value: string) {
    this.headers.set(name.toLowerCase(), { name, value: String(value) });
  }
  getHeader = (name: string) => this.headers.get(name.toLowerCase())?.value;
  removeHeader(name: string) {
    this.headers.delete(name.toLowerCase());
  }

  /**
   * Nothing is sent yet. With the body kept whole, go() can state its length, and a 307 or 308 can
   * send it again.
   */
  write(chunk: string | Buffer, encoding?: BufferEncoding) {
    this.body.push(typeof chunk === 'string' ? Buffer.from(chunk, encoding) : chunk);
  }

  end(chunk?: string | Buffer, encoding?: BufferEncoding) {
    if (chunk !== undefined) this.write(chunk, encoding);
    // go() waits at least once before it connects, so listeners attached right after end() still
    // hear everything.
    this.go(0).catch((error) => this.fail(error));
    return this;
  }

  /** To be called while the program hears of the redirect. */
  followRedirect() {
    this.follows = true;
  }

  abort() {
    if (this.over) return;
    // Set before destroy(), whose consequences on the connection would otherwise be told as an
    // error too.
    this.over = true;
    this.running?.destroy();
    this.emit('abort');
    this.answer?.emit('aborted');
    this.emit('close');
  }

  private async go(redirects: number) {
    const url = new URL(this.url);
    const headers = Object.fromEntries([...this.headers.values()].map(({ name, value }) => [name, value]));
    // Asked anew on each round, as the address may have changed and the last answer may have set
    // cookies.
    const cookie = await this.cookies?.header(this.url);
    if (cookie) headers.Cookie = cookie;
    // Offers what unpacked() can undo.
    if (!this.headers.has('accept-encoding')) headers['Accept-Encoding'] = 'gzip, deflate, br';
    const body = Buffer.concat(this.body);
    // An empty POST states a length of 0.
    if (body.length || /^(POST|PUT|PATCH)$/.test(this.method)) headers['Content-Length'] = String(body.length);
    // An abort during the wait for the cookies found no running request to destroy, so nothing may
    // be opened now.
    if (this.over) return;

    const running = await send(url, { method: this.method, headers });
    this.running = running;
    running.on('error', (error) => this.fail(error));
    running.on('response', (answer) => {
      this.take(answer, redirects).catch((error) => this.fail(error));
    });
    running.end(body);
    this.emit('finish');
  }

  private async take(message: http.IncomingMessage, redirects: number) {
    const status = message.statusCode ?? 0;
    const headers = tidy(message.headers);
    // Stored before the url changes below, so that a cookie set by a redirecting answer belongs to
    // the address that sent it and goes out with the next round.
    await this.cookies?.store(this.url, message.headers['set-cookie'] ?? []);
    if (this.over) return;

    const { location } = message.headers;
    if (location && [301, 302, 303, 307, 308].includes(status)) {
      if (this.options.redirect === 'error') throw new Error('Attempted to redirect, but redirect policy was "error"');
      // The first round counts as 0, so 20 redirects are followed and the 21st fails.
      if (redirects === MOST_REDIRECTS) throw new Error('net::ERR_TOO_MANY_REDIRECTS');
      // Nobody will read this body, and an unread one would hold its connection.
      message.resume();
      const next = new URL(location, this.url);
      // Credentials for one origin are not carried to another, nor brought back if a later
      // redirect returns.
      if (next.origin !== new URL(this.url).origin) this.removeHeader('Authorization');
      this.url = next.href;
      // After a 303, or a 301 or 302 to a POST, the request goes on as a GET without a body,
      // though a HEAD stays one. A 307 or 308 repeats method and body.
      if (status === 303 || (status < 303 && this.method === 'POST')) {
        if (this.method !== 'HEAD') this.method = 'GET';
        this.body = [];
        this.removeHeader('Content-Type');
      }
      // Listeners run within emit(), so followRedirect() can set the flag before it is read. With
      // 'manual' and no such call the request ends in an error.
      this.follows = this.options.redirect !== 'manual';
      this.emit('redirect', status, this.method, this.url, headers);
      if (!this.follows) throw new Error('Redirect was cancelled');
      await this.go(redirects + 1);
      return;
    }

    const answer = new Answer(status, message.statusMessage ?? '', headers, message.httpVersion);
    this.answer = answer;
    const body = unpacked(message);
    const fail = (error: Error) => {
      if (this.over) return;
      this.over = true;
      answer.emit('error', named(error));
      this.emit('close');
    };
    // pipe() hands no errors on, so both streams need the listener. Without compression they are
    // the same stream, and over keeps the second call silent.
    message.on('error', fail);
    body.on('error', fail);
    // Comes before the body is listened to, so the program's listeners are in place when the first
    // chunk flows.
    this.emit('response', answer);
    body.on('data', (chunk: Buffer) => {
      if (!this.over) answer.emit('data', chunk);
    });
    body.on('end', () => {
      if (this.over) return;
      this.over = true;
      answer.emit('end');
      this.emit('close');
    });
  }

  /**
   * A program must listen for 'error', since an emitter throws one that nobody hears.
   */
  private fail(error: Error) {
    if (this.over) return;
    this.over = true;
    this.emit('error', named(error));
    this.emit('close');
  }
}

export const net = {
  request: (options: ClientRequestOptions | string) =>
    new ClientRequest(typeof options === 'string' ? { url: options } : options),
  isOnline: () => true,
};

/**
 * ECONNREFUSED becomes net::ERR_CONNECTION_REFUSED, a message with net:: in front stays, and
 * others are wrapped: net::ERR_FAILED (Redirect was cancelled).
 */
function named(error: Error): Error {
  const name = ERRORS[(error as NodeJS.ErrnoException).code ?? ''];
  if (name) return new Error(`net::ERR_${name}`);
  return /^net::/.test(error.message) ? error : new Error(`net::ERR_FAILED (${error.message})`);
}

/** Several lines of the same name come as a list, as Electron hands them over. */
function tidy(headers: http.IncomingHttpHeaders): Headers {
  return Object.fromEntries(
    Object.entries(headers).filter((entry): entry is [string, string | string[]] => !!entry[1]),
  );
}

function unpacked(message: http.IncomingMessage): Readable {
  const unpack = {
    gzip: zlib.createGunzip,
    'x-gzip': zlib.createGunzip,
    deflate: zlib.createInflate,
    br: zlib.createBrotliDecompress,
  }[message.headers['content-encoding']?.toLowerCase() ?? ''];
  return unpack ? message.pipe(unpack()) : message;
}

/** Each request has a connection of its own: a server may close an idle one just when the next request goes out on it. */
const agent = false;

type Outgoing = { method: string; headers: Record<string, string> };

/**
 * Gives back a request that is not ended yet; go() adds its listeners and then the body.
 */
async function send(url: URL, { method, headers }: Outgoing): Promise<http.ClientRequest> {
  const route = routeOf(url.href);
  if (!route) throw new Error('net::ERR_NAME_NOT_RESOLVED');
  // A double is spoken to over plain HTTP, also for an https address, and learns from Host which
  // name was meant.
  if (route !== url.href) return http.request(route, { agent, method, headers: { Host: url.host, ...headers } });
  const proxy = proxyFor(url);
  if (!proxy) return (url.protocol === 'https:' ? https : http).request(url, { agent, method, headers });
  const login =
    proxy.username && Buffer.from(decodeURIComponent(`${proxy.username}:${proxy.password}`)).toString('base64');
  const auth = login ? { 'Proxy-Authorization': `Basic ${login}` } : {};
  // A URL leaves out the port that is its scheme's default, hence the 80.
  const at = { agent, host: proxy.hostname, port: proxy.port || 80 };
  if (url.protocol === 'http:') {
    // A proxy takes the whole address in place of the path.
    return http.request({ ...at, method, path: url.href, headers: { Host: url.host, ...auth, ...headers } });
  }
  const target = `${url.hostname}:${url.port || 443}`;
  // For https the proxy opens a tunnel, and TLS runs through it to the server itself. The proxy's
  // login goes with CONNECT alone and never reaches that server.
  return new Promise((resolve, reject) => {
    const tunnel = http.request({ ...at, method: 'CONNECT', path: target, headers: { Host: target, ...auth } });
    tunnel.on('error', reject);
    tunnel.on('connect', (answer, socket) => {
      if (answer.statusCode !== 200) return reject(new Error('net::ERR_TUNNEL_CONNECTION_FAILED'));
      // TLS lets a client name a host, but not an IP address.
      const servername = isIP(url.hostname) ? undefined : url.hostname;
      resolve(https.request(url, { agent, method, headers, createConnection: () => secure({ socket, servername }) }));
    });
    tunnel.end();
  });
}

/** The usual environment variables name the proxy and the hosts that need none. */
function proxyFor(url: URL): URL | undefined {
  const value = (name: string) => process.env[name] || process.env[name.toUpperCase()];
  const proxy = value(url.protocol === 'https:' ? 'https_proxy' : 'http_proxy') || value('all_proxy');
  if (!proxy || ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)) return undefined;
  const direct = (value('no_proxy') ?? '').split(',').map((name) => name.trim().replace(/^\*?\./, ''));
  if (direct.some((name) => name === '*' || (name && `.${url.hostname}`.endsWith(`.${name}`)))) return undefined;
  // Without a scheme, 'proxy:8080' would be read as an address of the scheme 'proxy:'.
  return new URL(proxy.includes('://') ? proxy : `http://${proxy}`);
}
