// Before anything is sent the artist sees what the file names said, and answers what they left open.
import { html, type Markup } from '../../../../../../common/html.ts';
import { makeDialog, openDialog } from '../../../shared/dialogs.ts';
import { icon } from '../../../shared/icons.ts';
import { store, stored } from '../../../shared/store.ts';
import { t } from '../../../shared/texts.ts';
import { genreOptions } from '../../lists.ts';
import { toast } from '../../notices.ts';
import { form } from '../../registry.ts';
import { S } from '../../state.ts';
import { uploadSongs } from './batch.ts';
import { AUDIO_MAX, isAudio, type NewSong, songsOf, usable, usualGenre } from './files.ts';
import { loadCodes, tagCx, understood } from './names.ts';
import { ownerVerify } from './owner.ts';

/** "1" once the artist has said in this browser that the songs are theirs to use. */
const RIGHTS_KEY = 'tvr_rights_ok';
/**
 * Only this many songs are listed by title; the rest become one line. A drop of 11 songs shows 8
 * rows and "+3".
 */
const SHOWN = 8;

interface Open {
  /**
   * The usable files of all drops so far. They are kept beside the songs because a later drop is
   * paired anew from the whole: a picture that comes second still finds its song.
   */
  files: File[];
  songs: NewSong[];
  /** Songs that were too many. */
  leftOut: number;
  dialog: HTMLDialogElement;
}

/**
 * Set while a dialog is up. `takeFiles` fills it, the form reads it, and the close event empties
 * it.
 */
let open: Open | undefined;

/** Files that come while the dialog is open join those in it. */
export async function takeFiles(files: File[]): Promise<void> {
  const taken = usable(files);
  // Counted before `usable` cuts the list, so that the surplus is known: 60 audio files with a
  // limit of 50 add 10 to `leftOut`.
  const given = files.filter(isAudio).length;
  // Pictures or lyrics alone are refused only when no dialog is open. Otherwise they may belong to
  // songs that are already in it.
  if (!open && given === 0) return toast(t('studio.e.type'), true);
  // This has to finish before `tagCx` runs, which puts whatever table is there into the context.
  // Without the table no title code can be read.
  await loadCodes();
  const all = [...(open?.files ?? []), ...taken];
  const songs = songsOf(all, tagCx());
  const leftOut = (open?.leftOut ?? 0) + Math.max(0, given - AUDIO_MAX);
  open?.dialog.close();
  const dialog = makeDialog('dialog stu-upbox', markup(songs, leftOut));
  dialog.setAttribute('aria-labelledby', 'upload-title');
  dialog.addEventListener('close', () => {
    dialog.remove();
    // A dialog's close event arrives after `close()` has returned. When a second drop replaces the
    // dialog, `open` is the new one by then, and clearing it without this comparison would lose
    // the joined files.
    if (open?.dialog === dialog) open = undefined;
  });
  open = { files: all, songs, leftOut, dialog };
  openDialog(dialog);
}

function markup(songs: NewSong[], leftOut: number): Markup {
  // Songs whose names gave no genre. The form asks for one genre for all of them together, and not
  // at all when there are none.
  const left = songs.filter(({ genres }) => genres.length === 0).length;
  const isMp3 = songs.every(({ file }) => /\.mp3$/i.test(file.name));
  return html`<form id="upload-form">
    <h2 id="upload-title">${t('studio.up_h', { n: songs.length })}</h2>
    <div class="stu-upsum">${count('image', songs, 'picture')}${count('lyrics', songs, 'lyrics')}</div>
    <ul class="stu-uplist">
      ${songs.slice(0, SHOWN).map(line)}
      ${songs.length > SHOWN && html`<li class="muted">+${songs.length - SHOWN}</li>`}
    </ul>
    ${leftOut > 0 && html`<p class="msg err">${t('studio.up_left', { max: AUDIO_MAX, n: leftOut })}</p>`}
    ${
      left > 0 &&
      html`<label class="field"><span>${t('studio.up_genre', { n: left })}</span><select name="genre">${genreOptions(S.mains, usualGenre())}</select></label>`
    }
    ${stored(RIGHTS_KEY) !== '1' && html`<label class="check"><input type="checkbox" name="rights"><span>${t('rights.check')}</span></label>`}
    <p class="stu-upnote">${t(isMp3 ? 'studio.up_mp3_web' : 'studio.up_wav')} ${t('studio.web_master')}</p>
    <div class="row end">
      <button type="button" class="btn plain" data-close>${t('btn.cancel')}</button>
      <button class="btn primary" autofocus>${t('studio.up_go')}</button>
    </div>
  </form>`;
}

function line(song: NewSong): Markup {
  return html`<li><b>${song.title}</b><span>${understood(song)}</span>${song.picture && beside('image')}${song.lyrics && beside('lyrics')}</li>`;
}

/** What the icon of a file beside the song is called. */
const NAMES = { image: 'track.image.custom', lyrics: 'studio.lyrics' };

function beside(name: keyof typeof NAMES): Markup {
  return html`<i class="${name}" role="img" aria-label="${t(NAMES[name])}">${icon(name, 'sic')}</i>`;
}

function count(name: keyof typeof NAMES, songs: NewSong[], file: 'picture' | 'lyrics'): Markup {
  return html`<span>${beside(name)}${songs.filter((song) => song[file]).length}/${songs.length}</span>`;
}

form('upload-form', async (element) => {
  if (!open) return;
  // Taken out now, because the close event empties `open` while the owner's check is awaited.
  const { songs, dialog } = open;
  const rights = element.querySelector<HTMLInputElement>('[name=rights]');
  // No checkbox means that the consent is already stored.
  if (rights && !rights.checked) {
    toast(t('rights.need'), true);
    rights.focus();
    return;
  }
  if (rights) store(RIGHTS_KEY, '1');
  const genre = element.querySelector<HTMLSelectElement>('[name=genre]')?.value ?? '';
  dialog.close();
  if (!(await ownerVerify())) return;
  // The chosen genre only fills gaps: a song with its own genres keeps them, one with an empty
  // list gets `[genre]`. The select is absent only when no song has a gap, so its empty fallback
  // isn't used then.
  uploadSongs(songs.map((song) => ({ ...song, genres: song.genres.length > 0 ? song.genres : [genre] })));
});
