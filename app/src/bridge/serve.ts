// The main process's end of the bridge: features answer requests with `handle` and tell the page news with `push`.
import { ipcMain } from 'electron';
import type { SettingsView } from '../program/bridge.ts';
import { fromPage, mainWindow } from '../window/mainwindow.ts';
import type { Events, Requests } from './table.ts';

/** Answers a request of the page, and of nobody else. A request that nobody answers is rejected. */
export function handle<N extends keyof Requests>(
  name: N,
  answer: (...args: Parameters<Requests[N]>) => ReturnType<Requests[N]> | Promise<ReturnType<Requests[N]>>,
) {
  ipcMain.handle(name, (event, ...args) => {
    if (!fromPage(event)) throw new Error('refused');
    return answer(...(args as Parameters<Requests[N]>));
  });
}

/** Answers the one question that the page waits for. */
export function handleSync(name: 'settingsSync', answer: () => SettingsView) {
  ipcMain.on(name, (event) => {
    event.returnValue = fromPage(event) ? answer() : null;
  });
}

/** Tells the page what happened. Without a main window nobody hears it. */
export function push<N extends keyof Events>(name: N, ...payload: Parameters<Events[N]>) {
  mainWindow()?.webContents.send(name, ...payload);
}
