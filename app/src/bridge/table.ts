// Everything that the player page can ask of the main process, and everything that the main process tells the page.
// Each subject says its own part in its `bridge.ts`; here they come together. The preload script builds the page's `tvr`
// object from this table, `serve.ts` answers it, and the type checker holds all three to it: a missing or misspelt
// request doesn't compile.
import { ACCOUNT } from '../account/bridge.ts';
import { CATALOG } from '../catalog/bridge.ts';
import { CHANNEL } from '../channel/bridge.ts';
import { CHARTS } from '../charts/bridge.ts';
import { GUESTBOOK } from '../guestbook/bridge.ts';
import { LIBRARY } from '../library/bridge.ts';
import { PLAY } from '../play/bridge.ts';
import { PROGRAM } from '../program/bridge.ts';
import { SITEMAKE } from '../sitemake/bridge.ts';
import { UPDATE } from '../update/bridge.ts';
import { WINDOW } from '../window/bridge.ts';
import type { Happening, Request, Sync } from './kinds.ts';

export const TABLE = {
  ...CATALOG,
  ...CHANNEL,
  ...CHARTS,
  ...UPDATE,
  ...PLAY,
  ...PROGRAM,
  ...WINDOW,
  ...ACCOUNT,
  ...SITEMAKE,
  ...LIBRARY,
  ...GUESTBOOK,
};

/** The page's `tvr` object. */
export type Bridge = Members<typeof TABLE> & {
  /** The operating system: `win32`, `darwin`, `linux`. */
  platform: string;
};

type Members<T> = {
  [K in keyof T]: T[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<ReturnType<F>>
    : T[K] extends Sync<infer F>
      ? F
      : T[K] extends Happening<infer P>
        ? (listener: (payload: P) => void) => void
        : Members<T[K]>;
};

/** The members of one kind with their full names (`account.me`) and the function that each stands for. */
type Named<T, Kind, Prefix extends string = ''> = {
  [K in keyof T & string]: T[K] extends { kind: string; is?: infer F }
    ? T[K] extends { kind: Kind }
      ? { name: `${Prefix}${K}`; is: NonNullable<F> }
      : never
    : Named<T[K], Kind, `${Prefix}${K}.`>;
}[keyof T & string];
type ByName<N extends { name: string; is: unknown }> = { [M in N as M['name']]: M['is'] };

export type Requests = ByName<Named<typeof TABLE, 'request'>>;
export type Events = ByName<Named<typeof TABLE, 'event'>>;
