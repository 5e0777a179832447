// The program as a whole: readiness, the one running instance, the order in which it quits, and its folders.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { productName, version } from '../package.json';
import { argument, country, folders, languageTag, realPlatform, record } from './computer.ts';
import { Cancelable } from './event.ts';
import type { Session } from './session.ts';
import type { Folders } from './settings.ts';

/** How long a second start waits for the first instance to listen. */
const HANDOVER_MS = 3000;

/** What the program's windows and Chromium have to do with a start and an end. */
type Screen = {
  /** Chromium takes a moment, so it starts as soon as it is certain that there will be a window. */
  start(): void;
  /** Windows that are still open, oldest first. */
  open(): { close(): void; destroy(): void }[];
  /** Lets Chromium write its storage and end. */
  end(): Promise<void>;
};

type AppEvents = {
  ready: [];
  'second-instance': [event: Cancelable, argv: string[], workingDirectory: string, data: unknown];
  'before-quit': [event: Cancelable];
  'will-quit': [event: Cancelable];
  quit: [event: Cancelable, exitCode: number];
  'window-all-closed': [];
  activate: [event: Cancelable, hasVisibleWindows: boolean];
  'session-created': [session: Session];
};

class App extends EventEmitter<AppEvents> {
  readonly isPackaged = false;
  name = productName;
  private screen!: Screen;
  private state: 'running' | 'quitting' | 'ended' = 'running';
  private paths: Partial<Record<string, string>> = {};
  private lock: Server | undefined;
  /** The way to the instance that runs already; the end of this one waits for it. */
  private handover: Promise<void> | undefined;
  private restart: { args: string[]; execPath: string } | undefined;
  private ready = new Promise<void>((resolve) => {
    setImmediate(() => {
      if (this.state === 'ended') return;
      this.isReadyNow = true;
      resolve();
      this.emit('ready');
    });
  });
  private isReadyNow = false;

  /** Called once, by the module that has the windows. */
  attach(screen: Screen) {
    this.screen = screen;
    // A main process without a window, a timer or a request still runs until it quits.
    setInterval(() => {}, 2 ** 30);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.quit());
  }

  whenReady = () => this.ready;
  isReady = () => this.isReadyNow;

  requestSingleInstanceLock(data: unknown = null): boolean {
    if (this.lock) return true;
    const address = lockAddress(this.getPath('userData'));
    const server = createServer((socket) => {
      const chunks: Buffer[] = [];
      socket.on('error', () => {});
      socket.on('data', (chunk) => chunks.push(chunk));
      socket.on('end', () => {
        socket.end();
        const start = startOf(Buffer.concat(chunks).toString());
        if (start) this.ready.then(() => this.emit('second-instance', new Cancelable(), ...start));
      });
    });
    server.on('error', () => {});
    clearStale(address);
    // A local address is taken at once or not at all, so the answer is there without waiting.
    server.listen(address);
    if (server.listening) {
      this.lock = server;
      if (isFile(address)) writeFileSync(`${address}.pid`, String(process.pid));
      this.screen.start();
      return true;
    }
    this.handover = new Promise((resolve) => {
      const socket = connect(address);
      socket.on('error', () => resolve());
      socket.on('close', () => resolve());
      socket.setTimeout(HANDOVER_MS, () => socket.destroy());
      socket.resume();
      socket.end(JSON.stringify({ argv: process.argv, cwd: process.cwd(), data }));
    });
    return false;
  }
  hasSingleInstanceLock = () => !!this.lock;
  releaseSingleInstanceLock() {
    this.lock?.close();
    this.lock = undefined;
  }

  /** First the notice that may cancel the quit, then the windows, each of which may refuse, then the end. */
  quit() {
    if (this.state !== 'running') return;
    const notice = new Cancelable();
    this.emit('before-quit', notice);
    // A listener may have ended the program already.
    if (notice.defaultPrevented || this.state !== 'running') return;
    this.state = 'quitting';
    const open = this.screen.open();
    if (open.length === 0) this.lastNotice();
    else for (const window of open) window.close();
  }

  /** Ends the program without asking anybody. */
  exit(exitCode = 0) {
    if (this.state === 'ended') return;
    this.state = 'ended';
    for (const window of this.screen.open()) window.destroy();
    void this.end(exitCode);
  }

  relaunch({ args = process.argv.slice(2), execPath = process.execPath } = {}) {
    this.restart = { args, execPath };
  }

  /** A window stayed open although the program wanted to quit. */
  closeRefused() {
    if (this.state === 'quitting') this.state = 'running';
  }

  allWindowsClosed() {
    if (this.state === 'quitting') this.lastNotice();
    else if (this.state === 'running' && !this.emit('window-all-closed')) this.quit();
  }

  private lastNotice() {
    const notice = new Cancelable();
    this.emit('will-quit', notice);
    if (this.state !== 'quitting') return;
    if (notice.defaultPrevented) {
      this.state = 'running';
      return;
    }
    this.state = 'ended';
    void this.end(0);
  }

  private async end(exitCode: number) {
    this.emit('quit', new Cancelable(), exitCode);
    await this.handover;
    await this.screen.end();
    this.releaseSingleInstanceLock();
    if (this.restart) startAgain(this.restart);
    process.exit(exitCode);
  }

  getPath(name: string): string {
    const path = this.paths[name];
    if (path) return path;
    if (name === 'userData' || name === 'sessionData') {
      return argument('user-data-dir') ?? join(this.getPath('appData'), this.name);
    }
    if (name === 'logs') return join(this.getPath('userData'), 'logs');
    if (name in folders) return folders[name as keyof Folders];
    throw new Error(`Failed to get '${name}' path`);
  }
  setPath(name: string, path: string) {
    this.paths[name] = path;
  }
  getAppPath = () => dirname(dirname(__dirname));
  getName = () => this.name;
  setName(name: string) {
    this.name = name;
  }
  getVersion = () => version;
  getLocale = () => languageTag;
  getSystemLocale = () => languageTag;
  getPreferredSystemLanguages = () => [languageTag];
  getLocaleCountryCode = () => country;

  focus() {}
  setAppUserModelId(id: string) {
    record({ kind: 'app', name: 'userModelId', value: id });
  }
  setAboutPanelOptions(options: Record<string, unknown>) {
    record({ kind: 'app', name: 'aboutPanel', value: options });
  }
  showAboutPanel() {
    record({ kind: 'app', name: 'showAboutPanel', value: true });
  }
  readonly commandLine = {
    appendSwitch(name: string, value = '') {
      switches.push(value ? `--${name}=${value}` : `--${name}`);
    },
    hasSwitch: (name: string) => process.argv.some((arg) => arg === `--${name}` || arg.startsWith(`--${name}=`)),
    getSwitchValue: (name: string) => argument(name) ?? '',
  };
}

/** What the program adds to Chromium's command line. */
export const switches: string[] = [];
export const app = new App();

/** One address for each data folder. Linux and Windows forget it with the process, so none is ever left behind. */
function lockAddress(folder: string): string {
  mkdirSync(folder, { recursive: true });
  const name = `tvr-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 32)}`;
  if (realPlatform === 'linux') return `\0${name}`;
  if (realPlatform === 'win32') return `\\\\.\\pipe\\${name}`;
  return join(tmpdir(), name);
}

/** What a second start says of itself. Anybody on this computer could say something here. */
function startOf(text: string): [argv: string[], workingDirectory: string, data: unknown] | undefined {
  try {
    const { argv, cwd, data } = JSON.parse(text);
    return [argv.map(String), String(cwd), data];
  } catch {
    return undefined;
  }
}

const isFile = (address: string) => address.startsWith('/');

/** Elsewhere a crashed instance leaves its address behind as a file. */
function clearStale(address: string) {
  if (!isFile(address)) return;
  try {
    process.kill(Number(readFileSync(`${address}.pid`, 'utf8')), 0);
  } catch {
    rmSync(address, { force: true });
  }
}

/** The new process takes over the output and, where there is one, the channel to the parent. */
function startAgain({ execPath, args }: { execPath: string; args: string[] }) {
  const channel = (process.channel as { fd?: number } | undefined)?.fd;
  spawn(execPath, [...process.execArgv, process.argv[1]!, ...args], {
    detached: true,
    stdio: ['ignore', 'inherit', 'inherit', ...(channel === undefined ? [] : [channel])],
    env: { ...process.env, ...(channel !== undefined && { NODE_CHANNEL_FD: '3' }) },
  }).unref();
}
