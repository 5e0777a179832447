// The player as the tests need it: with a piece of background work like an album upload, with one song in the local
// library, and with what the program asked of the system left in `records.json` at its end.
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { records } from '../../../shell/computer.ts';
import '../main.ts';
import { dataFile } from '../base/files.ts';
import { songsFrom } from '../play/media.ts';
import { atQuit } from '../program/quit.ts';
import { holdsWindow, publishProgress, workDone } from '../window/tray.ts';

/** A program that won't be told to end. It goes when its parent has gone, so that no test leaves it behind. */
const STUBBORN = `
  const parent = process.ppid;
  process.on('SIGTERM', () => {});
  setInterval(() => process.ppid === parent || process.exit(), 1000);
`;

let busy = false;
let encoder: ChildProcess | undefined;

songsFrom((_id, kind) => (kind === 'audio' ? dataFile('song.wav') : null));
holdsWindow('publish', () => busy);
atQuit(() => encoder?.kill('SIGKILL'));
process.on('exit', () => writeFileSync(dataFile('records.json'), JSON.stringify(records)));

// The signal begins the work, with a child process that never ends by itself, and the next one ends it.
process.on('SIGUSR2', () => {
  busy = !busy;
  if (busy) {
    encoder = spawn(process.execPath, ['-e', STUBBORN]);
    publishProgress(4, 12);
  }
  writeFileSync(dataFile('job.json'), JSON.stringify({ busy, encoder: encoder?.pid }));
  if (!busy) workDone();
});
