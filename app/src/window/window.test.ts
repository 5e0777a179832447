/*
 * Drives the window module with a double of the shell whose window constructor fails a set number
 * of times. The double keeps windows, error texts and quits in one shared object, which the tests
 * read afterwards. Each test sets `broken` first, then imports the modules anew and opens a
 * window, so the module state of one test doesn't reach the next.
 */
import { EventEmitter } from 'node:events';
import { rmSync } from 'node:fs';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

type Options = { width: number; height: number; titleBarStyle?: string; webPreferences: object };

/**
 * Hoisted because the mock of electron moves above the imports and needs this object; for the same
 * reason the doubles are imported inside.
 */
const system = await vi.hoisted(async () => {
  const { dataFolder, shellDouble } = await import('../testing/doubles.ts');
  const dir = dataFolder();
  return { dir, double: shellDouble(() => dir), broken: 1, windows: [] as unknown[], errors: [] as string[], quits: 0 };
});

/** As much of a window as the main process touches while it makes one. The first ones can't be made. */
class BrowserWindow extends EventEmitter {
  /**
   * Reads the list at each call, since `beforeEach` puts a new array in its place.
   */
  static getAllWindows = () => system.windows;
  sent: unknown[][] = [];
  /**
   * A real emitter, so a test can fire navigation events at the handlers that `keepInside` has
   * attached.
   */
  webContents = Object.assign(new EventEmitter(), {
    send: (...args: unknown[]) => this.sent.push(args),
    setWindowOpenHandler: (handler: (details: { url: string }) => { action: string }) => {
      // Kept so that a test can play a page that opens a window.
      this.opens = handler;
    },
  });
  opens!: (details: { url: string }) => { action: string };
  loadFile = async () => {};
  isDestroyed = () => false;

  constructor(readonly options: Options) {
    super();
    // With `broken` at 1 the first window fails and the second succeeds; at 2 both fail. The throw
    // comes before the push, so a failed window is never listed.
    if (system.broken-- > 0) throw new Error('no screen');
    system.windows.push(this);
  }
}

vi.mock('electron', () => {
  const area = { workArea: { x: 0, y: 0, width: 1920, height: 1040 } };
  return {
    ...system.double,
    app: { ...system.double.app, quit: () => system.quits++, on() {} },
    BrowserWindow,
    dialog: { showErrorBox: (_title: string, text: string) => system.errors.push(text.split('\n')[0]!) },
    nativeTheme: {},
    screen: { getAllDisplays: () => [area], getPrimaryDisplay: () => area },
    shell: { openExternal: async () => {} },
    session: { defaultSession: { flushStorageData() {} } },
  };
});

beforeEach(() => {
  // Drops the loaded modules with their state, such as the held main window. That is why the tests
  // import inside their bodies.
  vi.resetModules();
  // Delayed work, such as saving the window's place, doesn't run by itself.
  vi.useFakeTimers();
  // `broken` is left out here, so each test must set it before it opens a window.
  Object.assign(system, { windows: [], errors: [], quits: 0 });
});
afterAll(() => rmSync(system.dir, { recursive: true }));

test('when the window can’t be made, a plainer one takes its place under the same rules', async () => {
  system.broken = 1;
  const { createWindow, openMainWindow } = await import('./window.ts');
  // Imported after the reset as well, so this is the same instance that `window.ts` uses.
  const { push } = await import('../bridge/serve.ts');
  openMainWindow();
  const [window, ...others] = system.windows as BrowserWindow[];
  // One error and one window: the failure was reported once, and the fallback made a single
  // replacement.
  expect([system.errors, others]).toEqual([['Error: no screen'], []]);
  expect(window!.options).toMatchObject({
    width: 1440,
    height: 900,
    webPreferences: { contextIsolation: true, sandbox: true, nodeIntegration: false },
  });

  push('onTray', 'next');
  expect(window!.sent).toEqual([['onTray', 'next']]);
  expect(window!.opens({ url: 'https://elsewhere.example' })).toEqual({ action: 'deny' });
  const leave = { url: 'https://elsewhere.example', isMainFrame: true, preventDefault: vi.fn() };
  window!.webContents.emit('will-navigate', leave);
  expect(leave.preventDefault).toHaveBeenCalled();
  // The same foreign address within a frame is let through, as `keepInside` guards the main frame
  // alone.
  const inFrame = { ...leave, isMainFrame: false, preventDefault: vi.fn() };
  window!.webContents.emit('will-redirect', inFrame);
  expect(inFrame.preventDefault).not.toHaveBeenCalled();

  // Emptied so that a window made after the closing would show up in the list.
  system.windows = [];
  window!.emit('closed');
  // Closing has already begun the quit, so this call must return without making a window.
  createWindow();
  expect([system.quits, system.windows]).toEqual([1, []]);
});

test('only the player page itself is listened to, no other window and no frame in it', async () => {
  system.broken = 0;
  const { createWindow } = await import('./window.ts');
  const { fromPage } = await import('./mainwindow.ts');
  createWindow();
  const [{ webContents }] = system.windows as [BrowserWindow];
  // The top page of a window has no parent; a frame in it has one.
  const page = { parent: null };
  // The cast lets bare objects stand for the event, of which `fromPage` reads just these two
  // fields.
  const heard = (sender: unknown, senderFrame: unknown) => fromPage({ sender, senderFrame } as never);
  // In turn: the page itself, a frame in it, a sender whose frame is null, and another window. A
  // null frame is refused because its parent comes out as undefined, not null.
  expect([
    heard(webContents, page),
    heard(webContents, { parent: page }),
    heard(webContents, null),
    heard(new EventEmitter(), page),
  ]).toEqual([true, false, false, false]);
});

test('without any window the program quits', async () => {
  // Enough to fail both the main window and the fallback, which gives two messages but a single
  // quit.
  system.broken = 2;
  const { openMainWindow } = await import('./window.ts');
  openMainWindow();
  expect([system.errors, system.quits]).toEqual([['Error: no screen', 'Error: no screen'], 1]);
});
