// Reads markup piece by piece, as a browser does: comments, tags with their attributes, and the text between them. Every
// character is looked at once, so that a text made to stall the reader takes no longer than any other.

export interface Attribute {
  name: string;
  value: string;
  /** Where it stands in the whole text. */
  at: number;
  end: number;
}

export interface Piece {
  kind: 'text' | 'comment' | 'open' | 'close';
  at: number;
  end: number;
  /** Of a tag, in lower case; of a text, the element that makes it plain text (a style, a title), or empty. */
  name: string;
  attributes: Attribute[];
}

/** Elements in which a tag is no tag. */
const PLAIN = new Set(['style', 'title', 'textarea', 'script', 'xmp', 'iframe', 'noembed', 'noframes']);
const TAG_START = /<(\/?)([a-z][^\s/>]*)/iy;
const ATTRIBUTE_NAME = /[\s/]*((?:[^\s/>][^\s/>=]*)?)/y;
const EQUALS = /\s*=\s*/y;
const BARE_VALUE = /[^\s>]*/y;

export function* pieces(text: string): Generator<Piece> {
  let from = 0;
  for (let at = text.indexOf('<'); at !== -1; at = text.indexOf('<', at)) {
    const piece = readMarkup(text, at);
    if (!piece) {
      at++;
      continue;
    }
    if (at > from) yield plain(from, at);
    yield piece;
    at = from = piece.end;
    if (piece.kind === 'open' && PLAIN.has(piece.name)) {
      const close = find(new RegExp(`</${piece.name}(?=[\\s/>])`, 'gi'), text, at);
      const end = close?.index ?? text.length;
      if (end > at) yield plain(at, end, piece.name);
      at = from = end;
    }
  }
  if (from < text.length) yield plain(from, text.length);
}

/** The first opening or closing tag of an element. */
export function firstTag(all: readonly Piece[], kind: 'open' | 'close', name: string): Piece | undefined {
  return all.find((piece) => piece.kind === kind && piece.name === name);
}

/** Puts pieces of text into another one. Those for the same place come out in the order given. */
export function insert(text: string, additions: [at: number, piece: string][]): string {
  let out = '';
  let from = 0;
  for (const [at, piece] of additions.toSorted(([a], [b]) => a - b)) {
    out += text.slice(from, at) + piece;
    from = at;
  }
  return out + text.slice(from);
}

/** The comment or tag that begins here; nothing when the character is only a character. */
function readMarkup(text: string, at: number): Piece | undefined {
  const tag = match(TAG_START, text, at);
  if (tag) return readTag(text, at, tag[1] ? 'close' : 'open', tag[2]!.toLowerCase());
  if (text.startsWith('<!--', at)) {
    // A comment may end with the hyphens that begin it.
    const end = find(/--!?>/g, text, at + 2);
    return comment(at, end ? end.index + end[0].length : text.length);
  }
  if (!/[!?/]/.test(text[at + 1] ?? '')) return undefined;
  const end = text.indexOf('>', at);
  return comment(at, end === -1 ? text.length : end + 1);
}

/** A tag that never ends takes the rest of the text with it. */
function readTag(text: string, at: number, kind: 'open' | 'close', name: string): Piece {
  const attributes: Attribute[] = [];
  let i = at + (kind === 'close' ? 2 : 1) + name.length;
  while (i < text.length) {
    const found = match(ATTRIBUTE_NAME, text, i)!;
    const [all, attribute] = found as unknown as [string, string];
    const start = i + all.length - attribute.length;
    i += all.length;
    if (!attribute) break;
    const equals = match(EQUALS, text, i);
    let value = '';
    if (equals) {
      i += equals[0].length;
      const quote = text[i];
      if (quote === '"' || quote === "'") {
        const end = text.indexOf(quote, i + 1);
        value = text.slice(i + 1, end === -1 ? text.length : end);
        i = end === -1 ? text.length : end + 1;
      } else {
        value = match(BARE_VALUE, text, i)![0];
        i += value.length;
      }
    }
    attributes.push({ name: attribute.toLowerCase(), value, at: start, end: i });
  }
  return { kind, at, end: Math.min(i + 1, text.length), name, attributes };
}

function plain(at: number, end: number, name = ''): Piece {
  return { kind: 'text', at, end, name, attributes: [] };
}

function comment(at: number, end: number): Piece {
  return { kind: 'comment', at, end, name: '', attributes: [] };
}

/** What a sticky pattern matches exactly here. */
function match(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

/** What a global pattern matches from here on. */
function find(pattern: RegExp, text: string, from: number): RegExpExecArray | null {
  pattern.lastIndex = from;
  return pattern.exec(text);
}
