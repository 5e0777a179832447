// What the page asks about the program itself: its settings with what belongs to them, folders, the browser, a restart.
import { mkdirSync, statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { app, dialog, shell } from 'electron';
import { asRecord } from '../base/files.ts';
import { APP_VER, BASE } from '../base/http.ts';
import { platform } from '../base/platform.ts';
import { handle, handleSync } from '../bridge/serve.ts';
import { POLL } from '../catalog/snapshot.ts';
import { mainWindow } from '../window/mainwindow.ts';
import { openInBrowser } from '../window/outside.ts';
import { workEnded } from '../window/tray.ts';
import type { SavedSettings, Settings } from './bridge.ts';
import { hardQuit, runQuitSteps } from './quit.ts';
import { LANGS, localCountry, SNAP_MIN, saveSettings, settings } from './settings.ts';

handleSync('settingsSync', () => ({
  ...saved(settings()),
  install: installStamp(),
  country: localCountry(),
  gamesTest: !!process.env.TVR_GAMES_TEST,
}));

handle('setSettings', (patch) => saved(saveSettings(asRecord(patch))));

handle('pickDir', async (start) => {
  const options = {
    properties: ['openDirectory' as const, 'createDirectory' as const],
    ...(typeof start === 'string' && { defaultPath: start }),
  };
  const window = mainWindow();
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options));
  return canceled ? null : (filePaths[0] ?? null);
});

// The file manager starts a file that it is given, so only directories are.
handle('openDir', async (dir) => {
  if (typeof dir !== 'string' || !isAbsolute(dir)) return false;
  try {
    mkdirSync(dir, { recursive: true });
  } catch {
    // It may be there all the same.
  }
  if (!statSync(dir, { throwIfNoEntry: false })?.isDirectory()) return false;
  return (await shell.openPath(dir)) === '';
});

// What is pending stays in its file for the next start. A running job would be lost, so its end comes first.
handle('relaunch', async () => {
  await workEnded();
  if (hardQuit) return;
  runQuitSteps();
  app.relaunch();
  app.exit(0);
});

handle('open', openInBrowser);

handle('info', () => ({
  version: APP_VER,
  base: BASE,
  locale: app.getLocale(),
  platform: platform.os,
  store: platform.store,
}));

function saved(record: Settings): SavedSettings {
  const { snap, send } = POLL();
  return { ...record, langs: LANGS, snapMin: SNAP_MIN, pollSnap: snap, pollSend: send };
}

/** Changes with every installation, also one of the same version. */
function installStamp(): string {
  try {
    return `${app.getVersion()}-${Math.trunc(statSync(app.getAppPath()).mtimeMs)}`;
  } catch {
    return app.getVersion();
  }
}
