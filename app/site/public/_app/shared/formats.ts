// How times, numbers and sizes are written in the language shown.
import type {} from './tvr.ts';

const COMPACT_FROM = 10_000;
/** Only digits and what divides them: the language has no short form for large numbers. */
const ONLY_DIGITS = /^[\d .,'’\u00a0\u202f]+$/;

/** Minutes and seconds: `3:07`. */
export function clock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** A moment with its day: `12/31, 09:05 PM`. */
export function fmtClock(iso: string): string {
  const at = new Date(iso);
  if (Number.isNaN(at.getTime())) return '';
  try {
    return at.toLocaleString(TVR.lang, { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' });
  } catch {
    return iso;
  }
}

export function fmtNum(n: number): string {
  try {
    return n.toLocaleString(TVR.lang);
  } catch {
    return String(n);
  }
}

/** Large counts are short where the language has a way to say so: `12.3K`. */
export function fmtCount(n: number): string {
  const whole = fmtNum(n);
  if (n < COMPACT_FROM) return whole;
  try {
    const short = n.toLocaleString(TVR.lang, { notation: 'compact', maximumSignificantDigits: 3 });
    return ONLY_DIGITS.test(short) ? whole : short;
  } catch {
    return whole;
  }
}

/** A size in the units that storage is sold in: 1 KB is 1,000 bytes. */
export function fmtBytes(n: number): string {
  if (n >= 1e9) return `${(n / 1e9).toFixed(2)} GB`;
  if (n >= 1e6) return `${(n / 1e6).toFixed(1)} MB`;
  return n >= 1e3 ? `${Math.round(n / 1e3)} KB` : `${n} B`;
}
