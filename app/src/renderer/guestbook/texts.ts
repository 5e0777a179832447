// What the guestbook says when something isn't possible, and how it counts and dates.
import { GUESTBOOK, lengthOf } from '../../../common/guestbook.ts';
import type { Failure } from '../../bridge/kinds.ts';
import { LANG } from '../frame/state.ts';
import { lazy, num, t } from '../frame/text.ts';

/** Messages a day, where the site doesn't say how many it takes. */
const DAILY = 50;

const ERRORS: Record<string, string> = {
  'err.gb.members': 'gb.e.members',
  'err.gb.verify': 'gb.verify_need',
  'err.gb.not_my_artist': 'gb.e.not_my_artist',
  'err.rate_limited': 'gb.e.busy',
  'err.gb.replied': 'gb.no_edit_reply',
  'err.gb.edit_late': 'gb.no_edit_late',
  'err.gb.not_mine': 'gb.e.not_mine',
  'err.gb.no_edit': 'gb.e.no_edit',
  'err.not_found': 'gb.e.gone',
  'err.gb.text': 'gb.e.text',
  'err.gb.link': 'gb.e.link',
  'err.gb.daily_limit': 'gb.e.daily',
  'err.gb.busy': 'gb.e.busy',
  'err.gb.pass': 'gb.e.pass',
  'err.gb.pass_exp': 'gb.e.pass',
  'err.gb.blocked': 'gb.e.blocked',
  'err.gb.off': 'gb.off',
  net: 'gb.e.net',
};

export function errorText({ error, params }: Failure): string {
  const key = Object.hasOwn(ERRORS, error) ? ERRORS[error]! : 'gb.e.fail';
  return t(key, { n: num(Number(params?.['max']) || DAILY) });
}

/** Whether the text can be sent as it is. */
export function fits(text: string): boolean {
  const tidy = text.trim();
  return tidy !== '' && lengthOf(tidy) <= GUESTBOOK.textMax;
}

export function count(text: string): string {
  return `${num(lengthOf(text))} / ${num(GUESTBOOK.textMax)}`;
}

export function isOver(text: string): boolean {
  return lengthOf(text) > GUESTBOOK.textMax;
}

const days = lazy(() => new Intl.DateTimeFormat(LANG, { year: 'numeric', month: 'short', day: 'numeric' }));

export function day(at: string): string {
  const time = Date.parse(at);
  return Number.isNaN(time) ? '' : days().format(time);
}
