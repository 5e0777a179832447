// The lists of songs. Each one drawn is at the same time what the player plays on from a pressed row: the whole list in
// its order, also where only its first rows stand in the page.

import { html, type Insertable, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { clock } from '../shared/formats.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { addButton } from './add.ts';
import { hasPaths, link } from './address.ts';
import { fieldChips } from './fields.ts';
import { likeButton, likesOn } from './likes.ts';
import { emptyState, section } from './markup.ts';
import { go, replaceAddress } from './navigation.ts';
import {
  afterRender,
  beforeRender,
  canWriteAbout,
  genreName,
  onContentClick,
  page,
  popular,
  runRowSteps,
  smallPicture,
} from './page.ts';
import { playsCell } from './plays.ts';

const PAGE = 10;
/** With the gap below it. A skin may have another one. */
const ROW_HEIGHT = 64;
/** So many pictures load at once, the others when they come near. */
const EAGER = 6;
/** How far below the window the next rows are fetched. */
const AHEAD = '160px';
/** Scrolling that the change of view itself causes has passed by then. */
const SETTLED_MS = 200;
/** Where the sort buttons come to stand when they have left the window. */
const SORT_TOP = 80;

interface SongList {
  songs: readonly PageTrack[];
  shown: number;
}

/** All lists of the view, in the order drawn. */
let lists: SongList[] = [];
let pictures = 0;
let watcher: IntersectionObserver | undefined;
let disarm = () => {};

export function setUpLists(): void {
  beforeRender(() => {
    lists = [];
    pictures = 0;
  });
  afterRender(() => {
    growTo(page.reach);
    watchEnds();
  });
  onContentClick('[data-load-more]', (button) => loadMore(Number(button.dataset['loadMore']), true));
  onContentClick('[data-sort]', (button) => {
    if (!button.classList.contains('is-on')) resort(button.dataset['sort']!);
  });
}

/** The ids that a list plays, or nothing once it has gone. */
export function queueOf(list: number): string[] | undefined {
  return lists[list]?.songs.map(({ id }) => id);
}

interface ListSection {
  title: string;
  name: string;
  songs: readonly PageTrack[];
  top: boolean;
  /** The address that the two orders belong to. */
  view: string;
  id?: string;
  more?: Insertable;
  level?: 1 | 2;
}

/** A list that can be sorted. */
export function listSection({ title, name, songs, top, view, id = '', more, level = 1 }: ListSection): Markup {
  const controls = [songs.length > 0 && sortBar(view, id, top), more];
  const body = songList(top ? popular(songs) : songs);
  return section({ title, name: top ? `${name} tvr-view-top` : name, controls, level }, body);
}

/** `whole` lists have no further rows to load. */
export function songList(songs: readonly PageTrack[], whole = false): Markup {
  if (songs.length === 0) return emptyState(t('list.empty'));
  const shown = whole ? songs.length : Math.min(PAGE, songs.length);
  const list = lists.push({ songs, shown }) - 1;
  return html`<ol class="tvr-list" data-list="${list}">${songs.slice(0, shown).map(row)}</ol>${
    shown < songs.length &&
    html`<div class="tvr-load" data-load="${list}"><button type="button" class="tvr-load-more" data-load-more="${list}">${t('list.more')}</button></div>`
  }`;
}

export function aiToolBadge({ at }: PageTrack): Markup | undefined {
  if (!at) return undefined;
  const { aitools = {} } = page.data;
  const name = at === 'other' ? t('ai_tool.other') : (Object.hasOwn(aitools, at) && aitools[at]) || at;
  const label = `${t('ai_tool.label')}: `;
  return html`<span class="tvr-genre tvr-ai" title="${label}${name}"><span class="tvr-sr">${label}</span><span aria-hidden="true">✦ </span>${name}</span>`;
}

export function genreLine({ genres }: PageTrack): Markup {
  return html`${genres.map((key, i) => html`<span class="tvr-genre${i === 0 && ' is-main'}">${genreName(key)}</span>`)}`;
}

export function guestbookButton({ id, title }: PageTrack): Markup | undefined {
  if (!canWriteAbout()) return undefined;
  const label = t('gb.about_song', { title });
  return html`<button type="button" class="tvr-tool tvr-gb-btn" data-gb="${id}" aria-label="${label}">${icon('chat')}</button>`;
}

/** Whoever the site belongs to is not named again in every row; the styles hide it from the eye. */
export function ownClass(artist: string): string {
  const { name, artist_name } = page.data.site;
  return artist === name || artist === artist_name ? ' is-own' : '';
}

// Rows

function row(song: PageTrack, i: number): Markup {
  const { id, title, artist, duration } = song;
  const tools = toolsOf(song);
  const plays = playsCell(song);
  const likes = likesOn();
  const measures = `--tvr-tools-n:${tools.length};--tvr-tools-m:${likes ? '2;--tvr-tools-x:14px' : 1}`;
  return html`<li class="tvr-track has-tools${plays && ' has-plays'}" data-id="${id}" data-i="${i}" style="${measures}"><button type="button" class="tvr-play" aria-label="${t('track.play', { title })}">${thumbnail(song)}</button><div class="tvr-track-main"><span class="tvr-track-title">${title}</span><span class="tvr-track-artist${ownClass(artist)}">${artist}</span><span class="tvr-track-tools">${tools}</span></div><span class="tvr-genres">${aiToolBadge(song)}${genreLine(song)}${fieldChips(song)}</span><span class="tvr-track-time">${clock(duration)}</span>${plays}</li>`;
}

function toolsOf(song: PageTrack): Markup[] {
  const { id, title, ly } = song;
  const lyrics =
    ly &&
    html`<button type="button" class="tvr-tool tvr-lyrics-btn" data-lyrics="${id}" title="SRT" aria-label="${t('lyrics.open', { title })}">${icon('lyrics')}</button>`;
  const more = html`<button type="button" class="tvr-tool tvr-more-btn" data-more="${id}" aria-haspopup="menu" aria-label="${t('track.more', { title })}">${icon('more')}</button>`;
  return [lyrics, guestbookButton(song), addButton(song), likeButton(song), more].filter((tool) => !!tool);
}

function thumbnail(song: PageTrack): Markup | undefined {
  const src = smallPicture(song);
  if (!src) return undefined;
  const lazy = ++pictures > EAGER && html` loading="lazy"`;
  return html`<img src="${src}" alt="" width="100" height="100"${lazy} decoding="async">`;
}

// Paging

/** Whoever was far down in a list finds it as long as it was. */
function growTo(place: number): void {
  for (const end of page.content?.querySelectorAll<HTMLElement>('.tvr-load') ?? []) {
    const missing = () => place + innerHeight - document.documentElement.scrollHeight;
    while (end.isConnected && missing() > 0) {
      loadMore(Number(end.dataset['load']), false, PAGE * Math.ceil(missing() / PAGE / ROW_HEIGHT));
    }
  }
}

function loadMore(number: number, focus: boolean, count = PAGE): void {
  const list = lists[number];
  const rows = page.content?.querySelector<HTMLElement>(`[data-list="${number}"]`);
  const end = page.content?.querySelector<HTMLElement>(`[data-load="${number}"]`);
  if (!list || !rows || list.shown >= list.songs.length) return;
  const from = list.shown;
  list.shown = Math.min(from + count, list.songs.length);
  const added = list.songs.slice(from, list.shown).map((song, i) => row(song, from + i));
  rows.insertAdjacentHTML('beforeend', html`${added}`.text);
  if (end) {
    watcher?.unobserve(end);
    if (list.shown === list.songs.length) end.remove();
    // Watching anew tells whether it is still in sight: on a tall screen the list goes on growing.
    else if (!focus) watcher?.observe(end);
  }
  runRowSteps();
  // The first new row stands where the button stood. Scrolling by itself would load the next rows.
  if (focus) rows.querySelector<HTMLElement>(`[data-i="${from}"] .tvr-play`)?.focus({ preventScroll: true });
}

/** A list grows when its end comes near, but only once the visitor really scrolls: first it shows its first rows. */
function watchEnds(): void {
  watcher?.disconnect();
  watcher = undefined;
  disarm();
  const ends = page.content?.querySelectorAll<HTMLElement>('.tvr-load') ?? [];
  if (ends.length === 0 || !('IntersectionObserver' in window)) return;
  watcher = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (isIntersecting) loadMore(Number((target as HTMLElement).dataset['load']), false);
      }
    },
    { rootMargin: `0px 0px ${AHEAD}` },
  );
  const settled = performance.now() + SETTLED_MS;
  const arm = () => {
    if (performance.now() < settled) return;
    disarm();
    for (const end of ends) watcher?.observe(end);
  };
  const signs = ['scroll', 'wheel', 'touchmove'];
  for (const sign of signs) addEventListener(sign, arm, { passive: true });
  disarm = () => {
    for (const sign of signs) removeEventListener(sign, arm);
  };
}

// Order

function sortBar(view: string, id: string, top: boolean): Markup {
  const button = (toTop: boolean, text: string) =>
    html`<button type="button" class="tvr-sort-btn${toTop === top && ' is-on'}" data-sort="${link(view, id, toTop)}" aria-pressed="${String(toTop === top)}">${text}</button>`;
  return html`<span class="tvr-sort" role="group" aria-label="${t('sort.label')}">${button(false, t('sort.latest'))}${button(true, t('sort.popular'))}</span>`;
}

function resort(address: string): void {
  if (!hasPaths()) {
    go(address);
    return;
  }
  const place = scrollY;
  replaceAddress(address);
  scrollTo(0, place);
  const button = page.content?.querySelector<HTMLElement>('.tvr-sort-btn.is-on');
  if (!button) return;
  const { top } = button.getBoundingClientRect();
  if (top < 0 || top > innerHeight - 100) scrollTo(0, Math.max(0, top + scrollY - SORT_TOP));
  button.focus({ preventScroll: true });
}
