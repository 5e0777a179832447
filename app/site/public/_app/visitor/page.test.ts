/*
 * Checks which picture addresses are let through and how songs are ranked, by calling the
 * functions of `page.ts` directly. No page is opened: the functions for pictures read only
 * `page.origin` from the shared record, so the tests set that field themselves.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { largePicture, page, popular, smallPicture } from './page.ts';

const song = (fields: object) => ({ id: 't_1', ...fields }) as PageTrack;

// `page` is one object for all tests here, and the one about large pictures leaves an origin
// behind.
beforeEach(() => {
  page.origin = '';
});

test.each([
  ['/i/t_1?v=0a1b2c3d', '/i/t_1?v=0a1b2c3d'],
  ['https://tavrin.test/img/default/00042.webp', 'https://tavrin.test/img/default/00042.webp'],
  ['http://127.0.0.1:8080/img/1.webp', 'http://127.0.0.1:8080/img/1.webp'],
  ['/i/t_1?v=0A1B2C3D', ''],
  ['/i/t_1', ''],
  ['http://tavrin.test/img/1.webp', ''],
  ['https://tavrin.test/1.png', ''],
  ['https://tavrin.test/"x.webp', ''],
  ['javascript:alert(1)//.webp', ''],
  [undefined, ''],
])('the picture %s is shown as "%s"', (img, shown) => {
  expect(smallPicture(song({ img }))).toBe(shown);
});

// The large address is built only if `il` is eight hex digits and `img` is the site's own. The
// origin goes before paths, never before a full address.
test('the large picture is the site’s own, or else the small one', () => {
  const img = '/i/t_1?v=0a1b2c3d';
  const outside = 'https://tavrin.test/1.webp';
  expect(largePicture(song({ img, il: '11112222' }))).toBe('/i/t_1?s=l&v=11112222');
  expect(largePicture(song({ img, il: 'x' }))).toBe(img);
  expect(largePicture(song({ img: outside, il: '11112222' }))).toBe(outside);
  page.origin = 'https://mia.test';
  expect([largePicture(song({ img, il: '11112222' })), smallPicture(song({ img: outside }))]).toEqual([
    'https://mia.test/i/t_1?s=l&v=11112222',
    outside,
  ]);
});

test('songs never played follow the popular ones as they stand', () => {
  // Places 1, 2 and 3 belong to the ids 2, 4 and 0. A missing place and 0 both count as infinitely
  // far, so 1 and 3 tie and keep their order.
  const places = [3, undefined, 1, 0, 2];
  const songs = places.map((po, i) => song({ id: String(i), po }));
  expect(popular(songs).map(({ id }) => id)).toEqual(['2', '4', '0', '1', '3']);
});
