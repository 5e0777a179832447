// The guestbook of an artist in the player: everybody reads, members write.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { Site } from '../../../common/snapshot.ts';
import type { GbPost } from '../../guestbook/bridge.ts';
import { setTint } from '../frame/fragments.ts';
import { current, missing } from '../frame/nav.ts';
import { afterRender, onAttribute, onEvent, view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';
import { num, t } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { artCrumb, artistBar } from '../views/artist.ts';
import { bookOf, GB, keepFresh, load, show, startOver } from './books.ts';
import { endEdit, openMenu, postRow, remove, save, startEdit } from './posts.ts';
import { isVerified, send, typed, verify, writing } from './writing.ts';

/**
 * Draws from what the book holds and starts no request; that is left to `afterRender`. An id the
 * catalog doesn't have gets the page for missing things.
 */
function vArtistGb({ id }: { id: number }): Markup {
  const site = S.site.get(id);
  if (!site) return missing();
  setTint(site.c);
  return html`${artCrumb(site, 'gb')}${artistBar(site, 'Gb')}<div class="gb">${body(site)}</div>`;
}

function body(site: Site): Markup {
  const book = bookOf(site);
  const { err, posts, page, pages, total, loading } = book;
  // Comes before the other checks, so a guestbook turned private hides messages that were already
  // loaded.
  if (err === 'err.gb.off') return nothing('i-lock', t('gb.off'));
  // When a further page fails, the earlier messages stay in the book, and the list is drawn
  // instead of this. A failed first page has emptied it.
  if (err && posts.length === 0)
    return nothing('i-chat', t('gb.fail'), html`<button class="btn" data-gb="retry">${t('ch.retry')}</button>`);
  if (page === 0)
    return html`<div class="empty" role="status" aria-label="${t('gb.loading')}"><div class="spin"></div></div>`;
  const more =
    page < pages &&
    html`<div class="gb-more"><button class="btn sm" data-gb="more" ${loading && html`disabled`}>${t(loading ? 'gb.loading' : 'gb.more')}</button></div>`;
  return html`${writing(book)}${total > 0 && html`<p class="gb-total muted">${t('gb.total', { n: num(total) })}</p>`}${
    posts.length ? html`<ul>${posts.map((post) => postRow(site, book, post))}</ul>` : nothing('i-chat', t('gb.empty'))
  }${more}`;
}

function nothing(image: IconName, text: string, button?: Insertable): Markup {
  return html`<div class="empty">${icon(image)}<p>${text}</p>${button}</div>`;
}

/** The artist whose guestbook is open. */
function openSite(): Site | undefined {
  const { name, id } = current();
  return name === 'artistGb' ? S.site.get(id as number) : undefined;
}

view('artistGb', vArtistGb, { personal: true });

// `load` draws again when it is done, which leads back here. That ends because `keepFresh` then
// finds a recent `at`, which a failure sets too.
afterRender(({ record, before }) => {
  const site = openSite();
  if (!site) return;
  keepFresh(site);
  // Asks on arrival from another view, not on each redraw of this one.
  if (before !== record.name && GB.verify.state === 'sent') void isVerified();
});

/**
 * The keys are the values of `data-gb`. A value without an entry does nothing.
 */
const ACTS: Record<string, (site: Site, button: HTMLElement) => unknown> = {
  send,
  verify,
  save,
  cancel: endEdit,
  retry: startOver,
  more(site) {
    const { loading, page } = bookOf(site);
    if (loading) return;
    void load(site, page + 1);
    // `load` sets `loading` before it first waits, so this already draws the button disabled.
    show(site);
  },
  menu: (site, button) => withPost(site, button, (post) => openMenu(post, button)),
  edit: (site, button) => withPost(site, button, (post) => startEdit(site, post)),
  delete: (site, button) => withPost(site, button, (post) => remove(site, post)),
};

/**
 * Looks the message up by id at the moment of the click, because the list may have been replaced
 * since it was drawn. If it is gone, nothing happens.
 */
function withPost(site: Site, { dataset }: HTMLElement, act: (post: GbPost) => unknown): void {
  const post = bookOf(site).posts.find(({ id }) => id === dataset['id']);
  if (post) act(post);
}

onAttribute('data-gb', (button) => {
  const site = openSite();
  if (site) ACTS[button.dataset['gb']!]?.(site, button);
});

// The book takes over every keystroke, since each redraw fills the field from there. `typed` then
// adjusts counter and button without drawing the field anew.
onEvent<HTMLTextAreaElement>('input', '#gb-draft', (field) => {
  bookOf(openSite()!).draft = field.value;
  typed(field, 'send');
});
onEvent<HTMLTextAreaElement>('input', '#gb-edraft', (field) => {
  bookOf(openSite()!).edraft = field.value;
  typed(field, 'save');
});
// Nothing else on the page depends on the box, so storing it is enough until `send` or a redraw
// reads it.
onEvent<HTMLInputElement>('change', '#gb-secret', (box) => {
  bookOf(openSite()!).secret = box.checked;
});
