// The readable view that the server draws into every page address, for visitors before (or without) the page's script
// and for search engines, and what the page's head says about it.

import { esc, html, type Markup, trusted } from '../../../common/html.ts';
import { findText } from '../../../common/texts.ts';
import type { SeoContext } from './pagedata.ts';
import type { PageAlbum, PageData, PageMenu, PageTrack } from './pagedata-types.ts';
import { albumOfSong, moreSongs, newestFirst } from './songorder.ts';

/**
 * viewOf collects the page data, context and texts in a Scene and passes it to the function in
 * VIEWS for the route's kind. That function looks up its song, album or menu and returns a View,
 * in which the visible markup and the material for the head come from the same values; undefined
 * means that there is no such page, and notFound steps in. Songs are sorted once per PageData and
 * shared through newestOf, so neither that data nor the sorted list may be changed afterwards. The
 * helpers below the views build lists, pictures, structured data and texts.
 */
const ROWS = { home: 20, list: 100 };
const HOME_ALBUMS = 12;

/**
 * VIEWS must have an entry for each of these, and seoRoute in seo.ts has to recognise the matching
 * address.
 */
export type Kind = 'home' | 'song' | 'album' | 'm' | 'songs' | 'albums';
export interface Route {
  k: Kind;
  /** Of the song, album or menu; else empty. */
  id: string;
}
/** The texts of one language by their keys. */
export type Texts = Record<string, string>;

/**
 * The head is derived from this alone, together with the site and context. An empty canon leaves
 * out the sharing elements, and a missing ld leaves out the structured data.
 */
export interface View {
  status: 200 | 404;
  title: string;
  /**
   * May hold line breaks and any length; headOf flattens and shortens it.
   */
  desc: string;
  /** The page's one address, or empty. */
  canon: string;
  type: 'website' | 'music.song' | 'music.album' | '';
  /**
   * A path on this site, a full address, or empty when there is no picture. absolute completes it
   * where a full address is needed.
   */
  img: string;
  ld?: object;
  main: Markup;
  /** Carries the proof of ownership for search engines. */
  gsv?: true;
}

/** What a view is drawn from. */
interface Scene {
  d: PageData;
  c: SeoContext;
  S: Texts;
  /** All songs, newest first. */
  newest: PageTrack[];
  artist: string;
  /**
   * The origin with a closing slash: the canonical address of the home page and the address given
   * for the artist.
   */
  home: string;
  lyrics: string;
}

/**
 * Keyed by the object itself, so an entry disappears together with its page data. New songs are
 * noticed only when they come in a new PageData object.
 */
const newestOf = new WeakMap<PageData, PageTrack[]>();

export function viewOf(d: PageData, route: Route, c: SeoContext, S: Texts, lyrics: string): View {
  const scene: Scene = {
    d,
    c,
    S,
    newest: newestSongs(d),
    artist: d.site.artist_name || d.site.name,
    home: `${c.origin}/`,
    lyrics,
  };
  // Home and songs always draw something; the others give undefined for an unknown id, or for an
  // album list without albums.
  return VIEWS[route.k](scene, route.id) ?? notFound(scene);
}

/**
 * Returns the shared array, so callers may slice or filter it but not sort it in place.
 */
export function newestSongs(d: PageData): PageTrack[] {
  let songs = newestOf.get(d);
  if (!songs) newestOf.set(d, (songs = d.tracks.toSorted(newestFirst)));
  return songs;
}

/**
 * A sub-genre takes precedence over the main one: a menu with both lists only songs that carry the
 * sub-genre. The order of the songs is kept, so a newest-first list stays one.
 */
export function menuSongs(songs: readonly PageTrack[], menu: PageMenu): PageTrack[] {
  return songs.filter(({ genres }) => genres.includes(menu.sub || menu.main));
}

/**
 * A label set on the menu wins and is the same in all languages; without it the genre's name in
 * the asked language is used.
 */
export function menuLabel(d: PageData, menu: PageMenu, lang: string): string {
  return menu.label || genreName(d, menu.sub || menu.main, lang);
}

const VIEWS: Record<Kind, (scene: Scene, id: string) => View | undefined> = {
  home(scene) {
    const { d, c, S, newest, artist, home } = scene;
    const { name, description } = d.site;
    // The picture set for the site comes before the cover of the newest song. Without either it is
    // empty and the head names none.
    const img = c.img || trackImg(newest[0]);
    // Only https addresses are offered as profiles of the artist in sameAs; other links are left
    // out there.
    const links = d.socials.map(({ url }) => url).filter((url) => url.startsWith('https://'));
    // The artist is added to the title only when the name differs from the site's, which also
    // covers a site without an artist name, since artist then equals name. The link to all songs
    // appears from the 21st song on, because the first 20 are already listed.
    return {
      status: 200,
      title: name === artist ? name : `${name} — ${artist}`,
      desc: flat(description) || tx(S, 'desc.home', { artist, site: name }),
      canon: home,
      type: 'website',
      img,
      gsv: true,
      ld: graphRoot({
        '@type': 'MusicGroup',
        name: artist,
        url: home,
        description: flat(description) || undefined,
        image: absolute(c, img),
        sameAs: links.length > 0 ? links : undefined,
      }),
      main: html`${
        d.albums.length > 0 &&
        html`<section class="tvr-section tvr-view-home-albums"><h2 class="tvr-section-title">${tx(S, 'home.albums')}</h2>${albumCards(
          d.albums.toSorted(newestFirst).slice(0, HOME_ALBUMS),
        )}</section>`
      }<section class="tvr-section tvr-view-home-tracks"><h2 class="tvr-section-title">${tx(S, 'home.songs')}</h2>${songRows(
        newest.slice(0, ROWS.home),
      )}${
        newest.length > ROWS.home && html`<p class="tvr-ssr-more"><a href="/songs">${tx(S, 'home.see_all')}</a></p>`
      }</section>`,
    };
  },

  song(scene, id) {
    const { d, c, S, newest, home, lyrics } = scene;
    const song = d.tracks.find((track) => track.id === id);
    if (!song) return undefined;
    const { title, artist, duration } = song;
    const canon = `${c.origin}/song/${id}`;
    // A song may belong to no album; then both the line in the page and inAlbum are left out.
    const album = albumOfSong(d, id);
    // The order of the song's genres is kept, and the first one is marked as the main one in the
    // page.
    const genres = song.genres.map((key) => genreName(d, key, c.lang));
    const img = trackImg(song);
    const more = moreSongs(d, newest, id);
    // The description ends in genres and length, for example "Rock · Live · 3:05". Lyrics are
    // escaped line by line and only then joined with <br>; the joined text has to be marked as
    // trusted, or the breaks would be shown as text. Escaping must therefore stay ahead of the
    // join.
    return {
      status: 200,
      title: `${title} — ${artist} | ${d.site.name}`,
      desc: `${tx(S, 'desc.song', { title, artist, site: d.site.name })} ${[...genres, fmt(duration)].join(' · ')}`,
      canon,
      type: 'music.song',
      img,
      ld: graphRoot({
        '@graph': [
          {
            '@type': 'MusicRecording',
            '@id': `${canon}#recording`,
            name: title,
            url: canon,
            byArtist: { '@type': 'MusicGroup', name: artist, url: home },
            duration: iso2(duration),
            genre: genres,
            image: absolute(c, img),
            inAlbum: album && { '@type': 'MusicAlbum', name: album.title, url: `${c.origin}/album/${album.id}` },
            datePublished: day(song.published_at) || undefined,
          },
          breadcrumbs(scene, [tx(S, 'songs.title'), '/songs'], [title, `/song/${id}`]),
        ],
      }),
      main: html`<section class="tvr-section tvr-view-song"${img && html` style="--tvr-art:url('${img}')"`}><div class="tvr-song-head">${picture(
        'tvr-song-art',
        img,
        400,
        title,
      )}<div class="tvr-song-info"><h1 class="tvr-song-title">${title}</h1><p class="tvr-song-artist"><a href="/">${artist}</a></p><p class="tvr-song-meta">${genres.map(
        (name, i) => html`<span class="tvr-genre${i === 0 && ' is-main'}">${name}</span>`,
      )}<span class="tvr-song-time">${fmt(duration)}</span></p>${
        album &&
        html`<p class="tvr-song-album">${tx(S, 'song.album')}: <a href="/album/${album.id}">${album.title}</a></p>`
      }</div></div>${
        lyrics !== '' &&
        html`<div class="tvr-song-lyrics"><h2>${tx(S, 'song.lyrics')}</h2><p class="tvr-song-lyrics-text">${trusted(
          lyrics.split('\n').map(esc).join('<br>'),
        )}</p></div>`
      }${
        more.length > 0 && html`<div class="tvr-song-more"><h2>${tx(S, 'song.more')}</h2>${songRows(more)}</div>`
      }</section>`,
    };
  },

  album(scene, id) {
    const { d, c, S, home } = scene;
    const album = d.albums.find((other) => other.id === id);
    if (!album) return undefined;
    const { title, artist } = album;
    // An index by id, so that each entry of the album is found without searching all songs.
    const byId = new Map(d.tracks.map((song) => [song.id, song]));
    // Follows the album's own track order and drops ids that have no song. With three ids of which
    // one is unknown, two songs are listed.
    const songs = album.track_ids.flatMap((song) => byId.get(song) ?? []);
    const canon = `${c.origin}/album/${id}`;
    // Counts the songs found, not the stored ids, so the number agrees with the list below it.
    const count = tn(S, 'album.count', songs.length);
    // The album's own description wins; the generated sentence with the count is used when it is
    // empty or only white space.
    return {
      status: 200,
      title: `${title} — ${artist} | ${d.site.name}`,
      desc: flat(album.desc ?? '') || `${tx(S, 'desc.album', { title, artist, site: d.site.name })} ${count}`,
      canon,
      type: 'music.album',
      img: album.cover,
      ld: graphRoot({
        '@graph': [
          {
            '@type': 'MusicAlbum',
            name: title,
            url: canon,
            byArtist: { '@type': 'MusicGroup', name: artist, url: home },
            numTracks: songs.length,
            track: songs.map((song) => ({
              '@type': 'MusicRecording',
              name: song.title,
              url: `${c.origin}/song/${song.id}`,
              duration: iso2(song.duration),
            })),
            image: absolute(c, album.cover),
            description: flat(album.desc ?? '') || undefined,
            datePublished: day(album.published_at) || undefined,
          },
          breadcrumbs(scene, [tx(S, 'albums.title'), '/albums'], [title, `/album/${id}`]),
        ],
      }),
      main: html`<section class="tvr-section tvr-view-album"><div class="tvr-album-head">${picture(
        'tvr-album-cover',
        album.cover,
        200,
        title,
      )}<div class="tvr-album-info"><h1 class="tvr-section-title">${title}</h1>${
        album.desc && html`<p class="tvr-album-desc">${album.desc}</p>`
      }<p class="tvr-album-artist"><a href="/">${artist}</a></p><p class="tvr-album-count">${count}</p></div></div>${songRows(
        songs,
      )}</section>`,
    };
  },

  m(scene, id) {
    const { d, c, S, newest, artist } = scene;
    const menu = d.menus.find((other) => other.id === id);
    if (!menu) return undefined;
    const label = menuLabel(d, menu, c.lang);
    // Taken from the sorted list, so the first one is the newest and can lend its picture to the
    // page.
    const songs = menuSongs(newest, menu);
    // A menu without songs is still a page with status 200: it shows its heading without a list.
    // Otherwise the newest 100 songs are drawn.
    return {
      ...listView(scene, label, `/m/${id}`, tx(S, 'desc.menu', { menu: label, artist, site: d.site.name })),
      img: c.img || trackImg(songs[0]),
      main: section('tvr-view-menu', label, songRows(songs.slice(0, ROWS.list))),
    };
  },

  // Unlike albums, an empty song list does not become a 404; the page then has only its heading.
  songs(scene) {
    const { d, c, S, newest, artist } = scene;
    const title = tx(S, 'songs.title');
    return {
      ...listView(scene, title, '/songs', tx(S, 'desc.songs', { artist, site: d.site.name })),
      img: c.img || trackImg(newest[0]),
      main: section('tvr-view-tracks', title, songRows(newest.slice(0, ROWS.list))),
    };
  },

  albums(scene) {
    const { d, c, S, artist } = scene;
    const albums = d.albums.toSorted(newestFirst);
    // Agrees with the menu and the sitemap in seo.ts, which leave out /albums as long as there is
    // no album. It also guarantees the first element that is read below for the picture.
    if (albums.length === 0) return undefined;
    const title = tx(S, 'albums.title');
    return {
      ...listView(scene, title, '/albums', tx(S, 'desc.albums', { artist, site: d.site.name })),
      img: c.img || albums[0]!.cover,
      main: section('tvr-view-albums', title, albumCards(albums)),
    };
  },
};

/**
 * The status makes headOf add noindex, and the empty canon keeps a wrong address from being
 * announced as a page.
 */
function notFound({ d, S }: Scene): View {
  return {
    status: 404,
    title: `${tx(S, 'nf.title')} | ${d.site.name}`,
    desc: '',
    canon: '',
    type: '',
    img: '',
    main: html`<section class="tvr-section tvr-view-404"><h1>${tx(S, 'nf.title')}</h1><p class="tvr-empty">${tx(
      S,
      'nf.text',
    )} <a href="/">${tx(S, 'nf.home')}</a></p></section>`,
  };
}

/**
 * The part that menu, song list and album list have in common. The type leaves out img and main,
 * so each caller has to add its own. The path must begin with a slash, as it is appended to the
 * origin.
 */
function listView(scene: Scene, title: string, path: string, desc: string): Omit<View, 'img' | 'main'> {
  return {
    status: 200,
    title: `${title} | ${scene.d.site.name}`,
    desc,
    canon: scene.c.origin + path,
    type: 'website',
    ld: graphRoot(breadcrumbs(scene, [title, path])),
  };
}

// Pieces of the views

function section(name: string, title: string, content: Markup | false): Markup {
  return html`<section class="tvr-section ${name}"><h1 class="tvr-section-title">${title}</h1>${content}</section>`;
}

/**
 * Gives false instead of an empty list element, so callers can put the result straight into their
 * markup. Rows have small lazy pictures, and a song without one gets an empty box in the same
 * place.
 */
function songRows(songs: readonly PageTrack[]): Markup | false {
  const row = ({ id, title, artist, duration, img }: PageTrack) =>
    html`<li class="tvr-ssr-row">${
      img
        ? html`<img class="tvr-ssr-thumb" src="${img}" alt="" width="48" height="48" loading="lazy" decoding="async">`
        : html`<span class="tvr-ssr-thumb is-empty"></span>`
    }<a class="tvr-ssr-link" href="/song/${id}">${title}</a><span class="tvr-ssr-sub">${artist} · ${fmt(duration)}</span></li>`;
  return songs.length > 0 && html`<ol class="tvr-ssr-list">${songs.map(row)}</ol>`;
}

/**
 * Draws every album it is given, and an empty wrapper for none, so limits and the check for an
 * empty list are up to the callers.
 */
function albumCards(albums: readonly PageAlbum[]): Markup {
  const card = ({ id, title, artist, cover }: PageAlbum) =>
    html`<a class="tvr-album" href="/album/${id}">${
      cover
        ? html`<img class="tvr-album-cover" src="${cover}" alt="" width="200" height="200" loading="lazy" decoding="async">`
        : html`<span class="tvr-album-cover is-empty"></span>`
    }<span class="tvr-album-title">${title}</span><span class="tvr-album-artist">${artist}</span></a>`;
  return html`<div class="tvr-albums">${albums.map(card)}</div>`;
}

/** The picture that a page is about. */
function picture(name: string, src: string, size: number, alt: string): Markup {
  // Loaded with high priority, in contrast to the lazy pictures in lists, since it stands at the
  // top of its page. Without a source, a box of the same class takes its place.
  return src
    ? html`<img class="${name}" src="${src}" alt="${alt}" width="${size}" height="${size}" fetchpriority="high">`
    : html`<span class="${name} is-empty"></span>`;
}

// Structured data

function graphRoot(root: object): object {
  return { '@context': 'https://schema.org', ...root };
}

/**
 * The site itself is always the first step. For a song the positions are 1 for the site, 2 for the
 * song list and 3 for the song, each with its full address.
 */
function breadcrumbs({ d, c, home }: Scene, ...steps: [name: string, path: string][]): object {
  const all = [[d.site.name, home], ...steps.map(([name, path]) => [name, c.origin + path])];
  return {
    '@type': 'BreadcrumbList',
    itemListElement: all.map(([name, item], i) => ({ '@type': 'ListItem', position: i + 1, name, item })),
  };
}

// Texts

/** A missing text shows its key, and a place without a value stays as it is written. */
export function tx(S: Texts, key: string, vars: Record<string, string> = {}): string {
  return findText([S], key, vars);
}

/**
 * The singular is used for exactly 1, and only if the language has such a text. Both 0 and 2 take
 * ".other", and so does 1 when ".one" is missing.
 */
function tn(S: Texts, key: string, n: number): string {
  const one = `${key}.one`;
  return tx(S, n === 1 && Object.hasOwn(S, one) ? one : `${key}.other`, { n: String(n) });
}

export function flat(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** At most so many characters, the last of them a sign that there is more. */
export function clip(text: string, max: number): string {
  // The length in UTF-16 units is never smaller than the number of code points, so a text within
  // the limit passes without being split. Longer ones are split by code point, which keeps an
  // emoji's surrogate pair together. With a limit of 4, "abcdef" becomes "abc…", and "ab cdef"
  // becomes "ab…" because the space before the sign is trimmed.
  const all = text.length > max ? [...text] : [];
  return all.length > max
    ? `${all
        .slice(0, max - 1)
        .join('')
        .trimEnd()}…`
    : text;
}

/**
 * Minutes are not carried into hours: 185 gives "3:05" and 3725 gives "62:05".
 */
function fmt(seconds: number): string {
  const [minutes, rest] = minutesOf(seconds);
  return `${minutes}:${String(rest).padStart(2, '0')}`;
}

/**
 * The same split as an ISO 8601 duration, without padding: 185 gives "PT3M5S".
 */
function iso2(seconds: number): string {
  const [minutes, rest] = minutesOf(seconds);
  return `PT${minutes}M${rest}S`;
}

function minutesOf(seconds: number): [number, number] {
  // Fractions are cut off, and NaN or a negative length counts as 0, so that no odd number reaches
  // the page.
  const whole = Math.max(0, Math.trunc(seconds) || 0);
  return [Math.floor(whole / 60), whole % 60];
}

/** The day of a stored time, or an empty text. */
export function day(time: string): string {
  // Checks the form at the start of the text only, not whether the day exists in the calendar.
  return /^\d{4}-\d{2}-\d{2}/.exec(time)?.[0] ?? '';
}

function genreName(d: PageData, key: string, lang: string): string {
  // Only the object's own keys count. A genre called "constructor" would otherwise find a property
  // that every object inherits.
  const names = Object.hasOwn(d.genres, key) ? d.genres[key]! : undefined;
  // The names are looked up by lower-case language code, then in English; a genre without either
  // shows its key.
  return names?.[lang.toLowerCase()] || names?.en || key;
}

/** The largest picture of a song, or an empty text. */
function trackImg(song: PageTrack | undefined): string {
  if (!song) return '';
  // The value of il is part of the address, so a changed value gives a new address and copies
  // cached under the old one are not used.
  return song.il ? `/i/${song.id}?s=l&v=${song.il}` : (song.img ?? '');
}

export function absolute(c: SeoContext, address: string): string | undefined {
  if (!address) return undefined;
  // Anything that does not begin with http or https is taken as a path on this site and needs its
  // leading slash.
  return /^https?:\/\//.test(address) ? address : c.origin + address;
}
