// Whoever has just written something leaves it by pressing the next thing, and the field is saved. Were the screen drawn
// anew at that moment, the browser would drop the click, or the focus on its way to the next field, together with the
// element that it was meant for. So drawing waits until the mouse button is up.

let isDown = false;
let waiting: (() => void) | undefined;

addEventListener(
  'mousedown',
  ({ button }) => {
    isDown = button === 0;
  },
  true,
);
// An open list of choices may keep the release to itself. The next event tells.
for (const type of ['mouseup', 'mousemove', 'keydown'] as const) {
  addEventListener(type, (event) => isDown && !('buttons' in event && event.buttons) && release(), true);
}

function release(): void {
  isDown = false;
  // The click comes first.
  if (waiting) setTimeout(waiting);
  waiting = undefined;
}

/** Whether the drawing has to wait. Then everything is drawn when the press is over. */
export function afterPress(drawAll: () => void): boolean {
  if (isDown) waiting = drawAll;
  return isDown;
}

/** For what follows the leaving of a field: the browser is only on its way to the next one. */
export function focusMoved(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}
