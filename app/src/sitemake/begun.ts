// What a creation or an update notes before it changes an account, and takes back at its end. Where the program ended in
// the middle, the next try finds here what had been begun.
import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';

const FILE = 'cf/begun.json';

export type Begun = {
  /** When a creation began. */
  made?: number;
  /** The versions that were live before an update, and the version that it was to bring. */
  before?: { versions: LiveVersion[]; to: string };
};
export type LiveVersion = { version_id: string; percentage: number };

export function begun(account: string, script: string): Begun {
  return asRecord(asRecord(readJson(dataFile(FILE)))[`${account}/${script}`]) as Begun;
}

/** Notes the job, or without one takes the note back. */
export function noteBegun(account: string, script: string, job?: Begun) {
  const { [`${account}/${script}`]: _, ...others } = asRecord(readJson(dataFile(FILE)));
  const all = job ? { ...others, [`${account}/${script}`]: job } : others;
  try {
    writeAtomic(dataFile(FILE), JSON.stringify(all));
  } catch {
    // The job itself needs no room on this disk.
  }
}
