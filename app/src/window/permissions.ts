// What pages may do beyond showing themselves. The shell would grant nearly everything to whoever asks, also to a page of
// the sign-in or to a game.
import { app } from 'electron';

const GRANTED = new Set([
  // Copying a song's prompt.
  'clipboard-sanitized-write',
]);

/** Has to run before the first window, whose storage brings its own rules along. */
export function limitPermissions() {
  app.on('session-created', (session) => {
    session.setPermissionRequestHandler((_page, permission, answer) => answer(GRANTED.has(permission)));
    session.setPermissionCheckHandler((_page, permission) => GRANTED.has(permission));
  });
}
