// A list is sent as a whole. Whoever read it before somebody else changed it would take that change back. So a request may
// say in `was` what it knew, in the same form as the new values, and is refused when that isn't so any more.
import { fail } from '../common/answers.ts';
import { isObject, type JsonObject } from '../common/json.ts';

/** Programs that send no `was` change what there is. */
export function asKnown(record: object, { was }: JsonObject): void {
  if (!isSame(record, was)) fail(409, 'err.conflict');
}

/** A list that isn't there is an empty one. */
function isSame(now: unknown, known: unknown): boolean {
  if (!isObject(known)) return known === undefined || JSON.stringify(now ?? []) === JSON.stringify(known ?? []);
  return Object.entries(known).every(([name, value]) => isSame(isObject(now) ? now[name] : undefined, value));
}
