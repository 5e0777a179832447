// The only frames that the main window may show are mini-games of the games server that the catalog names.
import { session } from 'electron';
import { SERVICE_ORIGIN } from '../../common/service.ts';
import { isLoopback } from '../base/http.ts';
import { snapCache } from '../catalog/snapshot.ts';

const GAMES_ORIGIN = SERVICE_ORIGIN.replace('://', '://games.');

export function guardFrames() {
  const filter = { urls: ['http://*/*', 'https://*/*'], types: ['subFrame' as const] };
  session.defaultSession.webRequest.onBeforeRequest(filter, ({ url }, done) => {
    const games = gamesU();
    done({ cancel: !games || !url.startsWith(`${games}play/`) });
  });
}

/** The games server's address, or nothing when the catalog names none that may be it. */
function gamesU(): string {
  const u: unknown = snapCache?.games?.u;
  if (typeof u !== 'string' || u.length >= 300 || !u.endsWith('/')) return '';
  const isTest = !!process.env.TVR_GAMES_TEST && isLoopback(u);
  return isTest || u.startsWith(`${GAMES_ORIGIN}/`) ? u : '';
}
