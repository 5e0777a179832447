/*
 * The first half checks the pure classifiers of the stats module one by one: range, device,
 * language, referrer, country and visitor hash. The second half starts a real site whose data
 * points are copied to a loopback server, and reads there what was counted. Those tests share one
 * site and one growing list of points, so they must run in their written order.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Loopback, listen } from '../../../../local/service/loopback.ts';
import { type Client, type Site, startSite } from '../../../../local/site/index.ts';
import { likeHash, stCountry, stDevice, stLang, stPlayStart, stRef, stSkip } from './stats.ts';

const request = (headers: Record<string, string>) => new Request('https://mia.example/', { headers });

// A play must start at byte 0 and, if it names an end, reach byte 1023. So 0-1023 is 1024 bytes
// and counts, while 0-1022 is one short. Suffix and multiple ranges don't fit the pattern at all.
test.each([
  [null, true],
  ['bytes=0-', true],
  ['bytes=0-1023', true],
  ['bytes=0-1022', false],
  ['bytes=0-1', false],
  ['bytes=65536-', false],
  ['bytes=-500', false],
  ['bytes=0-2000,4000-', false],
])('the range %s begins a play: %s', (range, starts) => {
  expect(stPlayStart(range)).toBe(starts);
});

// The order of the checks matters: the iPad also says "Mobile", but tablets are tested first. The
// SM-X710 is in no list and is a tablet only because its agent has "Android" without "Mobile".
test.each([
  ['', 'bot'],
  ['Mozilla/5.0 (compatible; Googlebot/2.1; +http://www.google.com/bot.html)', 'bot'],
  ['curl/8.5.0', 'bot'],
  ['Mozilla/5.0 (iPad; CPU OS 17_5 like Mac OS X) Version/17.5 Mobile/15E148 Safari/604.1', 'tablet'],
  ['Mozilla/5.0 (Linux; Android 14; SM-X710) Chrome/126.0.0.0 Safari/537.36', 'tablet'],
  ['Mozilla/5.0 (Linux; Android 14; Pixel 8) Chrome/126.0.0.0 Mobile Safari/537.36', 'mobile'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X) Safari/604.1', 'mobile'],
  ['Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/126.0.0.0 Safari/537.36', 'desktop'],
])('%s is a %s', (agent, device) => {
  expect(stDevice(agent)).toBe(device);
});

// Only the first tag is read, and only its second part: in zh-Hant-TW that is "hant", which is
// enough for zh-tw. Portuguese keeps its region for Brazil alone.
test.each([
  ['zh-Hant-TW', 'zh-tw'],
  ['zh_hk,en', 'zh-tw'],
  ['zh-CN', 'zh'],
  ['pt-BR', 'pt-br'],
  ['pt-PT', 'pt'],
  ['de-DE,en;q=0.8', 'de'],
  ['  fil', 'fil'],
  ['*', 'xx'],
  ['', 'xx'],
])('the language of "%s" is %s', (header, language) => {
  expect(stLang(header)).toBe(language);
});

test.each([
  [null, 'direct', ''],
  ['about', 'direct', ''],
  ['https://MIA.example/songs', 'internal', ''],
  ['https://www.mia.example/', 'other', 'mia.example'],
  ['https://tavrin.com/ko/', 'tavrin', 'tavrin.com'],
  ['https://blog.naver.com/someone/1', 'social', 'blog.naver.com'],
  ['https://search.naver.com/search?q=mia', 'search', 'search.naver.com'],
  ['https://m.youtube.com/watch', 'social', 'youtube.com'],
  ['https://www.google.co.kr/', 'search', 'google.co.kr'],
  ['https://brave.com/', 'other', 'brave.com'],
  ['https://netflix.com/', 'other', 'netflix.com'],
])('a visitor from %s is %s', (referer, kind, host) => {
  expect(stRef(referer, 'mia.example')).toEqual([kind, host]);
});

describe('who is left out', () => {
  // The cookie's whole name must match, so xtvr_s doesn't make an owner. The purpose is matched in
  // any case and anywhere in the header.
  test.each([
    [{ cookie: 'a=1; tvr_s=abc' }, true],
    [{ cookie: 'xtvr_s=abc' }, false],
    [{ 'sec-purpose': 'Prefetch;anonymous-client-ip' }, true],
    [{ purpose: 'prerender' }, true],
    [{}, false],
  ])('%o: %s', (headers, skipped) => {
    expect(stSkip(request(headers as Record<string, string>))).toBe(skipped);
  });
});

test('a country is two characters or unknown', () => {
  const countries = ['kr', 't1', '', 'KOR'].map((country) => stCountry(request({ 'cf-ipcountry': country })));
  expect(countries).toEqual(['KR', 'T1', 'XX', 'XX']);
});

test('a visitor is one number for one day and one site', async () => {
  const of = (ip: string, day: string, host: string) => likeHash(ip, day, host);
  const hash = await of('1.2.3.4', '2026-05-01', 'mia.example');
  expect(hash).toMatch(/^[0-9a-f]{16}$/);
  expect(await of('1.2.3.4', '2026-05-01', 'mia.example')).toBe(hash);
  expect(await of('1.2.3.4', '2026-05-02', 'mia.example')).not.toBe(hash);
  expect(await of('1.2.3.4', '2026-05-01', 'tom.example')).not.toBe(hash);
});

describe('on a running site', () => {
  const agent = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/126.0.0.0 Safari/537.36';
  let points: Loopback;
  let site: Site;
  let visitor: Client;

  // The points server comes first because the site needs its address in TVR_STATS_TEE, and the
  // copy is sent only to a local http address.
  beforeAll(async () => {
    points = await listen(0, () => ({ status: 204 }));
    const env = { TVR_STATS_TEE: `${points.url}/point`, TVR_API_BASE: 'https://tavrin.test/api/v1' };
    site = await startSite({ env });
    visitor = site.client({ agent, country: 'KR', ip: '1.2.3.4', headers: { 'accept-language': 'ko-KR' } });
    await site.bucket.put('audio/t_1', new Uint8Array(5000));
  });
  // The optional calls let the cleanup run even when the setup failed before both were started.
  afterAll(() => Promise.all([site?.stop(), points?.close()]));

  // Of the nine requests only the last three count. The others are a probe of two bytes, a later
  // part, the owner's cookie, a machine's agent, a HEAD and a song that doesn't exist.
  test('one listening is one play, and the owner, probes and machines are none', async () => {
    const play = (headers: Record<string, string>) => visitor.get('/a/t_1', headers);
    await play({ range: 'bytes=0-1' });
    await play({ range: 'bytes=2000-' });
    await play({ cookie: 'tvr_s=1.a' });
    await play({ 'user-agent': 'curl/8.5.0' });
    await visitor.ask('HEAD', '/a/t_1');
    await visitor.get('/a/t_none');
    await play({ range: 'bytes=0-', referer: `${site.url}/songs` });
    await play({ origin: 'https://tavrin.test' });
    await play({ referer: 'https://elsewhere.example/' });
    const counted = (await points.until('POST /point', 3)).map((call) => call.json);
    const point = (source: string) => ({
      indexes: ['127.0.0.1'],
      blobs: ['p', 'KR', 'desktop', 'ko', source, 't_1'],
      doubles: [1],
    });
    expect(counted).toHaveLength(3);
    // The copies are posted in the background, so they may arrive in any order.
    expect(counted).toEqual(expect.arrayContaining([point('site'), point('tvr'), point('x')]));
  });

  const like = (body: object | string, headers = {}) => visitor.ask('POST', '/api/like', body, headers);
  // The last body is 532 bytes as compact JSON, over the limit of 512. None of these refusals may
  // add a point, since the next test counts on from the three plays.
  test.each<[what: string, body: object | string, headers: object, status: number, code: string]>([
    ['another site’s page', { id: 't_1', on: true }, { origin: 'https://elsewhere.example' }, 403, 'err.auth.origin'],
    ['a word for a yes', { id: 't_1', on: 'yes' }, {}, 400, 'err.request.invalid'],
    ['no key', { id: 'T 1', on: true }, {}, 400, 'err.request.invalid'],
    ['too much', { id: 't_1', on: true, more: 'x'.repeat(500) }, {}, 413, 'err.request.too_large'],
  ])('a like with %s is refused', async (_what, body, headers, status, code) => {
    const answer = await like(body, headers);
    expect([answer.status, answer.json.error.code]).toEqual([status, code]);
  });

  test('a like is counted with its time and a number for the visitor', async () => {
    expect((await visitor.get('/api/like')).status).toBe(405);
    const before = Date.now();
    // A bot's like gets the same 204 but leaves no point, so the only new one must be the like
    // with `on: false`, whose fifth text is "0".
    expect((await like({ id: 't_1', on: true }, { 'user-agent': 'Googlebot/2.1' })).status).toBe(204);
    const answer = await like({ id: 't_1', on: false }, { origin: site.url });
    expect([answer.status, answer.text, answer.headers.get('cache-control')]).toEqual([204, '', 'no-store']);
    // Skips the three plays of the earlier test; the fourth point is the first like.
    const likes = (await points.until('POST /point', 4)).slice(3).map((call) => call.json);
    const blobs = ['l', 'KR', 'desktop', 'ko', '0', 't_1', expect.stringMatching(/^[0-9a-f]{16}$/)];
    expect(likes).toEqual([{ indexes: ['127.0.0.1'], blobs, doubles: [1, expect.any(Number)] }]);
    expect((likes[0] as { doubles: number[] }).doubles[1]).toBeGreaterThanOrEqual(before);
  });
});
