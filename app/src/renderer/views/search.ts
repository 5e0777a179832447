// The search box at the top of the window and the screen with its results. It looks through the catalog on this computer
// while the listener types.
import { html, type Markup } from '../../../common/html.ts';
import type { Album, Site } from '../../../common/snapshot.ts';
import { img, makerOf } from '../frame/catalog.ts';
import { section, shelf } from '../frame/fragments.ts';
import { layOut } from '../frame/layout.ts';
import { current, go } from '../frame/nav.ts';
import { put } from '../frame/put.ts';
import { afterRender, beforeMove, onEvent, paint, type ViewRecord, view } from '../frame/registry.ts';
import type { Song, TrackId } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import {
  albArt,
  cardAlbum,
  cardArtist,
  cardPlaylist,
  coverArt,
  coverHtml,
  direction,
  fab,
  trackRows,
} from './cards.ts';
import { type Found, find, prepareSearch } from './find.ts';
import { vHome } from './home.ts';

const TYPING_PAUSE = 120;
/**
 * Both slices cut at this number, so a song stands either beside the best card or in the list
 * below, never in both. Of 50 songs found, 5 go up and 45 down.
 */
const TOP_SONGS = 5;

/**
 * The record carries `whole` from one drawing to the next. When it is drawn again, for a new
 * catalog say, all results come at once and the page keeps its height. A new query makes a new
 * record and starts with the best ones again.
 */
type SearchRecord = ViewRecord & {
  q?: string;
  /** Set once everything has been drawn. */
  whole?: boolean;
};

/** The results. A keystroke draws the best of them; the rest follows with the next picture on the screen. */
function vSearch(v: SearchRecord): Markup {
  const query = (v.q ?? '').trim();
  if (!query) return vHome();
  const found = find(query);
  const { songs, artists, albums, playlists } = found;
  // This screen has no `#found`, so the step after rendering ends early and plans nothing.
  if (songs.length + artists.length + albums.length + playlists.length === 0) {
    return html`<div class="empty wait">${icon('i-search')}<h1 class="plain">${t('search.none', { q: query })}</h1></div>`;
  }
  const top = songs.slice(0, TOP_SONGS).map((song) => song.id);
  return html`<h1 class="unseen">${query}: ${t('songs', { n: songs.length })}</h1>
    <section class="zero"><div class="sec"><h2>${t('search.songs')}</h2></div><div class="best">${best(found)}${trackRows(
      top,
      { ctx: 'search', compact: true },
    )}</div></section>
    <div id="found">${v.whole && rest(found)}</div>`;
}

function rest({ songs, artists, albums, playlists }: Found): Markup {
  // The context differs from the `search` of the top songs, so playing a row here queues this list
  // alone.
  const ids = songs.slice(TOP_SONGS).map((song) => song.id);
  return html`${section(t('search.artists'), shelf(artists.map((site) => cardArtist(site))))}${section(t('search.albums'), shelf(albums.map((album) => cardAlbum(album))))}${section(
    t('search.playlists'),
    shelf(playlists.map(cardPlaylist)),
  )}${ids.length > 0 && section(t('search.songs'), trackRows(ids, { ctx: 'search2' }))}`;
}

let waiting: { frame: number; task: ReturnType<typeof setTimeout> | undefined } | undefined;

/** Puts the rest into the page once the first results have been painted. */
afterRender(({ record }: { record: SearchRecord }) => {
  const place = document.getElementById('found');
  if (record.name !== 'search' || record.whole || !place) return;
  const draw = () => {
    // From here on, drawing this record again includes the rest directly.
    record.whole = true;
    put(place, rest(find(record.q ?? '')));
    // These rows came in after the page was rendered, so layout and the playing mark have to be
    // run for them here.
    layOut(place);
    paint('playing');
  };
  // At most one drawing may be pending, so an earlier one is dropped before the next is planned.
  cancelRest();
  const after: NonNullable<typeof waiting> = { task: undefined, frame: 0 };
  // A frame callback runs before the browser paints. The timeout set inside it lets that paint
  // happen first, so the top results are visible while the rest is being built.
  after.frame = requestAnimationFrame(() => {
    after.task = setTimeout(draw, 0);
  });
  waiting = after;
});

/**
 * Either stage may be the pending one, so both are cancelled. Cancelling an id that has already
 * run, or an undefined timer, does nothing.
 */
function cancelRest(): void {
  if (!waiting) return;
  cancelAnimationFrame(waiting.frame);
  clearTimeout(waiting.task);
}

/** An artist of that name, else the most popular song, else an album. */
function best({ artists, songs, albums, matches }: Found): Markup | undefined {
  const [artist] = artists;
  // Only the first artist is tested, and by name: "neon" gives the artist Neon, while "neon rain"
  // falls through to the song. If only playlists match, the result is undefined and no card is
  // drawn.
  if (artist && matches(artist.n ?? '')) return bestArtist(artist);
  if (songs[0]) return bestOf('track', t('kind.song'), songs[0]);
  return albums[0] && bestOf('album', t('kind.album'), albums[0]);
}

function bestArtist(site: Site): Markup {
  return bestCard('artist', site.id, site.n, t('kind.artist'), coverArt(img(site.i), 'i-user'), 'round');
}

function bestOf(kind: 'track' | 'album', label: string, item: Song | Album): Markup {
  // Without a known maker the label stands alone, with no dot after it.
  const sub = [label, makerOf(item)].filter(Boolean).join(' · ');
  // Only albums have `tr`, which is how the two types are told apart here.
  return bestCard(kind, item.id, item.t, sub, coverArt('tr' in item ? albArt(item) : img(item.i)));
}

function bestCard(kind: string, id: TrackId, title: string, sub: string, art: Markup, cls = ''): Markup {
  return html`<div class="best-card" data-open="${kind}" data-id="${id}">${coverHtml(art, cls, fab(kind, id, title))}<b class="cut" role="link" tabindex="0" data-open="${kind}" data-id="${id}" ${direction(title)}>${title}</b><span class="sub cut">${sub}</span></div>`;
}

view('search', vSearch, { prepare: prepareSearch });

// ---- the box

let typing: ReturnType<typeof setTimeout>;

onEvent<HTMLInputElement>('input', '#q', (box) => {
  clearTimeout(typing);
  typing = setTimeout(() => {
    const q = box.value.trim();
    // The second argument is true when a search is already on screen. The new query then takes
    // over that step, so typing a long word leaves one entry in the history.
    if (q) go({ name: 'search', q }, current().name === 'search');
    else if (current().name !== 'home') go({ name: 'home' });
  }, TYPING_PAUSE);
});

onEvent('click', '[data-open=home], [data-act=home]', () => {
  // Setting the value from code fires no input event, so this starts no search.
  $<HTMLInputElement>('q').value = '';
});

// Somebody who goes elsewhere doesn't want the results of half a word.
beforeMove(() => {
  clearTimeout(typing);
  // Otherwise the planned drawing could still fill the `#found` of the screen being left.
  cancelRest();
});
