// The home view: what was played last, and the rows that introduce the catalog. Every opening of home keeps its own
// numbers on its record, so that back shows the same rows again.
import { html, type Markup } from '../../../common/html.ts';
import type { Playlist, Site } from '../../../common/snapshot.ts';
import { dailyGlobalIds } from '../charts/files.ts';
import { gl, img, makerOf } from '../frame/catalog.ts';
import { DEVICE } from '../frame/device.ts';
import { section, setTint, shelf } from '../frame/fragments.ts';
import { current } from '../frame/nav.ts';
import { atOnce, each, type Work } from '../frame/pieces.ts';
import { afterCatalog, afterRender, type ViewRecord, view } from '../frame/registry.ts';
import { S, type Song, type TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { fmt, t, uniq } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { heaviest, roundHalfUp } from '../intro/index.ts';
import { introIx, listener, vectorOf } from '../intro/page.ts';
import { homeSeed, newOpening, type SavedSeed, saltOf, seedRand } from '../intro/seeds.ts';
import { seenAdd, seenMap } from '../intro/seen.ts';
import { popularNow, type Release, type Shelves, shelves } from '../intro/shelves.ts';
import { newRows } from './browse.ts';
import {
  ART_OV,
  cardAlbum,
  cardArtist,
  cardPlaylist,
  cardTrack,
  direction,
  mosaic,
  PC_BADGE,
  picture,
} from './cards.ts';

const TILES = 16;
const BACK_IN = 12;
const FEATURED = 3;
const PEEK = 4;
/** Without a list of popular artists, this much of the daily chart stands in. */
const CHART_FOR_ARTISTS = 100;

export type HomeRecord = ViewRecord & {
  /** Seed of this opening, and how often the new releases had been shown before it. */
  rs?: number;
  seen?: ReadonlyMap<string, number>;
  /** Set once this opening has been counted as a showing. */
  counted?: boolean;
};

export const HOME_SEED = fixSeed();
let withoutRecord: number | undefined;
/** The row of new releases that was drawn last. */
let released: readonly Release[] = [];

/** The home view of a record. Without one (an empty search) it shows the same rows for the life of the page. */
export function vHome(record?: HomeRecord): Markup {
  const rows = ready && ready.record === record && ready.of === S.snap ? ready.rows : atOnce(rowsOf(record));
  ready = undefined;
  released = rows.newAlb;
  const first = firstSongs();
  setTint(first.songs[0]?.c);
  return html`${heading()}${page(first, rows)}`;
}

/** Everything below the heading. */
function page(first: FirstSongs, rows: Shelves): Markup {
  const all = (attributes: Markup) => html`<button class="link" ${attributes}>${t('home.show_all')}</button>`;
  return html`${firstBlock(first)}
    ${section(t('home.new_releases'), shelf(rows.newAlb.map(cardRel)), all(html`data-open="newsongs" data-id="0"`))}
    ${section(t('home.rec_albums'), shelf(rows.recAlb.map((album) => cardAlbum(album))))}
    ${section(t('home.new_artists'), shelf(rows.newArt.map((site) => cardArtist(site))), all(html`data-open="artists" data-id="0" data-atab="new"`))}
    ${section(t('home.rec_playlists'), shelf(rows.recPl.map(cardPlaylist)))}
    ${section(t('home.similar_artists'), shelf(rows.likeA.map((site) => cardArtist(site, mainStyle(site)))))}
    ${section(t('home.jump_back'), shelf(lastAlbums().map((album) => cardAlbum(album))))}
    ${section(t('home.missed_music'), shelf(rows.missed.map(cardRel)))}
    ${section(t('home.top_artists'), shelf(rows.top.map((site) => cardArtist(site))))}
    ${featured(rows.recPl.slice(0, FEATURED))}`;
}

/** Rows that have been picked for the next drawing of a record. */
let ready: { record: HomeRecord; of: typeof S.snap; rows: Shelves } | undefined;

function* prepare(record: HomeRecord): Work<void> {
  yield* knowLists();
  ready = { record, of: S.snap, rows: yield* rowsOf(record) };
}

function rowsOf(record?: HomeRecord): Work<Shelves> {
  if (record && record.rs === undefined) Object.assign(record, { rs: newOpening(), seen: seenMap() });
  return pickRows(record?.rs ?? (withoutRecord ??= newOpening()), record?.seen ?? seenMap());
}

view('home', vHome, { menu: { icon: 'i-home', at: 10 }, prepare });

afterRender(({ record }: { record: HomeRecord }) => {
  if (record.name !== 'home' || record.counted) return;
  record.counted = true;
  if (released.length) seenAdd(released.map((release) => release.id));
});

// What all openings share is worked out ahead, so that the first one needn't wait for it. The next start's view, which is
// drawn after it, brings the rest.
afterCatalog(function* () {
  if (current().name !== 'home') yield* knowLists();
});

/** The view of another opening, on another day's seed, as it will look: for the next start of the program. */
export function* homeOf(opening: number, seed: number, now: number): Work<{ tint: string | undefined; view: Markup }> {
  const rows = yield* pickRows(opening, seenMap(), seed, now);
  yield;
  const first = firstSongs();
  return { tint: first.songs[0]?.c, view: page(first, rows) };
}

/** Finds out the languages and genres that the rows are going to ask for all at once. */
function* knowLists(): Work<void> {
  const { I, sites } = introIx();
  yield;
  for (const lists of [S.alb, S.pl]) {
    yield* each<{ tr: readonly TrackId[] }>(lists.values(), ({ tr }) => {
      I.langOf(tr);
      I.listGenre(tr);
    });
  }
  yield* each(sites, ({ id }) => void I.siteLang(id));
}

/** The card of a release: an album's, or a single song's. */
function cardRel(release: Release): Markup {
  return release.track ? cardTrack(release.track) : cardAlbum(release.album!);
}

function* pickRows(
  opening: number,
  seen: ReadonlyMap<string, number>,
  seed = HOME_SEED,
  now = Date.now(),
): Work<Shelves> {
  const { I, singles, sites } = introIx();
  yield;
  const heardSites = S.hist.flatMap(({ id }) => S.tr.get(id)?.s ?? []);
  return yield* shelves({
    I,
    ...listener(),
    seed,
    now,
    albums: S.snap?.albums ?? [],
    playlists: S.snap?.playlists ?? [],
    singles,
    sites,
    newSites: newRows().artists,
    top: popularArtists(),
    heard: new Set(S.hist.map(({ id }) => id)),
    hSites: new Set(heardSites),
    openRand: seedRand(opening),
    seen,
    stage: Number(S.snap?.app?.hs) || 1,
    devSalt: saltOf(DEVICE),
  });
}

function popularArtists(): Site[] {
  const named = (S.snap?.artists_top ?? []).flatMap((id) => S.site.get(id) ?? []);
  if (named.length) return named;
  const score = new Map<number, number>();
  dailyGlobalIds()
    .slice(0, CHART_FOR_ARTISTS)
    .forEach((id, i) => {
      const site = S.tr.get(id)?.s;
      if (site !== undefined) score.set(site, (score.get(site) ?? 0) + CHART_FOR_ARTISTS - i);
    });
  return [...score].sort((a, b) => b[1] - a[1]).flatMap(([id]) => S.site.get(id) ?? []);
}

function lastAlbums() {
  const ids = uniq(S.hist.map(({ id }) => S.albOf.get(id)));
  return ids.flatMap((id) => (id !== undefined && S.alb.get(id)) || []).slice(0, BACK_IN);
}

// ---- the first block

type FirstSongs = { title: string; songs: Song[] };

/** What was played last; for a new listener what everybody plays. */
function firstSongs(): FirstSongs {
  const songs = uniq(S.hist.map(({ id }) => id)).flatMap((id) => S.tr.get(id) ?? []);
  if (songs.length > 0) return { title: t('home.recent'), songs: songs.slice(0, TILES) };
  const { I, X } = introIx();
  return { title: t('home.popular_now'), songs: popularNow(I, X, dailyGlobalIds(), TILES) };
}

function firstBlock({ title, songs }: FirstSongs): Markup {
  if (songs.length === 0) return html``;
  return html`<section class="first"><div class="sec"><h2>${title}</h2></div>
    <div class="quick" data-list="${songs.map((song) => song.id).join()}">${songs.map(tile)}</div></section>`;
}

function tile(song: Song): Markup {
  return html`<button class="tile" data-qid="${song.id}" title="${song.t}"><span class="pic">${picture(img(song.i)) || icon('i-note')}${song.loc && PC_BADGE}${ART_OV}</span><span><b class="cut" ${direction(song.t)}>${song.t}</b><span class="sub cut" ${direction(makerOf(song))}>${makerOf(song)}</span></span></button>`;
}

// ---- featured playlists

function featured(playlists: readonly Playlist[]): Markup {
  if (playlists.length === 0) return html``;
  return section(t('home.featured_pl'), html`<div class="feats"><div>${playlists.map(feature)}</div></div>`);
}

function feature(playlist: Playlist): Markup {
  const songs = playlist.tr.flatMap((id) => S.tr.get(id) ?? []);
  const seconds = songs.reduce((sum, song) => sum + (song.d || 0), 0);
  const minutes = Math.max(1, roundHalfUp(seconds / 60));
  return html`<button class="feat" data-open="playlist" data-id="${playlist.id}" aria-label="${playlist.t}">
    <span class="feat-top">${mosaic(playlist)}<span><span class="sub">${t('kind.playlist')}</span><b>${playlist.t}</b><span class="sub">${t('songs', { n: playlist.tr.length })} · ${t('min', { n: minutes })}</span></span></span>
    <span class="feat-songs">${songs
      .slice(0, PEEK)
      .map(
        (song) =>
          html`<span><span class="pic">${picture(img(song.i))}</span><span class="cut" ${direction(song.t)}>${song.t}<span class="sub"> · ${makerOf(song)}</span></span><span class="num">${fmt(song.d)}</span></span>`,
      )}</span></button>`;
}

// ---- small things

/** Chromium notes when it was first on the screen, for whoever measures the start. */
export function heading(): Markup {
  const hour = new Date().getHours();
  return html`<h1 elementtiming="home">${t(hour < 12 ? 'home.hi_morning' : hour < 18 ? 'home.hi_day' : 'home.hi_evening')}</h1>`;
}

/** The genre that a channel plays most. */
function mainStyle(site: Site): string {
  const genre = heaviest(vectorOf(site.id).g);
  return genre ? gl(genre) : '';
}

/** Fixed when the page starts: the day's rows stay as they are for its life. */
function fixSeed(): number {
  const saved = store.get<Partial<SavedSeed>>('homeSeed', {});
  const { seed, save } = homeSeed(saved, Date.now(), new Date().getTimezoneOffset());
  store.set('homeSeed', save);
  return seed;
}
