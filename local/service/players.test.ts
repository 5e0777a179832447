/*
 * Runs the whole service over HTTP and checks what a player or a browser gets from it. A new
 * service starts before each test and closes after it, so members, tickets and likes never carry
 * over. The tests send requests through two helpers, one for JSON and one for web forms, and use
 * the service object directly to add members, sign them in or publish. Changes to likes and
 * playlists show in the snapshot only after a publish, so tests that look for them there publish
 * first.
 */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { demoCatalog } from './demo.ts';
import { type Service, type Session, startService } from './index.ts';

let service: Service;
beforeEach(async () => {
  // Sixty songs keep the start short. Only song 100001 is given a prompt here, which the prompt
  // test relies on.
  service = await startService({ catalog: (home) => demoCatalog(home, 60), prompts: { 100001: 'lofi, rain' } });
});
afterEach(() => service.close());

/**
 * Without a body this is a GET, otherwise a POST. Session parts are sent only when present, so a
 * test can leave out the form token by passing the cookie alone. Redirects aren't followed, which
 * keeps their location and cookies readable.
 */
const ask = async (path: string, body?: unknown, session?: Partial<Session>) => {
  const answer = await fetch(service.url + path, {
    method: body === undefined ? 'GET' : 'POST',
    redirect: 'manual',
    headers: {
      'content-type': 'application/json',
      ...(session?.cookie && { cookie: session.cookie }),
      ...(session?.csrf && { 'x-csrf-token': session.csrf }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const text = await answer.text();
  // Only text that begins like an object or a list is parsed; for a web page or an empty redirect
  // json stays undefined.
  const json = /^[[{]/.test(text) ? JSON.parse(text) : undefined;
  return { status: answer.status, json, headers: answer.headers };
};
/**
 * URLSearchParams makes fetch send the fields as a web form with the matching content type. The
 * form token goes along as a field here, not as a header.
 */
const form = (path: string, fields: Record<string, string>, cookie = '') =>
  fetch(service.url + path, {
    method: 'POST',
    redirect: 'manual',
    headers: { cookie },
    body: new URLSearchParams(fields),
  });

describe('the snapshot', () => {
  it('comes packed, and not again while nothing has changed', async () => {
    const url = `${service.url}/snap/catalog-v1.json.gz`;
    const first = await fetch(url);
    const tag = first.headers.get('etag')!;
    // Unpacking by hand works because the file itself is gzip; with a content-encoding header
    // fetch would already have unpacked it.
    expect(JSON.parse(gunzipSync(await first.arrayBuffer()).toString()).tracks).toHaveLength(60);
    expect((await fetch(url, { headers: { 'if-none-match': tag } })).status).toBe(304);
    // A changed poll value makes the content differ, so the old tag must no longer match.
    service.publish({ poll: { snap: 30 } });
    const next = await fetch(url, { headers: { 'if-none-match': tag } });
    expect(next.status).toBe(200);
    expect(JSON.parse(gunzipSync(await next.arrayBuffer()).toString())).toMatchObject({ poll: { snap: 30 } });
  });
});

describe('the chart files', () => {
  const unpacked = async (path: string) => {
    // The base address comes from the snapshot, which is where a player learns it.
    const answer = await fetch(`${service.snapshot().chartsx!.u}${path}`);
    return { tag: answer.headers.get('etag')!, json: JSON.parse(gunzipSync(await answer.arrayBuffer()).toString()) };
  };

  it('are all there as the index says, the daily one with the songs of the snapshot', async () => {
    const { charts } = (await unpacked('now/index.json.gz')).json;
    expect(charts.map((one: { kind: string }) => one.kind)).toEqual(
      expect.arrayContaining(['global', 'rising', 'country', 'language', 'genre']),
    );
    for (const { period, kind, scope, size, at } of charts) {
      // The scope joins the name with a hyphen only when there is one: "global" with an empty
      // scope is global.json.gz, "country" with "kr" would be country-kr.json.gz.
      const { json } = await unpacked(`${period}/now/${kind}${scope && `-${scope}`}.json.gz`);
      expect(json).toMatchObject({ v: 1, period, kind, scope, size, made: at });
      expect(json.rows).toHaveLength(size);
    }
    const { json, tag } = await unpacked('daily/now/global.json.gz');
    const { global } = service.snapshot().charts;
    // The song's id is the second entry of each row. The file may list more songs than the
    // snapshot, so only the first global.length rows are compared.
    expect(json.rows.slice(0, global.length).map((row: number[]) => row[1])).toEqual(global);
    const again = { headers: { 'if-none-match': tag } };
    expect((await fetch(`${service.url}/charts/daily/now/global.json.gz`, again)).status).toBe(304);
    expect((await fetch(`${service.url}/charts/daily/now/country-zz.json.gz`)).status).toBe(404);
  });
});

describe('plays and likes', () => {
  const play = { track_id: 100001, played_seconds: 31, ago: 5, source: 'album' };
  // The fields come last and so replace the defaults. An undefined device_id drops out of the JSON
  // altogether, which gives the "no device" case below.
  const send = async (fields: object, session?: Session) =>
    (await ask('/api/v1/plays/batch', { device_id: 'pc-12345678', plays: [], likes: [], ...fields }, session)).json;

  it('count with the newest ticket of the same listener only', async () => {
    // An empty batch is how a listener gets the first ticket.
    const { session: first } = await send({});
    const { session: second, plays } = await send({ session: first, plays: [play] });
    expect(plays).toEqual([{ counted: true }]);
    // The batch before has replaced the first ticket, so sending it again is answered but doesn't
    // count.
    expect((await send({ session: first, plays: [play] })).plays).toEqual([{ counted: false }]);
    service.addMember({ email: 'mia@example.com' });
    const member = service.signIn('mia@example.com');
    // A member on the same device is a listener apart from the device alone, and has no ticket
    // yet.
    expect((await send({ session: second, plays: [play] }, member)).plays).toEqual([{ counted: false }]);
  });

  it('reach the next snapshot', async () => {
    // A song without likes may lack the field, hence the zero. The snapshot is read anew at each
    // call, as publishing changes it.
    const likes = () => service.snapshot().tracks[0]!.lk ?? 0;
    const before = likes();
    await send({ likes: [{ track_id: 100001, liked: true }] });
    service.publish();
    expect(likes()).toBe(before + 1);
    await send({ likes: [{ track_id: 100001, liked: false }] });
    service.publish();
    expect(likes()).toBe(before);
  });

  // The ticket "x" was never given out. It is there to get past the rule that plays need a ticket,
  // so that the plays themselves are what is refused.
  it.each([
    ['plays without a ticket', { plays: [play] }, 'plays'],
    ['61 plays', { session: 'x', plays: Array(61).fill(play) }, 'plays'],
    ['a play of no length', { session: 'x', plays: [{ ...play, played_seconds: 0 }] }, 'plays'],
    ['likes out of order', { likes: [9, 5].map((track_id) => ({ track_id, liked: true })) }, 'likes'],
    ['no device', { device_id: undefined }, 'device_id'],
    ['an empty ticket', { session: null }, 'session'],
  ])('are refused: %s', async (_what, fields, field) => {
    expect(await send(fields)).toEqual({ ok: false, error: { code: 'err.request.invalid', params: { field } } });
  });

  it('takes no batch for a login that has ended', async () => {
    service.addMember({ email: 'mia@example.com' });
    const member = service.signIn('mia@example.com');
    service.signOut('mia@example.com');
    // The cookie is still sent but its login is gone. That must be an error and not pass for a
    // listener without a login.
    expect(await send({}, member)).toMatchObject({ ok: false, error: { code: 'err.auth.required' } });
  });

  it('judges game scores', async () => {
    const member = service.addMember({ email: 'mia@example.com' });
    const session = service.signIn(member.email);
    // Judged in this order against the best so far: 50 is kept, 40 is lower, 60 is kept again.
    const games = [50, 40, 60].map((s) => ({ g: 'fall', sv: 1, s, ms: 9000, ago: 10 }));
    expect((await send({ games })).games[0]).toEqual({ kept: false, reason: 'login' });
    expect((await send({ games }, session)).games[0]).toEqual({ kept: false, reason: 'consent' });
    // addMember returns the record that the service itself works with, so setting the field here
    // is enough for consent.
    member.gameRank = true;
    expect((await send({ games }, session)).games).toEqual([
      { kept: true },
      { kept: false, reason: 'lower' },
      { kept: true },
    ]);
  });
});

describe('signing in', () => {
  it('works on the page, for the page it was asked on', async () => {
    // Nobody was added before, so the login page itself makes the member, and with a lower-case
    // address.
    const answer = await form('/login', { email: 'Mia@example.com', password: 'secret', next: '/ko/' });
    expect([answer.status, answer.headers.get('location')]).toEqual([303, '/ko/']);
    const cookie = answer.headers.get('set-cookie')!.split(';')[0]!;
    const me = (await ask('/api/v1/me?gb=artists', undefined, { cookie })).json;
    expect(me).toMatchObject({ member: { email: 'mia@example.com', verified: true, likes: [] }, gb_pass: /./ });
    // A wrong password gets a page with status 200 in place of the redirect.
    expect((await form('/login', { email: 'mia@example.com', password: 'wrong', next: '/' })).status).toBe(200);
    // Two leading slashes would lead to another host, so the target falls back to the front page.
    const away = await form('/login', { email: 'mia@example.com', password: 'secret', next: '//evil.example' });
    expect(away.headers.get('location')).toBe('/');

    // The refused logout must leave the login in place; the next line uses the same cookie with
    // the right token.
    expect((await form('/logout', { csrf: 'wrong' }, cookie)).status).toBe(400);
    expect((await form('/logout', { csrf: me.member.csrf }, cookie)).status).toBe(303);
    expect((await ask('/api/v1/me', undefined, { cookie })).json).toEqual({ member: null });
  });

  it('hands a login over to the player once the member has agreed', async () => {
    const secret = 'ab'.repeat(32);
    // The page's address holds only the SHA-256 of the secret. The secret itself is sent with the
    // claim alone.
    const page = `/pc-link/${createHash('sha256').update(secret).digest('hex')}`;
    const claim = () => ask('/api/v1/pc-link/claim', { s: secret });
    expect((await ask(page)).headers.get('location')).toBe(`/login?next=${encodeURIComponent(page)}`);
    // A claim before the member agrees is no error, so a player can keep asking.
    expect((await claim()).json).toEqual({ ok: true, linked: false });
    service.addMember({ email: 'mia@example.com' });
    const { cookie, csrf } = service.signIn('mia@example.com');
    // The posted form is the member's consent; only after it does a claim return a cookie.
    await form(page, { csrf }, cookie);
    const linked = await claim();
    expect(linked.json.linked).toBe(true);
    const player = { cookie: linked.headers.get('set-cookie')!.split(';')[0] };
    expect((await ask('/api/v1/me', undefined, player)).json.member.email).toBe('mia@example.com');
    // A handover is used up by the first successful claim.
    expect((await claim()).json.linked).toBe(false);
  });

  it('opens a page signed in, once', async () => {
    service.addMember({ email: 'mia@example.com' });
    const session = service.signIn('mia@example.com');
    const { url } = (await ask('/api/v1/pc-open', { to: '/account' }, session)).json;
    const open = () => fetch(url, { redirect: 'manual' });
    const first = await open();
    expect([first.headers.get('location'), first.headers.has('set-cookie')]).toEqual(['/account', true]);
    // The address still answers a second time, but hands out no further login.
    expect((await open()).headers.has('set-cookie')).toBe(false);
  });
});

describe('a member', () => {
  it('keeps playlists', async () => {
    service.addMember({ email: 'mia@example.com' });
    const session = service.signIn('mia@example.com');
    const path = '/api/v1/me/playlists';
    // The cookie alone is enough to read but not to change anything, so the missing form token
    // gives a 403.
    expect((await ask(path, { title: 'x' }, { cookie: session.cookie })).status).toBe(403);
    const { id } = (await ask(path, { title: 'Night' }, session)).json.playlist;
    const ids = service
      .snapshot()
      .tracks.slice(0, 12)
      .map((track) => track.id);
    await ask(`${path}/${id}/set`, { title: 'Late night', track_ids: ids, lang: 'ko' }, session);
    // Sharing is a call of its own; the title, songs and language set before must survive it, as
    // the whole list is compared below.
    await ask(`${path}/${id}`, { is_public: true }, session);
    const list = { id, title: 'Late night', track_ids: ids, is_public: true, lang: 'ko' };
    expect((await ask(path, undefined, session)).json.playlists).toEqual([list]);
    service.publish();
    expect(service.snapshot().playlists[0]).toMatchObject({ t: 'Late night', tr: ids });
    await ask(`${path}/${id}/delete`, {}, session);
    expect((await ask(path, undefined, session)).json.playlists).toEqual([]);
    service.signOut('mia@example.com');
    // The old cookie and token are still sent, but signing out has ended the login behind them.
    expect((await ask(path, undefined, session)).status).toBe(401);
  });

  it('gets a guestbook pass that the published key proves', async () => {
    service.addMember({ email: 'mia@example.com', name: 'Mia' });
    const { json } = await ask('/api/v1/me', undefined, service.signIn('mia@example.com'));
    // A pass is two base64url parts with a dot between: the fields as JSON, then the signature.
    const [payload, signature] = json.gb_pass.split('.');
    const fields = JSON.parse(Buffer.from(payload, 'base64url').toString());
    expect(fields).toMatchObject({ v: 1, n: 'Mia', m: service.members[0]!.id, exp: json.gb_pass_exp });
    const { keys } = (await ask('/guestbook/keys-v1.json')).json;
    // The field k says which published key signed the pass. That key is the bare x value, so the
    // rest of the JWK is filled in here.
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: keys[fields.k] }, format: 'jwk' });
    // The signature covers the base64url text as it was sent, not the JSON decoded from it.
    // Ed25519 takes no separate digest, hence the null.
    expect(verify(null, Buffer.from(payload), key, Buffer.from(signature, 'base64url'))).toBe(true);
  });

  it('asks for a free handle, and joins the ranking of the games', async () => {
    const { handle } = service.addMember({ email: 'mia@example.com', handle: 'mia' });
    service.addMember({ email: 'ben@example.com', handle: 'ben' });
    const session = service.signIn('mia@example.com');
    // A handle can be refused for two reasons, being the member's own or someone else's, and mine
    // tells them apart.
    const check = async (wish: string) => (await ask(`/api/v1/me/handle?h=${wish}`, undefined, session)).json;
    expect(await check('wind')).toMatchObject({ ok: true, free: true, mine: false, code: null });
    expect(await check(handle)).toMatchObject({ free: false, mine: true, code: 'handle.err.mine' });
    expect(await check('ben')).toMatchObject({ free: false, mine: false, code: 'handle.err.taken' });
    expect((await ask('/api/v1/me/game-rank', { on: true }, session)).json).toEqual({ ok: true, game_rank: true });
    expect((await ask('/api/v1/me', undefined, session)).json.member.game_rank).toBe(true);
  });

  it('sees prompts that are public', async () => {
    service.addMember({ email: 'mia@example.com' });
    const session = service.signIn('mia@example.com');
    // Without a login the answer doesn't reveal whether there is a prompt.
    expect((await ask('/api/v1/song/100001/prompt')).json).toEqual({ state: 'login' });
    expect((await ask('/api/v1/song/100001/prompt', undefined, session)).json).toEqual({
      state: 'public',
      text: 'lofi, rain',
    });
    expect((await ask('/api/v1/song/100002/prompt', undefined, session)).json).toEqual({ state: 'private' });
  });
});
