// What visitors, members and the artist do with the messages of the guestbook.
import { type Fault, faultIn, hasLink, tidyName, tidyText } from '../../../common/guestbook.ts';
import { ownPages } from '../admin/guard.ts';
import { fail, invalid, json } from '../common/answers.ts';
import { randomHex, sha256Hex } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { type JsonObject, readJson } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import type { AdminCall, Call, Route } from '../routes.ts';
import { statsGuestbook } from '../service/stats.ts';
import { checkPass, type Member } from './pass.ts';
import type { Post, PublicPost } from './post-types.ts';
import type { GuestbookCall, Mode } from './state.ts';
import { changeFile, changeList, openFile, readPage, uncount } from './store.ts';

/** Messages a day from one address or member, and on the whole site. */
const PERSON_DAY = 50;
const SITE_DAY = 2000;
const EDIT_SECONDS = 900;
const BODY_MAX = 8192;
/** It begins with the key of the file that the message is in. */
const POST_ID = /^(\d{6}(?:_\d{1,4})?)-[a-z0-9]{6}$/;

/**
 * The `*` rows answer 405 for methods that have no row of their own. What the path calls `{name}`
 * is the message's id, and the handlers rename it so.
 */
export const guestbookRoutes: Route<GuestbookCall>[] = [
  ['GET', '/api/gb', listPublic],
  ['POST', '/api/gb', addPost],
  ['PATCH', '/api/gb/{name}', editPost],
  ['DELETE', '/api/gb/{name}', deleteMine],
  ['*', '/api/gb', notAllowed],
  ['*', '/api/gb/{name}', notAllowed],
];

/**
 * The artist gets messages as they are stored, with secret texts and member numbers. `deletePost`
 * is called without a member here, which is what lifts the check for ownership.
 */
export const messageRoutes: Route<AdminCall>[] = [
  ['GET', '/api/admin/gb', async (call) => listAnswer(call, 'open', (post) => post)],
  ['PUT', '/api/admin/gb/{id}/reply', replyPost],
  ['DELETE', '/api/admin/gb/{id}', ({ env, id }) => deletePost(env, id)],
];

// Reading

async function listPublic(call: GuestbookCall): Promise<Response> {
  // A bad or expired pass makes the reader a guest instead of an error, so the page still loads.
  const viewer = await checkPass(call.env, call.request.headers.get('x-tvr-pass'), true);
  return listAnswer(call, call.mode, (post) => publicPost(post, viewer));
}

async function listAnswer({ env, ctx, url }: Call, mode: Mode, shown: (post: Post) => object): Promise<Response> {
  const { posts, ...page } = await readPage(env, ctx, url.searchParams.get('page'));
  return json({ ok: true, ...page, posts: posts.map(shown), pass_ok: true, gb_edit: true, mode });
}

/** A message as others see it: secret ones only as being there, and no member by number. */
export function publicPost(post: Post, viewer?: Member): PublicPost {
  const { id, name, text, at, track, mv, a, c, ar, secret, reply, edited_at } = post;
  // Ownership comes first because it decides whether a secret message is shown whole or as a bare
  // entry. Avatar, page and the artist sign are given for members only, and `ar` shrinks from the
  // site's id to `true`.
  const mine = isBy(post, viewer);
  if (secret && !mine) return { id, at, secret };
  return {
    id,
    n: name,
    name,
    text,
    at,
    ...(track && { track }),
    ...(mv && { mv, ...(a && { a }), ...(c && { c }), ...(ar && { ar: true }) }),
    ...(secret && { secret }),
    ...(reply?.text && { reply: { text: reply.text, at: reply.at } }),
    ...(edited_at && { edited_at }),
    ...(mine && { mine }),
  };
}

function isBy(post: Post, member: Member | undefined): boolean {
  // Guests' messages have no `mv`, so they are nobody's, whichever pass is shown.
  return member !== undefined && post.mv === true && post.m === member.m;
}

// Writing

async function addPost(call: GuestbookCall): Promise<Response> {
  // Whatever can be refused by looking at the message is refused before `count`, so such a message
  // uses up nobody's daily share. Counting comes before writing because it also picks the file,
  // whose key begins the id.
  const { request, env, ctx, mode } = call;
  const body = await readJson(request, BODY_MAX);
  // Missing, null and empty all mean a guest. Anything else has to be a good pass: a bad one is
  // refused and never falls back to writing as a guest.
  const member = (body['pass'] ?? '') === '' ? undefined : await checkPass(env, body['pass']);
  if (!member) {
    if (mode === 'members') fail(403, 'err.gb.members');
    ownPages(call);
  }
  // People don't see this field.
  if ((body['website'] ?? '') !== '') fail(422, 'err.gb.rejected');
  const written = { name: member?.n ?? tidyName(textOf(body['name'])), text: tidyText(textOf(body['text'])) };
  // A member's name is as long as the service lets it be.
  refuse(faultIn(written.text, member ? undefined : written.name));
  // A member's name was left out of the check above, so links in it are caught here.
  if (hasLink(written.name)) refuse({ code: 'err.gb.link' });
  const track = trackOf(body);

  const counted = await count(env, request, member);
  const post: Post = {
    id: newId(counted.k),
    ...written,
    at: nowIso(),
    ...(track && { track }),
    ...(member && signatureOf(member)),
    ...(member && body['secret'] === true && { secret: true }),
  };
  try {
    // `add` may give the post another id. The answer is built from the same object afterwards and
    // so carries the id that was stored.
    await changeFile(env, counted.k, (posts) => add(posts, post));
  } catch (error) {
    // If taking back fails too, that is only logged, so the caller still gets the error that came
    // first.
    await takeBack(env, counted).catch((again) => console.error('guestbook', again));
    throw error;
  }
  statsGuestbook(request, env, ctx);
  // The member is passed on so that writers see their own secret message in full.
  return json({ ok: true, post: publicPost(post, member), pass_ok: true }, 201);
}

function refuse(fault: Fault | undefined): void {
  if (fault) fail(fault.code === 'err.gb.link' ? 422 : 400, fault.code, fault.params);
}

function trackOf({ track }: JsonObject): string | undefined {
  // No track, null and an empty string are the same. Any other value that isn't a well-formed key
  // is an error instead of being dropped.
  if ((track ?? '') === '') return undefined;
  return typeof track === 'string' && RECORD_KEY.test(track) ? track : invalid('track');
}

function signatureOf({ m, a, c, ar }: Member): Partial<Post> {
  return { m, mv: true, ...(ar && { ar }), ...(a && { a }), ...(c && { c }) };
}

interface Counted {
  /** The file that the message goes into. */
  k: string;
  /**
   * Kept so that `takeBack` doesn't lower the counts of a day that began in between.
   */
  day: string;
  /**
   * The keys in `ips` that were raised, one for a guest and two for a member.
   */
  who: string[];
}

/** Counts the message before it is written: in its file, and for whoever writes it. */
async function count(env: Env, request: Request, member: Member | undefined): Promise<Counted> {
  // Requests without this header share one count under `local`.
  const address = request.headers.get('cf-connecting-ip') ?? 'local';
  return changeList(env, async (list) => {
    // Day and month come from one reading of the clock, so they can't fall on different sides of
    // midnight.
    const now = nowIso();
    const day = now.slice(0, 10);
    if (list.day !== day) Object.assign(list, { day, day_total: 0, ips: {} });
    // The address is stored only as 16 hex digits of a salted hash. Member 7 becomes `m7`, which
    // can't clash with them because `m` is no hex digit.
    const who = [(await sha256Hex(`${list.salt}:${address}`)).slice(0, 16), ...(member ? [`m${member.m}`] : [])];
    // Both counts must have room: at 49 a message passes and makes 50, and the next is refused.
    // The limits are checked before anything is raised.
    if (who.some((one) => (list.ips[one] ?? 0) >= PERSON_DAY)) fail(429, 'err.gb.daily_limit', { max: PERSON_DAY });
    if (list.day_total >= SITE_DAY) fail(429, 'err.gb.busy');
    const file = openFile(list, now.slice(0, 7).replace('-', ''));
    file.n++;
    list.day_total++;
    for (const one of who) list.ips[one] = (list.ips[one] ?? 0) + 1;
    return { k: file.k, day, who };
  });
}

/** The message didn't come to be. */
function takeBack(env: Env, { k, day, who }: Counted): Promise<void> {
  return changeList(env, (list) => {
    // The file's count goes down whatever the day, unlike the daily ones below, which a new day
    // has already reset.
    uncount(list, k);
    if (list.day !== day) return;
    list.day_total--;
    for (const one of who) list.ips[one]!--;
  });
}

/** Puts the message into its file, unless a write that seemed to fail has done so already. */
function add(posts: Post[], post: Post): void {
  // An equal message under the same id is this one from an earlier try, and adding it again would
  // list it twice. A different message under that id is a chance clash, so the new one draws
  // another id in the same file.
  const same = posts.find(({ id }) => id === post.id);
  if (same && JSON.stringify(same) === JSON.stringify(post)) return;
  while (posts.some(({ id }) => id === post.id)) post.id = newId(fileOf(post.id));
  posts.push(post);
}

function newId(k: string): string {
  // Three random bytes give the six characters that `POST_ID` expects after the dash.
  return `${k}-${randomHex(3)}`;
}

// Changing and deleting

async function editPost({ request, env, name: id }: GuestbookCall): Promise<Response> {
  const body = await readJson(request, BODY_MAX);
  const member = await checkPass(env, body['pass']);
  const text = tidyText(textOf(body['text']));
  // The checks run on the messages as just read for the change, so a reply that came in meanwhile
  // is noticed. A missing message, a foreign one, a reply and a late change are refused in that
  // order, before the text is judged.
  const post = await changeFile(env, fileOf(id), (posts) => {
    const mine = ownPost(posts, id, member);
    if (mine.reply?.text) fail(409, 'err.gb.replied');
    // A message exactly 900 seconds old can still be changed.
    if (Date.now() - Date.parse(mine.at) > editSeconds(env) * 1000) fail(409, 'err.gb.edit_late');
    refuse(faultIn(text));
    return Object.assign(mine, { text, edited_at: nowIso() });
  });
  return json({ ok: true, post: publicPost(post, member) });
}

/** The deployment can make the time shorter, not longer. */
function editSeconds({ TVR_GB_EDIT_SEC }: Env): number {
  // `600` gives 600, while `3600` and `0` give 900. So does a missing value, since NaN fails both
  // comparisons.
  const seconds = Number(TVR_GB_EDIT_SEC);
  return seconds > 0 && seconds < EDIT_SECONDS ? seconds : EDIT_SECONDS;
}

async function deleteMine({ request, env, name: id }: GuestbookCall): Promise<Response> {
  const member = await checkPass(env, request.headers.get('x-tvr-pass'));
  return deletePost(env, id, member);
}

/** The artist deletes any message, a member only their own. */
async function deletePost(env: Env, id: string, member?: Member): Promise<Response> {
  const k = fileOf(id);
  // The file comes before the list: when the message isn't there or isn't the member's, the error
  // leaves the count untouched.
  await changeFile(env, k, (posts) => {
    const post = member ? ownPost(posts, id, member) : postOf(posts, id);
    posts.splice(posts.indexOf(post), 1);
  });
  const { total } = await changeList(env, (list) => {
    uncount(list, k);
    return list;
  });
  return json({ ok: true, deleted: id, total });
}

async function replyPost({ request, env, id }: AdminCall): Promise<Response> {
  const k = fileOf(id);
  // An empty text is no fault here but removes the reply, so only a text with content is checked.
  const text = tidyText(textOf((await readJson(request, BODY_MAX))['text']));
  if (text) refuse(faultIn(text));
  const post = await changeFile(env, k, (posts) => {
    const found = postOf(posts, id);
    if (text) found.reply = { text, at: nowIso() };
    else delete found.reply;
    return found;
  });
  return json({ ok: true, post });
}

function fileOf(id: string): string {
  // `202603_2-0a1b2c` gives `202603_2`. An id in any other form is answered as not found before a
  // file is touched.
  return POST_ID.exec(id)?.[1] ?? fail(404, 'err.not_found');
}

function postOf(posts: Post[], id: string): Post {
  return posts.find((post) => post.id === id) ?? fail(404, 'err.not_found');
}

function ownPost(posts: Post[], id: string, member: Member): Post {
  const post = postOf(posts, id);
  // A message that doesn't exist gives 404, and only an existing one of somebody else 403.
  return isBy(post, member) ? post : fail(403, 'err.gb.not_mine');
}

function textOf(value: unknown): string {
  // Numbers, objects and missing values become an empty text, so the tidying and fault checks get
  // a string to work on.
  return typeof value === 'string' ? value : '';
}

function notAllowed(): never {
  return fail(405, 'err.method_not_allowed');
}
