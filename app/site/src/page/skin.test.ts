// What a skin may hold, and where the renderer puts what it leaves out.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { CatalogSite } from './pagedata.ts';
import type { PageData } from './pagedata-types.ts';
import { firstLetter, letterColor, renderSkin } from './skin.ts';
import { checkSkin, forbiddenIn } from './skincheck.ts';

const KB = 1024;
/**
 * Each required part stands here once, so a skin made of this and one thing more can only be
 * refused for that thing.
 */
const NEEDED = '{{menu}}{{content}}{{player}}';
const SKINS = join(import.meta.dirname, '../../public/_skins');
/**
 * Brings an error down to one value to compare. No error of checkSkin fills more than one of these
 * params, the empty skin has none and shows its code, and a skin that passes stays undefined.
 */
const refusal = (skin: string) => {
  const error = checkSkin(skin);
  return error && (error.params['what'] ?? error.params['name'] ?? error.params['max_kb'] ?? error.code);
};

// loadSkin hands out a built-in skin without calling checkSkin, so a broken rule in one of them
// would show here.
test.each(['light', 'dark'])('the built-in skin %s keeps the rules itself', (name) => {
  expect(checkSkin(readFileSync(join(SKINS, `${name}.html`), 'utf8'))).toBeUndefined();
});

// The limit counts UTF-8 bytes, and `é` takes two. The 29 bytes of NEEDED, one `x` and 51185 times
// `é` make exactly 102400 and pass; a second `x` is one too many, though the text has only half as
// many characters. Spaces inside a placeholder do not matter, so the third row has the menu twice.
test.each<[skin: string, refused: unknown]>([
  [' \n', 'err.skin.empty'],
  ['{{menu}}{{content}}', '{{player}}'],
  [`${NEEDED}{{ menu }}`, '{{menu}}'],
  [`${NEEDED}x${'é'.repeat((100 * KB - NEEDED.length - 1) / 2)}`, undefined],
  [`${NEEDED}xx${'é'.repeat((100 * KB - NEEDED.length - 1) / 2)}`, 100],
])('a skin must have its parts once and fit', (skin, refused) => {
  expect(refusal(skin)).toBe(refused);
});

// In `<img title=">" onerror=x()>` the text cut at `>` leaves a piece without `<`, so only the
// attributes of the parsed tag give the handler away. The last two rows pass as written and fail
// on the second reading, where `<scr{{x}}ipt` has become `<script`.
test.each<[part: string, what: string | undefined]>([
  ['<SCRIPT>', 'script'],
  ['< script src=x>', 'script'],
  ['<img src="a.webp" OnError = "x()">', 'on*='],
  ['<img src="a.webp"/onerror=x()>', 'on*='],
  ['<img title=">" onerror=x()>', 'on*='],
  ['<p>It goes on = and on</p>', undefined],
  ['<a href="JavaScript :x()">', 'javascript:'],
  ['<iframe>', 'iframe/object/embed'],
  ['<button>', 'form/input'],
  ['<link rel=icon>', 'base/link'],
  ['<svg><linearGradient/></svg>', undefined],
  ['<meta HTTP-EQUIV=refresh>', 'meta http-equiv'],
  ['<style>@import "a.css";</style>', '@import'],
  ['<style>p { background: url( "//x.test/a.png") }</style>', 'external url()'],
  ['<style>p { background: url(/_skins/a.png) }</style>', undefined],
  ['<img src = https://x.test/a.png>', 'external src'],
  ['<img src="/b">', undefined],
  ['<style>p { width: expression (1) }</style>', 'expression('],
  ['<scr{{x}}ipt nonce="__TVR_{{x}}NONCE__">', 'script'],
  ['<img src="a.webp" on{{ banner }}error=x()>', 'on*='],
])('%s is refused for %s', (part, what) => {
  expect(refusal(NEEDED + part)).toBe(what);
});

describe('the link to the service stays in sight', () => {
  // The footer stands outside the style element, so only the rule itself can decide the result.
  const rule = (css: string) => `<style>${css}</style>{{footer}}`;
  test.each<[part: string, hidden: boolean]>([
    ['<!-- {{footer}} -->', true],
    ['<!-- a comment --> {{footer}}', false],
    ['<TEMPLATE><p>{{footer}}</p></TEMPLATE>', true],
    ['<noscript></noscript>{{footer}}', false],
    ['<div hidden> {{footer}}</div>', true],
    ['<div style="color: red; display : none">{{ footer }}</div>', true],
    ['<div style="display: flex">{{footer}}</div>', false],
    [rule('.tvr-powered{opacity:0!important}'), true],
    [rule('@media (width > 1px) { .tvr-footer a { font-size: 0px } }'), true],
    [rule('.tvr-footer { color: red; visibility: hidden }'), true],
    [rule('.tvr-powered /* } */ { display/**/:none }'), true],
    [rule('.tvr-footer .tvr-admin-link { display: none }'), false],
    [rule('.tvr-footer .tvr-admin-link, .tvr-footer { display: none }'), true],
    [rule('.tvr-footer .tvr-powered { display: none }'), true],
    [rule('.tvr-footer { opacity: 0.7; font-size: 10px } .tvr-banner { display: none }'), false],
    [rule('.tvr-footer-text { display: none }'), false],
  ])('%s: %s', (part, hidden) => {
    expect(refusal(NEEDED + part)).toBe(hidden ? 'hiding "Powered by tavrin.com"' : undefined);
  });
});

// Sixteen times the text may take sixteen times as long. A check that starts again at every sign needs 256 times as long, and
// seconds for a text of this length. What counts is processor time, to which a busy machine adds little.
test.each<[start: string, then: string]>([
  ['', '<'],
  ['', '< '],
  ['', '<a '],
  ['', '<a b="'],
  ['', "<a b='<"],
  ['', '<!--'],
  ['', '<meta '],
  ['', '<title>'],
  ['', '{{'],
  ['', '{{menu '],
  ['<a ', 'on'],
  ['<a on', ' '],
  ['<', ' '],
  ['url(', ' '],
  ['src=', ' '],
  ['<style>', '.tvr-footer{'],
  ['<style>', '.tvr-footer,'],
  ['<style>.a{opacity:', '0'],
  ['<style>.a{', ' display:'],
  ['<style>', '/*'],
])('a skin of %j and then %j over and over takes no longer than it is long', (start, then) => {
  // `repeat` drops the fraction of its count: `<a b="` has 6 signs and fits 2730 times into 16 KB.
  const skin = (length: number) => `${NEEDED}${start}${then.repeat(length / then.length)}`;
  // Other work can only add to a measurement, so the least of three is closest to the truth.
  // `cpuUsage` counts microseconds, the result is in milliseconds.
  const least = (text: string) =>
    Math.min(
      ...Array.from({ length: 3 }, () => {
        const from = process.cpuUsage();
        // checkSkin would turn down 256 KB for its size before any of these rules had read it.
        forbiddenIn(text);
        return process.cpuUsage(from).user / 1000;
      }),
    );
  // The factor lies between 16 and 256, and the 500 ms keep tiny measurements from deciding. If
  // the short text takes 10 ms, the limit is 1500: steady growth needs about 160, squared growth
  // about 2560.
  expect(least(skin(256 * KB))).toBeLessThan(100 * least(skin(16 * KB)) + 500);
});

/**
 * With `ads` null the renderer adds neither a loader nor a nonce, which the test of the nonce
 * below relies on.
 */
const site: CatalogSite = {
  name: 'Tide',
  artist_name: 'Mia',
  description: '',
  default_lang: 'en',
  guestbook: true,
  gb_mode: 'open',
  profile_v: '',
  profile_color: '',
  footer: '',
  banner: { v: '0123abcd', w: 1600, h: 400 },
  ads: null,
  promos: [],
  socials: [],
};
const data = { site: { name: 'Tide' }, tracks: [], albums: [], socials: [], sprite: '/s.svg' } as unknown as PageData;
const BANNER = '<div class="tvr-banner">';

// Without a head the style sheets go before the first style element, or else to the start behind
// the document type. The page's end goes before the last real `</body>`; one inside a comment does
// not count.
test.each<[name: string, skin: string, order: string[]]>([
  ['a bare text', 'Hello', ['<link', BANNER, 'Hello', 'tvr-adminbar', 'tvr-data', 'visitor.js']],
  [
    'no head',
    '<!doctype html><body><p>{{footer}}</p></body>',
    ['<!doctype', '<link', '<body>', BANNER, '<p>', 'tvr-footer', '</p>', 'tvr-data', '</body>'],
  ],
  ['a style without a head', '<p><style></style>{{banner}}', ['<p>', '<link', '<style>', BANNER, 'tvr-data']],
  [
    'two ends of the body',
    '<html><HEAD><title>a</title></HEAD><BODY id=b>{{banner}}</body><!-- </body> --></BODY>',
    ['<HEAD><link', '<title>', 'id=b>', BANNER, '</body><!--', 'tvr-data', '</BODY>'],
  ],
])('%s is completed at the right places', (_, skin, order) => {
  const page = renderSkin(skin, data, site);
  const places = order.map((part) => page.indexOf(part));
  // A missing part has place -1, which would pass the next check if it came first in the list.
  expect(places).not.toContain(-1);
  // Without the comparison `sort` would order the places as text, 100 before 20.
  expect(places).toEqual([...places].sort((a, b) => a - b));
});

test('unknown placeholders vanish, and only the renderer says which scripts may run', () => {
  const skin =
    '<body>[{{constructor}}{{nothing}}]__TVR_NONCE__ __TVR___TVR_NONCE__NONCE__ __TVR_{{x}}NONCE__ <scr__TVR_NONCE__ipt>{{year}}';
  const page = renderSkin(skin, data, site);
  expect(page).toContain('[]');
  expect(page).not.toContain('__TVR_NONCE__');
  expect(page).not.toContain('<script>');
  // This is the footer's text, which the renderer adds in a bar of its own because the skin has no
  // `{{footer}}`.
  expect(page).toContain(`© ${new Date().getUTCFullYear()} Tide`);
});

test.each<[part: string, isKit: boolean]>([
  ['<body class="a tvr-kit">', true],
  ['<body class="tvr-kits">', false],
  ['<body>{{hero}}', true],
])('%s gets the design sheet: %s', (part, isKit) => {
  // The address carries RENDER_VERSION, so the number here has to change along with it.
  expect(renderSkin(part, data, site).includes('/_app/kit.css?v=33')).toBe(isKit);
});

test('a name without a picture has a letter on a colour of its own', () => {
  // The name is trimmed and read by code points, so `𝓐` is not cut in half, and `ß` grows to two
  // letters in upper case.
  expect([' ßolenne', '𝓐', '  '].map(firstLetter)).toEqual(['SS', '𝓐', '♪']);
  // The hash is made unsigned before the remainder is taken, so the hue runs from 0 to 359 and has
  // no minus sign.
  expect(letterColor('Tide')).toMatch(/^hsl\(\d{1,3} 30% 34%\)$/);
  expect(letterColor('Tide')).not.toBe(letterColor('Edit'));
  expect(renderSkin('{{hero}}', data, site)).toContain(
    `<span class="tvr-profile is-letter" style="--tvr-letter-c:${letterColor('Tide')}" aria-hidden="true">T</span>`,
  );
});
