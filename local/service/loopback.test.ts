/*
 * Starts the service on a free port with a demo catalog of 40 songs and talks to it through real
 * HTTP requests. The tests share that one service, its request log and its answer rules, so what
 * one test sends stays visible to those after it. They cover chosen answers, waiting for a
 * request, a taken port, and pictures and songs with byte ranges.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoCatalog } from './demo.ts';
import { PortInUse, type Service, startService } from './index.ts';

let service: Service;
beforeAll(async () => {
  // The catalog is given as a function because its addresses need the port, which is known only
  // once the server listens.
  service = await startService({ catalog: (home) => demoCatalog(home, 40) });
});
afterAll(() => service.close());

it('lets a test choose the answer, for a while or until it is taken back', async () => {
  // A cut or aborted request makes `fetch` reject; that is turned into undefined so it can be
  // compared like a status.
  const status = async (signal?: AbortSignal) =>
    (await fetch(`${service.url}/api/v1/me`, { signal }).catch(() => undefined))?.status;
  service.answer('GET /api/v1/me', { status: 500, times: 1 });
  expect([await status(), await status()]).toEqual([500, 200]);
  const undo = service.answer('/api/*', { cut: true });
  expect(await status()).toBeUndefined();
  undo();
  // With only a delay set, the usual answer follows, hence the 200.
  service.answer('/api/v1/me', { delay: 1, times: 1 });
  expect(await status()).toBe(200);
  service.answer('/api/v1/me', { hang: true, times: 1 });
  const patience = new AbortController();
  const hanging = status(patience.signal);
  // The abort has to wait until the fifth request is in the log; sooner, it might never arrive and
  // the list below would be one short.
  await expect.poll(() => service.calls('/api/v1/me')).toHaveLength(5);
  patience.abort();
  expect(await hanging).toBeUndefined();
  // Requests that were cut or left hanging keep status 0.
  expect(service.calls('GET /api/v1/me').map((call) => call.status)).toEqual([500, 200, 0, 200, 0]);
});

it('waits for a request that is still to come, and keeps what it carried', async () => {
  // A 404 is enough to end this wait, as `until` counts any request that was answered.
  const coming = service.until('POST /somewhere');
  await fetch(`${service.url}/somewhere?a=1`, { method: 'POST', headers: { 'x-mark': 'yes' }, body: '{"b":2}' });
  expect((await coming)[0]).toMatchObject({
    query: { a: '1' },
    headers: { 'x-mark': 'yes' },
    json: { b: 2 },
    status: 404,
  });
});

it('says when a port is taken', async () => {
  await expect(startService({ port: service.port })).rejects.toThrow(PortInUse);
});

it('serves every file that the demo catalog names', async () => {
  const { tracks, sites } = service.snapshot();
  for (const address of [tracks[0]!.i!, tracks[0]!.il!, sites[0]!.i!, `${service.url}/assets/img/flags/kr.webp`]) {
    const answer = await fetch(address);
    expect([answer.status, answer.headers.get('content-type')]).toEqual([200, 'image/webp']);
  }
  expect((await fetch(`${service.url}/assets/img/flags/zz.webp`)).status).toBe(404);
  expect((await fetch(`${service.url}/img/default/00042.webp`)).status).toBe(200);

  const song = tracks[0]!.u;
  const part = async (range: string) => {
    const answer = await fetch(song, { headers: { range } });
    return [answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength];
  };
  const size = (await (await fetch(song)).arrayBuffer()).byteLength;
  // Without a folder of recordings the song is a tone: 60 seconds at 64 kbit/s make about 480,000
  // bytes.
  expect(size).toBeGreaterThan(400_000);
  expect(await part('bytes=100-199')).toEqual([206, `bytes 100-199/${size}`, 100]);
  expect(await part('bytes=-50')).toEqual([206, `bytes ${size - 50}-${size - 1}/${size}`, 50]);
  // The first byte asked for is one past the last, `size - 1`, so no part is left to send.
  expect(await part(`bytes=${size}-`)).toEqual([416, `bytes */${size}`, 0]);
});
