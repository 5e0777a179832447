// What the program is called and what kind of system it runs on. Everything that differs between systems asks here.
import { join } from 'node:path';

export const APP_NAME = 'Tavrin Player';
/** The Windows application user model id. */
export const AUMID = 'com.tavrin.pc';

export const platform = {
  /** `win32`, `darwin` or `linux`. */
  os: process.platform as string,
  /** Installed from the Microsoft Store, which then also updates the program. */
  store: process.env.TVR_STORE_TEST === '1' || ('windowsStore' in process && process['windowsStore'] === true),
};

export const isMac = () => platform.os === 'darwin';
export const isWindows = () => platform.os === 'win32';

/** The full path of a file that is shipped beside the main module. */
export const shipped = (...path: string[]) => join(__dirname, ...path);

export const appIcon = () => shipped(isWindows() ? 'icon.ico' : 'icon.png');
