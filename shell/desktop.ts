// What belongs to the user's desktop and can't be had here: tray, menus, notifications, dialogs, other programs. All of
// it is written down, and a test reads it, clicks it and answers it.
import { EventEmitter } from 'node:events';
import { record, settings } from './computer.ts';
import type { NativeImage } from './nativeimage.ts';
import type { DialogAnswer, Rectangle } from './settings.ts';
import { BrowserWindow, workAreas } from './window.ts';

/**
 * Stands in for the desktop by handing each request to record as plain data instead of showing
 * anything. Tray and Notification are event emitters, so that a click can be played to the
 * program's listeners. Dialogs take their results from a queue that has to be filled before they
 * are asked. The current application menu and tray icon are held in static fields, where they can
 * be found with their click functions, which the records leave out.
 */
export type MenuItemConstructorOptions = {
  id?: string;
  label?: string;
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio';
  role?: string;
  accelerator?: string;
  enabled?: boolean;
  visible?: boolean;
  checked?: boolean;
  click?: () => void;
  submenu?: MenuItemConstructorOptions[];
};

export class Menu {
  static applicationMenu: Menu | null = null;
  static buildFromTemplate = (template: MenuItemConstructorOptions[]) => new Menu(template);
  static setApplicationMenu(menu: Menu | null) {
    Menu.applicationMenu = menu;
    // Taking the menu away is recorded as an empty list.
    record({ kind: 'menu', items: menu ? plain(menu.items) : [] });
  }
  static getApplicationMenu = () => Menu.applicationMenu;
  constructor(readonly items: MenuItemConstructorOptions[] = []) {}
}

/** A menu as data: without the functions behind its items. */
function plain(items: MenuItemConstructorOptions[]): unknown[] {
  // Goes down through all submenus: a File item with a click and a submenu holding Quit becomes {
  // label: 'File', submenu: [{ label: 'Quit' }] }. Items without a submenu don't get an empty one.
  return items.map(({ click: _click, submenu, ...item }) => ({ ...item, ...(submenu && { submenu: plain(submenu) }) }));
}

type BalloonOptions = { title: string; content: string; iconType?: string; icon?: NativeImage | string };

export class Tray extends EventEmitter<{ click: []; 'double-click': []; 'right-click': [] }> {
  /**
   * The tray made last. A new one takes the place of an older one without destroying it.
   */
  static shown: Tray | undefined;
  /**
   * Changes of this menu leave no record; its current state has to be read here.
   */
  menu: Menu | null = null;
  private destroyed = false;

  constructor(_image: NativeImage | string) {
    super();
    // Only an explicit false refuses the tray. It throws before anything is set or recorded, so an
    // earlier icon stays the shown one.
    if (settings.tray === false) throw new Error('Failed to create the tray icon');
    Tray.shown = this;
    record({ kind: 'tray', event: 'made' });
  }
  setToolTip(text: string) {
    record({ kind: 'tooltip', text });
  }
  setContextMenu(menu: Menu | null) {
    this.menu = menu;
  }
  setImage(_image: NativeImage | string) {}
  displayBalloon({ title, content, iconType = 'custom' }: BalloonOptions) {
    record({ kind: 'balloon', title, content, iconType });
  }
  isDestroyed = () => this.destroyed;
  destroy() {
    // A second call does nothing, so each icon is recorded as removed at most once.
    if (this.destroyed) return;
    this.destroyed = true;
    // An older icon may be destroyed after a newer one has been made; the newer one must stay the
    // shown one.
    if (Tray.shown === this) Tray.shown = undefined;
    record({ kind: 'tray', event: 'removed' });
  }
}

type NotificationOptions = { title?: string; body?: string; silent?: boolean; icon?: string | NativeImage };

export class Notification extends EventEmitter<{ show: []; click: []; close: [] }> {
  /**
   * Without the setting, notifications count as supported.
   */
  static isSupported = () => settings.notifications !== false;
  constructor(private options: NotificationOptions = {}) {
    super();
  }
  show() {
    // The defaults give every record the same fields, whatever the program left out.
    const { title = '', body = '', silent = false } = this.options;
    record({ kind: 'notification', title, body, silent });
    // Sent before show returns, so a listener has to be attached beforehand.
    this.emit('show');
  }
  close() {
    this.emit('close');
  }
}

export type OpenDialogOptions = {
  title?: string;
  defaultPath?: string;
  buttonLabel?: string;
  filters?: { name: string; extensions: string[] }[];
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory' | 'showHiddenFiles')[];
};
export type SaveDialogOptions = Omit<OpenDialogOptions, 'properties'>;

/** Given by the test for dialogs to come. */
export const dialogAnswers: DialogAnswer[] = [];

/** Every dialog may name a window that it belongs to. */
function ask<O extends object>(type: 'open' | 'save', [first, second]: (BrowserWindow | O | undefined)[]) {
  // Tells the two ways of calling apart: with a window in front the options come second, otherwise
  // first.
  const parent = first instanceof BrowserWindow ? first.id : null;
  // A window without options is recorded with empty ones, never with the window itself in their
  // place. The copy keeps later changes to the caller's object out of the record.
  record({ kind: 'dialog', type, options: { ...(second ?? (parent === null ? first : {})) }, parent });
  // Each dialog uses up one answer, oldest first, whether it opens or saves. An answer queued for
  // a dialog that never comes goes to the next one.
  const answer = dialogAnswers.shift() ?? 'cancelled';
  // Callers get a list in any case: "a" becomes ["a"], a list stays as it is, and a cancelled
  // dialog gives an empty one.
  return answer === 'cancelled' ? [] : [answer].flat();
}

function showOpenDialog(window: BrowserWindow, options: OpenDialogOptions): Promise<OpenAnswer>;
function showOpenDialog(options: OpenDialogOptions): Promise<OpenAnswer>;
async function showOpenDialog(...asked: (BrowserWindow | OpenDialogOptions)[]): Promise<OpenAnswer> {
  const filePaths = ask('open', asked);
  return { canceled: filePaths.length === 0, filePaths };
}
type OpenAnswer = { canceled: boolean; filePaths: string[] };

function showSaveDialog(window: BrowserWindow, options: SaveDialogOptions): Promise<SaveAnswer>;
function showSaveDialog(options: SaveDialogOptions): Promise<SaveAnswer>;
async function showSaveDialog(...asked: (BrowserWindow | SaveDialogOptions)[]): Promise<SaveAnswer> {
  // Saving takes one path, so only the first of several answers counts.
  const [filePath = ''] = ask('save', asked);
  return { canceled: !filePath, filePath };
}
type SaveAnswer = { canceled: boolean; filePath: string };

export const dialog = {
  showErrorBox(title: string, content: string) {
    record({ kind: 'error-box', title, content });
    // process.send exists only when a parent started this process with a message channel. Without
    // one, the error goes to the error output so that a person sees it.
    if (!process.send) console.error(`${title}: ${content}`);
  },
  showOpenDialog,
  showSaveDialog,
};

type ShortcutDetails = {
  target: string;
  cwd?: string;
  args?: string;
  description?: string;
  icon?: string;
  iconIndex?: number;
  appUserModelId?: string;
};

function writeShortcutLink(path: string, operation: 'create' | 'update' | 'replace', options: ShortcutDetails): boolean;
function writeShortcutLink(path: string, options: ShortcutDetails): boolean;
function writeShortcutLink(path: string, operation: string | ShortcutDetails, options?: ShortcutDetails) {
  // The operation may be left out, and then the options stand in its place and "create" is
  // recorded.
  const named = typeof operation === 'string';
  record({
    kind: 'shortcut',
    path,
    operation: named ? operation : 'create',
    options: { ...(named ? options : operation) },
  });
  // Reports success in every case, since the link is only recorded.
  return true;
}

export const shell = {
  async openExternal(url: string) {
    record({ kind: 'open-external', url });
  },
  /** The answer names what went wrong; nothing did. */
  async openPath(path: string) {
    record({ kind: 'open-path', path });
    return '';
  },
  showItemInFolder(path: string) {
    record({ kind: 'show-item', path });
  },
  writeShortcutLink,
};

export type Display = { id: number; bounds: Rectangle; workArea: Rectangle; workAreaSize: object; scaleFactor: number };

/**
 * Worked out anew on each call, so the answer follows the current work areas. Ids count from 1 in
 * their order, and the bounds equal the work area, with no room set aside for a taskbar.
 */
const displays = (): Display[] =>
  workAreas().map((workArea, i) => ({
    id: i + 1,
    bounds: workArea,
    workArea,
    workAreaSize: { width: workArea.width, height: workArea.height },
    scaleFactor: 1,
  }));

/**
 * The first work area is the primary display, so there has to be at least one.
 */
export const screen = { getAllDisplays: displays, getPrimaryDisplay: () => displays()[0]! };

export const nativeTheme = {
  get themeSource() {
    return theme;
  },
  set themeSource(source: 'system' | 'light' | 'dark') {
    theme = source;
    record({ kind: 'app', name: 'themeSource', value: source });
  },
  shouldUseDarkColors: true,
};
/**
 * Declared after the object that uses it. That works because the getter and setter touch it only
 * when called; using themeSource before this line has run would throw.
 */
let theme: 'system' | 'light' | 'dark' = 'system';
