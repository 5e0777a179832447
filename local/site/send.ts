// One request on a connection of its own. A server closes an idle one after a few seconds, perhaps just when the next request
// goes out on it, and a test would fail without a cause.
import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { ReadableStream as NodeStream } from 'node:stream/web';

export type Sent = {
  method?: string;
  headers?: OutgoingHttpHeaders;
  body?: string | Uint8Array | ReadableStream;
  signal?: AbortSignal;
};

export type Received = { status: number; headers: Headers; bytes: Uint8Array; text: string };

export async function send(address: string, { method, headers, body, signal }: Sent = {}): Promise<Received> {
  const outgoing = request(address, { method, headers, signal, agent: false });
  const answering = new Promise<IncomingMessage>((resolve, reject) => {
    outgoing.on('response', resolve);
    // This comes to nothing when there is an answer already.
    outgoing.on('error', reject);
  });
  if (body instanceof ReadableStream) Readable.fromWeb(body as NodeStream).pipe(outgoing);
  else outgoing.end(body);
  const answer = await answering;
  const received = new Headers();
  for (const [name, values = []] of Object.entries(answer.headersDistinct)) {
    for (const value of values) received.append(name, value);
  }
  const bytes = await buffer(answer);
  return { status: answer.statusCode!, headers: received, bytes, text: new TextDecoder().decode(bytes) };
}
