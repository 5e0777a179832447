// The computer that the program believes to run on. Alone it is this one; a program that starts the shell as its child
// may choose otherwise, and reads what the shell wrote down. This module runs before all others of the main process.

import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { execPath } from 'node:process';
import { doubles } from '../local/doubles.ts';
import type { Folders, ShellRecord, ShellSettings } from './settings.ts';

/** Only a parent that holds the child-process channel may choose; an inherited variable alone counts for nothing. */
export const settings: ShellSettings = process.send && process.env.TVR_SHELL ? JSON.parse(process.env.TVR_SHELL) : {};
/** The system that the windows really run on. */
export const realPlatform = process.platform;

if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform });
if (settings.store) Object.defineProperty(process, 'windowsStore', { value: true });

export const records: ShellRecord[] = [];
/** The parent hears of each entry at once, so that it still knows them when this program has ended. */
export function record(entry: ShellRecord) {
  records.push(entry);
  if (process.connected) process.send?.({ event: 'record', entry }, undefined, undefined, () => {});
}

/** The value of a `--name=value` argument. */
export function argument(name: string): string | undefined {
  const start = `--${name}=`;
  return process.argv.find((arg) => arg.startsWith(start))?.slice(start.length);
}

const lead = settings.doubles && doubles(settings.doubles).lead;

/** Where a request really goes: to the same address, to a double of it, or nowhere. */
export function routeOf(address: string): string | undefined {
  const url = new URL(address);
  return lead && /^https?:$/.test(url.protocol) && url.hostname !== '127.0.0.1' ? lead(url) : address;
}

const dataDir = argument('user-data-dir');

export const folders: Folders = { ...(settings.folders === 'system' || !process.send ? realFolders() : ownFolders()) };

export const locale =
  settings.locale ?? (process.env.LC_ALL || process.env.LANG || 'en-US').split('.')[0]!.replace('_', '-');
export const languageTag = /^[a-z]{2,3}(-|$)/i.test(locale) ? locale : 'en-US';
export const country = settings.country ?? /-([A-Z]{2})(-|$)/.exec(languageTag)?.[1] ?? '';

/** A home of the run's own, so that a test neither finds nor touches the real user's files. */
function ownFolders(): Folders {
  const home = join(dataDir ?? tmpdir(), 'home');
  const chosen = typeof settings.folders === 'object' ? settings.folders : {};
  return { ...below(chosen.home ?? home), ...chosen };
}

function realFolders(): Folders {
  const home = homedir();
  const folders = below(home);
  if (realPlatform === 'win32') return { ...folders, appData: process.env.APPDATA ?? join(home, 'AppData/Roaming') };
  if (realPlatform === 'darwin') return { ...folders, appData: join(home, 'Library/Application Support') };
  const appData = process.env.XDG_CONFIG_HOME || join(home, '.config');
  // The desktop environment notes here what the folders are called in the user's language.
  let names = '';
  try {
    names = readFileSync(join(appData, 'user-dirs.dirs'), 'utf8');
  } catch {}
  const named = (key: string, usual: string) =>
    new RegExp(`^XDG_${key}_DIR="(.+)"`, 'm').exec(names)?.[1]?.replace('$HOME', home) ?? usual;
  return {
    ...folders,
    appData,
    desktop: named('DESKTOP', folders.desktop),
    documents: named('DOCUMENTS', folders.documents),
    downloads: named('DOWNLOAD', folders.downloads),
    music: named('MUSIC', folders.music),
    pictures: named('PICTURES', folders.pictures),
    videos: named('VIDEOS', folders.videos),
  };
}

function below(home: string): Folders {
  return {
    home,
    appData: join(home, '.config'),
    temp: tmpdir(),
    desktop: join(home, 'Desktop'),
    documents: join(home, 'Documents'),
    downloads: join(home, 'Downloads'),
    music: join(home, 'Music'),
    pictures: join(home, 'Pictures'),
    videos: join(home, 'Videos'),
    exe: execPath,
  };
}
