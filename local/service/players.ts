// The side that the players see: plays and likes, the member record, playlists, song prompts and passes.
import { randomBytes } from 'node:crypto';
import type { Call } from './loopback.ts';
import { artistPass, meAnswer, playlistAnswer, signedIn, tokenOf, whoIs } from './members.ts';
import { whyNot } from './sites.ts';
import type { MemberRecord } from './state.ts';
import { likesOf, notePlay } from './stats.ts';
import { adminPass } from './tokens.ts';
import { fail, invalid, jsonBody, ok, type Routes, sitesOf, type World } from './world.ts';

const DEVICE = /^[A-Za-z0-9-]{8,40}$/;
/**
 * The first four are the longest lists allowed, the last two the longest texts.
 */
const MOST = { plays: 60, likes: 200, games: 20, listed: 500, title: 60, source: 16 };
/**
 * In seconds, like the ago that it is compared with: 7 × 86,400.
 */
const WEEK = 604_800;
/** A verification e-mail a minute. */
const MAIL_REST = 60_000;

type Play = { track_id: number; played_seconds: number; ago: number; source: string };
type Like = { track_id: number; liked: boolean };
/**
 * readBatch checks only that each score is an object, so these types are not proven until judge
 * has looked at the values.
 */
type Score = { g: string; sv: number | string; s: number; ms: number; ago: number };

export function playerRoutes(world: World): Routes {
  const { state, store } = world;
  // Kept in memory only, so the pause between two mails starts afresh with the service.
  const mailed = new Map<number, number>();

  // The id comes as text from the path, hence the comparison as strings. Only the member's own
  // lists are searched, so another member's id ends in a 404.
  const playlist = (member: MemberRecord, id: string | undefined) =>
    member.playlists.find((one) => String(one.id) === id);

  return {
    'GET /snap/catalog-v1.json.gz': (call) => world.published.serve(call),

    'GET /api/v1/me': (call) => ({ json: meAnswer(world, whoIs(world, call), call.query['gb'] === 'artists') }),

    'POST /api/v1/plays/batch': (call) => {
      const batch = readBatch(call);
      if (typeof batch === 'string') return invalid(batch);
      const member = whoIs(world, call)?.member;
      // A cookie without a living login is refused; otherwise the plays and likes of someone whose
      // login has ended would go to the bare device.
      if (!member && tokenOf(call)) return fail(401, 'err.auth.required');
      // Member 7 on pc-12345678 is "7|pc-12345678", the same device without a login
      // "|pc-12345678". Each has its own ticket.
      const listener = `${member?.id ?? ''}|${batch.device}`;
      // Has to be settled before the new ticket replaces the stored one below.
      const counts = !!batch.session && state.tickets[listener] === batch.session;
      // Plays with an old ticket are passed on too, marked as not counting. The ago of a play is
      // in seconds, so 5 puts it 5,000 milliseconds back.
      for (const play of batch.plays) notePlay(state, play.track_id, Date.now() - play.ago * 1000, counts);
      if (member && counts) member.heard = [...(member.heard ?? []), ...batch.plays.map((play) => play.track_id)];
      like(member, batch.device, batch.likes);
      // Each accepted batch uses up its ticket, so the same batch sent twice counts once. With
      // tickets turned off the stored one stays and the answer names none.
      if (world.tickets) state.tickets[listener] = randomBytes(18).toString('base64url');
      store.save();
      return ok({
        ...(world.tickets && { session: state.tickets[listener] }),
        plays: batch.plays.map(() => ({ counted: counts })),
        ...(batch.games && { games: batch.games.map((score) => judge(member, score)) }),
      });
    },

    // Visitors of artist sites like songs there; their browsers ask as plain text, without cookies.
    'POST /api/v1/likes': (call) => {
      const { site, key, device_id, liked } = (call.json ?? {}) as Record<string, unknown>;
      // Goes on the errors as well, or the script on the artist's site couldn't read why it was
      // refused.
      const headers = { 'access-control-allow-origin': '*' };
      // The browser names the song by the site's own key; the site's table turns that into the
      // song's number.
      const track_id = state.sites.find((one) => one.id === site)?.tracks[String(key)];
      if (!track_id) return { ...fail(404, 'err.not_found'), headers };
      if (typeof device_id !== 'string' || !DEVICE.test(device_id)) return { ...invalid('device_id'), headers };
      if (typeof liked !== 'boolean') return { ...invalid('liked'), headers };
      like(undefined, device_id, [{ track_id, liked }]);
      store.save();
      // Counted after the change, so the answer already includes this visitor's like.
      return { ...ok({ likes: likesOf(state).get(track_id) ?? 0 }), headers };
    },

    'GET /api/v1/me/playlists': signedIn(world, ({ member }) =>
      ok({ playlists: member.playlists.map(playlistAnswer) }),
    ),
    'POST /api/v1/me/playlists': signedIn(world, ({ member }, call) => {
      const title = jsonBody(call)?.['title'];
      if (!isTitle(title)) return invalid('title');
      const made = { id: store.next(), title, track_ids: [], is_public: false, lang: '', at: Date.now() };
      member.playlists.push(made);
      store.save();
      return ok({ playlist: playlistAnswer(made) });
    }),
    'POST /api/v1/me/playlists/*/set': signedIn(world, ({ member }, call, id) => {
      const list = playlist(member, id);
      const body = jsonBody(call);
      if (!list) return fail(404, 'err.not_found');
      // An unreadable body becomes an empty object and then fails at the title.
      const { title, track_ids, lang } = body ?? {};
      if (!isTitle(title)) return invalid('title');
      if (!Array.isArray(track_ids) || track_ids.length > MOST.listed || !track_ids.every(isId))
        return invalid('track_ids');
      if (lang !== undefined && typeof lang !== 'string') return invalid('lang');
      // Changes the stored list in place, so its id and is_public stay. A language that isn't sent
      // also stays, while an empty one replaces it.
      Object.assign(list, { title, track_ids, at: Date.now(), ...(lang !== undefined && { lang }) });
      store.save();
      return ok();
    }),
    'POST /api/v1/me/playlists/*/delete': signedIn(world, ({ member }, _call, id) => {
      const list = playlist(member, id);
      if (!list) return fail(404, 'err.not_found');
      member.playlists = member.playlists.filter((one) => one !== list);
      store.save();
      return ok();
    }),
    'POST /api/v1/me/playlists/*': signedIn(world, ({ member }, call, id) => {
      const list = playlist(member, id);
      const open = jsonBody(call)?.['is_public'];
      if (!list) return fail(404, 'err.not_found');
      if (typeof open !== 'boolean') return invalid('is_public');
      list.is_public = open;
      store.save();
      return ok();
    }),

    'POST /api/v1/me/channels/*/pass': signedIn(world, ({ member }, call, number) => {
      const site = sitesOf(state, member).find((one) => String(one.number) === number);
      if (!site) return fail(404, 'err.not_found');
      // The pass stands behind the #, a part that browsers don't send to the server. It is a
      // lasting one only if keep is exactly true.
      return ok({ url: `${site.url}/admin/#pass=${adminPass(site, jsonBody(call)?.['keep'] === true)}` });
    }),

    'GET /api/v1/me/handle': signedIn(world, ({ member }, call) => {
      const handle = (call.query['h'] ?? '').trim().toLowerCase();
      // The present handle goes along so that asking for one's own gets a code of its own instead
      // of "taken".
      const code = whyNot(world, handle, member.handle);
      return ok({ handle, free: !code, mine: member.handle === handle, code });
    }),

    'POST /api/v1/me/game-rank': signedIn(world, ({ member }, call) => {
      const on = jsonBody(call)?.['on'];
      if (typeof on !== 'boolean') return invalid('on');
      member.gameRank = on;
      store.save();
      return ok({ game_rank: on });
    }),

    'POST /api/v1/me/verify-email': signedIn(world, ({ member }) => {
      if (member.verified) return ok({ sent: false, verified: true });
      // A member not yet noted counts as time zero, so the first request always passes.
      if ((mailed.get(member.id) ?? 0) + MAIL_REST > Date.now()) return fail(429, 'err.rate_limited');
      mailed.set(member.id, Date.now());
      return ok({ sent: true, verified: false });
    }),

    'GET /api/v1/gb-pass': signedIn(world, ({ member }, call) => {
      if (!member.verified) return fail(403, 'err.gb.verify');
      // Looks among the member's own sites only, which also makes sure that artistPass finds the
      // site.
      const site = sitesOf(state, member).find((one) => one.id === call.query['artist']);
      return site ? ok(artistPass(world, member, site.id)) : fail(404, 'err.not_found');
    }),

    'GET /api/v1/song/*/prompt': (call, id) => {
      if (!whoIs(world, call)) return { json: { state: 'login' } };
      const text = promptOf(Number(id));
      // An empty prompt counts as private too, as does an id that is no number and so matches
      // nothing.
      return { json: text ? { state: 'public', text } : { state: 'private' } };
    },
  };

  function promptOf(id: number): string | undefined {
    for (const site of state.sites)
      for (const [key, number] of Object.entries(site.tracks)) if (number === id) return site.prompts[key];
    return world.options.prompts?.[id];
  }

  function like(member: MemberRecord | undefined, device: string, likes: Like[]): void {
    // As a set, liking a song twice or removing a like that isn't there changes nothing. A device
    // without an entry starts empty.
    const liked = new Set(member ? member.likes : state.deviceLikes[device]);
    for (const one of likes) one.liked ? liked.add(one.track_id) : liked.delete(one.track_id);
    // Likes belong to the member when there is one, otherwise to the device. A device whose last
    // like goes loses its entry.
    if (member) member.likes = [...liked];
    else if (liked.size) state.deviceLikes[device] = [...liked];
    else delete state.deviceLikes[device];
  }

  function judge(member: MemberRecord | undefined, score: Score): { kept: boolean; reason?: string } {
    if (!member) return { kept: false, reason: 'login' };
    if (!member.gameRank) return { kept: false, reason: 'consent' };
    // Integers from zero up; a missing value, a fraction or a text makes the score invalid.
    const numbers = [score.s, score.ms, score.ago];
    if (typeof score.g !== 'string' || !numbers.every((one) => Number.isInteger(one) && one >= 0))
      return { kept: false, reason: 'invalid' };
    if (score.ago > WEEK) return { kept: false, reason: 'too_long' };
    // One best score for each member, game and sv: member 7 with "fall" and 1 has "7|fall@1".
    const board = `${member.id}|${score.g}@${score.sv}`;
    // Starting from -1 lets a first score of 0 in. Equalling the best is not enough.
    if (score.s <= (state.scores[board] ?? -1)) return { kept: false, reason: 'lower' };
    state.scores[board] = score.s;
    store.save();
    return { kept: true };
  }
}

/** The batch, or the name of the field that is wrong. */
function readBatch(call: Call) {
  const body = jsonBody(call);
  if (!body) return 'body';
  const { device_id, session, plays, likes, games } = body;
  if (typeof device_id !== 'string' || !DEVICE.test(device_id)) return 'device_id';
  // Leaving the ticket out is fine for a first batch, but null or an empty text is an error.
  if (session !== undefined && (typeof session !== 'string' || !session)) return 'session';
  // Without a ticket the list must be there but empty.
  if (!isList<Play>(plays, MOST.plays, isPlay) || (!session && plays.length)) return 'plays';
  if (!isList<Like>(likes, MOST.likes, isLike)) return 'likes';
  // The ids must rise strictly, so 5, 9 passes while 9, 5 and 5, 5 do not. No song can then be
  // liked and unliked in one batch.
  if (likes.some((like, at) => at > 0 && like.track_id <= likes[at - 1]!.track_id)) return 'likes';
  // Kept loose on purpose of judge: a bad score there is refused by itself, while an error here
  // would refuse the whole batch.
  if (games !== undefined && !isList<Score>(games, MOST.games, (one) => !!one && typeof one === 'object'))
    return 'games';
  return { device: device_id, session, plays, likes, games: games as Score[] | undefined };
}

function isList<T>(value: unknown, most: number, fits: (one: T) => boolean): value is T[] {
  return Array.isArray(value) && value.length <= most && value.every(fits);
}

function isPlay(play: Play | null): boolean {
  // isId serves for the length as well, as both must be whole numbers from 1 up; a play of 0
  // seconds is refused.
  if (!play || !isId(play.track_id) || !isId(play.played_seconds)) return false;
  if (!Number.isInteger(play.ago) || play.ago < 0) return false;
  return typeof play.source === 'string' && play.source !== '' && play.source.length <= MOST.source;
}

function isLike(like: Like | null): boolean {
  return !!like && isId(like.track_id) && typeof like.liked === 'boolean';
}

function isId(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

function isTitle(value: unknown): value is string {
  // Counts code points, not UTF-16 units, so a simple emoji takes one of the 60 places and not
  // two.
  return typeof value === 'string' && value !== '' && [...value].length <= MOST.title;
}
