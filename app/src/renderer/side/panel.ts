// The right panel: the artist of the song that plays, or its lyrics, or what comes next. Before anything plays it shows
// the member's own artist channel.
import { html, type Markup } from '../../../common/html.ts';
import type { Album, Site } from '../../../common/snapshot.ts';
import type { ArtistChannel } from '../../account/bridge.ts';
import { myArtists } from '../account/member.ts';
import { gl, img, isCat, makerOf } from '../frame/catalog.ts';
import { say } from '../frame/labels.ts';
import { put } from '../frame/put.ts';
import { action, isView, paint, painter } from '../frame/registry.ts';
import { S, SET, type Song, type TrackId } from '../frame/state.ts';
import { $, countryName, flag, fmt, t } from '../frame/text.ts';
import { icon, networkIcon } from '../icons.ts';
import { marks } from '../play/bar.ts';
import { LIVE, loadLiveLyrics } from '../play/lyrics.ts';
import { prmFillAll, prmSlot } from '../play/prompts.ts';
import { ART_OV, albArt, direction } from '../views/cards.ts';
import { networkName, snsUrl } from '../views/networks.ts';

/**
 * Limits the rows that are drawn; the queue itself may be far longer.
 */
const QUEUED = 40;
const LATEST = 5;
/**
 * Counts the card of a single too: with one in front, five albums follow.
 */
const ALBUMS = 6;
const SOCIALS = 10;
const TAGS = 2;

/** Hosts that lend their name to a site. An artist with one of them has no domain of their own yet. */
const PLATFORM_HOST = /\.(workers\.dev|pages\.dev|nimbrel\.com)$/i;
const DOMAINS = 'https://domains.cloudflare.com/';
const KLARVIK = 'https://klarvik.com/';

/**
 * `cls` becomes the whole class of the panel, and its absence means none. `title` is what
 * assistive technology reads as the panel's name.
 */
type Content = { cls?: string; title: string; body: Markup };

/**
 * Settles who the panel is about, lets contentOf choose the content, and draws it. The member's
 * channel is looked up only when no song is current, so it never stands in for an artist who can't
 * be found.
 */
function renderSide(): void {
  const panel = $('side');
  const song = S.cur === null ? undefined : S.tr.get(S.cur);
  const channel = song ? undefined : idleChannel();
  // A song without a site, such as a file of this computer, simply finds nothing here; the channel
  // is undefined as well, so contentOf ends at the idle text.
  const site = song ? S.site.get(song.s!) : siteOfChannel(channel);
  const { cls = '', title, body } = contentOf(song, channel, site);

  // Set as a whole, so that the class of the previous mode goes away.
  panel.className = cls;
  panel.setAttribute('aria-label', title);
  draw(panel, body);
  // The rest has to come after draw: the lyrics and the prompts are filled into elements that the
  // new markup has just brought.
  if (cls !== 'lyrics') return;
  if (song?.ly) void loadLiveLyrics(song);
  prmFillAll();
}

painter('side', renderSide);

// Each button is a switch: pressing the one whose mode is on leads back to the artist.
for (const mode of ['lyrics', 'queue'] as const) {
  action(mode, () => setMode(S.rightMode === mode ? 'artist' : mode));
}
action('side-artist', () => {
  // Chosen before setMode, which overwrites the mode that tells the two buttons apart. The close
  // button disappears with the redraw, so the focus goes back to the button that opened the mode.
  const opener = $(S.rightMode === 'queue' ? 'b-queue' : 'b-lyrics');
  setMode('artist');
  opener.focus({ preventScroll: true });
});

function setMode(mode: typeof S.rightMode): void {
  S.rightMode = mode;
  paint('now', 'side');
}

// ---- the member's channels

/** The member's channel that stands here while nothing plays: the main one, else the newest. */
function idleChannel(): ArtistChannel | undefined {
  const channels = myArtists();
  // Relies on myArtists putting the newest channel first. A main channel that the member no longer
  // has falls back to that one.
  return channels.find((channel) => channel.id === SET.mainCh) ?? channels[0];
}

/** The site of the catalog that belongs to a channel. */
export function siteOfChannel(channel: ArtistChannel | undefined): Site | undefined {
  // Without this, a channel that has no public id could match a site that lacks one too.
  if (!channel?.public_id) return undefined;
  // The number alone proves nothing, because a channel and an unrelated site may share it. It is a
  // shortcut that counts only if the public id agrees; otherwise all sites are searched by public
  // id.
  const same = S.site.get(channel.id);
  if (same?.p === channel.public_id) return same;
  return [...S.site.values()].find((site) => site.p === channel.public_id);
}

// ---- what the panel shows

function contentOf(song: Song | undefined, channel: ArtistChannel | undefined, site: Site | undefined): Content {
  // The order of the cases matters. Lyrics need a song; without one the mode stays on but the
  // panel goes on to the cases below, and the lyrics appear once a song plays.
  if (S.rightMode === 'lyrics' && song) {
    // Both branches carry the LIVE id, by which draw knows that the content may have changed since
    // it was put there.
    return {
      cls: 'lyrics',
      title: t('side.lyrics'),
      body: html`${modeHead(t('side.lyrics'))}<div class="lyrbox" role="region" aria-label="${t('side.lyrics')}" tabindex="0">${
        song.ly
          ? html`<div class="lyr" id="${LIVE}" lang="${song.l?.[0]}"><div class="spin"></div></div>`
          : html`<div class="lyr-none" id="${LIVE}">${t('track.no_lyrics')}</div>`
      }</div>${prmSlot(song, 'side')}`,
    };
  }
  if (S.rightMode === 'queue') {
    const coming = comingUp();
    const list = coming.length ? html`<div class="side-scroll">${coming}</div>` : empty(t('side.queue_empty'));
    return { cls: 'queue', title: t('side.queue'), body: html`${modeHead(t('side.queue'))}${list}` };
  }
  // A site wins over the bare channel, so a member whose channel is in the catalog sees the full
  // artist view here.
  if (site) return { title: t('side.about'), body: artist(site, song) };
  if (channel) return { cls: 'own', title: t('side.mine'), body: ownChannel(channel) };
  return {
    cls: 'idle',
    title: t('side.about'),
    body: html`<div class="side-head"><h2>${t('side.about')}</h2></div>${empty(t('side.nothing'))}`,
  };
}

function modeHead(title: string): Markup {
  const close = say('close');
  return html`<div class="side-head"><h2>${title}</h2><button class="ibtn" data-act="side-artist" title="${close}" aria-label="${close}">${icon('i-close')}</button></div>`;
}

function empty(text: string): Markup {
  return html`<div class="empty">${icon('i-note')}<p>${text}</p></div>`;
}

/**
 * Rows for the songs behind the current place. `place` is the index in the whole queue and is
 * taken before anything is dropped, so a jump lands correctly even if some ids have no song. With
 * S.qi at 1 and 250 songs, the rows carry places 2 to 41.
 */
function comingUp(): Markup[] {
  const rows = S.queue.flatMap((id, place) => {
    const song = place > S.qi && S.tr.get(id);
    return song ? [{ song, place }] : [];
  });
  // Cut after the missing songs are dropped, so these don't use up any of the forty rows.
  return rows.slice(0, QUEUED).map(({ song, place }) => mini(song, html`data-qjump="${place}"`, makerOf(song)));
}

/** The channel of a member whose songs are not in the catalog yet. */
function ownChannel(channel: ArtistChannel): Markup {
  return html`<div class="side-head"><h2>${t('side.mine')}</h2></div>
    <div class="own-card"><b class="cut">${channel.title || channel.artist}</b><span class="sub cut">${(channel.url ?? '').replace(/^https?:\/\//, '')}</span>
    <p>${t('side.no_public')}</p>
    <div class="btn-row">${
      isView('chan') &&
      html`<button class="btn primary sm" data-open="chan" data-id="${channel.id}">${t('ch.view')}</button>`
    }<button class="btn sm" data-ext="${channel.url}">${t('ch.open')}</button></div></div>
    <p class="own-note">${t('side.mine_d')}</p>`;
}

// ---- the artist

function artist(site: Site, song: Song | undefined): Markup {
  const open = html`data-open="artist" data-id="${site.id}"`;
  const tags = tagsOf(site, song);
  // Takes the first five as they stand, so S.bySite has to hold the newest songs first.
  const latest = (S.bySite.get(site.id) ?? []).slice(0, LATEST);
  // Every row carries the whole list along with its own position. A press on the second of
  // 8,7,6,5,4 therefore queues all five and starts at 7.
  const ids = latest.map((track) => track.id).join();
  const albums = albumCards(site, song);
  // `data-of` names the site, by which draw decides whether to keep the scroll position.
  // Description, tags and network buttons stand twice, in .intro and in .about, so a selector has
  // to name the one it means.
  return html`<div class="side-scroll" data-of="${site.id}">${addrBar(site)}
    <div class="head2">
      <div class="who"><button class="who-open${!site.i && ' bare'}" ${open} aria-label="${site.n}">${
        site.i && html`<span class="pic"><img src="${img(site.i)}" alt=""></span>`
      }<span class="cap"><span>${t('kind.artist')}</span><b class="cut">${site.n}</b></span></button></div>
      <div class="intro"><div class="kind">${t('kind.artist')}</div><h3 class="cut"><button ${open}>${site.n}</button></h3>${
        site.d && html`<p class="d">${site.d}</p>`
      }<div class="row"><button class="btn sm" data-ext="${site.u}">${t('side.visit')}</button>${snsRow(site)}</div>${tags}</div>
    </div>
    <div class="about"><h3>${t('side.about')}</h3>${site.d && html`<p class="two">${site.d}</p>`}${snsRow(site)}${tags}</div>
    ${
      latest.length > 0 &&
      html`<div class="side-sec"><div class="sec"><h3>${t('artist.latest')}</h3><button class="link" ${open}>${t('home.show_all')}</button></div>${latest.map(
        (track, i) => mini(track, html`data-pid="${track.id}" data-plist="${ids}" data-pi="${i}"`, genres(track.g)),
      )}</div>`
    }${
      albums.length > 0 &&
      html`<div class="side-sec side-albs"><div class="sec"><h3>${t('artist.albums')}</h3></div><div class="albs">${albums}</div></div>`
    }${masterPromo()}</div>`;
}

function tagsOf(site: Site, song: Song | undefined): Markup {
  // A song's genres replace those of the site even when the song has none; the two are not mixed.
  const genresOf = song ? song.g : site.g;
  return html`<div class="tags">${site.cc && html`<span>${flag(site.cc)}${countryName(site.cc.toUpperCase())}</span>`}<span>${t(
    'songs',
    { n: S.bySite.get(site.id)?.length ?? 0 },
  )}</span>${(genresOf ?? []).slice(0, TAGS).map((genre) => html`<span>${gl(genre)}</span>`)}</div>`;
}

/** The site's newest albums, with those that hold the current song in front; a song on no album has a card itself. */
function albumCards(site: Site, song: Song | undefined): Markup[] {
  // Set only for a catalog song of this very site. The cast to a number below leans on the isCat
  // check.
  const here = song && isCat(song.id) && song.s === site.id ? song : undefined;
  const all = S.albBySite.get(site.id) ?? [];
  const holding = here ? all.filter((album) => album.tr.includes(here.id as number)) : [];
  const newest = all.slice(0, ALBUMS);
  // Albums that are among the newest already keep their place and are just marked; adding them
  // here would show them twice. With albums 8 to 1 and a song on 2 and 1, the newest are 8 to 3
  // and the older ones 2 and 1.
  const older = holding.filter((album) => !newest.includes(album));
  const single = here && holding.length === 0 ? here : undefined;
  // The cut falls on the end of the row, so the albums moved to the front stay and the last of the
  // newest go: 2, 1, 8, 7, 6, 5 in that example.
  return [
    ...(single ? [albumCard('track', single.id, t('track.single'), img(single.il || single.i), true)] : []),
    ...[...older, ...newest]
      .slice(0, single ? ALBUMS - 1 : ALBUMS)
      .map((album: Album) => albumCard('album', album.id, album.t, albArt(album), holding.includes(album))),
  ];
}

function albumCard(kind: string, id: TrackId, title: string, picture: string, here: boolean): Markup {
  return html`<button class="${here && 'here'}" data-open="${kind}" data-id="${id}" title="${title}"><span class="pic">${
    picture ? html`<img src="${picture}" alt="">` : icon('i-disc')
  }</span><b class="cut">${title}</b></button>`;
}

/** A song on one line of the panel. `does` says what a click on it is for. */
function mini(song: Song, does: Markup, sub: string): Markup {
  // A div in the role of a button, so it needs the tabindex to be reached by keyboard. `does` is a
  // set of attributes, not a handler.
  return html`<div class="mini ${marks(song.id)}" role="button" tabindex="0" ${does}><span class="pic">${
    song.i ? html`<img src="${img(song.i)}" alt="">` : icon('i-note')
  }${ART_OV}</span><span class="cut"><b class="cut" ${direction(song.t)}>${song.t}</b><span class="sub cut">${sub}</span></span><span class="t num">${fmt(song.d)}</span></div>`;
}

function genres(keys: readonly string[] | undefined): string {
  return (keys ?? []).slice(0, TAGS).map(gl).join(' · ');
}

/** Buttons to the artist's pages on social networks. */
function snsRow(site: Site, cls = ''): Markup {
  if (!site.sns?.length) return html``;
  return html`<div class="sns ${cls}">${site.sns.slice(0, SOCIALS).map((key) => {
    const name = networkName(key);
    return html`<button class="ibtn" data-ext="${snsUrl(site, key)}" title="${name}" aria-label="${name}">${networkIcon(key)}</button>`;
  })}</div>`;
}

/** The address of the artist's own site, and how to get a better one. */
function addrBar(site: Site): Markup {
  // The constructor throws on an address it can't read; such an address is shown as it is written.
  const url = URL.canParse(site.u) ? new URL(site.u) : undefined;
  const host = url ? url.host : (site.u ?? '');
  // A bare "/" is left out, while "/room" is shown behind the host.
  const path = url && url.pathname !== '/' ? url.pathname : '';
  // Tested against the name without its port, because the pattern is tied to the end. The host on
  // show keeps the port. A missing address counts as lent too.
  const lent = !host || PLATFORM_HOST.test(url?.hostname ?? host);
  return html`<button class="addr" data-ext="${site.u}" title="${site.u}">${icon('i-lock')}<span class="cut"><b>${host}</b>${path}</span>${icon('i-out')}</button>${
    lent &&
    html`<button class="addr-tip" data-ext="${DOMAINS}">${icon('i-globe')}<span>${t('addr.tip')}</span></button>`
  }`;
}

/** The engine that masters songs here, for those who want the program itself. */
function masterPromo(): Markup {
  return html`<div class="promo">${icon('i-wave')}<b>${t('promo.h')}</b><p>${t('promo.b')}</p><button class="link" data-ext="${KLARVIK}">${t('promo.link')} ›</button></div>`;
}

// ---- drawing

let drawn: string | undefined;

function draw(panel: HTMLElement, markup: Markup): void {
  // Equal markup is left alone, which spares the focus and the scroll position. Lyrics are the
  // exception: they are loaded into the LIVE element later, so the text compared here says nothing
  // about what stands there now.
  if (drawn === markup.text && !panel.querySelector(`#${LIVE}`)) return;
  drawn = markup.text;
  // Read before put, which replaces the old scroller and its position with it.
  const old = panel.querySelector<HTMLElement>('.side-scroll');
  const { of, top } = { of: old?.dataset['of'], top: old?.scrollTop ?? 0 };
  put(panel, markup);
  // The next song of the same artist leaves the listener where they were reading.
  const scroller = panel.querySelector<HTMLElement>('.side-scroll');
  // The queue's scroller has no `data-of`, so it starts at the top, as does the page of another
  // artist.
  if (scroller && of && scroller.dataset['of'] === of) scroller.scrollTop = top;
}
