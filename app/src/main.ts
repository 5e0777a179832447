// The desktop player's main process: the order in which it starts. How it ends is in `quit.ts`.
import { release } from 'node:os';
import { app } from 'electron';
import { chooseDataDir } from './base/files.ts';
import { fatal, trace } from './base/log.ts';
import { guardFrames } from './window/frames.ts';
import './play/lyrics.ts';
import { AUMID, isMac, isWindows, platform } from './base/platform.ts';
import { allowMediaCors, localFiles, registerScheme } from './play/media.ts';
import { bringForward, mainWindow } from './window/mainwindow.ts';
import './program/program.ts';
import { loadStored, startSnapTimer } from './catalog/snapshot.ts';
import { watchQuits } from './program/quit.ts';
import { shortcutsWanted, writeShortcuts } from './program/shortcuts.ts';
import { SHOT } from './window/shot.ts';
import { macMenu, trayInit } from './window/tray.ts';
import { createWindow, openMainWindow } from './window/window.ts';

/** The shortcuts are a side job of the installer, which waits for it. */
const SHORTCUTS_MS = 8000;

process.on('uncaughtException', fatal);
process.on('unhandledRejection', fatal);
registerScheme();
chooseDataDir();
if (isWindows() && !platform.store) app.setAppUserModelId(AUMID);

const shortcuts = platform.store ? undefined : shortcutsWanted(process.argv);
if (shortcuts) {
  setTimeout(() => app.exit(0), SHORTCUTS_MS);
  app.whenReady().then(() => {
    writeShortcuts(shortcuts);
    app.exit(0);
  });
} else if (app.requestSingleInstanceLock()) {
  app.on('second-instance', secondStart);
  trace(`start ${app.getVersion()} ${platform.os} ${release()}`);
  watchQuits();
  app.whenReady().then(start);
} else {
  app.quit();
}

function start() {
  if (isMac()) macMenu();
  step('cors', allowMediaCors);
  step('frames', guardFrames);
  step('tvrfile', localFiles);
  startSnapTimer();
  if (!isMac() && !SHOT) trayInit();
  openMainWindow();
  // The page will ask for the catalog. While it comes up there is time to read it.
  setImmediate(loadStored);
}

/** A part of the start that the program can do without. */
function step(name: string, run: () => void) {
  try {
    run();
  } catch (error) {
    trace(`${name} ${error}`);
  }
}

function secondStart() {
  trace('second instance');
  try {
    if (mainWindow()) bringForward();
    else createWindow();
  } catch (error) {
    fatal(error);
  }
}
