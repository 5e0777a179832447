// Short notices: what was done, and what went wrong where no place on the screen is nearer.
import { noticesIn } from '../shared/notices.ts';
import type { SiteError } from '../shared/tvr.ts';
import { S } from './state.ts';

const SHOWN_MS = 2500;
const ERROR_MS = 6000;

const place = () => document.getElementById('toast');
const notices = noticesIn(place);

/** Takes the notice away that is shown. */
export const hush = notices.clear;

export function toast(text: string, isError = false): void {
  const element = place();
  // As a pop-over it lies above open dialogs, and above those opened since the last notice.
  if (element?.matches(':popover-open')) element.hidePopover();
  element?.showPopover();
  notices.show(text, isError ? 'err' : 'on', isError ? ERROR_MS : SHOWN_MS);
}

/** Says what went wrong. What isn't the site's refusal is a fault of ours, and goes to the console as well. */
export function fail(error: unknown): void {
  // The login that has taken the screen's place says it already.
  if (!S.state && (error as SiteError)?.code === 'err.auth.required') return;
  toast(errorText(error), true);
}

export function errorText(error: unknown): string {
  const refusal = error as SiteError | null;
  if (!refusal?.code) console.error(error);
  return TVR.errText(refusal);
}
