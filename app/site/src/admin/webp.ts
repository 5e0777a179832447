// Pictures come in as WebP. This reads their size from the first bytes and holds them against the rules.
import { fail } from '../common/answers.ts';
import { sha256Hex } from '../common/crypto.ts';

export type ImageRule = {
  maxBytes: number;
  maxWidth: number;
  maxHeight: number;
  minWidth?: number;
  square?: boolean;
};
export type WebpUpload = { bytes: Uint8Array; w: number; h: number; v: string };

const KB = 1024;

export const IMAGE_RULES = {
  track: { maxBytes: 50 * KB, maxWidth: 100, maxHeight: 100 },
  trackLg: { maxBytes: 200 * KB, maxWidth: 800, maxHeight: 800, minWidth: 200, square: true },
  cover: { maxBytes: 100 * KB, maxWidth: 200, maxHeight: 200 },
  coverLg: { maxBytes: 200 * KB, maxWidth: 800, maxHeight: 800, minWidth: 200, square: true },
  banner: { maxBytes: 300 * KB, maxWidth: 1600, maxHeight: 400 },
  profile: { maxBytes: 200 * KB, maxWidth: 800, maxHeight: 800 },
  profileSm: { maxBytes: 50 * KB, maxWidth: 400, maxHeight: 400 },
} satisfies Record<string, ImageRule>;

/** The picture in the body of a request, checked, with its content version. */
export async function readWebp(request: Request, rule: ImageRule): Promise<WebpUpload> {
  if (contentType(request) !== 'image/webp') notWebp();
  const bytes = await readBody(request, rule.maxBytes);
  const size = webpSize(bytes) ?? notWebp();
  const { w, h } = size;
  const fits = w >= Math.max(1, rule.minWidth ?? 1) && h >= 1 && w <= rule.maxWidth && h <= rule.maxHeight;
  if (!fits || (rule.square && w !== h)) {
    fail(422, 'err.image.size', { max_w: rule.maxWidth, max_h: rule.maxHeight, w, h });
  }
  return { bytes, w, h, v: (await sha256Hex(bytes)).slice(0, 8) };
}

function notWebp(): never {
  fail(415, 'err.upload.type_invalid', { allowed: 'webp' });
}

/** The type of a request's body without its parameters. */
export function contentType(request: Request): string {
  return (request.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase();
}

/** A whole body of at most `maxBytes`. It stops reading there, whatever length was declared. */
export async function readBody(request: Request, maxBytes: number): Promise<Uint8Array> {
  const tooLarge = () => fail(413, 'err.upload.too_large', { max_kb: maxBytes / KB });
  if (Number(request.headers.get('content-length')) > maxBytes) tooLarge();
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of request.body ?? []) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > maxBytes) tooLarge();
  }
  if (length === 0) fail(411, 'err.upload.length_required');
  const bytes = new Uint8Array(length);
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** Width and height as the first chunk names them, or nothing when this is no WebP file. */
export function webpSize(bytes: Uint8Array): { w: number; h: number } | undefined {
  if (bytes.length < 30 || tag(bytes, 0) !== 'RIFF' || tag(bytes, 8) !== 'WEBP') return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const u24 = (at: number) => view.getUint16(at, true) | (bytes[at + 2]! << 16);
  switch (tag(bytes, 12)) {
    case 'VP8X':
      return { w: 1 + u24(24), h: 1 + u24(27) };
    case 'VP8 ':
      if (u24(23) !== 0x2a019d) return undefined;
      return { w: view.getUint16(26, true) & 0x3fff, h: view.getUint16(28, true) & 0x3fff };
    case 'VP8L': {
      if (bytes[20] !== 0x2f) return undefined;
      const bits = view.getUint32(21, true);
      return { w: 1 + (bits & 0x3fff), h: 1 + ((bits >>> 14) & 0x3fff) };
    }
    default:
      return undefined;
  }
}

function tag(bytes: Uint8Array, at: number): string {
  return String.fromCharCode(...bytes.subarray(at, at + 4));
}
