// The desktop player's main process: the order in which it starts. How it ends is in `quit.ts`.
import { release } from 'node:os';
import { app } from 'electron';
import { chooseDataDir } from './files.ts';
import { guardFrames } from './frames.ts';
import { fatal, trace } from './log.ts';
import './lyrics.ts';
import { bringForward, mainWindow } from './mainwindow.ts';
import { allowMediaCors, localFiles, registerScheme } from './media.ts';
import { AUMID, isMac, isWindows, platform } from './platform.ts';
import './program.ts';
import { watchQuits } from './quit.ts';
import { shortcutsWanted, writeShortcuts } from './shortcuts.ts';
import { SHOT } from './shot.ts';
import { loadStored, startSnapTimer } from './snapshot.ts';
import { macMenu, trayInit } from './tray.ts';
import { createWindow, openMainWindow } from './window.ts';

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
