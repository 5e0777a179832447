// The web server under every double: listens on this computer only, writes down each request, and lets a test choose
// the answer to a path, hold it back or leave it out.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { Readable } from 'node:stream';

const HOST = '127.0.0.1';
const BODY_MAX = 64 * 1024 * 1024;
/** Only for what never comes: the computer may be busy with other things. */
const WAIT_MAX = 120_000;

/** A request as it arrived. */
export type Call = {
  at: number;
  method: string;
  /** The path alone, still encoded. */
  path: string;
  query: Record<string, string>;
  /** The query as it stood in the address, with its question mark. */
  search: string;
  headers: Record<string, string>;
  body: string;
  /** The body as it came, for what is no text. */
  bytes: Buffer<ArrayBuffer>;
  /** The body read as JSON; undefined when it isn't any. */
  json: unknown;
  /** The status it was answered with; 0 while there is no answer. */
  status: number;
};

export type Reply = {
  status?: number;
  headers?: Record<string, string | string[]>;
  json?: unknown;
  body?: string | Uint8Array | Readable;
};

/** What a test sets for a path. Without status, headers, json and body the usual answer follows after the delay. */
export type Answer = Reply & {
  /** Milliseconds before the answer. */
  delay?: number;
  /** Holds the answer back until this has happened. */
  until?: Promise<unknown>;
  /** Never answers. */
  hang?: boolean;
  /** Breaks the connection without an answer. */
  cut?: boolean;
  /** Does what is asked, then breaks the connection before the answer. */
  lose?: boolean;
  /** For so many requests; without it until it is taken back. */
  times?: number;
};

export type Loopback = {
  port: number;
  /** The address without a slash at its end. */
  url: string;
  /** Everything that arrived, oldest first. */
  requests: Call[];
  /** The requests to one route: `/ping`, `POST /ping`, or `/img/*` for everything below. */
  calls(route: string): Call[];
  /** Waits until that many requests to the route are answered, and gives them. */
  until(route: string, count?: number): Promise<Call[]>;
  /** Sets the answer to a route; the newest one counts. Calling the result takes it back. */
  answer(route: string, answer: Answer): () => void;
  close(): Promise<void>;
};

export class PortInUse extends Error {}

export async function listen(port: number, handle: (call: Call) => Reply | Promise<Reply>): Promise<Loopback> {
  const requests: Call[] = [];
  const rules: { route: string; answer: Answer; left: number }[] = [];
  const sockets = new Set<Socket>();
  const waiting: (() => void)[] = [];
  let closed = false;

  const server = createServer(async (request, response) => {
    const call = await readCall(request);
    if (!call) return void response.writeHead(413).end();
    requests.push(call);
    const rule = rules.findLast((one) => one.left > 0 && matches(one.route, call));
    if (rule) rule.left--;
    const set = rule?.answer;
    if (set?.hang) return;
    if (set?.delay) await new Promise((resolve) => setTimeout(resolve, set.delay));
    await set?.until;
    if (set?.cut) return void request.socket.destroy();
    const own = set && (set.status || set.json !== undefined || set.body !== undefined || set.headers);
    const reply = own ? set : await answerOf(handle, call);
    if (set?.lose) return void request.socket.destroy();
    call.status = reply.status ?? 200;
    send(response, reply, call.method === 'HEAD');
    for (const wake of waiting.splice(0)) wake();
  });
  // An idle connection stays open, or it could be closed just when the next request goes out on it.
  server.keepAliveTimeout = 0;
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      reject(error.code === 'EADDRINUSE' ? new PortInUse(`Port ${port} is in use.`) : error),
    );
    server.listen(port, HOST, resolve);
  });
  const at = (server.address() as AddressInfo).port;

  const calls = (route: string) => requests.filter((call) => matches(route, call));
  return {
    port: at,
    url: `http://${HOST}:${at}`,
    requests,
    calls,
    async until(route, count = 1) {
      const end = Date.now() + WAIT_MAX;
      for (;;) {
        const answered = calls(route).filter((call) => call.status);
        if (answered.length >= count) return answered;
        if (closed || Date.now() > end) throw new Error(`${answered.length} of ${count} requests to ${route} came.`);
        await new Promise<void>((resolve) => {
          const timer = setTimeout(resolve, 1000);
          waiting.push(() => {
            clearTimeout(timer);
            resolve();
          });
        });
      }
    },
    answer(route, answer) {
      const rule = { route, answer, left: answer.times ?? Number.POSITIVE_INFINITY };
      rules.push(rule);
      return () => {
        rule.left = 0;
      };
    },
    async close() {
      closed = true;
      const ended = new Promise((resolve) => server.close(resolve));
      for (const socket of sockets) socket.destroy();
      for (const wake of waiting.splice(0)) wake();
      await ended;
    },
  };
}

async function readCall(request: IncomingMessage): Promise<Call | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      size += chunk.length;
      if (size <= BODY_MAX) chunks.push(chunk);
    }
  } catch {
    // The caller went away in the middle of its body; what arrived is still worth a line in the log.
  }
  if (size > BODY_MAX) return undefined;
  const address = new URL(request.url ?? '/', `http://${HOST}`);
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(request.headers)) headers[name] = String(value);
  const bytes = Buffer.concat(chunks);
  const body = bytes.toString('utf8');
  return {
    at: Date.now(),
    method: request.method ?? 'GET',
    path: address.pathname,
    query: Object.fromEntries(address.searchParams),
    search: address.search,
    headers,
    body,
    bytes,
    json: parse(body),
    status: 0,
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function matches(route: string, call: Call): boolean {
  const [method, path] = route.includes(' ') ? route.split(' ', 2) : [call.method, route];
  if (method !== call.method || !path) return false;
  return path.endsWith('*') ? call.path.startsWith(path.slice(0, -1)) : call.path === path;
}

async function answerOf(handle: (call: Call) => Reply | Promise<Reply>, call: Call): Promise<Reply> {
  try {
    return await handle(call);
  } catch (error) {
    console.error(`${call.method} ${call.path}`, error);
    return { status: 500, json: { ok: false, error: { code: 'err.server' } } };
  }
}

function send(response: ServerResponse, reply: Reply, headOnly: boolean): void {
  const body = reply.json === undefined ? (reply.body ?? '') : JSON.stringify(reply.json);
  const headers = { ...reply.headers };
  if (reply.json !== undefined) headers['content-type'] ??= 'application/json; charset=utf-8';
  if (!(body instanceof Readable)) headers['content-length'] ??= String(Buffer.byteLength(body));
  response.writeHead(reply.status ?? 200, headers);
  if (headOnly) {
    if (body instanceof Readable) body.destroy();
    response.end();
  } else if (body instanceof Readable) {
    response.on('close', () => body.destroy());
    body.on('error', () => response.destroy());
    body.pipe(response);
  } else response.end(body);
}
