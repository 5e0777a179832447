// Logins and keys on the disk. They are kept only where the system can encrypt them; elsewhere, and when the disk is full,
// they last for the run.
import { readFileSync, rmSync } from 'node:fs';
import { safeStorage } from 'electron';
import { dataFile, writeAtomic } from './files.ts';

export const canKeepSecrets = () => safeStorage.isEncryptionAvailable();

/** The stored text, or an empty one when nobody can read it. */
export function readSecret(name: string): string {
  try {
    return canKeepSecrets() ? safeStorage.decryptString(readFileSync(dataFile(name))) : '';
  } catch {
    return '';
  }
}

/** An empty text deletes the file. */
export function keepSecret(name: string, text: string) {
  try {
    if (!text) rmSync(dataFile(name), { force: true });
    else if (canKeepSecrets()) writeAtomic(dataFile(name), safeStorage.encryptString(text));
  } catch {
    // What is in memory counts.
  }
}
