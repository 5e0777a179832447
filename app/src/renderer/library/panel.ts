// The library: the listener's own corner at the left of the window, with a tab for each kind of thing in it.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { img, makerOf } from '../frame/catalog.ts';
import { closePop } from '../frame/dialogs.ts';
import { longList } from '../frame/longlist.ts';
import { current, go } from '../frame/nav.ts';
import { put } from '../frame/put.ts';
import { isView, onAttribute, onTrack, paint, painter, routed } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { $, t, uniq } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { idsFor, isContext, playList, togglePlay } from '../play/playback.ts';
import { ART_OV, mosaic, picture } from '../views/cards.ts';
import { edits, known } from './playlists.ts';
import { type LibTab, type MyPlaylist, TABS } from './state.ts';
import { isSyncing, libSync } from './sync.ts';

const HIST_MAX = 200;

/** Each song of the history once, the newest first. */
function histIds(): TrackId[] {
  return uniq(S.hist.map(({ id }) => id))
    .filter((id) => S.tr.has(id))
    .slice(0, HIST_MAX);
}

export function openTab(tab: LibTab): void {
  S.libFilter = tab;
  store.set('libTab', tab);
}

// ---- drawing

let drawn: unknown[] = [];
let later: ReturnType<typeof setTimeout>;

/** Everything that the panel shows. What comes with a new catalog stands at the end. */
function shown(): unknown[] {
  const { libFilter: tab, likes, tr, hist } = S;
  return [tab, likes, likes.size, tab === 'hist' && hist[0], edits, isSyncing(), tr, tr.size];
}

/** Draws the panel. Where nothing in it has changed only the marks do, so that no view waits for thousands of likes. */
function renderLib(): void {
  if (!S.snap) {
    // The panel takes its place before there are songs.
    put($('library'), html`${head()}${tabChips()}<div class="lib-list"></div>`);
    return;
  }
  const now = shown();
  const news = now.findIndex((value, i) => value !== drawn[i]);
  clearTimeout(later);
  if (news >= 0 && (news < now.indexOf(S.tr) || !drawn.length)) {
    draw();
    return;
  }
  mark();
  // The view in the centre shows the new catalog first.
  if (news >= 0) later = setTimeout(draw);
}

function draw(): void {
  const isNew = drawn[0] !== S.libFilter;
  const scrolledTo = isNew ? 0 : document.querySelector('.lib-list')!.scrollTop;
  drawn = shown();
  put($('library'), html`${head()}${tabChips()}<div class="lib-list">${LISTS[S.libFilter]()}</div>`);
  if (isNew) $('library').querySelector('.chip.on')?.scrollIntoView({ block: 'nearest', inline: 'center' });
  if (scrolledTo) document.querySelector('.lib-list')!.scrollTop = scrolledTo;
  paint('playing');
}

function head(): Markup {
  const plus = html`<button class="ibtn" data-newmy title="${t('add.new')}" aria-label="${t('add.new')}">${icon('i-plus')}</button>`;
  return html`<div class="lib-head">${icon('i-lib')}<button data-open="myhub" title="${t('menu.myhub')}">${t('lib.title')}</button>${plus}</div>`;
}

function tabChips(): Markup {
  const tabs = TABS.filter((tab) => tab !== 'pc' || isView('mymusic'));
  return html`<div class="chips" role="group">${tabs.map((tab) => {
    const on = tab === S.libFilter;
    return html`<button class="chip${on && ' on'}" data-filter="${tab}" aria-pressed="${String(on)}">${t(`lib.t_${tab}`)}</button>`;
  })}</div>`;
}

const LISTS: Record<LibTab, () => Insertable> = {
  liked: () => {
    const ids = idsFor('liked', 0);
    const sub = t('lib.liked_sub', { n: S.likes.size });
    return [opener('liked', 0, sign('i-heart-f'), t('lib.liked_all'), sub), songs(ids, 'lib.empty_liked')];
  },
  hist: () => songs(histIds(), 'lib.empty_hist'),
  pc: () => [opener('mymusic', 0, sign('i-note'), t('menu.local')), html`<p class="lib-note">${t('lib.pc_note')}</p>`],
  playlist: () => [
    libSync(),
    html`<div>${longList(S.my, { draw: playlistItem, key: ({ id }) => id, name: ({ t }) => t })}</div>`,
  ],
};

function songs(ids: readonly TrackId[], empty: string): Markup {
  if (!ids.length) return html`<p class="empty">${t(empty)}</p>`;
  const list = ids.map((id) => S.tr.get(id)!);
  return html`<div>${longList(list, {
    draw: (song) =>
      item(
        html`data-lplay="${song.id}"`,
        html`<span class="pic">${picture(img(song.i)) || icon('i-note')}${ART_OV}</span>`,
        song.t ?? '',
        song.loc ? song.a : makerOf(song),
      ),
    key: ({ id }) => id,
    name: (song) => song.t,
  })}</div>`;
}

function playlistItem(p: MyPlaylist): Markup {
  const ids = known(p);
  const sub = `${t('songs', { n: ids.length })} · ${t(p.pub ? 'lib.pub' : 'lib.priv')}`;
  return opener('mypl', p.id, coverOf(ids), p.t, sub);
}

/** The picture of a playlist, made of the songs that it begins with. */
export function coverOf(ids: readonly TrackId[]): Markup {
  const art = mosaic({ tr: ids });
  return art.text ? art : sign('i-note');
}

const sign = (name: IconName) => html`<span class="pic">${icon(name)}</span>`;

function item(does: Markup, art: Markup, title: string, sub: Insertable = '', cls = ''): Markup {
  return html`<button class="item ${cls}" ${does}>${art}<span class="cut"><b class="cut" dir="auto">${title}</b><span class="sub cut">${sub}</span></span></button>`;
}

/** An item that opens a view. It is marked while that view is open, and a playlist also while it plays. */
function opener(name: string, id: number, art: Markup, title: string, sub?: string): Markup {
  return item(html`data-open="${name}" data-id="${id}"`, art, title, sub, marksOf(name, id));
}

function marksOf(name: string, id: number): string {
  const record = current();
  const open = record.name === name && (name !== 'mypl' || record['id'] === id);
  const plays = name === 'mypl' && isContext(name, String(id));
  return `${open ? 'cur' : ''} ${plays ? 'playing' : ''}`;
}

function mark(): void {
  for (const entry of $('library').querySelectorAll<HTMLElement>('.item[data-open]')) {
    entry.className = `item ${marksOf(entry.dataset['open']!, Number(entry.dataset['id']))}`;
  }
}

painter('lib', renderLib);
onTrack(mark);

// ---- clicks

routed('data-filter', ({ dataset }) => {
  openTab(dataset['filter'] as LibTab);
  if (S.libFilter === 'pc' && current().name !== 'mymusic') go({ name: 'mymusic' });
  else renderLib();
});

onAttribute('data-lplay', ({ dataset }) => {
  closePop();
  if (dataset['lplay'] === String(S.cur)) {
    togglePlay();
    return;
  }
  const liked = S.libFilter === 'liked';
  const ids = liked ? idsFor('liked', 0) : histIds();
  playList(ids, ids.map(String).indexOf(dataset['lplay']!), { kind: liked ? 'liked' : 'recent', id: 0 });
});
