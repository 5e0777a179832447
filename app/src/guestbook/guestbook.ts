// Reads and writes the guestbooks of artists, each on the artist's own site.
import { faultIn, GUESTBOOK, tidyText } from '../../common/guestbook.ts';
import { codeIn } from '../base/ask.ts';
import { asRecord } from '../base/files.ts';
import { type HttpAnswer, jsonOf, type RequestOptions } from '../base/http.ts';
import { makeMemo } from '../base/memo.ts';
import type { Answer, Failure } from '../bridge/kinds.ts';
import type { GbList, GbPost } from './bridge.ts';
import { addressIn, numberIn, textIn } from './pass.ts';

/** So long a list is good enough. */
export const MEMO_MS = 60_000;
/**
 * A second name for the shared limit, so both follow one number.
 */
export const TEXT_MAX = GUESTBOOK.textMax;

const MOST_PAGES = 100;
const LIST_MS = 15_000;
const WRITE_MS = 20_000;
const LAST_PAGE = 9999;
const POSTS = 50;
/** More than a message has room for, so that none is cut. */
const TEXT_CUT = TEXT_MAX + 20;
const SHORT_CUT = 40;
/**
 * The id goes into the request path as it stands, so only digits, lower-case letters, an
 * underscore and a hyphen get through, and no slash, dot or question mark. 123456_2-abcdef passes;
 * 123456-abc is three characters short.
 */
const POST_ID = /^[0-9]{6}(?:_[0-9]{1,4})?-[a-z0-9]{6,12}$/;

export type Desktop = {
  request(url: string, options: RequestOptions): Promise<HttpAnswer>;
  /** The member's pass, while it is good. */
  pass(): string | undefined;
  okSiteUrl(address: unknown): boolean;
  agent: string;
  now(): number;
};

type SiteAnswer = { status: number; json: Record<string, unknown> };

export function make({ request, pass, okSiteUrl, agent, now }: Desktop) {
  /** By site, page and the pass it was read with: members see their own messages otherwise than others do. */
  const memo = makeMemo<string, Answer<GbList>>(MEMO_MS, MOST_PAGES, now);
  // The space closes the address in the key. Without it, forgetting a site at the root of a host
  // would also forget one at /music/ on the same host.
  const forget = (base: string) => memo.forget((key) => key.startsWith(`${base} `));

  /** Nothing when no answer comes. */
  async function ask(url: string, options: RequestOptions): Promise<SiteAnswer | undefined> {
    // The caller's headers come last and win. The merged set must in turn follow ...options in the
    // call below, or options.headers would replace it and the agent would be lost.
    const headers = { 'User-Agent': agent, Accept: 'application/json', ...options.headers };
    const answer = await request(url, { ...options, headers }).catch(() => undefined);
    return answer && { status: answer.status, json: asRecord(jsonOf(answer)) };
  }

  async function list(site: string, page: number, force = false): Promise<Answer<GbList>> {
    const base = baseOf(site, okSiteUrl);
    if (!base) return no('url');
    // Anything that is no number, and 0, becomes page 1; 2.7 becomes 2, -3 becomes 1 and 20000
    // becomes 9999. The memo key uses the result, so 2 and 2.7 share an entry.
    const n = Math.min(LAST_PAGE, Math.max(1, Math.floor(Number(page)) || 1));
    // Read once: the answer is stored after the request under this same pass, even if another
    // member has signed in meanwhile.
    const shown = pass();
    const key = `${base} ${n} ${shown ?? ''}`;
    const known = force ? undefined : memo.get(key);
    if (known) return known;

    const headers = shown ? { 'X-TVR-Pass': shown } : undefined;
    const got = await ask(`${base}api/gb?page=${n}`, { headers, cache: 'no-store', timeout: LIST_MS });
    const answer = listIn(got, n);
    // Of the failures only err.gb.off is remembered; after the others, such as a lost connection,
    // the next call asks again. A forced read skips the memo above but still refreshes it here.
    if (answer.ok || answer.error === 'err.gb.off') memo.set(key, answer);
    return answer;
  }

  /** Changes the site's guestbook; what was read of it is old then. */
  async function change(base: string, path: string, options: RequestOptions, body?: object) {
    // Its headers would replace those in options, as it is spread after them. That works because
    // post and edit give a body and no headers, remove headers and no body.
    const json = body && { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
    const answer = await ask(`${base}api/gb${path}`, { ...options, ...json, timeout: WRITE_MS });
    // The site's pages go for every pass, since one message more or less moves the others. A
    // refused write leaves the memo alone.
    if (answer && isDone(answer)) forget(base);
    return answer;
  }

  /** Never without a pass: nobody writes from the player without their name. */
  async function post(site: string, text: string, secret: boolean, as = pass()): Promise<Answer<{ post?: GbPost }>> {
    const base = baseOf(site, okSiteUrl);
    if (!base) return no('url');
    if (!as) return no('err.gb.pass_exp');
    const tidy = tidyText(text);
    const fault = faultIn(tidy);
    if (fault) return { ok: false, error: fault.code };
    return written(await change(base, '', { method: 'POST' }, { pass: as, text: tidy, secret }));
  }

  async function edit(site: string, id: string, text: string): Promise<Answer<{ post?: GbPost }>> {
    const base = baseOf(site, okSiteUrl);
    if (!base) return no('url');
    if (!POST_ID.test(id)) return no('err.not_found');
    const own = pass();
    if (!own) return no('err.gb.pass_exp');
    const tidy = tidyText(text);
    const fault = faultIn(tidy);
    if (fault) return { ok: false, error: fault.code };
    const answer = await change(base, `/${id}`, { method: 'PATCH' }, { pass: own, text: tidy });
    return answer?.status === 405 ? no('err.gb.no_edit') : written(answer);
  }

  async function remove(site: string, id: string): Promise<Answer<{ deleted: string; gone?: true }>> {
    const base = baseOf(site, okSiteUrl);
    if (!base) return no('url');
    if (!POST_ID.test(id)) return no('err.not_found');
    const own = pass();
    if (!own) return no('err.gb.pass_exp');
    const answer = await change(base, `/${id}`, { method: 'DELETE', headers: { 'X-TVR-Pass': own } });
    if (answer && isDone(answer)) return { ok: true, deleted: textIn(answer.json['deleted'], SHORT_CUT) || id };
    if (answer?.status === 405) return no('err.gb.no_edit');
    const failure = refusal(answer);
    // Only a 404 with the code err.not_found counts as deleted; another 404 is returned as a
    // failure. As change forgets nothing after a 404, the list has to be forgotten here.
    if (answer?.status !== 404 || failure.error !== 'err.not_found') return failure;
    // Somebody was quicker. What was wanted is the case.
    forget(base);
    return { ok: true, deleted: id, gone: true };
  }

  return { list, post, edit, remove, clear: () => memo.forget() };
}

/** The address under which a site's interface stands, or nothing for one that may not be asked. */
export function baseOf(site: string, okSiteUrl: Desktop['okSiteUrl']): string | undefined {
  if (!okSiteUrl(site)) return undefined;
  const { origin, pathname } = new URL(site);
  // Query and fragment are dropped and the path ends in a slash: /music?x=1 and /music/ both give
  // /music/. So they share memo entries, and api/gb can be appended directly.
  return `${origin}${pathname.replace(/\/?$/, '/')}`;
}

/** What the page may know of a message; nothing for one without an id. */
export function cleanPost(value: unknown): GbPost | undefined {
  const { id, at, secret, text, n, name, mv, a, c, ar, mine, edited_at, reply } = asRecord(value);
  if (typeof id !== 'string' || !id) return undefined;
  const answered = asRecord(reply);
  const words = textIn(answered['text'], TEXT_CUT);
  return {
    id: textIn(id, SHORT_CUT),
    at: textIn(at, SHORT_CUT),
    secret: secret === true,
    text: textIn(text, TEXT_CUT),
    n: textIn(n, SHORT_CUT) || textIn(name, SHORT_CUT),
    mv: mv === true,
    a: mv === true ? addressIn(a) : '',
    c: addressIn(c),
    ar: !!ar,
    mine: mine === true,
    edited_at: textIn(edited_at, SHORT_CUT),
    ...(words && { reply: { text: words, at: textIn(answered['at'], SHORT_CUT) } }),
  };
}

/**
 * Any status but 200 is a refusal, even another 2xx. Odd numbers are mended instead: a page of 0
 * becomes the one asked for, pages of 0 become 1, a total of -4 becomes 0.
 */
function listIn(answer: SiteAnswer | undefined, asked: number): Answer<GbList> {
  const { posts, page, pages, total, pass_ok, gb_edit, mode } = answer?.json ?? {};
  if (answer?.status !== 200) return refusal(answer);
  if (!Array.isArray(posts)) return no('bad');
  return {
    ok: true,
    page: numberIn(page) || asked,
    pages: Math.max(1, numberIn(pages)),
    total: Math.max(0, numberIn(total)),
    pass_ok: !!pass_ok,
    gb_edit: !!gb_edit,
    mode: mode === 'members' ? 'members' : 'open',
    posts: posts.flatMap((post) => cleanPost(post) ?? []).slice(0, POSTS),
  };
}

function written(answer: SiteAnswer | undefined): Answer<{ post?: GbPost }> {
  return answer && isDone(answer) ? { ok: true, post: cleanPost(answer.json['post']) } : refusal(answer);
}

function isDone({ status, json }: SiteAnswer): boolean {
  // A body without fields doesn't count, so a 200 with {} is a refusal, while a 200 with a post
  // and no ok field is done.
  return status >= 200 && status < 300 && Object.keys(json).length > 0 && json['ok'] !== false;
}

/**
 * The error is net without an answer, else the code found in the answer, else the bare status,
 * such as http 503.
 */
function refusal(answer: SiteAnswer | undefined): Failure {
  if (!answer) return no('net');
  const params = asRecord(asRecord(answer.json['error'])['params']);
  return { ok: false, error: codeIn(answer) || `http ${answer.status}`, params };
}

const no = (error: string): Failure => ({ ok: false, error });
