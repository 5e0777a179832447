// Markup that can't be injected into: every value put into an `html` template is escaped, unless it is itself a
// piece of markup made by `html`. Both programs build their pages with it.

/** A piece of finished markup. Only `html` and `trusted` make one. */
export class Markup {
  constructor(readonly text: string) {}
  toString(): string {
    return this.text;
  }
}

export type Insertable = string | number | boolean | null | undefined | Markup | readonly Insertable[];

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** The value as text that is safe between tags and inside quoted attributes; nothing gives the empty text. */
export function esc(value: unknown): string {
  if (value === null || value === undefined) return '';
  return String(value).replace(/[&<>"']/g, (c) => ENTITIES[c]!);
}

/** Markup with its values escaped. Lists are joined; `null`, `undefined`, `false` and `true` insert nothing. */
export function html(parts: TemplateStringsArray, ...values: Insertable[]): Markup {
  let text = parts[0]!;
  for (let i = 0; i < values.length; i++) text += insert(values[i]) + parts[i + 1]!;
  return new Markup(text);
}

/** Marks text from our own files (an icon, a stored page part) as markup. Never call it on anybody's input. */
export function trusted(text: string): Markup {
  return new Markup(text);
}

function insert(value: Insertable): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(insert).join('');
  if (typeof value === 'boolean') return '';
  return esc(value);
}
