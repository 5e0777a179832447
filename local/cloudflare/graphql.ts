// As much of GraphQL as the analytics queries of the artist sites use: named fields with arguments and inner fields.

export type Field = { name: string; alias: string; args: Record<string, Value>; fields: Field[] };
export type Value = string | number | Value[] | { [name: string]: Value };

/**
 * Sticky, so each match must begin exactly where the last one ended, and an unknown character
 * can't be skipped. Variables and fragments have no token here and are refused.
 */
const TOKEN = /\s*("(?:[^"\\]|\\.)*"|-?\d+(?:\.\d+)?|[A-Za-z_]\w*|[{}()[\]:,])/y;

/** The fields that a query asks for. Throws when it can't be read. */
export function parseQuery(query: string): Field[] {
  const tokens: string[] = [];
  // The expression is shared between calls and still holds the end of the previous query.
  TOKEN.lastIndex = 0;
  for (let at = 0; query.slice(at).trim(); at = TOKEN.lastIndex) {
    const token = TOKEN.exec(query)?.[1];
    if (!token) throw new Error(`Syntax error near "${query.slice(at, at + 20).trim()}"`);
    // Commas mean nothing in GraphQL: `[1, 2]` and `[1 2]` read the same.
    if (token !== ',') tokens.push(token);
  }
  let next = 0;
  const take = (wanted?: string) => {
    const token = tokens[next++];
    if (token === undefined || (wanted && token !== wanted))
      throw new Error(`Syntax error: expected ${wanted ?? 'more'}`);
    return token;
  };

  const value = (): Value => {
    const token = take();
    if (token === '{') return named();
    if (token === '[') {
      const list: Value[] = [];
      // If the bracket never closes, `value` runs out of tokens and throws, so the loop ends.
      while (tokens[next] !== ']') list.push(value());
      take(']');
      return list;
    }
    // Bare words stay strings, `true` included, so `datetime_DESC` reads the same with or without
    // quotes.
    return /^["\d-]/.test(token) ? (JSON.parse(token) as Value) : token;
  };
  // Serves objects and argument lists, which differ only in their end. The opening token must be
  // taken already; of a repeated name the last value stays.
  const named = (end = '}') => {
    const values: Record<string, Value> = {};
    while (tokens[next] !== end) {
      const name = take();
      take(':');
      values[name] = value();
    }
    take(end);
    return values;
  };
  const fields = (): Field[] => {
    const list: Field[] = [];
    take('{');
    while (tokens[next] !== '}') {
      const alias = take();
      // `ops: requests` has the alias `ops`; a lone `requests` is both alias and name.
      let name = alias;
      if (tokens[next] === ':') {
        take(':');
        name = take();
      }
      let args = {};
      if (tokens[next] === '(') {
        take('(');
        args = named(')');
      }
      list.push({ name, alias, args, fields: tokens[next] === '{' ? fields() : [] });
    }
    take('}');
    return list;
  };

  if (tokens[next] === 'query') {
    take();
    // The name of a query is optional and isn't kept.
    if (tokens[next] !== '{') take();
  }
  const all = fields();
  if (next < tokens.length) throw new Error('Syntax error: text after the query');
  return all;
}
