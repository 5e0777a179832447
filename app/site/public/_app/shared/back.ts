// On a phone, Back closes what lies over the page before it leaves the page. Each such window has a step of its own in
// the browser's history, at the same address.

/** The screens that are taken for a phone's. */
export const NARROW = '(max-width: 733px)';

interface Layer {
  step: number;
  close(): void;
}

/** The uppermost is the last. */
const layers: Layer[] = [];

/** `close` is called when the visitor goes back. Gives what to call once the window has closed in any other way. */
export function closeOnBack(close: () => void): () => void {
  if (!matchMedia(NARROW).matches) return () => {};
  const layer = { step: Math.random(), close };
  try {
    history.pushState({ ...history.state, layer: layer.step }, '');
  } catch {
    // A page without an address of its own has no steps either.
    return () => {};
  }
  layers.push(layer);
  addEventListener('popstate', closeLeft);
  return () => {
    const at = layers.indexOf(layer);
    if (at < 0) return;
    layers.splice(at, 1);
    if (currentStep() === layer.step) history.back();
  };
}

/** Closes every window above the step that the browser went to. */
function closeLeft(): void {
  const stays = layers.findIndex(({ step }) => step === currentStep()) + 1;
  for (const layer of layers.splice(stays).reverse()) layer.close();
}

function currentStep(): unknown {
  return (history.state as { layer?: unknown } | null)?.layer;
}
