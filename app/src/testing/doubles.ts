// For tests of single modules of the main process: a stand-in for the shell that answers the page's requests directly,
// and a service that is a function. What needs a window, a page or two processes is tested in the real program.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { HttpAnswer, RequestOptions } from '../base/http.ts';
import type { Bridge } from '../bridge/table.ts';

export const dataFolder = () => mkdtempSync(join(tmpdir(), 'tvr-data-'));

type Handler = (event: object, ...args: unknown[]) => unknown;

/** What `vi.mock('electron', …)` answers: data in the folder, and the page's requests kept for `ask`. */
export function shellDouble(folder: () => string) {
  const handlers = new Map<string, Handler>();
  return {
    app: {
      getPath: () => folder(),
      getLocale: () => 'en-US',
      getSystemLocale: () => 'en-US',
      getLocaleCountryCode: () => 'US',
      getPreferredSystemLanguages: () => [],
    },
    ipcMain: { handle: (name: string, handler: Handler) => handlers.set(name, handler), on() {} },
    ask: async (name: string, ...args: unknown[]) => handlers.get(name)!({ senderFrame: { parent: null } }, ...args),
  };
}

export type Ask = <N extends keyof Bridge>(
  name: N,
  ...args: Bridge[N] extends (...args: infer A) => unknown ? A : never
) => Bridge[N] extends (...args: never[]) => infer R ? R : never;

export type Call = { url: string; options: RequestOptions; body: Record<string, unknown> };
export type Reply = { status?: number; headers?: HttpAnswer['headers']; body?: unknown };

/** A `request` that asks the function in place of the network, and keeps the calls. */
export function serviceDouble() {
  const service = {
    calls: [] as Call[],
    answer: (_call: Call): Reply | Promise<Reply> => ({ status: 404 }),
    async request(url: string, options: RequestOptions = {}): Promise<HttpAnswer> {
      const call = { url, options, body: options.body ? JSON.parse(String(options.body)) : {} };
      service.calls.push(call);
      await null;
      const { status = 200, headers = {}, body = '' } = await service.answer(call);
      const bytes = Buffer.isBuffer(body) ? body : Buffer.from(typeof body === 'string' ? body : JSON.stringify(body));
      return { status, headers, body: bytes };
    },
  };
  return service;
}
