// Dialogs: the browser's own, so nothing behind an open one can be reached, Escape closes it, and the focus goes back to
// where it was.
import type { Markup } from '../../../../common/html.ts';
import { closeOnBack } from './back.ts';

/** An empty dialog. A press beside its box or on an element with `data-close` closes it. */
export function makeDialog(className: string, content: Markup): HTMLDialogElement {
  const dialog = document.createElement('dialog');
  dialog.className = className;
  dialog.innerHTML = content.text;
  // Whoever selects a text and lets go beside the box hasn't pressed there.
  let beganBeside = false;
  dialog.addEventListener('pointerdown', (event) => {
    beganBeside = isBeside(dialog, event);
  });
  dialog.addEventListener('click', (event) => {
    if ((beganBeside && isBeside(dialog, event)) || (event.target as Element).closest('[data-close]')) dialog.close();
  });
  document.body.append(dialog);
  return dialog;
}

/** A dialog is the box itself, with a margin that belongs to it, or it fills the window and has the box inside. */
export function isBeside(dialog: HTMLDialogElement, { target, clientX: x, clientY: y }: MouseEvent): boolean {
  const { left, right, top, bottom } = dialog.getBoundingClientRect();
  const fillsWindow = left <= 0 && top <= 0;
  return target === dialog && (fillsWindow || x < left || x >= right || y < top || y >= bottom);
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
