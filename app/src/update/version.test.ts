/*
 * Tests how versions are ordered and which catalog records count as installers. Two valid records,
 * one per platform, are the base; the refusal cases each spoil one field, so a null can be put
 * down to that field.
 */
import { expect, test, vi } from 'vitest';

vi.mock('electron', () => ({ app: {} }));
const { latestOf, verCmp } = await import('./version.ts');

test.each([
  ['1.2', '1.13', 1],
  ['1.13', '1.2', -1],
  ['1.10', '1.1', 0],
  ['1.5', '1.05', 1],
  ['2.0', '1.99', 1],
  ['1.12.3', '1.12', 0],
  ['2', '1.9', 1],
  ['next', '0.0', 0],
])('%s beside %s', (a, b, sign) => {
  // Just the sign is compared, as the size of the difference has no meaning: 1.2 beside 1.13 is
  // padded to 20 − 13 = 7, which becomes 1.
  expect(Math.sign(verCmp(a, b))).toBe(sign);
});

const DIGEST = 'A'.repeat(64);
/**
 * The fields are valid but untidy: an upper-case ending and digest, a size as text, and notes of
 * 700 characters that must be cut to 600.
 */
const win = { v: '1.13', url: 'https://tavrin.example/setup.EXE', size: '5', sha256: DIGEST, notes: 'n'.repeat(700) };
const mac = { v: '1.13', url: 'https://tavrin.example/arm.dmg', url_x64: 'https://tavrin.example/intel.zip' };
const WINDOWS = { isMac: false, isIntel: true, isTest: false };

test('the newest installer, in a tidy form', () => {
  expect(latestOf({ win }, WINDOWS)).toEqual({
    v: '1.13',
    url: win.url,
    size: 5,
    sha256: 'a'.repeat(64),
    notes: 'n'.repeat(600),
    at: null,
  });
  const onMac = (isIntel: boolean, record: object = mac) =>
    latestOf({ mac: record }, { ...WINDOWS, isMac: true, isIntel })?.url;
  // An empty `url_x64` is falsy, so an Intel Mac then gets the common address.
  expect([onMac(true), onMac(false), onMac(true, { ...mac, url_x64: '' })]).toEqual([mac.url_x64, mac.url, mac.url]);
});

test.each([
  { v: '1.2.0' },
  { v: 'v1.2' },
  { v: 1.2 },
  { url: 'http://tavrin.example/setup.exe' },
  { url: 'http://127.0.0.1:80/setup.exe' },
  { url: 'https://tavrin.example/setup.msi' },
  { url: 'https://tavrin.example/set up.exe' },
  { url: `https://tavrin.example/${'x'.repeat(480)}.exe` },
  { sha256: '' },
  { sha256: 'a'.repeat(63) },
])('%j is no installer', (change) => {
  // The long address has 23 + 480 + 4 = 507 characters, over the limit of 500. The loopback
  // address fails because `isTest` is false here.
  expect(latestOf({ win: { ...win, ...change } }, WINDOWS)).toBeNull();
});
