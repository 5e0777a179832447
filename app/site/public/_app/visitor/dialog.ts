// The dialog of the visitor page.
import { html, type Markup } from '../../../../common/html.ts';
import { makeDialog, openDialog } from '../shared/dialogs.ts';
import { t } from '../shared/texts.ts';

let modal: HTMLDialogElement | undefined;

/** Gives the element that holds `body`. `from` gets the focus back. */
export function openModal(title: string, body: Markup, from?: HTMLElement): HTMLElement {
  modal ??= makeModal();
  const part = (name: string) => modal!.querySelector<HTMLElement>(`.tvr-modal-${name}`)!;
  part('title').textContent = title;
  part('body').innerHTML = body.text;
  part('close').ariaLabel = t('modal.close');
  openDialog(modal, from);
  part('box').scrollTop = 0;
  return part('body');
}

/** Whether there was one to close. */
export function closeModal(): boolean {
  if (!modal?.open) return false;
  modal.close();
  return true;
}

function makeModal(): HTMLDialogElement {
  const made = makeDialog(
    'tvr-modal',
    html`<div class="tvr-modal-box"><button type="button" class="tvr-modal-close tvr-tool" data-close>×</button><h2 class="tvr-modal-title tvr-section-title" id="tvr-modal-title"></h2><div class="tvr-modal-body"></div></div>`,
  );
  made.setAttribute('aria-labelledby', 'tvr-modal-title');
  return made;
}
