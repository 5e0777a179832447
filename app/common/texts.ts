// How a text is found and filled in, in the player and on the artist sites. A text has a key; its table belongs to one
// language, and English stands behind every other one.

/** Texts by key. */
export type TextTable = Readonly<Record<string, string>>;
export type TextParams = Readonly<Record<string, string | number | null | undefined>>;

/** A text of this table. Keys can come from outside, so only what the table itself holds counts. */
export function textIn(table: TextTable | undefined, key: string): string | undefined {
  return table && Object.hasOwn(table, key) ? (table[key] ?? undefined) : undefined;
}

/**
 * The text of the first table that has it, else the key itself; `{name}` gives way to the value of that name. Where one
 * thing is called otherwise than many, the same table's text of `key.one` stands for an `n` of 1.
 */
export function findText(tables: readonly (TextTable | undefined)[], key: string, params?: TextParams): string {
  const table = tables.find((one) => textIn(one, key) !== undefined);
  if (!table) return key;
  const single = String(params?.['n']) === '1' ? textIn(table, `${key}.one`) : undefined;
  return fill(single ?? table[key]!, params);
}

/** A place without a value stays as it is written. */
function fill(text: string, params?: TextParams): string {
  if (!params) return text;
  return text.replace(/\{(\w+)\}/g, (place, name) =>
    String((Object.hasOwn(params, name) ? params[name] : undefined) ?? place),
  );
}

/** The form of a counted text that `n` takes: what stands behind the last dot of its key. */
export function countForm(table: TextTable | undefined, language: string, key: string, n: number): string {
  const form = pluralForm(language, n);
  if (textIn(table, `${key}.${form}`) !== undefined) return form;
  return n === 1 && textIn(table, `${key}.other`) === undefined ? 'one' : 'other';
}

function pluralForm(language: string, n: number): string {
  try {
    return new Intl.PluralRules(language).select(n);
  } catch {
    return n === 1 ? 'one' : 'other';
  }
}
