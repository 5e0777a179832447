// What every part of the visitor page shares: the site's data with what follows from it, the page's anchors, and the
// places where a part joins in on drawing and on clicks. Addresses are in `address.ts`, moving about in `navigation.ts`,
// the lists of songs in `lists.ts`, likes in `likes.ts`.
import type { Markup } from '../../../../common/html.ts';
import type { PageAlbum, PageData, PageMenu, PageTrack } from '../../../src/page/pagedata-types.ts';
import { NARROW } from '../shared/back.ts';
import { takeIconsFrom } from '../shared/icons.ts';
import { picturePath } from '../shared/samehost.ts';
import type {} from '../shared/tvr.ts';
import type { Address } from './address.ts';

const STILL = '(prefers-reduced-motion: reduce)';
const OWN_PICTURE = /^\/i\/[a-z0-9_-]+\?v=[0-9a-f]{8}$/;
const OUTSIDE_PICTURE = /^(https:\/\/[^\s"'<>]+|http:\/\/(127\.0\.0\.1|localhost)(:\d+)?\/[^\s"'<>]*)\.webp$/;
const VERSION = /^[0-9a-f]{8}$/;

declare global {
  interface TvrGlobal {
    data?: PageData;
    genreName?(key: string): string;
    render?(keep?: boolean): void;
  }
}

interface Page {
  data: PageData;
  songs: Map<string, PageTrack>;
  /** All songs' ids, newest first. */
  allIds: string[];
  /** The skin's anchors. A skin may lack any of them. */
  menu: HTMLElement | null;
  content: HTMLElement | null;
  player: HTMLElement | null;
  narrow: MediaQueryList;
  /** The visitor asked for less motion. */
  still: MediaQueryList;
  /** How far down the view being drawn will be looked at. */
  reach: number;
  /** Where pictures come from when the page is shown under another address; else empty. */
  origin: string;
}

/** Filled before any part is set up. */
export const page = {} as Page;

/** Lyrics read so far, by `lyricsKey`. */
export const lyricsTexts = new Map<string, string>();

export function openPage(data: PageData): void {
  // In place: the same record is offered to other scripts.
  data.tracks.sort(newestFirst);
  data.albums.sort(newestFirst);
  Object.assign(page, {
    data,
    songs: new Map(data.tracks.map((song) => [song.id, song])),
    allIds: data.tracks.map(({ id }) => id),
    menu: document.getElementById('tvr-menu'),
    content: document.getElementById('tvr-content'),
    player: document.getElementById('tvr-player'),
    narrow: matchMedia(NARROW),
    still: matchMedia(STILL),
    reach: 0,
    origin: relayedOrigin(document.documentElement.getAttribute('data-tvr-o') ?? ''),
  } satisfies Page);
  if (page.content) page.content.tabIndex = -1;
  takeIconsFrom(data.icons);
  TVR.data = data;
  TVR.genreName = genreName;
}

// Joining in

type Step = () => void;
/** Gets the address drawn; its view is empty for home, however home was asked for. */
type DrawnStep = (at: Address) => void;
type ClickStep = (element: HTMLElement, event: MouseEvent) => void;

/** One view of the page. */
export interface View {
  /** For the tab's title; without one the site's name stands there alone. */
  title?: string;
  subtitle?: string;
  main: Markup;
  /** Runs once the view stands in the page. */
  drawn?: Step;
}

const leaveSteps: Step[] = [];
const renderSteps: DrawnStep[] = [];
const rowSteps: Step[] = [];
const clicks: [selector: string, run: ClickStep][] = [];
/** What draws each view, by the word in its address. A view that leads out of the site draws nothing. */
export const views = new Map<string, (id: string, top: boolean) => View | undefined>();

/** Runs before each drawing, while the last view still stands in the page. */
export function beforeRender(step: Step): void {
  leaveSteps.push(step);
}

/** Runs after each drawing of a view, a change of language included. */
export function afterRender(step: DrawnStep): void {
  renderSteps.push(step);
}

/** Runs whenever rows of songs came into the page: after each drawing, and when a list grows. */
export function afterRows(step: Step): void {
  rowSteps.push(step);
}

/** A click inside the main element goes to the innermost element that any part asked for. */
export function onContentClick(selector: string, run: ClickStep): void {
  clicks.push([selector, run]);
}

export function runLeaveSteps(): void {
  for (const step of leaveSteps) step();
}

export function runRenderSteps(at: Address): void {
  for (const step of renderSteps) step(at);
}

export function runRowSteps(): void {
  for (const step of rowSteps) step();
}

export function contentClick(event: MouseEvent): void {
  for (let at = event.target as Element | null; at && at !== page.content; at = at.parentElement) {
    const found = clicks.find(([selector]) => at?.matches(selector));
    if (!found) continue;
    found[1](at as HTMLElement, event);
    return;
  }
}

// Names

export function genreName(key: string): string {
  const { genres } = page.data;
  const names = Object.hasOwn(genres, key) ? genres[key] : undefined;
  return names?.[TVR.lang] || names?.en || key;
}

// Pictures; each is an address or empty

export function smallPicture({ img }: PageTrack): string {
  if (!img || !(OWN_PICTURE.test(img) || OUTSIDE_PICTURE.test(img))) return '';
  return fromOrigin(img);
}

export function largePicture(song: PageTrack): string {
  const { id, img, il } = song;
  const isLarge = il && VERSION.test(il) && img && OWN_PICTURE.test(img);
  return isLarge ? fromOrigin(`/i/${id}?s=l&v=${il}`) : smallPicture(song);
}

/** As the server draws it, so that nobody loads it twice. */
export function coverOf({ cover }: PageAlbum): string {
  return fromOrigin(cover);
}

function fromOrigin(address: string): string {
  return address.startsWith('/') ? page.origin + picturePath(address) : address;
}

function relayedOrigin(named: string): string {
  return /^https:\/\/[^\s"'<>]+$/.test(named) ? named.replace(/\/+$/, '') : '';
}

// Songs

export function lyricsKey({ id, ly }: PageTrack): string {
  return `${id}?v=${ly}`;
}

/** Played songs by their place, then the others as they stand. */
export function popular(songs: readonly PageTrack[]): PageTrack[] {
  const place = ({ po }: PageTrack) => (po && po >= 1 ? po : Number.POSITIVE_INFINITY);
  return songs.toSorted((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)));
}

export function menuLabel({ label, main, sub }: PageMenu): string {
  return label || genreName(sub || main);
}

export function menuSongs({ main, sub }: PageMenu): PageTrack[] {
  return page.data.tracks.filter(({ genres }) => genres.includes(sub || main));
}

/** Whether visitors can write about a song: the guestbook is there and open to everybody. */
export function canWriteAbout(): boolean {
  return views.has('gb') && page.data.site.guestbook !== false && page.data.site.gb_mode !== 'members';
}

export function shuffled<T>(list: readonly T[]): T[] {
  const mixed = [...list];
  for (let i = mixed.length - 1; i > 0; i--) {
    const j = Math.floor(Math.random() * (i + 1));
    [mixed[i], mixed[j]] = [mixed[j]!, mixed[i]!];
  }
  return mixed;
}

/** Same times keep their order. */
function newestFirst(a: { published_at: string }, b: { published_at: string }): number {
  return a.published_at === b.published_at ? 0 : a.published_at < b.published_at ? 1 : -1;
}
