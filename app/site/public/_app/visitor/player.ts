// The visitor's player. It stands outside the views, so the music plays on while the visitor moves about. This file
// joins it to the lists of songs; the queue itself is in `queue.ts`, how it looks in `playerface.ts`.
import { t } from '../shared/texts.ts';
import { closeModal } from './dialog.ts';
import { closeFull } from './fullplayer.ts';
import { queueOf } from './lists.ts';
import { toast } from './notice.ts';
import { afterRows, onContentClick, page } from './page.ts';
import { setUpFace } from './playerface.ts';
import { currentSong, isSongPlaying, onSong, onSwitch, playOne, playQueue, setUpQueue, toggle } from './queue.ts';
import { closePop, goGb, setUpSongMenu } from './songmenu.ts';
import { placeViz } from './visualiser.ts';

export { openFull } from './fullplayer.ts';
export { currentSong, playQueue } from './queue.ts';

/**
 * Holds until the page is loaded anew, so the notice about the order comes once and not with each
 * song.
 */
let hasToldOrder = false;

/**
 * Steps run in the order they were registered. The face is set up before markPlaying is added, so
 * the bar shows a new song before the lists are marked.
 */
export function setUpPlayer(): void {
  setUpQueue();
  setUpFace();
  setUpSongMenu();
  onSong(markPlaying);
  onSwitch(markPlaying);
  // Rows drawn later know nothing of the current song and need the mark put on them.
  afterRows(markPlaying);

  onContentClick('[data-gb]', (button) => goGb(button.dataset['gb']!));
  onContentClick('[data-card-play]', (button) => playOne(button.dataset['cardPlay']!));
  onContentClick('[data-song-play]', (button) => playOne(button.dataset['songPlay']!));
  onContentClick('.tvr-track', playRow);
  onContentClick('.tvr-play-all', () => playList(page.content?.querySelector<HTMLElement>('.tvr-list')));
  addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape') return;
    // One press closes one layer: a menu first, then a dialog, then the full player.
    if (!closePop() && !closeModal()) closeFull();
  });
}

function playRow(row: HTMLElement): void {
  // Goes by the song, not the list: pressing it in another list pauses it and keeps the queue.
  if (row.dataset['id'] === currentSong()?.id) {
    toggle();
    return;
  }
  playList(row.closest<HTMLElement>('.tvr-list'), Number(row.dataset['i']));
  // Without a known list nothing may have started, and then there is nothing to tell.
  if (hasToldOrder || !currentSong()) return;
  hasToldOrder = true;
  toast(t('notice.play_from'));
}

function playList(list: HTMLElement | null | undefined, start = 0): void {
  // An unknown list leaves the music as it is.
  const ids = list && queueOf(Number(list.dataset['list']));
  if (ids) playQueue(ids, start);
}

/** Shows in the lists what is playing. */
function markPlaying(): void {
  const id = currentSong()?.id;
  const rows = Array.from(page.content?.querySelectorAll<HTMLElement>('.tvr-track') ?? []);
  for (const row of rows) row.classList.toggle('is-playing', row.dataset['id'] === id);
  placeViz(rows.find((row) => row.dataset['id'] === id));
  for (const card of page.content?.querySelectorAll<HTMLElement>('.tvr-song-card[data-id]') ?? []) {
    // A card loses its mark in a pause, whereas a row keeps it.
    card.classList.toggle('is-playing', card.dataset['id'] === id && isSongPlaying());
  }
}
