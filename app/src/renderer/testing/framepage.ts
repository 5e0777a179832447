// The frame with a few plain views, for its own tests. They reach it through the global `frame`.
import { html, type Markup } from '../../../common/html.ts';
import { start } from '../frame/boot.ts';
import * as catalog from '../frame/catalog.ts';
import * as dialogs from '../frame/dialogs.ts';
import { chipRow, page, section, setTint, shelf, tabs, toggle } from '../frame/fragments.ts';
import * as nav from '../frame/nav.ts';
import { action, onAttribute, onSnapshot, painter, routed, view } from '../frame/registry.ts';
import { S, SET } from '../frame/state.ts';
import '../account/menu.ts';
import '../play/likes.ts';
import '../intro/taste-menu.ts';

/**
 * Registers small views and handlers with the frame and then starts it, which comes last so that
 * everything is in place by then. The views draw their songs and albums from the state `S`, while
 * the handlers only write down what reached them in `did`. Tests get that list through the global,
 * next to the state and the functions of the catalog, dialogs and navigation.
 */
const did: string[] = [];
/**
 * With `like`, an element carrying `data-like="7"` is noted as `like 7`; an empty or absent value
 * leaves just `like`, as the trailing space is trimmed.
 */
const told = (what: string) => (element: HTMLElement) => void did.push(`${what} ${element.dataset[what] ?? ''}`.trim());

/**
 * Holds the same `did` array that the handlers push to, so it must be emptied in place and never
 * replaced.
 */
const frame = { ...catalog, ...dialogs, ...nav, S, SET, did };
export type Frame = typeof frame;
Object.assign(globalThis, { frame });

view(
  'home',
  () => {
    // Twelve songs at most; the tiles show each of them twice, giving up to 24, and the shelf
    // shows them once.
    const ids = [...S.tr.keys()].slice(0, 12);
    return html`<h1>Home</h1>
    <div class="quick">${ids.concat(ids).map((id) => html`<button class="tile" data-qid="${id}">${S.tr.get(id)!.t}</button>`)}</div>
    ${section('Shelf', shelf(ids.map((id) => html`<div class="card" data-open="album" data-id="${id}" tabindex="0"><b class="cut">${S.tr.get(id)!.t}</b><button class="fab" data-play="album" data-id="${id}">play</button></div>`)))}`;
  },
  { menu: { icon: 'i-home', at: 10 } },
);

view<{ id: number }>('album', ({ id }) => {
  // An id that the catalog lacks leads to the frame's own view for missing things, before anything
  // of the album is read.
  const album = S.alb.get(id);
  if (!album) return nav.missing();
  setTint(album.c ?? '3a6ea5');
  // `data-row` counts from 0 and the number shown from 1: the first track has row 0 and shows 1.
  return html`<div class="head"><h1>${album.t}</h1></div>
    <div class="tracks" data-ctx="album:${id}">${album.tr.map(
      (track, row) =>
        html`<div class="trow" data-id="${track}" data-row="${row}"><span class="n">${row + 1}</span><div class="title"><div class="pic"></div><div><b class="cut">${S.tr.get(track)?.t}</b><a class="by" data-open="artist" data-id="${album.s}">${catalog.makerOf(album)}</a></div></div><span></span><button data-like="${track}">like</button></div>`,
    )}</div>`;
});

view(
  'settings',
  (record) =>
    page(
      'settings',
      'Settings',
      '',
      html`${tabs('myhub', record.tab ?? 'main', ['main', 'guide'])}<div class="group">${toggle('Show local files', 'Music files on this PC appear in My Music.', 'local.show', true)}${toggle('Another one', '', 'x', false)}</div>`,
    ),
  { menu: { icon: 'i-gear', at: 140 } },
);
// A link to a genre opens its chart, for the time that is on screen.
view<{ g: string; pd: string }>('charts', charts, {
  menu: { icon: 'i-chart', at: 20 },
  from: () => ({ g: '', pd: 'daily' }),
});
view<{ g: string; pd: string }>('genre', charts, {
  // The record returned carries the name `charts`, so a link with id `pop` pressed on the daily
  // chart yields `g: 'pop', pd: 'daily'`.
  from: ({ id = '' }) => ({ name: 'charts', g: id, pd: String(nav.current()['pd']) }),
});
view<{ cc?: string }>('artists', ({ cc = '' }) => html`<h1>Artists ${cc}</h1><input id="filter">`, {
  menu: { icon: 'i-user', at: 40 },
  from: ({ acc }) => ({ cc: acc }),
  inPlace: () => true,
});
view('grank', () => html`<h1>Ranking</h1>`, { menu: 'artists' });
// The condition is false at all times, which gives the menu an entry that doesn't qualify.
view('games', () => html``, { menu: { icon: 'i-game', at: 60, when: () => false } });

/**
 * A function declaration, because the registrations above already use it. Chip 20 of 40 is the
 * chosen one, far from both ends of the row.
 */
function charts({ g, pd }: { g: string; pd: string }): Markup {
  const chips = Array.from(
    { length: 40 },
    (_, i) => html`<button class="chip${i === 20 && ' on'}" data-open="genre" data-id="pop">Chip ${i}</button>`,
  );
  return html`<h1>Charts ${g} ${pd}</h1>${chipRow(chips)}`;
}

routed('data-like', told('like'));
routed('data-play', told('play'));
routed('trow', (row) => void did.push(`row ${row.dataset['row']}`));
action('toggle', () => void did.push('toggle'));
onAttribute('data-own', told('own'));
painter('lib', () => {
  document.getElementById('library')!.textContent = 'Library';
});
// Tells the first catalog from later ones, so a test can see which kind of arrival was reported.
onSnapshot(({ first }) => void did.push(`snapshot ${first ? 'first' : 'next'}`));

start();
