// The site's bucket as a test looks into it and fills it: each operation is one request, which the front carries out on the
// real one inside the runtime.
import type { Received, Sent } from './send.ts';

export const BUCKET = '/cdn-cgi/bucket';
/** Names the operation and what it is given; the body is what is stored. */
const CALL = 'x-call';
/** Describes the object whose content is the answer. */
const OBJECT = 'x-object';

export type Stored = {
  key: string;
  size: number;
  etag: string;
  httpEtag: string;
  uploaded: Date;
  httpMetadata?: { contentType?: string };
  customMetadata?: Record<string, string>;
};
export type StoredBody = Stored & { text(): Promise<string>; json<T>(): Promise<T> };
type PutOptions = Pick<Stored, 'httpMetadata' | 'customMetadata'> & { onlyIf?: object };

export type Bucket = {
  head(key: string): Promise<Stored | null>;
  get(key: string): Promise<StoredBody | null>;
  /** Nothing is stored, and null the answer, when a condition isn't met. */
  put(key: string, value: string | Uint8Array, options?: PutOptions): Promise<Stored | null>;
  delete(keys: string | string[]): Promise<void>;
  list(options?: { prefix?: string; cursor?: string }): Promise<{ objects: Stored[]; cursor?: string }>;
};

/** Source that defines `bucketCall`, which answers a request to BUCKET. */
export const BUCKET_CALL = `
const about = ({ key, size, etag, httpEtag, uploaded, httpMetadata, customMetadata }) =>
  ({ key, size, etag, httpEtag, uploaded, httpMetadata, customMetadata });
async function bucketCall(bucket, request) {
  const { name, key, options } = JSON.parse(decodeURIComponent(request.headers.get('${CALL}')));
  if (name === 'list') {
    const { objects, cursor } = await bucket.list(options);
    return Response.json({ objects: objects.map(about), cursor });
  }
  const found = name === 'put' ? await bucket.put(key, await request.arrayBuffer(), options) : await bucket[name](key);
  const headers = found ? { '${OBJECT}': encodeURIComponent(JSON.stringify(about(found))) } : {};
  return new Response(found?.body, { headers });
}`;

type Call = { name: string; key?: string | string[]; options?: object };

/** `send` hands a request to the front. */
export function bucketBehind(send: (path: string, sent: Sent) => Promise<Received>): Bucket {
  const call = (call: Call, body?: string | Uint8Array) =>
    send(BUCKET, { method: 'POST', headers: { [CALL]: encodeURIComponent(JSON.stringify(call)) }, body });
  const stored = ({ headers }: Received): Stored | null => {
    const text = headers.get(OBJECT);
    return text === null ? null : dated(JSON.parse(decodeURIComponent(text)));
  };
  return {
    head: async (key) => stored(await call({ name: 'head', key })),
    async get(key) {
      const answer = await call({ name: 'get', key });
      const object = stored(answer);
      return object && { ...object, text: async () => answer.text, json: async () => JSON.parse(answer.text) };
    },
    put: async (key, value, options) => stored(await call({ name: 'put', key, options }, value)),
    delete: async (key) => void (await call({ name: 'delete', key })),
    async list(options) {
      const { objects, cursor } = JSON.parse((await call({ name: 'list', options })).text);
      return { objects: objects.map(dated), cursor };
    },
  };
}

const dated = (object: Stored): Stored => ({ ...object, uploaded: new Date(object.uploaded) });
