// The site as a program of its own: its settings, its way out, and what it keeps from one start to the next.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Service, startService } from '../service/index.ts';
import { distFolder } from './index.ts';
import { send } from './send.ts';

const TOKEN = 'token-of-the-deployment-0123456789abcdef';

/**
 * Both starts in the test use this one folder, so what the first process stored is there for the
 * second.
 */
let folder: string;
let service: Service;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'site-'));
  service = await startService();
});
afterAll(async () => {
  // The service is missing here when `beforeAll` failed before it was up, and the folder must
  // still go.
  await service?.close();
  await rm(folder, { recursive: true, force: true });
});

async function start() {
  const program = join(distFolder(), 'local/site.mjs');
  // The three settings come last and so win over inherited ones. The program starts a service
  // double of its own, but requests to an address on this computer go out as they stand and so
  // reach this test's service.
  const env = { ...process.env, TVR_ADMIN_TOKEN: TOKEN, TVR_INSTALL: 'pc', TVR_API_BASE: service.api };
  const child = spawn(process.execPath, [program, '--port', '0', '--data', folder], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The program prints its address once the site answers, so waiting for this line is also waiting
  // for readiness. The site's own console goes to stderr and can't come first.
  const [line] = await once(createInterface(child.stdout), 'line');
  const url = /http:\S+/.exec(line)![0];
  const ask = async (method: string, path: string, body?: object | string) => {
    const headers = {
      authorization: `Bearer ${TOKEN}`,
      'content-type': typeof body === 'string' ? 'audio/mpeg' : 'application/json',
    };
    const answer = await send(url + path, {
      method,
      headers,
      body: typeof body === 'object' ? JSON.stringify(body) : body,
    });
    // Every answer is parsed as JSON, so the test fetches the audio and the plain `ok` of the
    // scheduled entry with `send`.
    return JSON.parse(answer.text);
  };
  const stop = async () => {
    child.kill('SIGTERM');
    // The next start opens the same folder, so the old process has to be gone first.
    await once(child, 'exit');
  };
  return { url, ask, stop };
}

test('it keeps its songs, reaches the service that it is told, and runs its jobs when asked', async () => {
  const first = await start();
  expect(await first.ask('GET', '/api/version')).toMatchObject({ via: 'pc' });
  const { track } = await first.ask('POST', '/api/admin/tracks', { title: 'Kept', genres: ['lofi'], duration: 60 });
  await first.ask('PUT', `/api/admin/tracks/${track.id}/audio`, 'sound');
  await service.until('POST /api/v1/sites/auto');
  expect(service.sites.map(({ url }) => url)).toEqual([first.url]);
  // The front answers only after the scheduled work has ended, so the stop that follows doesn't
  // cut it off.
  expect((await send(`${first.url}/cdn-cgi/handler/scheduled`)).status).toBe(200);
  await first.stop();

  const second = await start();
  const { tracks } = await second.ask('GET', '/api/admin/state');
  expect(tracks).toMatchObject([{ id: track.id, title: 'Kept', has_audio: true }]);
  expect((await send(`${second.url}/a/${track.id}`)).text).toBe('sound');
  await second.stop();
});
