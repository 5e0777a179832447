// What passes over the page: one dialog, one pop-up and one toast at a time, and questions that wait for their answer.
// Dialogs are the browser's own modal ones, so the rest of the page is out of reach while one is open and the focus
// returns to where it was.
import { html, type Markup } from '../../../common/html.ts';
import { type IconName, icon } from '../icons.ts';
import { $ } from './text.ts';

const TOAST_MS = 1800;
/** How near a pop-up comes to its button and to the edge of the window. */
const POP_GAP = 6;
const EDGE = 10;
/** A long list stands nearer to the edge. It leaves so much of the window free below it, but has at least so much room. */
const LIST = { edge: 8, below: 120, least: 220 };

export type DialogOptions = {
  icon?: IconName;
  h: string;
  /** An empty line parts paragraphs. */
  b: string;
  note?: string;
  check?: string;
  checkNote?: string;
  no?: string;
  yes: string;
  onYes?: (checked: boolean) => void;
  /** After either button or a click beside the box; not after Escape. */
  onClose?: (ok: boolean, checked: boolean) => void;
};

let dlgEl: HTMLDialogElement | undefined;
let popEl: HTMLElement | undefined;
let popButton: HTMLElement | undefined;
let toastTimer: ReturnType<typeof setTimeout>;

/** A box with an icon, texts and one or two buttons. */
export function dialog(options: DialogOptions): void {
  const { h, b, note, check, checkNote, no, yes } = options;
  const back = openDlg(
    html`${icon(options.icon ?? 'i-globe')}<h2>${h}</h2>${paragraphs(b)}${note && html`<p class="note">${note}</p>`}${
      check && html`<label class="check"><input type="checkbox" class="box"><span>${check}</span></label>`
    }${check && checkNote && html`<p class="note">${checkNote}</p>`}<div class="dlg-acts">${
      no && html`<button class="btn plain" data-dlg="no">${no}</button>`
    }<button class="btn primary" data-dlg="yes">${yes}</button></div>`,
    () => end(false),
  );
  const end = (ok: boolean) => {
    const checked = back.querySelector<HTMLInputElement>('.check input')?.checked ?? false;
    closeDlg();
    options.onClose?.(ok, checked);
    if (ok) options.onYes?.(checked);
  };
  for (const button of back.querySelectorAll<HTMLElement>('[data-dlg]')) {
    button.addEventListener('click', () => end(button.dataset['dlg'] === 'yes'));
  }
  (back.querySelector<HTMLElement>('[data-dlg="yes"]') ?? back.querySelector('button'))?.focus();
}

/** Opens a dialog with content of the caller's own, in place of the one on screen. Answers the backdrop. */
export function openDlg(content: Markup, onBeside: () => void = closeDlg, cls = ''): HTMLDialogElement {
  closeDlg();
  const back = modal('dlg-back', `dlg ${cls}`, content);
  dlgEl = back;
  onPressBeside(back, onBeside);
  back.addEventListener('cancel', (event) => {
    event.preventDefault();
    if (dlgEl === back) closeDlg();
  });
  return back;
}

/** Hears of clicks beside the box. Text that is selected in it may be let go there. */
export function onPressBeside(back: HTMLDialogElement, step: () => void): void {
  let pressed: EventTarget | null = null;
  back.addEventListener('pointerdown', ({ target }) => {
    pressed = target;
  });
  back.addEventListener('click', ({ target }) => {
    if (target === back && pressed === back) step();
  });
}

/** Takes the dialog away without telling anybody. */
export function closeDlg(): void {
  const back = dlgEl;
  dlgEl = undefined;
  back?.close();
  back?.remove();
}

/** A question that stays until a button answers it. `danger` marks a step that can't be undone. */
export function ask(title: string, body: string, yes: string, no?: string, danger = false): Promise<boolean> {
  const box = modal(
    'mm-modal',
    'mm-box dlg',
    html`<h2>${title}</h2>${paragraphs(body)}<div class="dlg-acts ask"><button class="btn ${
      danger ? 'danger confirm' : 'primary'
    }" data-answer="yes">${yes}</button>${no && html`<button class="btn plain" data-answer="no">${no}</button>`}</div>`,
  );
  // Without the second listener Chromium closes the box at the second press of Escape.
  box.addEventListener('cancel', (event) => event.preventDefault());
  box.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') event.preventDefault();
  });
  box.querySelector<HTMLElement>('[data-answer="yes"]')?.focus();
  return new Promise((resolve) => {
    for (const button of box.querySelectorAll<HTMLElement>('[data-answer]')) {
      button.addEventListener('click', () => {
        box.close();
        box.remove();
        resolve(button.dataset['answer'] === 'yes');
      });
    }
  });
}

/** Opens a small menu under a button, in place of the one on screen. Its class list gets `pop` and `cls`. */
export function openPop(content: Markup, button: HTMLElement, cls = ''): HTMLElement {
  closePop();
  const pop = document.createElement('div');
  pop.className = `pop ${cls}`;
  pop.innerHTML = content.text;
  popEl = pop;
  popButton = button;
  // Inside a dialog the rest of the page can't be reached.
  (button.closest('dialog') ?? document.body).append(pop);
  button.setAttribute('aria-expanded', 'true');
  placePop(pop, button);
  pop.querySelector<HTMLElement>('button, a, input, [tabindex]')?.focus({ preventScroll: true });
  return pop;
}

/** Puts a pop-up that is in the page already under its button, or over it where there is no room. */
export function placePop(pop: HTMLElement, button: HTMLElement): void {
  const at = button.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = pop;
  const x = Math.min(innerWidth - width - EDGE, Math.max(EDGE, at.right - width));
  const below = at.bottom + POP_GAP;
  const y = below + height > innerHeight - EDGE ? Math.max(EDGE, at.top - POP_GAP - height) : below;
  pop.style.left = `${x}px`;
  pop.style.top = `${y}px`;
}

/** Puts the open pop-up with a long list below the left end of what opened it. */
export function placeUnder(pop: HTMLElement, anchor: HTMLElement): void {
  const { left, bottom } = anchor.getBoundingClientRect();
  pop.style.left = `${Math.max(LIST.edge, Math.min(left, innerWidth - pop.offsetWidth - LIST.edge))}px`;
  pop.style.top = `${bottom + POP_GAP}px`;
  pop.style.maxHeight = `${Math.max(LIST.least, innerHeight - bottom - LIST.below)}px`;
}

/** The button of the open pop-up, so that a second press can close it. */
export function popOf(): HTMLElement | undefined {
  return popEl && popButton;
}

export function closePop(): void {
  if (!popEl) return;
  const held = popEl.contains(document.activeElement);
  popEl.remove();
  popEl = undefined;
  popButton?.removeAttribute('aria-expanded');
  if (held) popButton?.focus({ preventScroll: true });
}

/** A short notice above the player bar. The latest one wins. */
export function toast(message: string, ms = TOAST_MS): void {
  const element = $('toast');
  // Shown anew it lies above an open dialog.
  element.hidePopover();
  element.showPopover();
  element.textContent = message;
  element.classList.add('on');
  clearTimeout(toastTimer);
  toastTimer = setTimeout(() => element.classList.remove('on'), ms);
}

/** A box of its own, which stays whatever else opens. The caller takes it away. */
export function modal(backClass: string, boxClass: string, content: Markup): HTMLDialogElement {
  const back = document.createElement('dialog');
  back.className = backClass;
  back.innerHTML = html`<div class="${boxClass}">${content}</div>`.text;
  const title = back.querySelector('h2');
  if (title) back.setAttribute('aria-label', title.textContent ?? '');
  document.body.append(back);
  back.showModal();
  return back;
}

function paragraphs(text: string): Markup[] {
  return text.split(/\n\s*\n/).map((paragraph) => html`<p>${paragraph}</p>`);
}
