// Every picture of the site is made here: the artist picks a file, frames it, and gets it as WebP in the sizes that the
// site takes. The file itself never leaves the browser.
//
//   pickImage('cover', async (small, large) => { … upload … });
//   editImage('track', droppedFile, async (small, large) => …);
//
// The dialog stays open until the upload is through, and says what went wrong with it.
import { t } from '../../../shared/texts.ts';
import { toast } from '../../notices.ts';
import { openCropper } from './cropper.ts';
import { openImgEditor } from './editor.ts';
import type { Kind } from './geometry.ts';

/** `large` is null where the kind or the source has none. Only profile pictures come with their average colour. */
export type OnDone = (small: Blob, large: Blob | null, color: string) => unknown;

const TYPES = 'image/jpeg,image/png,image/webp,image/gif,image/avif,.jpg,.jpeg,.png,.webp,.gif';
const MAX_MB = 10;

/** Lets the artist choose a file. */
export function pickImage(kind: Kind, onDone: OnDone): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = TYPES;
  input.addEventListener('change', () => {
    const file = input.files?.[0];
    if (file) void editImage(kind, file, onDone);
  });
  input.click();
}

/** The same with a file that is there already. */
export async function editImage(kind: Kind, file: File, onDone: OnDone): Promise<void> {
  if (!file.type.startsWith('image/')) return toast(t('img.bad_type'), true);
  if (file.size > MAX_MB * 1024 * 1024) return toast(t('img.too_big', { mb: MAX_MB }), true);
  const picture = new Image();
  picture.src = URL.createObjectURL(file);
  const isReadable = await picture.decode().then(
    () => picture.naturalWidth > 0,
    () => false,
  );
  if (!isReadable) {
    URL.revokeObjectURL(picture.src);
    return toast(t('img.bad_type'), true);
  }
  if (kind === 'profile') openCropper(picture, onDone);
  else openImgEditor(kind, picture, onDone);
}
