// The short notices above the player bar.
import { noticesIn } from '../shared/notices.ts';
import { t } from '../shared/texts.ts';
import { page } from './page.ts';

const TOAST_MS = 2000;

const notices = noticesIn(noticePlace);
/** A song that can't be played is told until the next one starts; nothing else is said meanwhile. */
let isUnavailable = false;

export function toast(text: string): void {
  if (!isUnavailable) notices.show(text, 'is-toast', TOAST_MS);
}

export function tellUnavailable(): void {
  notices.clear();
  isUnavailable = true;
  labelNotice();
}

export function clearNotice(): void {
  notices.clear();
  const place = noticePlace();
  if (place && isUnavailable) place.textContent = '';
  isUnavailable = false;
}

/** After a change of language. */
export function labelNotice(): void {
  const place = noticePlace();
  if (place && isUnavailable) place.textContent = t('player.unavailable');
}

function noticePlace(): HTMLElement | null | undefined {
  return page.player?.querySelector<HTMLElement>('.tvr-player-notice');
}
