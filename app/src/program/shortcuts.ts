// The run that the Windows installer starts: it writes the program's shortcuts and ends.
import { spawn } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app, shell } from 'electron';
import { APP_NAME, AUMID, isWindows } from '../base/platform.ts';

const PREFIX = '--tvr-shortcuts=';
const FORMER_NAME = 'Tavrin';

/** The list after the switch, or nothing when this is an ordinary start. */
export function shortcutsWanted(argv: string[]): string[] | undefined {
  return argv
    .find((arg) => arg.startsWith(PREFIX))
    ?.slice(PREFIX.length)
    .split(',');
}

export function writeShortcuts(places: string[]) {
  for (const place of places) {
    const folder = folderOf(place);
    if (folder) writeShortcut(folder);
  }
  refreshIcons();
}

function folderOf(place: string): string | undefined {
  if (place === 'start') return join(app.getPath('appData'), 'Microsoft', 'Windows', 'Start Menu', 'Programs');
  if (place === 'desktop') return app.getPath('desktop');
  return undefined;
}

function writeShortcut(folder: string) {
  const target = app.getPath('exe');
  try {
    rmSync(join(folder, `${FORMER_NAME}.lnk`), { force: true });
    const file = join(folder, `${APP_NAME}.lnk`);
    shell.writeShortcutLink(file, existsSync(file) ? 'replace' : 'create', {
      target,
      cwd: dirname(target),
      appUserModelId: AUMID,
      description: APP_NAME,
      icon: target,
      iconIndex: 0,
    });
  } catch {
    // One that the installer made stays.
  }
}

/** Windows otherwise shows the old icon until the next login. */
function refreshIcons() {
  const tool = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'ie4uinit.exe');
  if (!isWindows() || !existsSync(tool)) return;
  spawn(tool, ['-show'], { detached: true, stdio: 'ignore', windowsHide: true })
    .on('error', () => {})
    .unref();
}
