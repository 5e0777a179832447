// Members and their logins: who a request comes from, and the record that the player gets.
import { randomBytes } from 'node:crypto';
import type { NewMember, Session } from './index.ts';
import type { Call, Reply } from './loopback.ts';
import { hueOf, initialOf } from './pictures.ts';
import type { Login, MemberRecord } from './state.ts';
import { guestbookPass, newPassKey } from './tokens.ts';
import { fail, type Handler, sitesOf, type World } from './world.ts';

/**
 * The name goes unescaped into the pattern in tokenOf, so it has to stay free of characters that
 * mean something in a regular expression.
 */
export const COOKIE = 'tvr_sess';
/**
 * In seconds, as Max-Age wants it: 180 days make 15,552,000.
 */
const KEEP = 180 * 86_400;

export type Who = { member: MemberRecord; login: Login };

/**
 * Whatever is left out gets a default: the name is the part of the address before the @, the
 * password is empty, and the address counts as verified.
 */
export function newMember(world: World, given: NewMember): MemberRecord {
  const email = given.email.trim().toLowerCase();
  const id = world.store.next();
  const handle = given.handle ?? `${email.replace(/@.*/, '').replace(/[^a-z0-9]/g, '') || 'm'}${id % 1000}`;
  const member: MemberRecord = {
    id,
    name: given.name ?? email.replace(/@.*/, ''),
    email,
    password: given.password ?? '',
    handle,
    verified: given.verified ?? true,
    gameRank: given.gameRank ?? false,
    since: Date.now(),
    likes: [],
    heard: [],
    playlists: [],
  };
  world.state.members.push(member);
  world.store.save();
  return member;
}

/** A new login for the member. */
export function logIn(world: World, member: MemberRecord): Session & { setCookie: string } {
  // In base64url the 24 bytes are 32 letters, digits, hyphens and underscores, so the token can
  // stand in a cookie as it is.
  const token = randomBytes(24).toString('base64url');
  const csrf = randomBytes(16).toString('hex');
  world.state.logins[token] = { member: member.id, csrf, at: Date.now() };
  world.store.save();
  const cookie = `${COOKIE}=${token}`;
  // HttpOnly hides the cookie from page scripts. The form token therefore travels apart from it,
  // here as csrf and later in meAnswer.
  return { cookie, csrf, setCookie: `${cookie}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${KEEP}` };
}

export function tokenOf(call: Call): string {
  // The name must stand at the start or after a semicolon, so a cookie whose name merely ends in
  // the same letters isn't taken. Without the cookie the token is empty.
  return new RegExp(`(?:^|;\\s*)${COOKIE}=([^;]+)`).exec(call.headers['cookie'] ?? '')?.[1] ?? '';
}

export function whoIs(world: World, call: Call): Who | undefined {
  const login = world.state.logins[tokenOf(call)];
  const member = login && world.state.members.find((one) => one.id === login.member);
  // Undefined both for an unknown token and for a login whose member is no longer in the list.
  return member && { member, login };
}

/** A call that needs a login and, where it changes something, the login's form token. */
export function signedIn(world: World, handler: (who: Who, call: Call, ...parts: string[]) => Reply): Handler {
  return (call, ...parts) => {
    const who = whoIs(world, call);
    if (!who) return fail(401, 'err.auth.required');
    // Only POST is checked, so a handler behind a GET route must not change anything. The login
    // has to be known first, since each has its own form token.
    if (call.method === 'POST' && call.headers['x-csrf-token'] !== who.login.csrf) return fail(403, 'err.auth.csrf');
    return handler(who, call, ...parts);
  };
}

/** The answer to "who am I". */
export function meAnswer(world: World, who: Who | undefined, withArtists: boolean) {
  if (!who) return { member: null };
  const { member, login } = who;
  const sites = sitesOf(world.state, member);
  // Unverified members get their record but no guestbook pass, and an empty gb_artists too.
  const passes = member.verified ? memberPass(world, member) : undefined;
  return {
    member: {
      name: member.name,
      initial: initialOf(member),
      hue: hueOf(member),
      email: member.email,
      avatar: avatarOf(world, member),
      page_url: `/m/${member.handle}`,
      handle: member.handle,
      game_rank: member.gameRank,
      verified: member.verified,
      likes: member.likes,
      playlists: member.playlists.map(playlistAnswer),
      channels: {
        artists: sites.map((site) => ({
          id: site.number,
          title: site.name,
          artist: site.artist,
          url: `${site.url}/`,
          admin: `${site.url}/admin/`,
          status: site.suspended ? 'suspended' : 'active',
          handle: site.handle ?? '',
          public_id: site.id,
        })),
      },
      csrf: login.csrf,
    },
    ...(passes && { gb_pass: passes.pass, gb_pass_exp: passes.exp }),
    gb_artists: withArtists && member.verified ? sites.map((site) => artistPass(world, member, site.id)) : [],
  };
}

/**
 * Picks the fields by name, so the time of the last change, which the stored playlist also holds,
 * stays out of answers.
 */
export function playlistAnswer({ id, title, track_ids, is_public, lang }: MemberRecord['playlists'][number]) {
  return { id, title, track_ids, is_public, lang };
}

/**
 * The id must belong to an existing site; callers take it from sitesOf, which is why the lookup is
 * not checked.
 */
export function artistPass(world: World, member: MemberRecord, id: string) {
  const site = world.state.sites.find((one) => one.id === id)!;
  const avatar = site.catalog?.site.profile_url ?? '';
  const who = { member: member.id, name: site.artist || site.name, avatar, page: `${site.url}/`, artist: id };
  return { site_id: id, ...guestbookPass(passKey(world), who), name: who.name, avatar, url: who.page };
}

function memberPass(world: World, member: MemberRecord) {
  const page = `${world.home}/m/${member.handle}`;
  return guestbookPass(passKey(world), { member: member.id, name: member.name, avatar: avatarOf(world, member), page });
}

export function passKey(world: World): string {
  // The key is made on first use and saved at once; a changed key would no longer match the passes
  // already given out.
  if (!world.state.passKey) {
    world.state.passKey = newPassKey();
    world.store.save();
  }
  return world.state.passKey;
}

function avatarOf(world: World, member: MemberRecord): string {
  return `${world.home}/img/avatar/${member.id}-64.webp`;
}
