// The rules that every skin passes before it is stored: it brings arrangement and style, never code, nothing from other
// servers, and it may not hide who runs the site. A skin may be written to stall the check, so each rule reads the text
// a fixed number of times, however it is made.
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { type Piece, pieces } from './tags.ts';

export const SKIN_MAX_KB = 100;
const SKIN_MAX_BYTES = SKIN_MAX_KB * 1024;
const SKIN_REQUIRED = ['menu', 'content', 'player'];
export const PLACEHOLDER = /\{\{\s*([a-z_]+)\s*\}\}/g;

export const POWERED_BY = `Powered by ${new URL(SERVICE_ORIGIN).hostname}`;

/** The first that fits names the reason of the refusal. */
const SKIN_FORBIDDEN: [what: string, isIn: (skin: string, parts: Piece[]) => boolean][] = [
  ['script', has(/<\s*script\b/i)],
  ['on*=', hasHandler],
  ['javascript:', has(/(?:java|vb)script\s*:/i)],
  ['iframe/object/embed', has(/<\s*(?:iframe|frame|frameset|object|embed|applet)\b/i)],
  ['form/input', has(/<\s*(?:form|input|button|textarea|select)\b/i)],
  ['base/link', has(/<\s*(?:base|link)\b/i)],
  ['meta http-equiv', has(/http-equiv/i)],
  ['@import', has(/@import/i)],
  ['external url()', has(/url\(\s*(?:["']\s*)?(?:https?:)?[\\/]{2}/i)],
  ['external src', has(/\b(?:src|srcset|poster|data)\s*=\s*(?:["']\s*)?(?:https?:)?[\\/]{2}/i)],
  ['expression(', has(/expression\s*\(/i)],
];

/** Elements that show nothing of what stands in them. */
const UNSEEN = ['head', 'template', 'noscript', 'style', 'title'];
const HIDDEN_STYLE = /(?:^|[;\s])(?:display\s*:\s*none|visibility\s*:\s*(?:hidden|collapse))/i;
/** A declaration that takes an element out of sight, wherever it stands in a style sheet. */
const HIDES = new RegExp(
  `(?:^|[;{\\s])(?:${[
    'display\\s*:\\s*none',
    'visibility\\s*:\\s*(?:hidden|collapse)',
    'opacity\\s*:\\s*(?:0+(?:\\.0*)?|\\.0+)%?\\s*(?:!\\s*important\\s*)?(?:;|$)',
    'font-size\\s*:\\s*(?:0+(?:\\.0*)?|\\.0+)(?:px|em|rem|%)?\\s*(?:!\\s*important\\s*)?(?:;|$)',
  ].join('|')})`,
  'gi',
);
const PROTECTED = /tvr-(footer|adminbar|powered)(?![\w-])/;
const MAY_HIDE = /tvr-(?:admin-link|admin-text|footer-text|nbl)(?![\w-])/;

export interface SkinError {
  code: string;
  params: Record<string, string | number>;
}

/** Nothing when the skin passes. */
export function checkSkin(skin: unknown): SkinError | undefined {
  if (typeof skin !== 'string' || skin.trim() === '') return { code: 'err.skin.empty', params: {} };
  if (skin.length > SKIN_MAX_BYTES || new TextEncoder().encode(skin).length > SKIN_MAX_BYTES) {
    return { code: 'err.skin.too_large', params: { max_kb: SKIN_MAX_KB } };
  }
  const names = Array.from(skin.matchAll(PLACEHOLDER), ([, name]) => name);
  for (const name of SKIN_REQUIRED) {
    if (names.filter((other) => other === name).length !== 1) {
      return { code: 'err.skin.placeholder', params: { name: `{{${name}}}` } };
    }
  }
  const what = forbiddenIn(skin);
  return what === undefined ? undefined : { code: 'err.skin.forbidden', params: { what } };
}

/**
 * What a skin of any length holds that none may hold, as it is written or as it is drawn: there a placeholder may leave
 * nothing behind, and what stood on its two sides becomes one word.
 */
export function forbiddenIn(skin: string): string | undefined {
  return forbiddenAsWritten(skin) ?? forbiddenAsWritten(skin.replace(PLACEHOLDER, ''));
}

function forbiddenAsWritten(skin: string): string | undefined {
  const parts = [...pieces(skin)];
  const found = SKIN_FORBIDDEN.find(([, isIn]) => isIn(skin, parts));
  if (found) return found[0];
  return hidesPowered(skin, parts) ? `hiding "${POWERED_BY}"` : undefined;
}

function has(pattern: RegExp): (skin: string) => boolean {
  return (skin) => pattern.test(skin);
}

/** Event attributes of real tags, and whatever looks like one between a `<` and the next `>`. */
function hasHandler(skin: string, parts: Piece[]): boolean {
  if (parts.some((part) => part.attributes.some(({ name }) => /^on[a-z]/.test(name)))) return true;
  return skin.split('>').some((piece) => {
    const start = piece.indexOf('<');
    return start !== -1 && /\son[a-z]+\s*=/i.test(piece.slice(start));
  });
}

function hidesPowered(skin: string, parts: Piece[]): boolean {
  return hidesFooter(skin, parts) || parts.some((part) => part.name === 'style' && hidesByRule(textOf(skin, part)));
}

/** Whether a footer stands in a comment, in an element that shows nothing, or first in one that is hidden. */
function hidesFooter(skin: string, parts: Piece[]): boolean {
  const open = new Map(UNSEEN.map((name) => [name, 0]));
  let hidden = false;
  for (const part of parts) {
    const depth = open.get(part.name);
    if (part.kind === 'open') {
      if (depth !== undefined) open.set(part.name, depth + 1);
      hidden = isHidden(part);
    } else if (part.kind === 'close') {
      if (depth) open.set(part.name, depth - 1);
      hidden = false;
    } else {
      const text = textOf(skin, part);
      const footer = /\{\{\s*footer\s*\}\}/.exec(text);
      if (footer && (part.kind === 'comment' || [...open.values()].some((count) => count > 0))) return true;
      if (footer && hidden && text.slice(0, footer.index).trim() === '') return true;
      hidden = false;
    }
  }
  return false;
}

function isHidden({ attributes }: Piece): boolean {
  return attributes.some(({ name, value }) => name === 'hidden' || (name === 'style' && HIDDEN_STYLE.test(value)));
}

/** Whether a rule of the style sheet hides the footer, the bar around it or the link to the service. */
function hidesByRule(sheet: string): boolean {
  // A rule's declarations end at the first closing brace; rules that open before it share what hides behind them.
  return withoutComments(sheet)
    .split('}')
    .some((piece) => {
      const last = [...piece.matchAll(HIDES)].at(-1);
      if (!last) return false;
      const selectors = piece.slice(0, last.index + 1).split('{');
      return selectors.slice(0, -1).some((selector) => selector.split(',').some(isProtected));
    });
}

function isProtected(selector: string): boolean {
  const named = PROTECTED.exec(selector);
  if (!named) return false;
  const rest = selector.slice(named.index + named[0].length);
  return named[1] === 'powered' || !MAY_HIDE.test(rest) || /tvr-powered(?![\w-])/.test(rest);
}

function withoutComments(sheet: string): string {
  const [first, ...others] = sheet.split('/*');
  let text = first!;
  for (const other of others) {
    const end = other.indexOf('*/');
    // A comment may hold the sign that opens one.
    if (end !== -1) text += ` ${other.slice(end + 2)}`;
  }
  return text;
}

function textOf(skin: string, { at, end }: Piece): string {
  return skin.slice(at, end);
}

export function placeholdersOf(skin: string): Set<string> {
  return new Set(Array.from(skin.matchAll(PLACEHOLDER), ([, name]) => name!));
}
