/*
 * Checks how requests treat redirects and unsendable headers. The redirect test asks through the
 * page of a running player, with a local service giving the answers; the header test calls
 * `request` in the test's own process, where a stub replaces Electron's `net`.
 */
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../shell/driver.ts';
import { SERVICE_ORIGIN } from '../../common/service.ts';
import type { Bridge } from '../bridge/table.ts';
import { newFolder } from '../testing/program.ts';

declare const tvr: Bridge;

/** Refuses a header as the shell does. */
const call = {
  setHeader(name: string, value: string) {
    throw new Error(`Invalid value for header '${name}': '${value}'`);
  },
  on() {},
  // `request` rejects and then aborts the call, so the stub needs this too.
  abort() {},
};
vi.mock('electron', () => ({ net: { request: () => call } }));

const dataDir = newFolder();
let service: Service;
let player: Player;

beforeAll(async () => {
  service = await startService();
  player = await startPlayer({ dataDir, doubles: { service: service.url } });
});
afterAll(async () => {
  // Either may still be unset when `beforeAll` failed halfway.
  await player?.kill();
  await service?.close();
  rmSync(dataDir, { recursive: true, force: true });
});

test('a redirect is followed, but never from an encrypted address to an open one', async () => {
  service.answer('/song.lrc', { body: 'la la' });
  const lead = async (location: string) => {
    const mend = service.answer('/moved.lrc', { status: 307, headers: { location } });
    const text = await player.page.evaluate((url) => tvr.lyrics(url), `${SERVICE_ORIGIN}/moved.lrc`);
    mend();
    return text;
  };
  expect(await lead('/song.lrc')).toBe('la la');
  expect(await lead(`${service.url}/song.lrc`)).toBeNull();
  // One call, from the first redirect: the refused one never got as far as the song.
  expect(service.calls('/song.lrc')).toHaveLength(1);
});

test('a secret that no header can hold gets into no error', async () => {
  const { request } = await import('./http.ts');
  const headers = { authorization: 'Bearer geheim\n' };
  // Anchored at both ends, so the message can't carry the value after the name.
  await expect(request('https://api.example', { headers })).rejects.toThrow(/^header authorization$/);
});
