// The main window while there is one, for everybody who talks to its page, hangs a dialog on it or brings it forward.
import type { BrowserWindow, IpcMainEvent, IpcMainInvokeEvent } from 'electron';

let held: BrowserWindow | undefined;

export const mainWindow = () => (held?.isDestroyed() ? undefined : held);

export function holdMainWindow(window: BrowserWindow | undefined) {
  held = window;
}

/** Whether the player page itself asks: no other window, and no frame in it. */
export function fromPage({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): boolean {
  return sender === mainWindow()?.webContents && senderFrame?.parent === null;
}

export function bringForward() {
  const window = mainWindow();
  if (!window) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
