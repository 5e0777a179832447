// The main window: its place and look, and the rules that keep its page inside the program.
import { pathToFileURL } from 'node:url';
import { app, BrowserWindow, nativeTheme, screen } from 'electron';
import { dataFile, readJson, writeAtomic } from '../base/files.ts';
import { fatal, messageOf, trace } from '../base/log.ts';
import { APP_NAME, appIcon, shipped } from '../base/platform.ts';
import { push } from '../bridge/serve.ts';
import { hardQuit, quitAll } from '../program/quit.ts';
import { holdMainWindow, mainWindow } from './mainwindow.ts';
import { keepInside } from './outside.ts';
import { takeShot } from './shot.ts';
import { bgWork, trayShow, windowShown } from './tray.ts';
import { DEF_H, DEF_W, fit as fitted, type Placement, toSave, unfitted } from './winbounds.ts';

const BACKGROUND = '#0b0b0d';
const SYMBOLS = '#e8e8ed';
const PLACE_FILE = 'window.json';
/** Moving and resizing come in many small steps; the last one counts. */
const SAVE_AFTER_MS = 800;

const page = () => shipped('renderer', 'index.html');

const webPreferences = () => ({
  preload: shipped('preload.cjs'),
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
});

/** Music and timers go on at their pace while the window is minimised or in the tray. The window's own preference for that
 * would keep the page from knowing that nobody sees it. */
export function keepAwake() {
  app.commandLine.appendSwitch('disable-renderer-backgrounding');
  app.commandLine.appendSwitch('disable-background-timer-throttling');
}

let saving: ReturnType<typeof setTimeout> | undefined;

/** Opens the main window, or a plainer one when that fails. Without any window the program ends. */
export function openMainWindow() {
  try {
    createWindow();
  } catch (error) {
    fatal(error);
    try {
      fallbackWindow();
    } catch (second) {
      fatal(second);
      quitAll();
    }
  }
}

export function createWindow() {
  if (hardQuit) return;
  nativeTheme.themeSource = 'dark';
  const { max, ...place } = winFit();
  const window = new BrowserWindow({
    ...place,
    icon: appIcon(),
    title: APP_NAME,
    backgroundColor: BACKGROUND,
    show: true,
    titleBarStyle: 'hidden',
    titleBarOverlay: { color: BACKGROUND, symbolColor: SYMBOLS, height: 48 },
    trafficLightPosition: { x: 18, y: 18 },
    webPreferences: webPreferences(),
  });
  holdMainWindow(window);
  trace(`window created ${place.width}x${place.height}${max ? ' max' : ''}`);
  if (max) window.maximize();

  for (const event of ['resize', 'move', 'maximize', 'unmaximize'] as const) {
    window.on(event as 'resize', () => winSave(false));
  }
  window.on('close', (event) => {
    winSave(true);
    if (hardQuit || !bgWork()) return;
    event.preventDefault();
    window.hide();
    trayShow();
  });
  // A minimised window that was hidden comes back without being shown anew.
  window.on('show', windowShown);
  window.on('restore', windowShown);
  window.on('minimize', () => push('onWinHidden'));
  window.on('hide', () => push('onWinHidden'));
  window.on('closed', closed);
  window.webContents.on('did-finish-load', () => trace('page loaded'));
  window.webContents.on('render-process-gone', (_event, details) => trace(`renderer gone ${JSON.stringify(details)}`));
  takeShot(window);
  showPage(window);
}

function fallbackWindow() {
  if (hardQuit) return;
  const window = new BrowserWindow({
    width: DEF_W,
    height: DEF_H,
    backgroundColor: BACKGROUND,
    webPreferences: webPreferences(),
  });
  holdMainWindow(window);
  window.on('closed', closed);
  showPage(window);
}

function closed() {
  holdMainWindow(undefined);
  quitAll();
}

/** Loads the player page and keeps the window on it. */
function showPage(window: BrowserWindow) {
  const own = pathToFileURL(page()).href;
  keepInside(window, (url) => url.replace(/[?#].*$/s, '') === own);
  window.loadFile(page()).catch((error) => {
    if (!hardQuit) fatal(error);
  });
}

function winFit(): Placement {
  const { TVR_SHOT_W, TVR_SHOT_H, TVR_WIN_FRESH } = process.env;
  if (TVR_SHOT_W) return unfitted(Number(TVR_SHOT_W), Number(TVR_SHOT_H) || DEF_H);
  try {
    const areas = screen.getAllDisplays().map((display) => display.workArea);
    const saved = TVR_WIN_FRESH ? undefined : readJson(dataFile(PLACE_FILE));
    return fitted(saved, areas, screen.getPrimaryDisplay().workArea);
  } catch (error) {
    trace(`winFit ${messageOf(error)}`);
    return unfitted();
  }
}

function winSave(now: boolean) {
  clearTimeout(saving);
  if (now) savePlace();
  else saving = setTimeout(savePlace, SAVE_AFTER_MS);
}

function savePlace() {
  const window = mainWindow();
  // The bounds of a minimised or full-screen window are not where the listener wants it next time.
  if (!window || window.isMinimized() || window.isFullScreen()) return;
  try {
    writeAtomic(dataFile(PLACE_FILE), JSON.stringify(toSave(window.getNormalBounds(), window.isMaximized())));
  } catch {
    // The last good place stays.
  }
}
