// What the page knows of each artist's guestbook, for as long as it is open: the messages, and what the listener is
// writing there.
import type { Site } from '../../../common/snapshot.ts';
import type { Failure } from '../../bridge/kinds.ts';
import type { GbIdentity, GbList, GbPost } from '../../guestbook/bridge.ts';
import { current, render } from '../frame/nav.ts';
import { onMember } from '../frame/registry.ts';
import { tvr } from '../frame/state.ts';

/** From this age on the messages are asked for anew when they are looked at, in ms. */
const OLD = 60_000;

/** The page is 0 until the first answer. */
export type Book = GbList & {
  /** When the last answer came; 0 when another one is wanted. */
  at: number;
  loading: boolean;
  err: string;
  /** Counts the loads: only the latest one's answer is taken. */
  turn: number;

  draft: string;
  secret: boolean;
  sending: boolean;
  /** What is wrong with the draft. */
  ferr: string;

  /** Id of the message that is being changed, and its new text. */
  editing: string;
  edraft: string;
  esaving: boolean;
  eerr: string;
};

const books = new Map<number, Book>();

/** As whom the member writes, and how the confirmation of their e-mail address stands. */
export const GB = {
  me: undefined as GbIdentity | undefined,
  verify: { state: '' as '' | 'sent' | 'rate', busy: false },
};

export function bookOf(site: Site): Book {
  const book = books.get(site.id) ?? newBook();
  books.set(site.id, book);
  return book;
}

function newBook(): Book {
  return {
    at: 0,
    loading: false,
    err: '',
    turn: 0,
    posts: [],
    page: 0,
    pages: 1,
    total: 0,
    pass_ok: false,
    gb_edit: false,
    mode: 'open',
    draft: '',
    secret: false,
    sending: false,
    ferr: '',
    editing: '',
    edraft: '',
    esaving: false,
    eerr: '',
  };
}

/** Asks for the messages when there are none, or old ones. */
export function keepFresh(site: Site): void {
  const { at, loading, sending } = bookOf(site);
  if (!loading && !sending && Date.now() - at > OLD) void load(site);
}

export async function load(site: Site, page = 1, force = false): Promise<void> {
  const book = bookOf(site);
  const turn = ++book.turn;
  book.loading = true;
  const [list, me] = await Promise.all([
    answered(tvr.gb.list(site.u, page, force)),
    page === 1 && tvr.gb.me().catch(() => undefined),
  ]);
  if (turn !== book.turn) return;
  if (page === 1) GB.me = me || undefined;
  Object.assign(book, { loading: false, at: Date.now(), err: list.ok ? '' : list.error });
  if (list.ok) {
    const { ok: _, posts, ...rest } = list;
    const before = page === 1 ? [] : book.posts;
    const known = new Set(before.map(({ id }) => id));
    Object.assign(book, rest, { posts: [...before, ...posts.filter(({ id }) => !known.has(id))] });
  } else if (page === 1) book.posts = [];
  show(site);
}

/** Begins anew after a failure. What the listener has written stays. */
export function startOver(site: Site): void {
  Object.assign(bookOf(site), { at: 0, err: '', page: 0 });
  show(site);
}

/** Draws the guestbook again where it is the open view. */
export function show(site: Site): void {
  const { name, id } = current();
  if (name === 'artistGb' && id === site.id) render();
}

/** A request that always has an answer. */
export function answered<T>(request: Promise<T>): Promise<T | Failure> {
  return request.catch(() => ({ ok: false, error: 'net' }));
}

/** The site no longer takes the member's pass. */
export function passRefused(error: string): void {
  if (error.startsWith('err.gb.pass') && GB.me?.has) GB.me.expired = true;
}

/** Puts a changed message in the place of the old one, or takes it out. */
export function replace(book: Book, id: string, post?: GbPost): void {
  book.posts = book.posts.flatMap((one) => (one.id === id ? (post ?? []) : one));
}

// Another member has other messages of their own. What was being loaded was for the one before.
onMember((_member, changed) => {
  GB.me = undefined;
  if (changed) GB.verify.state = '';
  for (const book of books.values()) Object.assign(book, { at: 0, loading: false, turn: book.turn + 1 });
});
