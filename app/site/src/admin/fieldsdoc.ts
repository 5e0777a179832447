// The list of extra fields that the service defines for songs and sites. It comes from outside, so it is cleaned before
// it is stored: what doesn't follow its form is left out.

import { isObject, type JsonObject, parseJson } from '../common/json.ts';
import { charLen } from '../common/limits.ts';
import type { Names } from '../page/pagedata-types.ts';
import type { Field } from './field-types.ts';

export const FIELDS_MAX_BYTES = 64 * 1024;
const SCHEMA = 'fields-1';
const MAX_VERSION = 2_000_000_000;
const MAX_SINCE = 1_000_000_000;
const MAX_FIELDS = 200;
const MAX_OPTIONS = 50;
const MAX_NAMES = 60;
const MAX_LEVELS = 8;
const LABEL_MAX = 60;
const HELP_MAX = 160;
const TEXT_MAX = 200;
const SELECT_MAX = 5;

/**
 * Two to 32 characters. The same form holds for the keys of fields, of options and of the artist's
 * own notes.
 */
export const FIELD_KEY = /^[a-z][a-z0-9_]{1,31}$/;
const TYPE = /^[a-z][a-z0-9_-]{0,31}$/;
/**
 * Only lower case matches, so `namesOf` lowers the code first: `pt-BR` is kept as `pt-br`.
 */
const LANG = /^[a-z]{2,3}(-[a-z0-9]{2,8})?$/;
const TIME = /^\d{4}-\d\d-\d\dT[\d:.]+Z$/;
const CONTROLS = /[\x00-\x1f\x7f\u2028\u2029]+/g;
/**
 * Must stay without the `g` flag that `CONTROLS` has, since `test` would then carry its position
 * over from one text to the next.
 */
const UNEVEN = /[\x00-\x1f\x7f\u2028\u2029]|\s\s/;

export interface FieldsDoc {
  schema: typeof SCHEMA;
  version: number;
  updated_at?: string;
  fields: Field[];
}

export interface Refusal {
  code: string;
  params?: JsonObject;
}

/** What a type of field has besides what all have; nothing when the field is of no use. */
const TYPES: Record<string, (given: JsonObject) => Partial<Field> | undefined> = {
  // A limit that is missing or out of range falls back to the maximum: 50 stays 50, but 0 and 500
  // become 200.
  text: ({ max_length }) => ({ max_length: isWhole(max_length, 1, TEXT_MAX) ? max_length : TEXT_MAX }),
  number({ min, max, integer }) {
    const least = typeof min === 'number' && Number.isFinite(min) ? min : undefined;
    const most = typeof max === 'number' && Number.isFinite(max) ? max : undefined;
    // Bounds that contradict each other, such as a minimum of 10 and a maximum of 5, are both
    // dropped, because no number could satisfy them.
    const fit = least === undefined || most === undefined || least <= most;
    return {
      ...(fit && least !== undefined && { min: least }),
      ...(fit && most !== undefined && { max: most }),
      ...(integer === true && { integer }),
    };
  },
  // Nothing to add, yet not undefined, which would make `cleanField` drop the field.
  bool: () => ({}),
  select: optionsOf,
  multiselect(given) {
    const { max_select } = given;
    const options = optionsOf(given);
    return options && { ...options, max_select: isWhole(max_select, 1, SELECT_MAX) ? max_select : SELECT_MAX };
  },
};

/** The cleaned document, or why it can't be used. */
export function parseFieldsDoc(text: string): { doc: FieldsDoc } | { error: Refusal } {
  if (new TextEncoder().encode(text).length > FIELDS_MAX_BYTES) return { error: { code: 'err.fields.too_large' } };
  const given = parseJson(text);
  const invalid = { error: { code: 'err.fields.invalid' } };
  // The label of an option is the deepest text of the form, at level 7: document, fields, field,
  // options, option, label, text.
  if (!isObject(given) || !isShallow(given, MAX_LEVELS)) return invalid;
  const { schema, version, updated_at, fields } = given;
  if (schema !== SCHEMA) {
    // An object from JSON may carry a `toString` that isn't a function, and `String` would throw
    // on it. Null also counts as an object here and gives an empty name.
    const named = typeof schema === 'object' ? '' : String(schema ?? '');
    return { error: { code: 'err.fields.schema', params: { schema: cleanText(named, 20) } } };
  }
  if (!isWhole(version, 0, MAX_VERSION) || !Array.isArray(fields)) return invalid;
  const kept = new Map<string, Field>();
  for (const one of fields) {
    const field = isObject(one) ? cleanField(one) : undefined;
    // The first field with a key wins. The limit counts the fields that were kept, so refused ones
    // and duplicates don't use it up.
    if (field && !kept.has(field.key)) kept.set(field.key, field);
    if (kept.size === MAX_FIELDS) break;
  }
  const time = typeof updated_at === 'string' && TIME.test(updated_at) ? { updated_at } : {};
  return { doc: { schema: SCHEMA, version, ...time, fields: [...kept.values()] } };
}

/** A stored document, which was cleaned before it was stored. */
export function readFieldsDoc(text: string): FieldsDoc | null {
  // Only the frame is checked, not each field. A copy under another schema reads as null, as if
  // the site had no definitions.
  const doc = parseJson(text);
  return isObject(doc) && doc['schema'] === SCHEMA && Array.isArray(doc['fields'])
    ? (doc as unknown as FieldsDoc)
    : null;
}

/** A text on one line, without control characters and double spaces. */
export function cleanText(value: unknown, max: number): string {
  if (typeof value !== 'string') return '';
  // Control characters go first because `\s` doesn't match all of them, then runs of space shrink
  // to one: a tab and a line break between two words end up as a single space.
  const even = UNEVEN.test(value) ? value.replace(CONTROLS, ' ').replace(/\s+/g, ' ') : value;
  const text = even.trim();
  // Spreading splits by code point, so the cut can't halve an emoji.
  return charLen(text) > max ? [...text].slice(0, max).join('') : text;
}

function cleanField(given: JsonObject): Field | undefined {
  const { key, scope, type, status, since } = given;
  if (typeof key !== 'string' || !FIELD_KEY.test(key) || typeof type !== 'string' || !TYPE.test(type)) return undefined;
  const label = namesOf(given['label'], LABEL_MAX);
  // English is the one language a label must have; without it the whole field is left out.
  if ((scope !== 'track' && scope !== 'site') || !label.en) return undefined;
  // A type that isn't in `TYPES` doesn't cost the field its place. It is kept with `known` false,
  // and `mergeExt` then refuses values for it.
  const known = Object.hasOwn(TYPES, type);
  const own = known ? TYPES[type]!(given) : {};
  if (!own) return undefined;
  const display = isObject(given['display']) ? given['display'] : {};
  // Members are picked by name and in a fixed order. Unlisted ones vanish, and equal input gives
  // equal JSON, by which `fieldsrefresh.ts` tells whether the document changed.
  return {
    key,
    scope,
    type,
    status: status === 'deprecated' ? status : 'active',
    label: label as Names,
    help: namesOf(given['help'], HELP_MAX),
    display: {
      track_row: display['track_row'] === true,
      detail: display['detail'] === true,
      filter: display['filter'] === true,
      order: isWhole(display['order'], -9999, 9999) ? display['order'] : 0,
    },
    known,
    ...(isWhole(since, 0, MAX_SINCE) && { since }),
    ...own,
  };
}

function optionsOf({ options }: JsonObject): Pick<Field, 'options'> | undefined {
  const kept = new Map<string, Names>();
  for (const one of Array.isArray(options) ? options : []) {
    const key: unknown = isObject(one) ? one['key'] : undefined;
    if (typeof key !== 'string' || !FIELD_KEY.test(key) || kept.has(key)) continue;
    // The key stands in for a missing English label: `sad` with only a German label gets `sad` as
    // its English one, while a given English label replaces it.
    kept.set(key, { en: key, ...namesOf(one.label, LABEL_MAX) });
    if (kept.size === MAX_OPTIONS) break;
  }
  return kept.size > 0 ? { options: [...kept].map(([key, label]) => ({ key, label })) } : undefined;
}

/**
 * Codes that differ only in case fall together, and the later text wins. The limit counts what is
 * left after the filter.
 */
function namesOf(value: unknown, max: number): Partial<Names> {
  const entries = Object.entries(isObject(value) ? value : {})
    .map(([lang, text]): [string, string] => [lang.toLowerCase(), cleanText(text, max)])
    .filter(([lang, text]) => LANG.test(lang) && text !== '');
  return Object.fromEntries(entries.slice(0, MAX_NAMES));
}

function isWhole(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
}

/** Whether nothing in the value lies deeper than `levels`, the value itself being the first. */
function isShallow(value: unknown, levels: number): boolean {
  // Running out of levels ends the descent, so the recursion never goes deeper than the limit,
  // however deep the input is.
  if (levels === 0) return false;
  return typeof value !== 'object' || value === null || Object.values(value).every((one) => isShallow(one, levels - 1));
}
