// The menus of the visitor page: each shows the songs of one genre. The list is saved with every change.
import { html, type Markup } from '../../../../../common/html.ts';
import type { PageMenu } from '../../../../src/page/pagedata-types.ts';
import { icon } from '../../shared/icons.ts';
import { Refusal } from '../../shared/request.ts';
import { t, tn } from '../../shared/texts.ts';
import { saveNext } from '../api.ts';
import { render, renderCard } from '../frame.ts';
import { genreOptions, gName, mainOptions } from '../lists.ts';
import { toast } from '../notices.ts';
import { action, card, change, form, tab } from '../registry.ts';
import { loaded, loadedUi, S, type Ui } from '../state.ts';
import { moved } from './save.ts';

const MAX = 30;
const LABEL_MAX = 30;

/** What the form holds: a new menu, or one of the list. */
let inForm: Partial<PageMenu> = {};

const byId = (dataset: DOMStringMap) => (menu: PageMenu) => menu.id === dataset['id'];
const field = (id: string) => document.getElementById(id) as HTMLInputElement | HTMLSelectElement;
/**
 * The genre whose songs a menu shows: the sub-genre if there is one, else the main one. An empty
 * `sub` stands for the whole main genre, which is why this is `||` and not `??`.
 */
const keyOf = ({ main = '', sub }: Partial<PageMenu>) => sub || main;
const nameOf = (menu: PageMenu) => menu.label || gName(keyOf(menu));
/**
 * Gives an empty list for a genre that is unknown, is not a main one or has no sub-genres, so
 * callers can use `includes` without a check.
 */
const subsOf = (main = '') => (S.gIdx?.[main]?.is_main && S.gIdx[main]?.subs) || [];

function songsOf(menu: Partial<PageMenu>): string {
  // A song counts if it has audio and lists exactly this key. For a menu of a whole main genre
  // that means songs whose `genres` contain the main key itself.
  const key = keyOf(menu);
  return tn('menu.count', loaded().tracks.filter((song) => song.has_audio && song.genres.includes(key)).length);
}

tab({ id: 'menus', group: 'site', at: 20, label: 'studio.sec.menu', help: 'help.tab.menus' });

card('menus', {
  id: 'menu',
  at: 10,
  draw() {
    // The card is drawn from `inForm`, not from the saved list. Its `id` decides whether the form
    // edits a menu or adds one, and whether there is a cancel button.
    const { id, main, sub, label } = inForm;
    return html`
    <h2 data-help="help.menus.form">${t(id ? 'menu.edit' : 'menu.add')}</h2>
    <div>
      <p class="muted">${t('menu.help')}</p>
      <form id="menu-form">
        <div class="field"><label for="m-main" data-help="help.menus.main">${t('menu.step1')}</label>
          <select id="m-main" required>${mainOptions(main)}</select></div>
        <div class="field"><label for="m-sub" data-help="help.menus.sub">${t('menu.step2')}</label>
          <select id="m-sub" ${!main && html`disabled`}>${subOptions(main, sub)}</select></div>
        <div class="field"><label for="m-label" data-help="help.menus.label">${t('menu.label')}</label>
          <input id="m-label" maxlength="${LABEL_MAX}" value="${label}" placeholder="${main && t('menu.label_hint', { genre: gName(keyOf(inForm)) })}"></div>
        <div class="row">
          <button id="m-submit" class="btn primary" data-help="help.menus.save" data-help-after>${t('menu.save')}</button>
          ${id && html`<button type="button" class="btn plain" data-act="menu-cancel">${t('track.cancel')}</button>`}
          <span id="m-count" class="muted">${main && songsOf(inForm)}</span>
          <p id="m-msg" class="msg err" role="alert" data-error></p>
        </div>
      </form>
    </div>`;
  },
});

function subOptions(main: string | undefined, chosen: string | undefined): Markup {
  if (!main) return html`<option value="">${t('menu.choose_main_first')}</option>`;
  return html`<option value="">${t('menu.sub_all', { genre: gName(main) })}</option>${genreOptions(subsOf(main), chosen)}`;
}

change<HTMLSelectElement>('#m-main, #m-sub', ({ id, value }) => {
  // A new main genre drops the sub-genre, since that belonged to the old one. The redraw then
  // fills the second select and brings the song count up to date.
  inForm = id === 'm-main' ? { ...inForm, main: value, sub: '' } : { ...inForm, sub: value };
  // Its options are others now, and the former choice none of them.
  if (id === 'm-main') field('m-sub').value = '';
  renderCard('menu');
});

card('menus', {
  id: 'menus',
  at: 20,
  draw() {
    const { menus } = loadedUi();
    return html`
    <h2 data-help="help.menus.list">${t('menu.title')} <span>(${menus.length}/${MAX})</span></h2>
    ${menus.length === 0 ? html`<p class="muted">${t('menu.list_empty')}</p>` : html`<ul class="lines">${menus.map(row)}</ul>`}`;
  },
});

function row(menu: PageMenu, i: number, { length }: readonly PageMenu[]): Markup {
  const { id, main, sub } = menu;
  // A menu outlives changes to the genres. It is marked if its main genre is no longer a main one
  // or its sub-genre is no longer listed below it, and can still be edited or deleted.
  const isKnown = S.gIdx?.[main]?.is_main && (!sub || subsOf(main).includes(sub));
  // Only the first row carries the help texts, so they are not repeated for every menu.
  const help = (key: string) => i === 0 && html`data-help="help.menus.${key}" data-help-after`;
  const step = (act: string, sign: string, label: string, isOff: boolean) =>
    html`<button type="button" class="icon" data-act="${act}" data-id="${id}" aria-label="${`${label}: ${nameOf(menu)}`}" title="${label}" ${isOff && html`disabled`} ${act === 'menu-up' && help('order')}>${icon(sign, 'sic')}</button>`;
  return html`<li>
    <div><b>${nameOf(menu)}</b><p class="muted">${gName(main)}${sub && ` › ${gName(sub)}`}</p></div>
    ${!isKnown && html`<span class="tag warn">${t('menu.unknown_genre')}</span>`}
    <span class="n muted">${songsOf(menu)}</span>
    <span class="tools-r">${step('menu-up', 'arrow-up', t('album.up'), i === 0)}${step('menu-down', 'arrow-down', t('album.down'), i === length - 1)}
      <button type="button" class="btn small plain" data-act="menu-edit" data-id="${id}" ${help('edit')}>${t('track.edit')}</button>
      <button type="button" class="btn small danger" data-act="menu-del" data-id="${id}" ${help('delete')}>${t('track.delete')}</button></span>
  </li>`;
}

/** Another window may have changed the list meanwhile: then the same is done to that one. */
async function saveMenus(changed: (menus: PageMenu[]) => PageMenu[]): Promise<void> {
  // List and etag are read when `body` is called, not when it is made, so they belong to the same
  // state. `changed` may run more than once and must work from the list it is given.
  const body = () => ({ menus: changed(loadedUi().menus), etag: loadedUi().etag });
  await saveNext<Ui>('PUT', '/api/admin/menus', body, (ui) => {
    S.ui = ui;
  });
  toast(t('menu.saved'));
}

/** The same from the list. A menu that is being changed meanwhile may be another one now. */
async function changeList(changed: (menus: PageMenu[]) => PageMenu[]): Promise<void> {
  // The save comes first: if it fails, the error leaves this function and the form stays as it
  // was. After a success only a form with an `id` is emptied, so the draft of a new menu is kept.
  await saveMenus(changed);
  if (inForm.id) fillForm({});
  render();
}

/** What was typed for the last one doesn't belong to this one. */
function fillForm(menu: Partial<PageMenu>): void {
  inForm = menu;
  // The form is removed from the page too, so that the next drawing finds no typed text in it.
  document.getElementById('menu-form')?.remove();
}

form('menu-form', async () => {
  const { id } = inForm;
  const main = field('m-main').value;
  // Without a known main genre nothing is sent, and the form stays as it is.
  if (!S.gIdx?.[main]?.is_main) return;
  // A sub-genre that doesn't belong to the chosen main genre is saved as empty, which means the
  // whole genre.
  const sub = subsOf(main).includes(field('m-sub').value) ? field('m-sub').value : '';
  // The id is made here and not in the callback below, so a second run of that callback adds the
  // same menu and not another one.
  const menu: PageMenu = { id: id ?? newId(), label: field('m-label').value.trim(), main, sub };
  const { menus } = loadedUi();
  // Two menus may not show the same genre, whatever their labels say. The menu being edited is
  // left out of the comparison. A new one has no `id` yet, so it is compared with all of them.
  if (menus.some((other) => other.id !== id && other.main === main && other.sub === sub)) {
    throw new Refusal(0, 'menu.duplicate');
  }
  // The limit holds for new menus only. With a full list of 30 an existing one can still be
  // changed.
  if (!id && menus.length >= MAX) throw new Refusal(0, 'menu.limit', { max: MAX });
  // A menu found in the list is replaced where it stands, which keeps the order. One that is not
  // found goes to the end, be it new or deleted elsewhere during the edit.
  await saveMenus((list) =>
    list.some((other) => other.id === menu.id)
      ? list.map((other) => (other.id === menu.id ? menu : other))
      : [...list, menu],
  );
  inForm = {};
});

function newId(): string {
  const letters = '0123456789abcdefghijklmnopqrstuvwxyz';
  const random = crypto.getRandomValues(new Uint8Array(8));
  // Each random byte picks one of 36 characters by its remainder: 47 % 36 is 11, which is `b`.
  // Eight of them follow `m_`.
  return `m_${[...random].map((byte) => letters[byte % letters.length]).join('')}`;
}

action('menu-edit', ({ dataset }) => {
  // The spread makes a copy, so the form doesn't change the menu in the list. If the menu is gone,
  // the result is an empty object and the form offers a new one.
  fillForm({ ...loadedUi().menus.find(byId(dataset)) });
  render();
  scrollTo({ top: 0 });
});
action('menu-cancel', () => {
  fillForm({});
  render();
});
action('menu-up', ({ dataset }) => changeList((menus) => moved(menus, byId(dataset), -1)));
action('menu-down', ({ dataset }) => changeList((menus) => moved(menus, byId(dataset), 1)));
action('menu-del', async ({ dataset }) => {
  const menu = loadedUi().menus.find(byId(dataset));
  if (!menu || !confirm(t('menu.delete.confirm', { name: nameOf(menu) }))) return;
  // The id is compared again inside the callback, because the list it gets may be newer than the
  // one in which the menu was found.
  await changeList((menus) => menus.filter(({ id }) => id !== menu.id));
});
