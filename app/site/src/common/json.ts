// JSON from outside, as a text, as a value and as the body of a request.

import { fail, invalid } from './answers.ts';
import { LIMITS } from './limits.ts';

export type JsonObject = Record<string, unknown>;

/** The body of a request, which has to be a JSON object. */
export async function readJson(
  request: Request,
  maxBytes: number = LIMITS.jsonBodyMaxBytes,
  optional = false,
): Promise<JsonObject> {
  if (Number(request.headers.get('content-length')) > maxBytes) fail(413, 'err.request.too_large');
  const text = (await textUpTo(request, maxBytes)) ?? fail(413, 'err.request.too_large');
  if (text === '' && optional) return {};
  const value = parseJson(text, withoutInherited);
  return isObject(value) ? value : invalid('body');
}

/** What every object has by itself is no field. An object that brings a `toString` of its own can't be made a text. */
function withoutInherited(name: string, value: unknown): unknown {
  return name in Object.prototype ? undefined : value;
}

/**
 * A body as text, or nothing when it has more bytes than expected. Where the decoder is told to be `fatal`, what is no
 * text reads as an empty one.
 */
export async function textUpTo(
  message: Request | Response,
  maxBytes: number,
  decoding: TextDecoderConstructorOptions = {},
): Promise<string | null> {
  const bytes = await bytesUpTo(message, maxBytes);
  if (!bytes) return null;
  try {
    return new TextDecoder('utf-8', decoding).decode(bytes);
  } catch {
    return '';
  }
}

async function bytesUpTo(message: Request | Response, maxBytes: number): Promise<ArrayBuffer | null> {
  const { headers, body } = message;
  const length = headers.has('content-encoding') ? null : headers.get('content-length');
  // A body that says how long it is needs no watching, which costs more than reading it.
  if (length !== null) return Number(length) <= maxBytes ? message.arrayBuffer() : null;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return new Blob(chunks).arrayBuffer();
}

export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The parsed text, or nothing when it is no JSON. */
export function parseJson(text: string, revive?: (name: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(text, revive);
  } catch {
    return undefined;
  }
}
