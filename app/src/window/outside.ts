// What lies outside the program opens in the default browser; the program's windows stay on their own pages.
import { type BrowserWindow, shell } from 'electron';

/** Opens a web address in the default browser; addresses of any other kind are ignored. */
export function openInBrowser(url: unknown) {
  if (typeof url === 'string' && /^https?:\/\//i.test(url)) shell.openExternal(url).catch(() => {});
}

/** Keeps the window's page where it belongs. `leave` hears of every address that it doesn't go to. */
export function keepInside(
  { webContents }: BrowserWindow,
  belongs: (url: string) => boolean,
  leave: (url: string) => void = openInBrowser,
) {
  const guard = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
    // A redirect within a frame of the page is no way out.
    if (!event.isMainFrame || belongs(event.url)) return;
    event.preventDefault();
    leave(event.url);
  };
  webContents.on('will-navigate', guard);
  webContents.on('will-redirect', guard);
  webContents.setWindowOpenHandler(({ url }) => {
    openInBrowser(url);
    return { action: 'deny' };
  });
}
