// From a canvas to what the site stores.
import { Refusal } from '../../../shared/request.ts';

const QUALITIES = [0.88, 0.8, 0.7, 0.6, 0.5, 0.4, 0.3];
/** Fainter pixels have no say in the average colour. */
const LEAST_ALPHA = 128;

/** The best WebP file that isn't larger than that. What it throws has a text: `errorText` gives it. */
export async function toWebp(canvas: HTMLCanvasElement, maxKb: number): Promise<Blob> {
  for (const quality of QUALITIES) {
    const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/webp', quality));
    if (file?.type !== 'image/webp') throw new Refusal(0, 'img.no_webp');
    if (file.size <= maxKb * 1024) return file;
  }
  throw new Refusal(0, 'img.still_big', { kb: maxKb });
}

/** As `#rrggbb`; empty when there is nothing to see. */
export function avgColor(canvas: HTMLCanvasElement): string {
  const { data } = penOf(canvas).getImageData(0, 0, canvas.width, canvas.height);
  const sum = [0, 0, 0];
  let count = 0;
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < LEAST_ALPHA) continue;
    for (const channel of [0, 1, 2]) sum[channel]! += data[at + channel]!;
    count++;
  }
  if (count === 0) return '';
  return `#${sum
    .map((all) =>
      Math.round(all / count)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;
}

export function makeCanvas(w: number, h: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(w));
  canvas.height = Math.max(1, Math.round(h));
  return canvas;
}

export function penOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  return pen;
}
