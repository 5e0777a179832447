// Puts the `tvr` object into the player page, member by member from the table.
import { contextBridge, ipcRenderer } from 'electron';
import { type Bridge, TABLE } from './table.ts';

type Member = { kind: string; tidy?: (...args: unknown[]) => unknown[] };

const tvr = members(TABLE, '') as Bridge;
tvr.platform = process.platform;
// The page gets a copy, so `platform` has to be set before this.
contextBridge.exposeInMainWorld('tvr', tvr);

/**
 * Walks nested groups and joins their keys with dots: `me` inside `account` becomes the channel
 * `account.me`. An entry is told from a group by its `kind`, so no group may have a member of that
 * name.
 */
function members(group: object, prefix: string): object {
  return Object.fromEntries(
    Object.entries(group).map(([key, entry]) => [
      key,
      'kind' in entry ? member(prefix + key, entry) : members(entry, `${prefix}${key}.`),
    ]),
  );
}

function member(name: string, { kind, tidy }: Member) {
  if (kind === 'sync') return () => ipcRenderer.sendSync(name);
  if (kind === 'event') {
    return (listener: (...payload: unknown[]) => void) => {
      ipcRenderer.on(name, (_event, ...payload) => listener(...payload));
    };
  }
  return (...args: unknown[]) => ipcRenderer.invoke(name, ...(tidy ? tidy(...args) : args));
}
