// Fills a skin with the site: the skin arranges the page and styles it, and this decides everything inside it. A skin
// that leaves a part out still gets what every page must show, at the place where it does the least harm.
import { html, type Insertable, type Markup, trusted } from '../../../common/html.ts';
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { fieldsStamp } from '../admin/fieldsrefresh.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject } from '../common/json.ts';
import { ADSENSE_CLIENT, ADSENSE_SLOT } from '../common/limits.ts';
import { KEY } from '../store/objects.ts';
import { assetText } from './assets.ts';
import { buildPageData, type CatalogSite, DATA_TAG, RENDER_VERSION, type SeoContext, VERSION } from './pagedata.ts';
import type { PageData, PageSocial } from './pagedata-types.ts';
import { parts } from './pageparts.ts';
import { tolerantReads } from './reads.ts';
import { scriptJson } from './scriptjson.ts';
import { PLACEHOLDER, POWERED_BY, placeholdersOf } from './skincheck.ts';
import { firstTag, insert, type Piece, pieces } from './tags.ts';
import { BUILTIN_SKINS, readUi, skinKey } from './ui.ts';

/** Stands where every answer puts a number of its own, which lets the page's scripts run beside ads. */
export const NONCE = '__TVR_NONCE__';
export const NONCE_ATTRIBUTE = ` nonce="${NONCE}"`;
/** The build of this program. Another one may draw the same site otherwise. */
const BUILD = '__TVR_BUILD__';
const ADSENSE = 'https://pagead2.googlesyndication.com/pagead/js/adsbygoogle.js';
const MINIMAL_SKIN = '<!doctype html><html lang="{{lang}}"><body>{{menu}}{{content}}{{player}}</body></html>';
const NOTE_SIGN = '\u266a';

export interface AdsConfig {
  client: string;
  /** Ids of the units, or empty. */
  top: string;
  left: string;
  geo: unknown;
}

export interface BuiltPage {
  /** The page, its data element empty. */
  frame: string;
  data: PageData;
  /** Tells what it was made from. */
  stamp: string;
  seo: SeoContext;
  /** Nothing of it is missing because a read failed. */
  isWhole: boolean;
}

export async function buildPage(env: Env, request: Request): Promise<BuiltPage> {
  const [db, { ui, etag }, fields] = await Promise.all([env.BUCKET.head(KEY.db), readUi(env), fieldsStamp(env)]);
  const reads = tolerantReads();
  const [skin, { data, cs, seo }] = await Promise.all([
    loadSkin(env, request, ui.skin, reads),
    buildPageData(env, request, ui, reads),
  ]);
  const stamp = makeStamp(db?.etag, etag, fields);
  return { frame: renderFrame(skin, data, cs), data, stamp, seo, isWhole: !reads.failed };
}

/** Another stamp means that a page is out of date. The footer names the year. */
export function makeStamp(db: string | undefined, ui: string | undefined, fields: string | undefined): string {
  return `${db || '-'}|${ui || '-'}|${fields || '-'}|v${RENDER_VERSION}|y${new Date().getUTCFullYear()}|${BUILD}`;
}

export async function loadSkin(env: Env, request: Request, name: string, reads = tolerantReads()): Promise<string> {
  const stored = BUILTIN_SKINS.includes(name) ? null : await env.BUCKET.get(skinKey(name));
  if (stored) return stored.text();
  const builtin = BUILTIN_SKINS.includes(name) ? name : 'light';
  return (await reads.or(assetText(env, request, `/_skins/${builtin}`), undefined)) ?? MINIMAL_SKIN;
}

/** The whole page in one text. */
export function renderSkin(skin: string, data: PageData, site: CatalogSite): string {
  const frame = renderFrame(skin, data, site);
  return insert(frame, [[frame.indexOf(DATA_TAG) + DATA_TAG.length, scriptJson(data)]]);
}

function renderFrame(skin: string, data: PageData, site: CatalogSite): string {
  const names = placeholdersOf(skin);
  const ads = adsConfig(site.ads);
  const footer = footerHtml(site);
  const spots = adSpots(names, ads, site);
  const blocks: Record<string, Insertable> = {
    site_name: site.name,
    artist_name: site.artist_name,
    description: site.description,
    lang: site.default_lang || 'en',
    year: thisYear(),
    menu: trusted('<nav id="tvr-menu" class="tvr-menu"></nav><div id="tvr-search" class="tvr-search"></div>'),
    content: trusted('<main id="tvr-content" class="tvr-content"></main>'),
    player: trusted('<div id="tvr-player" class="tvr-player" hidden></div>'),
    lang_select: trusted('<div id="tvr-lang" class="tvr-lang"></div>'),
    banner: bannerHtml(site),
    profile: profileHtml(site),
    footer: [!names.has('ad_bottom') && spots.bottom, footer],
    ad_top: spots.top,
    ad_left: spots.left,
    ad_bottom: spots.bottom,
    socials: socialsHtml(data.socials, data.sprite),
    hero: names.has('hero') && heroHtml(site, data),
  };

  // A banner or an ad that the skin has no place for follows what is there, or opens the page.
  const unplaced = html`${!names.has('banner') && blocks['banner']}${!names.has('ad_top') && spots.top}`.text;
  let behindBanner = names.has('banner') ? unplaced : '';
  const filled = skin.replace(PLACEHOLDER, (_, name: string) => {
    const block = Object.hasOwn(blocks, name) ? html`${blocks[name]}`.text : '';
    if (name !== 'banner') return block;
    const all = block + behindBanner;
    behindBanner = '';
    return all;
  });

  const page = withoutNonce(filled);
  const tags = [...pieces(page)];
  const body = firstTag(tags, 'open', 'body');
  const bodyEnd = tags.findLast(({ kind, name }) => kind === 'close' && name === 'body');
  const head = firstTag(tags, 'open', 'head')?.end ?? firstTag(tags, 'open', 'style')?.at;
  // Nothing goes before the document type, or browsers take the page for one of the nineties.
  const start = /^\s*<!doctype[^>]*>/i.exec(page)?.[0].length ?? 0;
  const isKit = names.has('hero') || classesOf(body).includes('tvr-kit');
  const ending = html`${
    !names.has('footer') && [!names.has('ad_bottom') && spots.bottom, html`<div class="tvr-adminbar">${footer}</div>\n`]
  }${trusted(dataAndScripts(ads))}`;
  return insert(page, [
    [firstTag(tags, 'close', 'head')?.at ?? start, ads ? loader(ads) : ''],
    [head ?? start, styleSheets(isKit) + ownColour(site)],
    [body?.end ?? start, names.has('banner') ? '' : unplaced],
    [bodyEnd?.at ?? page.length, ending.text],
  ]);
}

/** The ads of the page's three places. What a skin has no left column for goes to the bottom. */
function adSpots(names: Set<string>, ads: AdsConfig | undefined, { promos, promo_note }: CatalogSite) {
  const hasLeft = names.has('ad_left');
  const left = parts.promoSlot(promos, 'left');
  const unit = ads?.top ? adUnit(ads, 'top') : undefined;
  return {
    top: html`${unit}${parts.promoSlot(promos, 'top', !unit && promo_note !== false)}`,
    left: hasLeft && html`${ads?.left && adUnit(ads, 'left')}${left}`,
    bottom: html`${parts.promoSlot(promos, 'bottom')}${!hasLeft && left}`,
  };
}

// The site's own blocks. Other programs find the two pictures by their class and source, in this order.

function bannerHtml({ banner }: CatalogSite): Markup | undefined {
  const v = banner?.['v'];
  if (typeof v !== 'string' || !VERSION.test(v)) return undefined;
  const [width, height] = [banner?.['w'], banner?.['h']].map((side) => Math.trunc(Number(side)) || 0);
  return html`<div class="tvr-banner"><img class="tvr-banner-img" src="/b?v=${v}" alt="" width="${width}" height="${height}" fetchpriority="high"></div>`;
}

function profileHtml({ profile_v }: CatalogSite): Markup | undefined {
  if (!VERSION.test(profile_v)) return undefined;
  return html`<img class="tvr-profile" src="/p?v=${profile_v}" srcset="/p?s=s&amp;v=${profile_v}" alt="" width="400" height="400">`;
}

export function heroHtml(site: CatalogSite, data: Pick<PageData, 'socials' | 'sprite' | 'tracks'>): Markup {
  const { name, artist_name, description, profile_color } = site;
  const letter = html`<span class="tvr-profile is-letter" style="--tvr-letter-c:${letterColor(name)}" aria-hidden="true">${firstLetter(name)}</span>`;
  return html`<header class="tvr-hero${data.socials.length > 0 && ' has-soc'}"${
    profile_color && html` style="--tvr-hero-c:${profile_color}"`
  }><div class="tvr-hero-in">${profileHtml(site) ?? letter}<h1 class="tvr-hero-name">${name}</h1><p class="tvr-hero-meta">${
    artist_name && artist_name !== name && html`<span class="tvr-hero-artist">${artist_name}</span>`
  }<span class="tvr-hero-count"></span></p>${
    description &&
    html`<div class="tvr-hero-desc"><p>${description}</p><button type="button" class="tvr-hero-more"></button></div>`
  }${socialsHtml(data.socials, data.sprite)}${
    data.tracks.length > 0 && html`<div class="tvr-hero-actions" id="tvr-hero-actions"></div>`
  }</div></header>`;
}

export function socialsHtml(links: readonly PageSocial[], sprite: string): Markup | undefined {
  if (links.length === 0) return undefined;
  return html`<div class="tvr-socials">${links.map(
    ({ key, name, icon, url }) =>
      html`<a class="tvr-social is-${key}" href="${url}" target="_blank" rel="noopener" title="${name}"><svg class="tvr-social-icon" aria-hidden="true" focusable="false"><use href="${sprite}#${icon}"></use></svg><span class="tvr-social-name">${name}</span></a>`,
  )}</div>`;
}

function footerHtml({ footer, name, powered }: CatalogSite): Markup {
  const year = String(thisYear());
  const text = footer ? footer.replaceAll('{year}', year) : `© ${year} ${name}`;
  return html`<div class="tvr-footer"><span class="tvr-footer-text">${text}</span>${poweredHtml(powered)}<a class="tvr-admin-link" href="/admin/" rel="nofollow">${trusted('&#9881;')} <span class="tvr-admin-text">Admin</span></a></div>`;
}

export function poweredHtml(address: string | undefined): Markup {
  return html`<a class="tvr-powered" href="${address || `${SERVICE_ORIGIN}/`}">${POWERED_BY}</a>`;
}

export function firstLetter(name: string): string {
  const [first] = name.trim();
  return first?.toUpperCase() ?? NOTE_SIGN;
}

/** The colour behind the letter: any, but always the same for a name. */
export function letterColor(name: string): string {
  let hash = 2166136261;
  for (const letter of name) hash = Math.imul(hash ^ letter.codePointAt(0)!, 16777619);
  return `hsl(${(hash >>> 0) % 360} 30% 34%)`;
}

// Styles, scripts and data

function styleSheets(isKit: boolean): string {
  return ['base', ...(isKit ? ['kit'] : [])]
    .map((name) => `<link rel="stylesheet" href="/_app/${name}.css?v=${RENDER_VERSION}">`)
    .join('');
}

/** The whole page takes on the artist's colour from its first moment, and without scripts. */
function ownColour({ profile_color }: CatalogSite): string {
  return profile_color && `<style>body{--tvr-hero-c:${profile_color}}</style>`;
}

function dataAndScripts(ads: AdsConfig | undefined): string {
  const nonce = ads ? NONCE_ATTRIBUTE : '';
  const script = (name: string) =>
    `<script src="/_app/${name}.js?v=${RENDER_VERSION}" fetchpriority="low"${nonce}></script>\n`;
  return `${DATA_TAG}</script>\n${script('strings')}${script('visitor')}`;
}

// Ads of the network that the artist has an account with

export function adsConfig(settings: JsonObject | null): AdsConfig | undefined {
  if (!isObject(settings) || settings['on'] !== true) return undefined;
  const { client, top, left, geo } = settings;
  if (typeof client !== 'string' || !ADSENSE_CLIENT.test(client)) return undefined;
  const slot = (id: unknown) => (typeof id === 'string' && ADSENSE_SLOT.test(id) ? id : '');
  return { client, top: slot(top), left: slot(left), geo };
}

function adUnit(ads: AdsConfig, place: 'top' | 'left'): Markup {
  return html`<div class="tvr-ad tvr-ad-${place}"${parts.geoAttr(ads.geo)}><ins class="adsbygoogle" style="display:block" data-ad-client="${ads.client}" data-ad-slot="${ads[place]}" data-ad-format="auto" data-full-width-responsive="true"></ins></div>`;
}

function loader({ client }: AdsConfig): string {
  return `<script async src="${ADSENSE}?client=${client}" crossorigin="anonymous"${NONCE_ATTRIBUTE}></script>`;
}

/**
 * Only this program says which scripts may run, so what a skin brought is gone before the scripts are put in. A letter
 * takes the sign's place: without one its two sides would become one word that nobody has checked.
 */
function withoutNonce(page: string): string {
  return page.replaceAll(NONCE, 'x');
}

function classesOf(tag: Piece | undefined): string[] {
  return tag?.attributes.find(({ name }) => name === 'class')?.value.split(/\s+/) ?? [];
}

function thisYear(): number {
  return new Date().getUTCFullYear();
}
