// The albums tab: a line for each album, and a sheet for the one whose songs are being ordered. Everything is saved where
// it is changed. Which songs an album has is said in the songs tab.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { picturePath } from '../../../shared/samehost.ts';
import { t } from '../../../shared/texts.ts';
import { reload } from '../../api.ts';
import { render } from '../../frame.ts';
import { langName } from '../../lists.ts';
import { toast } from '../../notices.ts';
import { action, change as onChange, tab } from '../../registry.ts';
import { editImage, pickImage } from '../../site/pictures/images.ts';
import { type Album, albumById, S } from '../../state.ts';
import { closeBox } from '../songs/box.ts';
import { ALB_MAX, ALB_PUB_MIN, byNew, countOf, visBtn, visOf } from '../songs/catalog.ts';
import { filter } from '../songs/filter.ts';
import { onDrop, putPair } from '../songs/picture.ts';
import { titleOf } from '../songs/rename.ts';
import { change, patchAlbum, takeAlbum } from '../songs/save.ts';
import { orderList } from './order.ts';
import './albums.css';

/**
 * Limits typing in the field; the save handler does not check the length again, so a refusal by
 * the site must still be expected.
 */
const DESC_MAX = 200;
const MARK_MS = 1600;

/** The album whose songs are shown. */
let open = '';

/**
 * Serves both as the hint above the list and as the message when an album cannot be made public.
 */
const rule = () => t('studio.alb_rule', { min: ALB_PUB_MIN, max: ALB_MAX });

tab({
  id: 'albums',
  at: 110,
  label: 'studio.tab.albums',
  // Which sheet is open is kept in `open`, outside the state, so drawing again does not close it.
  draw: ({ albums }) => html`
    <div class="stu-head"><h2>${t('studio.tab.albums')}</h2><span class="muted">${albums.length}</span><button type="button" class="btn small primary" data-act="alb-new">${icon('plus', 'sic')}${t('studio.alb_new')}</button></div>
    <p class="muted stu-rule">${rule()} ${t('studio.alb_one')}</p>
    ${albums.length > 0 ? byNew(albums).map(albumRow) : html`<p class="muted">${t('studio.no_albums')}</p>`}`,
  leave: closeBox,
});

/**
 * The ids `desc-…` and `lang-…` let `mark` find a field again after the row was redrawn. The help
 * text goes with the first row only, so it is not repeated down the list.
 */
function albumRow(album: Album, i: number): Markup {
  const { id, title, desc, lang, has_cover } = album;
  const isOpen = id === open;
  return html`<section class="stu-alb ${isOpen && 'open'}" aria-label="${title}">
    <button type="button" class="stu-cov" data-act="cov" data-drop="cover" data-id="${id}" title="${t('studio.prof_tip')}" aria-label="${`${t('studio.prof_tip')}: ${title}`}">${
      has_cover ? html`<img src="${coverUrl(album, isOpen)}" alt="" loading="lazy">` : icon('album', 'sic')
    }</button>
    <div class="stu-albname">${titleOf(album)}
      <input id="desc-${id}" class="a-desc" data-id="${id}" maxlength="${DESC_MAX}" value="${desc}" placeholder="${t('studio.alb_desc')}" aria-label="${t('studio.alb_desc')}" autocomplete="off"></div>
    <select id="lang-${id}" class="a-lang" data-id="${id}" aria-label="${t('studio.lang')}"><option value="">${t('studio.lang')} –</option>${S.songLangs.map(
      ({ code }) => html`<option value="${code}" ${code === lang && html`selected`}>${langName(code)}</option>`,
    )}</select>
    <button type="button" class="cell a-order" data-act="a-order" data-id="${id}" aria-expanded="${String(isOpen)}">${t('studio.order')} · ${countOf(album)} ${isOpen ? '▴' : '▾'}</button>
    ${visBtn('a-vis', id, title, visOf(album), i === 0 && 'help.albums.pub_switch')}
    <button type="button" class="btn small danger" data-act="a-del" data-id="${id}" aria-label="${`${t('chm.del')}: ${title}`}">${t('chm.del')}</button>
    ${isOpen && orderList(album)}
  </section>`;
}

/** In the sheet the cover is larger than the small picture. */
function coverUrl({ id, cover_v, cover_lg_v }: Album, isOpen: boolean): string {
  // An open album with the large version `ab` gives `?s=l&v=ab`. A closed one, or one without a
  // large version, uses the small one's `?v=…`, and with no version there is no query. A new
  // version changes the address, so the browser fetches the new picture.
  const query = isOpen && cover_lg_v ? `?s=l&v=${cover_lg_v}` : cover_v && `?v=${cover_v}`;
  return picturePath(`/c/${encodeURIComponent(id)}${query}`);
}

action('a-order', ({ dataset }) => {
  // The same button closes its sheet, another album's button moves it there: one sheet at most is
  // open.
  open = open === dataset['id'] ? '' : dataset['id']!;
  render();
});

onChange('.a-desc', async ({ value, dataset }) => {
  const id = dataset['id']!;
  const desc = value.trim();
  // Blanks at the ends alone are no change, so nothing is sent and no mark appears.
  if (desc === albumById(id)?.desc) return;
  await patchAlbum(id, { desc });
  // Reached only when the save went through; a refusal throws before it.
  mark(`#desc-${id}`);
});

onChange<HTMLSelectElement>('.a-lang', async ({ value, dataset }) => {
  const id = dataset['id']!;
  // The empty option is sent as null, which takes the language away.
  await patchAlbum(id, { lang: value || null });
  mark(`#lang-${id}`);
});

/** Says for a moment beside the field that it is saved. */
function mark(field: string): void {
  const said = document.createElement('span');
  said.className = 'stu-saved';
  said.role = 'status';
  said.textContent = t('studio.saved');
  // Looked up only now, as the field from before the save may have been replaced. If the tab was
  // left meanwhile, there is no field and the mark is not shown.
  document.querySelector(field)?.after(said);
  setTimeout(() => said.remove(), MARK_MS);
}

action('a-vis', async ({ dataset }) => {
  const album = albumById(dataset['id']!);
  if (!album) return;
  // Whatever is not fully public goes to public, so the switch has two targets.
  const vis = visOf(album) === 'all' ? 'private' : 'all';
  const { length } = album.track_ids;
  // The count matters only on the way to public: with limits of 10 and 35, 9 and 36 songs are
  // refused, 10 and 35 pass. Going private is possible with any number.
  if (vis === 'all' && (length < ALB_PUB_MIN || length > ALB_MAX)) return toast(rule(), true);
  await patchAlbum(album.id, { vis });
  // Its songs have changed with it.
  await reload();
});

action('a-del', async ({ dataset }) => {
  const id = dataset['id']!;
  const question = t('studio.alb_del_h', { t: albumById(id)?.title });
  // Asked before anything is sent; a no leaves album and filter as they are.
  if (!confirm(`${question}\n${t('studio.alb_del_b')}`)) return;
  await change('DELETE', `/api/admin/albums/${id}`);
  // The songs tab would otherwise go on filtering by an album that is gone.
  if (filter.al === id) filter.al = '';
  // The songs of the deleted album have changed too, so the whole state is read again.
  await reload();
});

// The album is fixed at the click, so the picture goes to it however long choosing and editing
// take.
action('cov', ({ dataset }) => pickImage('cover', saveCover(dataset['id']!)));
onDrop('cover', (file, id) => editImage('cover', file, saveCover(id)));

/**
 * Returns what the picture editor calls with its result; `large` may be null. The site's answer
 * goes into the state before `render`, because the row takes the cover's address from the versions
 * there.
 */
function saveCover(id: string) {
  return async (small: Blob, large: Blob | null) => {
    takeAlbum(await putPair(`/api/admin/albums/${id}/cover`, small, large));
    render();
    toast(t('studio.saved'));
  };
}
