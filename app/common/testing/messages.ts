// Messages for a guestbook with what is wrong with them. The site, its pages and the player are held to the same table.
import type { Fault } from '../guestbook.ts';

/**
 * A row without `code` asserts that `faultIn` finds nothing.
 */
export interface MessageCase {
  what: string;
  /**
   * Raw, as typed: the test tidies it first, so outer spaces don't count towards the limit.
   */
  text: string;
  /** Members write without giving one. */
  name?: string;
  /** Nothing where the message is fine. */
  code?: Fault['code'];
}

/**
 * Short and without a dot, so in the rows that use it only the text can be at fault.
 */
const NAME = 'Mia';

/**
 * Lengths count code points: 500 notes are 1000 UTF-16 units and still fit, 501 don't. The name is
 * checked before the text and links come last, so the row with both empty expects `err.gb.name`. A
 * dot makes an address only between a letter or digit and at least two Latin letters: `1.2` and
 * `e.g.` pass, `example.com` doesn't. Korean right after `tide.example` still ends the word,
 * because `\b` knows only ASCII letters, digits and the underscore.
 */
export const MESSAGES: readonly MessageCase[] = [
  { what: '500 emoji', text: '🎵'.repeat(500), name: '🌊'.repeat(20) },
  { what: '501 emoji', text: '🎵'.repeat(501), name: NAME, code: 'err.gb.text' },
  { what: '501 letters', text: 'a'.repeat(501), name: NAME, code: 'err.gb.text' },
  { what: 'spaces around what fits', text: `  ${'a'.repeat(500)}\n\n`, name: `  ${'b'.repeat(20)} ` },
  { what: 'only spaces', text: ' \n ', name: NAME, code: 'err.gb.text' },
  { what: 'no name', text: 'Hello', name: ' ', code: 'err.gb.name' },
  { what: 'a name of 21', text: 'Hello', name: 'b'.repeat(21), code: 'err.gb.name' },
  { what: 'the name before the text', text: '', name: '', code: 'err.gb.name' },
  { what: 'a version', text: 'Great, version 1.2', name: NAME },
  { what: 'a number', text: '3.5 stars', name: NAME },
  { what: 'dots', text: 'Wait... what?! e.g. this, at 9 p.m.', name: NAME },
  { what: 'sentences without a space, in another script', text: '좋아요.감사합니다', name: NAME },
  { what: 'a bare address', text: 'see example.com', name: NAME, code: 'err.gb.link' },
  { what: 'an address in a sentence', text: '내 노래는tide.example에서', name: NAME, code: 'err.gb.link' },
  { what: 'an address in another script', text: 'песни.com', name: NAME, code: 'err.gb.link' },
  { what: 'an encoded ending', text: 'a.xn--p1ai', name: NAME, code: 'err.gb.link' },
  { what: 'capitals', text: 'HTTPS:example', name: NAME, code: 'err.gb.link' },
  { what: 'www', text: 'WWW.1', name: NAME, code: 'err.gb.link' },
  { what: 'slashes', text: 'either//or', name: NAME, code: 'err.gb.link' },
  { what: 'an address as a name', text: 'Hello', name: 'tide.example', code: 'err.gb.link' },
  { what: 'a member’s address', text: 'ftp:files', code: 'err.gb.link' },
  { what: 'a member’s message', text: 'Hello\n\n\n\nagain' },
];
