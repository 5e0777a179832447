// What the menu offers to look around in: new albums and songs by language, artists, members' playlists. All of it is
// worked out from the catalog, once for every snapshot.
import { html, type Markup } from '../../../common/html.ts';
import type { Album, Playlist, Site, Track } from '../../../common/snapshot.ts';
import { img } from '../frame/catalog.ts';
import { chipRow, section, shelf } from '../frame/fragments.ts';
import { reveal } from '../frame/longlist.ts';
import { current, render } from '../frame/nav.ts';
import { highestFirst } from '../frame/pieces.ts';
import { onAttribute, onEvent, view } from '../frame/registry.ts';
import { LANG, S, type TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { $, countryName, flag, lazy, num, t, uniq } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { listKind } from '../play/playback.ts';
import { cardAlbum, cardArtist, picture, playlistCards, trackRows } from './cards.ts';
import { langOrder, MY_SONG_LANG, songLangName } from './languages.ts';
import { playPair } from './lists.ts';
import { perCatalog, perCatalogWork } from './percatalog.ts';

/** Songs a step of the New screen. */
const NEW_PER = 100;
const NEW_ALBUMS = 20;
const ARTISTS = 100;
/** Shorter tracks are no songs, and two versions closer than this are one song. */
const SONG_SEC = 60;
const SAME_SEC = 2;

/**
 * Made at the first comparison and then kept, since sorting calls it very often.
 */
const collator = lazy(() => new Intl.Collator(LANG));

// ---- lists that a screen shows and its buttons play

const numbers = new Map<string, number>();
/**
 * Holds the songs behind each number that `listNo` gave out. The `list` kind reads it when
 * something is played.
 */
const lists = new Map<number, TrackId[]>();

/** Keeps the songs of a list that has no id of its own, and gives the number by which `list` plays it. */
function listNo(key: string, ids: TrackId[]): number {
  // A key keeps its number for as long as the program runs: the first key gets 1, the next 2. The
  // songs behind it are replaced at every call, so a `list:1` in older markup plays the latest
  // songs of that key.
  if (!numbers.has(key)) numbers.set(key, numbers.size + 1);
  const no = numbers.get(key)!;
  lists.set(no, ids);
  return no;
}

// A number that was never given out plays nothing instead of failing.
listKind('list', (no) => lists.get(no) ?? []);

// ---- what is worked out once for every catalog

const byTime = (a: { f?: number }, b: { f?: number }) => (b.f || 0) - (a.f || 0);

const newAlbums = perCatalog<Album[]>(() => [...S.alb.values()].sort(byTime));
/**
 * `yield*` passes on the pauses of `highestFirst`, so the sorting can be done in pieces. Before
 * there is a snapshot the list is empty.
 */
const newSongs = perCatalogWork<TrackId[]>(function* () {
  return (yield* highestFirst(S.snap?.tracks ?? [], (track) => track.f || 0)).map((track) => track.id);
});
/**
 * Relies on the tracks of an artist in `S.bySite` being newest first and never empty, so that the
 * last one is the first song. Artists without a record in `S.site` drop out after the sorting.
 */
const newArtists = perCatalog<Site[]>(() =>
  [...S.bySite]
    .map(([id, tracks]) => ({ id, f: tracks.at(-1)!.f }))
    .sort(byTime)
    .flatMap(({ id }) => S.site.get(id) ?? []),
);

/** Everything by its time, newest first; artists by their first song. Each list is made when it is first read. */
export function newRows() {
  return {
    get albums() {
      return newAlbums();
    },
    get artists() {
      return newArtists();
    },
    get songs() {
      return newSongs();
    },
  };
}

/** How many songs each artist has, the most first. */
const artistCounts = perCatalogWork<{ site: Site; n: number }[]>(function* () {
  const counts: { site: Site; n: number }[] = [];
  for (const [id, tracks] of S.bySite) {
    const site = S.site.get(id);
    if (site) counts.push({ site, n: distinctSongs(tracks) });
    // Lets the work pause after every artist, also after one that was skipped for want of a
    // record.
    yield;
  }
  return counts.sort((a, b) => b.n - a.n || collator().compare(a.site.n ?? '', b.site.n ?? ''));
});

/**
 * Counts songs by title, regardless of case, and by length. Rain with 180 seconds and rain with
 * 181 are one song; Rain with 180 and with 190 are two.
 */
function distinctSongs(tracks: readonly Track[]): number {
  const lengths = new Map<string, number[]>();
  let n = 0;
  for (const { t: title, d } of tracks) {
    // Written as a negation so that a missing length is skipped too; `d < SONG_SEC` would be false
    // for it and let it through.
    if (!(d >= SONG_SEC)) continue;
    const key = (title ?? '').toLowerCase();
    const known = lengths.get(key) ?? [];
    // Compares only with lengths that were counted. Of 180, 182 and 184 seconds the second is
    // dropped and not kept, so the third is four away from 180 and counts: two songs.
    if (known.some((other) => Math.abs(other - d) <= SAME_SEC)) continue;
    lengths.set(key, [...known, d]);
    n++;
  }
  return n;
}

/**
 * Keyed by the album object itself, so an entry can go together with its album and needs no
 * clearing.
 */
const languages = new WeakMap<Album, string>();

/** The language of an album: its own, else the one that most of its songs begin with. */
function albumLang(a: Album): string {
  let language = languages.get(a);
  // The empty string is an answer as well, for an album whose language can't be told. Testing for
  // `undefined` keeps it from being worked out again.
  if (language === undefined) {
    language = a.l || mostSung(a.tr ?? []);
    languages.set(a, language);
  }
  return language;
}

/**
 * Counts just the first language of each song; unknown ids and songs without a language are passed
 * over. With no song left to count the result is the empty string.
 */
function mostSung(ids: readonly TrackId[]): string {
  const count = new Map<string, number>();
  for (const id of ids) {
    const first = S.tr.get(id)?.l?.[0];
    if (first) count.set(first, (count.get(first) ?? 0) + 1);
  }
  // The strict comparison leaves a tie to the language that was met first: two Japanese and two
  // Korean songs, beginning with a Japanese one, give Japanese.
  return [...count].reduce((best, entry) => (entry[1] > best[1] ? entry : best), ['', 0] as [string, number])[0];
}

/**
 * Unlike `albumLang`, this takes every language of a song, so a second language gets its chip as
 * well.
 */
const languagesPresent = perCatalog(() => {
  const present = new Set(newAlbums().map(albumLang));
  for (const { l } of S.snap?.tracks ?? []) for (const language of l ?? []) present.add(language);
  return present;
});

/**
 * Starts empty for every catalog, and `songsIn` fills it language by language as they are asked
 * for.
 */
const byLanguage = perCatalog(() => new Map<string, TrackId[]>());

/**
 * The songs of a language, newest first, because filtering keeps the order of `newSongs`. A song
 * in Korean and English is in both lists. The arrays are shared with the cache and with `lists`,
 * so callers must not change them.
 */
function songsIn(language: string): TrackId[] {
  if (language === 'all') return newSongs();
  const known = byLanguage();
  if (!known.has(language)) {
    known.set(
      language,
      newSongs().filter((id) => S.tr.get(id)?.l?.includes(language)),
    );
  }
  return known.get(language)!;
}

// ---- New

function vNew(v: { lg?: string; n?: number }): Markup {
  const chosen = chosenLanguage(v.lg);
  const albums = newAlbums()
    .filter((album) => chosen === 'all' || albumLang(album) === chosen)
    .slice(0, NEW_ALBUMS);
  const songs = songsIn(chosen);
  // At least one step, at most what there is. With 250 songs, no `n` gives 100, 200 gives 200 and
  // 300 gives 250.
  const shown = Math.min(songs.length, Math.max(NEW_PER, v.n ?? 0));
  // Registers the whole list rather than the drawn part, so that playing goes on past the last
  // visible row.
  const no = listNo(`new|${chosen}`, songs);

  return html`${title(t('menu.newsongs'), t('new.lead'))}
    <div class="chips wrapped" role="group">${languageChips(chosen)}</div>
    ${songs.length > 0 && playAcc('list', no, t('new.play'))}
    ${albums.length + songs.length === 0 && nothing('i-note', t('new.lang_empty'))}
    ${section(t('new.albums'), shelf(albums.map((album) => cardAlbum(album))))}
    ${
      shown > 0 &&
      section(
        t('new.songs_list'),
        html`${trackRows(songs.slice(0, shown), { ctx: `list:${no}` })}${moreBtn(shown, songs.length)}`,
      )
    }`;
}

/**
 * The view's own choice comes first, then the stored one, then the user's language. An empty
 * string counts as no choice.
 */
const chosenLanguage = (lg: unknown) => String(lg || store.get('newLang', '') || MY_SONG_LANG);

function languageChips(chosen: string): Markup[] {
  const present = languagesPresent();
  // The user's language and the chosen one are kept even if the catalog has nothing in them, so
  // the pressed chip doesn't vanish.
  const offered = langOrder().filter((code) => code === MY_SONG_LANG || code === chosen || present.has(code));
  return ['all', ...offered].map((code) =>
    chip(
      code === chosen,
      html`data-open="newsongs" data-nlg="${code}"`,
      code === 'all' ? t('new.lang_all') : songLangName(code),
    ),
  );
}

function chip(on: boolean, attributes: Markup, inner: Markup | string): Markup {
  return html`<button class="chip${on && ' on'}" ${attributes} aria-pressed="${String(on)}">${inner}</button>`;
}

/** Play and shuffle for a list that has no header of its own. */
function playAcc(kind: string, id: number, label: string): Markup {
  return html`<div class="acts">${playPair(kind, id, label)}</div>`;
}

/**
 * The attribute carries the new total, the label the number of songs to come. With 200 of 250
 * shown they are 300 and 50.
 */
function moreBtn(shown: number, total: number): Markup {
  if (shown >= total) return html``;
  return html`<div class="more"><button class="btn" data-newmore="${shown + NEW_PER}">${t('new.more', { n: Math.min(NEW_PER, total - shown) })}</button></div>`;
}

onAttribute('data-newmore', (button) => {
  const record = current();
  if (record.name !== 'newsongs') return;
  // Has to be read before `render`, since drawing the screen anew can take the focus away from the
  // button.
  const held = document.activeElement === button;
  // The number of rows before the press, which is also the index of the first new one: 200 less
  // 100 is 100.
  const from = Number(button.dataset['newmore']) - NEW_PER;
  // Written into the current record, where `vNew` finds it as `v.n`; no entry is added to the
  // navigation.
  record['n'] = Number(button.dataset['newmore']);
  render();
  // Whoever works with the keyboard goes on at the first of the new rows.
  const next = held && songsIn(chosenLanguage(record['lg']))[from];
  if (next) reveal($('center'), next)?.focus({ preventScroll: true });
});

// ---- Artists

export function vArtists(v: { tab?: string; cc?: string }): Markup {
  const played = (S.snap?.artists_top ?? []).flatMap((id) => S.site.get(id) ?? []);
  const tabs = ['songs', ...(played.length ? ['played'] : []), 'new'];
  // An unknown tab, or the one for plays when the catalog has no such list, falls back to the
  // count of songs.
  const tab = tabs.includes(v.tab ?? '') ? v.tab! : 'songs';
  const country = (v.cc ?? '').toUpperCase();
  const source: { site: Site; n?: number }[] =
    tab === 'songs' ? artistCounts() : (tab === 'new' ? newArtists() : played).map((site) => ({ site }));
  const countryOf = (site: Site) => (site.cc ?? '').toUpperCase();
  // The country is filtered before the cut, so a country gets up to a hundred artists of its own,
  // with places from 1.
  const rows = source.filter(({ site }) => !country || countryOf(site) === country).slice(0, ARTISTS);

  // Every tab and chip names both values, so that changing one keeps the other.
  const to = (atab: string, acc: string) => html`data-open="artists" data-atab="${atab}" data-acc="${acc}"`;
  // Taken from the uncut, unfiltered source, so the other countries stay on offer after one was
  // chosen. Codes are in capitals by now, which makes `de` and `DE` one chip.
  const countries = uniq(source.map(({ site }) => countryOf(site)))
    .filter(Boolean)
    .map((code) => ({ code, name: countryName(code) }))
    .sort((a, b) => collator().compare(a.name, b.name));

  return html`${title(
    country ? t('artists.title_in', { c: countryName(country) }) : t('menu.artists'),
    t(`artists.lead_${tab}`),
  )}
    <div class="seg" role="group">${tabs.map(
      (x) =>
        html`<button class="${x === tab && 'on'}" ${to(x, country)} aria-pressed="${String(x === tab)}">${t(`artists.tab_${x}`)}</button>`,
    )}</div>
    ${chipRow([
      chip(!country, to(tab, ''), t('charts.global')),
      ...countries.map(({ code, name }) => chip(code === country, to(tab, code), html`${flag(code)}${name}`)),
    ])}
    ${
      rows.length === 0
        ? nothing('i-user', t('artists.empty'))
        : tab === 'new'
          ? html`<div class="cards">${rows.map(({ site }) => cardArtist(site))}</div>`
          : html`<div class="ranks">${rows.map(({ site, n }, i) => artistRow(site, i + 1, n))}</div>`
    }`;
}

/**
 * `songs` is undefined outside the tab that counts them, and the cell stays empty. A count of 0 is
 * still written, for an artist who has only short tracks.
 */
function artistRow(site: Site, place: number, songs: number | undefined): Markup {
  return html`<button class="rank" data-open="artist" data-id="${site.id}"><span class="n num">${num(place)}</span><span class="pic round">${
    picture(img(site.i)) || icon('i-user')
  }</span><span class="cut"><b class="cut">${site.n}</b>${
    site.cc && html`<span class="sub country">${flag(site.cc)}${countryName(site.cc.toUpperCase())}</span>`
  }</span><span class="t num">${songs !== undefined && t('songs', { n: num(songs) })}</span></button>`;
}

// ---- Playlists

const newPlaylists = perCatalog<Playlist[]>(() => [...S.pl.values()].sort((a, b) => byTime(a, b) || b.id - a.id));

/**
 * Newest first, and of two playlists with the same time the one with the higher id.
 */
function vPublists(): Markup {
  const playlists = newPlaylists();
  return html`${title(t('menu.playlists'), t('pls.lead'))}${
    playlists.length ? playlistCards(playlists) : nothing('i-list', t('pls.empty'))
  }`;
}

// ---- shared by the three

function title(text: string, lead: string): Markup {
  return html`<header class="menu-head"><h1>${text}</h1><p class="muted">${lead}</p></header>`;
}

function nothing(image: IconName, text: string): Markup {
  return html`<div class="empty">${icon(image)}<p>${text}</p></div>`;
}

view('newsongs', vNew, {
  menu: { icon: 'i-sparkle', at: 30 },
  from: ({ nlg }) => ({ lg: nlg }),
  // Only the language chips carry `nlg`; the menu's button has none and opens the screen in the
  // usual way.
  inPlace: ({ nlg }) => !!nlg,
  prepare: newSongs.ahead,
});
view('artists', vArtists, {
  menu: { icon: 'i-user', at: 40 },
  from: ({ atab, acc }) => ({ tab: atab, cc: acc }),
  inPlace: () => true,
  prepare: artistCounts.ahead,
});
view('playlists', vPublists, { menu: { icon: 'i-list', at: 50 } });

// The language that was chosen last is there at the next start.
onEvent('click', '[data-nlg]', ({ dataset }) => store.set('newLang', dataset['nlg']));
