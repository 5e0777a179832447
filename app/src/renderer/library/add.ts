// The pop-up that puts songs into a playlist, or makes a new one.
import { html, type Markup } from '../../../common/html.ts';
import { idOf, isCat } from '../frame/catalog.ts';
import { closePop, openPop, placePop, toast } from '../frame/dialogs.ts';
import { go } from '../frame/nav.ts';
import { onAttribute, onEvent, routed } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { named, num, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { idsFor } from '../play/playback.ts';
import { PL_MIN } from './match.ts';
import { openTab } from './panel.ts';
import { known, makeMy, myGet, setSongs, show } from './playlists.ts';
import { suggestPublic } from './public.ts';
import type { MyPlaylist } from './state.ts';

/** The open pop-up: the songs it is for and the button it hangs on. */
let offered: readonly TrackId[] = [];
/**
 * Has no value before the first `openAdd`. Only the button inside an open pop-up reads it, so it
 * is set by then.
 */
let opener: HTMLElement;

/** Without songs it only asks for the name of a new playlist. */
export function openAdd(button: HTMLElement, ids: readonly TrackId[]): void {
  // Kept outside the pop-up because its buttons carry only a playlist's id. It has to be set
  // before the lists are drawn, since `row` compares each playlist with it.
  offered = ids;
  opener = button;
  const many = ids.length > 1 && ` · ${t('songs', { n: ids.length })}`;
  // Without songs this is false, and the pop-up falls back to the form for a name.
  const lists =
    ids.length > 0 &&
    html`<div class="pop-lists">${S.my.map(row)}</div><hr><button data-newlist>${icon('i-plus')}${t('add.new')}</button>`;
  const pop = openPop(
    html`<p class="pop-h">${t(ids.length ? 'add.title' : 'add.new')}${many}</p>${lists || form()}<p class="pop-n">${named(t('add.note'))}</p>`,
    button,
    'add-pop',
  );
  // There is an input only when the form was drawn. Its suggested name is selected, so typing
  // replaces it.
  pop.querySelector('input')?.select();
}

/**
 * The check mark needs every offered song to be in the playlist; with one missing, the row looks
 * like any other.
 */
function row(p: MyPlaylist): Markup {
  const has = holds(p.tr, offered);
  return html`<button data-addto="${p.id}" class="${has && 'has'}">${icon(has ? 'i-check' : 'i-list')}<b class="cut">${p.t}</b><span class="num">${num(p.tr.length)}</span></button>`;
}

/**
 * More ids than songs are answered at once, without building the set.
 */
function holds(songs: readonly TrackId[], ids: readonly TrackId[]): boolean {
  if (ids.length > songs.length) return false;
  const all = new Set(songs);
  return ids.every((id) => all.has(id));
}

function form(): Markup {
  // The number is one above the count of playlists: with two of them the form suggests number 3.
  return html`<form id="new-list"><input class="field" maxlength="60" aria-label="${t('add.new')}" value="${t('my.default')} ${S.my.length + 1}"><button class="btn primary">${t('add.make')}</button></form>`;
}

/** Adds songs that the playlist doesn't have yet. */
function addTo(id: number, ids: readonly TrackId[]): void {
  const p = myGet(id);
  if (!p) return;
  const has = new Set(p.tr);
  // Drops repeats within `ids` as well as songs already there, and keeps the order. Adding b, c, c
  // to a list of a, b leaves only c.
  const added = [...new Set(ids)].filter((song) => !has.has(song));
  p.at = Date.now();
  setSongs(p, [...p.tr, ...added], added);
  closePop();
  // Asked after `setSongs`, so the new songs count too. Songs from this computer don't help to
  // reach `PL_MIN`.
  if (known(p).filter(isCat).length >= PL_MIN) suggestPublic(p);
  // For several songs the message gives the number really added; a single one is either added or
  // was there already.
  if (ids.length > 1) toast(t('add.done_many', { list: p.t, n: added.length }));
  else toast(t(added.length ? 'add.done' : 'add.already', { list: p.t }));
  show(p);
}

onAttribute('data-addto', ({ dataset }) => addTo(Number(dataset['addto']), offered));

onAttribute('data-newlist', (button) => {
  // Looked up first, because the next line takes the button out of the page and `closest` would no
  // longer find the pop-up.
  const pop = button.closest<HTMLElement>('.pop')!;
  button.outerHTML = form().text;
  pop.querySelector('input')?.select();
  // The form takes another space than the button did, so the pop-up is placed again at its opener.
  placePop(pop, opener);
});

onEvent('submit', '#new-list', (field, event) => {
  // Otherwise the browser would send the form and load the page anew.
  event.preventDefault();
  const p = makeMy(field.querySelector('input')!.value);
  openTab('playlist');
  // With songs at hand, `addTo` closes the pop-up and reports. An empty new playlist is opened as
  // a page instead.
  if (offered.length) {
    addTo(p.id, offered);
    return;
  }
  closePop();
  go({ name: 'mypl', id: p.id });
});

routed('data-add', (button) => openAdd(button, [idOf(button.dataset['add'])]));
// A button without a usable `data-id` passes 0.
routed('data-addall', (button) =>
  openAdd(button, idsFor(button.dataset['addall']!, Number(button.dataset['id']) || 0)),
);
routed('data-newmy', (button) => openAdd(button, []));
