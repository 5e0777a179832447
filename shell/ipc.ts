// The main process's end of the bridge: who answers which request of a page.
import { EventEmitter } from 'node:events';
import type { WebContents } from './webcontents.ts';

/** Only a page's own document has an end of the bridge, never a frame in it. */
type Frame = { parent: null };
export type IpcMainInvokeEvent = { sender: WebContents; senderFrame: Frame; processId: number; frameId: number };
export type IpcMainEvent = IpcMainInvokeEvent & {
  /** What the page gets that waits for a synchronous answer. */
  returnValue: unknown;
  reply(channel: string, ...args: unknown[]): void;
};
// biome-ignore lint/suspicious/noExplicitAny: the type that Electron gives the arguments, so that handlers can name theirs
type Args = any[];
type Handler = (event: IpcMainInvokeEvent, ...args: Args) => unknown;
type Listener = (event: IpcMainEvent, ...args: Args) => void;

const handlers = new Map<string, Handler>();
const events = new EventEmitter();
const senderFrame: Frame = { parent: null };

export const ipcMain = {
  handle(channel: string, handler: Handler) {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    handlers.set(channel, handler);
  },
  handleOnce(channel: string, handler: Handler) {
    ipcMain.handle(channel, (event, ...args) => {
      handlers.delete(channel);
      return handler(event, ...args);
    });
  },
  removeHandler(channel: string) {
    handlers.delete(channel);
  },
  on(channel: string, listener: Listener) {
    events.on(channel, listener);
    return ipcMain;
  },
  once(channel: string, listener: Listener) {
    events.once(channel, listener);
    return ipcMain;
  },
  removeListener(channel: string, listener: Listener) {
    events.removeListener(channel, listener);
    return ipcMain;
  },
  removeAllListeners(channel?: string) {
    events.removeAllListeners(channel);
    return ipcMain;
  },
};

/** Answers a request of a page. A failure names the request, as the page would read it under Electron. */
export async function answer(sender: WebContents, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel);
  try {
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return await handler({ sender, senderFrame, processId: 1, frameId: 1 }, ...args);
  } catch (error) {
    throw new Error(`Error invoking remote method '${channel}': ${error}`);
  }
}

/** Hands a message to its listeners and answers what they leave for a page that waits. */
export function deliver(sender: WebContents, channel: string, args: unknown[]): unknown {
  const event: IpcMainEvent = {
    sender,
    senderFrame,
    processId: 1,
    frameId: 1,
    returnValue: undefined,
    reply: (to, ...values) => sender.send(to, ...values),
  };
  events.emit(channel, event, ...args);
  return event.returnValue;
}
