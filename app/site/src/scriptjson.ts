// JSON that stands in a script element of a page, and can't end it.

const SIGNS: Record<string, string> = { '<': '\\u003c', '\u2028': '\\u2028', '\u2029': '\\u2029' };
const AT_ONCE = 50;

export function scriptJson(data: unknown): string {
  return JSON.stringify(data).replace(/[<\u2028\u2029]/g, (sign) => SIGNS[sign]!);
}

/** The same as bytes. Lists are written in parts, since one long text takes several times as long to make as many short. */
export function scriptBytes(data: object): Uint8Array {
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [];
  const write = (text: string) => parts.push(encoder.encode(text));
  for (const [key, value] of Object.entries(data)) {
    if (value === undefined) continue;
    write(`${parts.length > 0 ? ',' : '{'}${scriptJson(key)}:`);
    if (!Array.isArray(value)) {
      write(scriptJson(value));
      continue;
    }
    for (let i = 0; i < value.length; i += AT_ONCE) {
      write((i > 0 ? ',' : '[') + scriptJson(value.slice(i, i + AT_ONCE)).slice(1, -1));
    }
    write(value.length > 0 ? ']' : '[]');
  }
  write(parts.length > 0 ? '}' : '{}');
  return joinBytes(parts);
}

export function joinBytes(parts: readonly Uint8Array[]): Uint8Array {
  const all = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}
