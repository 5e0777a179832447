// The screens of one album, one member's playlist, one member, and one song that stands alone; with the header and the
// main buttons that other lists use too.
import { html, type Insertable, type Markup, trusted } from '../../../common/html.ts';
import type { Member } from '../../../common/snapshot.ts';
import { gl, img, makerOf } from '../frame/catalog.ts';
import { section, setTint } from '../frame/fragments.ts';
import { missing } from '../frame/nav.ts';
import { afterRender, isRouted, registered, view } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { fmt, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { seenClear } from '../intro/seen.ts';
import { loadLyricsInto } from '../play/lyrics.ts';
import { prmFillAll, prmSlot } from '../play/prompts.ts';
import {
  albArt,
  av256,
  coverArt,
  coverHtml,
  direction,
  mosaic,
  nameAvatar,
  picture,
  playlistCards,
  trackRows,
} from './cards.ts';
import { description } from './descriptions.ts';

/** Longer titles are set smaller; a letter of Hangul, kana or Han counts as two. */
const LONG_TITLE = 18;
const WIDE = /[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Han}]/u;

type Head = {
  kind?: string;
  title?: string;
  /** Address of the picture, or something else to put into its place. */
  cover?: string;
  coverRaw?: Markup;
  round?: boolean;
  meta?: Insertable;
  desc?: string | undefined;
  note?: Insertable;
  acts?: Insertable;
  tail?: Insertable;
  titleAttr?: Markup;
};

/** The header of a list: its picture, and beside it what it is and what can be done with it. */
export function headBlock(o: Head): Markup {
  const round = o.round ? 'round' : '';
  const art = o.coverRaw?.text ? o.coverRaw : coverArt(o.cover ?? '', o.round ? 'i-user' : 'i-note');
  return html`<header class="head">${coverHtml(art, round)}<div class="head-text">
    ${o.kind && html`<div class="kind">${o.kind}</div>`}<h1 class="${isLong(o.title ?? '') && 'long'}" ${direction(o.title)} ${o.titleAttr}>${o.title}</h1>
    ${o.meta && html`<div class="meta">${o.meta}</div>`}${o.desc && description(o.desc)}${o.note}${
      o.acts && html`<div class="acts">${o.acts}</div>`
    }${o.tail}</div></header>`;
}

function isLong(title: string): boolean {
  let letters = 0;
  for (const letter of title) if ((letters += WIDE.test(letter) ? 2 : 1) > LONG_TITLE) return true;
  return false;
}

type Acts = {
  /** Stands after the shuffle button. */
  rename?: Insertable;
  noAdd?: boolean;
  /** What the two play buttons carry in place of a list's kind and id. */
  playAttr?: { play: string; shuffle: string };
};

/** The main buttons of a list: play, shuffle, add all of it to a playlist. */
export function mainActs(kind: string, id: TrackId, opts: Acts = {}): Markup {
  const { rename, noAdd, playAttr } = opts;
  return html`${playPair(kind, id, t('play'), playAttr)}${rename}${
    !noAdd &&
    isRouted('data-addall') &&
    html`<button class="ibtn lg" data-addall="${kind}" data-id="${id}" title="${t('add.title')}" aria-label="${t('add.title')}">${icon('i-plus')}</button>`
  }`;
}

/** The big play button and the pill that shuffles. */
export function playPair(kind: string, id: TrackId, label: string, own?: Acts['playAttr']): Markup {
  const play = own ? trusted(own.play) : html`data-play="${kind}" data-id="${id}" data-toggle`;
  const shuffle = own ? trusted(own.shuffle) : html`data-shuffle="${kind}" data-id="${id}"`;
  return html`<button class="play big" ${play} title="${label}" aria-label="${label}">${icon('i-play')}</button><button class="btn" ${shuffle}>${icon('i-shuffle')}${t('shuffle')}</button>`;
}

/** Minutes of a list, at least one. */
export function totalMin(ids: readonly TrackId[]): number {
  const seconds = ids.reduce<number>((sum, id) => sum + (S.tr.get(id)?.d || 0), 0);
  return Math.max(1, Math.round(seconds / 60));
}

function counts(ids: readonly TrackId[] = []): string {
  return `${t('songs', { n: ids.length })}, ${t('min', { n: totalMin(ids) })}`;
}

/** Who made a playlist. Some languages put the small word before the name, others after it. */
function ownerLine(m: Member): Markup {
  const mark = '\u0001';
  const [before = '', after = ''] = t('pl.by', { name: mark }).includes(mark)
    ? t('pl.by', { name: mark }).split(mark)
    : [];
  const small = (text: string) => text.trim() && html`<small>${text.trim()}</small>`;
  return html`<a class="maker" role="link" tabindex="0" data-open="owner" data-id="${m.id}" title="${m.h ? `@${m.h}` : m.n}">${nameAvatar(m.n, av256(m.a))}${small(before)}<b class="cut">${m.n}</b>${small(after)}</a>`;
}

/** The artist of an album or song, as a way to their page. */
function artistLine(site: number | undefined): Markup | '' {
  const artist = S.site.get(site!);
  if (!artist) return '';
  return html`<a class="maker" role="link" tabindex="0" data-open="artist" data-id="${artist.id}"><span class="pic round">${
    picture(img(artist.i)) || icon('i-user')
  }</span><b class="cut">${artist.n}</b></a>`;
}

// ---- the screens

type WithId = { id: number };

function vAlbum({ id }: WithId): Markup {
  const album = S.alb.get(id);
  if (!album) return missing();
  setTint(album.c || S.site.get(album.s)?.c);
  const artist = artistLine(album.s);
  return html`${headBlock({
    kind: t('kind.album'),
    title: album.t,
    cover: albArt(album),
    desc: album.d,
    acts: mainActs('album', id),
    meta: html`${artist}<span>${artist && '· '}${counts(album.tr)}</span>`,
  })}${trackRows(album.tr ?? [], { ctx: `album:${id}`, noAlbum: true })}`;
}

function vPlaylist({ id }: WithId): Markup {
  const playlist = S.pl.get(id);
  if (!playlist) return missing();
  const ids = playlist.tr ?? [];
  setTint(S.tr.get(ids[0]!)?.c);
  const owner = S.mem.get(Number(playlist.o));
  return html`${headBlock({
    kind: t('kind.playlist'),
    title: playlist.t,
    coverRaw: mosaic(playlist),
    acts: mainActs('playlist', id),
    meta: owner ? html`${ownerLine(owner)}<span>· ${counts(ids)}</span>` : html`<span>Tavrin · ${counts(ids)}</span>`,
  })}${trackRows(ids, { ctx: `playlist:${id}` })}`;
}

function vOwner({ id }: WithId): Markup {
  const member = S.mem.get(id);
  if (!member) return missing();
  const own = registered.views.get('site');
  if (own && S.me?.handle && S.me.handle === member.h) return own.draw({ name: 'site' });
  const playlists = [...S.pl.values()].filter((playlist) => Number(playlist.o) === id);
  playlists.sort((a, b) => (b.f || 0) - (a.f || 0));
  return html`${headBlock({
    kind: t('owner.kind'),
    title: member.n,
    round: true,
    coverRaw: nameAvatar(member.n, av256(member.a)),
    meta: html`<span>${member.h && `@${member.h} · `}${t('owner.counts', { n: playlists.length })}</span>`,
    tail:
      member.u &&
      html`<div class="acts"><button class="btn sm" data-ext="${member.u}">${icon('i-out')}${t('owner.open')}</button></div>`,
  })}${section(
    t('owner.pl_h'),
    playlists.length
      ? playlistCards(playlists)
      : html`<div class="empty">${icon('i-list')}<p>${t('owner.none')}</p></div>`,
  )}`;
}

/** A song is shown in its album, else in a playlist that has it; only a song without either has a page of its own. */
function vTrack({ id }: WithId): Markup {
  const song = S.tr.get(id);
  if (!song) return missing();
  const album = S.albOf.get(id);
  if (album !== undefined) return vAlbum({ id: album });
  const playlist = S.plOf.get(id)?.[0];
  if (playlist !== undefined) return vPlaylist({ id: playlist });

  setTint(song.c);
  const artist = artistLine(song.s);
  const facts = [(song.g ?? []).map(gl).join(' · '), fmt(song.d)].filter(Boolean).join(' · ');
  return html`${headBlock({
    kind: t('track.single'),
    title: song.t,
    cover: img(song.il || song.i),
    acts: mainActs('track', id),
    meta: html`${artist || html`<b class="cut">${makerOf(song)}</b>`}<span>· ${facts}</span>`,
  })}<section class="words"><h2>${t('track.lyrics')}</h2><div id="${wordsId(id)}" class="words-text">${
    song.ly ? html`<div class="spin"></div>` : t('track.no_lyrics')
  }</div>${prmSlot(song)}</section>`;
}

/** The place of a song's lyrics on its own page. */
const wordsId = (id: TrackId) => `ly-${id}`;

view('album', vAlbum);
view('playlist', vPlaylist);
view('owner', vOwner);
view('track', vTrack, { from: ({ id }) => ({ id: Number(id), hl: Number(id) }) });

// What was opened counts as known, under the song and under the album that stands in for it.
afterRender(({ record }) => {
  const id = record['id'] as number;
  if (record.name === 'album') seenClear(id);
  if (record.name !== 'track') return;
  seenClear(`T${id}`);
  if (S.albOf.has(id)) seenClear(S.albOf.get(id)!);
  const song = S.tr.get(id);
  if (!song || !document.getElementById(wordsId(id))) return;
  void loadLyricsInto(song, wordsId(id));
  prmFillAll();
});
