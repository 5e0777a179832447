// Takes a picture of the main window and quits: a facility for developers, switched on by TVR_SHOT.
import { readFileSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserWindow } from 'electron';
import { messageOf } from '../base/log.ts';
import { quitAll } from '../program/quit.ts';

const SETTLE_MS = 2500;

/**
 * The path that the PNG is written to; when unset or empty, `takeShot` does nothing.
 */
export const SHOT = process.env.TVR_SHOT;

export function takeShot(window: BrowserWindow) {
  if (!SHOT) return;
  // Heard once, so a later reload takes no second picture.
  window.webContents.once('did-finish-load', async () => {
    await wait(SETTLE_MS);
    if (process.env.TVR_SHOT_JS) {
      try {
        // The script comes from a file and runs in the page. If it fails, the error is logged and
        // the picture is taken all the same.
        await window.webContents.executeJavaScript(readFileSync(process.env.TVR_SHOT_JS, 'utf8'));
      } catch (error) {
        console.error(messageOf(error));
      }
      await wait(SETTLE_MS);
    }
    if (process.env.TVR_SHOT_TITLE) console.log('TITLE', window.webContents.getTitle());
    // The write is synchronous, so the file is complete before the program quits.
    writeFileSync(SHOT, (await window.webContents.capturePage()).toPNG());
    quitAll();
  });
}
