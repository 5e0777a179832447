// What the records of a catalog have to be, so that the page can show them. One that isn't would stop every view that
// meets it.
import type { Snapshot } from '../../common/snapshot.ts';

type Check = (value: unknown) => boolean;
type Form = { needed: Record<string, Check>; other: Record<string, Check> };

const text: Check = (value) => typeof value === 'string';
const number: Check = (value) => typeof value === 'number';
const id: Check = (value) => Number.isInteger(value) && (value as number) > 0;
const list: Check = Array.isArray;

const FORMS = {
  tracks: {
    needed: { id, t: text, u: text },
    other: {
      a: text,
      s: number,
      g: list,
      m: list,
      l: list,
      d: number,
      f: number,
      i: text,
      il: text,
      ly: text,
      c: text,
    },
  },
  sites: {
    needed: { id, n: text },
    other: { a: text, u: text, i: text, d: text, c: text, cc: text, g: list, f: number, p: text, sns: list, ads: list },
  },
  albums: {
    needed: { id, t: text },
    other: { s: number, a: text, tr: list, f: number, i: text, c: text, d: text, l: text },
  },
  playlists: { needed: { id, t: text }, other: { tr: list, f: number, i: list, l: text } },
  members: { needed: { n: text }, other: { h: text, a: text, u: text } },
} satisfies { [K in keyof Snapshot]?: Form };

/** Takes the records out that the page couldn't show, and answers whether there were any. */
export function dropBroken(snapshot: Snapshot): boolean {
  let broken = false;
  for (const [name, form] of Object.entries(FORMS) as [keyof typeof FORMS, Form][]) {
    const records: unknown = snapshot[name];
    if (records === undefined) continue;
    const sound = Array.isArray(records) ? records.filter(fits(form)) : [];
    if (Array.isArray(records) && sound.length === records.length) continue;
    broken = true;
    Object.assign(snapshot, { [name]: sound });
  }
  return broken;
}

/** A field that isn't needed may be missing, or null. */
function fits({ needed, other }: Form) {
  const must = Object.entries(needed);
  const may = Object.entries(other);
  return (record: Record<string, unknown> | null) =>
    typeof record === 'object' &&
    record !== null &&
    must.every(([field, check]) => check(record[field])) &&
    may.every(([field, check]) => record[field] === undefined || record[field] === null || check(record[field]));
}
