// The menu behind a song's "more" button.

import { html } from '../../../../common/html.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { link } from './address.ts';
import { openLyrics } from './lyrics.ts';
import { go } from './navigation.ts';
import { toast } from './notice.ts';
import { afterRender, canWriteAbout, onContentClick, page } from './page.ts';
import { currentSong, playNext } from './queue.ts';

/** From the button, and from the edges of the window. */
const GAP = 4;
const EDGE = 8;
/** Scrolling further than this closes the menu. */
const SCROLLED = 40;

interface Entry {
  sign: string;
  text: string;
  run(): void;
}

let pop: HTMLElement | undefined;
let opener: HTMLElement | undefined;
let openedAt = 0;

export function setUpSongMenu(): void {
  onContentClick('[data-more]', (button) => openMore(button, button.dataset['more']!));
  afterRender(() => closePop());
  // Before anything else hears of the click.
  document.addEventListener(
    'click',
    ({ target }) => {
      if (!pop?.contains(target as Node) && !(target as Element).closest('[data-more]')) closePop();
    },
    true,
  );
  addEventListener('scroll', () => Math.abs(scrollY - openedAt) > SCROLLED && closePop(), { passive: true });
}

/** A second press on the same button closes the menu. */
export function openMore(button: HTMLElement, id: string): void {
  const isSame = opener === button;
  closePop();
  if (isSame || !page.songs.has(id)) return;
  opener = button;
  openedAt = scrollY;
  pop ??= makePop();
  pop.dataset['id'] = id;
  const entries = entriesOf(id, button);
  pop.innerHTML =
    html`${entries.map(({ sign, text }) => html`<button type="button" role="menuitem">${icon(sign)}<span>${text}</span></button>`)}`.text;
  for (const [i, item] of Array.from(pop.children).entries()) {
    item.addEventListener('click', () => {
      closePop();
      entries[i]!.run();
    });
  }
  pop.hidden = false;
  place(pop, button.getBoundingClientRect());
  button.ariaExpanded = 'true';
  (pop.firstElementChild as HTMLElement).focus();
}

/** The button that had opened the menu gets the focus back from it. Says whether there was a menu to close. */
export function closePop(): boolean {
  const closed = opener;
  const hadFocus = pop?.contains(document.activeElement);
  if (pop) pop.hidden = true;
  if (closed) closed.ariaExpanded = 'false';
  opener = undefined;
  if (hadFocus) closed?.focus({ preventScroll: true });
  return closed !== undefined;
}

/** Opens the guestbook for a message about the song. */
export function goGb(id: string): void {
  go(link('gb', id));
}

function entriesOf(id: string, button: HTMLElement): Entry[] {
  const entries = [
    {
      sign: 'next-up',
      text: t('track.play_next'),
      run() {
        if (currentSong()) toast(t('notice.play_next'));
        playNext(id);
      },
    },
    page.songs.get(id)?.ly && {
      sign: 'lyrics',
      text: t('player.lyrics'),
      run: () => void openLyrics(id, button),
    },
    canWriteAbout() && { sign: 'chat', text: t('track.gb_write'), run: () => goGb(id) },
    { sign: 'music', text: t('track.page'), run: () => go(link('song', id)) },
  ];
  return entries.filter((entry) => !!entry);
}

function makePop(): HTMLElement {
  const made = document.createElement('div');
  made.className = 'tvr-pop';
  made.role = 'menu';
  made.addEventListener('keydown', moveFocus);
  document.body.append(made);
  return made;
}

/** From one entry to the next, and round from the last to the first. */
function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!pop || !step) return;
  event.preventDefault();
  const items = Array.from(pop.children) as HTMLElement[];
  const at = items.indexOf(document.activeElement as HTMLElement);
  items.at((at + step) % items.length)?.focus();
}

/** Under the button, ending where it ends; above it where the window has no room below. */
function place(menu: HTMLElement, button: DOMRect): void {
  const { offsetWidth: width, offsetHeight: height } = menu;
  const left = Math.max(EDGE, Math.min(button.right - width, innerWidth - width - EDGE));
  const below = button.bottom + GAP;
  const top = below + height > innerHeight - EDGE ? Math.max(EDGE, button.top - GAP - height) : below;
  menu.style.left = `${left}px`;
  menu.style.top = `${top}px`;
}
