// Whoever draws a view anew while somebody presses something in it takes the element away, and the click with it. What
// nobody has asked for waits until the press is over.

let isDown = false;
let waiting: (() => void)[] = [];

addEventListener('pointerdown', () => void (isDown = true), true);
// A release outside of the window isn't heard. The next event tells.
for (const type of ['pointerup', 'pointercancel', 'pointermove'] as const) {
  addEventListener(type, ({ buttons }) => isDown && !buttons && release(), true);
}

function release(): void {
  isDown = false;
  // The click comes first.
  for (const go of waiting) setTimeout(go);
  waiting = [];
}

export function pressOver(): Promise<void> {
  return new Promise((resolve) => (isDown ? waiting.push(resolve) : resolve()));
}
