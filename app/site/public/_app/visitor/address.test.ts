/*
 * Checks that writing an address and reading it back agree: `link` turns view, id and order into
 * text, and `current` turns such text into an `Address` again. `at` builds the expected value and
 * `shown` plays the browser's location, so no page is needed. One table runs its pairs in both
 * directions, with and without paths; the other tests cover irregular addresses and views that
 * have no order.
 */
import { describe, expect, test } from 'vitest';
import { type Address, current, link } from './address.ts';

const at = (view: string, id = '', top = false): Address => ({ view, id, top });
/**
 * The base only completes the address for parsing. The protocol is passed apart from it, since it
 * alone decides whether paths count: `about:` makes `current` read the hash whatever the path is.
 */
const shown = (address: string, protocol = 'https:') => {
  const { pathname, search, hash } = new URL(address, 'https://a.test');
  return current({ protocol, pathname, search, hash });
};

/** Each view with its path on the site and its hash address where the page has no path. */
const BOTH: [string, string, Address][] = [
  ['/', '#/', at('')],
  ['/?sort=top', '#/top', at('', '', true)],
  ['/songs', '#/tracks', at('tracks')],
  ['/songs?sort=top', '#/tracks/top', at('tracks', '', true)],
  ['/albums', '#/albums', at('albums')],
  ['/album/a_1', '#/album/a_1', at('album', 'a_1')],
  ['/song/t-1', '#/song/t-1', at('song', 't-1')],
  ['/m/night', '#/m/night', at('m', 'night')],
  ['/m/night?sort=top', '#/m/night/top', at('m', 'night', true)],
  ['/#/gb', '#/gb', at('gb')],
  ['/#/gb/t-1', '#/gb/t-1', at('gb', 't-1')],
  ['/#/links', '#/links', at('links')],
  ['/#/search/AC%2FDC%20%23%3F', '#/search/AC%2FDC%20%23%3F', at('search', 'AC/DC #?')],
];

test.each(BOTH)('%s and %s lead to one view', (path, hash, address) => {
  const { view, id, top } = address;
  expect([link(view, id, top, true), link(view, id, top, false)]).toEqual([path, hash]);
  expect([shown(path), shown(`/${hash}`, 'about:')]).toEqual([address, address]);
});

// A hash with something after `#/` wins over the path, but a bare `#/` does not. `sort=top` must
// be a whole parameter, so `topx` and `resort` leave the order alone. The broken encoding
// `%E0%A4%A` can't be decoded and leaves the search words empty.
describe('what the address bar may hold', () => {
  test.each([
    ['/song/x#/links', at('links')],
    ['/songs?x=1&sort=top', at('tracks', '', true)],
    ['/songs?sort=topx', at('tracks')],
    ['/songs?resort=top', at('tracks')],
    ['/albums?sort=top', at('albums')],
    ['/song/x?sort=top', at('song', 'x')],
    ['/songs#/', at('tracks')],
    ['/SONG/x', at('nf')],
    ['/song/', at('nf')],
    ['/song/X1', at('nf')],
    ['/#/search/a/b', at('search', 'a/b')],
    ['/#/search/%E0%A4%A', at('search')],
    ['/#/nf', at('')],
  ])('%s', (address, expected) => {
    expect(shown(address)).toEqual(expected);
  });
});

test('only songs in a row have an order', () => {
  expect(['albums', 'album', 'song'].map((view) => link(view, 'x', true, true))).toEqual([
    '/albums',
    '/album/x',
    '/song/x',
  ]);
  expect(link('album', 'x', true, false)).toBe('#/album/x');
});
