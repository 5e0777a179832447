// The dialog of the visitor page, and what every window over the page needs.
import { html, type Markup } from '../../../../common/html.ts';
import { t } from './page.ts';

/** Windows that are open, the uppermost last. */
const windows: HTMLElement[] = [];
let modal: HTMLElement | undefined;
/** Gets the focus back. */
let opener: HTMLElement | undefined;

/** Nothing behind the uppermost window can be reached, neither by the keyboard nor by a screen reader. */
export function setWindow(element: HTMLElement, isOpen: boolean): void {
  const at = windows.indexOf(element);
  if (at >= 0) windows.splice(at, 1);
  if (isOpen) windows.push(element);
  const top = windows.at(-1);
  for (const part of document.body.children) (part as HTMLElement).inert = top !== undefined && part !== top;
}

/** Gives the element that holds `body`. */
export function openModal(title: string, body: Markup, from?: HTMLElement): HTMLElement {
  modal ??= makeModal();
  opener = from;
  const part = (name: string) => modal!.querySelector<HTMLElement>(`.tvr-modal-${name}`)!;
  part('title').textContent = title;
  part('body').innerHTML = body.text;
  part('close').ariaLabel = t('modal.close');
  modal.hidden = false;
  setWindow(modal, true);
  modal.querySelector('.tvr-modal-box')!.scrollTop = 0;
  part('close').focus();
  return part('body');
}

/** Whether there was one to close. */
export function closeModal(): boolean {
  if (!modal || modal.hidden) return false;
  modal.hidden = true;
  setWindow(modal, false);
  opener?.focus();
  return true;
}

function makeModal(): HTMLElement {
  const made = document.createElement('div');
  made.className = 'tvr-modal';
  made.role = 'dialog';
  made.ariaModal = 'true';
  made.setAttribute('aria-labelledby', 'tvr-modal-title');
  made.innerHTML =
    html`<div class="tvr-modal-box"><button type="button" class="tvr-modal-close tvr-tool">×</button><h2 class="tvr-modal-title tvr-section-title" id="tvr-modal-title"></h2><div class="tvr-modal-body"></div></div>`.text;
  made.addEventListener('click', ({ target }) => {
    if (target === made || (target as Element).closest('.tvr-modal-close')) closeModal();
  });
  document.body.append(made);
  return made;
}
