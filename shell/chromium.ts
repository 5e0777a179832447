// The one Chromium that shows all windows: started without waiting, spoken to over a pipe that nobody else can reach,
// and gone when this process is gone, because the pipe closes with it.
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from '../node_modules/playwright-core/types/protocol.d.ts';
import { realPlatform } from './computer.ts';
import { gone } from './gone.ts';
import { CHROMIUM } from './places.ts';

export type { Protocol };

type Commands = Protocol.CommandParameters;
type Answers = Protocol.CommandReturnValues;
type Events = Protocol.Events;
type EventName = keyof Events;

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'chrome.exe'];

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--password-store=basic',
  '--autoplay-policy=no-user-gesture-required',
  // As in Electron, pages from files may read files.
  '--allow-file-access-from-files',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-breakpad',
  '--disable-default-apps',
  '--disable-component-extensions-with-background-pages',
  '--disable-field-trial-config',
  // One process less to start.
  '--enable-features=NetworkServiceInProcess2',
  '--disable-dev-shm-usage',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--disable-popup-blocking',
  '--disable-prompt-on-repost',
  '--hide-crash-restore-bubble',
  '--disable-features=SpareRendererForSitePerProcess,LocalNetworkAccessChecks,Translate,MediaRouter,OptimizationHints,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
];

/** Nothing to accelerate where nothing is shown. */
const HEADLESS = ['--headless', '--disable-gpu', '--disable-software-rasterizer', '--in-process-gpu'];

export type ChromiumOptions = { profile: string; locale: string; flags: string[]; page: string };

/** One conversation with Chromium: with the browser itself, or with one page or frame. */
export type Channel = {
  id: string;
  send<T extends keyof Commands>(method: T, params?: Commands[T]): Promise<Answers[T]>;
  on<T extends EventName>(event: T, listener: (params: Events[T]) => void): void;
};

export type Chromium = {
  /** None when it didn't start. */
  pid: number | undefined;
  browser: Channel;
  channel(session: string): Channel;
  headless: boolean;
  /** Settles when the process has ended, with the reason. */
  ended: Promise<string>;
  /** Lets Chromium write its storage and end; one that hangs is ended. */
  close(): Promise<void>;
};

type Message = {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
};

export function startChromium({ profile, locale, flags, page }: ChromiumOptions): Chromium {
  const headless = realPlatform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
  const child = spawn(
    program(),
    [
      ...FLAGS,
      ...(headless ? HEADLESS : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--lang=${locale}`,
      `--accept-lang=${locale}`,
      `--user-data-dir=${profile}`,
      ...flags,
      // Without windows of its own it just shows the page.
      program().endsWith('-headless-shell') ? page : `--app=${page}`,
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, LANGUAGE: locale.replace('-', '_') },
      detached: true,
    },
  );
  const talk = conversation(child);
  const ended = new Promise<string>((resolve) => {
    child.on('exit', (code, signal) => resolve(`it ended with ${signal ?? code}`));
    child.on('error', (error) => resolve(error.message));
  });
  void ended.then(talk.end);
  return {
    pid: child.pid,
    browser: talk.channel(''),
    channel: talk.channel,
    headless,
    ended,
    async close() {
      talk
        .channel('')
        .send('Browser.close')
        .catch(() => {});
      if (child.pid) await gone(child.pid);
      await ended;
    },
  };
}

/** Chromium lets one process at a time have a profile. The one of a run that was killed needs a moment to end, since it
 * first has to notice that its pipe has closed. Only for a program that knows itself to be the one with this profile. */
export async function profileFree(profile: string) {
  try {
    // The lock is a link to "{host}-{process id}". An old one may name a process that has nothing to do with us.
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').pop());
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
    if (command.includes(`--user-data-dir=${profile}`)) await gone(pid);
  } catch {
    // Nobody has it.
  }
}

function program(): string {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  if (existsSync(CHROMIUM)) return CHROMIUM;
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of NAMES) if (folder && existsSync(join(folder, name))) return join(folder, name);
  }
  const mac = '/Applications';
  const app = existsSync(mac) && readdirSync(mac).find((name) => /^(Chromium|Google Chrome)\.app$/.test(name));
  return app ? join(mac, app, 'Contents/MacOS', app.slice(0, -4)) : 'chromium';
}

/** Messages are JSON texts that end with a zero byte. */
function conversation(child: ChildProcess) {
  const input = child.stdio[3] as Writable;
  const output = child.stdio[4] as Readable;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; method: string }>();
  const listeners = new Map<string, ((params: unknown) => void)[]>();
  let lastId = 0;
  let over = false;
  let rest: Buffer[] = [];

  input.on('error', () => {});
  output.on('error', () => {});
  output.on('data', (data: Buffer) => {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      rest.push(data.subarray(from, end));
      const text = rest.length === 1 ? rest[0]!.toString() : Buffer.concat(rest).toString();
      rest = [];
      from = end + 1;
      receive(JSON.parse(text));
    }
    if (from < data.length) rest.push(data.subarray(from));
  });

  function receive(message: Message) {
    if (message.id) {
      const request = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`));
      else request?.resolve(message.result);
      return;
    }
    for (const listener of listeners.get(`${message.sessionId ?? ''} ${message.method}`) ?? [])
      listener(message.params);
  }

  const channel = (id: string): Channel => ({
    id,
    send(method, params) {
      if (over) return Promise.reject(new Error(`${method}: Chromium has ended`));
      const request = { id: ++lastId, method, params, sessionId: id || undefined };
      input.write(`${JSON.stringify(request)}\0`);
      return new Promise<never>((resolve, reject) => {
        waiting.set(request.id, { resolve: resolve as (value: unknown) => void, reject, method });
      });
    },
    on(event, listener) {
      const key = `${id} ${event}`;
      listeners.set(key, [...(listeners.get(key) ?? []), listener as (params: unknown) => void]);
    },
  });

  function end() {
    over = true;
    for (const request of waiting.values()) request.reject(new Error(`${request.method}: Chromium has ended`));
    waiting.clear();
  }

  return { channel, end };
}
