// Encrypts texts for the disk. The key lies with the user, outside the program's data folder, so that a copied data
// folder gives nothing away. Only for trying the program out: a keychain guards its keys better than a file.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { settings } from './computer.ts';

const VERSION = Buffer.from('v1');
const NONCE = 12;
const TAG = 16;

let known: Buffer | undefined;

function key(): Buffer {
  if (known) return known;
  const folder = join(process.env.XDG_STATE_HOME || join(homedir(), '.local/state'), 'tavrin-player-shell');
  const file = join(folder, 'key');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    writeFileSync(file, randomBytes(32), { flag: 'wx', mode: 0o600 });
  } catch {
    // It is there already.
  }
  known = readFileSync(file);
  return known;
}

function check() {
  if (!safeStorage.isEncryptionAvailable()) throw new Error('Encryption is not available.');
}

export const safeStorage = {
  isEncryptionAvailable: () => settings.encryption !== false,
  encryptString(text: string): Buffer {
    check();
    const nonce = randomBytes(NONCE);
    const cipher = createCipheriv('aes-256-gcm', key(), nonce);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([VERSION, nonce, cipher.getAuthTag(), body]);
  },
  decryptString(bytes: Buffer): string {
    check();
    const nonce = bytes.subarray(VERSION.length, VERSION.length + NONCE);
    const tag = bytes.subarray(VERSION.length + NONCE, VERSION.length + NONCE + TAG);
    if (!bytes.subarray(0, VERSION.length).equals(VERSION) || tag.length < TAG) {
      throw new Error('Error while decrypting the ciphertext provided to safeStorage.decryptString.');
    }
    const cipher = createDecipheriv('aes-256-gcm', key(), nonce);
    cipher.setAuthTag(tag);
    return cipher.update(bytes.subarray(VERSION.length + NONCE + TAG), undefined, 'utf8') + cipher.final('utf8');
  },
};
