/*
 * Tests the placement rules with made-up displays and saved values, the first display being the
 * primary one. The table covers position and size; the last test covers the minimum size and the
 * way of a maximised window through saving and back.
 */
import { expect, test } from 'vitest';
import { fit as place, toSave } from './winbounds.ts';

const ONE = { x: 0, y: 0, width: 1920, height: 1040 };
/**
 * Begins where `ONE` ends, so a window can lie across both.
 */
const RIGHT = { ...ONE, x: 1920 };
const LAPTOP = { x: 0, y: 0, width: 1280, height: 680 };
/**
 * Smaller than the minimum of 980 × 640 both ways, and off the origin, so a place that ignored the
 * display's own corner would show.
 */
const TINY = { x: 10, y: 20, width: 900, height: 600 };
/**
 * Takes unknown values, so that text and gaps can stand where numbers belong.
 */
const at = (x: unknown, y: unknown, w: unknown, h: unknown, max?: unknown) => ({ x, y, w, h, max });

// What is saved, the displays, then x, y, width, height.
test.each([
  ['nothing saved', null, [ONE], [240, 70, 1440, 900]],
  ['a laptop at 150 %', null, [LAPTOP], [0, 0, 1280, 680]],
  ['a display below the minimum', null, [TINY], [10, 20, 900, 600]],
  ['on the second display', at(2400, 100, 1200, 800), [ONE, RIGHT], [2400, 100, 1200, 800]],
  ['a quarter still on it', at(3500, 100, 1200, 800), [ONE, RIGHT], [2640, 100, 1200, 800]],
  ['less than a quarter on it', at(3600, 100, 1200, 800), [ONE, RIGHT], [360, 120, 1200, 800]],
  ['its display is gone', at(2400, 100, 1200, 800), [ONE], [360, 120, 1200, 800]],
  ['half on each: the first', at(1320, 50, 1200, 800), [ONE, RIGHT], [720, 50, 1200, 800]],
  ['above the top', at(100, -150, 1200, 800), [ONE], [100, 0, 1200, 800]],
  ['larger than the display', at(0, 0, 3000, 2000), [ONE], [0, 0, 1920, 1040]],
  ['smaller than allowed', at(50, 50, 300, 300), [ONE], [50, 50, 980, 640]],
  ['a size without a place', at(undefined, 5, 1000.4, 700.5), [ONE], [460, 170, 1000, 701]],
  ['a useless width', at(100, 100, 150, 800), [ONE], [240, 70, 1440, 900]],
  ['text for a height', at(100, 100, 1200, '800'), [ONE], [240, 70, 1440, 900]],
  ['a list', [1, 2], [ONE], [240, 70, 1440, 900]],
] as const)('%s', (_name, saved, areas, [x, y, width, height]) => {
  // At x = 3500, 340 of 1200 columns are still on the second display, over a quarter, so the
  // window moves in to 3840 − 1200 = 2640. At 3600 just 240 are left, and it is centred on the
  // first: (1920 − 1200) / 2 = 360.
  expect(place(saved, [...areas], areas[0])).toMatchObject({ x, y, width, height, center: false, max: false });
});

test('the minimum size gives way to a small display, and a maximised window stays one', () => {
  expect(place(null, [TINY], TINY)).toMatchObject({ minWidth: 900, minHeight: 600 });
  // The laptop's 1280 × 680 has room for the minimum, so that stays whole although the default
  // size is cut.
  expect(place(null, [LAPTOP], LAPTOP)).toMatchObject({ minWidth: 980, minHeight: 640 });
  const saved = toSave({ x: 99.6, y: 40, width: 1000, height: 700 }, true);
  expect(saved).toEqual({ x: 100, y: 40, w: 1000, h: 700, max: true });
  // The normal bounds come back along with `max`, so the window has a size to return to when it is
  // no longer maximised.
  expect(place(saved, [ONE], ONE)).toMatchObject({ x: 100, y: 40, width: 1000, height: 700, max: true });
});
