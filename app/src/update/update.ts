// The program's own update. The catalog names the newest installer; the listener says when. On macOS the browser
// downloads it, and a program from the Microsoft Store is updated by the Store.
import { spawn } from 'node:child_process';
import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { APP_VER } from '../base/http.ts';
import { messageOf, trace } from '../base/log.ts';
import { isMac, platform } from '../base/platform.ts';
import { handle, push } from '../bridge/serve.ts';
import { snapCache } from '../catalog/snapshot.ts';
import { quitAll } from '../program/quit.ts';
import { openInBrowser } from '../window/outside.ts';
import { bgWork } from '../window/tray.ts';
import type { LatestVersion, UpdateStart } from './bridge.ts';
import { type Download, downloadTo, sha256File } from './download.ts';
import { latestOf, verCmp } from './version.ts';

/** The installer comes up while the program sends what is pending and goes. */
const QUIT_AFTER_MS = 900;
/** The languages that the installer speaks. */
const INSTALLER_LANGS = ['en', 'ko', 'ja'];
/** For trying it out: nothing is started, and the installer may come from this computer. */
const isTest = !!process.env.TVR_UPD_TEST;

/** From the beginning of a download until it has failed or the program has quit. */
let busy = false;
let isCancelled = false;
let download: Download | undefined;

function latestApp(): LatestVersion | null {
  if (platform.store) return null;
  return latestOf(snapCache?.app, { isMac: isMac(), isIntel: process.arch === 'x64', isTest });
}

handle('update.info', () => {
  const latest = latestApp();
  const work = bgWork();
  return {
    cur: APP_VER,
    latest,
    newer: !!latest && verCmp(latest.v, APP_VER) > 0,
    busy: busy || !!work,
    work,
    store: platform.store,
    mac: isMac(),
  };
});

handle('update.cancel', () => {
  isCancelled = true;
  download?.cancel();
  return true;
});

handle('update.start', async (options): Promise<UpdateStart> => {
  if (platform.store) return { ok: false, err: 'store' };
  const latest = latestApp();
  if (!latest) return { ok: false, err: 'none' };
  if (bgWork()) return { ok: false, err: 'busy' };
  if (busy) return { ok: false, err: 'running' };
  if (isMac()) {
    trace(`update(mac) open ${latest.url}`);
    openInBrowser(latest.url);
    return { ok: true, opened: true };
  }

  busy = true;
  isCancelled = false;
  try {
    const file = await installerOf(latest);
    const lang = INSTALLER_LANGS.includes(options?.lang ?? '') ? options.lang : 'en';
    const args = ['/UPDATE', `/SHORTCUTS=${options?.shortcuts === false ? 0 : 1}`, `/LANG=${lang}`];
    // Work that was begun during the download would be lost.
    if (bgWork()) {
      busy = false;
      return { ok: false, err: 'busy' };
    }
    push('update.onProgress', { phase: 'run' });
    trace(`update ${APP_VER} -> ${latest.v}`);
    if (isTest) {
      busy = false;
      return { ok: true, test: true, file, args };
    }
    await run(file, args);
    setTimeout(quitAll, QUIT_AFTER_MS);
    return { ok: true };
  } catch (error) {
    busy = false;
    const message = messageOf(error);
    trace(`update fail ${message}`);
    return { ok: false, err: message === 'cancel' ? 'cancel' : 'down' };
  }
});

/** The installer's file, checked. One that is there from an earlier try isn't downloaded again. */
async function installerOf({ v, url, size, sha256 }: LatestVersion): Promise<string> {
  const folder = join(app.getPath('temp'), 'Tavrin-update');
  const file = join(folder, `Tavrin-Setup-${v}.exe`);
  mkdirSync(folder, { recursive: true });
  const isThere = (await sha256File(file)) === sha256;
  if (isCancelled) throw new Error('cancel');
  if (isThere) return file;
  download = downloadTo(url, `${file}.part`, size, (got, total) => {
    push('update.onProgress', { phase: 'down', got, total });
  });
  const got = await download.done.finally(() => {
    download = undefined;
  });
  if (size > 0 && got.size !== size) throw new Error('size');
  if (got.sha256 !== sha256) throw new Error('sha256');
  renameSync(`${file}.part`, file);
  return file;
}

/** Starts the installer apart from this program. Fails when the system refuses to. */
function run(file: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const installer = spawn(file, args, { detached: true, stdio: 'ignore' });
    installer.on('error', reject);
    installer.on('spawn', () => {
      installer.unref();
      resolve();
    });
  });
}
