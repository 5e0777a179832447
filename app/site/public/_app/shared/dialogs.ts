// Dialogs: the browser's own, so nothing behind an open one can be reached, Escape closes it, and the focus goes back to
// where it was.
import type { Markup } from '../../../../common/html.ts';
import { closeOnBack } from './back.ts';

/** An empty dialog. A press beside its box or on an element with `data-close` closes it. */
export function makeDialog(className: string, content: Markup): HTMLDialogElement {
  const dialog = document.createElement('dialog');
  dialog.className = className;
  dialog.innerHTML = content.text;
  dialog.addEventListener('click', ({ target }) => {
    if (target === dialog || (target as Element).closest('[data-close]')) dialog.close();
  });
  document.body.append(dialog);
  return dialog;
}

/** `from` gets the focus back. */
export function openDialog(dialog: HTMLDialogElement, from?: HTMLElement): void {
  if (dialog.open) return;
  from?.focus({ preventScroll: true });
  dialog.showModal();
  dialog.addEventListener(
    'close',
    closeOnBack(() => dialog.close()),
    { once: true },
  );
}
