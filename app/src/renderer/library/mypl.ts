// One playlist of the listener's own, and the page of all of them.
import { html, type Markup } from '../../../common/html.ts';
import { isCat } from '../frame/catalog.ts';
import { guide, page, setTint, tabs } from '../frame/fragments.ts';
import { longList } from '../frame/longlist.ts';
import { missing } from '../frame/nav.ts';
import { view } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { named, t } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { card, trackRows } from '../views/cards.ts';
import { headBlock, mainActs, totalMin } from '../views/lists.ts';
import { PL_MIN } from './match.ts';
import { orderTable } from './order.ts';
import { coverOf } from './panel.ts';
import { known, myGet } from './playlists.ts';
import { nameAttr } from './rename.ts';
import type { MyPlaylist } from './state.ts';
import { plSyncBar } from './sync.ts';

/** `order` is there while the listener makes another one. */
function vMypl({ id, order }: { id: number; order?: TrackId[] }): Markup {
  const p = myGet(id);
  // Leaves before the tint is set, for instance when the playlist has been deleted while its
  // number is still in use.
  if (!p) return missing();
  const ids = known(p);
  setTint(S.tr.get(ids[0]!)?.c);
  const songs = t('songs', { n: ids.length });
  const head = {
    kind: t('my.kind'),
    title: p.t,
    coverRaw: coverOf(ids),
    meta: ids.length ? `${songs}, ${t('min', { n: totalMin(ids) })}` : songs,
  };
  // Draws the unsaved `order` in place of the saved one. Leaving here also keeps renaming,
  // deleting and the public switch off the page until the new order is kept or dropped.
  if (order) return html`${headBlock(head)}${orderTable(order, id)}`;

  // Made once for two places: beside the main buttons when there are songs, and alone when the
  // playlist is empty.
  const rename = html`<button class="btn" data-rename="${id}">${icon('i-pen')}${t('my.rename')}</button>`;
  return html`${headBlock({
    ...head,
    titleAttr: nameAttr(id),
    acts: ids.length ? mainActs('mypl', id, { rename, noAdd: true }) : rename,
    tail: p.dirty === 1 && html`<p class="state">${named(t('acch.wait1'))}</p>`,
  })}<div class="pl-bar">${
    ids.length > 1 && html`<button class="btn plain sm" data-ord>${icon('i-grip')}${t('ord.btn')}</button>`
  }<button class="btn plain sm warn" data-delmy="${id}">${icon('i-trash')}<span>${t('my.delete')}</span></button>${visibility(p, ids)}</div>${
    ids.length
      ? trackRows(ids, { ctx: `mypl:${id}`, noNum: true, my: id })
      : html`<div class="empty">${icon('i-plus')}<p>${t('my.empty')}</p></div>`
  }`;
}

/** Whether others can play it, and what changes that. */
function visibility(p: MyPlaylist, ids: readonly TrackId[]): Markup {
  const button = (act: string, text: string, cls = 'plain', sign?: IconName) =>
    html`<button class="btn sm ${cls}" data-act="${act}" data-id="${p.id}">${sign && icon(sign)}${t(text)}</button>`;
  // The link shows only while nothing waits to be sent. `settle` in match.ts writes `url` once
  // both sides are the same, so a dirty playlist may differ from what others would see.
  if (p.pub) {
    return html`<span class="tag pl-out">${icon('i-globe')}${t('pl.pub.on')}</span>${
      !!p.url && !p.dirty && button('pl-view', 'pl.pub.view')
    }${button('pl-private', 'pl.pub.off_btn')}`;
  }
  // Counts the songs that `shared` would send, by the same `isCat` test. With twelve songs of
  // which nine pass, the hint appears and not the button; `matchPlaylists` would turn so short a
  // list private again.
  if (ids.filter(isCat).length >= PL_MIN) return button('pl-public', 'pl.pub.btn', 'pl-out', 'i-globe');
  return html`<span class="pl-out pl-hint">${t('pl.pub.hint', { n: PL_MIN })}</span>`;
}

function vMyhub({ tab = 'main' }: { tab?: string }): Markup {
  // The way to a new one comes last among them.
  const cards = longList([...S.my, undefined], {
    draw: (p) => (p ? cardMy(p) : newCard()),
    // 0 is free for the new card, since `freeId` starts at 1.
    key: (p) => p?.id ?? 0,
    name: (p) => p?.t,
  });
  return page(
    'myhub',
    t('menu.myhub'),
    t('myhub.sub'),
    html`${tabs('myhub', tab, ['main', 'guide'])}${
      tab === 'guide' ? guide('myhub') : html`${plSyncBar()}<div class="cards my-cards">${cards}</div>`
    }`,
  );
}

function cardMy(p: MyPlaylist): Markup {
  // The count and the cover come from the same `known` list as on the playlist's own page, so the
  // two agree.
  const ids = known(p);
  return card('mypl', p.id, p.t, t('songs', { n: ids.length }), coverOf(ids));
}

function newCard(): Markup {
  return html`<button class="card" data-newmy><span class="pic">${icon('i-plus')}</span><b class="cut">${t('add.new')}</b></button>`;
}

view('mypl', vMypl);
view('myhub', vMyhub, { personal: true });
