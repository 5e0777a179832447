// The artist's own fields of a song, as chips behind its genres.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { labelOf } from '../shared/texts.ts';
import { page } from './page.ts';

/**
 * Two to 32 characters. The key also becomes part of a class name, which this keeps to small
 * letters, digits and underscores.
 */
const FIELD_KEY = /^[a-z][a-z0-9_]{1,31}$/;

export function fieldChips({ ext }: PageTrack): Markup | undefined {
  if (!ext) return undefined;
  // Chips follow the order of the fields, not that of the song's values, and one field may give
  // several. Only the song's own keys count, so a field called `constructor` doesn't pick up an
  // inherited value.
  return html`${fieldKeys()
    .filter((key) => Object.hasOwn(ext, key))
    .flatMap((key) =>
      textsOf(key, ext[key]).map(
        (text) =>
          html`<span class="tvr-ext is-${key}" title="${labelOf(page.data.fields[key]?.label, key)}">${text}</span>`,
      ),
    )}`;
}

function fieldKeys(): string[] {
  const fields = page.data.fields ?? {};
  // A missing or unreadable order counts as 0, and fractions are cut off: 2.9 is 2. Fields with
  // the same place are sorted by key, so the result is stable.
  const place = (key: string) => Math.trunc(Number(fields[key]?.order)) || 0;
  return Object.keys(fields)
    .filter((key) => FIELD_KEY.test(key))
    .sort((a, b) => place(a) - place(b) || (a < b ? -1 : 1));
}

function textsOf(key: string, value: unknown): string[] {
  // The field exists because the keys come from fieldKeys.
  const { type, label, opts = {} } = page.data.fields[key]!;
  // An option without an entry of its own is labelled from its name.
  const option = (name: string) => labelOf(Object.hasOwn(opts, name) ? opts[name] : undefined, name);
  if (type === 'multiselect' && Array.isArray(value)) return value.map((name) => option(String(name)));
  if (type === 'select' && typeof value === 'string') return [option(value)];
  if (type === 'text' && typeof value === 'string') return [value];
  if (type === 'number' && typeof value === 'number') return [`${labelOf(label, key)} ${value}`];
  if (type === 'bool' && value === true) return [labelOf(label, key)];
  // A value that doesn't fit its field's type gives no chip, and neither does a `bool` that is
  // false.
  return [];
}
