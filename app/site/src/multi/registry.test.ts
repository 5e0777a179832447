/*
 * Checks how a title becomes a site's name, which names count as one, and how the cookie carries
 * it.
 */
import { expect, test } from 'vitest';
import { isSiteName, randName, SITE_COOKIE, slugName } from './registry.ts';

// Decomposing `É` leaves an accent that turns into a dash, hence `e-bb`; in `Café` that dash is
// last and goes. The 39 letters with ` b` are cut after the dash, which is then dropped.
test.each([
  ['Wind Harp', 'wind-harp'],
  ['  ~Ébb & Flow!  ', 'e-bb-flow'],
  ['Café', 'cafe'],
  ['ＷＩＮＤ', 'wind'],
  ['바람', ''],
  [undefined, ''],
  [`${'a'.repeat(39)} b`, 'a'.repeat(39)],
  ['x'.repeat(50), 'x'.repeat(40)],
])('%s makes the name %s', (text, name) => {
  expect(slugName(text)).toBe(name);
});

test.each(['a', 'wind--2', '0', 'a'.repeat(40), randName()])('%s is the name of a site', (name) => {
  expect(isSiteName(name)).toBe(true);
});

test.each(['', '-a', 'a-', 'A', 'a_b', 'a.b', 'a/b', 'a\n', 'a'.repeat(41), null, ['a']])('%j is none', (name) => {
  expect(isSiteName(name)).toBe(false);
});

test('the cookie is only sent over https where the site has it', () => {
  expect(SITE_COOKIE('wind', new URL('http://127.0.0.1/'))).not.toContain('Secure');
  expect(SITE_COOKIE('', new URL('https://wind.test/'))).toBe('tvr_site=; Path=/; Max-Age=0; SameSite=Lax; Secure');
});
