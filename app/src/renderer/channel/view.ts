// One of the member's own channels, laid out like its site: songs, albums and the site's menus, all of them playable.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { ArtistChannel } from '../../account/bridge.ts';
import { img } from '../frame/catalog.ts';
import { chipRow, section, setTint, shelf } from '../frame/fragments.ts';
import { render } from '../frame/nav.ts';
import { afterRender, onAttribute, paint, view } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { icon, networkIcon } from '../icons.ts';
import { playList } from '../play/playback.ts';
import { siteOfChannel } from '../side/panel.ts';
import { coverArt, direction, picture, trackRows } from '../views/cards.ts';
import { headBlock, playPair, totalMin } from '../views/lists.ts';
import { isWeb } from '../views/networks.ts';
import { adminBtn } from './admin.ts';
import { type Channel, channelOf, chLoad, entryOf, myArtist } from './load.ts';

/**
 * How many songs the popular section shows at most; the full list stands further down.
 */
const POPULAR = 10;
const SOCIALS = 10;

/** `al` or `m` name the album or the menu that is open. */
type Place = { id: number; al?: string; m?: string };

/**
 * Picks what to draw from the member, the load state and the place, in that order. It never loads
 * anything itself: the afterRender step below asks for a channel without an entry, and chLoad
 * renders again when the answer is in.
 */
function vChan({ id, al, m }: Place): Markup {
  const channel = myArtist(id);
  if (!channel) return empty(t(S.me ? 'ch.not_mine' : 'ch.login'));
  const entry = entryOf(id);
  // No entry means that nobody has asked yet, which looks the same as waiting because the request
  // follows right after this drawing.
  if (!entry || 'loading' in entry)
    return html`<div class="empty wait" role="status"><div class="spin"></div><p>${t('ch.loading')}</p></div>`;
  if ('err' in entry) {
    const again = html`<button class="btn primary" data-chreload="${id}">${t('ch.retry')}</button>`;
    return empty(t('ch.load_fail'), html`<div class="btn-row">${again}${adminBtn(id, 'upload', t('up.btn'))}</div>`);
  }
  setTint(siteOfChannel(channel)?.c);
  const album = entry.albums.find((one) => one.id === al);
  // An open album wins over a menu. An `al` or `m` that the site no longer has finds nothing, and
  // the whole channel is shown instead.
  if (album) return vAlbum(id, entry, album);
  const menu = entry.menus.find((one) => one.id === m);
  return html`${head(channel, entry, menu ? `m:${menu.id}` : 'all')}${bar(id, entry, menu?.id)}${
    menu ? table(id, menuIds(entry, menu.g), t('ch.menu_empty')) : home(id, entry)
  }`;
}

function empty(text: string, more: Insertable = ''): Markup {
  return html`<div class="empty wait">${icon('i-site')}<p>${text}</p>${more}</div>`;
}

/**
 * Shows the songs, or `none` in their place. The context "chan:" with the id tells the rows which
 * channel they stand in.
 */
const table = (id: number, ids: readonly TrackId[], none = '') =>
  ids.length ? trackRows(ids, { ctx: `chan:${id}` }) : html`<div class="empty">${icon('i-note')}<p>${none}</p></div>`;

/**
 * `list` names the songs on screen ("all" or "m:" and a menu's id), so the play buttons start what
 * the listener sees. Without any songs in the channel the pair is left out, while the admin
 * buttons stay.
 */
function head(channel: ArtistChannel, { name, artist, desc, profile, ids, albums }: Channel, list: string): Markup {
  const { id, url } = channel;
  return headBlock({
    kind: t('ch.kind'),
    title: name,
    round: true,
    cover: profile,
    desc,
    meta: html`<span>${artist && artist !== name && html`<b>${artist}</b> · `}${t('ch.count', { n: ids.length, a: albums.length })}</span>`,
    acts: html`${ids.length > 0 && pair(id, list)}${adminBtn(id, 'tracks', t('studio.manage'))}${adminBtn(
      id,
      'upload',
      t('up.btn'),
    )}<button class="btn" data-ext="${url}">${t('ch.open')}</button><button class="ibtn lg" data-chreload="${id}" title="${t('ch.refresh')}" aria-label="${t('ch.refresh')}">${icon('i-repeat')}</button>`,
  });
}

/**
 * Builds the attributes as markup first, so that the values are escaped, and passes on their text.
 * Shuffle carries the same ones plus data-sh, whose mere presence the handler checks.
 */
function pair(id: number, list: string): Markup {
  const play = html`data-chplay="${list}" data-id="${id}"`.text;
  return playPair('chan', id, t('play'), { play, shuffle: `${play} data-sh` });
}

/** The site's menus, and its pages on social networks. */
function bar(id: number, { menus, socials }: Channel, open: string | undefined): Markup {
  // The chip for all songs has no data-m, so pressing it opens the channel with no menu chosen.
  const chip = (label: string, on: boolean, menu?: string) =>
    html`<button class="chip${on && ' on'}" data-open="chan" data-id="${id}" ${menu !== undefined && html`data-m="${menu}"`} aria-pressed="${String(on)}">${label}</button>`;
  // Unfit addresses go before the cut. Of 12 links with 3 refused, 9 are shown; cutting first
  // could leave only 7.
  const links = socials.filter(({ url }) => isWeb(url)).slice(0, SOCIALS);
  if (!menus.length && !links.length) return html``;
  const chips = [chip(t('ch.all'), !open), ...menus.map((menu) => chip(menu.label, menu.id === open, menu.id))];
  return html`<div class="chan-bar">${chipRow(menus.length ? chips : '')}${
    links.length > 0 &&
    html`<div class="sns">${links.map(({ key, name, url }) => {
      const label = name || key;
      return html`<button class="ibtn" data-ext="${url}" title="${label}" aria-label="${label}">${networkIcon(key)}</button>`;
    })}</div>`
  }</div>`;
}

/**
 * A site without songs shows one message in place of three sections. Where the site ranks nothing,
 * `pop` is the list of newest songs, so the popular section then shows the ten newest.
 */
function home(id: number, { ids, pop, albums }: Channel): Markup {
  if (!ids.length) return table(id, ids, t('site.no_songs'));
  return html`${section(t('artist.popular'), table(id, pop.slice(0, POPULAR)))}${section(
    t('artist.albums'),
    shelf(albums.map((album) => albumCard(id, album))),
  )}${section(t('ch.songs'), table(id, ids))}`;
}

type Album = Channel['albums'][number];

/**
 * The album's own cover, or else the picture of its first song. There is a first song, because
 * chIndex drops albums that have none.
 */
const artOf = ({ i, tr }: Album) => i || img(S.tr.get(tr[0]!)?.il);

/**
 * The card and its title both open the album: the card gives the mouse a large target, the title
 * is what the keyboard can reach.
 */
function albumCard(id: number, album: Album): Markup {
  const open = html`data-open="chan" data-id="${id}" data-al="${album.id}"`;
  const fab = html`<button class="fab" data-chplay="al:${album.id}" data-id="${id}" aria-label="${t('play')}: ${album.t}">${icon('i-play')}</button>`;
  return html`<div class="card" ${open}><div class="cover">${coverArt(artOf(album), 'i-disc')}${fab}</div><b class="cut" ${open} role="link" tabindex="0" ${direction(album.t)}>${album.t}</b><span class="sub cut">${t('songs', { n: album.tr.length })}</span></div>`;
}

/**
 * The maker line leads back to the channel, since its button carries neither an album nor a menu.
 */
function vAlbum(id: number, channel: Channel, album: Album): Markup {
  const { name, profile } = channel;
  const counts = `${t('songs', { n: album.tr.length })}, ${t('min', { n: totalMin(album.tr) })}`;
  return html`${headBlock({
    kind: t('kind.album'),
    title: album.t,
    cover: artOf(album),
    desc: album.d,
    meta: html`<a class="maker" role="link" tabindex="0" data-open="chan" data-id="${id}"><span class="pic round">${
      picture(profile) || icon('i-user')
    }</span><b class="cut">${name}</b></a><span>· ${counts}</span>`,
    acts: pair(id, `al:${album.id}`),
  })}${trackRows(album.tr, { ctx: `chan:${id}`, noAlbum: true, noNum: true })}`;
}

/**
 * A menu is a genre, not a list of its own: the songs are picked each time from all of the
 * channel's, so they stay newest first. A song that is missing from S.tr is left out.
 */
const menuIds = ({ ids }: Channel, genre: string) => ids.filter((track) => S.tr.get(track)?.g?.includes(genre));

/**
 * Turns the name in data-chplay back into songs: "al:" an album, "m:" a menu, anything else the
 * whole channel. An album or a menu that is gone gives an empty list, not all songs.
 */
function listOf(channel: Channel, list: string): readonly TrackId[] {
  const [kind, ...rest] = list.split(':');
  // The site's ids may hold colons. "al:x:1" splits into "al", "x" and "1", and joining the rest
  // restores "x:1".
  const of = rest.join(':');
  if (kind === 'al') return channel.albums.find(({ id }) => id === of)?.tr ?? [];
  const menu = kind === 'm' && channel.menus.find(({ id }) => id === of);
  if (kind === 'm') return menu ? menuIds(channel, menu.g) : [];
  return channel.ids;
}

view<Place>('chan', vChan, {
  menu: 'studio',
  // Attributes give texts, but the entries are kept by number and chLoad compares the shown id
  // strictly, so the id becomes a number here. `al` and `m` are left out when absent, not set to
  // undefined.
  from: ({ id, al, m }) => ({ id: Number(id), ...(al !== undefined && { al }), ...(m !== undefined && { m }) }),
  // Holds for the channel and its menus, but not for an open album.
  inPlace: ({ al }) => al === undefined,
  personal: true,
});

// Runs after every view's drawing, hence the check of the name. A failed load leaves an entry with
// its error, so it isn't repeated by each render; only the retry button asks again.
afterRender(({ record }) => {
  const id = record['id'] as number;
  if (record.name === 'chan' && !entryOf(id)) void chLoad(id);
});

// chLoad notes "loading" before its first wait, so the render right after it already shows the
// spinner. While a load is running, another press starts nothing.
onAttribute('data-chreload', (button) => {
  void chLoad(Number(button.dataset['chreload']), true);
  render();
});

onAttribute('data-chplay', ({ dataset }) => {
  const id = Number(dataset['id']);
  // Loaded channels stay in memory when the member changes, so it must still be one of this
  // member's, and be loaded completely.
  const channel = myArtist(id) && channelOf(id);
  if (!channel) return;
  // data-sh has no value and reads as an empty text, which counts as false. So the presence of the
  // key decides on shuffling, not what it holds.
  playList(listOf(channel, dataset['chplay']!), 0, { kind: 'chan', id }, 'sh' in dataset);
  paint('now', 'playing');
});
