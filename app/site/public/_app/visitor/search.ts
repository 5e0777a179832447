// The search: the form beside the menu, and the view of what it found.

import { html, type Markup } from '../../../../common/html.ts';
import { icon } from '../shared/icons.ts';
import { ask } from '../shared/request.ts';
import { store, stored } from '../shared/store.ts';
import { t } from '../shared/texts.ts';
import { type Address, current } from './address.ts';
import { albumCards } from './albums.ts';
import { Finder } from './find.ts';
import { songList } from './lists.ts';
import { emptyState, section } from './markup.ts';
import { afterRender, page, views } from './page.ts';
import { render } from './render.ts';

/** Remembers whether the visitor wants the lyrics searched, too. */
const LYRICS_KEY = 'tvr_search_ly';
/**
 * Caps only what can be typed into a form; nothing here shortens a query that comes from the
 * address.
 */
const QUERY_MAX = 80;
/** Up to here all songs found are shown at once. */
const ALL_SHOWN = 50;

/**
 * Built by `finder` on first use and then kept, along with the lyrics added to it.
 */
let made: Finder | undefined;
/**
 * The request for the lyrics while it is under way, shared by all searches that wait for it.
 */
let loading: Promise<void> | undefined;

/**
 * The listeners sit on the document because `render` replaces the big form and its checkbox with
 * each drawing; listeners on the elements themselves would go with them.
 */
export function setUpSearch(): void {
  const box = document.getElementById('tvr-search');
  if (box) box.innerHTML = form('', false).text;
  document.addEventListener('submit', submit);
  document.addEventListener('change', chooseLyrics);
  views.set('search', (query) => ({
    title: query ? t('search.title_q', { q: query }) : t('search.title'),
    main: searchView(query),
    // `render` calls this once the markup stands in the page, so the rows to quote in and the
    // status line to write to can be found.
    drawn: () => {
      if (!query) return;
      quoteLyrics(query);
      if (withLyrics()) void loadLyrics(query);
    },
  }));
  afterRender(syncForm);
}

function form(query: string, big: boolean): Markup {
  const text = t('search.placeholder');
  return html`<form class="tvr-search-form${big && ' is-big'}" role="search" novalidate><label>${icon('search')}<input type="search" name="q" maxlength="${QUERY_MAX}" autocomplete="off" enterkeyhint="search" value="${query}" placeholder="${text}" aria-label="${text}"></label></form>`;
}

/** The form beside the menu holds the words searched for, unless somebody is typing in it. */
function syncForm({ view, id }: Address): void {
  // This form was written once, by `setUpSearch`, and no render replaces it, so its words and its
  // texts have to be brought up to date here.
  const input = document.querySelector<HTMLInputElement>('#tvr-search input');
  if (!input) return;
  if (document.activeElement !== input) input.value = view === 'search' ? id : '';
  input.placeholder = t('search.placeholder');
  input.setAttribute('aria-label', input.placeholder);
}

/**
 * Hears every form of the page and leaves those alone that aren't search forms. Blanks around the
 * words are dropped, and a query of blanks alone only puts the cursor back.
 */
function submit(event: SubmitEvent): void {
  const asked = event.target as HTMLFormElement;
  if (!asked.matches('.tvr-search-form')) return;
  event.preventDefault();
  const input = asked.querySelector('input')!;
  const query = input.value.trim();
  if (!query) {
    input.focus();
    return;
  }
  // Closes the keyboard of a phone.
  input.blur();
  // Setting the hash that is already there triggers no navigation, so a repeated search is drawn
  // directly.
  if (isShown(query)) render(true);
  else location.hash = `#/search/${encodeURIComponent(query)}`;
}

/**
 * Also asked after a wait, to learn whether the visitor is still at the same search.
 */
function isShown(query: string): boolean {
  const { view, id } = current();
  return view === 'search' && id === query;
}

// Results

function searchView(query: string): Markup {
  // True while the visitor wants lyrics that the finder doesn't have yet; what is found until then
  // is provisional.
  const waits = withLyrics() && !finder().hasLyrics;
  const head = html`<div class="tvr-search-head">${form(query, true)}<label class="tvr-search-ly"><input type="checkbox" data-search-ly${withLyrics() && html` checked`}> ${t('search.lyrics')}</label><p class="tvr-search-status" role="status">${waits && query !== '' && t('search.lyrics_loading')}</p></div>`;
  if (!query) return section({ title: t('search.title'), name: 'tvr-view-search' }, head);

  const { titles, others, lyrics, albums } = finder().find(query);
  const songs = [...titles, ...others];
  const nothing = songs.length + lyrics.length + albums.length === 0;
  // As long as lyrics may still bring something, "none found" would be premature. `loadLyrics`
  // later draws the view anew or, when loading fails, puts the final message in this place.
  const none = nothing && (waits ? emptyState(t('search.lyrics_loading'), 'search') : noneFound());
  const group = (title: string, name: string, list: Markup) => section({ title: t(title), name, level: 2 }, list);
  // Groups without a hit are left out. With 50 songs `songList` is told to show all, with 51 it
  // isn't; hits in the lyrics are shown in full at any number.
  return html`<div class="tvr-found">${section({ title: t('search.title_q', { q: query }), name: 'tvr-view-search' }, [head, none])}${
    albums.length > 0 && group('nav.albums', 'tvr-view-search-albums', albumCards(albums))
  }${
    songs.length > 0 && group('search.songs', 'tvr-view-search-songs', songList(songs, songs.length <= ALL_SHOWN))
  }${lyrics.length > 0 && group('search.in_lyrics', 'tvr-view-search-lyrics', songList(lyrics, true))}</div>`;
}

function noneFound(): Markup {
  return emptyState(t('search.none'), 'search');
}

function finder(): Finder {
  if (!made) {
    made = new Finder(page.data);
    // When no song has lyrics there is nothing to fetch, so the finder gets an empty set at once.
    if (!page.data.tracks.some(({ ly }) => ly)) made.addLyrics({});
  }
  return made;
}

/** Shows the line that a song was found by. */
function quoteLyrics(query: string): void {
  for (const row of document.querySelectorAll<HTMLElement>('.tvr-view-search-lyrics .tvr-track')) {
    const line = finder().line(row.dataset['id'] ?? '', query);
    const place = row.querySelector('.tvr-track-artist');
    // A row that already has its quote is skipped, so that a second run adds no second one.
    if (!line || !place || place.querySelector('.tvr-search-snip')) continue;
    const quote = document.createElement('span');
    quote.className = 'tvr-search-snip';
    // Set as text, so that characters such as < in the lyrics don't become markup.
    quote.textContent = ` · “${line}”`;
    place.append(quote);
  }
}

// Lyrics

function withLyrics(): boolean {
  return stored(LYRICS_KEY) === '1';
}

function chooseLyrics(event: Event): void {
  const box = event.target as HTMLInputElement;
  if (!box.matches('[data-search-ly]')) return;
  // Has to be stored before the redraw, because `searchView` reads the choice from the store.
  store(LYRICS_KEY, box.checked ? '1' : '0');
  redraw();
}

async function loadLyrics(query: string): Promise<void> {
  if (finder().hasLyrics) return;
  tell('search.lyrics_loading');
  // A second search during the request joins it instead of sending another. Clearing the variable
  // afterwards lets a later search try again after a failure.
  loading ??= fetchLyrics().finally(() => {
    loading = undefined;
  });
  // The failure isn't lost: `hasLyrics` is still false then, which leads to the message below.
  await loading.catch(() => {});
  if (!isShown(query)) return;
  if (finder().hasLyrics) {
    // Drawing calls `loadLyrics` again through `drawn`; that call ends at its first line because
    // the lyrics are there now.
    redraw();
    return;
  }
  tell('search.lyrics_fail');
  const waiting = page.content?.querySelector('.tvr-view-search .tvr-empty');
  if (waiting) waiting.outerHTML = noneFound().text;
}

async function fetchLyrics(): Promise<void> {
  // Songs without lyrics are left out: a with 3, b with none and c with 5 give "a:3|c:5".
  const versions = page.data.tracks.flatMap(({ id, ly }) => (ly ? `${id}:${ly}` : [])).join('|');
  const { l = {} } = await ask<{ l: Record<string, string> }>(`/api/lyrics?v=${hash(versions)}`);
  finder().addLyrics(l);
}

function tell(key: string): void {
  const status = document.querySelector('.tvr-search-status');
  if (status) status.textContent = t(key);
}

/** Draws the results anew under the visitor's hands: what is being typed or was just ticked keeps the focus. */
function redraw(): void {
  if (current().view !== 'search') return;
  // Keeps a selector rather than the element, since `render` replaces the element itself.
  const selector = ['.tvr-search-form.is-big input', '[data-search-ly]'].find((one) =>
    document.activeElement?.matches(one),
  );
  // Has to be read before `render`, which draws the field with the query of the address and not
  // with what was typed since.
  const { value } = (document.activeElement ?? {}) as Partial<HTMLInputElement>;
  render(true);
  const again = selector && page.content?.querySelector<HTMLInputElement>(selector);
  if (!again) return;
  if (again.type === 'search') again.value = value ?? '';
  again.focus({ preventScroll: true });
}

/** Changes with any song's lyrics, so that browsers may keep the answer until then. */
function hash(text: string): string {
  let sum = 0;
  // Kept to 32 bits at each step. "ab" gives 97, then 97 * 31 + 98 = 3105, which is "2e9" in base
  // 36.
  for (let i = 0; i < text.length; i++) sum = (Math.imul(sum, 31) + text.charCodeAt(i)) | 0;
  // Taken as unsigned, so that the result has no minus sign.
  return (sum >>> 0).toString(36);
}
