// The tray icon, and the background work that keeps the program alive there after its window was closed. On macOS the
// application menu takes the icon's place.
import { app, Menu, type MenuItemConstructorOptions, Notification, nativeImage, Tray } from 'electron';
import { APP_VER } from '../base/http.ts';
import { trace } from '../base/log.ts';
import { APP_NAME, appIcon, isWindows, shipped } from '../base/platform.ts';
import { handle, push } from '../bridge/serve.ts';
import { atQuit, quitAll } from '../program/quit.ts';
import { onSettings, saveSettings, settings } from '../program/settings.ts';
import type { WorkKind } from '../update/bridge.ts';
import { bringForward, mainWindow } from './mainwindow.ts';
import { menuLabels, tt } from './traytexts.ts';

/** How long the notification stands before the program goes, unless the listener opens the window meanwhile. */
const GOODBYE_MS = 1500;

let tray: Tray | undefined;
/** The window was closed during background work and waits, hidden, for its end. */
let closedHidden = false;
/** Songs done or failed, and songs in all, of the running album upload. */
let pubProg = { d: 0, t: 0 };

const jobs: { kind: WorkKind; busy: () => boolean }[] = [];
const waiting = new Set<() => void>();

/** Registers work that closing the window must not interrupt. When it ends, it calls `workDone`. */
export function holdsWindow(kind: WorkKind, busy: () => boolean) {
  jobs.push({ kind, busy });
}

/** The kind of work that runs, an album upload before all others. */
export function bgWork(): WorkKind | '' {
  const running = jobs.filter((job) => job.busy()).map((job) => job.kind);
  return running.includes('publish') ? 'publish' : (running[0] ?? '');
}

/** The album upload got on. */
export function publishProgress(done: number, total: number) {
  pubProg = { d: done, t: total };
  tray?.setToolTip(trayLabel());
}

/** A piece of background work has ended, well or not. Its own busy state is looked at one turn later. */
export function workDone() {
  setImmediate(() => {
    trayMenu();
    tray?.setToolTip(trayLabel());
    if (bgWork()) return;
    const window = mainWindow();
    if (closedHidden && window && !window.isVisible()) {
      notify(tt('done'));
      setTimeout(() => closedHidden && quitAll(), GOODBYE_MS);
      return;
    }
    for (const go of waiting) go();
    waiting.clear();
  });
}

/** Waits until no background work runs. It never comes to that when the program quits with the work's end. */
export async function workEnded() {
  if (bgWork()) await new Promise<void>((go) => waiting.add(go));
}

export function trayInit(): boolean {
  if (tray) return true;
  try {
    tray = new Tray(trayIcon());
  } catch (error) {
    trace(`tray ${error}`);
    return false;
  }
  tray.on('click', bringForward);
  tray.on('double-click', bringForward);
  trayMenu();
  tray.setToolTip(trayLabel());
  return true;
}

/** The window was closed during background work and has hidden itself. */
export function trayShow() {
  // With no icon to bring it back by, a hidden window would be lost.
  if (!trayInit()) return quitAll();
  closedHidden = true;
  balloon(tt('tip'));
  trayMenu();
  tray?.setToolTip(trayLabel());
}

/** The window is there again, whoever brought it back. */
export function windowShown() {
  closedHidden = false;
}

function trayMenu() {
  tray?.setContextMenu(
    Menu.buildFromTemplate([
      { label: tt('open'), click: bringForward },
      { type: 'separator' },
      { label: tt('play'), click: () => push('onTray', 'toggle') },
      { label: tt('next'), click: () => push('onTray', 'next') },
      { type: 'separator' },
      { label: tt(bgWork() ? 'quitWork' : 'quit'), click: quitAll },
    ]),
  );
}

function trayLabel(): string {
  const work = bgWork();
  return work ? tt(work, pubProg) : APP_NAME;
}

function trayIcon() {
  // Windows picks the size for the display's scale from the icon itself.
  if (isWindows()) return appIcon();
  return nativeImage.createFromPath(shipped('tray.png')).resize({ width: 16, height: 16, quality: 'best' });
}

function balloon(content: string) {
  if (!isWindows()) return;
  try {
    tray?.displayBalloon({ title: APP_NAME, content, iconType: 'info' });
  } catch {
    // The window has hidden all the same.
  }
}

function notify(body: string) {
  try {
    if (Notification.isSupported()) new Notification({ title: APP_NAME, body, silent: true }).show();
  } catch {
    // The program closes all the same.
  }
}

handle('toTray', () => {
  const window = mainWindow();
  if (!window || !trayInit()) return false;
  window.hide();
  if (!settings().seen.trayTip) {
    balloon(tt('trayTip'));
    try {
      saveSettings({ seen: { trayTip: Date.now() } });
    } catch {
      // On a full disk the tip comes again after the next start.
    }
  }
  return true;
});

onSettings((patch) => {
  if ('lang' in patch) trayMenu();
});

atQuit(() => {
  tray?.destroy();
  tray = undefined;
});

// ---- macOS

export function macMenu() {
  try {
    app.setAboutPanelOptions({ applicationName: APP_NAME, applicationVersion: APP_VER });
  } catch {
    // The panel then shows what the package says.
  }
  Menu.setApplicationMenu(Menu.buildFromTemplate(macTemplate(settings().lang)));
}

export function macTemplate(lang: string): MenuItemConstructorOptions[] {
  const label = menuLabels(lang, APP_NAME);
  const line: MenuItemConstructorOptions = { type: 'separator' };
  return [
    {
      label: APP_NAME,
      submenu: [
        { role: 'about', label: label.about },
        line,
        { role: 'hide', label: label.hide },
        { role: 'hideOthers', label: label.hideOthers },
        { role: 'unhide', label: label.showAll },
        line,
        { label: tt('quit'), accelerator: 'Command+Q', click: quitAll },
      ],
    },
    {
      label: label.edit,
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        line,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    { label: label.window, submenu: [{ role: 'minimize' }, { role: 'zoom' }, line, { role: 'front' }] },
  ];
}
