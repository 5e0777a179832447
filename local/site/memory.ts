// A bucket in the memory of the site's Worker, for measurements: the platform doesn't count the time of its own storage.

/** Source that defines `BUCKET`. */
export const MEMORY_BUCKET = `
const objects = new Map();
let version = 0;
const encoder = new TextEncoder();
const bytesOf = async (value) => {
  if (typeof value === 'string') return encoder.encode(value);
  return value instanceof Uint8Array ? value.slice() : new Uint8Array(await new Response(value).arrayBuffer());
};
const read = ({ bytes, ...head }, options) => ({
  ...head,
  text: async () => new TextDecoder().decode(bytes),
  json: async () => JSON.parse(new TextDecoder().decode(bytes)),
  arrayBuffer: async () => bytes.slice().buffer,
  get body() { return new Response(bytes).body; },
  range: { offset: 0, length: bytes.length },
  writeHttpMetadata: (headers) => headers.set('content-type', head.httpMetadata.contentType ?? ''),
});
const BUCKET = {
  get: async (key, options) => (objects.has(key) ? read(objects.get(key), options) : null),
  head: async (key) => objects.get(key) ?? null,
  async put(key, value, { onlyIf, httpMetadata = {}, customMetadata = {} } = {}) {
    const old = objects.get(key);
    if (onlyIf?.etagMatches && onlyIf.etagMatches !== old?.etag) return null;
    if (onlyIf?.etagDoesNotMatch && old) return null;
    const bytes = await bytesOf(value);
    const etag = (++version).toString(16).padStart(32, '0');
    const object = { key, bytes, size: bytes.length, etag, httpEtag: '"' + etag + '"', uploaded: new Date(), httpMetadata, customMetadata };
    objects.set(key, object);
    return object;
  },
  delete: async (keys) => { for (const key of [keys].flat()) objects.delete(key); },
  async list({ prefix = '' } = {}) {
    const found = [...objects.values()].filter(({ key }) => key.startsWith(prefix));
    return { objects: found, truncated: false, delimitedPrefixes: [] };
  },
};
`;
