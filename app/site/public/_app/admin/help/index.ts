// Help on the admin screen: whatever carries `data-help` gets a "?", which explains it in a few plain words. F1 does the
// same for the control that has the focus, so that nobody has to tab past all the question marks.
import { html, type Markup } from '../../../../../common/html.ts';
import { isBeside, makeDialog, openDialog } from '../../shared/dialogs.ts';
import { icon } from '../../shared/icons.ts';
import { packs } from '../../shared/packs.ts';
import { t } from '../../shared/texts.ts';
import { loadPack } from '../fixed.ts';
import { rich } from '../site/lines.ts';
import './help.css';

/** What an explanation can have, in its order on the screen. */
const PARTS = ['what', 'when', 'click', 'care', 'like'] as const;
const FAILED = 'The help text could not be loaded. Check your internet and press ? again.';
const NAME_MAX = 60;
/** Around a mark, where a press still counts. */
const ROOM = 6;

type Texts = { [Part in (typeof PARTS)[number]]?: string };
type Entry = Texts & { t: string };
/** The entries of a language by their keys; `_ui` holds its headings. */
type Book = Readonly<Record<string, Entry>> & { _ui?: Texts & { close?: string } };

declare global {
  /** The files of help texts put themselves in here. */
  var TVRHelp: { add(language: string, book: Book): void };
}

const books = new Map<string, Book>();
globalThis.TVRHelp = { add: (language, book) => void books.set(language, book) };

// The question marks

/** By what they explain. */
const marks = new Map<HTMLElement, HTMLButtonElement>();

/** Sections are drawn again and again, so the marks follow whatever is on the page. */
export function startHelp(): void {
  let isDue = false;
  const later = () => {
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(() => {
      isDue = false;
      mark();
      // The marks themselves are no reason to look again.
      watcher.takeRecords();
    });
  };
  const watcher = new MutationObserver(later);
  watcher.observe(document.body, { childList: true, subtree: true, attributeFilter: ['hidden'] });
  document.fonts.addEventListener('loadingdone', later);
  for (const type of ['resize', 'toggle', 'pointerover', 'focusin']) addEventListener(type, later, { capture: true });
  // Inside a summary or a form a press would do more than ask for help.
  addEventListener('click', press, { capture: true });
  addEventListener('keydown', (event) => {
    const focused = document.activeElement;
    const asked = event.key === 'F1' && [...marks].find(([element]) => isAbout(element, focused));
    if (!asked) return;
    event.preventDefault();
    void open(asked[1], focused as HTMLElement);
  });
  later();
}

function isAbout(element: HTMLElement, focused: Element | null): boolean {
  const label = element.closest('label');
  return element.contains(focused) || (label !== null && label.control === focused);
}

function mark(): void {
  for (const [element, button] of marks) {
    if (element.isConnected && button.isConnected) continue;
    button.remove();
    marks.delete(element);
  }
  for (const element of document.querySelectorAll<HTMLElement>('[data-help]')) {
    const button = marks.get(element) ?? add(element);
    button.title = t('help.q');
    button.ariaLabel = `${button.title} — ${nameOf(element)}`;
  }
  place();
}

/** It stands behind what it explains, and behind a label: within one it would become a part of the field's name. */
function add(element: HTMLElement): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'hq';
  button.tabIndex = -1;
  button.textContent = '?';
  if (element.matches('summary, #lang-pick')) element.append(button);
  else (element.closest('label') ?? element).after(button);
  marks.set(element, button);
  return button;
}

function nameOf(element: HTMLElement): string {
  // The text of a list of choices is all of them.
  const { ariaLabel, textContent, title } = element.querySelector('select') ?? element;
  const name = (ariaLabel || textContent?.trim() || element.getAttribute('placeholder') || title)
    .replace(/\s+/g, ' ')
    .replace(/ ?\?$/, '')
    .trim();
  return name.length > NAME_MAX ? `${name.slice(0, NAME_MAX - 1)}…` : name;
}

/** Over the corner of a control, or at the end of a text. A mark takes no room, so nothing moves when it appears. */
function place(): void {
  const moves = [...marks].map(([element, button]) => {
    const isThere = element.checkVisibility({ visibilityProperty: true });
    const { x, y } = isThere ? spotOf(element, button) : { x: 0, y: 0 };
    const now = button.getBoundingClientRect();
    const { style } = button;
    const [left, top] = [style.left, style.top].map((set) => Number.parseFloat(set) || 0) as [number, number];
    return { style, isThere, left: left + x - now.x, top: top + y - now.y };
  });
  for (const { style, isThere, left, top } of moves) {
    style.visibility = isThere ? '' : 'hidden';
    if (isThere) Object.assign(style, { left: `${left}px`, top: `${top}px` });
  }
}

function spotOf(element: HTMLElement, { offsetHeight: size }: HTMLElement): { x: number; y: number } {
  const box = element.getBoundingClientRect();
  const most = document.documentElement.clientWidth - size - ROOM;
  if (element.matches('[data-help-after], input, div')) {
    return { x: Math.min(box.right - 12, most), y: box.top - size / 2 };
  }
  const text = document.createRange();
  text.selectNodeContents(element);
  if (element.lastElementChild?.matches('.hq')) text.setEndBefore(element.lastElementChild);
  const end = [...text.getClientRects()].at(-1) ?? box;
  return { x: Math.min(end.right + ROOM, most), y: (end.top + end.bottom - size) / 2 };
}

// The explanation

let dialog: HTMLDialogElement | undefined;
/** The mark that the dialog is about. */
let asked: HTMLButtonElement | undefined;

function press(event: MouseEvent): void {
  const target = event.target as Element;
  const button = target.closest<HTMLButtonElement>('.hq');
  if (button) {
    event.preventDefault();
    event.stopPropagation();
    void open(button);
  } else if (dialog && isBeside(dialog, event)) {
    // Behind the dialog may be another question.
    const before = asked;
    dialog.close();
    const next = document.elementFromPoint(event.clientX, event.clientY)?.closest<HTMLButtonElement>('.hq');
    if (next && next !== before) void open(next);
  }
}

/** `from` gets the focus back. */
async function open(button: HTMLButtonElement, from: HTMLElement = button): Promise<void> {
  const element = [...marks].find(([, one]) => one === button)?.[0];
  if (!element) return;
  const key = element.dataset['help']!;
  const name = nameOf(element);
  dialog ??= makeDialog('dialog help', html``);
  asked = button;
  dialog.innerHTML = content(name, html`<p role="status">…</p>`).text;
  openDialog(dialog, from);
  dialog.addEventListener(
    'close',
    () => {
      asked = undefined;
    },
    { once: true },
  );
  const [own, english] = [await bookOf(TVR.lang), books.get('en')];
  const book = own?.[key] ? own : (english ?? (await bookOf('en')));
  if (asked !== button) return;
  const entry = book?.[key];
  const ui = own?._ui ?? book?._ui;
  dialog.innerHTML = content(
    entry?.t ?? name,
    entry ? html`${sections(entry, ui)}` : html`<p role="alert">${FAILED}</p>`,
    ui?.close,
  ).text;
}

function content(title: string, body: Markup, close = t('gal.close')): Markup {
  return html`<header><h2>${title}</h2><button type="button" class="icon" data-close aria-label="${close}" title="${close}">${icon('close', 'sic')}</button></header>${body}`;
}

function sections(entry: Entry, headings?: Texts): Markup[] {
  return PARTS.flatMap((part) => {
    const text = entry[part];
    if (!text) return [];
    return html`<section class="${part}"><h3>${part === 'like' && icon('tip', 'sic')}${headings?.[part]}</h3><p>${rich(text)}</p></section>`;
  });
}

async function bookOf(language: string): Promise<Book | undefined> {
  if (!books.has(language) && packs['lang-help'].includes(language)) await loadPack('lang-help', language);
  return books.get(language);
}
