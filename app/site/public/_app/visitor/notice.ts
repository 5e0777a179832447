// The short notices above the player bar.
import { page, t } from './page.ts';

const TOAST_MS = 2000;

let timer: ReturnType<typeof setTimeout> | undefined;
/** A song that can't be played is told until the next one starts; nothing else is said meanwhile. */
let isUnavailable = false;

export function toast(text: string): void {
  const place = noticePlace();
  if (!place || isUnavailable) return;
  clearToast();
  place.textContent = text;
  // Only after the browser has seen the element without the class does its animation start anew.
  void place.offsetWidth;
  place.classList.add('is-toast');
  timer = setTimeout(clearToast, TOAST_MS);
}

export function clearToast(): void {
  clearTimeout(timer);
  const place = noticePlace();
  place?.classList.remove('is-toast');
  if (place && !isUnavailable) place.textContent = '';
}

export function tellUnavailable(): void {
  clearToast();
  isUnavailable = true;
  labelNotice();
}

export function clearNotice(): void {
  isUnavailable = false;
  clearToast();
}

/** After a change of language. */
export function labelNotice(): void {
  const place = noticePlace();
  if (place && isUnavailable) place.textContent = t('player.unavailable');
}

function noticePlace(): HTMLElement | null | undefined {
  return page.player?.querySelector<HTMLElement>('.tvr-player-notice');
}
