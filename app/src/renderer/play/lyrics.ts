// Lyrics: a dialog for any song, and the lines in the right panel that follow the one that plays.
import { html } from '../../../common/html.ts';
import { idOf, img } from '../frame/catalog.ts';
import { closeDlg, openDlg } from '../frame/dialogs.ts';
import { say } from '../frame/labels.ts';
import { put } from '../frame/put.ts';
import { atStart, onAttribute, onTrack } from '../frame/registry.ts';
import { S, type Song, type TrackId, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { audio } from './audio.ts';
import { readLyrics } from './lyricsfile.ts';
import type { Cue } from './state.ts';

/** Lines light up this much before they are sung, in seconds. */
const LEAD = 0.25;
/** The element of the right panel that holds the lines. */
export const LIVE = 'lyr-live';

/** Kept until the program ends; a song whose file could not be had counts as one without. */
const lyrCache = new Map<TrackId, Promise<Cue[]>>();

/** The lines of a song, or nothing when it has no lyrics file. */
async function getLyrics(x: Song): Promise<Cue[] | undefined> {
  if (!x.ly) return undefined;
  const cached = lyrCache.get(x.id);
  if (cached) return cached;
  const cues = tvr.lyrics(img(x.ly)).then(
    (text) => readLyrics(text ?? ''),
    () => [],
  );
  lyrCache.set(x.id, cues);
  return cues;
}

/** Writes a song's lines into an element as plain text. */
export async function loadLyricsInto(x: Song, elementId: string): Promise<void> {
  const cues = (await getLyrics(x)) ?? [];
  const element = document.getElementById(elementId);
  if (!element) return;
  element.classList.toggle('none', cues.length === 0);
  element.textContent = cues.map((cue) => cue.text).join('\n') || t('track.no_lyrics');
}

/** Shows the lyrics of any song. What plays goes on. */
function lyricsDlg(x: Song): void {
  const id = `lyr-${String(x.id).replace(/[^\w-]/g, '_')}`;
  openDlg(
    html`<div class="side-head"><h2>${x.t}</h2><button class="ibtn" data-lyrclose title="${say('close')}" aria-label="${say('close')}">${icon('i-close')}</button></div><div class="lyr-text" id="${id}" tabindex="0"><div class="spin"></div></div>`,
    closeDlg,
    'lyr-dlg',
  );
  void loadLyricsInto(x, id);
}

/** Fills the right panel with the lines of the song that plays. */
export async function loadLiveLyrics(x: Song): Promise<void> {
  const cues = (await getLyrics(x)) ?? [];
  const element = $(LIVE);
  if (!element || S.cur !== x.id) return;
  if (cues.length === 0) {
    element.className = 'lyr-none';
    element.textContent = t('track.no_lyrics');
    return;
  }
  put(element, html`${cues.map((cue, i) => html`<p data-i="${i}">${cue.text}</p>`)}`);
  S.cues = cues;
  S.cueOn = -2;
  syncLyrics();
}

/** Lights up the line that is being sung and brings it to the middle. */
function syncLyrics(): void {
  if (S.rightMode !== 'lyrics' || !S.cues) return;
  const on = lineAt(S.cues, audio.currentTime);
  if (on === S.cueOn) return;
  const opened = S.cueOn === -2;
  S.cueOn = on;
  const lines = $(LIVE);
  const before = lines?.querySelector('.on');
  before?.classList.remove('on');
  before?.removeAttribute('aria-current');
  const line = lines?.children[on] as HTMLElement | undefined;
  if (!line) return;
  line.classList.add('on');
  line.setAttribute('aria-current', 'true');
  // Scrolls this box alone; how it moves is the style sheet's, except that new lines stand where they belong at once.
  const box = line.closest<HTMLElement>('.lyrbox')!;
  const top = line.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop;
  box.scrollTo({ top: top - (box.clientHeight - line.offsetHeight) / 2, behavior: opened ? 'instant' : 'auto' });
}

/** The last line that has begun; -1 before the first one. */
export function lineAt(cues: readonly Cue[], position: number): number {
  const next = cues.findIndex((cue) => cue.start > position + LEAD);
  return (next < 0 ? cues.length : next) - 1;
}

onTrack(() => {
  S.cues = null;
  S.cueOn = -2;
});

atStart('playback', () => audio.addEventListener('timeupdate', syncLyrics));

onAttribute('data-cc', ({ dataset }) => {
  const song = S.tr.get(idOf(dataset['cc']));
  if (song) lyricsDlg(song);
});
onAttribute('data-lyrclose', closeDlg);
