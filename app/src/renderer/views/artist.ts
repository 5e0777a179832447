// An artist's pages in the player, laid out like the artist's own site: songs and albums, and the tabs for all albums,
// the guestbook and the links. Everything shown comes from the catalog.
import { html, type Markup } from '../../../common/html.ts';
import type { Album, Site, Track } from '../../../common/snapshot.ts';
import type { ArtistChannel } from '../../account/bridge.ts';
import { myArtists } from '../account/member.ts';
import { img } from '../frame/catalog.ts';
import { section, setTint, shelf } from '../frame/fragments.ts';
import { longList } from '../frame/longlist.ts';
import { go, missing } from '../frame/nav.ts';
import { isView, onAttribute, view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';
import { countryName, flag, t } from '../frame/text.ts';
import { type IconName, icon, networkIcon } from '../icons.ts';
import { pop } from '../intro/index.ts';
import { siteOfChannel } from '../side/panel.ts';
import { cardAlbum, trackRows } from './cards.ts';
import { headBlock, mainActs } from './lists.ts';
import { isWeb, networkName, SNS_NAME, snsHas, snsUrl } from './networks.ts';

const POPULAR = 10;

/** The tabs of an artist, by the end of their view's name. */
const TABS: [tab: string, icon: IconName][] = [
  ['Albums', 'i-disc'],
  ['Gb', 'i-chat'],
  ['Links', 'i-link'],
];

type WithId = { id: number };

export function vArtist({ id }: WithId): Markup {
  const site = S.site.get(id);
  if (!site) return missing();
  setTint(site.c);
  const songs = S.bySite.get(id) ?? [];
  const albums = S.albBySite.get(id) ?? [];
  const all = html`<button class="btn sm" data-open="artistAlbums" data-id="${id}">${t('artist.show_all')}</button>`;
  return html`${headBlock({
    kind: t('kind.artist'),
    title: site.n,
    round: true,
    cover: img(site.i),
    desc: site.d,
    acts: mainActs('artist', id),
    meta: html`${
      site.cc && html`<span class="country">${flag(site.cc)}${countryName(site.cc.toUpperCase())}</span>`
    }<span>${site.cc && '· '}${t('songs', { n: songs.length })}</span>`,
    tail: snsAll(site),
  })}${artistBar(site, '')}${
    songs.length > 0 &&
    section(
      t('artist.popular'),
      trackRows(
        byPopularity(songs)
          .slice(0, POPULAR)
          .map((song) => song.id),
        { ctx: `artist:${id}` },
      ),
    )
  }${section(t('artist.albums'), shelf(albums.map((album) => cardAlbum(album, albYear(album)))), all)}`;
}

/** The most popular first; of equally popular songs the newer one. */
function byPopularity(songs: readonly Track[]): Track[] {
  return [...songs].sort((a, b) => pop(b) - pop(a) || (b.f || 0) - (a.f || 0));
}

function vArtistAlbums({ id }: WithId): Markup {
  const site = S.site.get(id);
  if (!site) return missing();
  setTint(site.c);
  const albums = S.albBySite.get(id) ?? [];
  const cards = longList(albums, {
    draw: (album) => cardAlbum(album, `${albYear(album)} · ${t('songs', { n: album.tr?.length ?? 0 })}`),
    key: (album) => album.id,
    name: (album) => album.t,
  });
  return html`${artCrumb(site, 'albums')}${artistBar(site, 'Albums')}${
    albums.length ? html`<div class="cards">${cards}</div>` : nothing('i-disc', t('artist.no_albums'))
  }`;
}

function vArtistLinks({ id }: WithId): Markup {
  const site = S.site.get(id);
  if (!site) return missing();
  setTint(site.c);
  const rows = snsHas(site).map((key) => linkRow(networkIcon(key), networkName(key), snsUrl(site, key)));
  if (isWeb(site.u)) rows.unshift(linkRow(icon('i-site'), t('artist.link_site'), site.u));
  return html`${artCrumb(site, 'links')}${artistBar(site, 'Links')}${
    rows.length ? html`<div class="links">${rows}</div>` : nothing('i-link', t('artist.no_links'))
  }`;
}

function linkRow(image: Markup, name: string, address: string): Markup {
  return html`<button class="link-row" data-ext="${address}">${image}<span class="cut"><b class="cut">${name}</b><span class="sub cut">${shortAddress(address)}</span></span>${icon('i-out')}</button>`;
}

/** The address without what every address has. */
function shortAddress(address: string): string {
  if (!URL.canParse(address)) return address;
  const { host, pathname, hash } = new URL(address);
  return host + (pathname === '/' ? '' : pathname) + hash;
}

function nothing(image: IconName, text: string): Markup {
  return html`<div class="empty">${icon(image)}<p>${text}</p></div>`;
}

/** The way to the artist's own site, and the tabs. `cur` is the end of the current tab's view name. */
export function artistBar(s: Site, cur: string): Markup {
  return html`<div class="artist-bar"><button class="btn sm" data-ext="${s.u}">${icon('i-out')}${t('artist.visit')}</button>${TABS.filter(
    ([tab]) => isView(`artist${tab}`),
  ).map(
    ([tab, image]) =>
      html`<button class="btn sm${tab === cur && ' cur'}" data-open="artist${tab}" data-id="${s.id}" ${
        tab === cur && html`aria-current="page"`
      }>${icon(image)}${t(`artist.tab.${tab.toLowerCase()}`)}</button>`,
  )}</div>`;
}

/** The title of a tab: the artist's name leads back to the artist. */
export function artCrumb(s: Site, k: string): Markup {
  const tab = t(`artist.tab.${k}`);
  return html`<h1 class="crumb" title="${s.n} › ${tab}"><a class="cut" role="link" tabindex="0" data-open="artist" data-id="${s.id}">${s.n}</a><span>›</span><b>${tab}</b></h1>`;
}

/** The year in which an album came out, and what it is. */
function albYear(a: Album): string {
  return `${a.f ? `${new Date(a.f * 1000).getFullYear()} · ` : ''}${t('kind.album')}`;
}

/** All networks: first those with an account, then the others, which only the artist can do something about. */
function snsAll(s: Site): Markup {
  const linked = snsHas(s);
  const others = Object.keys(SNS_NAME).filter((key) => !linked.includes(key));
  const mine = isView('studio') ? mineOf(s) : undefined;
  const hint = t(mine ? 'sns.none_mine' : 'sns.none');
  const add = mine ? html`data-snsmine="${mine.id}"` : html`aria-disabled="true" tabindex="-1"`;
  return html`<div class="sns all">${linked.map((key) => {
    const name = networkName(key);
    return html`<button class="ibtn" data-ext="${snsUrl(s, key)}" title="${name}" aria-label="${name}">${networkIcon(key)}</button>`;
  })}${others.map((key) => {
    const name = networkName(key);
    return html`<button class="ibtn off" ${add} title="${name} · ${hint}" aria-label="${name} — ${hint}">${networkIcon(key)}</button>`;
  })}</div>`;
}

/** The signed-in member's channel that this artist is. */
function mineOf(s: Site): ArtistChannel | undefined {
  return myArtists().find((channel) => siteOfChannel(channel) === s);
}

onAttribute('data-snsmine', (button) =>
  go({ name: 'studio', ch: Number(button.dataset['snsmine']), tab: 'site', sec: 'basic' }),
);

view('artist', vArtist, { personal: true });
view('artistAlbums', vArtistAlbums);
view('artistLinks', vArtistLinks);
