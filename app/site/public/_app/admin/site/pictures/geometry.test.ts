/*
 * Checks the picture geometry on plain objects, without canvas or page. Frames are computed, moved
 * and computed again, because moving stores only a place from 0 to 1. The circle's photo goes
 * through zooming and holding in turn, each step starting from the offsets that the last one left.
 */
import { describe, expect, test } from 'vitest';
import { type Crop, crDims, crZoom, frameRect, IMG, keepCovered, lgSize, moveFrameTo } from './geometry.ts';

test('the large square is never larger than its source', () => {
  const sides = [
    ['track', 150],
    ['track', 700.9],
    ['track', 1200],
    ['cover', 280],
    ['cover', 300],
    ['banner', 4000],
  ] as const;
  // 700.9 is rounded down, 280 is below the least size of a cover, and banners have no large
  // square.
  expect(sides.map(([kind, source]) => lgSize(kind, source))).toEqual([0, 700, 800, 0, 300, 0]);
});

test('the frame has the shape of its kind, and stays on the picture', () => {
  const wide = { w: 1000, h: 700 };
  const frame = { fs: 0.5, fx: 0.5, fy: 0.5 };
  const rect = frameRect(wide, IMG.cover, frame);
  expect(rect).toEqual({ x: 325, y: 175, w: 350, h: 350 });
  moveFrameTo(frame, -50, 600, wide, rect);
  expect(frameRect(wide, IMG.cover, frame)).toEqual({ x: 0, y: 350, w: 350, h: 350 });
  expect(frameRect(wide, IMG.banner, { fs: 1, fx: 0, fy: 1 })).toEqual({ x: 0, y: 450, w: 1000, h: 250 });
});

describe('a photo under the circle', () => {
  const crop = (changes: Partial<Crop> = {}): Crop => ({
    w: 1000,
    h: 500,
    rot: 0,
    z: 1,
    ox: 0,
    oy: 0,
    d: 280,
    ...changes,
  });

  test('covers it, however it is turned', () => {
    expect(crDims(crop())).toEqual({ w: 560, h: 280, k: 0.56 });
    expect(crDims(crop({ rot: 1 }))).toEqual({ w: 280, h: 560, k: 0.56 });
  });

  test('is held where it covers the whole of it', () => {
    const moved = crop({ ox: 200, oy: -3 });
    keepCovered(moved);
    // At 560 by 280 the photo can shift by (560 - 280) / 2 = 140 sideways and not at all up or
    // down. Adding 0 turns the -0 of that clamp into 0, which toEqual tells apart.
    expect([moved.ox, moved.oy + 0]).toEqual([140, 0]);
    crZoom(moved, 2);
    expect(moved.ox).toBe(280);
    moved.oy = -900;
    keepCovered(moved);
    // Twice as large, the photo is 1120 by 560: 280 is within the limit of 420, and -900 stops at
    // -140.
    expect([moved.ox, moved.oy]).toEqual([280, -140]);
    crZoom(moved, 0.5);
    keepCovered(moved);
    expect([moved.z, moved.ox, moved.oy + 0]).toEqual([1, 140, 0]);
    crZoom(moved, 9);
    expect(moved.z).toBe(4);
  });
});
