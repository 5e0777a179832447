// The pages on which a member signs in, hands the login over to a player, and looks after the account. Every e-mail
// address works here: a new one makes a new member.
import { createHash, randomBytes } from 'node:crypto';
import { html } from '../../app/common/html.ts';
import { addressUnder } from './handles.ts';
import type { Call } from './loopback.ts';
import { COOKIE, logIn, newMember, signedIn, tokenOf, type Who, whoIs } from './members.ts';
import { page, redirect, styleSheet } from './pages.ts';
import { invalid, jsonBody, ok, type Routes, type World } from './world.ts';

/**
 * The form of both the player's secret and its hash: 64 lower-case hex digits.
 */
const HASH = /^[0-9a-f]{64}$/;
/** How long a player may wait for its login, and a one-time link works. */
const LINK_MAX = 600_000;
const EMAIL = /^[^\s@]+@[^\s@]+$/;

/**
 * A player's login takes two steps that meet in `links`: the member agrees under the hash of the
 * secret, then the player claims with the secret itself. `confirmLink` is handed out beside the
 * routes so that the caller can agree for a member without the page. Both maps live in memory
 * only, so a restart forgets open links.
 */
export function accountRoutes(world: World): { routes: Routes; confirmLink(hash: string, member: number): void } {
  const { state, store } = world;
  /** Members who agreed to sign a player in, by the hash of the player's secret. */
  const links = new Map<string, { member: number; at: number }>();
  // The way back, from the player to the browser: who is signed in and where the browser goes, by
  // the one-time token in the address.
  const openings = new Map<string, { member: number; to: string; at: number }>();

  const confirmLink = (hash: string, member: number) => void links.set(hash, { member, at: Date.now() });
  // Expects the member to exist: the ids in both maps come from members found earlier.
  const memberOf = (id: number) => state.members.find((one) => one.id === id)!;
  /** The signed-in member, when the form carries the login's token. */
  const byForm = (call: Call): { who?: Who; form: URLSearchParams } => {
    const form = new URLSearchParams(call.body);
    const who = whoIs(world, call);
    // A missing login and a wrong token both leave `who` undefined, so callers need a single check
    // before they change anything.
    return { who: who && form.get('csrf') === who.login.csrf ? who : undefined, form };
  };

  // `next` travels in a hidden field, so the goal survives a failed attempt and is still known
  // when the login succeeds.
  const loginPage = (next: string, email = '', wrong = '') =>
    page(
      'Log in',
      'This is the service on your own computer. Any email address works; a new one makes a new member.',
      html`<form method="post" action="/login"><input type="hidden" name="next" value="${next}">
<label>Email<input name="email" type="email" value="${email}" required autofocus autocomplete="username"></label>
<label>Password<input name="password" type="password" required autocomplete="current-password"></label>
${wrong && html`<span class="wrong" role="alert">${wrong}</span>`}<button>Log in</button></form>
<a class="button quiet" href="/auth/google?next=${encodeURIComponent(next)}">Continue with Google</a>`,
    );

  // The part of the path that `*` stands for reaches the handler as its second argument.
  const routes: Routes = {
    'GET /assets/page.css': styleSheet,

    'GET /': (call) => {
      const sites = state.sites.filter((site) => site.catalog);
      return page(
        'Tavrin',
        `The service on your own computer, with ${songs(world.published.snapshot().tracks.length)}.`,
        sites.length > 0 &&
          html`<ul>${sites.map(
            (site) =>
              html`<li><a href="${site.handle ? addressUnder(world, site.handle) : site.url}/">${site.name}</a><span>${songs(site.catalog!.tracks.length)}</span></li>`,
          )}</ul>`,
        whoIs(world, call)
          ? html`<a class="button quiet" href="/account">My account</a>`
          : html`<a class="button" href="/login">Log in</a>`,
      );
    },

    'GET /login': (call) => {
      const next = ownPath(call.query['next']);
      return whoIs(world, call) ? redirect(next) : loginPage(next);
    },
    'GET /auth/google': (call) =>
      loginPage(ownPath(call.query['next']), '', "Google can't be reached from here. Please use an email address."),
    'POST /login': (call) => {
      const form = new URLSearchParams(call.body);
      const [email, password] = [(form.get('email') ?? '').trim().toLowerCase(), form.get('password') ?? ''];
      const next = ownPath(form.get('next'));
      if (!EMAIL.test(email) || !password) return loginPage(next, email, 'Please enter your email and a password.');
      const known = state.members.find((one) => one.email === email);
      if (known?.password && known.password !== password) return loginPage(next, email, 'The password is wrong.');
      // An unknown address becomes a member right here, without a step of confirmation in between;
      // `verified` is changed later on the account page.
      const { setCookie } = logIn(world, known ?? newMember(world, { email, password }));
      return redirect(next, { 'set-cookie': setCookie });
    },
    'POST /logout': (call) => {
      if (!byForm(call).who) return invalid('csrf');
      delete state.logins[tokenOf(call)];
      store.save();
      // `Max-Age=0` makes the browser drop the cookie at once; the login's record is already gone
      // by then.
      return redirect('/', { 'set-cookie': `${COOKIE}=; Path=/; Max-Age=0` });
    },

    'GET /pc-link/*': (call, hash) => {
      if (!HASH.test(hash!)) return { status: 404 };
      const who = whoIs(world, call);
      // The login page gets this path as `next`, so the member comes back to the same question
      // after logging in.
      if (!who) return redirect(`/login?next=${encodeURIComponent(call.path)}`);
      // The form names no action and so posts to its own address, which carries the hash on to the
      // POST route.
      return page(
        'Connect the player',
        `Log in to Tavrin Player on this computer as ${who.member.name}?`,
        html`<form method="post"><input type="hidden" name="csrf" value="${who.login.csrf}"><button>Connect</button></form>
<a class="button quiet" href="/">Not now</a>`,
      );
    },
    'POST /pc-link/*': (call, hash) => {
      const { who } = byForm(call);
      // The hash is checked again because a POST can come without the page before it.
      if (!who || !HASH.test(hash!)) return invalid('csrf');
      confirmLink(hash!, who.member.id);
      return page('Connected', 'You can go back to Tavrin Player.');
    },
    'POST /api/v1/pc-link/claim': (call) => {
      const secret = jsonBody(call)?.['s'];
      if (typeof secret !== 'string' || !HASH.test(secret)) return invalid('s');
      // The hash is taken over the 64 characters of the secret as text, not over the 32 bytes they
      // spell; a player must do the same or its claim never matches.
      const hash = createHash('sha256').update(secret).digest('hex');
      const link = links.get(hash);
      // Not agreed yet and too late get the same answer, so a player can simply ask again. A claim
      // exactly 600,000 ms after the agreement still works, one at 600,001 doesn't.
      if (!link || link.at + LINK_MAX < Date.now()) return ok({ linked: false });
      // Each agreement is good for one login.
      links.delete(hash);
      const { setCookie } = logIn(world, memberOf(link.member));
      return { ...ok({ linked: true }), headers: { 'set-cookie': setCookie } };
    },

    'POST /api/v1/pc-open': signedIn(world, ({ member }, call) => {
      const to = jsonBody(call)?.['to'];
      // A path that `ownPath` would replace is refused here instead of quietly leading to the
      // front page: "/account" passes, "account" doesn't.
      if (typeof to !== 'string' || ownPath(to) !== to) return invalid('to');
      // 24 bytes give 32 characters that can stand in a path without escaping.
      const token = randomBytes(24).toString('base64url');
      openings.set(token, { member: member.id, to, at: Date.now() });
      return ok({ url: `${world.home}/pc-open/${token}` });
    }),
    'GET /pc-open/*': (_call, token) => {
      const opening = openings.get(token!);
      // Removed before its age is looked at, so the address works once at most, and a second visit
      // ends on the front page without a login.
      openings.delete(token!);
      if (!opening || opening.at + LINK_MAX < Date.now()) return redirect('/');
      return redirect(opening.to, { 'set-cookie': logIn(world, memberOf(opening.member)).setCookie });
    },

    'GET /account': (call) => {
      const who = whoIs(world, call);
      if (!who) return redirect('/login?next=/account');
      const { member, login } = who;
      // Each button is a form of its own, since the routes behind them want a POST with the
      // login's token.
      const button = (action: string, text: string) =>
        html`<form method="post" action="${action}"><input type="hidden" name="csrf" value="${login.csrf}">
<button class="quiet">${text}</button></form>`;
      return page(
        member.name,
        `${member.email}${member.verified ? '' : ' (not confirmed yet)'}`,
        !member.verified && button('/account/confirm', 'Confirm my email'),
        button('/account/games', member.gameRank ? 'Leave the game ranking' : 'Take part in the game ranking'),
        button('/logout', 'Log out'),
      );
    },
    'POST /account/*': (call, change) => {
      const { who } = byForm(call);
      if (!who) return invalid('csrf');
      if (change === 'confirm') who.member.verified = true;
      // A switch, not a setting: sending the form twice brings back the old state.
      if (change === 'games') who.member.gameRank = !who.member.gameRank;
      store.save();
      return redirect('/account');
    },

    // The sites and the player lead here before somebody agrees.
    'GET /legal/*': () => page('Terms of Service', 'The service on your own computer has no terms.'),

    'GET /m/*': (_call, handle) => {
      const member = state.members.find((one) => one.handle === handle);
      // The status comes after the spread so that it wins over one from `page`.
      if (!member) return { ...page('Not here', 'There is no such member.'), status: 404 };
      const open = member.playlists.filter((list) => list.is_public);
      return page(
        member.name,
        open.length ? 'Public playlists' : 'No public playlists yet.',
        html`<ul>${open.map((list) => html`<li>${list.title}<span>${songs(list.track_ids.length)}</span></li>`)}</ul>`,
      );
    },

    'GET /playlist/*': (_call, id) => {
      // Lists and songs are taken from one snapshot, so their ids belong together.
      const { playlists, tracks } = world.published.snapshot();
      // The id from the path is text, hence the comparison as strings.
      const list = playlists.find((one) => String(one.id) === id);
      if (!list) return { ...page('Not here', 'There is no such playlist.'), status: 404 };
      const wanted = new Map(tracks.filter((track) => list.tr.includes(track.id)).map((track) => [track.id, track]));
      // Walks the list's own order, not the snapshot's. Ids without a song drop out and repeated
      // ones stay: [5, 9, 5] without a song 9 shows song 5 twice, and the count below says 2.
      const listed = list.tr.flatMap((one) => wanted.get(one) ?? []);
      return page(
        list.t,
        songs(listed.length),
        html`<ul>${listed.map((song) => html`<li>${song.t}<span>${song.a}</span></li>`)}</ul>`,
      );
    },
  };
  return { routes, confirmLink };
}

const songs = (count: number) => `${count} ${count === 1 ? 'song' : 'songs'}`;

/** A path of this service; anything else gives the front page. */
function ownPath(path: string | null | undefined): string {
  // One slash at the start and no second one, because browsers read "//host" as another host and
  // treat a backslash like a slash. "/login?next=/" stays as it is, "//host/x" and an empty value
  // become "/".
  return path && /^\/(?![/\\])[^\s\\]*$/.test(path) ? path : '/';
}
