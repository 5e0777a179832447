// The picture that lies beside a song's audio, in the sizes that the site takes: its middle, as a square.
import { IMG, LARGE_KB, lgSize } from '../../site/pictures/geometry.ts';
import { makeCanvas, penOf, toWebp } from '../../site/pictures/webp.ts';

const { w: SMALL, kb: SMALL_KB } = IMG.track;

/** Nothing when the browser can't read the file. A large picture exists only of a large one. */
export async function imgFiles(file: File): Promise<{ small: Blob; large: Blob | null } | undefined> {
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return undefined;
  try {
    const side = lgSize('track', Math.min(picture.width, picture.height));
    const small = await toWebp(square(picture, SMALL), SMALL_KB);
    const large = side ? await toWebp(square(picture, side), LARGE_KB).catch(() => null) : null;
    return { small, large };
  } catch {
    return undefined;
  } finally {
    picture.close();
  }
}

function square(picture: ImageBitmap, side: number): HTMLCanvasElement {
  const { width, height } = picture;
  const source = Math.min(width, height);
  const canvas = makeCanvas(side, side);
  const [x, y] = [(width - source) / 2, (height - source) / 2];
  penOf(canvas).drawImage(picture, x, y, source, source, 0, 0, side, side);
  return canvas;
}
