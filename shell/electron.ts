// Everything that the program imports from `electron`, where Electron's own binary is missing: Node runs the main
// process, the system's Chromium shows the windows.
import './computer.ts';
import './control.ts';

export { app } from './app.ts';
export {
  type Display,
  dialog,
  Menu,
  type MenuItemConstructorOptions,
  Notification,
  nativeTheme,
  type OpenDialogOptions,
  type SaveDialogOptions,
  screen,
  shell,
  Tray,
} from './desktop.ts';
export { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from './ipc.ts';
export { NativeImage, nativeImage } from './nativeimage.ts';
export { type ClientRequestOptions, net } from './net.ts';
export { safeStorage } from './secrets.ts';
export { protocol, Session, session } from './session.ts';
export type { Rectangle } from './settings.ts';
export { WebContents, type WebPreferences } from './webcontents.ts';
export { BrowserWindow, type BrowserWindowConstructorOptions } from './window.ts';

// The preload script runs in the page, which gives it these (see page.ts).
// biome-ignore lint/suspicious/noExplicitAny: as Electron has it
type Listener = (event: any, ...args: any[]) => void;
export declare const contextBridge: { exposeInMainWorld(name: string, api: unknown): void };
export declare const ipcRenderer: {
  // biome-ignore lint/suspicious/noExplicitAny: as Electron has it
  invoke(channel: string, ...args: unknown[]): Promise<any>;
  send(channel: string, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: as Electron has it
  sendSync(channel: string, ...args: unknown[]): any;
  on(channel: string, listener: Listener): typeof ipcRenderer;
  once(channel: string, listener: Listener): typeof ipcRenderer;
  removeListener(channel: string, listener: Listener): typeof ipcRenderer;
  removeAllListeners(channel: string): typeof ipcRenderer;
};
export declare const webUtils: { getPathForFile(file: File): string };
