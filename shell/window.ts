// Windows: a place, a state and a page. The state is kept here and shown to Chromium, so that it is the same with and
// without a display.
import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { app } from './app.ts';
import type { Protocol } from './chromium.ts';
import { settings } from './computer.ts';
import { Cancelable } from './event.ts';
import type { NativeImage } from './nativeimage.ts';
import { chromium, closePage, endScreen, gone, startScreen } from './screen.ts';
import { type Session, session } from './session.ts';
import type { Rectangle, WindowState } from './settings.ts';
import { WebContents, type WebPreferences } from './webcontents.ts';

/**
 * Keeps each window's place and state in its own fields and brings Chromium's real window into
 * line with them afterwards. Methods that change what Chromium shows alter the fields first, queue
 * a `mirror()` and then emit their events, so a listener sees the new state although Chromium may
 * still lag behind. `mirror()` chains calls of `follow()`, which sends the state current at that
 * moment. With a display, `look()` goes the other way and polls for what the user did. All windows
 * share the set of open ones and the single focused one, and a window leaves both in `destroy()`.
 */
export type BrowserWindowConstructorOptions = Partial<Rectangle> & {
  minWidth?: number;
  minHeight?: number;
  center?: boolean;
  show?: boolean;
  title?: string;
  icon?: string | NativeImage;
  backgroundColor?: string;
  titleBarStyle?: 'default' | 'hidden' | 'hiddenInset' | 'customButtonsOnHover';
  titleBarOverlay?: boolean | { color?: string; symbolColor?: string; height?: number };
  trafficLightPosition?: { x: number; y: number };
  parent?: BrowserWindow;
  modal?: boolean;
  autoHideMenuBar?: boolean;
  resizable?: boolean;
  frame?: boolean;
  skipTaskbar?: boolean;
  webPreferences?: WebPreferences;
};

type WindowEvents = {
  close: [event: Cancelable];
  closed: [];
  show: [];
  hide: [];
  focus: [];
  blur: [];
  minimize: [];
  restore: [];
  maximize: [];
  unmaximize: [];
  resize: [];
  resized: [];
  move: [];
  moved: [];
  'enter-full-screen': [];
  'leave-full-screen': [];
  'ready-to-show': [];
  'page-title-updated': [event: Cancelable, title: string, explicitSet: boolean];
};

/**
 * Stands in when the settings name no display. A window of the default 800 by 600 is centred on it
 * at x = (1920 - 800) / 2 = 560 and y = (1040 - 600) / 2 = 220.
 */
const ONE_DISPLAY: Rectangle = { x: 0, y: 0, width: 1920, height: 1040 };
/**
 * Never an empty list, which is why callers may take the first entry without a check. The settings
 * are read again on each call.
 */
export const workAreas = () => (settings.displays?.length ? settings.displays : [ONE_DISPLAY]);

const LOOK_MS = 500;

const windows = new Set<BrowserWindow>();
let focused: BrowserWindow | undefined;
let lastId = 0;

export class BrowserWindow extends EventEmitter<WindowEvents> {
  static getAllWindows = () => [...windows];
  static getFocusedWindow = () => focused ?? null;
  static fromWebContents = (contents: WebContents) => [...windows].find((w) => w.webContents === contents) ?? null;
  /** Whoever wants to watch every window hears of it here. */
  static made: (window: BrowserWindow) => void = () => {};
  static fromId = (id: number) => [...windows].find((w) => w.id === id) ?? null;

  readonly id = ++lastId;
  readonly webContents: WebContents;
  /**
   * The place while neither maximized nor full screen. It is kept during both, so that the window
   * can go back to it.
   */
  private normal: Rectangle;
  private title: string;
  private visible = false;
  /**
   * Tells a window that was hidden from one that was never shown; `follow()` minimizes only the
   * first kind.
   */
  private wasShown = false;
  /**
   * The end of the queue of `follow()` calls. `look()` also compares it by identity to notice that
   * a new change came in between.
   */
  private mirrored = Promise.resolve();
  /** Of ours, that Chromium doesn't show yet. */
  private changes = 0;
  private watching: ReturnType<typeof setInterval> | undefined;
  private minimized = false;
  private maximized = false;
  private fullScreen = false;
  /**
   * Goes from open to closing once nobody refuses the `close` event, then to destroyed. A refusal
   * leaves it open, so the window can be asked again.
   */
  private state: 'open' | 'closing' | 'destroyed' = 'open';
  private smallest: { width: number; height: number };

  constructor(readonly options: BrowserWindowConstructorOptions = {}) {
    super();
    const { width = 800, height = 600, minWidth = 0, minHeight = 0, title = app.name, webPreferences = {} } = options;
    this.smallest = { width: minWidth, height: minHeight };
    const area = workAreas()[0]!;
    this.normal = {
      x: options.x ?? area.x + Math.round((area.width - width) / 2),
      y: options.y ?? area.y + Math.round((area.height - height) / 2),
      width: Math.max(width, minWidth),
      height: Math.max(height, minHeight),
    };
    this.title = title;
    this.webContents = new WebContents(partitionOf(webPreferences), webPreferences, this.normal, (url) => {
      new BrowserWindow().loadURL(url).catch(() => {});
    });
    windows.add(this);
    this.webContents.once('did-finish-load', () => this.emit('ready-to-show'));
    // The same event object is passed on, so a listener on the window can prevent it too, and then
    // the old title stays.
    this.webContents.on('page-title-updated', (event, title, explicitSet) => {
      this.emit('page-title-updated', event, title, explicitSet);
      if (!event.defaultPrevented) this.title = title;
    });
    this.webContents.mayClose = () => this.mayClose();
    this.webContents
      .opened()
      .then(({ target }) => {
        // Listeners still get `close` if the window was open, but the answer isn't used:
        // `destroy()` follows either way. For a window that is already destroyed both calls do
        // nothing.
        gone.set(target, () => {
          this.mayClose();
          this.destroy();
        });
      })
      // Without Chromium there is no window either.
      .catch(() => this.destroy());
    // Has to come before `show()`, which emits `show` and `focus` while the constructor still
    // runs. Only listeners added here can hear those; the code that creates the window gets it too
    // late.
    BrowserWindow.made(this);
    if (options.show === false) this.mirror();
    else this.show();
  }

  loadURL(url: string, options?: { userAgent?: string }) {
    return this.webContents.loadURL(url, options);
  }
  loadFile(file: string, { search = '', hash = '' }: { search?: string; hash?: string } = {}) {
    // The path is escaped first, so a # or ? in a file name stays part of the name. The real
    // search and hash are added afterwards.
    const url = pathToFileURL(file);
    url.search = search;
    url.hash = hash;
    return this.loadURL(url.href);
  }

  show() {
    const wasVisible = this.visible;
    this.visible = true;
    this.mirror();
    if (!wasVisible) this.emit('show');
    // Runs even if the window was visible already, so a second `show()` still brings the focus. A
    // minimized window stays minimized and gets none.
    this.focus();
  }
  showInactive() {
    if (this.visible) return;
    this.visible = true;
    this.mirror();
    this.emit('show');
  }
  hide() {
    if (!this.visible) return;
    this.visible = false;
    this.blur();
    this.mirror();
    this.emit('hide');
  }
  focus() {
    if (!this.visible || this.minimized || focused === this) return;
    // The other window hears `blur` before this one hears `focus`, and no window is the focused
    // one in between.
    focused?.blur();
    focused = this;
    this.emit('focus');
  }
  blur() {
    if (focused !== this) return;
    focused = undefined;
    this.emit('blur');
  }

  minimize() {
    if (this.minimized) return;
    // `maximized` is left alone, so that a maximized window comes back from the task bar at its
    // full size.
    this.minimized = true;
    this.blur();
    this.mirror();
    this.emit('minimize');
  }
  /** Out of the task bar, else back from the full size. */
  restore() {
    // A window both maximized and minimized needs two calls: the first brings it back maximized,
    // the second to its normal bounds.
    if (!this.minimized) return this.unmaximize();
    this.minimized = false;
    this.visible = true;
    this.mirror();
    this.emit('restore');
    this.focus();
  }
  maximize() {
    // Goes on for a maximized window that is hidden or minimized, because maximizing also brings
    // it back into view.
    if (this.maximized && !this.minimized && this.visible) return;
    this.maximized = true;
    this.minimized = false;
    const wasVisible = this.visible;
    this.visible = true;
    this.mirror();
    if (!wasVisible) this.emit('show');
    this.emit('maximize');
    this.emit('resize');
  }
  unmaximize() {
    if (!this.maximized) return;
    this.maximized = false;
    this.mirror();
    this.emit('unmaximize');
    this.emit('resize');
  }
  setFullScreen(on: boolean) {
    if (on === this.fullScreen) return;
    this.fullScreen = on;
    this.mirror();
    this.emit(on ? 'enter-full-screen' : 'leave-full-screen');
    this.emit('resize');
  }

  isVisible = () => this.visible && !this.minimized;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized && !this.minimized;
  isFullScreen = () => this.fullScreen;
  isFocused = () => focused === this;
  isDestroyed = () => this.state === 'destroyed';

  getBounds(): Rectangle {
    // The full size is the work area that holds most of the normal bounds. Both branches return
    // copies, so a caller can't change the window's own record.
    if (this.maximized || this.fullScreen) return { ...areaOf(this.normal) };
    return { ...this.normal };
  }
  getNormalBounds = (): Rectangle => ({ ...this.normal });
  setBounds(bounds: Partial<Rectangle>) {
    const before = this.normal;
    // Sides that aren't given stay as they are, and the minimum size wins over a smaller wish:
    // with a minimum width of 400, `setSize(300, 500)` gives a width of 400. A new object is made,
    // so `before` still holds the old values for the comparison below.
    const wanted = { ...before, ...bounds };
    this.normal = {
      ...wanted,
      width: Math.max(wanted.width, this.smallest.width),
      height: Math.max(wanted.height, this.smallest.height),
    };
    this.mirror();
    if (this.normal.width !== before.width || this.normal.height !== before.height) this.tell('resize', 'resized');
    if (this.normal.x !== before.x || this.normal.y !== before.y) this.tell('move', 'moved');
  }
  getSize = (): [number, number] => [this.getBounds().width, this.getBounds().height];
  setSize(width: number, height: number) {
    this.setBounds({ width, height });
  }
  getContentSize = () => this.getSize();
  getPosition = (): [number, number] => [this.getBounds().x, this.getBounds().y];
  setPosition(x: number, y: number) {
    this.setBounds({ x, y });
  }
  setMinimumSize(width: number, height: number) {
    this.smallest = { width, height };
  }
  center() {
    // Centres on the work area the window is mostly on, whereas the constructor takes the first
    // one.
    const area = areaOf(this.normal);
    const { width, height } = this.normal;
    this.setPosition(area.x + Math.round((area.width - width) / 2), area.y + Math.round((area.height - height) / 2));
  }

  getTitle = () => this.title;
  setTitle(title: string) {
    this.title = title;
  }
  capturePage = () => this.webContents.capturePage();
  setMenuBarVisibility(_visible: boolean) {}
  removeMenu() {}
  setTitleBarOverlay(overlay: object) {
    Object.assign(this.options, { titleBarOverlay: overlay });
  }

  /** The window may refuse. */
  close() {
    if (this.state !== 'open') return;
    // The caller's code finishes before the window goes. Until then the state is closing, and a
    // second `close()` does nothing.
    if (this.mayClose()) setImmediate(() => this.destroy());
  }

  /** The page is taken away at once; only `closed` is told. */
  destroy() {
    if (this.state === 'destroyed') return;
    // Set before anything else, so that a listener that calls `destroy()` again changes nothing.
    this.state = 'destroyed';
    if (focused === this) focused = undefined;
    clearInterval(this.watching);
    this.webContents.destroy();
    this.webContents
      .opened()
      .then(({ target }) => closePage(target))
      .catch(() => {});
    // Told while the window is still in the set. If a listener opens a new window now, the set
    // isn't empty after the removal, and the app doesn't hear that all windows are closed.
    this.emit('closed');
    windows.delete(this);
    if (windows.size === 0) app.allWindowsClosed();
  }

  /** What a test or the task bar may know of the window. */
  describe(): WindowState {
    // Live objects are taken out of the options: the parent becomes its id or null, the icon is
    // dropped and the session is blanked.
    const { parent, webPreferences, icon: _icon, ...options } = this.options;
    return {
      id: this.id,
      title: this.title,
      url: this.webContents.getURL(),
      bounds: this.getBounds(),
      normalBounds: this.getNormalBounds(),
      visible: this.visible,
      minimized: this.minimized,
      maximized: this.maximized,
      focused: this.isFocused(),
      options: {
        ...options,
        parent: parent?.id ?? null,
        webPreferences: { ...webPreferences, session: undefined },
      },
    };
  }

  private tell(...events: ('resize' | 'resized' | 'move' | 'moved')[]) {
    for (const event of events) this.emit(event);
  }

  /** Chromium's window follows. A page that must not slow down in the background stays visible to itself, as under
   * Electron. */
  private mirror() {
    this.wasShown ||= this.visible;
    this.changes++;
    // One `follow()` runs at a time, in order. A failed one is swallowed so that it doesn't block
    // later ones, and the count goes down in either case.
    this.mirrored = this.mirrored
      .then(() => this.follow())
      .catch(() => {})
      .finally(() => this.changes--);
  }

  private async follow() {
    const { target, headless } = await this.webContents.opened();
    // The window may have been destroyed while its page was still opening.
    if (this.isDestroyed()) return;
    const { browser } = await chromium();
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: target });
    const set = (bounds: Protocol.Browser.Bounds) => browser.send('Browser.setWindowBounds', { windowId, bounds });
    // Hiding is done by minimizing, so Chromium's state alone can't tell a hidden window from a
    // minimized one.
    const away = this.minimized || (!this.visible && this.wasShown);
    // Without a display every window has the keyboard, so that each can be worked.
    const enabled = away ? this.options.webPreferences?.backgroundThrottling === false : headless;
    await this.webContents.command('Emulation.setFocusEmulationEnabled', { enabled });
    const { x: left, y: top, width, height } = this.getBounds();
    // Nobody sees Chromium's own bars there, and the page gets the whole window.
    if (headless) {
      const { width: screenWidth, height: screenHeight } = workAreas()[0]!;
      const metrics = { width, height, screenWidth, screenHeight, deviceScaleFactor: 1, mobile: false };
      await this.webContents.command('Emulation.setDeviceMetricsOverride', metrics);
      await set({ windowState: away ? 'minimized' : 'normal' });
      return;
    }
    const state = away ? 'minimized' : this.fullScreen ? 'fullscreen' : this.maximized ? 'maximized' : 'normal';
    await set({ windowState: state });
    // Chromium doesn't take a place or size together with the other states, so the state goes
    // first and the bounds follow in a call of their own, for a normal window only.
    if (state === 'normal') await set({ left, top, width, height });
    this.watching ??= setInterval(() => this.look(windowId).catch(() => {}), LOOK_MS);
  }

  /** On a real screen the user moves the window too, and Chromium doesn't say so. */
  private async look(windowId: number) {
    // While changes are pending, Chromium's answer would be out of date and would undo them. The
    // count covers changes before the question; the comparison after it covers those that came
    // during the wait, even if they are finished by then.
    const settled = this.mirrored;
    if (this.changes) return;
    const { browser } = await chromium();
    const { bounds } = await browser.send('Browser.getWindowBounds', { windowId });
    if (this.isDestroyed() || settled !== this.mirrored) return;
    const { windowState: state, left = 0, top = 0, width = 0, height = 0 } = bounds;
    if (state === 'minimized') {
      // A window hidden by us is minimized in Chromium as well, and that isn't the user's doing.
      if (!this.visible || this.minimized) return;
      this.minimized = true;
      this.blur();
      this.emit('minimize');
      return;
    }
    if (this.minimized) {
      this.minimized = false;
      this.emit('restore');
    } else if (!this.visible) {
      this.visible = true;
      this.emit('show');
    }
    if ((state === 'maximized') !== this.maximized) {
      this.maximized = state === 'maximized';
      this.emit(this.maximized ? 'maximize' : 'unmaximize');
    }
    const before = this.normal;
    // The bounds of a maximized window must not replace the normal ones. Nothing in this method
    // calls `mirror()`, since Chromium already has what is recorded here.
    if (state !== 'normal') return;
    this.normal = { x: left, y: top, width, height };
    if (before.width !== width || before.height !== height) this.tell('resize', 'resized');
    if (before.x !== left || before.y !== top) this.tell('move', 'moved');
  }

  /** Chromium asks before it closes the window, and the answer is whether it may. */
  private mayClose(): boolean {
    // Once closing or destroyed, the window isn't asked a second time, so `close` isn't emitted
    // again.
    if (this.state !== 'open') return true;
    const event = new Cancelable();
    // Listeners run synchronously, so the answer is complete on the next line; a later
    // `preventDefault` has no effect on it.
    this.emit('close', event);
    if (event.defaultPrevented) app.closeRefused();
    else this.state = 'closing';
    return !event.defaultPrevented;
  }
}

function partitionOf({ session: own, partition }: WebPreferences): Session {
  return own ?? (partition ? session.fromPartition(partition) : session.defaultSession);
}

/** The work area that holds most of the rectangle. */
function areaOf({ x, y, width, height }: Rectangle): Rectangle {
  // For a window 800 by 600 at x = 1700 across two displays 1920 wide, 220 by 600 lies on the
  // first and 580 by 600 on the second, which wins. Without the zeros, two negative sides would
  // multiply to a positive overlap.
  const overlap = (a: Rectangle) =>
    Math.max(0, Math.min(x + width, a.x + a.width) - Math.max(x, a.x)) *
    Math.max(0, Math.min(y + height, a.y + a.height) - Math.max(y, a.y));
  // On a tie the earlier area stays, so a window outside all of them belongs to the first.
  return workAreas().reduce((best, area) => (overlap(area) > overlap(best) ? area : best));
}

// A destroyed window is still in the set while `closed` is being told, hence the filter.
app.attach({ start: startScreen, open: () => [...windows].filter((w) => !w.isDestroyed()), end: endScreen });
