// The worker that takes a new catalog apart for the page.
import type { CatalogFile } from '../catalog/bridge.ts';
import { partsOf } from './frame/reader.ts';

addEventListener('message', ({ data }: MessageEvent<CatalogFile>) => {
  for (const part of partsOf(data)) postMessage(part);
});
