// The per-user data folder. Every file in it belongs to the main process and is read and written here. It holds logins and
// what somebody listens to, so nobody else on the computer may read it.
import {
  accessSync,
  appendFileSync,
  constants,
  mkdirSync,
  readFileSync,
  renameSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { app } from 'electron';

const OWN_FILE = 0o600;
const OWN_FOLDER = 0o700;

/** `--user-data-dir=DIR` takes another folder, so that several players can run side by side. Fails when the program can't
 * write there. */
export function openDataDir() {
  const chosen = app.commandLine.getSwitchValue('user-data-dir');
  const folder = chosen ? resolve(chosen) : dataDir();
  mkdirSync(folder, { recursive: true, mode: OWN_FOLDER });
  accessSync(folder, constants.W_OK);
  if (chosen) app.setPath('userData', folder);
}

export const dataDir = () => app.getPath('userData');
export const dataFile = (name: string) => join(dataDir(), name);

/** What the file holds, or the fallback when it is missing, unreadable or no JSON. Its form is the caller's to check. */
export function readJson(file: string, fallback: unknown = null): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return fallback;
  }
}

/** The value when it is an object with fields, else an empty one. */
export function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}

/** Replaces the file in one step: after a crash or on a full disk the old content is still there, whole. */
export function writeAtomic(file: string, content: string | Uint8Array) {
  const fresh = `${file}.tmp`;
  mkdirSync(dirname(file), { recursive: true, mode: OWN_FOLDER });
  try {
    writeFileSync(fresh, content, { flush: true, mode: OWN_FILE });
    renameSync(fresh, file);
  } catch (error) {
    empty(fresh);
    throw error;
  }
}

/** The part that a full disk took would keep it full. */
function empty(file: string) {
  try {
    truncateSync(file);
  } catch {
    // Nothing of it was written.
  }
}

export function append(name: string, text: string) {
  appendFileSync(dataFile(name), text, { mode: OWN_FILE });
}
