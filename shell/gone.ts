// Makes sure that nothing of a Chromium is left.
import { existsSync, readdirSync, readFileSync } from 'node:fs';

/** Chromium writes down what pages stored only when it ends, which takes seconds on a busy computer. */
export const HANGS_MS = 30_000;

/** Waits until a Chromium has ended with all its helpers, and ends one that hangs. */
export async function gone(pid: number) {
  const latest = Date.now() + HANGS_MS;
  for (let killed = false; runs(pid); ) {
    if (!killed && Date.now() > latest) killed = process.kill(-pid, 'SIGKILL');
    await new Promise((resolve) => setTimeout(resolve, 15));
  }
}

/** Chromium and its helpers form a process group. One that has ended may still be listed until its parent looks. */
function runs(pid: number): boolean {
  try {
    process.kill(-pid, 0);
  } catch {
    return false;
  }
  if (!existsSync('/proc/self/stat')) return true;
  return readdirSync('/proc').some((name) => {
    if (!/^\d+$/.test(name)) return false;
    try {
      const [state, , group] = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').pop()!.split(' ');
      return Number(group) === pid && state !== 'Z';
    } catch {
      return false;
    }
  });
}
