// A song's lyrics in a window of their own. The site keeps them as subtitles; here they are plain lines.

import { html } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { ownPath } from '../shared/samehost.ts';
import { t } from '../shared/texts.ts';
import { openModal } from './dialog.ts';
import type {} from './games.ts';
import { lyricsKey, lyricsTexts, onContentClick, page } from './page.ts';

export function setUpLyrics(): void {
  onContentClick('[data-lyrics]', (button) => void openLyrics(button.dataset['lyrics']!, button));
}

/** `from` gets the focus back. */
export async function openLyrics(id: string, from?: HTMLElement): Promise<void> {
  // The window covers the game.
  globalThis.TVR_GAMES?.pause();
  const song = page.songs.get(id);
  if (!song?.ly) return;
  const known = lyricsTexts.get(lyricsKey(song));
  const text = known ?? t('lyrics.loading');
  const body = openModal(
    t('lyrics.title', { title: song.title }),
    html`<p class="tvr-lyrics-text${known === undefined && ' tvr-loading'}">${text}</p>`,
    from,
  );
  if (known !== undefined) return;
  // The window may show another song by the time the answer comes; this paragraph has gone then.
  const place = body.firstElementChild!;
  place.textContent = await fetchLyrics(song).catch(() => t('lyrics.failed'));
  place.classList.remove('tvr-loading');
}

/** The words of a song, remembered for the whole visit. */
export async function fetchLyrics(song: PageTrack): Promise<string> {
  const answer = await fetch(ownPath(`/l/${encodeURIComponent(song.id)}?v=${encodeURIComponent(song.ly ?? '')}`));
  if (!answer.ok) throw new Error(`The lyrics answered ${answer.status}.`);
  const text = srtText(await answer.text()) || t('lyrics.empty');
  lyricsTexts.set(lyricsKey(song), text);
  return text;
}

/** Subtitles without their numbers, times and marks. A line that is sung twice stays twice. */
export function srtText(srt: string): string {
  const blocks = srt
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .split(/\n{2,}/);
  return blocks
    .flatMap((block) => block.split('\n'))
    .filter((line) => !/^\d*$/.test(line.trim()) && !line.includes('-->'))
    .map((line) => withoutMarks(line).trim())
    .filter(Boolean)
    .join('\n');
}

/** A mark without an end stays as it is. To look for each one's end would take seconds in a line full of them. */
function withoutMarks(line: string): string {
  return line
    .replace(/<[^>]*(>?)/g, (mark, end) => (end ? '' : mark))
    .replace(/\{\\[^}]*(\}?)/g, (mark, end) => (end ? '' : mark));
}
