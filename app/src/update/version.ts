// Which version of the program is the newest, by what the catalog says of it.
import { asRecord } from '../base/files.ts';
import { isLoopback } from '../base/http.ts';
import type { LatestVersion } from './bridge.ts';

const NOTES_MAX = 600;

export type Computer = { isMac: boolean; isIntel: boolean; isTest: boolean };

/** Above 0 when `a` is newer than `b`. What stands behind the point is a fraction: 1.2 is 1.20 and newer than 1.13. */
export function verCmp(a: string, b: string): number {
  const [wholeA, partA] = numbersOf(a);
  const [wholeB, partB] = numbersOf(b);
  const length = Math.max(partA.length, partB.length);
  return wholeA - wholeB || Number(partA.padEnd(length, '0')) - Number(partB.padEnd(length, '0'));
}

function numbersOf(version: string): [whole: number, part: string] {
  const [, whole = '0', part = '0'] = /^(\d+)(?:\.(\d+))?/.exec(version) ?? [];
  return [Number(whole), part];
}

/** The newest installer for this computer, from the catalog's `app` section. */
export function latestOf(app: unknown, { isMac, isIntel, isTest }: Computer): LatestVersion | null {
  const record = asRecord(asRecord(app)[isMac ? 'mac' : 'win']);
  const { v, size, notes, at } = record;
  const url = (isMac && isIntel && record.url_x64) || record.url;
  const sha256 = /^[0-9a-f]{64}$/i.test(String(record.sha256)) ? String(record.sha256).toLowerCase() : '';
  if (typeof v !== 'string' || !/^\d+\.\d+$/.test(v) || !isInstaller(url, isMac, isTest)) return null;
  // An installer that can't be checked is never run.
  if (!isMac && !sha256) return null;
  return {
    v,
    url,
    size: Number(size) || 0,
    sha256,
    notes: typeof notes === 'string' ? notes.slice(0, NOTES_MAX) : '',
    at: typeof at === 'string' || typeof at === 'number' ? at : null,
  };
}

function isInstaller(url: unknown, isMac: boolean, isTest: boolean): url is string {
  if (typeof url !== 'string' || url.length >= 500 || /[\s"'<>]/.test(url)) return false;
  const ending = isMac ? /\.(zip|dmg)$/i : /\.exe$/i;
  return ending.test(url) && (url.startsWith('https://') || (isTest && isLoopback(url)));
}
