// How long an MP4 file plays, from its boxes.

/** The duration in seconds, or nothing when the file doesn't say. */
export function mp4Info(bytes: Uint8Array): { sec: number } | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length < 16 || boxType(view, 0) !== 'ftyp') return undefined;
  const moov = findBox(view, 'moov', 0, bytes.length);
  // Encoders write this box with a plain 32-bit size; any other form is left alone.
  if (!moov?.plain) return undefined;
  const header = findBox(view, 'mvhd', moov.start, moov.end);
  if (!header || header.start + 32 > bytes.length) return undefined;
  const at = header.start;
  const long = view.getUint8(at) === 1;
  const scale = view.getUint32(at + (long ? 20 : 12));
  const duration = long ? u64(view, at + 24) : view.getUint32(at + 16);
  return scale === 0 ? undefined : { sec: duration / scale };
}

type Box = { start: number; end: number; plain: boolean };

/** Walks the boxes between two positions; nothing when one of them has an impossible size. */
function findBox(view: DataView, type: string, from: number, to: number): Box | undefined {
  let at = from;
  while (at + 8 <= to) {
    const size32 = view.getUint32(at);
    const header = size32 === 1 ? 16 : 8;
    if (at + header > to) return undefined;
    const size = size32 === 1 ? u64(view, at + 8) : size32 === 0 ? to - at : size32;
    if (size < header || at + size > to) return undefined;
    if (boxType(view, at) === type) return { start: at + header, end: at + size, plain: size32 > 1 };
    at += size;
  }
  return undefined;
}

function boxType(view: DataView, at: number): string {
  return String.fromCharCode(
    view.getUint8(at + 4),
    view.getUint8(at + 5),
    view.getUint8(at + 6),
    view.getUint8(at + 7),
  );
}

function u64(view: DataView, at: number): number {
  return view.getUint32(at) * 2 ** 32 + view.getUint32(at + 4);
}
