// The colours of a picture, as a soft light behind what is about it. The browser could blur the picture itself, and would
// do so again whenever anything on top of it changes, which takes longer than all the rest of the page. Made small and
// large again beforehand, the picture is as soft and costs nothing.

/** So much of the window's width has one colour, but a picture always has some. */
const SPOT = 120;
const LEAST_SPOTS = 6;
/** Large enough to be enlarged to any size without showing it. */
const SIDE = 96;

/** What is behind a picture, by its address: a view that is drawn again has it at once. */
const known = new Map<string, string>();

/** Puts the picture's colours behind the element as soon as it has come. */
export async function shineBehind(element: HTMLElement, picture: HTMLImageElement): Promise<void> {
  const { src } = picture;
  if (!known.has(src)) {
    const isSeen = await picture.decode().then(
      () => true,
      () => false,
    );
    if (picture.src !== src) return;
    if (isSeen) known.set(src, softened(picture) ?? src);
  }
  const colours = known.get(src);
  element.classList.toggle('is-soft', colours !== src);
  if (colours) element.style.setProperty('--tvr-art', `url("${colours}")`);
  else element.style.removeProperty('--tvr-art');
}

/** Nothing for a picture from another site: its colours may be shown, but not read. */
function softened(picture: HTMLImageElement): string | undefined {
  let drawn = resized(picture, Math.max(LEAST_SPOTS, Math.round(innerWidth / SPOT)));
  // Step by step, or the single spots would show.
  while (drawn.width < SIDE) drawn = resized(drawn, Math.min(SIDE, drawn.width * 2));
  try {
    return drawn.toDataURL('image/webp');
  } catch {
    return undefined;
  }
}

function resized(picture: CanvasImageSource, side: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = side;
  const context = canvas.getContext('2d');
  if (context) context.imageSmoothingQuality = 'high';
  context?.drawImage(picture, 0, 0, side, side);
  return canvas;
}
