// A song's lyrics: typed, dropped or chosen from a file. They are stored with times, whatever form they came in.
import { html } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { Refusal } from '../../../shared/request.ts';
import { ownPath } from '../../../shared/samehost.ts';
import { t } from '../../../shared/texts.ts';
import { render } from '../../frame.ts';
import { errorText, fail, toast } from '../../notices.ts';
import { action, form } from '../../registry.ts';
import { type Song, trackById } from '../../state.ts';
import { openBox } from './box.ts';
import { onDrop } from './picture.ts';
import { change, takeTrack } from './save.ts';
import { toSrt } from './srt.ts';

const FILE = /\.(srt|lrc|txt)$/i;
/**
 * 200 KiB, which is 204,800 bytes.
 */
const FILE_MAX = 200 * 1024;
/** What no system takes in the name of a file. */
const NOT_IN_NAMES = /[\\/:*?"<>|]+/g;

/** The open dialog's song, and what the site has. */
let open: { id: string; stored: string; dialog: HTMLDialogElement } | undefined;

const addressOf = (id: string) => `/api/admin/tracks/${id}/lyrics`;
const fileOf = ({ id, lyrics_v }: Song) => ownPath(`/l/${encodeURIComponent(id)}${lyrics_v && `?v=${lyrics_v}`}`);
/**
 * A run of such characters becomes one space: "Who?/Why" is offered as "Who Why.srt". A song
 * without a title goes by its id.
 */
const nameOf = ({ id, title }: Song) => `${(title || id).replace(NOT_IN_NAMES, ' ').trim()}.srt`;

// The dialog opens at once and the stored lyrics come in afterwards. Until then the field is
// disabled, so that nothing typed is overwritten by them.
action('lyrics', async (control) => {
  const song = trackById(control.dataset['id']!);
  if (!song) return;
  const { id, title, lyrics_v } = song;
  const dialog = openBox(
    control,
    'stu-lybox',
    html`<form id="lyrics-form">
      <h2 id="box-title">${t('studio.lyrics')} <span>· ${title}</span></h2>
      <button type="button" class="stu-lydrop" data-act="ly-pick" data-drop="lyrics" data-id="${id}">${icon('upload', 'sic')}${t('studio.ly_drop')}</button>
      <textarea rows="12" spellcheck="false" aria-labelledby="box-title" placeholder="${t('studio.ly_ph')}" autofocus ${lyrics_v && html`disabled`}></textarea>
      <p class="msg err" role="alert" data-error></p>
      <div class="row">
        ${
          lyrics_v &&
          html`<a class="btn plain" href="${fileOf(song)}" download="${nameOf(song)}">${icon('download', 'sic')}${t('studio.ly_dl')}</a>
          <button type="button" class="btn danger" data-act="ly-del" data-help="help.tracks.lyrics_delete" data-help-after>${t('chm.del')}</button>`
        }
        <button type="button" class="btn plain" data-close>${t('btn.cancel')}</button>
        <button class="btn primary">${t('chm.save')}</button>
      </div>
    </form>`,
  );
  // The listener compares this object, not the song's id, so a dialog that closes late can't clear
  // `open` for one opened since, even for the same song.
  const mine = { id, stored: '', dialog };
  open = mine;
  dialog.addEventListener('close', () => {
    if (open === mine) open = undefined;
  });
  if (!lyrics_v) return;
  const field = dialog.querySelector('textarea')!;
  try {
    // Both get the same text, with line ends as the field gives them back. Otherwise the form
    // would take untouched lyrics for changed ones.
    mine.stored = field.value = await read(song);
  } catch (error) {
    // The field is opened all the same and `stored` stays empty. Saving the empty field then just
    // closes the dialog, while typed text is sent.
    dialog.querySelector('[data-error]')!.textContent = errorText(error);
  }
  field.disabled = false;
  field.focus();
  field.setSelectionRange(0, 0);
});

async function read(song: Song): Promise<string> {
  // Past the browser's cache, as this text is what gets edited. A failed connection becomes null
  // and is reported as a network error, apart from an answer that is an error.
  const answer = await fetch(fileOf(song), { cache: 'no-store' }).catch(() => null);
  if (!answer) throw new Refusal(0, 'err.network');
  if (!answer.ok) throw new Refusal(answer.status, answer.status === 404 ? 'err.lyrics.none' : 'err.server');
  // The browser drops a leading byte-order mark, and a text field has its own line ends.
  return (await answer.text()).replace(/\r\n?/g, '\n');
}

form('lyrics-form', async (element) => {
  if (!open) return;
  const { id, stored, dialog } = open;
  const text = element.querySelector('textarea')!.value;
  // Unchanged lyrics send no request.
  if (text === stored) dialog.close();
  else await lyricsSet(id, text);
});

action('ly-pick', ({ dataset }) => {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = '.srt,.lrc,.txt';
  // `accept` only guides the browser's file window, so `lyricsFile` checks name and size itself.
  input.addEventListener('change', () => input.files?.[0] && lyricsFile(input.files[0], dataset['id']!));
  input.click();
});

onDrop('lyrics', lyricsFile);

/** A file is saved at once. */
async function lyricsFile(file: File, id: string): Promise<void> {
  // Neither the file input nor `onDrop` waits for this, so an error has to be shown here or it
  // would be lost.
  try {
    if (!FILE.test(file.name) || file.size > FILE_MAX) throw new Refusal(0, 'studio.e.lyr_type');
    await lyricsSet(id, await file.text());
  } catch (error) {
    fail(error);
  }
}

/**
 * The common way for typed text and files. Text that gives no lyrics is refused before any
 * request; taking them away has its own button. The caller shows the refusal.
 */
async function lyricsSet(id: string, text: string): Promise<void> {
  const srt = toSrt(text, trackById(id)?.duration ?? 0);
  if (!srt) throw new Refusal(0, 'studio.ly_empty');
  // The state gets the answer before `done` draws, so the row already shows the new lyrics.
  takeTrack(await change('PUT', addressOf(id), srt, 'text/plain; charset=utf-8'));
  done(id);
  toast(t('studio.saved'));
}

action('ly-del', async () => {
  if (!open || !confirm(t('studio.ly_del_h'))) return;
  // Taken before the request, since the dialog may be closed or belong to another song when the
  // answer comes.
  const { id } = open;
  takeTrack(await change('DELETE', addressOf(id)));
  done(id);
});

function done(id: string): void {
  // A file can be saved for one song while the dialog shows another, and that one stays open with
  // what was typed.
  if (open?.id === id) open.dialog.close();
  render();
}
