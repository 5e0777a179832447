// What passes the checks of single values, and how a value that doesn't is refused.
import { describe, expect, test } from 'vitest';
import { ApiError } from '../common/answers.ts';
import {
  cleanSocials,
  defaultSongLang,
  langsForCatalog,
  vArtists,
  vColor,
  vCountry,
  vLangs,
  vSocials,
} from './lists.ts';

/** The value, or the code and parameters of the refusal. */
function outcome(check: () => unknown): unknown {
  try {
    return check();
  } catch (error) {
    // Only a refusal becomes a value to compare. Any other error is thrown on, so a bug inside a
    // check fails the test as itself.
    if (!(error instanceof ApiError)) throw error;
    return [error.status, error.code, error.params];
  }
}

const link = (key: string, url?: unknown) => ({ key, url });
const YOUTUBE = link('youtube', 'https://youtube.com/@mia');
const X = link('x', 'https://x.com/mia');
/**
 * Five links, just as many small networks as `max_more` allows. The row with six adds one more and
 * is refused.
 */
const OTHERS = [
  link('suno', 'https://suno.com/@mia'),
  link('vk', 'https://vk.com/mia'),
  link('patreon', 'https://www.patreon.com/mia'),
  link('weibo', 'https://weibo.com/mia'),
  link('twitch', 'https://twitch.tv/mia'),
];

describe('links to social networks', () => {
  // The length of the list is checked before its entries: eleven nulls give `too_many`, though a
  // single null gives `unknown`. An entry without an address still claims its key, so a second one
  // for X is a duplicate; empty ones are dropped only after that. The long link has 14 + 190 = 204
  // characters and is refused for its length before its host is looked at.
  test.each<[what: string, given: unknown, result: unknown]>([
    ['none', null, []],
    [
      'big networks come first, in the order of the list',
      [OTHERS[1], X, OTHERS[0], YOUTUBE],
      [YOUTUBE, X, OTHERS[1], OTHERS[0]],
    ],
    ['an empty link is left out', [link('x', ' '), YOUTUBE], [YOUTUBE]],
    ['but its network is taken', [link('x'), X], [422, 'err.social.duplicate', { key: 'x', name: 'X' }]],
    [
      'an unknown network',
      [link('myspace', 'https://myspace.com/mia')],
      [422, 'err.social.unknown', { key: 'myspace' }],
    ],
    ['no entry at all', [null], [422, 'err.social.unknown', { key: 'null' }]],
    ['no list', { length: 1 }, [422, 'err.social.too_many', { max: 5 }]],
    ['eleven links, whatever they are', Array(11).fill(null), [422, 'err.social.too_many', { max: 5 }]],
    ['six small networks', [...OTHERS, link('line', 'https://line.me/mia')], [422, 'err.social.too_many', { max: 5 }]],
    [
      'a long link',
      [link('x', `https://x.com/${'a'.repeat(190)}`)],
      [422, 'err.social.too_long', { key: 'x', name: 'X', max: 200 }],
    ],
  ])('%s', (_what, given, result) => {
    expect(outcome(() => vSocials(given))).toEqual(result);
  });

  const example = (key: string) => ({ x: 'https://x.com/…', bandcamp: 'https://bandcamp.com/…' })[key];
  // A row without a third value must be refused. An accepted address is trimmed, its scheme and
  // host come out in small letters, and letters outside ASCII are percent-encoded. X takes https
  // only and no port, not even the default 443. Bandcamp also takes sub-domains, but needs a name
  // before the dot.
  test.each<[key: string, given: string, stored?: string]>([
    ['x', ' HTTPS://Twitter.COM ', 'https://twitter.com/'],
    ['x', 'https://x.com/한글', 'https://x.com/%ED%95%9C%EA%B8%80'],
    ['x', 'http://x.com/mia'],
    ['x', 'https://x.com:443/mia'],
    ['x', 'https://x.com:8443/mia'],
    ['x', 'https://mia@x.com/'],
    ['x', 'https://x.com.evil.test/mia'],
    ['x', 'https://mobile.x.com/mia'],
    ['x', 'https://x.com/a b'],
    ['x', 'https://x.com/"onclick'],
    ['x', 'https:\\\\x.com\\mia'],
    ['x', 'javascript:alert(1)'],
    ['x', 'x.com/mia'],
    ['bandcamp', 'https://mia.bandcamp.com/album/one', 'https://mia.bandcamp.com/album/one'],
    ['bandcamp', 'https://notbandcamp.com/'],
    ['bandcamp', 'https://.bandcamp.com/'],
  ])('%s takes %s as %s', (key, given, stored) => {
    const refusal = [422, 'err.social.url', { key, name: key === 'x' ? 'X' : 'Bandcamp', example: example(key) }];
    expect(outcome(() => vSocials([link(key, given)]))).toEqual(stored ? [link(key, stored)] : refusal);
  });

  test('stored links that no longer hold stay inside', () => {
    // The X link on the old host fails without claiming the key, so the next one for X counts and
    // the one after that is passed over as a repeat. The order stays as stored: `cleanSocials`
    // doesn't move big networks forward as `vSocials` does.
    const stored = [
      null,
      link('gone', 'https://gone.test/'),
      link('x', 'https://old.test/'),
      X,
      link('x', 'https://x.com/b'),
      YOUTUBE,
    ];
    expect(cleanSocials(stored)).toEqual([X, YOUTUBE]);
    expect(cleanSocials('x')).toEqual([]);
  });
});

// The 21 equal artists would shrink to one name, but the list is measured before repeats are
// removed. ' Mia ' is trimmed first and so matches the site's name. `zxx` is a known code, yet
// `defaultSongLang` passes over it, and beside another language it makes `langsForCatalog` give
// nothing.
test.each<[what: string, check: () => unknown, result: unknown]>([
  ['a song without words', () => vLangs(['zxx']), ['zxx']],
  ['no languages', () => vLangs([]), undefined],
  ['a language twice', () => vLangs(['en', 'en']), [422, 'err.track.langs_invalid', { max: 2 }]],
  ['a language as text', () => vLangs('en'), [422, 'err.track.langs_invalid', { max: 2 }]],
  ['stored languages that contradict each other', () => langsForCatalog(['en', 'zxx']), undefined],
  ['the site’s language', () => defaultSongLang('pt-BR'), 'pt'],
  ['a site without words', () => defaultSongLang('zxx'), 'en'],
  ['artists without the site itself', () => vArtists(['Ann', ' Mia ', 'Ann'], { name: 'Mia' }), ['Ann']],
  ['21 artists', () => vArtists(Array(21).fill('a'), { name: 'Mia' }), [422, 'err.artist.too_many', { max: 20 }]],
  ['a colour', () => vColor(' #AABBCC '), '#aabbcc'],
  ['a short colour', () => vColor('#abc'), [400, 'err.request.invalid', { field: 'profile_color' }]],
  ['a short colour that nobody typed', () => vColor('#abc', true), undefined],
  ['a country', () => vCountry('DE'), 'DE'],
  ['a country in small letters', () => vCountry('de'), [400, 'err.request.invalid', { field: 'country' }]],
])('%s', (_what, check, result) => {
  expect(outcome(check)).toEqual(result);
});
