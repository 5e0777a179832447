// The values of the extra fields: what the artist may enter, what the public catalog carries of it, and what the rows of
// songs show. Beside them stands what the artist notes for himself, which no definition governs and nobody else sees.

import { fail, invalid } from '../common/answers.ts';
import { isObject, type JsonObject } from '../common/json.ts';
import { charLen } from '../common/limits.ts';
import type { ExtValues, PageField } from '../page/pagedata-types.ts';
import type { Field, Scope } from './field-types.ts';
import { cleanText, FIELD_KEY, type FieldsDoc } from './fieldsdoc.ts';

/** The most bytes that the values of one song, and those of the site, take as JSON. */
const EXT_MAX: Record<Scope, number> = { track: 1024, site: 2048 };
/**
 * Counted in UTF-8 bytes of the JSON, while the limit for a single note below counts the units of
 * a JavaScript string.
 */
const LOCAL_MAX = 4096;
const LOCAL_TEXT_MAX = 1000;
const MAX_PATCH = 64;
const TEXT_MAX = 200;
const SELECT_MAX = 5;

type ExtValue = ExtValues[string];
/** Without a value the field is to be cleared. */
type Checked = { value?: ExtValue; error?: undefined } | { error: 'err.ext.value' | 'err.ext.too_long' };

/**
 * One shared answer for a value that breaks the rules of its field. `extForCatalog` also takes it
 * for a key without a usable definition.
 */
const BAD: Checked = { error: 'err.ext.value' };

const CHECKS: Record<string, (field: Field, value: unknown) => Checked> = {
  text({ max_length = TEXT_MAX }, value) {
    if (typeof value !== 'string') return BAD;
    // The limit here is far above what a field allows, so a text that is too long is reported
    // below instead of being cut: 250 letters in a field of 200 give `err.ext.too_long`.
    const text = cleanText(value, 100_000);
    // Spaces alone come out of the cleaning as an empty text and clear the field.
    if (text === '') return {};
    return charLen(text) > max_length ? { error: 'err.ext.too_long' } : { value: text };
  },
  number({ min = -Infinity, max = Infinity, integer }, value) {
    const fits = typeof value === 'number' && Number.isFinite(value) && value >= min && value <= max;
    return fits && (!integer || Number.isInteger(value)) ? { value } : BAD;
  },
  bool: (_field, value) => (typeof value === 'boolean' ? { value } : BAD),
  select: (field, value) => (isOption(field, value) ? { value } : BAD),
  multiselect(field, value) {
    if (!Array.isArray(value) || value.length > (field.max_select ?? SELECT_MAX)) return BAD;
    // An option given twice makes the set smaller than the list, 1 against 2 for `['sad', 'sad']`,
    // and the whole value is refused.
    const distinct = new Set(value).size === value.length;
    return distinct && value.every((one) => isOption(field, one)) ? { value: [...value] } : BAD;
  },
};

/**
 * An index by key for each document, built at the first lookup. It hangs on the identity of the
 * object, so the fields of a document mustn't change after that.
 */
const byKey = new WeakMap<FieldsDoc, Map<string, Field>>();

export function fieldOf(doc: FieldsDoc, key: string): Field | undefined {
  let fields = byKey.get(doc);
  if (!fields) {
    fields = new Map(doc.fields.map((field) => [field.key, field]));
    byKey.set(doc, fields);
  }
  return fields.get(key);
}

/**
 * Emptiness is settled before the type, so the checks by type never see null or an empty list.
 * `false` and 0 aren't empty and go on to their check.
 */
export function checkValue(field: Field, value: unknown): Checked {
  const isEmpty = value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);
  if (isEmpty) return {};
  // A type can be a word like `constructor`, which a plain lookup would find on the object's
  // prototype.
  return Object.hasOwn(CHECKS, field.type) ? CHECKS[field.type]!(field, value) : BAD;
}

/** The stored values with the given ones over them; nothing when none is left. */
export function mergeExt(
  stored: JsonObject | undefined,
  patch: unknown,
  doc: FieldsDoc | null,
  scope: Scope,
): JsonObject | undefined {
  if (patch === undefined) return stored;
  if (!isObject(patch) || Object.keys(patch).length > MAX_PATCH) invalid('ext');
  // An empty patch passes even where the site has no definitions, because this stands before the
  // check for them.
  if (Object.keys(patch).length === 0) return stored;
  if (!doc) fail(409, 'err.fields.none');
  // The stored object stays untouched. Only keys in the patch are checked, so a stored value whose
  // definition is gone survives.
  const values = new Map(Object.entries(stored ?? {}));
  for (const [key, given] of Object.entries(patch)) {
    const field = fieldOf(doc, key);
    // A key of the other scope gets the same answer as one without a definition. It is cut because
    // nothing has limited its length yet.
    if (field?.scope !== scope) fail(422, 'err.ext.unknown_field', { key: key.slice(0, 32) });
    if (!field.known) fail(422, 'err.ext.unsupported', { key });
    const checked = checkValue(field, given);
    if (checked.error) fail(422, checked.error, { key, max: field.max_length ?? field.max_select ?? '' });
    const { value } = checked;
    // Clearing comes before the check for deprecated fields, so their old values can still be
    // removed.
    if (value === undefined) {
      values.delete(key);
      continue;
    }
    // A deprecated field takes its stored value sent back, but no new one. The comparison is by
    // JSON, so the same options in another order count as a change.
    const changed = JSON.stringify(value) !== JSON.stringify(values.get(key));
    if (changed && field.status === 'deprecated') fail(422, 'err.ext.deprecated', { key });
    values.set(key, value);
  }
  const merged = Object.fromEntries(values);
  // Stored and new values count together, so a small patch can fail on a song that is nearly full.
  if (jsonBytes(merged) > EXT_MAX[scope]) fail(422, 'err.ext.too_large', { max_kb: EXT_MAX[scope] / 1024 });
  return values.size > 0 ? merged : undefined;
}

/** What the artist notes for himself, as a whole; nothing when it is empty. */
export function vLocal(value: unknown): JsonObject | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isObject(value)) invalid('local');
  const kept: JsonObject = {};
  for (const [key, note] of Object.entries(value)) {
    if (!FIELD_KEY.test(key)) invalid('local');
    if (note === null || note === '') continue;
    if (typeof note === 'string') kept[key] = note.slice(0, LOCAL_TEXT_MAX);
    else if (typeof note === 'boolean' || Number.isFinite(note)) kept[key] = note;
    else invalid('local');
  }
  // Measured after the cutting: four notes of 1000 ASCII letters with short keys fit, five don't.
  if (jsonBytes(kept) > LOCAL_MAX) fail(422, 'err.ext.too_large', { max_kb: LOCAL_MAX / 1024 });
  return Object.keys(kept).length > 0 ? kept : undefined;
}

/** The values that the public catalog carries. Without definitions nobody can tell a bad one, so all go out. */
export function extForCatalog(stored: unknown, doc: FieldsDoc | null, scope: Scope): JsonObject | undefined {
  if (!isObject(stored)) return undefined;
  const values = Object.entries(stored).flatMap(([key, value]): [string, unknown][] => {
    if (!doc) return FIELD_KEY.test(key) && value !== null ? [[key, value]] : [];
    const field = fieldOf(doc, key);
    // Definitions can change after a value was stored, so it is checked again here, and one that
    // no longer fits is left out without an error.
    const checked = field?.known && field.scope === scope ? checkValue(field, value) : BAD;
    return checked.error || checked.value === undefined ? [] : [[key, checked.value]];
  });
  const all = Object.fromEntries(values);
  // All or nothing: values that are too large together are withheld as a whole, not trimmed.
  return values.length > 0 && jsonBytes(all) <= EXT_MAX[scope] ? all : undefined;
}

/** How the extra fields show in the rows of songs. */
export interface PageExt {
  valuesOf(ext: unknown): ExtValues | undefined;
  /** Labels of all fields and options that `valuesOf` gave out. */
  labels(): Record<string, PageField>;
}

/**
 * `valuesOf` records in `used` what it gives out and `labels` reads that record, so `labels` has
 * to be called after the last row.
 */
export function pageExt(doc: FieldsDoc | null): PageExt {
  const rows = (doc?.fields ?? []).filter(
    ({ known, scope, display }) => known && scope === 'track' && display.track_row,
  );
  const used = new Map<Field, Set<unknown>>();
  return {
    valuesOf(ext) {
      if (!isObject(ext)) return undefined;
      const shown: ExtValues = {};
      for (const field of rows) {
        // Missing, empty and invalid values become `false` here and are skipped like a real
        // `false`. A bool therefore shows only when it is true, while the number 0 does show.
        const { value = false } = Object.hasOwn(ext, field.key) ? withoutError(checkValue(field, ext[field.key])) : {};
        if (value === false) continue;
        shown[field.key] = value;
        const options = used.get(field) ?? new Set();
        for (const option of [value].flat()) options.add(option);
        used.set(field, options);
      }
      return Object.keys(shown).length > 0 ? shown : undefined;
    },
    labels: () =>
      Object.fromEntries(
        [...used].map(([{ key, type, label, display, options }, chosen]): [string, PageField] => {
          // Options keep the order of the definition, whatever order the rows used them in.
          const opts = options?.filter((option) => chosen.has(option.key)).map((option) => [option.key, option.label]);
          return [key, { type, label, order: display.order, ...(opts && { opts: Object.fromEntries(opts) }) }];
        }),
      ),
  };
}

function withoutError(checked: Checked): { value?: ExtValue } {
  return checked.error ? {} : checked;
}

function isOption({ options = [] }: Field, value: unknown): value is string {
  return typeof value === 'string' && options.some(({ key }) => key === value);
}

function jsonBytes(value: object): number {
  return new TextEncoder().encode(JSON.stringify(value)).length;
}
