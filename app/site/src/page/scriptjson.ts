// JSON that stands in a script element of a page, and can't end it.

const SIGNS: Record<string, string> = { '<': '\\u003c', '\u2028': '\\u2028', '\u2029': '\\u2029' };

export function scriptJson(data: unknown): string {
  return JSON.stringify(data).replace(/[<\u2028\u2029]/g, (sign) => SIGNS[sign]!);
}
