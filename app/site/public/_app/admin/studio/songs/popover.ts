// The small boxes under a control. One is open at a time. Whoever leaves it, by a press beside it, a second one on its
// control, Escape or another tab, keeps what was chosen in it.
import type { Markup } from '../../../../../../common/html.ts';
import { fail } from '../../notices.ts';
import { onLoad, onLogout } from '../../registry.ts';
import { S } from '../../state.ts';

interface Open {
  box: HTMLElement;
  /** Its control, which may have been drawn again. */
  control: string;
  save?: () => unknown;
}

const EDGE = 10;
const GAP = 6;

let open: Open | undefined;
/** What was chosen when the session had ended. */
let unsaved: (() => unknown)[] = [];
/** The control of the box that was open when the last press began. The press has closed it. */
let pressed = '';

document.addEventListener(
  'pointerdown',
  ({ target }) => {
    pressed = open && (target as Element).closest(open.control) ? open.control : '';
  },
  true,
);

/** Nothing opens when the control's box was open. `save` is called when the artist leaves the box. */
export function openPop(
  from: HTMLElement,
  content: Markup,
  { className = '', save }: { className?: string; save?: () => unknown } = {},
): HTMLElement | undefined {
  const control = selectorOf(from);
  const isSecond = control === pressed || control === open?.control;
  pressed = '';
  flushPop();
  if (isSecond) return undefined;
  const box = document.createElement('div');
  box.className = `stu-pop ${className}`;
  box.popover = 'auto';
  box.role = 'dialog';
  box.innerHTML = content.text;
  box.ariaLabel = box.querySelector('h3')?.firstChild?.textContent ?? (from.ariaLabel || from.textContent);
  box.addEventListener('beforetoggle', ({ newState }) => {
    if (newState === 'closed') void left(box);
  });
  document.body.append(box);
  open = { box, control, save };
  box.showPopover();
  place(box, from);
  lightControl();
  (box.querySelector<HTMLElement>('input, .on') ?? box.querySelector('button'))?.focus({ preventScroll: true });
  return box;
}

/** Closes it and saves. */
export function flushPop(): void {
  open?.box.hidePopover();
}

/** Closes it; what was chosen is dropped or done otherwise. */
export function closePop(): void {
  if (open) open.save = undefined;
  flushPop();
}

/** The open box's control stays lit, also when it was drawn anew. */
export function lightControl(): void {
  for (const lit of document.querySelectorAll('#panel [aria-expanded=true]')) lit.removeAttribute('aria-expanded');
  if (open) document.querySelector(open.control)?.setAttribute('aria-expanded', 'true');
}

onLogout(closePop);

// After the login it is saved.
onLoad(() => {
  const saves = unsaved;
  unsaved = [];
  for (const save of saves) void keep(save);
});

async function left(box: HTMLElement): Promise<void> {
  if (open?.box !== box) return;
  const { save, control } = open;
  const hadFocus = box.contains(document.activeElement);
  open = undefined;
  lightControl();
  // The browser is still closing it.
  await Promise.resolve();
  box.remove();
  if (hadFocus && document.activeElement === document.body) {
    document.querySelector<HTMLElement>(control)?.focus({ preventScroll: true });
  }
  // Until the site has answered, the control shows what was there before.
  const waiting = document.querySelector(control);
  waiting?.setAttribute('aria-busy', 'true');
  if (save) await keep(save);
  waiting?.removeAttribute('aria-busy');
}

async function keep(save: () => unknown): Promise<void> {
  try {
    await save();
  } catch (error) {
    if (!S.state) unsaved.push(save);
    fail(error);
  }
}

/** Under its control, or above it where there is no room. */
function place(box: HTMLElement, control: HTMLElement): void {
  const { left, top, bottom } = control.getBoundingClientRect();
  const { clientWidth, clientHeight } = document.documentElement;
  const x = Math.min(clientWidth - box.offsetWidth - EDGE, Math.max(EDGE, left));
  const below = bottom + GAP;
  const isLow = below + box.offsetHeight > clientHeight - EDGE;
  const y = isLow ? Math.max(EDGE, top - box.offsetHeight - GAP) : below;
  Object.assign(box.style, { left: `${x + scrollX}px`, top: `${y + scrollY}px` });
}

function selectorOf({ dataset }: HTMLElement): string {
  const { act, id, op } = dataset;
  return [`[data-act="${act}"]`, id && `[data-id="${id}"]`, op && `[data-op="${op}"]`].filter(Boolean).join('');
}
