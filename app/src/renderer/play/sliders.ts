// Bars that the pointer drags: the seek bar, the volume, and whatever else has a place between 0 and 1.

/**
 * Lets the pointer drag a horizontal bar. `onMove` hears the fraction under the pointer from the first touch on,
 * `onEnd` the last one.
 */
export function dragBar(bar: HTMLElement, onMove: (at: number) => void, onEnd: (at: number) => void): void {
  bar.addEventListener('pointerdown', (down) => {
    if (down.button !== 0) return;
    const { left, width } = bar.getBoundingClientRect();
    const at = (event: PointerEvent) => Math.min(1, Math.max(0, (event.clientX - left) / width));
    const move = (event: PointerEvent) => onMove(at(event));
    const end = (event: PointerEvent) => {
      bar.removeEventListener('pointermove', move);
      bar.removeEventListener('pointerup', end);
      bar.removeEventListener('pointercancel', end);
      bar.classList.remove('is-drag');
      onEnd(at(event));
    };
    bar.setPointerCapture(down.pointerId);
    bar.classList.add('is-drag');
    bar.addEventListener('pointermove', move);
    bar.addEventListener('pointerup', end);
    bar.addEventListener('pointercancel', end);
    move(down);
  });
}

/** The same for the keyboard: `onStep` hears by how many steps to go on, `onTo` the end that was asked for. */
export function keyBar(bar: HTMLElement, onStep: (steps: number) => void, onTo: (at: 0 | 1) => void): void {
  const keys: Record<string, () => void> = {
    ArrowRight: () => onStep(1),
    ArrowUp: () => onStep(1),
    ArrowLeft: () => onStep(-1),
    ArrowDown: () => onStep(-1),
    PageUp: () => onStep(4),
    PageDown: () => onStep(-4),
    Home: () => onTo(0),
    End: () => onTo(1),
  };
  bar.addEventListener('keydown', (event) => {
    const key = keys[event.key];
    if (!key || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    key();
  });
}
