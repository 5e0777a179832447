// The guestbook. Visitors write with just a name, about the site or about one of its songs, and the music plays on.
import { faultIn, GUESTBOOK, lengthOf, tidyName, tidyText } from '../../../../common/guestbook.ts';
import { html, type Markup } from '../../../../common/html.ts';
import type { PostPage, PublicPost } from '../../../src/guestbook/post-types.ts';
import { ask, Refusal } from '../shared/request.ts';
import { store, stored } from '../shared/store.ts';
import { t } from '../shared/texts.ts';
import type { SiteError } from '../shared/tvr.ts';
import { link } from './address.ts';
import { gbPager, gbPostHtml, mendAvatars, songCard } from './guestbookparts.ts';
import { emptyState, section } from './markup.ts';
import { go } from './navigation.ts';
import { beforeRender, onContentClick, page, runRowSteps, views } from './page.ts';

const NAME_KEY = 'tvr_gb_name';
const FORM = 'tvr-gb-form';

type Messages = PostPage<PublicPost>;

/**
 * Outlives the form and the list, which are drawn anew with the view. The form is filled from
 * here, and the fields are written back here.
 */
const book = {
  /** As the site answered last. */
  page: 1,
  pages: 1,
  /** The song that the draft is about, or empty. */
  draftTrack: '',
  name: '',
  text: '',
  /** The newest load; the answers of older ones come too late. */
  seq: 0,
};

export function setUpGuestbook(): void {
  if (page.data.site.guestbook === false) return;
  book.name = stored(NAME_KEY) ?? '';
  // The view is first drawn with a loading line and a hidden pager; `drawn` then fetches the page
  // seen last, so coming back does not start at page 1.
  views.set('gb', (id) => ({ title: t('gb.title'), main: gbView(id), drawn: () => void gbLoad(book.page) }));
  // Has to read the fields while the old form still stands, since the new one is filled from
  // `book`.
  beforeRender(keepDraft);
  onContentClick('[data-gb-page]', ({ dataset, ariaCurrent }) => {
    // The current page's button carries aria-current, and pressing it loads nothing.
    if (!ariaCurrent) void gbLoad(Number(dataset['gbPage']), true);
  });
  onContentClick('.tvr-gb-unlink', () => go(link('gb')));
  // Both listeners sit on the content element and not on the form, which is replaced whenever the
  // view is drawn.
  page.content?.addEventListener('input', ({ target }) => {
    if (!(target as Element).closest(`#${FORM}`)) return;
    keepDraft();
    count();
  });
  page.content?.addEventListener('submit', (event) => {
    if ((event.target as Element).id !== FORM) return;
    event.preventDefault();
    void post();
  });
}

function gbView(trackId: string): Markup {
  // An id that is not among the songs counts as none, so the draft is then about the site as a
  // whole.
  book.draftTrack = page.songs.has(trackId) ? trackId : '';
  const isOpen = page.data.site.gb_mode !== 'members';
  return section(
    { title: t('gb.title'), name: 'tvr-view-gb' },
    html`${isOpen ? form() : html`<p class="tvr-gb-note">${t('gb.members_only')}</p>`}<ol id="tvr-gb-list">${line(t('gb.loading'))}</ol><nav id="tvr-gb-pager" class="tvr-gb-pager" aria-label="${t('gb.pages')}" hidden></nav>`,
  );
}

/** Lengths are checked here and not by the browser, which takes most emoji for two characters. */
function form(): Markup {
  const { draftTrack, name, text } = book;
  const unlink = html`<button type="button" class="tvr-gb-unlink">${t('gb.unlink')}</button>`;
  return html`<form id="${FORM}" novalidate>${draftTrack && [songCard(draftTrack), unlink]}<input name="name" autocomplete="nickname" placeholder="${t('gb.name')}" aria-label="${t('gb.name')}" value="${name}"><textarea name="text" rows="4" placeholder="${t('gb.text')}" aria-label="${t('gb.text')}">${text}</textarea><div class="tvr-hp" aria-hidden="true"><label>Website <input name="website" tabindex="-1" autocomplete="off"></label></div><div class="tvr-gb-row"><span class="tvr-gb-count">${counter()}</span><button class="tvr-btn is-primary tvr-gb-submit">${t('gb.submit')}</button></div><p class="tvr-gb-msg" role="status"></p></form>`;
}

function line(text: string): Markup {
  return html`<li>${emptyState(text, 'chat')}</li>`;
}

// Reading

async function gbLoad(asked: number, scroll = false): Promise<void> {
  // Each load takes the next number. If page 2 is asked for while page 1 is on its way, the late
  // answer of page 1 finds a different `seq`, gets null from `place` and is dropped. The same
  // happens when the list has left the page.
  const seq = ++book.seq;
  const place = () => (seq === book.seq ? document.getElementById('tvr-gb-list') : null);
  if (!place()) return;
  try {
    // A page number that is NaN or 0 becomes 1, and fractions are cut off.
    const answer = await ask<Messages>(`/api/gb?page=${Math.trunc(asked) || 1}`, { cache: 'no-store' });
    const list = place();
    if (list) show(list, answer);
    if (scroll) list?.scrollIntoView({ block: 'start' });
  } catch (error) {
    // Checked anew after the wait, so the failure of an outdated load does not overwrite a newer
    // list.
    const list = place();
    if (list) list.innerHTML = line(TVR.errText(error as SiteError)).text;
  }
}

function show(list: HTMLElement, { page: current = 1, pages = 1, posts }: Partial<Messages>): void {
  // An answer without posts is thrown while still inside the `try` of gbLoad, which shows it as an
  // error line in the list.
  if (!posts) throw new Refusal(0, 'err.server');
  Object.assign(book, { page: current, pages });
  list.innerHTML = html`${posts.length > 0 ? posts.map(gbPostHtml) : line(t('gb.empty'))}`.text;
  mendAvatars(list);
  const pager = document.getElementById('tvr-gb-pager')!;
  // Must be asked before the buttons are replaced, because the focus is lost along with the old
  // button. It then moves to the current page's button.
  const hadFocus = pager.contains(document.activeElement);
  pager.hidden = pages <= 1;
  pager.innerHTML = gbPager(current, pages).text;
  if (hadFocus) pager.querySelector<HTMLElement>('.is-on')?.focus({ preventScroll: true });
  runRowSteps();
}

// Writing

function field(name: string): HTMLInputElement | null {
  return document.querySelector(`#${FORM} [name="${name}"]`);
}

/** What was begun is still there when the visitor comes back from a look around. */
function keepDraft(): void {
  // With no form in the page both fields are null and the draft stays as it was.
  const [name, text] = [field('name'), field('text')];
  if (name && text) Object.assign(book, { name: name.value, text: text.value });
}

function counter(): string {
  return `${lengthOf(book.text)}/${GUESTBOOK.textMax} · ${t('gb.no_links')}`;
}

function count(): void {
  const place = document.querySelector('.tvr-gb-count');
  if (!place) return;
  place.textContent = counter();
  // The limit itself is still allowed; only one more marks the counter as an error.
  place.classList.toggle('is-err', lengthOf(book.text) > GUESTBOOK.textMax);
}

/**
 * Takes the fields as they stand, tidies and checks them, and only then sends. The draft is
 * emptied on success alone, so after a fault or a failed request the visitor can press again
 * without retyping.
 */
async function post(): Promise<void> {
  keepDraft();
  const name = tidyName(book.name);
  const text = tidyText(book.text);
  const fault = faultIn(text, name);
  if (fault) {
    tell(TVR.errText(fault), true);
    return;
  }
  const button = document.querySelector<HTMLButtonElement>('.tvr-gb-submit')!;
  // Keeps a second press from sending the message twice; `finally` frees the button whatever the
  // outcome.
  button.disabled = true;
  tell(t('gb.sending'));
  try {
    // Without a song `track` is undefined, which JSON leaves out. The `website` field is hidden
    // from screen readers and out of the tab order, and its value goes along unchecked.
    const json = { name, text, track: book.draftTrack || undefined, website: field('website')?.value };
    const { ok } = await ask<{ ok: boolean }>('/api/gb', { method: 'POST', json });
    // An answer that arrives but is not `ok` takes the same way as a failed request.
    if (!ok) throw new Refusal(0, 'err.server');
    // The tidied name is stored, and only after a success; setUpGuestbook reads it on the next
    // visit.
    store(NAME_KEY, name);
    // Whoever has written on meanwhile keeps that.
    if (tidyText(book.text) === text) empty();
    tell(t('gb.posted'));
    // Shows the first page whichever one was open, and does not scroll, so the form and its
    // message stay in view.
    void gbLoad(1);
  } catch (error) {
    tell(TVR.errText(error as SiteError), true);
  } finally {
    button.disabled = false;
  }
}

function empty(): void {
  book.text = '';
  // The view may have changed during the request. The draft in `book` is emptied even when the
  // field is gone.
  const text = field('text');
  if (text) text.value = '';
  count();
}

function tell(text: string, isError = false): void {
  const place = document.querySelector('.tvr-gb-msg');
  if (!place) return;
  place.textContent = text;
  place.classList.toggle('is-err', isError);
}
