// The data of the visitor page: everything that its script needs to draw every view, so that visitors cause no further
// requests. It is built once per change of the site and travels in the stored page.
import { LANGUAGES } from '../../../common/languages.ts';
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { type PageExt, pageExt } from '../admin/fields.ts';
import { loadFields, loadGames } from '../admin/fieldsrefresh.ts';
import { cleanSocials, socialInfo } from '../admin/lists.ts';
import { apiBase, type Env } from '../common/env.ts';
import { isObject, type JsonObject } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { nowIso } from '../common/time.ts';
import { publicOrigin } from '../service/addresses.ts';
import { effective, loadTvr } from '../service/link.ts';
import { albumLive, artistOf, type Database, liveTrackIds, loadDb } from '../store/db.ts';
import type { Site } from '../store/db-types.ts';
import { loadAiTools, pickAiToolNames } from './aitools.ts';
import { loadGenreNames, pickGenreNames, usedGenreKeys } from './genrenames.ts';
import type { PageAlbum, PageData, PageSite, PageSocial, PageTrack } from './pagedata-types.ts';
import { parts } from './pageparts.ts';
import { tolerantReads } from './reads.ts';
import { newestFirst } from './songorder.ts';
import type { Ui } from './ui.ts';

/** The form of the page's data, as the programs that read it know it. */
export const RENDER_VERSION = '33';
/** Other programs find the data in the page by this very tag. */
export const DATA_TAG = '<script type="application/json" id="tvr-data">';

const SPRITE = '/_app/socials.svg?v=2';
const ICONS = '/_app/icons.svg?v=3';
const MAX_GENRES = 3;
const MAX_SOCIALS = 10;
const FOOTER_MAX = 200;
const SOCIAL_NAME_MAX = 40;
export const VERSION = /^[0-9a-f]{8}$/;
const COLOUR = /^#[0-9a-f]{6}$/;
const AI_TOOL = /^[a-z0-9-]{1,24}$/;
const LANG = /^[a-z]{2,3}(-[A-Za-z]{2,4})?$/;
const DAY = /^\d{4}-\d{2}-\d{2}$/;
const SAFE_LINK = /^https:\/\/[^\s"'<>`\\]+$/;
/** The languages other than English in which the service greets its visitors. */
const TVR_LANGS = Object.keys(LANGUAGES).filter((code) => code !== 'en');

/** What the page shows of the site's database. */
export interface PageCatalog {
  site: CatalogSite;
  tracks: CatalogTrack[];
  albums: CatalogAlbum[];
}

export interface CatalogSite extends Omit<PageSite, 'likes'> {
  banner: JsonObject | null;
  profile_color: string;
  footer: string;
  ads: JsonObject | null;
  promos: unknown[];
  socials: PageSocial[];
  /** Where the link to the service leads. */
  powered?: string;
  /** Whether an empty place for ads says so. */
  promo_note?: boolean;
}

type CatalogTrack = Omit<PageTrack, 'add' | 'po' | 'pl' | 'lk'>;
type CatalogAlbum = Pick<PageAlbum, 'id' | 'title' | 'artist' | 'track_ids' | 'published_at' | 'desc'> & {
  cover_url: string | null;
};

/** What pages tell search engines, kept with the stored page. */
export interface SeoContext {
  /** The address that the world knows the site by. */
  origin: string;
  lang: string;
  /** The token that proves the site's owner to a search engine. */
  gsv: string;
  /** Search engines are to stay away. */
  off: boolean;
  img: string;
  /** Origins of the games server and of the ranking files. */
  gm: string;
  gro: string;
}

export async function buildPageData(
  env: Env,
  request: Request,
  ui: Pick<Ui, 'menus'>,
  reads = tolerantReads(),
): Promise<{ data: PageData; cs: CatalogSite; seo: SeoContext }> {
  const [ext, { db }, link, countsOn] = await Promise.all([
    loadFields(env, true).then(pageExt),
    loadDb(env),
    reads.or(loadTvr(env, true), null).then((memo) => memo?.data ?? null),
    reads.or(parts.countsOn(env), false),
  ]);
  const service = imageOrigin(env);
  const { site: cs, tracks, albums } = normalizeCatalog(pageSource(db, `${service}/img/default/`, ext));
  tracks.sort(newestFirst);
  albums.sort(newestFirst);
  const siteId = effective(env, link).site_id;
  const likes = !db.site.likes_off && (countsOn || siteId !== null);
  const tools = [...new Set(tracks.flatMap(({ at }) => at ?? []))];
  const keys = usedGenreKeys(tracks, ui.menus);
  const [popular, genres, aitools, games] = await Promise.all([
    parts.popularity(env, db),
    reads.or(loadGenreNames(env, request, keys), pickGenreNames(undefined, keys)),
    tools.length > 0 ? loadAiTools(env).then((index) => pickAiToolNames(index, tools)) : undefined,
    db.site.games_off ? undefined : reads.or(loadGames(env), undefined),
  ]);

  cs.powered = poweredUrl(service, cs.default_lang);
  cs.promo_note = !db.site.promo_note_off;
  const addOn = siteId !== null && !db.site.add_off;
  const { name, artist_name, description, default_lang, guestbook, gb_mode, profile_v } = cs;
  const data: PageData = {
    v: RENDER_VERSION,
    site: { name, artist_name, description, default_lang, guestbook, gb_mode, likes, profile_v },
    games: games?.url ?? '',
    gr: games?.url && games.r ? { r: games.r, rt: games.rt, w: service } : null,
    add: addOn ? `${service}/add?site=${encodeURIComponent(siteId)}` : '',
    lka: likes && siteId ? { u: `${service}/api/v1/likes`, s: siteId } : null,
    lkl: likes && countsOn,
    lkd: likes && DAY.test(popular.likesDay) ? popular.likesDay : '',
    menus: ui.menus,
    socials: cs.socials,
    sprite: SPRITE,
    icons: ICONS,
    albums: albums.map(({ cover_url, desc, ...album }) => ({
      id: album.id,
      title: album.title,
      artist: album.artist,
      has_cover: cover_url !== null,
      cover: cover_url ?? '',
      track_ids: album.track_ids,
      published_at: album.published_at,
      ...(desc && { desc }),
    })),
    tracks: tracks.map(({ il, ...track }) => ({
      ...track,
      ...(il && VERSION.test(il) && { il }),
      ...(popular.places[track.id] && { po: popular.places[track.id] }),
      ...(popular.plays[track.id] && { pl: popular.plays[track.id] }),
      ...(likes && popular.likes[track.id] && { lk: popular.likes[track.id] }),
      ...(siteId && { add: 1 as const }),
    })),
    genres,
    fields: ext.labels(),
    ...(aitools && { aitools }),
  };
  const seo: SeoContext = {
    origin: publicOrigin(env, link, new URL(request.url).origin),
    lang: default_lang || 'en',
    gsv: db.site.gsv ?? '',
    off: db.site.search_off === true,
    img: profile_v ? `/p?v=${profile_v}` : '',
    gm: originOf(data.games),
    gro: originOf(data.gr?.r ?? ''),
  };
  return { data, cs, seo };
}

/** The songs and albums that visitors see now, which are those of the public catalog. `pictures` is where the service keeps its default pictures. */
export function pageSource(db: Database, pictures = '', ext?: PageExt): PageCatalog {
  const now = nowIso();
  const ids = liveTrackIds(db, now);
  const shown = Object.values(db.tracks).filter(({ id }) => ids.has(id));
  const tracks = shown.map((track): CatalogTrack => {
    const values = ext?.valuesOf(track.ext);
    const img = pictureOf(track, pictures);
    return {
      id: track.id,
      title: track.title,
      artist: artistOf(track, db.site),
      genres: track.genres,
      duration: track.duration,
      published_at: track.created_at || '',
      ...(img && { img }),
      ...(track.img_v && VERSION.test(track.img_lg_v ?? '') && { il: track.img_lg_v }),
      ...(track.lyrics_v && { ly: track.lyrics_v }),
      ...(AI_TOOL.test(track.ai_tool ?? '') && { at: track.ai_tool }),
      ...(values && { ext: values }),
    };
  });
  const albums = Object.values(db.albums)
    .filter((album) => albumLive(album, now))
    .map((album) => ({
      id: album.id,
      title: album.title,
      artist: artistOf(album, db.site),
      cover_url: album.has_cover ? `/c/${album.id}${album.cover_v ? `?v=${album.cover_v}` : ''}` : null,
      track_ids: album.track_ids.filter((id) => ids.has(id)),
      published_at: album.created_at || '',
      ...(album.desc && { desc: album.desc }),
    }))
    .filter(({ track_ids }) => track_ids.length > 0);
  return { site: siteOf(db.site), tracks, albums };
}

function pictureOf(track: { id: string; img_v?: string; img?: number }, pictures: string): string {
  if (track.img_v) return `/i/${track.id}?v=${track.img_v}`;
  const number = track.img ?? 0;
  return pictures && Number.isInteger(number) && number > 0 ? `${pictures}${String(number).padStart(5, '0')}.webp` : '';
}

function siteOf(site: Site): CatalogSite {
  return {
    name: site.name,
    artist_name: site.artist_name || site.name,
    description: site.description || '',
    default_lang: site.default_lang || 'en',
    banner: site.banner ? { ...site.banner } : null,
    profile_v: site.profile_v ?? '',
    profile_color: site.profile_color ?? '',
    footer: site.footer ?? '',
    ads: site.ads ?? null,
    promos: site.promos ?? [],
    guestbook: site.guestbook !== false,
    gb_mode: site.gb_mode === 'members' ? 'members' : 'open',
    socials: cleanSocials(site.socials).map(({ key, url }) => {
      const network = socialInfo(key);
      return { key, name: network?.name ?? key, icon: network?.icon || 'link', url };
    }),
  };
}

/** Drops what could not be shown or reached: the database may come from any earlier program. */
export function normalizeCatalog({ site, tracks, albums }: PageCatalog): PageCatalog {
  const kept = tracks
    .filter(({ id, genres }) => RECORD_KEY.test(id) && Array.isArray(genres) && genres.length > 0)
    .map((track) => ({
      ...track,
      genres: track.genres.filter((key) => RECORD_KEY.test(key)).slice(0, MAX_GENRES),
      duration: Math.trunc(Number(track.duration)) || 0,
    }));
  const ids = new Set(kept.map(({ id }) => id));
  return {
    site: {
      ...site,
      name: textOr(site.name, 'My Music') || 'My Music',
      artist_name: textOr(site.artist_name, ''),
      description: textOr(site.description, ''),
      default_lang: LANG.test(site.default_lang) ? site.default_lang : 'en',
      banner: isObject(site.banner) ? site.banner : null,
      profile_v: textOr(site.profile_v, ''),
      profile_color: COLOUR.test(site.profile_color) ? site.profile_color : '',
      footer: textOr(site.footer, '').slice(0, FOOTER_MAX),
      ads: isObject(site.ads) ? site.ads : null,
      promos: Array.isArray(site.promos) ? site.promos : [],
      socials: site.socials
        .filter(({ key, icon, url }) => RECORD_KEY.test(key) && RECORD_KEY.test(icon) && SAFE_LINK.test(url))
        .slice(0, MAX_SOCIALS)
        .map((link) => ({ ...link, name: (link.name || link.key).slice(0, SOCIAL_NAME_MAX) })),
    },
    tracks: kept,
    albums: albums
      .filter(({ id, track_ids }) => RECORD_KEY.test(id) && Array.isArray(track_ids))
      .map((album) => ({ ...album, track_ids: album.track_ids.filter((id) => ids.has(id)) })),
  };
}

function textOr(value: unknown, other: string): string {
  return typeof value === 'string' ? value : other;
}

/** The service's web address: it has the default pictures, the page that adds songs, and the likes. */
export function imageOrigin(env: Env): string {
  return originOf(apiBase(env)) || SERVICE_ORIGIN;
}

/** The service's front page in the site's language. */
export function poweredUrl(origin: string, lang: string): string {
  const home = /^https?:\/\/[^/\s]+$/.test(origin) ? origin : SERVICE_ORIGIN;
  const code = lang.toLowerCase();
  return TVR_LANGS.includes(code) ? `${home}/${code}/` : `${home}/`;
}

function originOf(address: string): string {
  const origin = URL.canParse(address) ? new URL(address).origin : '';
  return origin === 'null' ? '' : origin;
}
