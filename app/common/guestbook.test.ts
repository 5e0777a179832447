/*
 * Tidies every row of the shared message table, then compares the code `faultIn` finds.
 */
import { expect, test } from 'vitest';
import { faultIn, tidyName, tidyText } from './guestbook.ts';
import { MESSAGES } from './testing/messages.ts';

test.each(MESSAGES)('$what: $code', ({ text, name, code }) => {
  // An absent name stays undefined, which skips the name check.
  expect(faultIn(tidyText(text), name === undefined ? name : tidyName(name))?.code).toBe(code);
});

test('a tidy text has one kind of line end and single empty lines', () => {
  expect(tidyText(' a\r\n\r\n\r\n\r\nb\rc \n')).toBe('a\n\nb\nc');
  expect(tidyName('  Mia \n\t Wind ')).toBe('Mia Wind');
});
