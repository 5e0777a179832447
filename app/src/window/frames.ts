// The only frames that the main window may show are mini-games of the games server that the catalog names.
import { session } from 'electron';

let gamesAddress = () => '';

/** The mini-games say here where their server is, for every frame anew. Without an address no frame loads. */
export function framesFrom(address: typeof gamesAddress) {
  gamesAddress = address;
}

export function guardFrames() {
  const filter = { urls: ['http://*/*', 'https://*/*'], types: ['subFrame' as const] };
  session.defaultSession.webRequest.onBeforeRequest(filter, ({ url }, done) => {
    const games = gamesAddress();
    done({ cancel: !games || !url.startsWith(`${games}play/`) });
  });
}
