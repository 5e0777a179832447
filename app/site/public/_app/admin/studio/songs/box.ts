// The dialogs of both tabs: one at a time, made anew for each use.
import type { Markup } from '../../../../../../common/html.ts';
import { makeDialog, openDialog } from '../../../shared/dialogs.ts';

/** Its heading has the id `box-title`. */
export function openBox(from: HTMLElement | undefined, className: string, content: Markup): HTMLDialogElement {
  const dialog = makeDialog(`dialog stu-box ${className}`, content);
  dialog.setAttribute('aria-labelledby', 'box-title');
  dialog.addEventListener('close', () => dialog.remove());
  openDialog(dialog, from);
  return dialog;
}

export function closeBox(): void {
  document.querySelector<HTMLDialogElement>('dialog.stu-box')?.close();
}
