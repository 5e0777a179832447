// Every way in which the program ends. Whatever the service, a window or a child process does, it is gone 8 seconds
// after a quit began.
import { app, BrowserWindow, session } from 'electron';
import { trace } from '../base/log.ts';
import { flushBox, hasUnsent } from '../play/outbox.ts';
import { mainWindow } from '../window/mainwindow.ts';

const FORCED_EXIT_MS = 8000;

/** A quit is under way: closing the main window closes it, and no window is made any more. */
export let hardQuit = false;
/** The last send has begun; the next quit goes through. */
let quitting = false;

const steps = new Set<() => void>();

/** Something that has to be gone before the program is: an icon, a child process. Runs once, and must not wait. */
export function atQuit(step: () => void) {
  steps.add(step);
}

/** Ends child processes and the like without quitting. */
export function runQuitSteps() {
  for (const step of steps) {
    try {
      step();
    } catch {
      // One that fails must not keep the others from going.
    }
  }
}

export function quitAll() {
  if (hardQuit) return;
  trace('quit');
  begin();
  for (const window of BrowserWindow.getAllWindows()) if (window !== mainWindow()) window.destroy();
  app.quit();
}

/** The window goes at once; what is pending is sent behind it. Covers the quits that don't come through `quitAll` as well:
 * the dock, or the user logging off. */
export function watchQuits() {
  app.on('window-all-closed', quitAll);
  app.on('before-quit', (event) => {
    if (!hardQuit) begin();
    if (quitting || !hasUnsent()) return;
    event.preventDefault();
    quitting = true;
    mainWindow()?.close();
    flushBox().then(() => app.quit());
  });
}

function begin() {
  hardQuit = true;
  setTimeout(() => app.exit(0), FORCED_EXIT_MS);
  // What the page has stored within the last seconds is not on the disk yet.
  session.defaultSession.flushStorageData();
  runQuitSteps();
}
