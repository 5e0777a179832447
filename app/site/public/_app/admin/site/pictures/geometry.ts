// Where a picture lies under its frame or circle. Lengths are in the picture's own pixels unless said otherwise.

export interface Size {
  w: number;
  h: number;
}

/** The larger squares of songs and albums, in kilobytes. */
export const LARGE_KB = 200;

/** The pictures that a site takes, with the site's own limits: pixels, and kilobytes of 1024 bytes. */
export const IMG = {
  track: { w: 100, h: 100, kb: 50, large: { min: 200, max: 800 } },
  cover: { w: 200, h: 200, kb: 100, large: { min: 300, max: 800 } },
  profile: { w: 800, h: 800, kb: 200 },
  /** At most so large; a whole picture keeps its shape. */
  banner: { w: 1600, h: 400, kb: 300 },
} satisfies Record<string, ImageKind>;

export type Kind = keyof typeof IMG;

interface ImageKind extends Size {
  kb: number;
  /** Also kept as a larger square, if the source has that many pixels. */
  large?: { min: number; max: number };
}

/** A movable frame: its size as a part of the largest that fits, and its place from 0 to 1. */
export interface Frame {
  fs: number;
  fx: number;
  fy: number;
}

export interface Rect extends Size {
  x: number;
  y: number;
}

export function frameRect(picture: Size, { w, h }: Size, { fs, fx, fy }: Frame): Rect {
  const ratio = w / h;
  const width = Math.min(picture.w, picture.h * ratio) * fs;
  const height = width / ratio;
  return { x: (picture.w - width) * fx, y: (picture.h - height) * fy, w: width, h: height };
}

/** Puts the frame's upper left corner there, or as near as the picture reaches. */
export function moveFrameTo(frame: Frame, x: number, y: number, picture: Size, rect: Rect): void {
  const place = (at: number, room: number) => (room > 0.5 ? Math.min(1, Math.max(0, at / room)) : 0.5);
  frame.fx = place(x, picture.w - rect.w);
  frame.fy = place(y, picture.h - rect.h);
}

/** The side of the larger square; 0 when the source is too small for one. */
export function lgSize(kind: Kind, source: number): number {
  const { large }: ImageKind = IMG[kind];
  const side = Math.min(large?.max ?? 0, Math.floor(source));
  return large && side >= large.min ? side : 0;
}

/** A photo under a fixed circle. */
export interface Crop extends Size {
  /** Quarter turns clockwise. */
  rot: number;
  /** 1 is where the photo just covers the circle. */
  z: number;
  /** From the circle's centre to the photo's, in pixels of the stage, as `d` is. */
  ox: number;
  oy: number;
  /** The circle's diameter. */
  d: number;
}

export const CR_MAX = 4;

/** How large the turned photo is shown, and how many pixels of the stage one of its own takes. */
export function crDims({ w, h, rot, z, d }: Crop): Size & { k: number } {
  const [across, down] = rot % 2 ? [h, w] : [w, h];
  const k = Math.max(d / across, d / down) * z;
  return { w: across * k, h: down * k, k };
}

/** Zooms about the circle's centre. */
export function crZoom(crop: Crop, z: number): void {
  const now = Math.min(CR_MAX, Math.max(1, z));
  crop.ox *= now / crop.z;
  crop.oy *= now / crop.z;
  crop.z = now;
}

/** Moves the photo back to where it covers the whole circle. */
export function keepCovered(crop: Crop): void {
  const { w, h } = crDims(crop);
  const held = (offset: number, shown: number) => {
    const most = Math.max(0, (shown - crop.d) / 2);
    return Math.min(most, Math.max(-most, offset));
  };
  crop.ox = held(crop.ox, w);
  crop.oy = held(crop.oy, h);
}
