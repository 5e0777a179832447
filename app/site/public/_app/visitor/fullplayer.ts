// The player in full, for narrow screens: it comes up from the bar and is pulled down again.
import { closeOnBack } from '../shared/back.ts';
import { shineBehind } from './colours.ts';
import { largePicture } from './page.ts';
import { currentSong, onSong } from './queue.ts';

/** The styles take a little less to move it out of sight. */
const CLOSING_MS = 420;
/** A pull of more than this closes it. */
const PULL = 90;

let full: HTMLElement;
/** What had the focus before. */
let opener: Element | null = null;
let leaveHistory = () => {};

export function setUpFull(element: HTMLElement): void {
  full = element;
  onSong(() => {
    if (isOpen()) showPicture();
  });
  let from: number | undefined;
  let pulled = 0;
  const on = (event: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel', run: (event: TouchEvent) => void) =>
    full.addEventListener(event, run, { passive: true });
  on('touchstart', ({ target, touches }) => {
    const isOwn = (target as Element).matches('input') || full.scrollTop > 0;
    from = isOwn ? undefined : touches[0]?.clientY;
    pulled = 0;
  });
  on('touchmove', ({ touches }) => {
    if (from === undefined) return;
    pulled = Math.max(0, (touches[0]?.clientY ?? from) - from);
    full.style.transition = 'none';
    full.style.transform = pulled > 0 ? `translateY(${pulled}px)` : '';
  });
  on('touchend', () => {
    letGo();
    if (pulled > PULL) closeFull();
    pulled = 0;
  });
  on('touchcancel', letGo);
}

export function openFull(): void {
  if (!currentSong() || isOpen()) return;
  opener = document.activeElement;
  full.hidden = false;
  leaveHistory = closeOnBack(closeFull);
  showPicture();
  requestAnimationFrame(() => {
    full.classList.add('is-open');
    shutOff(true);
    document.body.classList.add('tvr-lock');
    full.querySelector<HTMLElement>('.tvr-fp-close')?.focus();
  });
}

export function closeFull(): void {
  if (full.hidden) return;
  globalThis.TVR_GAMES?.pause();
  letGo();
  full.classList.remove('is-open');
  shutOff(false);
  document.body.classList.remove('tvr-lock');
  setTimeout(() => {
    full.hidden = !isOpen();
  }, CLOSING_MS);
  if (opener instanceof HTMLElement) opener.focus();
  leaveHistory();
}

/** Nothing behind the player can be reached, neither by the keyboard nor by a screen reader; dialogs stand before it. */
function shutOff(isShut: boolean): void {
  for (const part of document.body.children) {
    if (part !== full && !(part instanceof HTMLDialogElement)) (part as HTMLElement).inert = isShut;
  }
}

function isOpen(): boolean {
  return full.classList.contains('is-open');
}

function letGo(): void {
  full.style.transition = full.style.transform = '';
}

/** Fetched only here: most visitors never see the large picture. */
function showPicture(): void {
  const song = currentSong();
  const picture = full.querySelector<HTMLImageElement>('.tvr-fp-art img');
  if (!song || !picture) return;
  const large = largePicture(song);
  picture.hidden = !large;
  if (large && picture.getAttribute('src') !== large) picture.src = large;
  if (large) void shineBehind(full, picture);
  else full.style.removeProperty('--tvr-art');
}
