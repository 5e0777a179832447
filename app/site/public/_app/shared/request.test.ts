/*
 * Runs `ask` against a small local server that answers with whatever status and text the address
 * asks for. That way each case states its whole answer in one line, and the server needs no
 * routes. What arrives is kept in `sent`, which all tests share.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ask } from './request.ts';

let server: Server;
let url: string;
/** Answers with the status and the text that the address names, and remembers what was sent. */
const sent: { type?: string; body: string }[] = [];
beforeAll(async () => {
  server = createServer(async (incoming, answer) => {
    // The request carries only a path, and `URL` needs a base to read it. The host is never
    // contacted.
    const { searchParams } = new URL(incoming.url!, 'http://site.test');
    sent.push({ type: incoming.headers['content-type'], body: (await incoming.toArray()).join('') });
    answer.writeHead(Number(searchParams.get('status'))).end(searchParams.get('text'));
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

const answered = (status: number, text: string) => `${url}/?${new URLSearchParams({ status: String(status), text })}`;

test.each([
  [200, '{"ok":true,"n":1}', { ok: true, n: 1 }],
  [200, '', {}],
  [200, '<html>', {}],
])('%i "%s" is an answer', async (status, text, said) => {
  expect(await ask(answered(status, text))).toEqual(said);
});

// A body with an error code is a refusal even with status 200. Where the body can't be read as
// JSON, the code follows from the status, and `params` is an empty record.
test.each([
  [
    429,
    '{"ok":false,"error":{"code":"err.rate_limited","params":{"retry_after":30}}}',
    'err.rate_limited',
    { retry_after: 30 },
  ],
  [200, '{"ok":false,"error":{"code":"err.conflict"}}', 'err.conflict', {}],
  [404, '<html>', 'err.not_found', {}],
  [502, '', 'err.server', {}],
])('%i "%s" is a refusal', async (status, text, code, params) => {
  await expect(ask(answered(status, text))).rejects.toMatchObject({ status, code, params });
});

test('a site that can’t be reached is a refusal, too', async () => {
  await expect(ask('http://127.0.0.1:1/')).rejects.toMatchObject({ status: 0, code: 'err.network' });
});

test('a record goes out as JSON', async () => {
  await ask(answered(200, ''), { method: 'POST', json: { id: 'é' } });
  // The tests before have left entries too, so only the latest counts.
  expect(sent.at(-1)).toEqual({ type: 'application/json', body: '{"id":"é"}' });
});
