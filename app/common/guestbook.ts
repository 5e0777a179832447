// The rules for what people write into a guestbook. The site holds to them; the pages and the player ask them first, so
// that nobody has to send a message to learn what is wrong with it.

export const GUESTBOOK = { nameMax: 20, textMax: 500 } as const;

/** A beginning that only addresses have, or a word that ends like a host name: `tide.example`. */
const LINK = /https?:|ftp:|\/\/|www\.|[\p{L}\p{M}\p{N}-]\.(?:[a-z]{2,24}|xn--[a-z0-9-]+)\b/iu;

/** The code is a text key. */
export interface Fault {
  code: 'err.gb.name' | 'err.gb.text' | 'err.gb.link';
  params?: { max: number };
}

/** What is wrong with a message, if anything. Both texts are tidy already; members write without giving a name. */
export function faultIn(text: string, name?: string): Fault | undefined {
  if (name !== undefined && !fits(name, GUESTBOOK.nameMax)) {
    return { code: 'err.gb.name', params: { max: GUESTBOOK.nameMax } };
  }
  if (!fits(text, GUESTBOOK.textMax)) return { code: 'err.gb.text', params: { max: GUESTBOOK.textMax } };
  return hasLink(text) || hasLink(name ?? '') ? { code: 'err.gb.link' } : undefined;
}

/** The text as it is kept: one kind of line end, no more than one empty line in a row. */
export function tidyText(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

export function tidyName(name: string): string {
  return name.replace(/\s+/g, ' ').trim();
}

/** Characters as their writer counts them: most emoji are one, though a text field's `maxlength` counts two. */
export function lengthOf(text: string): number {
  return [...text].length;
}

export function hasLink(text: string): boolean {
  return LINK.test(text);
}

function fits(text: string, max: number): boolean {
  const length = lengthOf(text);
  return length > 0 && length <= max;
}
