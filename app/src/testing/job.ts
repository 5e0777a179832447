// The player as the tests need it: with a piece of background work that the page begins and ends as it would an album
// upload, with one song in the local library, and with what the program asked of the system left in `records.json` at its end.
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { records } from '../../../shell/computer.ts';
import '../main.ts';
import { handle } from '../bridge/serve.ts';
import { dataFile } from '../files.ts';
import { songsFrom } from '../media.ts';
import { atQuit } from '../quit.ts';
import { holdsWindow, publishProgress, workDone } from '../tray.ts';

let busy = false;
let encoder: ChildProcess | undefined;

songsFrom((_id, kind) => (kind === 'audio' ? dataFile('song.wav') : null));
holdsWindow('publish', () => busy);
atQuit(() => encoder?.kill('SIGKILL'));
process.on('exit', () => writeFileSync(dataFile('records.json'), JSON.stringify(records)));

/** `publish("begin")` starts the work and a child process that never ends by itself, `publish("end")` ends it. */
handle('publish', (step) => {
  busy = step === 'begin';
  if (busy) {
    encoder = spawn(process.execPath, ['-e', 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)']);
    publishProgress(4, 12);
  } else {
    workDone();
  }
  return { ok: true as const, done: 4, failed: 0, errors: [String(encoder?.pid)] };
});
