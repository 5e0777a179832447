// What every screen with music is made of: cards for albums, playlists, artists and songs, their pictures, and the table
// of songs. All of it turns records of the catalog into markup. Clicks are named by the frame's attributes.
//
// Playing marks the current song's row with `playing` and `is-paused`. In a table without pictures it may fill the
// row's `.no`, which holds the number; `data-rk` has the number of a ranked row.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { Album, Movement, Playlist, Site } from '../../../common/snapshot.ts';
import { gl, img, isCat, makerOf, ml } from '../frame/catalog.ts';
import { say } from '../frame/labels.ts';
import { longList } from '../frame/longlist.ts';
import { isRouted, onEvent } from '../frame/registry.ts';
import { S, type Song, type TrackId } from '../frame/state.ts';
import { flag, fmt, num, t } from '../frame/text.ts';
import { type IconName, icon, networkIcon } from '../icons.ts';
import { networkName, snsUrl } from './networks.ts';

/** One line of a chart: a song, its rank, and how it moved. */
export type RankEntry = { id: TrackId; r: number; m?: Movement };

export type RowOptions = {
  /** What plays from here: `album:12`, `chart:0`, `search` … */
  ctx?: string;
  noNum?: boolean;
  /** The rows can be dragged into another order. */
  order?: boolean;
  /** Only songs and buttons: no header, album or moods. */
  compact?: boolean;
  noAlbum?: boolean;
  noArt?: boolean;
  /** The ranks beside `ids`, position by position. */
  ranks?: readonly RankEntry[];
  /** A column of moods. Its header shows `label`, and its button carries the keys that it offers. */
  mood?: { cur: string; label: string; list: readonly string[] };
  /** The computer playlist from which the rows can be removed. */
  my?: number;
};

/** Marks songs that are files of this computer. */
export const PC_BADGE = html`<span class="pc" role="img" aria-label="PC">PC</span>`;

/** Lies over a song's picture and shows what a click does, and the bars while the song plays. */
export const ART_OV = html`<span class="ov"><i class="p"></i><i class="a"></i><span class="eq"><i></i><i></i><i></i></span></span>`;

export const ORD_HANDLE = html`<span class="grip">${icon('i-grip')}</span>`;

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufefc]/;

/** Lets a name that is written from right to left begin there. All others do without, which is much quicker. */
export function direction(name: string | undefined): Markup | '' {
  return name && RIGHT_TO_LEFT.test(name) ? html`dir="auto"` : '';
}

// ---- pictures

/** The box of a cover: its picture, and what lies on it. */
export function coverHtml(art: Markup, cls = '', over: Insertable = ''): Markup {
  return html`<div class="cover ${cls}">${art}${over}</div>`;
}

/** The picture at an address, or a symbol where there is none. */
export function coverArt(u: string, none: IconName = 'i-note'): Markup {
  return html`<span class="pic">${picture(u) || icon(none)}</span>`;
}

/** The picture of an album: its own, else that of its first song. */
export function albArt(a: Album): string {
  const first = S.tr.get(a.tr?.[0] as number);
  return img(a.i || first?.il || first?.i);
}

/** The large file of a member's photo. */
export function av256(u: string | undefined): string {
  return (u ?? '').replace(/-64(\.webp)(?=$|\?)/, '$1');
}

/** The picture of a list: four small ones, or one where there aren't four or all are the same, or none. */
export function mosaic(p: { tr: readonly TrackId[]; i?: readonly string[] }): Markup {
  const own = Array.isArray(p.i) && p.i.length > 0 ? p.i : (p.tr ?? []).slice(0, 4).map((id) => S.tr.get(id)?.i);
  const pictures = own.filter(Boolean).slice(0, 4);
  if (pictures.length === 0) return html``;
  if (pictures.length < 4 || new Set(pictures).size === 1)
    return html`<span class="pic">${picture(img(pictures[0]))}</span>`;
  return html`<span class="pic mosaic">${pictures.map((u) => picture(img(u)))}</span>`;
}

/** A member's photo, else the first letter of the name on a colour that belongs to the name. */
export function nameAvatar(name: string | undefined, photo: string | undefined): Markup {
  const letters = [...(name ?? '').trim()];
  const hue = letters.reduce((h, letter) => (h * 31 + letter.codePointAt(0)!) % 360, 0);
  return html`<span class="pic round face" data-hue="${hue}">${photo ? picture(img(photo)) : (letters[0] ?? '?')}</span>`;
}

export function picture(u: string): Markup | '' {
  return u && html`<img src="${u}" alt="" loading="lazy" decoding="async">`;
}

// ---- cards

export function cardAlbum(a: Album, sub?: string): Markup {
  return card('album', a.id, a.t, sub ?? makerOf(a), coverArt(albArt(a)));
}

/** Cards of playlists in as many columns as there is room for. */
export function playlistCards(playlists: readonly Playlist[]): Markup {
  return html`<div class="cards">${longList(playlists, { draw: cardPlaylist, key: ({ id }) => id, name: ({ t }) => t })}</div>`;
}

export function cardPlaylist(p: Playlist): Markup {
  const art = mosaic(p);
  const sub = html`<span>${t('kind.playlist')} · </span><span>${t('songs', { n: p.tr?.length ?? 0 })}</span>`;
  return card('playlist', p.id, p.t, sub, art.text ? art : coverArt(''));
}

export function cardArtist(s: Site, sub?: string): Markup {
  const badge = s.cc && html`<span class="flag-badge">${flag(s.cc)}</span>`;
  return card('artist', s.id, s.n, sub || t('kind.artist'), coverArt(img(s.i), 'i-user'), 'round', badge);
}

export function cardTrack(x: Song): Markup {
  return card('track', x.id, x.t, makerOf(x), coverArt(img(x.i)));
}

export function card(
  kind: string,
  id: TrackId,
  title: string,
  sub: string | Markup,
  art: Markup,
  cls = '',
  badge: Insertable = '',
): Markup {
  return html`<div class="card" data-open="${kind}" data-id="${id}">${coverHtml(art, cls, html`${badge}${fab(kind, id, title)}`)}<b class="cut" data-open="${kind}" data-id="${id}" role="link" tabindex="0" ${direction(title)}>${title}</b><span class="sub cut">${sub}</span></div>`;
}

/** The round play button on a cover. */
export function fab(kind: string, id: TrackId, title: string): Markup {
  return html`<button class="fab" data-play="${kind}" data-id="${id}" data-toggle aria-label="${t('play')}: ${title}">${icon('i-play')}</button>`;
}

// ---- the table of songs

/** The table of the songs that the page knows among `ids`. */
export function trackRows(ids: readonly TrackId[], opt: RowOptions = {}): Markup {
  const songs = ids.flatMap((id, i) => {
    const song = S.tr.get(id);
    return song ? { song, rank: opt.ranks?.[i] } : [];
  });
  const table: Table = { ...opt, number: !opt.noNum && !opt.order, moods: !!opt.mood && !opt.compact };
  const cls = [
    'tracks',
    table.moods && 'has-mood',
    opt.compact && 'compact',
    songs.length >= 1000 && 'many',
    opt.ranks && 'ranked',
    opt.noAlbum && !opt.compact && 'noalb',
    !table.number && 'nonum',
    opt.order && 'ordering',
    opt.my === undefined && !isRouted('data-add') && 'noadd',
  ];
  return html`<div class="${cls.filter(Boolean).join(' ')}" data-ctx="${opt.ctx}" role="grid">${
    !opt.compact && headRow(table)
  }${longList(songs, {
    draw: ({ song, rank }, i) => row(song, i, rank, table),
    key: ({ song }) => song.id,
    name: ({ song }) => `${song.t ?? ''} ${makerOf(song)}`,
  })}</div>`;
}

/** The options with what follows from them: which columns there are. */
type Table = RowOptions & { number: boolean; moods: boolean };

function headRow({ order, number, moods, mood, noArt, noAlbum }: Table): Markup {
  const head = (cls: string, text: string) => html`<span class="${cls}" role="columnheader">${text}</span>`;
  return html`<div class="trow head-row${noArt && ' noart'}" role="row">${order && head('n', '')}${number && head('n', '#')}${head(
    'title',
    t('col.title'),
  )}${
    moods &&
    html`<span class="mood" role="columnheader"><button class="mood-pick${mood!.cur && ' on'}" data-cxmood="${mood!.list.join()}" aria-haspopup="true"><span class="cut">${mood!.label}</span>${icon('i-chev')}</button></span>`
  }${!noAlbum && head('alb', t('col.album'))}${head('btns', '')}${head('t', t('col.time'))}</div>`;
}

function row(x: Song, i: number, rank: RankEntry | undefined, table: Table): Markup {
  const cls = `trow${table.noArt ? ' noart' : ''}${x.loc ? ' is-pc' : ''}`;
  return html`<div class="${cls}" role="row" tabindex="-1" data-id="${x.id}" data-row="${i}" ${rank && html`data-rk="${rank.r}"`} ${
    table.order && html`draggable="true" data-oid="${x.id}"`
  }>${table.order && html`<span class="n" role="gridcell">${ORD_HANDLE}</span>`}${table.number && numberCell(i, rank)}${titleCell(
    x,
    table,
  )}${
    table.moods &&
    html`<span class="mood" role="gridcell">${(x.m ?? []).slice(0, 2).map((key) => html`<span class="cut">${ml(key)}</span>`)}</span>`
  }${!table.compact && !table.noAlbum && albumCell(x)}${buttonsCell(x, table.my)}<span class="t num" role="gridcell">${fmt(x.d)}</span></div>`;
}

function numberCell(i: number, rank: RankEntry | undefined): Markup {
  return html`<span class="n num" role="gridcell"><span class="no">${rank ? num(rank.r) : i + 1}</span>${rank && mvTag(rank.m)}</span>`;
}

function titleCell(x: Song, { noArt }: Table): Markup {
  const art =
    !noArt && html`<span class="pic">${picture(img(x.i)) || icon('i-note')}${x.loc && PC_BADGE}${ART_OV}</span>`;
  return html`<span class="title" role="gridcell">${art}<span><b class="cut" ${direction(x.t)}>${x.t}</b><span class="by">${maker(x)}</span></span></span>`;
}

function maker(x: Song): Markup {
  if (x.loc) return html`<span class="cut">${x.a}</span>`;
  if (x.ch !== undefined) return link('chan', x.ch, x.a ?? '');
  const site = S.site.get(x.s!);
  return html`${link('artist', x.s, makerOf(x))}${site && snsMini(site)}`;
}

function albumCell(x: Song): Markup {
  const album = S.alb.get(S.albOf.get(x.id)!);
  const inner = album ? link('album', album.id, album.t) : (x.g ?? []).slice(0, 2).map(gl).join(' · ');
  return html`<span class="alb cut" role="gridcell">${inner}</span>`;
}

function buttonsCell(x: Song, my: number | undefined): Markup {
  const button = (attributes: Markup, label: string, name: IconName, cls = '') =>
    html`<button class="ibtn${cls}" ${attributes} title="${label}" aria-label="${label}" tabindex="-1">${icon(name)}</button>`;
  const liked = isCat(x.id) && S.likes.has(x.id);
  return html`<span class="btns" role="gridcell">${x.ly && button(html`data-cc="${x.id}"`, t('track.lyrics'), 'i-cc')}${
    isCat(x.id) &&
    button(
      html`data-like="${x.id}" aria-pressed="${String(liked)}"`,
      say('like'),
      liked ? 'i-heart-f' : 'i-heart',
      liked ? ' on liked' : '',
    )
  }${
    x.ch === undefined &&
    (my === undefined
      ? isRouted('data-add') && button(html`data-add="${x.id}"`, t('add.title'), 'i-plus')
      : button(html`data-rm="${x.id}" data-my="${my}"`, t('my.remove'), 'i-minus'))
  }</span>`;
}

/** A name inside a row that opens its own view. */
function link(kind: string, id: number | undefined, text: string): Markup {
  return html`<a class="cut" role="link" tabindex="-1" data-open="${kind}" data-id="${id}">${text}</a>`;
}

/** How a song moved since the chart before. */
export function mvTag(m: Movement | undefined): Markup {
  const tag = (cls: string, text: string) => html`<span class="mv ${cls}">${text}</span>`;
  if (m === 'n') return tag('new', 'NEW');
  if (m === 'r') return tag('re', 'RE');
  if (typeof m !== 'number') return html``;
  if (m === 0) return tag('same', '–');
  return m > 0 ? tag('up', `▲${num(m)}`) : tag('down', `▼${num(-m)}`);
}

/** One social network of a row's artist, YouTube before all others. */
export function snsMini(s: Site): Markup {
  if (!s.sns?.length) return html``;
  const key = s.sns.includes('youtube') ? 'youtube' : s.sns[0]!;
  const name = networkName(key);
  return html`<button class="sns-mini is-${key}" data-ext="${snsUrl(s, key)}" title="${name}" aria-label="${name}" tabindex="-1">${networkIcon(key)}</button>`;
}

// The Tab key stops at a table once, then at what stands in the row that has the focus.
onEvent('focusin', '.tracks .trow[data-id]', (focused) => {
  const table = focused.closest('.tracks')!;
  const inside = (of: Element) => of.querySelectorAll<HTMLElement>('button, a');
  for (const other of table.querySelectorAll('.trow.at')) {
    other.classList.remove('at');
    for (const control of inside(other)) control.tabIndex = -1;
  }
  focused.classList.add('at');
  for (const control of inside(focused)) control.tabIndex = 0;
});

// What is cut to its line shows whole under the pointer.
onEvent('mouseover', '.card .cut, .trow .cut, .item .cut', (line) => {
  if (line.scrollWidth > line.clientWidth) line.title = line.textContent ?? '';
});
