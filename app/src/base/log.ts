// The two log files: `start.log` for steps and events, `error.log` for errors that nobody caught.
import { app, dialog } from 'electron';
import { append } from './files.ts';
import { APP_NAME } from './platform.ts';

export function trace(message: string) {
  write('start.log', message);
}

/** Logs an error and shows it. The program goes on. */
export function fatal(error: unknown) {
  const message = error instanceof Error && error.stack ? error.stack : String(error);
  write('error.log', message);
  try {
    dialog.showErrorBox(APP_NAME, message.slice(0, 1500));
  } catch {
    // There may be no screen to show it on.
  }
}

/** Says why the program can't start, and ends it. */
export function giveUp(error: unknown) {
  dialog.showErrorBox(APP_NAME, `Can't start: ${messageOf(error)}`);
  app.exit(1);
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

function write(file: string, message: string) {
  try {
    append(file, `${new Date().toISOString()} ${message}\n`);
  } catch {
    // A log that can't be written must not stop the program.
  }
}
