// Starts the player (or another main process) on our own shell and works it as a person would: for tests, and for the
// commands that show the player. The started process answers over its child-process channel alone, so nobody else on
// the computer can steer it.
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Order, Report } from './control.ts';
import { gone } from './gone.ts';
import { WINDOWLESS } from './places.ts';
import type { DialogAnswer, Point, ShellRecord, ShellSettings, WindowState } from './settings.ts';
import { wire } from './wire.ts';

export type { DialogAnswer, Folders, Point, Rectangle, ShellRecord, WindowState } from './settings.ts';

export type PlayerOptions = ShellSettings & {
  /** The per-user data folder. Without one the run gets its own, which goes when the process has ended. */
  dataDir?: string;
  env?: Record<string, string | undefined>;
  args?: string[];
  /** Another bundle than the player's main process. */
  main?: string;
};

export type Page = {
  /** Runs a function or an expression in the page and answers its (awaited) value. Arguments must be plain data. */
  evaluate<T = unknown>(script: string): Promise<T>;
  evaluate<T, A extends unknown[]>(script: (...args: A) => T | Promise<T>, ...args: A): Promise<T>;
  /** Clicks the middle of the first visible element that fits the selector, waiting for it to appear. */
  click(selector: string, options?: { button?: 'left' | 'right'; at?: Point }): Promise<void>;
  dblclick(selector: string): Promise<void>;
  /** Moves the mouse over an element. */
  hover(selector: string): Promise<void>;
  /** Puts the keyboard into a field (when named), then types the text after what is there. */
  type(selector: string | undefined, text: string): Promise<void>;
  /** One key by its name ("Enter", "Escape", "a"), with modifiers in front: "Control+a". */
  press(key: string): Promise<void>;
  /** Waits until the selector fits a visible element, or the function answers something truthy, and answers that. */
  waitFor(selector: string, options?: { timeout?: number }): Promise<void>;
  waitFor<T>(script: () => T | Promise<T>, options?: { timeout?: number }): Promise<T>;
  /** The visible page as PNG, also written to `file` when given. */
  screenshot(file?: string): Promise<Buffer>;
  /** Changes the window's size as the user would. */
  resize(width: number, height: number): Promise<void>;
  /** Drags files from the file manager onto an element. */
  dropFile(selector: string, ...files: string[]): Promise<void>;
  /** Picks files in a file field of the page. */
  pickFile(selector: string, ...files: string[]): Promise<void>;
};

export type Player = {
  pid: number;
  dataDir: string;
  /** The page of the first window; `pageOf` reaches the others by the id that `windows` names. */
  page: Page;
  pageOf(window: number): Page;
  windows(): Promise<WindowState[]>;
  /** Presses the window's close button. */
  closeAsUser(window?: number): Promise<void>;
  minimize(window?: number): Promise<void>;
  restore(window?: number): Promise<void>;
  maximize(window?: number): Promise<void>;
  /** The labels of the tray menu ("-" for a separator); empty without a tray icon. */
  trayItems(): Promise<string[]>;
  /** Chooses an item of the tray menu, or clicks the icon itself when no label is given. */
  clickTray(label?: string): Promise<void>;
  /** Clicks the program's icon in the dock, which macOS alone has. */
  clickDock(): Promise<void>;
  /** Everything the program asked of the system that cannot be shown here, oldest first; also after its end. */
  records(): Promise<ShellRecord[]>;
  /** Answers the next open or save dialog: a path, several, or "cancelled". Unanswered dialogs count as cancelled. */
  answerDialog(answer: DialogAnswer): Promise<void>;
  /** What the pages wrote to their consoles, exceptions included. */
  console: string[];
  /** What the main process wrote to its standard output and error output. */
  output: string[];
  /** The process group of its Chromium; a program that starts itself anew has another one each time, the last one now. */
  screens: number[];
  /** Settles when the process has ended, by itself or not. */
  exited: Promise<{ code: number | null; signal: string | null }>;
  /** Settles when the program has started itself anew and shows its page. The player stands for the new process then. */
  restarted(): Promise<void>;
  /** Ends the process at once, as a crash would, and waits until it is gone. */
  kill(): Promise<void>;
};

const WAIT_MS = 60_000;
const root = dirname(dirname(fileURLToPath(import.meta.url)));
const dist = process.env.TVR_DIST || join(root, 'dist');

/** Settles when the first window shows its page, or when the program has ended without one. */
export async function startPlayer(options: PlayerOptions = {}): Promise<Player> {
  const { dataDir: given, env, args = [], main = join(dist, 'src/main.shell.cjs'), ...settings } = options;
  const dataDir = given ?? mkdtempSync(join(tmpdir(), 'player-'));
  const child = spawn(process.execPath, [main, `--user-data-dir=${dataDir}`, ...args], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: { ...withoutWindows({ ...process.env, ...env }), TVR_SHELL: JSON.stringify(settings) },
  });
  const talk = conversation(child);
  const exited = talk.over.then(async (end) => {
    await Promise.all(talk.screens.map(gone));
    if (!given) rmSync(dataDir, { recursive: true, force: true });
    return end;
  });
  await Promise.race([talk.nextShown(), exited]);

  const { order } = talk;
  return {
    get pid() {
      return talk.pid();
    },
    dataDir,
    page: pageOf(order),
    pageOf: (window) => pageOf(order, window),
    windows: () => order('windows'),
    closeAsUser: (window) => order('closeAsUser', window),
    minimize: (window) => order('minimize', window),
    restore: (window) => order('restore', window),
    maximize: (window) => order('maximize', window),
    trayItems: () => order('trayItems'),
    clickTray: (label) => order('clickTray', label),
    clickDock: () => order('clickDock'),
    async records() {
      await order('settle').catch(() => {});
      return [...talk.records];
    },
    answerDialog: (answer) => order('answerDialog', answer),
    console: talk.console,
    output: talk.output,
    screens: talk.screens,
    exited,
    restarted: talk.nextShown,
    async kill() {
      try {
        process.kill(talk.pid(), 'SIGKILL');
      } catch {
        // It has ended by itself.
      }
      await exited;
    },
  };
}

/** Where nothing is shown, the same Chromium without the parts that draw its own window will do. It costs half. */
function withoutWindows(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const isShown = process.platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY;
  return isShown || !existsSync(WINDOWLESS) ? env : { CHROMIUM: WINDOWLESS, ...env };
}

type Give = <T>(order: Order['order'], ...args: unknown[]) => Promise<T>;

/** Orders and answers over the child-process channel. A program that starts itself anew keeps the channel, so the
 * conversation goes on with the new process. */
function conversation(child: ChildProcess) {
  const { decode } = wire();
  const console: string[] = [];
  const output: string[] = [];
  const screens: number[] = [];
  const records: ShellRecord[] = [];
  const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
  let lastId = 0;
  let pid = child.pid ?? 0;
  let ended: { code: number | null; signal: string | null } | undefined;
  /** How many starts of the program have shown a page, and how many of them the caller has waited for. */
  let shown = 0;
  let isNew = true;
  let awaited = 0;
  const showing = new EventEmitter<{ shown: [] }>();
  const hasEnded = () => new Error(`The program has ended. ${output.join('').trim().split('\n').slice(-8).join('\n')}`);
  const nextShown = async () => {
    while (shown <= awaited) await once(showing, 'shown');
    awaited++;
  };
  const over = new Promise<{ code: number | null; signal: string | null }>((resolve, reject) => {
    const settle = () => {
      if (!ended || child.connected) return;
      for (const { reject } of waiting.values()) reject(hasEnded());
      waiting.clear();
      resolve(ended);
    };
    child.on('error', reject);
    child.on('exit', (code, signal) => {
      ended = { code, signal };
      settle();
    });
    child.on('disconnect', settle);
  });
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => output.push(String(data)));
  child.on('message', (report: Report) => {
    if (report.event === 'started') {
      pid = report.pid;
      isNew = true;
      for (const { reject } of waiting.values()) reject(new Error('The program has started anew'));
      waiting.clear();
    } else if (report.event === 'screen') screens.push(report.pid);
    else if (report.event === 'record') records.push(report.entry);
    else if (report.event === 'loaded') {
      if (isNew) shown++;
      isNew = false;
      showing.emit('shown');
    } else if (report.event === 'console') console.push(report.text);
    else {
      const order = waiting.get(report.id);
      waiting.delete(report.id);
      if (report.error === undefined) order?.resolve(decode(report.value) as never);
      else order?.reject(new Error(report.error));
    }
  });
  const order: Give = (name, ...args) =>
    new Promise((resolve, reject) => {
      if (!child.connected) return reject(hasEnded());
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      child.send({ id, order: name, args } satisfies Order, (error) => error && reject(error));
    });
  return { order, console, output, screens, records, over, nextShown, pid: () => pid };
}

function pageOf(order: Give, window?: number): Page {
  const evaluate = (script: string | ((...args: never[]) => unknown), ...args: unknown[]) =>
    order('evaluate', window, typeof script === 'string' ? script : `(${script})(...${JSON.stringify(args)})`);

  /** Asks the page until the answer is a truthy one. A page that changes its document meanwhile is asked again. */
  async function until<T>(ask: () => Promise<T>, timeout: number, failure: () => string): Promise<T> {
    const end = Date.now() + timeout;
    for (;;) {
      const value = await ask().catch((error) => {
        if (!/context|navigated/.test(error.message)) throw error;
      });
      if (value) return value;
      if (Date.now() > end) throw new Error(`Waited ${timeout} ms ${failure()}`);
      await new Promise((resolve) => setTimeout(resolve, 30));
    }
  }

  async function waitFor(what: string | (() => unknown), { timeout = WAIT_MS } = {}): Promise<unknown> {
    const script = typeof what === 'string' ? `!!${find(what)}` : what;
    const value = await until(
      () => evaluate(script),
      timeout,
      () => `for ${what}`,
    );
    return typeof what === 'string' ? undefined : value;
  }

  /** Where a person would put the mouse: on the element, once it stands still and nothing lies over it. */
  async function reach(selector: string, at?: Point): Promise<Point> {
    let last = '';
    let state = 'for it to appear';
    const ask = async () => {
      const spot = await order<(Point & { cover: string }) | null>(
        'evaluate',
        window,
        `(${spotOf})(${find(selector)}, ${JSON.stringify(at)})`,
      );
      const before = last;
      last = JSON.stringify(spot);
      if (spot) state = spot.cover ? `for ${spot.cover} to go from over it` : 'for it to stand still';
      return spot && !spot.cover && last === before ? spot : undefined;
    };
    return (await until(ask, WAIT_MS, () => `to reach ${selector}: ${state}`))!;
  }

  const click = async (selector: string, button: 'left' | 'right', clicks: number, at?: Point) => {
    await order('mouse', window, await reach(selector, at), button, clicks);
  };

  return {
    evaluate: evaluate as Page['evaluate'],
    waitFor: waitFor as Page['waitFor'],
    click: (selector, { button = 'left', at } = {}) => click(selector, button, 1, at),
    dblclick: (selector) => click(selector, 'left', 2),
    hover: async (selector) => order('mouse', window, await reach(selector), 'none', 0),
    async type(selector, text) {
      if (selector) {
        await waitFor(selector);
        await evaluate(`(${find(selector)}).focus()`);
      }
      await order('type', window, text);
    },
    press: (key) => order('press', window, key),
    screenshot: async (file) => Buffer.from(await order<Uint8Array>('screenshot', window, file)),
    resize: (width, height) => order('resize', window, width, height),
    dropFile: async (selector, ...files) => order('drop', window, await reach(selector), files),
    pickFile: (selector, ...files) =>
      order('pick', window, `document.querySelector(${JSON.stringify(selector)})`, files),
  };
}

/** Runs in the page. */
function spotOf(element: HTMLElement | undefined, at?: Point) {
  if (!element) return null;
  element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  const box = element.getBoundingClientRect();
  const x = box.x + (at?.x ?? box.width / 2);
  const y = box.y + (at?.y ?? box.height / 2);
  const hit = document.elementFromPoint(x, y);
  const reached = hit && (element.contains(hit) || hit.contains(element));
  return { x, y, cover: reached ? '' : (hit?.outerHTML.slice(0, 100) ?? 'the edge of the window') };
}

/** An expression for the first element that fits the selector and takes up room. */
function find(selector: string): string {
  return `[...document.querySelectorAll(${JSON.stringify(selector)})].find((e) => e.getClientRects().length)`;
}
