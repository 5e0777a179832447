// The order of an album's songs. A song is dragged, by its grip where a finger scrolls, or moved with Alt and the arrow
// keys; it is saved when it is let go. The others make room for it, so it keeps the pointer and the focus.
import { html, type Markup } from '../../../../../../common/html.ts';
import { clock } from '../../../shared/formats.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { render } from '../../frame.ts';
import { fail, toast } from '../../notices.ts';
import { onEvent } from '../../registry.ts';
import { type Album, albumById, trackById } from '../../state.ts';
import { patchAlbum } from '../songs/save.ts';

/** The song on the move. */
let moving: HTMLElement | undefined;
/** Orders on their way to the site. Until the last is there, the page knows better than the state. */
let unsaved = 0;

export function orderList({ id, track_ids }: Album): Markup {
  const songs = track_ids.flatMap((song) => trackById(song) ?? []);
  if (track_ids.length === 0) return html`<p class="muted stu-order">${t('studio.no_songs')}</p>`;
  return html`<ol class="stu-order" data-id="${id}">${songs.map(
    (song, i) =>
      html`<li tabindex="0" data-id="${song.id}" aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"><span class="grip">${icon('grip', 'sic')}</span><i>${i + 1}</i><b>${song.title}</b><i>${clock(song.duration)}</i></li>`,
  )}</ol>`;
}

onEvent('pointerdown', '.stu-order li', (song, event) => {
  const { pointerType, pointerId, button, target } = event as PointerEvent;
  if (button !== 0 || (pointerType !== 'mouse' && !(target as Element).closest('.grip'))) return;
  song.setPointerCapture(pointerId);
  take(song);
});

onEvent('pointermove', '.stu-order li', (song, event) => {
  if (song !== moving) return;
  const { clientY } = event as PointerEvent;
  for (const other of song.parentElement!.children) {
    const { top, bottom, height } = other.getBoundingClientRect();
    if (other === song || clientY < top || clientY >= bottom) continue;
    moveTo(song, other, clientY < top + height / 2);
    break;
  }
});

for (const type of ['pointerup', 'pointercancel'] as const) onEvent(type, '.stu-order li', letGo);

onEvent('keydown', '.stu-order li', (song, event) => {
  const { key, altKey } = event as KeyboardEvent;
  const isUp = key === 'ArrowUp';
  if (!altKey || !(isUp || key === 'ArrowDown')) return;
  event.preventDefault();
  take(song);
  const other = isUp ? song.previousElementSibling : song.nextElementSibling;
  if (other) moveTo(song, other, isUp);
});
onEvent('keyup', '.stu-order li', (_song, event) => {
  if ((event as KeyboardEvent).key === 'Alt') letGo();
});
onEvent('focusout', '.stu-order li', letGo);

function take(song: HTMLElement): void {
  moving = song;
  song.classList.add('drag');
}

/** To the place before or after another one. */
function moveTo(song: Element, other: Element, isBefore: boolean): void {
  const all = [...song.parentElement!.children];
  const [from, at] = [all.indexOf(song), all.indexOf(other)];
  const to = at + (isBefore ? 0 : 1);
  if (to < from) song.after(...all.slice(to, from));
  else song.before(...all.slice(from + 1, to));
  for (const [i, one] of [...song.parentElement!.children].entries())
    one.querySelector('i')!.textContent = String(i + 1);
  song.scrollIntoView({ block: 'nearest' });
}

function letGo(): void {
  const song = moving;
  moving = undefined;
  song?.classList.remove('drag');
  if (song?.isConnected) void saveOrder(song);
}

/** Another window may have ordered the album, too. So only this song takes its new place there, after the same one. */
async function saveOrder(song: HTMLElement): Promise<void> {
  const id = song.parentElement!.dataset['id']!;
  const shown = [...song.parentElement!.children].map((one) => (one as HTMLElement).dataset['id']!);
  const known = albumById(id)?.track_ids.filter(trackById);
  if (!known || (unsaved === 0 && String(known) === String(shown))) return;
  const moved = song.dataset['id']!;
  const above = shown.slice(0, shown.indexOf(moved));
  unsaved++;
  try {
    await patchAlbum(id, ({ track_ids }) => {
      const others = track_ids.filter((other) => other !== moved);
      const after = above.findLast((other) => others.includes(other));
      const order = others.toSpliced(after ? others.indexOf(after) + 1 : 0, 0, moved);
      return { order, was: { track_ids } };
    });
    toast(t('studio.saved'));
  } catch (error) {
    fail(error);
  } finally {
    unsaved--;
    if (unsaved === 0 && !moving) render();
  }
}
