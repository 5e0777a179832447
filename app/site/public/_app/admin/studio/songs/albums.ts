// Which album a song is in: the pop-ups that ask for one, new albums, and the songs that older sites have in several.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { reload } from '../../api.ts';
import { render } from '../../frame.ts';
import { fail, toast } from '../../notices.ts';
import { action, form } from '../../registry.ts';
import { type Album, albumById, loaded } from '../../state.ts';
import { openBox } from './box.ts';
import { ALB_MAX, albumsBySong, byNew, multiAlb, TITLE_MAX } from './catalog.ts';
import { filter } from './filter.ts';
import { closePop, openPop } from './popover.ts';
import { change, patchTrack, takeAlbum } from './save.ts';
import { oneByOne } from './together.ts';

/** The songs of the open pop-up, and later of the dialog for a new album. */
let ids: string[] = [];

/**
 * Only what a row needs, so that plain objects made on the spot, for no album or for all songs,
 * can be drawn by the same function as real albums.
 */
type Item = Pick<Album, 'id' | 'title' | 'track_ids'> & { hide?: boolean };

function item(act: string, { id, title, track_ids, hide }: Item, isOn: boolean): Markup {
  // The count is left out for one row only, the one for no album: its id is empty and its action
  // is `pick-alb`. The row for all songs has an empty id as well, but with `alb-f` it shows its
  // number.
  return html`<button type="button" class="item ${isOn && 'on'}" data-act="${act}" data-id="${id}" ${isOn && html`aria-current="true"`}><span>${title}</span>${hide && html`<i role="img" aria-label="${t('chm.vis.private')}">${icon('lock', 'sic')}</i>`}<i>${id || act === 'alb-f' ? track_ids.length : ''}</i></button>`;
}

function items(act: string, current: string | undefined): Markup {
  return html`<div class="scroll">${byNew(loaded().albums).map((album) => item(act, album, album.id === current))}</div>`;
}

// The album of songs

export function albumPop(control: HTMLElement, songs: string[]): void {
  // For one song this is the id of the first album found with it, or an empty string when it is in
  // none, which lights the row for no album. For several songs it is undefined, so no row is lit,
  // as they may be in different albums.
  const current = songs.length === 1 ? (albumsBySong().get(songs[0]!)?.[0]?.id ?? '') : undefined;
  const none = { id: '', title: t('studio.no_album'), track_ids: [] };
  openPop(
    control,
    html`<h3>${t('studio.album')}</h3>
      ${item('pick-alb', none, current === '')}${items('pick-alb', current)}
      <hr>
      <button type="button" class="item" data-act="alb-new">${icon('plus', 'sic')}<span>${t('studio.alb_new')}</span></button>`,
  );
  // The rows carry just an album's id. Which songs it is for is kept here until `pick-alb` or
  // `alb-new` reads it.
  ids = songs;
}

action('talb', (control) => albumPop(control, [control.dataset['id']!]));

action('pick-alb', async ({ dataset }) => {
  closePop();
  await setAlbum(ids, dataset['id']!);
});

/** The site takes the songs out of every other album. Without an album they are in none. */
async function setAlbum(songs: string[], id: string): Promise<void> {
  const inIt = albumById(id)?.track_ids ?? [];
  // Songs that are in the album already don't count twice. With 30 in it and 8 chosen, 3 of them
  // there before, it comes to 30 + 5 = 35 and goes through; a ninth that is new makes 36 and is
  // refused before any request is sent.
  if (inIt.length + songs.filter((song) => !inIt.includes(song)).length > ALB_MAX) {
    return toast(t('studio.alb_full', { n: ALB_MAX }), true);
  }
  // An empty id goes out as null, which is how the request says that the song is in no album.
  await oneByOne(songs, (song) => patchTrack(song, { album_id: id || null }));
  toast(t('studio.saved'));
}

// A new album

action('alb-new', (control) => {
  // The same action sits in the pop-up and in the bar above the list. From the bar, the songs of
  // an earlier pop-up must not end up in the new album, so they are forgotten.
  ids = control.closest('.stu-pop') ? ids : [];
  closePop();
  openBox(
    control,
    '',
    html`<form id="album-form">
      <h2 id="box-title">${t('studio.alb_new')}</h2>
      <div class="field"><label for="album-name">${t('studio.alb_name')}</label><input id="album-name" maxlength="${TITLE_MAX}" autocomplete="off" autofocus>
        ${ids.length > 0 && html`<p class="muted">${t('mymusic.selected', { n: ids.length })} · ${t('upalb.follow', { vis: t('chm.vis.private') })}</p>`}</div>
      <p class="msg err" role="alert" data-error></p>
      <div class="row end">
        <button type="button" class="btn plain" data-close>${t('btn.cancel')}</button>
        <button class="btn primary">${t('chm.save')}</button>
      </div>
    </form>`,
  );
});

form('album-form', async (element) => {
  // Held here because the request below takes time, and another pop-up could replace `ids`
  // meanwhile.
  const songs = ids;
  const title = element.querySelector('input')!.value.trim();
  const dialog = element.closest('dialog')!;
  // The album is made empty, and the songs follow through `setAlbum`, so they leave their other
  // albums the same way as with any move. If this request fails, the error leaves the handler
  // before the dialog is closed, and the typed name is still there.
  if (title) takeAlbum(await change('POST', '/api/admin/albums', { title, track_ids: [], vis: 'private' }));
  dialog.close();
  if (!title) return;
  // The album is there. What fails now has no dialog to say it in.
  await (songs.length > 0 ? setAlbum(songs, loaded().albums[0]!.id) : reload()).catch(fail);
});

// Which songs the tab lists

action('alb-filter', (control) => {
  // A made-up album with the ids of all tracks, so that its row shows how many songs there are.
  // Its empty id is what `filter.al` holds when no album is chosen.
  const all = { id: '', title: t('studio.all'), track_ids: loaded().tracks.map(({ id }) => id) };
  openPop(control, html`${item('alb-f', all, !filter.al)}<hr>${items('alb-f', filter.al)}`);
});

action('alb-f', ({ dataset }) => {
  closePop();
  filter.al = dataset['id']!;
  render();
});

// Songs in several albums

action('multi', (control) => {
  // One map serves both to find the songs and to fill their lists. `byNew` returns a copy, so
  // reversing it leaves the state alone. The oldest album comes first and is thus what each list
  // has selected until the artist picks another.
  const albums = albumsBySong();
  openBox(
    control,
    'stu-multibox',
    html`<form id="multi-form">
      <h2 id="box-title">${t('studio.multi_h')}</h2>
      <p class="muted">${t('studio.multi_b')}</p>
      <ul>${multiAlb(albums).map(
        ({ id, title }) => html`<li><label for="keep-${id}">${title}</label>
          <select id="keep-${id}" name="${id}">${byNew(albums.get(id)!)
            .reverse()
            .map((album) => html`<option value="${album.id}">${album.title}</option>`)}</select></li>`,
      )}</ul>
      <div class="row end">
        <button type="button" class="btn plain" data-close>${t('btn.cancel')}</button>
        <button class="btn primary">${t('studio.multi_fix')}</button>
      </div>
    </form>`,
  );
});

form('multi-form', async (element) => {
  // Each list is named after its song and has album ids as values, so the form's entries are pairs
  // of song and album to keep.
  const kept = new Map([...new FormData(element)].map(([id, album]) => [id, String(album)]));
  element.closest('dialog')!.close();
  // No limit is checked as in `setAlbum`: the song is already in the album that keeps it, so that
  // album doesn't grow.
  await oneByOne([...kept.keys()], (id) => patchTrack(id, { album_id: kept.get(id) }));
  toast(t('studio.saved'));
});
