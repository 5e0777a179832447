// The messages of a guestbook, and what members do with their own.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { Site } from '../../../common/snapshot.ts';
import type { GbPost } from '../../guestbook/bridge.ts';
import { ask, closePop, openPop, popOf, toast } from '../frame/dialogs.ts';
import { S, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { nameAvatar } from '../views/cards.ts';
import { perCatalog } from '../views/percatalog.ts';
import { answered, type Book, bookOf, load, passRefused, replace, show } from './books.ts';
import { day, errorText, fits } from './texts.ts';
import { counter, problem, textField } from './writing.ts';

/** A message can be changed for a quarter of an hour. The change has to arrive in time, too. */
const EDIT_MS = (15 * 60 - 5) * 1000;
const FAILED_MS = 3200;
/** After these refusals the message is no longer what the page shows. */
const CHANGED = ['err.gb.replied', 'err.gb.edit_late'];

/**
 * Parts whose condition is false are left out of the markup. While the message is being changed,
 * the edit form stands in place of its text.
 */
export function postRow(site: Site, book: Book, post: GbPost): Markup {
  const { id, at, secret, text, n, mv, a, ar, mine, edited_at, reply } = post;
  // A secret message that came without text shows just a lock, a label and its day, not who wrote
  // it.
  if (secret && !text) {
    return html`<li class="gb-post hidden">${icon('i-lock')}<span>${t('gb.secret_hidden')} · ${day(at)}</span></li>`;
  }
  // The menu needs the member's own message, a site that allows changes and somebody signed in.
  const menu =
    mine &&
    book.gb_edit &&
    S.me &&
    html`<button class="ibtn" data-gb="menu" data-id="${id}" title="${t('gb.more_menu')}" aria-label="${t('gb.more_menu')}" aria-haspopup="true">${icon('i-dots')}</button>`;
  return html`<li class="gb-post">${nameAvatar(n, a)}<div class="gb-by">${writer(post)}${
    mv && html`<span>${t(ar ? 'gb.artist' : 'gb.member')}</span>`
  }${secret && html`<span class="tag">${icon('i-lock')}${t('gb.secret')}</span>`}<span>${day(at)}${
    edited_at && ` · ${t('gb.edited')}`
  }</span></div>${menu}${id === book.editing ? editForm(book) : html`<p class="gb-text" dir="auto">${text}</p>`}${
    reply &&
    html`<div class="gb-reply">${nameAvatar(site.n, site.i)}<div class="gb-by"><b>${site.n}</b><span>${t('gb.artist')}</span><span>${day(reply.at)}</span></div><p class="gb-text" dir="auto">${reply.text}</p></div>`
  }</li>`;
}

/** The writer's name leads to their page: in the player where the catalog has them. */
function writer({ n, c }: GbPost): Markup {
  const name = n.trim() || '?';
  if (!c) return html`<b>${name}</b>`;
  const known = sitesByAddress().get(plain(c));
  // Compared with undefined, so that an id of 0 would still count as found.
  const way = known === undefined ? html`data-ext="${c}"` : html`data-open="artist" data-id="${known}"`;
  return html`<b><a role="link" tabindex="0" title="${t('gb.visit_ch')}" ${way}>${name}</a></b>`;
}

/**
 * Kept per catalog, so the map isn't built for every message. If two sites share an address in its
 * plain form, the later one wins.
 */
const sitesByAddress = perCatalog(() => new Map([...S.site.values()].map(({ u, id }) => [plain(u), id])));

/** The address without what makes no difference. */
function plain(address = ''): string {
  // Query and fragment go before the slashes: `Boat/s/A/?x=1` becomes `boat/s/a`. The other way
  // round, the slash before the question mark would stay.
  return address
    .toLowerCase()
    .replace(/[?#].*$/, '')
    .replace(/\/+$/, '');
}

/**
 * While saving, field and both buttons are off. Otherwise cancel works at any time, and save needs
 * a text that fits.
 */
function editForm({ edraft, esaving, eerr }: Book): Markup {
  const off = esaving && html`disabled`;
  return html`<div class="gb-edit">${textField('gb-edraft', t('gb.edit'), edraft, esaving)}<div class="gb-foot">${counter(edraft)}<button class="btn sm plain" data-gb="cancel" ${off}>${t('gb.cancel')}</button><button class="btn sm primary" data-gb="save" ${(esaving || !fits(edraft)) && html`disabled`}>${t(esaving ? 'gb.saving' : 'gb.save')}</button></div>${problem(eerr)}</div>`;
}

/** Why a message can't be changed any more, if so. */
function tooLate({ reply, at }: GbPost): string | undefined {
  // A reply counts before the age, so it is the reason given when both apply.
  if (reply) return t('gb.no_edit_reply');
  // At 894 seconds a change is possible, at 895 no longer. A date that can't be read gives NaN,
  // the comparison fails, and the message counts as too old.
  return Date.now() - Date.parse(at) < EDIT_MS ? undefined : t('gb.no_edit_late');
}

export function openMenu(post: GbPost, button: HTMLElement): void {
  // A second click on the same button closes its menu instead of opening it again.
  if (popOf() === button) {
    closePop();
    return;
  }
  const why = tooLate(post);
  const entry = (act: string, inner: Insertable, cls = '') =>
    html`<button data-gb="${act}" data-id="${post.id}" class="${cls}">${inner}</button>`;
  openPop(
    html`${!why && entry('edit', html`${icon('i-pen')}${t('gb.edit')}`)}${entry(
      'delete',
      html`${icon('i-trash')}${t('gb.delete')}`,
      'danger',
    )}${why && html`<p class="pop-n">${why}</p>`}`,
    button,
    why ? '' : 'ctx',
  );
}

export function startEdit(site: Site, post: GbPost): void {
  closePop();
  // Checked again, because the time may have run out while the menu was open.
  const why = tooLate(post);
  if (why) {
    toast(why);
    return;
  }
  // A book has room for one edit, so starting another drops the text of the one before.
  Object.assign(bookOf(site), { editing: post.id, edraft: post.text, eerr: '' });
  show(site);
  // The field exists only after `show` has drawn the form.
  const field = $<HTMLTextAreaElement>('gb-edraft');
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
}

export function endEdit(site: Site): void {
  const book = bookOf(site);
  // Read before `editing` is emptied, and escaped because it goes into a selector below.
  const id = CSS.escape(book.editing);
  Object.assign(book, { editing: '', edraft: '', eerr: '' });
  show(site);
  // The form that had the keyboard is gone.
  const menu = document.querySelector<HTMLElement>(`[data-gb="menu"][data-id="${id}"]`);
  // The keyboard goes back to the message's menu button, unless something else has it by now.
  if (document.activeElement === document.body) menu?.focus({ preventScroll: true });
}

export async function save(site: Site): Promise<void> {
  const book = bookOf(site);
  const post = book.posts.find(({ id }) => id === book.editing);
  // Stops a second click during saving, and an edit whose message is no longer in the list.
  if (!post || book.esaving || !fits(book.edraft)) return;
  const text = book.edraft.trim();
  // An unchanged text closes the form without a request, so the message isn't marked as edited.
  if (text === post.text.trim()) return endEdit(site);
  Object.assign(book, { esaving: true, eerr: '' });
  show(site);
  const answer = await answered(tvr.gb.edit(site.u, post.id, text));
  book.esaving = false;
  if (answer.ok) {
    // The site's version is taken if it has the same id. Otherwise the old message is used with
    // the new text and the present time.
    const changed = answer.post?.id === post.id ? answer.post : { ...post, text, edited_at: new Date().toISOString() };
    // `mine` is set whatever the answer says, since without it the message would lose its menu.
    replace(book, post.id, { ...changed, mine: true });
    endEdit(site);
    toast(t('gb.saved'));
    return;
  }
  book.eerr = errorText(answer);
  // A refused pass also changes the upper part to the note about logging in, so this comes before
  // the redraw.
  passRefused(answer.error);
  show(site);
  // Loads the first page by force, which also drops further pages that were added to the list.
  if (CHANGED.includes(answer.error)) await load(site, 1, true);
}

export async function remove(site: Site, post: GbPost): Promise<void> {
  closePop();
  const body = t(post.reply ? 'gb.del_reply' : 'gb.del_body');
  // Without a yes nothing is sent, and the message stays.
  if (!(await ask(t('gb.del_q'), body, t('gb.delete'), t('gb.cancel'), true))) return;
  const answer = await answered(tvr.gb.remove(site.u, post.id));
  if (!answer.ok) {
    passRefused(answer.error);
    toast(errorText(answer), FAILED_MS);
    return;
  }
  const book = bookOf(site);
  replace(book, post.id);
  // Counted down here, as the list isn't loaded again; it can't fall below 0.
  book.total = Math.max(0, book.total - 1);
  // If the deleted message was being changed, its draft has to go too. `endEdit` draws the page
  // itself.
  if (book.editing === post.id) endEdit(site);
  else show(site);
  toast(t('gb.deleted'));
}
