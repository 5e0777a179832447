// Lets the program that started this one as its child work the windows and read what was written down. Without such a
// parent nothing here does anything.
import { writeFileSync } from 'node:fs';
import { app } from './app.ts';
import type { Protocol } from './chromium.ts';
import { dialogAnswers, Tray } from './desktop.ts';
import { Cancelable } from './event.ts';
import { watch } from './screen.ts';
import type { DialogAnswer, Point, ShellRecord } from './settings.ts';
import { BrowserWindow } from './window.ts';
import { wire } from './wire.ts';

/**
 * The args go to the order's function by position. The id comes back in the 'done' report, which
 * is how the parent matches an answer to its order.
 */
export type Order = { id: number; order: keyof typeof orders; args: unknown[] };
export type Report =
  | { event: 'started'; pid: number }
  | { event: 'screen'; pid: number }
  | { event: 'loaded'; window: number }
  | { event: 'record'; entry: ShellRecord }
  | { event: 'console'; window: number; text: string }
  | { event: 'done'; id: number; value: string; error?: string };

type Key = { key: string; code: string; keyCode: number; text?: string };
/**
 * A key without an entry of its own for `key` reports its name here, so only Space needs one: its
 * name differs from the character it makes. Keys without text type nothing.
 */
const KEYS: Record<string, Partial<Key> & { keyCode: number }> = {
  Enter: { keyCode: 13, text: '\r' },
  Escape: { keyCode: 27 },
  Tab: { keyCode: 9 },
  Backspace: { keyCode: 8 },
  Delete: { keyCode: 46 },
  Space: { keyCode: 32, key: ' ', text: ' ' },
  ArrowLeft: { keyCode: 37 },
  ArrowUp: { keyCode: 38 },
  ArrowRight: { keyCode: 39 },
  ArrowDown: { keyCode: 40 },
  Home: { keyCode: 36 },
  End: { keyCode: 35 },
  PageUp: { keyCode: 33 },
  PageDown: { keyCode: 34 },
};
/**
 * One bit for each modifier, as the DevTools protocol counts them, so they combine with |: Control
 * and Shift give 2 | 8 = 10.
 */
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

const { encode } = wire();

/**
 * Without an id the first window in the list is meant. The error thrown here reaches the parent as
 * the error of its 'done' report.
 */
function windowOf(id?: number): BrowserWindow {
  const all = BrowserWindow.getAllWindows();
  const found = id === undefined ? all[0] : all.find((window) => window.id === id);
  if (!found) throw new Error(id === undefined ? 'There is no window' : `There is no window ${id}`);
  return found;
}

/**
 * Looks the window up anew for each command, so an order of several steps fails midway if its
 * window goes away, or, without an id, moves on to whichever window is then first.
 */
const command = <T extends keyof Protocol.CommandParameters>(
  window: number | undefined,
  method: T,
  params?: Protocol.CommandParameters[T],
) => windowOf(window).webContents.command(method, params);

/**
 * The pointer moves there first, so that the page sees it arrive before any press. A double click
 * is two pairs of press and release with clickCount 1 and then 2; with clicks 0 it only moves.
 */
async function mouse(window: number | undefined, { x, y }: Point, button: 'none' | 'left' | 'right', clicks: number) {
  const at = { x, y, button, pointerType: 'mouse' as const };
  await command(window, 'Input.dispatchMouseEvent', { ...at, type: 'mouseMoved', button: 'none' });
  const buttons = button === 'right' ? 2 : 1;
  for (let clickCount = 1; clickCount <= clicks; clickCount++) {
    await command(window, 'Input.dispatchMouseEvent', { ...at, type: 'mousePressed', clickCount, buttons });
    await command(window, 'Input.dispatchMouseEvent', { ...at, type: 'mouseReleased', clickCount });
  }
}

const orders = {
  windows: () => BrowserWindow.getAllWindows().map((window) => window.describe()),
  evaluate: (window: number | undefined, script: string) => windowOf(window).webContents.run(script, true),
  mouse,
  async type(window: number | undefined, text: string) {
    await command(window, 'Input.insertText', { text });
  },
  async press(window: number | undefined, keys: string) {
    // Splitting "+" itself would give two empty names, so the plus key is handled apart.
    // "Control+Shift+a" gives the name "a" and modifiers 10.
    const names = keys === '+' ? ['+'] : keys.split('+');
    const name = names.pop()!;
    const modifiers = names.reduce((sum, modifier) => sum | (MODIFIERS[modifier] ?? 0), 0);
    // The mask 7 is Alt, Control and Meta: with one of them held, a character key types nothing.
    // Shift (8) doesn't count, so "Shift+A" types "A", in the case in which it was written.
    const typed = name.length === 1 && !(modifiers & 7) ? name : undefined;
    const known = KEYS[name];
    const key = {
      key: known?.key ?? name,
      code: known ? name : `Key${name.toUpperCase()}`,
      windowsVirtualKeyCode: known?.keyCode ?? name.toUpperCase().charCodeAt(0),
      modifiers,
    };
    // Keys that the page's fields know by a command, which a browser only gives to a real keyboard.
    const editing: Record<string, string> = { a: 'selectAll', c: 'copy', x: 'cut', v: 'paste', z: 'undo' };
    // The mask 6 is Control or Meta, so "Control+a" and "Meta+a" both select all. The lookup takes
    // lower-case names only.
    const commands = modifiers & 6 && editing[name] ? [editing[name]] : undefined;
    const text = known ? known.text : typed;
    // A key with text goes down as 'keyDown', which also enters the text; one without, such as
    // Escape or Control+c, as 'rawKeyDown'.
    await command(window, 'Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, commands, ...key });
    await command(window, 'Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  },
  async screenshot(window: number | undefined, file: string | undefined) {
    const png = (await windowOf(window).capturePage()).toPNG();
    if (file) writeFileSync(file, png);
    return png;
  },
  // The page gets the same three steps as from a real drag, one after the other. The mask 1 allows
  // copying only.
  async drop(window: number | undefined, { x, y }: Point, files: string[]) {
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await command(window, 'Input.dispatchDragEvent', { type, x, y, data });
    }
  },
  // The field is a JavaScript expression that yields the file input, such as a querySelector call,
  // not a bare selector. Its result is a handle to the element, which the second command needs.
  async pick(window: number | undefined, field: string, files: string[]) {
    const { result } = await command(window, 'Runtime.evaluate', { expression: field });
    await command(window, 'DOM.setFileInputFiles', { objectId: result.objectId, files });
  },
  resize(window: number | undefined, width: number, height: number) {
    windowOf(window).setSize(width, height);
  },
  // Goes through close and not destroy, so the window can still refuse, as it can when the program
  // quits.
  closeAsUser: (window?: number) => windowOf(window).close(),
  minimize: (window?: number) => windowOf(window).minimize(),
  restore: (window?: number) => windowOf(window).restore(),
  maximize: (window?: number) => windowOf(window).maximize(),
  // Separators read "-" and items without a label "". Without a tray icon or a menu the list is
  // empty.
  trayItems: () =>
    (Tray.shown?.menu?.items ?? []).map((item) => (item.type === 'separator' ? '-' : (item.label ?? ''))),
  // Without a label the icon itself is clicked; otherwise the first item whose label matches
  // exactly.
  clickTray(label?: string) {
    const tray = Tray.shown;
    if (!tray) throw new Error('There is no tray icon');
    if (label === undefined) {
      tray.emit('click');
      return;
    }
    const item = tray.menu?.items.find((one) => one.label === label);
    if (!item) throw new Error(`The tray menu has no "${label}"`);
    item.click?.();
  },
  // Only tells the program's listeners of the click and whether a window is visible; showing or
  // opening one is up to them.
  clickDock() {
    const hasVisibleWindows = BrowserWindow.getAllWindows().some((window) => window.isVisible());
    app.emit('activate', new Cancelable(), hasVisibleWindows);
  },
  /** Answered when everything before it has been reported. */
  settle() {},
  answerDialog(answer: DialogAnswer) {
    dialogAnswers.push(answer);
  },
};

if (process.send) {
  // Orders don't wait for each other: one that arrives while another is awaited starts at once, so
  // answers can come in a different order. A parent that needs a sequence has to wait for each
  // 'done'.
  process.on('message', async ({ id, order, args }: Order) => {
    try {
      // The channel turns an argument that was left out into null.
      const given = args.map((arg) => arg ?? undefined);
      // Looking up, running and encoding all happen inside the try, so an unknown order name also
      // ends in a 'done' report with an error instead of leaving the parent waiting.
      const value = await (orders[order] as (...args: unknown[]) => unknown)(...given);
      report({ event: 'done', id, value: encode(value) });
    } catch (error) {
      report({ event: 'done', id, value: '', error: error instanceof Error ? error.message : String(error) });
    }
  });
  // Without the parent nobody is left to end this program.
  process.on('disconnect', () => app.exit(0));
  // Sent once the listener for orders is in place. The hooks below are set in the same turn,
  // before any order can be handled.
  report({ event: 'started', pid: process.pid });
  watch.started = (pid) => report({ event: 'screen', pid });
  // Called with a new window, so that its loads and console messages are reported under its id.
  BrowserWindow.made = (window) => {
    window.webContents.on('did-finish-load', () => report({ event: 'loaded', window: window.id }));
    window.webContents.on('console-message', ({ message }) => {
      report({ event: 'console', window: window.id, text: message });
    });
  };
}

/**
 * Does nothing once the parent is gone. The empty callback takes the error of a failed send, which
 * Node would otherwise emit as an 'error' event on process.
 */
function report(report: Report) {
  if (process.connected) process.send?.(report, undefined, undefined, () => {});
}
