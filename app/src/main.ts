// The desktop player's main process: the order in which it starts. How it ends is in `quit.ts`.
import { release } from 'node:os';
import { app, Menu } from 'electron';
import { openDataDir } from './base/files.ts';
import { fatal, giveUp, trace } from './base/log.ts';
import { guardFrames } from './window/frames.ts';
import './play/lyrics.ts';
import './account/signin.ts';
import './account/channels.ts';
import './playlists/playlists.ts';
import { AUMID, isMac, isWindows, platform } from './base/platform.ts';
import { allowMediaCors, localFiles, registerScheme } from './play/media.ts';
import { bringForward, mainWindow } from './window/mainwindow.ts';
import './program/program.ts';
import './channel/admin.ts';
import './channel/page.ts';
import './channel/window.ts';
import './charts/charts.ts';
import './guestbook/handle.ts';
import './library/codes.ts';
import './update/update.ts';
import './sitemake/creating.ts';
import { loadStored, startSnapTimer } from './catalog/snapshot.ts';
import { watchQuits } from './program/quit.ts';
import { shortcutsWanted, writeShortcuts } from './program/shortcuts.ts';
import { limitPermissions } from './window/permissions.ts';
import { SHOT } from './window/shot.ts';
import { macMenu, trayInit } from './window/tray.ts';
import { createWindow, keepAwake, openMainWindow } from './window/window.ts';

/** The shortcuts are a side job of the installer, which waits for it. */
const SHORTCUTS_MS = 8000;

process.on('uncaughtException', fatal);
process.on('unhandledRejection', fatal);
try {
  load();
} catch (error) {
  giveUp(error);
}

/** Everything that has to happen before the shell is ready. */
function load() {
  registerScheme();
  openDataDir();
  limitPermissions();
  keepAwake();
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
    // On macOS a hidden window comes back by a click in the dock.
    app.on('activate', (_event, hasVisibleWindows) => hasVisibleWindows || bringForward());
    trace(`start ${app.getVersion()} ${platform.os} ${release()}`);
    watchQuits();
    app.whenReady().then(start);
  } else {
    app.quit();
  }
}

function start() {
  // The usual menu of the other systems has keys that close the window and load the page anew, in the middle of a song.
  if (isMac()) macMenu();
  else Menu.setApplicationMenu(null);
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
