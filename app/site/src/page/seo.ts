// What search engines get: the views drawn into every page, the two files that they ask for first, and the stored
// sitemap, which is written only when it says something new.
import { esc, html, type Markup, trusted } from '../../../common/html.ts';
import { sha256Hex } from '../common/crypto.ts';
import { apiBase, type Env } from '../common/env.ts';
import { isObject, parseJson } from '../common/json.ts';
import { siteBox } from '../common/memory.ts';
import { publicOrigin } from '../service/addresses.ts';
import { loadTvr } from '../service/link.ts';
import { refreshSub, subStale } from '../service/subdomain.ts';
import { type Database, loadDb } from '../store/db.ts';
import { assetText } from './assets.ts';
import { lyricLines } from './lyidx.ts';
import { normalizeCatalog, pageSource, type SeoContext } from './pagedata.ts';
import type { PageAlbum, PageData, PageMenu, PageTrack } from './pagedata-types.ts';
import { tolerantReads } from './reads.ts';
import { scriptJson } from './scriptjson.ts';
import {
  absolute,
  clip,
  day,
  flat,
  menuLabel,
  menuSongs,
  type Route,
  type Texts,
  tx,
  type View,
  viewOf,
} from './seoviews.ts';
import { newestFirst } from './songorder.ts';
import { firstTag, insert, type Piece, pieces } from './tags.ts';
import { readUi } from './ui.ts';

/**
 * A page address passes from seoRoute through viewOf into a copy of the page: seoPage puts the
 * view's markup into the two empty containers and rewrites the head to match. seoFile answers
 * robots.txt from constants and takes the sitemap from the bucket, having writeSitemap build it
 * when none is stored. The stored object is shared state: writeSitemap replaces or deletes it,
 * forgetSitemap deletes it, and learnSub has it rewritten once the site's origin has changed. Work
 * that an answer need not wait for goes to ctx.waitUntil, with its failures logged there.
 */
const SITEMAP = 'meta/sitemap.xml';
/**
 * Counted in code points by clip, with the closing "…" included.
 */
const DESC_MAX = 160;
const LYRICS_MAX = 5000;
/**
 * Least time between two attempts of learnSub for one site; SUB_AGE_MS is a separate limit, on the
 * age of the stored link data.
 */
const SUB_PAUSE_MS = 10 * 60_000;
const SUB_AGE_MS = 60 * 60_000;
/** What search engines have no business with. */
const DISALLOWED = [
  '/admin/',
  '/api/',
  '/a/',
  '/install/',
  '/.well-known/',
  '/_app/admin',
  '/_app/lang-admin/',
  '/_app/lang-help/',
  '/_app/mp3enc/',
  '/_app/wav-mp3.js',
  '/_app/preview.js',
  '/_app/help.js',
];
/**
 * Defaults that seoFile spreads first, so a header given for one answer, such as the 404's
 * Cache-Control, replaces the one here.
 */
const FILE_HEADERS = { 'Cache-Control': 'public, max-age=600', 'X-Content-Type-Options': 'nosniff' };
const TEXT = 'text/plain; charset=utf-8';
const XML = 'application/xml; charset=utf-8';
/** Elements of a skin's head that the view replaces. */
const REPLACED_META = /^(description|robots|googlebot|google-site-verification|og:.*|twitter:.*)$/i;
/**
 * fill looks for this text character for character, so a page template has to carry the same
 * attributes in the same order. The same holds for MENU.
 */
const CONTENT = '<main id="tvr-content" class="tvr-content">';
const MENU = '<nav id="tvr-menu" class="tvr-menu">';
/** On a slow line it would hold up the cover, which is what the page of a song is about. */
const BANNER = /(<img class="tvr-banner-img"[^>]*) fetchpriority="high"/;

/** The addresses of all pages. */
export const PAGE_PATHS = ['/', '/songs', '/albums', '/song/{id}', '/album/{id}', '/m/{id}'];

/** The page that an address stands for, or nothing. */
export function seoRoute(path: string): Route | undefined {
  if (path === '/') return { k: 'home', id: '' };
  if (path === '/songs' || path === '/albums') return { k: path.slice(1) as 'songs' | 'albums', id: '' };
  // Ids are lower case and 1 to 64 characters long: "/song/abc" gives k "song" and id "abc", while
  // "/song/Abc" or a closing slash gives nothing. The empty array stands in for a failed match, so
  // that k and id are undefined instead of the destructuring throwing.
  const [, k, id] = /^\/(song|album|m)\/([a-z0-9_-]{1,64})$/.exec(path) ?? [];
  return k && id ? { k: k as 'song' | 'album' | 'm', id } : undefined;
}

/**
 * Finished texts by lower-case language code. Callers get the stored object itself, so nobody may
 * change it.
 */
const texts = new Map<string, Texts>();

/** The texts of a language, completed from English. Those that could not be read are tried again by the next request. */
export async function seoStringsFor(env: Env, request: Request, lang: string, reads = tolerantReads()): Promise<Texts> {
  // The code becomes part of a file path, so whatever does not have this form falls back to
  // English. "PT-br" becomes "pt-br" and shares one entry with other spellings.
  const code = /^[a-z]{2}(-[a-z]{2,4})?$/i.test(lang) ? lang.toLowerCase() : 'en';
  const known = texts.get(code);
  if (known) return known;
  const files = code === 'en' ? ['en'] : ['en', code];
  const all = await Promise.all(files.map((name) => reads.or(readTexts(env, request, name), {})));
  // English comes first and the language's own texts overwrite it, so a key missing there keeps
  // its English text.
  const read: Texts = Object.assign({}, ...all);
  if (!reads.failed) texts.set(code, read);
  return read;
}

/**
 * Keeps non-empty strings only. An empty translation would otherwise overwrite the English text
 * when seoStringsFor merges the files. JSON that is no object yields no texts, and the key "_" is
 * skipped.
 */
async function readTexts(env: Env, request: Request, lang: string): Promise<Texts> {
  const file = parseJson((await assetText(env, request, `/_app/lang-seo/${lang}.json`)) ?? '');
  const entries = Object.entries(isObject(file) ? file : {});
  return Object.fromEntries(
    entries.filter(
      (entry): entry is [string, string] => entry[0] !== '_' && typeof entry[1] === 'string' && !!entry[1],
    ),
  );
}

/** Draws the view of an address into the page. */
export function seoPage(
  page: string,
  d: PageData,
  route: Route,
  c: SeoContext,
  S: Texts,
  lyrics = '',
): { status: 200 | 404; html: string } {
  const view = viewOf(d, route, c, S, lyrics);
  // The banner gives up its priority only when the song has a picture, since picture() marks that
  // one as high priority. Without it the banner stays as the skin wrote it.
  const frame = route.k === 'song' && view.img ? page.replace(BANNER, '$1 loading="lazy"') : page;
  const drawn = fill(fill(frame, CONTENT, '</main>', view.main), MENU, '</nav>', navHtml(d, view, route, c, S));
  return { status: view.status, html: withHead(drawn, headOf(view, d, c), c.lang || 'en') };
}

/**
 * Matches only an empty container, where the opening tag is directly followed by the closing one.
 * A page without it, or with something already inside, comes back unchanged.
 */
function fill(page: string, open: string, close: string, content: Markup): string {
  const at = page.indexOf(open + close);
  return at === -1 ? page : insert(page, [[at + open.length, content.text]]);
}

function navHtml(d: PageData, view: View, { k, id }: Route, c: SeoContext, S: Texts): Markup {
  // On a 404 no item is marked as current, even if the kind of the route would fit: an unknown
  // album does not light up the albums item.
  const item = (href: string, label: string, isActive = false) =>
    isActive && view.status === 200
      ? html`<a class="tvr-menu-item is-active" href="${href}" aria-current="page">${label}</a>`
      : html`<a class="tvr-menu-item" href="${href}">${label}</a>`;
  // Home also stands for the song list, and albums for a single album; the page of one song marks
  // no item. Albums, guestbook and links appear only when the site has them.
  return html`${item('/', tx(S, 'nav.home'), k === 'home' || k === 'songs')}${d.menus.map((menu) =>
    item(`/m/${menu.id}`, menuLabel(d, menu, c.lang), k === 'm' && id === menu.id),
  )}${d.albums.length > 0 && item('/albums', tx(S, 'nav.albums'), k === 'albums' || k === 'album')}${
    d.site.guestbook && item('/#/gb', tx(S, 'nav.guestbook'))
  }${d.socials.length > 0 && item('/#/links', tx(S, 'nav.links'))}`;
}

/** What the page's head says about the view, one element a line. */
function headOf(view: View, d: PageData, c: SeoContext): string {
  // White space is flattened before the cut, so that line breaks and indents do not use up the
  // limit.
  const desc = clip(flat(view.desc), DESC_MAX);
  const img = absolute(c, view.img);
  const meta = (name: string, content: string) => html`<meta name="${name}" content="${content}">`;
  const og = (name: string, content: string) => html`<meta property="og:${name}" content="${content}">`;
  // Entries that come out empty or false are dropped at the end. A view without a canonical
  // address, which is how notFound answers, thus gets no canonical link and none of the og and
  // twitter elements, but its status adds noindex. A site closed to search engines gets noindex on
  // its good pages too.
  const lines = [
    html`<title>${view.title}</title>`,
    desc && meta('description', desc),
    view.canon && html`<link rel="canonical" href="${view.canon}">`,
    (c.off || view.status !== 200) && meta('robots', 'noindex'),
    ...(view.canon
      ? [
          og('type', view.type),
          og('site_name', d.site.name),
          og('title', view.title),
          og('description', desc),
          og('url', view.canon),
          img && og('image', img),
          meta('twitter:card', 'summary'),
          meta('twitter:title', view.title),
          meta('twitter:description', desc),
          img && meta('twitter:image', img),
        ]
      : []),
    view.gsv && c.gsv && meta('google-site-verification', c.gsv),
    view.ld && html`<script type="application/ld+json">${trusted(scriptJson(view.ld))}</script>`,
  ];
  return lines.flatMap((line) => (line ? `${line}\n` : [])).join('');
}

/** Puts the lines into the head in place of what the skin says there, and names the page's language. */
function withHead(page: string, head: string, lang: string): string {
  const parts = [...pieces(page)];
  // The new lines go in before the closing head tag, else before the body tag, else at the very
  // start of the page. In that last case nothing is dropped, as no tag lies before position 0.
  const start = firstTag(parts, 'close', 'head') ?? firstTag(parts, 'open', 'body');
  const at = start?.at ?? 0;
  // Only tags before the insertion point count, so a title element inside a drawing in the body
  // survives. A meta element goes by its name or property: "og:title" is removed, "viewport"
  // stays.
  const dropped = parts.flatMap((part, i): [number, number][] => {
    if (part.at >= at || part.kind !== 'open') return [];
    if (part.name === 'title') return [[part.at, withSpace(page, titleEnd(parts, i))]];
    const isReplaced = part.attributes.some(
      ({ name, value }) => /^(name|property)$/.test(name) && REPLACED_META.test(value),
    );
    return part.name === 'meta' && isReplaced ? [[part.at, withSpace(page, part.end)]] : [];
  });
  const root = firstTag(parts, 'open', 'html');
  const language = root?.attributes.find(({ name }) => name === 'lang');
  // A cut ends at the insertion point at the latest, so the tag standing there stays whole.
  const edits: [from: number, to: number, text: string][] = dropped.map(([from, to]) => [from, Math.min(to, at), '']);
  if (root) {
    const behindName = root.at + '<html'.length;
    // An existing lang attribute is replaced where it stands. Otherwise a new one is put right
    // behind the tag name, with its own space in front: <html class="x"> becomes <html lang="en"
    // class="x">.
    edits.push([language?.at ?? behindName, language?.end ?? behindName, `${language ? '' : ' '}lang="${esc(lang)}"`]);
  }
  edits.push([at, at, head]);
  return edit(page, edits);
}

/**
 * The closing tag is expected within the next two pieces. If it is not there, only the opening tag
 * is cut, so an unclosed title does not take later elements with it.
 */
function titleEnd(parts: Piece[], i: number): number {
  return (parts.slice(i + 1, i + 3).find(({ kind, name }) => kind === 'close' && name === 'title') ?? parts[i]!).end;
}

/**
 * Moves the end of a cut past the white space behind it, so that removed elements leave no blank
 * lines. The sticky flag makes the match start exactly at end; as \s* also matches nothing, it
 * succeeds for every position within the page.
 */
function withSpace(page: string, end: number): number {
  const space = /\s*/y;
  space.lastIndex = end;
  return end + space.exec(page)![0].length;
}

/**
 * All positions refer to the original text, so edits may be given in any order. With "abcdef" and
 * the edits [4, 4, "X"] and [1, 3, ""], the cut is applied first and gives "a", then "d" and "X"
 * follow, then the rest: "adXef". The maximum keeps overlapping cuts from copying text twice.
 */
function edit(text: string, edits: [from: number, to: number, text: string][]): string {
  let out = '';
  let at = 0;
  for (const [from, to, piece] of edits.toSorted(([a], [b]) => a - b)) {
    out += text.slice(at, from) + piece;
    at = Math.max(at, to);
  }
  return out + text.slice(at);
}

/** Stored lyrics as the page of a song shows them. */
export function srtText(srt: string): string {
  return clip(lyricLines(srt), LYRICS_MAX);
}

// The two files

export async function seoFile(
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  path: string,
  c: SeoContext,
): Promise<Response> {
  // HEAD gets the status and headers of the GET answer without its body.
  const answer = (body: string, status: number, headers: Record<string, string>) =>
    new Response(request.method === 'HEAD' ? null : body, { status, headers: { ...FILE_HEADERS, ...headers } });
  // Comes before the check of c.off, because a closed site still has to serve the robots.txt that
  // says so.
  if (path === '/robots.txt') return answer(seoRobots(c.origin, c.off), 200, { 'Content-Type': TEXT });
  // Not cached like the other answers, so that a sitemap is found soon after the site is opened to
  // search engines.
  const missing = () => answer('Not found', 404, { 'Content-Type': TEXT, 'Cache-Control': 'no-cache' });
  if (c.off) return missing();
  const stored = await env.BUCKET.get(SITEMAP);
  // With ctx the text is answered while it is still being stored, so this first answer carries no
  // ETag. The result is undefined when the database says that search is off.
  if (!stored) {
    const xml = await writeSitemap(env, undefined, c.origin, ctx);
    return xml === undefined ? missing() : answer(xml, 200, { 'Content-Type': XML });
  }
  const etag = { ETag: stored.httpEtag };
  if (request.headers.get('if-none-match') === stored.httpEtag) {
    // The object was opened together with its body; the stream is given up here because a 304
    // sends none.
    await stored.body.cancel();
    return new Response(null, { status: 304, headers: { ...FILE_HEADERS, ...etag } });
  }
  return answer(await stored.text(), 200, { 'Content-Type': XML, ...etag });
}

/**
 * A closed site forbids every path and names no sitemap. The origin must come without a closing
 * slash, as the path is simply appended.
 */
export function seoRobots(origin: string, off: boolean): string {
  if (off) return 'User-agent: *\nDisallow: /\n';
  const lines = [
    'User-agent: *',
    ...DISALLOWED.map((path) => `Disallow: ${path}`),
    '',
    `Sitemap: ${origin}/sitemap.xml`,
  ];
  return `${lines.join('\n')}\n`;
}

export interface SitemapData {
  tracks: Pick<PageTrack, 'id' | 'genres' | 'published_at'>[];
  albums: Pick<PageAlbum, 'id' | 'published_at'>[];
  menus: PageMenu[];
}

export function seoSitemap(d: SitemapData, origin: string): string {
  // Sorted copies, so the caller's lists keep their order. Everything below relies on the first
  // entry being the newest.
  const songs = (d.tracks as PageTrack[]).toSorted(newestFirst);
  const albums = (d.albums as PageAlbum[]).toSorted(newestFirst);
  // The home page is always listed, dated by the newest song or, without songs, by the newest
  // album. The two list pages and the menus appear only when they have something to show.
  const entries: [path: string, date: string | undefined][] = [
    ['/', songs[0]?.published_at ?? albums[0]?.published_at],
    ...(songs[0] ? [['/songs', songs[0].published_at] as [string, string]] : []),
    ...(albums[0] ? [['/albums', albums[0].published_at] as [string, string]] : []),
    ...d.menus.flatMap((menu): [string, string][] => {
      // The filter keeps the order, so the first song left is the menu's newest and gives its
      // date.
      const [newest] = menuSongs(songs, menu);
      return newest ? [[`/m/${menu.id}`, newest.published_at]] : [];
    }),
    ...albums.map(({ id, published_at }): [string, string] => [`/album/${id}`, published_at]),
    ...songs.map(({ id, published_at }): [string, string] => [`/song/${id}`, published_at]),
  ];
  const lines = entries.map(([path, date]) => {
    // A missing or malformed time gives an empty text; the address then stays in the list without
    // lastmod.
    const changed = day(date ?? '');
    return `<url><loc>${esc(origin + path)}</loc>${changed && `<lastmod>${changed}</lastmod>`}</url>\n`;
  });
  const root = '<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">';
  return `<?xml version="1.0" encoding="UTF-8"?>\n${root}\n${lines.join('')}</urlset>\n`;
}

/**
 * Brings the stored sitemap up to date and gives its text; nothing when search engines are to stay away. With `ctx` it
 * is stored after the answer.
 */
export async function writeSitemap(
  env: Env,
  db: Database | undefined,
  origin: string,
  ctx?: ExecutionContext,
): Promise<string | undefined> {
  // A caller that already holds the database passes it and saves the second read.
  const { site, ...content } = db ?? (await loadDb(env)).db;
  if (site.search_off) {
    // A sitemap from the time before the site was closed must not stay in the bucket.
    await env.BUCKET.delete(SITEMAP);
    return undefined;
  }
  const { ui } = await readUi(env);
  const { tracks, albums } = normalizeCatalog(pageSource({ site, ...content }));
  // Every path begins with a slash, so closing slashes of the origin are removed to avoid a double
  // one.
  const xml = seoSitemap({ tracks, albums, menus: ui.menus }, origin.replace(/\/+$/, ''));
  const stored = storeSitemap(env, xml);
  // Here a failed write is only logged, since the text is already on its way to the caller.
  // Without ctx the write is awaited and its failure reaches the caller.
  if (ctx) ctx.waitUntil(stored.catch((error) => console.error('The sitemap was not stored', error)));
  else await stored;
  return xml;
}

/** The songs are others: whoever asks next for the sitemap gets a new one. */
export async function forgetSitemap(env: Env): Promise<void> {
  await env.BUCKET.delete(SITEMAP);
}

/**
 * The hash travels as metadata of the object, so head is enough to compare and the stored text is
 * never read. An equal hash ends it without a write.
 */
async function storeSitemap(env: Env, xml: string): Promise<void> {
  const [hash, stored] = await Promise.all([sha256Hex(xml), env.BUCKET.head(SITEMAP)]);
  if (stored?.customMetadata?.['hash'] === hash) return;
  await env.BUCKET.put(SITEMAP, xml, { httpMetadata: { contentType: XML }, customMetadata: { hash } });
}

/**
 * A request that came through the service's sub-domain under another name than the site knows: the artist has a new
 * one. The site asks the service for it, seldom, after the answer.
 */
export function learnSub(request: Request, env: Env, ctx: ExecutionContext, seo: Pick<SeoContext, 'origin'>): void {
  const host = request.headers.get('x-forwarded-host')?.toLowerCase();
  // The dot in front demands a real sub-domain: a host that merely ends in the same letters does
  // not count. The address of the service is tested first, because new URL throws on one that
  // cannot be parsed.
  if (!host || !URL.canParse(apiBase(env)) || !host.endsWith(`.${new URL(apiBase(env)).host}`)) return;
  if (URL.canParse(seo.origin) && new URL(seo.origin).host === host) return;
  const pause = siteBox(env, 'learnSub', () => ({ until: 0 }));
  if (Date.now() < pause.until) return;
  // Set before the work starts, so that requests arriving meanwhile do not ask as well, and a
  // failed attempt also waits the full ten minutes.
  pause.until = Date.now() + SUB_PAUSE_MS;
  const learn = async () => {
    const { data } = await loadTvr(env);
    if (!data || !subStale(data, SUB_AGE_MS)) return;
    const found = await refreshSub(env);
    // The sitemap holds full addresses, so a new name makes every one of them outdated. It is
    // written without ctx, which keeps the write inside the promise that waitUntil holds below.
    if (found?.changed) await writeSitemap(env, undefined, publicOrigin(env, found.tvr, new URL(request.url).origin));
  };
  ctx.waitUntil(learn().catch((error) => console.error('The new sub-domain was not learnt', error)));
}
