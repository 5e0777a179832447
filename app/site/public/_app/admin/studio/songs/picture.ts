// The songs' own pictures. Songs and albums have theirs in two sizes, which the site ties together.
import { picturePath } from '../../../shared/samehost.ts';
import { t } from '../../../shared/texts.ts';
import { render } from '../../frame.ts';
import { toast } from '../../notices.ts';
import { action, onEvent } from '../../registry.ts';
import { editImage, pickImage } from '../../site/pictures/images.ts';
import { loaded, type Raw, type Song } from '../../state.ts';
import { change, takeTrack } from './save.ts';

const WEBP = 'image/webp';
const WEB = /^https?:\/\//;

/** The song's own picture, or the service's that stands in for it; empty when there is neither. */
export function trackImgUrl({ id, img, img_v }: Song): string {
  if (img_v) return picturePath(`/i/${encodeURIComponent(id)}?v=${img_v}`);
  const { img_base = '' } = loaded().config;
  return img && WEB.test(img_base) ? `${img_base}${String(img).padStart(5, '0')}.webp` : '';
}

/** The large one goes first, and the small one names it. Without a large one the site keeps the small one alone. */
export async function putPair(base: string, small: Blob, large: Blob | null): Promise<Raw> {
  const sent = large ? await change('PUT', `${base}?s=l`, large, WEBP).catch(() => undefined) : undefined;
  const version = (sent?.['large'] as { v?: string } | undefined)?.v;
  return change('PUT', base, small, { type: WEBP, headers: { 'x-tvr-large': version } });
}

action('timg', ({ dataset }) => pickImage('track', savePicture(dataset['id']!)));

/** Calls the handler with the first file that is dropped on elements with this `data-drop`. */
export function onDrop(kind: string, handler: (file: File, id: string) => unknown): void {
  onEvent('drop', `[data-drop="${kind}"]`, (element, event) => {
    const file = (event as DragEvent).dataTransfer?.files[0];
    if (file) void handler(file, element.dataset['id']!);
  });
}

onDrop('timg', (file, id) => editImage('track', file, savePicture(id)));

function savePicture(id: string) {
  return async (small: Blob, large: Blob | null) => {
    takeTrack(await putPair(`/api/admin/tracks/${id}/image`, small, large));
    render();
    toast(t('studio.saved'));
  };
}

// What takes a file shows it while one is held over it.
onEvent('dragover', '[data-drop]', (element, event) => {
  if ((event as DragEvent).dataTransfer?.types.includes('Files')) element.classList.add('over');
});
onEvent('dragleave', '[data-drop]', (element, event) => {
  if (!element.contains((event as DragEvent).relatedTarget as Node | null)) element.classList.remove('over');
});
onEvent('drop', '[data-drop]', (element) => element.classList.remove('over'));
